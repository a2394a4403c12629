// Develops frames of a clip and writes each as a 16-bit PNG file.
//   clip_to_png CLIP [FRAME [full|half|qrtr|eith [COUNT]]]

#include "helpers.h"

#include <cinttypes>
#include <cstdlib>
#include <png.h>

static void writePng(const std::string& path, uint32_t width, uint32_t height, const uint8_t* pixels)
{
    const std::unique_ptr<FILE, int (*)(FILE*)> file(std::fopen(path.c_str(), "wb"), std::fclose);
    if (!file) throw std::runtime_error("Can't write " + path);
    png_structp png = png_create_write_struct(
        PNG_LIBPNG_VER_STRING, nullptr, [](png_structp, png_const_charp message) { throw std::runtime_error(message); },
        nullptr);
    png_infop info = png_create_info_struct(png);
    png_init_io(png, file.get());
    png_set_compression_level(png, 1);
    png_set_IHDR(png, info, width, height, 16, PNG_COLOR_TYPE_RGB, PNG_INTERLACE_NONE, PNG_COMPRESSION_TYPE_DEFAULT,
        PNG_FILTER_TYPE_DEFAULT);
    png_write_info(png, info);
    png_set_swap(png); // samples are little-endian
    for (uint32_t row = 0; row < height; ++row) png_write_row(png, pixels + size_t(row) * width * 6);
    png_write_end(png, info);
    png_destroy_write_struct(&png, &info);
    if (std::fflush(file.get()) != 0) throw std::runtime_error("Can't write " + path);
}

// Each frame that was read is developed at once; the pictures arrive in order.
class Developer : public Callback {
public:
    Developer(std::string name, ZelkResolutionScale scale, uint64_t count)
        : name(std::move(name)), scale(scale), count(count)
    {
    }

    void ReadComplete(IZelkJob*, HRESULT result, IZelkFrame* frame) override
    {
        Owned<IZelkJob> job;
        uint64_t index = 0;
        if (result == S_OK) result = frame->GetFrameIndex(&index);
        if (result == S_OK) result = frame->SetResolutionScale(scale);
        if (result == S_OK) result = frame->SetResourceFormat(ZelkResourceFormatRgb16);
        if (result == S_OK) result = frame->CreateDecodeAndProcessJob(nullptr, nullptr, into(job));
        if (result == S_OK) result = job->SetUserData(reinterpret_cast<void*>(index));
        if (result == S_OK) result = job->Submit();
        if (result != S_OK) std::fprintf(stderr, "\nA frame can't be read (0x%08X)\n", static_cast<unsigned>(result));
    }

    void ProcessComplete(IZelkJob* job, HRESULT result, IZelkProcessedImage* image) override
    try {
        void *index = nullptr, *pixels = nullptr;
        uint32_t width = 0, height = 0;
        check(result, "Developing");
        check(job->GetUserData(&index), "GetUserData");
        check(image->GetWidth(&width), "GetWidth");
        check(image->GetHeight(&height), "GetHeight");
        check(image->GetResource(&pixels), "GetResource");
        const std::string path = name + "-" + std::to_string(reinterpret_cast<uintptr_t>(index)) + ".png";
        writePng(path, width, height, static_cast<const uint8_t*>(pixels));
        std::printf("\r%" PRIu64 " of %" PRIu64 ": %s, %u x %u", ++written, count, path.c_str(), width, height);
        std::fflush(stdout);
    } catch (const std::exception& error) {
        std::fprintf(stderr, "\n%s\n", error.what());
    }

    uint64_t written = 0;

private:
    const std::string name;
    const ZelkResolutionScale scale;
    const uint64_t count;
};

int main(int argumentCount, char** arguments)
try {
    if (argumentCount < 2) throw std::runtime_error("clip_to_png CLIP [FRAME [full|half|qrtr|eith [COUNT]]]");
    const std::string path = arguments[1];
    const std::string scale = argumentCount > 3 ? arguments[3] : "full";
    if (scale.size() != 4) throw std::runtime_error("No such scale: " + scale);
    const uint64_t first = argumentCount > 2 ? std::strtoull(arguments[2], nullptr, 10) : 0;
    const uint64_t count = argumentCount > 4 ? std::strtoull(arguments[4], nullptr, 10) : 1;

    const Owned<IZelkFactory> factory(CreateCorvantineRawFactoryInstance());
    if (!factory) throw std::runtime_error("This processor lacks the vector instructions that the library needs");
    Owned<IZelkCodec> codec;
    Owned<IZelkClip> clip;
    check(factory->CreateCodec(into(codec)), "CreateCodec");
    check(codec->OpenClip(Text(path), into(clip)), "Opening the clip");

    Developer developer(path.substr(0, path.rfind('.')),
        ZelkResolutionScale(zelk::code({scale[0], scale[1], scale[2], scale[3], 0})), count);
    check(codec->SetCallback(&developer), "SetCallback");
    for (uint64_t frame = first; frame < first + count; ++frame) {
        Owned<IZelkJob> job;
        check(clip->CreateReadJob(frame, into(job)), "Reading a frame");
        check(job->Submit(), "Submit");
    }
    check(codec->WaitForJobs(), "WaitForJobs");
    std::printf("\n");
    return developer.written == count ? EXIT_SUCCESS : EXIT_FAILURE;
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return EXIT_FAILURE;
}
