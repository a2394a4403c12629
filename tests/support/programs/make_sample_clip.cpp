// Makes a clip to try the library on: a moving scene with sound and motion data.
//   make_sample_clip CLIP [FRAMES [WIDTH HEIGHT]]

#include "clip_maker.h"
#include "frame_encoder.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <exception>

// The function try block also catches what writeClip or the encoder throws, so a failure ends with
// a message and a failing exit code.
int main(int argumentCount, char** arguments)
try {
    using namespace zelk;
    using namespace zelk::test;
    if (argumentCount < 2) {
        std::fprintf(stderr, "make_sample_clip CLIP [FRAMES [WIDTH HEIGHT]]\n");
        return EXIT_FAILURE;
    }
    const auto number = [&](int place, int otherwise) {
        // An argument that isn't a number becomes 0, as std::atoi returns it.
        return uint32_t(place < argumentCount ? std::atoi(arguments[place]) : otherwise);
    };
    ClipSettings clip{.frames = number(2, 24), .width = number(3, 1920), .height = number(4, 1080)};
    clip.metadata = {textItem("reel_name", "A001"), textItem("scene", "Hills"), textItem("lens_type", "Prime 35 mm"),
        textItem("viewing_gamma", "Rec.709"), textItem("viewing_gamut", "Rec.709")};
    clip.frameMetadata = [](uint32_t) {
        // Starts from the defaults, so fields that aren't set here still have values. The strings
        // are copied into arrays of fixed size without a check, so longer texts must still fit.
        ZelkMetadataPerFrameRecord record = defaultFrameMetadata;
        record.sensorRate[0] = 24;
        record.asShotKelvin = 5500;
        record.iso = 400;
        record.whiteBalanceTint = 0;
        record.analogGain = 1;
        std::strcpy(record.shutterValue, "180 degrees");
        std::strcpy(record.aperture, "f4.0");
        std::strcpy(record.focalLength, "35 mm");
        return record;
    };
    // Refers to the clip settings themselves, which stay alive until writeClip has returned.
    clip.frame = [&](uint32_t frame) {
        std::printf("\rEncoding frame %u of %u", frame + 1, clip.frames);
        // The progress line ends without a newline, so it would stay in the buffer without the
        // flush.
        std::fflush(stdout);
        const Picture scene = movingScene(float(frame) / float(clip.timeScale));
        return encodeFrame({.width = clip.width, .height = clip.height}, [&](float x, float y) {
            const Light light = scene(x, y);
            // Neutral light of 1, 1, 1 becomes 0.66, 1, 0.57.
            return Light{0.66f * light.red, light.green, 0.57f * light.blue}; // as the sensor sees daylight
        });
    };
    writeClip(arguments[1], clip);
    std::printf("\r%s: %u frames of %u x %u\n", arguments[1], clip.frames, clip.width, clip.height);
    return EXIT_SUCCESS;
} catch (const std::exception& error) {
    // The newline first leaves the unfinished progress line readable.
    std::fprintf(stderr, "\n%s\n", error.what());
    return EXIT_FAILURE;
}
