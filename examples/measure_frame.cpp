// Measures a frame as an editor's scopes do: how bright its picture is on a monitor, at three exposures, and how loud
// its sound is. The clip's own settings stay as they are.
//   measure_frame CLIP [FRAME]

#include "arguments.h"
#include "helpers.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <future>
#include <vector>

// Runs jobs as if they were functions. It must be the callback of their session, or run() waits for ever. Several
// threads may run jobs at once, for all clips, but must have ended before the session does. A callback must not, as it
// may wait for itself. Don't submit or abort these jobs yourself.
class JobRunner : public ReportingCallback {
public:
    struct Outcome {
        HRESULT result;
        Owned<IZelkFrame> frame = nullptr;            // of a read
        Owned<IZelkProcessedImage> picture = nullptr; // of a frame that was developed
    };

    Outcome run(Owned<IZelkJob> job, const std::string& what)
    {
        auto promise = std::make_unique<std::promise<Outcome>>();
        std::future<Outcome> future = promise->get_future();
        check(job->SetUserData(promise.get()), "SetUserData");
        check(job->Submit(), "Submit");
        promise.release(); // finish() deletes it
        Outcome outcome = future.get();
        check(outcome.result, what);
        return outcome;
    }

private:
    void ReadComplete(IZelkJob* job, HRESULT result, IZelkFrame* frame) override
    {
        finish(*job, {result, keep(frame)});
    }
    void ProcessComplete(IZelkJob* job, HRESULT result, IZelkProcessedImage* picture) override
    {
        finish(*job, {result, nullptr, keep(picture)});
    }
    void DecodeComplete(IZelkJob* job, HRESULT result) override { finish(*job, {result}); }
    void TrimComplete(IZelkJob* job, HRESULT result) override { finish(*job, {result}); }

    static void finish(IZelkJob& job, Outcome outcome)
    {
        void* data = nullptr;
        job.GetUserData(&data);
        const std::unique_ptr<std::promise<Outcome>> promise(static_cast<std::promise<Outcome>*>(data));
        if (promise) promise->set_value(std::move(outcome)); // another job has none
    }
};

static void printMeans(IZelkProcessedImage& picture)
{
    uint32_t width = 0, height = 0;
    void* pixels = nullptr; // ZelkResourceFormatRgba8
    check(picture.GetWidth(&width), "GetWidth");
    check(picture.GetHeight(&height), "GetHeight");
    check(picture.GetResource(&pixels), "GetResource");
    const size_t size = size_t(width) * height * 4;
    double sums[4] = {};
    for (size_t i = 0; i < size; ++i) sums[i % 4] += static_cast<const uint8_t*>(pixels)[i];
    const double scale = 4 / double(size);
    std::printf("red %.1f, green %.1f, blue %.1f\n", sums[0] * scale, sums[1] * scale, sums[2] * scale);
}

static void printLoudness(IZelkClip& clip, uint64_t index)
{
    Owned<IZelkClipAudio> audio;
    uint32_t channels = 0, bits = 0, samplesPerSecond = 0, bytesRead = 0;
    float framesPerSecond = 0;
    check(clip.GetFrameRate(&framesPerSecond), "GetFrameRate");
    check(clip.QueryInterface(IZelkClipAudio::id, into(audio)), "IZelkClipAudio");
    check(audio->GetAudioChannelCount(&channels), "GetAudioChannelCount");
    check(audio->GetAudioBitDepth(&bits), "GetAudioBitDepth");
    check(audio->GetAudioSampleRate(&samplesPerSecond), "GetAudioSampleRate");
    if (channels == 0 || bits < 16 || bits > 32) return;

    // GetFrameRate rounds 24000 / 1001 and its like, but in 4004 seconds all usual rates have a whole number of frames.
    const auto frames = uint64_t(std::max(1L, std::lround(framesPerSecond * 4004)));
    const auto firstSampleOf = [&](uint64_t frame) { return frame * samplesPerSecond * 4004 / frames; };
    const uint64_t first = firstSampleOf(index);
    const auto count = uint32_t(firstSampleOf(index + 1) - first); // so there is no gap before the next frame's sound
    const uint32_t bytes = bits / 8;
    std::vector<uint8_t> sound(size_t(count) * channels * bytes);
    check(audio->ReadAudioSamples(first, sound.data(), uint32_t(sound.size()), count, nullptr, &bytesRead), "Sound");
    int loudest = 0;
    for (size_t end = bytes; end <= bytesRead; end += bytes) // the two upper bytes of each little-endian number
        loudest = std::max(loudest, std::abs(int16_t(sound[end - 2] | sound[end - 1] << 8)));
    std::printf("loudest sample: %.1f %%\n", loudest / 327.68);
}

int main(int argumentCount, char** arguments)
try {
    if (argumentCount < 2 || argumentCount > 3) throw std::runtime_error("Usage: measure_frame CLIP [FRAME]");
    const uint64_t index = argumentCount > 2 ? toNumber(arguments[2]) : 0;

    JobRunner jobs;
    const CodecSession codec(jobs);
    const Owned<IZelkClip> clip = codec.openClip(arguments[1]);
    checkRange(*clip, index, 1);
    Owned<IZelkJob> job;
    check(clip->CreateReadJob(index, into(job)), "CreateReadJob");
    const Owned<IZelkFrame> frame = jobs.run(std::move(job), "Reading").frame;

    Owned<IZelkClipProcessingAttributes> look;
    check(clip->CloneProcessingAttributes(into(look)), "CloneProcessingAttributes");
    check(look->SetClipAttribute(ZelkClipAttributeGamma, Value("Rec.709")), "Gamma");
    check(look->SetClipAttribute(ZelkClipAttributeGamut, Value("Rec.709")), "Gamut");
    // Otherwise the clip's 3D LUT would be applied on top.
    check(look->SetClipAttribute(ZelkClipAttributeLutMode, Value("Disabled")), "LUT mode");

    Owned<IZelkFrameProcessingAttributes> light;
    check(frame->CloneProcessingAttributes(into(light)), "CloneProcessingAttributes");
    bool isFixed = false; // some cameras have a white balance that can't be changed
    check(light->GetFrameAttributeRange(ZelkFrameAttributeKelvin, nullptr, nullptr, &isFixed), "White balance");
    if (!isFixed) check(light->SetFrameAttribute(ZelkFrameAttributeKelvin, Value(uint32_t(5600))), "White balance");
    for (const float exposure : {-1.0f, 0.0f, 1.0f}) {
        check(light->SetFrameAttribute(ZelkFrameAttributeExposure, Value(exposure)), "Exposure");
        check(frame->CreateDecodeAndProcessJob(look.get(), light.get(), into(job)), "CreateDecodeAndProcessJob");
        const Owned<IZelkProcessedImage> picture = jobs.run(std::move(job), "Developing").picture;
        std::printf("exposure %+.0f: ", double(exposure));
        printMeans(*picture);
    }
    printLoudness(*clip, index);
    if (std::ferror(stdout) || std::fclose(stdout) != 0) throw std::runtime_error("The output can't be written");
    return EXIT_SUCCESS;
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return EXIT_FAILURE;
}
