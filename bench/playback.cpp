// The whole road from file to picture, through the public interface, beside the same frames read alone and decoded
// alone. With ffmpeg on the machine, its decoder for ProRes of the same width and height stands below: 4444 XQ has
// frames of about as many bytes as these, 422 HQ about half as many. It makes planes and develops nothing.
//   bench-playback [WIDTH HEIGHT]

#include "../examples/helpers.h"
#include "clip_maker.h"
#include "frame_encoder.h"
#include "sizes.h"
#include "temporary_folder.h"

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <optional>
#include <sys/resource.h>
#include <thread>
#include <vector>

namespace {

using Clock = std::chrono::steady_clock;
using Seconds = std::chrono::duration<double>;

constexpr uint64_t distinctFrames = 8;
constexpr std::pair<const char*, ZelkResolutionScale> scales[] = {
    {"full", ZelkResolutionScaleFull}, {"half", ZelkResolutionScaleHalf}, {"quarter", ZelkResolutionScaleQuarter}};

double processorSeconds()
{
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    const auto seconds = [](const timeval& time) { return double(time.tv_sec) + double(time.tv_usec) * 1e-6; };
    return seconds(usage.ru_utime) + seconds(usage.ru_stime);
}

struct Speed {
    double framesPerSecond;
    double busyThreads;
    double firstPictureSeconds;

    double processorSecondsPerFrame() const { return busyThreads / framesPerSecond; }
};

class Player : public Callback {
public:
    Player(const std::string& path, uint32_t threadCount)
    {
        Owned<IZelkConfiguration> configuration;
        check(codec->QueryInterface(IZelkConfiguration::id, into(configuration)), "IZelkConfiguration");
        check(configuration->SetCpuThreadCount(threadCount), "SetCpuThreadCount");
        clip = codec.openClip(path);
    }

    Speed readOnly(uint64_t count)
    {
        format.reset();
        return measure(count, [&] { readFrames(count); });
    }

    Speed develop(uint64_t count, ZelkResolutionScale pictureScale, ZelkResourceFormat pictureFormat)
    {
        scale = pictureScale;
        format = pictureFormat;
        return measure(count, [&] { readFrames(count); });
    }

    // The planes alone, from frames that are in memory already.
    Speed decodeOnly(uint64_t count, ZelkResolutionScale pictureScale)
    {
        struct Slot {
            std::unique_ptr<void, decltype(&std::free)> bitstream{nullptr, std::free}, decoded{nullptr, std::free};
            std::vector<uint8_t> state;
        };
        std::vector<Slot> slots(distinctFrames);
        Owned<IZelkManualDecoderCpu> decoder;
        Owned<IZelkClipEx> clipEx;
        check(codec->QueryInterface(IZelkManualDecoderCpu::id, into(decoder)), "IZelkManualDecoderCpu");
        check(clip->QueryInterface(IZelkClipEx::id, into(clipEx)), "IZelkClipEx");
        uint32_t size = 0, stateSize = 0;
        check(decoder->GetDecodeStateSize(&stateSize), "GetDecodeStateSize");
        format.reset();
        for (uint64_t i = 0; i < slots.size(); ++i) {
            Owned<IZelkJob> job;
            check(clipEx->GetRawFrameBufferSize(i, &size), "GetRawFrameBufferSize");
            slots[i].bitstream.reset(std::aligned_alloc(4096, size));
            onFrame = [&](IZelkFrame* frame) {
                slots[i].state.resize(stateSize);
                check(frame->SetResolutionScale(pictureScale), "SetResolutionScale");
                check(decoder->FillDecodeState(frame, nullptr, nullptr, slots[i].state.data(), stateSize), "State");
            };
            check(clipEx->CreateReadJobIntoBuffer(i, slots[i].bitstream.get(), size, into(job)), "Read");
            check(job->Submit(), "Submit");
            job.reset();
            codec->WaitForJobs();
            check(decoder->GetDecodedBufferSize(slots[i].state.data(), &size), "GetDecodedBufferSize");
            slots[i].decoded.reset(std::aligned_alloc(4096, size));
        }
        onFrame = nullptr;
        const auto decode = [&] {
            for (uint64_t i = 0; i < count; ++i) {
                Slot& slot = slots[i % slots.size()];
                if (i % slots.size() == 0 && i != 0) codec->WaitForJobs(); // the buffers are in use until then
                Owned<IZelkJob> job;
                check(decoder->CreateDecodeJob(slot.state.data(), slot.bitstream.get(), slot.decoded.get(), into(job)),
                    "CreateDecodeJob");
                check(job->Submit(), "Submit");
            }
        };
        measure(count, decode); // until the buffers have their memory
        return measure(count, decode);
    }

private:
    void readFrames(uint64_t count)
    {
        for (uint64_t i = 0; i < count; ++i) {
            Owned<IZelkJob> job;
            check(clip->CreateReadJob(i % distinctFrames, into(job)), "CreateReadJob");
            check(job->Submit(), "Submit");
        }
    }

    Speed measure(uint64_t count, const std::function<void()>& work)
    {
        firstPicture.reset();
        const auto start = Clock::now();
        const double busy = processorSeconds();
        work();
        check(codec->WaitForJobs(), "WaitForJobs");
        const Seconds seconds = Clock::now() - start;
        return {double(count) / seconds.count(), (processorSeconds() - busy) / seconds.count(),
            Seconds(firstPicture.value_or(start) - start).count()};
    }

    // A failure in these ends the program.
    void ReadComplete(IZelkJob*, HRESULT result, IZelkFrame* frame) noexcept override
    {
        check(result, "Reading");
        if (onFrame) onFrame(frame);
        if (!format) return;
        Owned<IZelkJob> job;
        check(frame->SetResolutionScale(scale), "SetResolutionScale");
        check(frame->SetResourceFormat(*format), "SetResourceFormat");
        check(frame->CreateDecodeAndProcessJob(nullptr, nullptr, into(job)), "CreateDecodeAndProcessJob");
        check(job->Submit(), "Submit");
    }
    void DecodeComplete(IZelkJob*, HRESULT result) noexcept override { check(result, "Decoding"); }
    void ProcessComplete(IZelkJob*, HRESULT result, IZelkProcessedImage*) noexcept override
    {
        check(result, "Developing");
        if (!firstPicture) firstPicture = Clock::now();
    }

    Owned<IZelkClip> clip;
    std::function<void(IZelkFrame*)> onFrame;
    std::optional<Clock::time_point> firstPicture;
    ZelkResolutionScale scale = ZelkResolutionScaleFull;
    std::optional<ZelkResourceFormat> format; // none: frames are read and dropped
    const CodecSession codec{*this};          // last, so that it ends before what the callbacks use
};

uint64_t framesToPlay(unsigned threads)
{
    return threads == 1 || smallRun ? 16 : 96;
}

Seconds runFfmpeg(const std::string& arguments)
{
    const auto start = Clock::now();
    if (std::system(("ffmpeg -nostdin -v error -y " + arguments).c_str()) != 0)
        throw std::runtime_error("ffmpeg failed");
    return Clock::now() - start;
}

// What a short file takes is subtracted from what a long one takes, which leaves out ffmpeg's start and end. Each is
// written whole beforehand, since ffmpeg drains its threads whenever it loops over a file.
void compareWithFfmpeg(const zelk::test::TemporaryFolder& folder, uint32_t width, uint32_t height)
{
    if (std::system("command -v ffmpeg > /dev/null") != 0) {
        std::printf("\nNo comparison: ffmpeg is not installed\n");
        return;
    }
    const auto quoted = [&](const char* name) { return "'" + (folder / name).string() + "'"; };
    const std::string distinct = quoted("distinct.mov"), played = quoted("played.mov");
    const auto play = [&](unsigned threads, uint64_t count) {
        // Without the sync the system would write the file to the disk while the time is taken.
        runFfmpeg("-stream_loop -1 -i " + distinct + " -frames:v " + std::to_string(count) + " -c copy " + played +
                  " && sync " + played);
        return runFfmpeg("-threads " + std::to_string(threads) + " -i " + played + " -f null -");
    };
    const std::pair<const char*, std::string> kinds[] = {
        {"4444 XQ", "-profile:v 4444xq -pix_fmt yuv444p10"}, {"422 HQ", "-profile:v hq -pix_fmt yuv422p10"}};
    for (const auto& [name, options] : kinds) {
        runFfmpeg("-f lavfi -i testsrc2=size=" + std::to_string(width) + "x" + std::to_string(height) +
                  ",noise=alls=12:allf=t -frames:v " + std::to_string(distinctFrames) + " -c:v prores_ks " + options +
                  " " + distinct);
        const double megabytes = double(std::filesystem::file_size(folder / "distinct.mov")) * 1e-6 / distinctFrames;
        std::printf("\nffmpeg, ProRes %s to planes, frames of %.1f MB, without its start-up\n", name, megabytes);
        std::printf("threads  frames a second    MB/s\n");
        for (const unsigned threads : {1u, std::thread::hardware_concurrency()}) {
            const uint64_t count = framesToPlay(threads), lead = 2 * threads;
            const Seconds start = play(threads, lead);
            const double rate = double(count) / (play(threads, lead + count) - start).count();
            std::printf("%7u  %15.1f  %6.0f\n", threads, rate, rate * megabytes);
        }
    }
}

} // namespace

int main(int argumentCount, char** arguments)
try {
    using namespace zelk::test;
    const uint32_t width = argumentCount > 2 ? uint32_t(std::atoi(arguments[1])) : frameWidth;
    const uint32_t height = argumentCount > 2 ? uint32_t(std::atoi(arguments[2])) : frameHeight;
    const TemporaryFolder folder;
    const std::string path = folder / "clip.zelk";
    for (const uint32_t variant : {0u, 1u, 2u}) {
        ClipSettings clip{.frames = distinctFrames, .width = width, .height = height};
        clip.frame = [&](uint32_t frame) {
            // With dither and an aux plane, which both cost the decoder time.
            const FrameSettings settings{.width = width,
                .height = height,
                .layoutVariant = variant,
                .ditherLevel = 200,
                .auxDepthCode = 2,
                .auxValue = [](uint32_t column, uint32_t row) { return column * 7 + row * 1301; }};
            return encodeFrame(settings, movingScene(float(frame) / 24, 0.25f));
        };
        writeClip(path, clip);
        const double megabytes = double(std::filesystem::file_size(path)) * 1e-6 / distinctFrames;
        std::printf(
            "\n%u x %u, layout variant %u, frames of %.1f MB; frames a second\n", width, height, variant, megabytes);
        std::printf("threads    scale    read  decode   Rgb16   Rgba8  busy threads  MB/s (Rgba8)  "
                    "developing adds  from cold  first picture\n");
        for (const unsigned threads : {1u, std::thread::hardware_concurrency()}) {
            for (const auto& [name, scale] : scales) {
                const uint64_t count = framesToPlay(threads);
                Player player(path, threads);
                // The first frames of each format wait for the system to supply their memory.
                const Speed cold = player.develop(count, scale, ZelkResourceFormatRgba8);
                const Speed rgba = player.develop(count, scale, ZelkResourceFormatRgba8);
                const Speed decode = player.decodeOnly(count, scale);
                player.develop(count, scale, ZelkResourceFormatRgb16);
                const Speed rgb = player.develop(count, scale, ZelkResourceFormatRgb16);
                const Speed read = player.readOnly(count);
                const double withoutReading = rgba.processorSecondsPerFrame() - read.processorSecondsPerFrame();
                const double added = withoutReading / decode.processorSecondsPerFrame() - 1;
                std::printf("%7u  %7s  %6.0f  %6.1f  %6.1f  %6.1f  %12.1f  %12.0f  %13.0f %%  %9.1f  %10.0f ms\n",
                    threads, name, read.framesPerSecond, decode.framesPerSecond, rgb.framesPerSecond,
                    rgba.framesPerSecond, rgba.busyThreads, rgba.framesPerSecond * megabytes, 100 * added,
                    cold.framesPerSecond, 1000 * cold.firstPictureSeconds);
            }
        }
    }
    compareWithFfmpeg(folder, width, height);
    return EXIT_SUCCESS;
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return EXIT_FAILURE;
}
