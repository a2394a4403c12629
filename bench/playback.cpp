// The whole road from file to picture, through the public interface, beside the same frames read alone and decoded
// alone. Each line comes from a process of its own, so that the first second is that of a host which has just opened a
// codec. With ffmpeg on the machine, its decoder for ProRes of the same width and height stands below: 4444 XQ has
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
#include <semaphore>
#include <sys/resource.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <vector>

namespace {

using Clock = std::chrono::steady_clock;
using Seconds = std::chrono::duration<double>;

constexpr uint64_t distinctFrames = 8;
constexpr int framesInFlight = 4;
const Seconds playTime(smallRun ? 0.01 : 1);
constexpr std::pair<const char*, ZelkResolutionScale> scales[] = {
    {"full", ZelkResolutionScaleFull}, {"half", ZelkResolutionScaleHalf}, {"quarter", ZelkResolutionScaleQuarter}};

rusage usageOfProcess()
{
    rusage usage{};
    // RUSAGE_SELF covers all threads of the process, so the codec's workers are counted too.
    getrusage(RUSAGE_SELF, &usage);
    return usage;
}

double processorSeconds(const rusage& usage)
{
    const auto seconds = [](const timeval& time) { return double(time.tv_sec) + double(time.tv_usec) * 1e-6; };
    return seconds(usage.ru_utime) + seconds(usage.ru_stime);
}

struct Speed {
    double framesPerSecond;
    double busyThreads;
    double pageFaultsPerFrame;
    double firstPictureSeconds;

    // Busy threads are processor time over real time. Divided by frames over real time, they leave
    // the processor time per frame: 8 busy threads at 100 frames a second are 0.08 s.
    double processorSecondsPerFrame() const { return busyThreads / framesPerSecond; }
};

// Drives the codec and receives its callbacks. measure starts frames until the time is up;
// readFrame takes a free place for each and submits a read; ReadComplete then gives the place
// back, or submits a job to develop the frame, after which ProcessComplete gives it back. The
// fields that the callbacks read may change only between measurements, which is why measure waits
// for the jobs before it returns.
class Player : public Callback {
public:
    Player(const std::string& path, uint32_t threadCount)
    {
        Owned<IZelkConfiguration> configuration;
        check(codec->QueryInterface(IZelkConfiguration::id, into(configuration)), "IZelkConfiguration");
        check(configuration->SetCpuThreadCount(threadCount), "SetCpuThreadCount");
        clip = codec.openClip(path);
    }

    Speed readOnly()
    {
        format.reset();
        return measure([this](uint64_t i) { readFrame(i); });
    }

    Speed develop(ZelkResolutionScale pictureScale, ZelkResourceFormat pictureFormat)
    {
        scale = pictureScale;
        format = pictureFormat;
        return measure([this](uint64_t i) { readFrame(i); });
    }

    // A host that waits for each picture before it asks for the next frame.
    Speed developAndWait(ZelkResolutionScale pictureScale, ZelkResourceFormat pictureFormat)
    {
        // Three of the four places are taken here, so readFrame must wait for one picture before
        // it reads the next frame. They go back below, or later measurements would run one frame
        // at a time too.
        for (int i = 1; i < framesInFlight; ++i) freePlaces.acquire();
        develop(pictureScale, pictureFormat); // until the pictures have their memory
        const Speed speed = develop(pictureScale, pictureFormat);
        freePlaces.release(framesInFlight - 1);
        return speed;
    }

    // The planes alone, from frames that are in memory already.
    Speed decodeOnly(ZelkResolutionScale pictureScale)
    {
        // What one distinct frame needs to be decoded again and again. The memory comes from
        // aligned_alloc and so must go back through free.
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
        // Reads each frame into its own buffer, one at a time, and fills its decode state. These
        // reads take no free place, since they do not go through readFrame, and with onFrame set
        // ReadComplete returns before it would release one.
        for (uint64_t i = 0; i < slots.size(); ++i) {
            Owned<IZelkJob> job;
            check(clipEx->GetRawFrameBufferSize(i, &size), "GetRawFrameBufferSize");
            slots[i].bitstream.reset(std::aligned_alloc(4096, size));
            // The lambda holds references to variables of this loop, so the wait for the jobs must
            // come before the round ends. The wait also ensures that the state is filled before
            // the decoded size is asked for.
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
        // ReadComplete prefers onFrame to everything else, so a later readOnly or develop would
        // end up in this lambda, whose references are no longer valid.
        onFrame = nullptr;
        const auto decode = [&](uint64_t i) {
            // Frame 8 uses the buffers of frame 0 again, so all jobs must end before each new pass
            // over the slots. Up to eight decode jobs are thus in flight, against four frames in
            // develop.
            Slot& slot = slots[i % slots.size()];
            if (i % slots.size() == 0 && i != 0) codec->WaitForJobs(); // the buffers are in use until then
            Owned<IZelkJob> job;
            check(decoder->CreateDecodeJob(slot.state.data(), slot.bitstream.get(), slot.decoded.get(), into(job)),
                "CreateDecodeJob");
            check(job->Submit(), "Submit");
        };
        measure(decode); // until the buffers have their memory
        return measure(decode);
    }

private:
    void readFrame(uint64_t i)
    {
        freePlaces.acquire();
        Owned<IZelkJob> job;
        check(clip->CreateReadJob(i % distinctFrames, into(job)), "CreateReadJob");
        check(job->Submit(), "Submit");
    }

    Speed measure(const std::function<void(uint64_t)>& startFrame)
    {
        firstPicture.reset();
        const auto start = Clock::now();
        const rusage before = usageOfProcess();
        uint64_t count = 0;
        // At least one frame starts, so the count is never zero in the divisions below. Frames
        // still in flight when the time is up are awaited and counted, along with the time they
        // take.
        do startFrame(count++);
        while (Clock::now() - start < playTime);
        check(codec->WaitForJobs(), "WaitForJobs");
        const double seconds = Seconds(Clock::now() - start).count();
        const rusage after = usageOfProcess();
        // When no picture was developed, value_or makes the time to the first one zero.
        return {double(count) / seconds, (processorSeconds(after) - processorSeconds(before)) / seconds,
            double(after.ru_minflt - before.ru_minflt) / double(count),
            Seconds(firstPicture.value_or(start) - start).count()};
    }

    // A failure in these ends the program.
    void ReadComplete(IZelkJob*, HRESULT result, IZelkFrame* frame) noexcept override
    {
        check(result, "Reading");
        if (onFrame) return onFrame(frame);
        if (!format) return freePlaces.release();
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
        freePlaces.release();
    }

    Owned<IZelkClip> clip;
    std::function<void(IZelkFrame*)> onFrame;
    std::counting_semaphore<> freePlaces{framesInFlight};
    std::optional<Clock::time_point> firstPicture;
    ZelkResolutionScale scale = ZelkResolutionScaleFull;
    std::optional<ZelkResourceFormat> format; // none: frames are read and dropped
    const CodecSession codec{*this};          // last, so that it ends before what the callbacks use
};

// The process that forks has no threads and has allocated nothing large.
void runInNewProcess(const std::function<void()>& work)
{
    // Output still in the buffer would be copied by the fork and printed by both processes.
    std::fflush(stdout);
    const pid_t process = fork();
    if (process == 0) {
        // An exception must not leave this function in the child. It would unwind the child's copy
        // of the stack and run the destructors of main's locals, such as the temporary folder,
        // which the parent still uses.
        try {
            work();
        } catch (const std::exception& error) {
            std::fprintf(stderr, "%s\n", error.what());
            _exit(EXIT_FAILURE);
        }
        // _exit skips the flushing that exit does, as well as the destructors of static objects,
        // so the child's lines must be written out here.
        std::fflush(stdout);
        _exit(EXIT_SUCCESS);
    }
    int status = 0;
    // The status is zero only for a normal exit with code 0, so a child that was ended by a signal
    // counts as a failure as well.
    if (process < 0 || waitpid(process, &status, 0) != process || status != 0)
        throw std::runtime_error("A process of the benchmark failed");
}

void measureScale(
    const std::string& path, double megabytes, unsigned threads, const char* name, ZelkResolutionScale scale)
{
    Player player(path, threads);
    // This must be the first measurement of the process, since it gives the time to the first
    // picture and the rate of the first second. The same call again gives the rate after the
    // start.
    const Speed first = player.develop(scale, ZelkResourceFormatRgba8);
    const Speed rgba = player.develop(scale, ZelkResourceFormatRgba8);
    const Speed decode = player.decodeOnly(scale);
    player.develop(scale, ZelkResourceFormatRgb16); // until the pictures have their memory
    const Speed rgb = player.develop(scale, ZelkResourceFormatRgb16);
    const Speed read = player.readOnly();
    const Speed rgbaWaiting = player.developAndWait(scale, ZelkResourceFormatRgba8);
    const Speed floatWaiting = player.developAndWait(scale, ZelkResourceFormatBgraFloat);
    // Processor time per frame is compared, not frames a second, so idle threads do not count.
    // With 50 ms for Rgba8, 2 ms for reading and 40 ms for decoding, developing adds 48 / 40 - 1 =
    // 20 %.
    const double withoutReading = rgba.processorSecondsPerFrame() - read.processorSecondsPerFrame();
    const double added = withoutReading / decode.processorSecondsPerFrame() - 1;
    std::printf(
        "%7u  %7s  %13.0f ms  %12.1f  %6.1f  %11.1f  %12.1f  %12.0f  %6.1f  %6.1f  %6.0f  %13.0f %%  %13.1f  %17.1f\n",
        threads, name, 1000 * first.firstPictureSeconds, first.framesPerSecond, rgba.framesPerSecond,
        rgba.pageFaultsPerFrame, rgba.busyThreads, rgba.framesPerSecond * megabytes, rgb.framesPerSecond,
        decode.framesPerSecond, read.framesPerSecond, 100 * added, rgbaWaiting.framesPerSecond,
        floatWaiting.framesPerSecond);
}

Seconds runFfmpeg(const std::string& arguments)
{
    const auto start = Clock::now();
    // The command goes through the shell, so paths in it need quotes. -y lets a later call
    // overwrite files of the same name, on which play and the loop over the kinds rely.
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
    // Joins `count` frames into one file by looping over the short one without encoding again,
    // then times only the decoding, whose output is thrown away.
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
            const uint64_t count = threads == 1 || smallRun ? 16 : 96, lead = 2 * threads;
            const Seconds start = play(threads, lead);
            // Both runs include `lead` frames, so the difference is the time for `count` more.
            // With one thread, runs of 2 and 18 frames that take 0.5 s and 2.5 s give 16 / 2 = 8
            // frames a second.
            const double rate = double(count) / (play(threads, lead + count) - start).count();
            std::printf("%7u  %15.1f  %6.0f\n", threads, rate, rate * megabytes);
        }
    }
}

} // namespace

int main(int argumentCount, char** arguments)
try {
    using namespace zelk::test;
    // Width and height count only when both are given; a single argument is ignored and the
    // defaults hold.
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
        // Encoding in a child keeps its threads and memory out of this process, from which the
        // measuring ones are forked. The clip comes back through the file, since the child's
        // memory is its own.
        runInNewProcess([&] { writeClip(path, clip); });
        const double megabytes = double(std::filesystem::file_size(path)) * 1e-6 / distinctFrames;
        std::printf(
            "\n%u x %u, layout variant %u, frames of %.1f MB; frames a second\n", width, height, variant, megabytes);
        std::printf("threads    scale  first picture  first second   Rgba8  page faults  busy threads  MB/s (Rgba8)   "
                    "Rgb16  decode    read  developing adds  Rgba8 waiting  BgraFloat waiting\n");
        for (const unsigned threads : {1u, std::thread::hardware_concurrency()}) {
            for (const auto& [name, scale] : scales)
                runInNewProcess(
                    [&, name = name, scale = scale] { measureScale(path, megabytes, threads, name, scale); });
        }
    }
    compareWithFfmpeg(folder, width, height);
    return EXIT_SUCCESS;
} catch (const std::exception& error) {
    // The locals of main, the temporary folder among them, are already destroyed when the handler
    // of a function try block runs.
    std::fprintf(stderr, "%s\n", error.what());
    return EXIT_FAILURE;
}
