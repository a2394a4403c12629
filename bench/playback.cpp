// The whole road from file to picture, through the public interface, beside the same frames read alone and decoded
// alone. With ffmpeg on the machine, its decoder for ProRes of the same size stands below.
//   bench-playback [WIDTH HEIGHT]

#include "../examples/helpers.h"
#include "clip_maker.h"
#include "frame_encoder.h"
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
        check(factory->CreateCodec(into(codec)), "CreateCodec");
        check(codec->QueryInterface(IZelkConfiguration::id, into(configuration)), "IZelkConfiguration");
        check(configuration->SetCpuThreadCount(threadCount), "SetCpuThreadCount");
        check(codec->SetCallback(this), "SetCallback");
        check(codec->OpenClip(Text(path), into(clip)), "OpenClip");
    }
    ~Player()
    {
        codec->WaitForJobs();
        codec->SetCallback(nullptr);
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

    void ReadComplete(IZelkJob*, HRESULT result, IZelkFrame* frame) override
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
    void DecodeComplete(IZelkJob*, HRESULT result) override { check(result, "Decoding"); }
    void ProcessComplete(IZelkJob*, HRESULT result, IZelkProcessedImage*) override
    {
        check(result, "Developing");
        if (!firstPicture) firstPicture = Clock::now();
    }

    const Owned<IZelkFactory> factory{CreateCorvantineRawFactoryInstance()};
    Owned<IZelkCodec> codec;
    Owned<IZelkClip> clip;
    std::function<void(IZelkFrame*)> onFrame;
    std::optional<Clock::time_point> firstPicture;
    ZelkResolutionScale scale = ZelkResolutionScaleFull;
    std::optional<ZelkResourceFormat> format; // none: frames are read and dropped
};

void compareWithFfmpeg(const std::string& file, uint32_t width, uint32_t height)
{
    if (std::system("command -v ffmpeg > /dev/null") != 0) return;
    const std::string size = std::to_string(width) + "x" + std::to_string(height);
    const std::string make = "ffmpeg -v error -y -f lavfi -i testsrc2=size=" + size +
                             ",noise=alls=12:allf=t -frames:v 24 -c:v prores_ks -profile:v 3 " + file;
    if (std::system(make.c_str()) != 0) return;
    const double megabytes = double(std::filesystem::file_size(file)) * 1e-6;
    std::printf("\nffmpeg, ProRes 422 HQ to planes (frames of %.1f MB)\n", megabytes / 24);
    for (const unsigned threads : {1u, std::thread::hardware_concurrency()}) {
        const std::string play = "ffmpeg -v error -threads " + std::to_string(threads) + " -i " + file + " -f null -";
        const auto start = Clock::now();
        if (std::system(play.c_str()) != 0) return;
        const Seconds seconds = Clock::now() - start;
        std::printf("%7u  %36.1f  %27.0f\n", threads, 24 / seconds.count(), megabytes / seconds.count());
    }
}

} // namespace

int main(int argumentCount, char** arguments)
try {
    using namespace zelk::test;
    const uint32_t width = argumentCount > 2 ? uint32_t(std::atoi(arguments[1])) : 3840;
    const uint32_t height = argumentCount > 2 ? uint32_t(std::atoi(arguments[2])) : 2160;
    const TemporaryFolder folder;
    const std::string path = folder / "clip.zelk";
    for (const uint32_t variant : {0u, 1u, 2u}) {
        ClipSettings clip{.frames = distinctFrames, .width = width, .height = height};
        clip.frame = [&](uint32_t frame) {
            return encodeFrame(
                {.width = width, .height = height, .layoutVariant = variant}, movingScene(float(frame) / 24, 0.25f));
        };
        writeClip(path, clip);
        const double megabytes = double(std::filesystem::file_size(path)) * 1e-6 / distinctFrames;
        std::printf(
            "\n%u x %u, layout variant %u, frames of %.1f MB; frames a second\n", width, height, variant, megabytes);
        std::printf("threads  scale    read  decode    16il    rgba  busy threads  MB/s to rgba  "
                    "developing adds  from cold  first picture\n");
        for (const unsigned threads : {1u, std::thread::hardware_concurrency()}) {
            for (const char* scale : {"full", "half", "qrtr"}) {
                const auto scaleCode = ZelkResolutionScale(zelk::code({scale[0], scale[1], scale[2], scale[3], 0}));
                const uint64_t count = threads == 1 ? 16 : 96;
                Player player(path, threads);
                // The first frames of each format wait for the system to supply their memory.
                const Speed cold = player.develop(count, scaleCode, ZelkResourceFormatRgba8);
                const Speed rgba = player.develop(count, scaleCode, ZelkResourceFormatRgba8);
                const Speed decode = player.decodeOnly(count, scaleCode);
                player.develop(count, scaleCode, ZelkResourceFormatRgb16);
                const Speed rgb = player.develop(count, scaleCode, ZelkResourceFormatRgb16);
                const Speed read = player.readOnly(count);
                const double withoutReading = rgba.processorSecondsPerFrame() - read.processorSecondsPerFrame();
                const double added = withoutReading / decode.processorSecondsPerFrame() - 1;
                std::printf("%7u  %5s  %6.0f  %6.1f  %6.1f  %6.1f  %12.1f  %12.0f  %13.0f %%  %9.1f  %10.0f ms\n",
                    threads, scale, read.framesPerSecond, decode.framesPerSecond, rgb.framesPerSecond,
                    rgba.framesPerSecond, rgba.busyThreads, rgba.framesPerSecond * megabytes, 100 * added,
                    cold.framesPerSecond, 1000 * cold.firstPictureSeconds);
            }
        }
    }
    compareWithFfmpeg(folder / "prores.mov", width, height);
    return EXIT_SUCCESS;
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return EXIT_FAILURE;
}
