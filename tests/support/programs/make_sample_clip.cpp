// Makes a clip to try the library on: a moving scene with sound and motion data.
//   make_sample_clip CLIP [FRAMES [WIDTH HEIGHT]]

#include "clip_maker.h"
#include "frame_encoder.h"

#include <cstdio>
#include <cstdlib>
#include <exception>

int main(int argumentCount, char** arguments)
try {
    using namespace zelk::test;
    if (argumentCount < 2) {
        std::fprintf(stderr, "make_sample_clip CLIP [FRAMES [WIDTH HEIGHT]]\n");
        return EXIT_FAILURE;
    }
    const auto number = [&](int place, int otherwise) {
        return static_cast<uint32_t>(place < argumentCount ? std::atoi(arguments[place]) : otherwise);
    };
    ClipSettings clip{.frames = number(2, 24), .width = number(3, 1920), .height = number(4, 1080)};
    clip.frame = [&](uint32_t frame) {
        std::printf("\rEncoding frame %u of %u", frame + 1, clip.frames);
        std::fflush(stdout);
        const float time = static_cast<float>(frame) / static_cast<float>(clip.timeScale);
        return encodeFrame({.width = clip.width, .height = clip.height}, movingScene(time));
    };
    writeClip(arguments[1], clip);
    std::printf("\r%s: %u frames of %u x %u\n", arguments[1], clip.frames, clip.width, clip.height);
    return EXIT_SUCCESS;
} catch (const std::exception& error) {
    std::fprintf(stderr, "\n%s\n", error.what());
    return EXIT_FAILURE;
}
