// Develops frames of a clip, in its own gamma and gamut, and writes each as a 16-bit PNG file beside it.
//   clip_to_png CLIP [FRAME [full|half|quarter|eighth [COUNT]]]

#include "arguments.h"
#include "helpers.h"

#include <atomic>
#include <cinttypes>
#include <condition_variable>
#include <cstdlib>
#include <filesystem>
#include <mutex>
#include <png.h>

static void writePng(const std::string& path, uint32_t width, uint32_t height, const uint8_t* pixels)
{
    std::unique_ptr<FILE, int (*)(FILE*)> file(std::fopen(path.c_str(), "wb"), std::fclose);
    if (!file) throw std::runtime_error("Can't write " + path);
    png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
    png_infop info = png_create_info_struct(png);
    if (!info || setjmp(png_jmpbuf(png))) { // libpng comes back here when it fails
        png_destroy_write_struct(&png, &info);
        throw std::runtime_error("Can't write " + path);
    }
    png_init_io(png, file.get());
    png_set_compression_level(png, 1);
    png_set_IHDR(png, info, width, height, 16, PNG_COLOR_TYPE_RGB, PNG_INTERLACE_NONE, PNG_COMPRESSION_TYPE_DEFAULT,
        PNG_FILTER_TYPE_DEFAULT);
    png_write_info(png, info);
    png_set_swap(png); // samples are little-endian
    for (uint32_t row = 0; row < height; ++row) png_write_row(png, pixels + size_t(row) * width * 6);
    png_write_end(png, info);
    png_destroy_write_struct(&png, &info);
    // A network disk may report only here that it is full.
    if (std::fclose(file.release()) != 0) throw std::runtime_error("Can't write " + path);
}

// Develops each frame as soon as it is read, and writes the pictures, which arrive in order. Writing takes longer than
// developing, and finished pictures would fill the memory, so only a few frames are in flight at a time.
// Each clip needs a Developer and a CodecSession of its own, or its pictures replace those of the clip before.
class Developer : public ReportingCallback {
public:
    Developer(std::string pictureName, ZelkResolutionScale pictureScale)
        : name(std::move(pictureName)), scale(pictureScale)
    {
    }

    // Waits until there is room for a frame and starts reading it. If it throws, you may go on with other frames.
    void start(IZelkClip& clip, uint64_t index)
    {
        {
            std::unique_lock lock(mutex);
            frameEnded.wait(lock, [this] { return framesInFlight < mostFramesInFlight; });
            ++framesInFlight;
        }
        try {
            Owned<IZelkJob> job;
            check(clip.CreateReadJob(index, into(job)), "CreateReadJob");
            submit(*job, index);
        } catch (...) {
            endFrame();
            throw;
        }
    }

    std::atomic<bool> hasFailed = false;

private:
    static constexpr int mostFramesInFlight = 3;

    static void submit(IZelkJob& job, uintptr_t index)
    {
        check(job.SetUserData(reinterpret_cast<void*>(index)), "SetUserData");
        check(job.Submit(), "Submit");
    }

    static uintptr_t indexOf(IZelkJob& job)
    {
        void* index = nullptr;
        job.GetUserData(&index);
        return reinterpret_cast<uintptr_t>(index);
    }

    // No exception may leave a callback.
    void ReadComplete(IZelkJob* read, HRESULT result, IZelkFrame* frame) override
    try {
        if (result == E_UNEXPECTED) throw std::runtime_error("It was dropped from the recording");
        check(result, "Reading");
        Owned<IZelkJob> job;
        check(frame->SetResolutionScale(scale), "SetResolutionScale");
        check(frame->SetResourceFormat(ZelkResourceFormatRgb16), "SetResourceFormat");
        check(frame->CreateDecodeAndProcessJob(nullptr, nullptr, into(job)), "CreateDecodeAndProcessJob");
        submit(*job, indexOf(*read));
    } catch (const std::exception& error) {
        failFrame(*read, error);
    }

    void ProcessComplete(IZelkJob* job, HRESULT result, IZelkProcessedImage* image) override
    try {
        void* pixels = nullptr;
        uint32_t width = 0, height = 0;
        check(result, "Developing");
        check(image->GetWidth(&width), "GetWidth");
        check(image->GetHeight(&height), "GetHeight");
        check(image->GetResource(&pixels), "GetResource");
        const std::string path = name + "-" + std::to_string(indexOf(*job)) + ".png";
        writePng(path, width, height, static_cast<const uint8_t*>(pixels));
        std::printf("%s: %u x %u\n", path.c_str(), width, height);
        endFrame();
    } catch (const std::exception& error) {
        failFrame(*job, error);
    }

    void failFrame(IZelkJob& job, const std::exception& error)
    {
        std::fprintf(stderr, "Frame %" PRIuPTR ": %s\n", indexOf(job), error.what());
        hasFailed = true;
        endFrame();
    }

    void endFrame()
    {
        const std::lock_guard lock(mutex);
        --framesInFlight;
        frameEnded.notify_one();
    }

    const std::string name;
    const ZelkResolutionScale scale;
    std::mutex mutex;
    std::condition_variable frameEnded;
    int framesInFlight = 0;
};

static ZelkResolutionScale toScale(const std::string& name)
{
    if (name == "full") return ZelkResolutionScaleFull;
    if (name == "half") return ZelkResolutionScaleHalf;
    if (name == "quarter") return ZelkResolutionScaleQuarter;
    if (name == "eighth") return ZelkResolutionScaleEighth;
    throw std::runtime_error("No such scale: " + name + " (there are full, half, quarter and eighth)");
}

int main(int argumentCount, char** arguments)
try {
    if (argumentCount < 2 || argumentCount > 5) {
        throw std::runtime_error("Usage: clip_to_png CLIP [FRAME [full|half|quarter|eighth [COUNT]]]");
    }
    const uint64_t first = argumentCount > 2 ? toNumber(arguments[2]) : 0;
    const ZelkResolutionScale scale = argumentCount > 3 ? toScale(arguments[3]) : ZelkResolutionScaleFull;
    const uint64_t count = argumentCount > 4 ? toNumber(arguments[4]) : 1;

    Developer developer(std::filesystem::path(arguments[1]).replace_extension(), scale);
    const CodecSession codec(developer);
    const Owned<IZelkClip> clip = codec.openClip(arguments[1]);
    checkRange(*clip, first, count);
    for (uint64_t index = first; index < first + count; ++index) developer.start(*clip, index);
    check(codec->WaitForJobs(), "WaitForJobs");
    return developer.hasFailed ? EXIT_FAILURE : EXIT_SUCCESS;
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return EXIT_FAILURE;
}
