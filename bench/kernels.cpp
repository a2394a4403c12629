// Measures the output kernels on one core: every option alone, all options together, every row source and every format.
// Next to each stands the time to copy as many bytes as the kernel reads and writes.

#include "kernel_params.h"
#include "kernels/output_kernel.h"
#include "sizes.h"

#include <benchmark/benchmark.h>
#include <cmath>
#include <cstring>
#include <random>
#include <string>
#include <utility>
#include <vector>

using namespace zelk;

namespace {

// The planes have a margin of 16 pixels on each side, hence the 32 more in both directions: a
// width of 3840 gives a stride of 3872. The rectangles in addKernel start at 16, 16 to skip it.
const uint32_t width = frameWidth, height = frameHeight, stride = width + 32, rows = height + 32;
constexpr uint32_t bandRows = 16, lutSize = 33;

// A soft picture with some noise, like one from a camera.
struct Frame {
    std::vector<uint16_t> plane0;
    std::vector<int16_t> plane1, plane2;
    std::vector<float> lut3d;
    std::vector<uint8_t> output, copySource;

    // Members are initialised in the order of their declaration, so plane0 must stay before plane1
    // and plane2, and output before copySource, which take their sizes from them. The output has
    // 16 bytes a pixel, enough for four floats.
    Frame()
        : plane0(stride * rows),
          plane1(plane0.size()),
          plane2(plane0.size()),
          lut3d(3 * lutSize * lutSize * lutSize),
          output(size_t(width) * height * 16),
          copySource(output.size(), 1)
    {
        std::minstd_rand random;
        for (uint32_t i = 0; i < plane0.size(); ++i) {
            const float x = float(i % stride) / stride, y = float(i / stride) / rows;
            const int noise = int(random() % 16);
            // Both sines together stay within 1300 of 1500, so with noise of 0 to 15 the values
            // lie between 200 and 2815 and are never negative when they become unsigned.
            plane0[i] = uint16_t(1500 + 1000 * std::sin(9 * x + 5 * y) + 300 * std::sin(40 * y) + noise);
            plane1[i] = int16_t(200 * std::sin(7 * x) + noise);
            plane2[i] = int16_t(200 * std::cos(8 * y) - noise);
        }
        for (size_t i = 0; i < lut3d.size(); ++i) lut3d[i] = float(i % lutSize) / lutSize;
    }
};

// Indexed by the format number, so there must be a name for each entry of outputFormats, in the
// same order.
constexpr const char* formatNames[]{"rgba", "bgra", "16il", "16al", "16la", "16pl", "f32s", "f32p", "f32a"};

void report(benchmark::State& state, size_t pixels)
{
    // The library multiplies this by the rounds and divides by the time, so `pixels` is the count
    // for one round.
    state.counters["Mpixel/s"] =
        benchmark::Counter(double(pixels) / 1e6, benchmark::Counter::kIsIterationInvariantRate);
}

void addKernel(const std::string& name, bool cells, uint32_t flags, uint32_t format, uint32_t mode = 0)
{
    // One picture serves all benchmarks. It is static so that it is still there when the
    // registered lambdas run, after this function has returned.
    static Frame frame;
    const bool halfPlanes = mode == 0 && (cells || flags & OutputKernelFlags::FullResolution);
    const size_t pixels = size_t(width) * rowGroups[mode].squeeze(height);
    // Three planes of 16 bits make 6 bytes a pixel. When the last two have half the width and
    // height, each adds a quarter of 2 bytes, so the sum is 2 + 0.5 + 0.5 = 3. What the kernel
    // writes comes on top.
    const size_t bytes = size_t(width) * height * (halfPlanes ? 3 : 6) + pixels * outputFormats[format].pixelBytes();
    benchmark::RegisterBenchmark((name + ", kernel").c_str(), [=](benchmark::State& state) {
        const auto params = zelk::test::makeKernelParams(format, flags, mode);
        params->planeRect = {width, height, 16, 16};
        params->chromaPlaneRect = {width / 2, height / 2, 8, 8};
        params->planeRows = rows;
        const auto kernel = outputKernelFor(cells, flags, format);
        const OutputRect rect{16, 16, width, height};
        // The kernel gets the picture in bands, each named by its index: in mode 0, 2160 rows make
        // 135 bands of 16. In the other modes a band is four whole groups of plane rows.
        const uint32_t band = mode == 0 ? bandRows : 4 * rowGroups[mode].planeRows;
        for (auto _ : state)
            for (uint32_t i = 0; i < height / band; ++i)
                kernel(frame.output.data(), params.get(), frame.plane0.data(), frame.plane1.data(), frame.plane2.data(),
                    &rect, stride, uint16_t(i), uint16_t(band), frame.lut3d.data(), lutSize);
        report(state, pixels);
    });
    benchmark::RegisterBenchmark((name + ", copy").c_str(), [=](benchmark::State& state) {
        for (auto _ : state) {
            // A copy both reads and writes each byte, so copying half of `bytes` moves as much
            // memory as the kernel does.
            std::memcpy(frame.output.data(), frame.copySource.data(), bytes / 2);
            benchmark::ClobberMemory();
        }
        report(state, pixels);
    });
}

} // namespace

int main(int argc, char** argv)
{
    using Flags = OutputKernelFlags;
    for (uint32_t format = 0; format < outputFormats.size(); ++format)
        addKernel(std::string("three planes, ") + formatNames[format], false, 0, format);
    constexpr std::pair<const char*, uint32_t> options[]{{"highlight recovery", Flags::HighlightRecovery},
        {"saturation", Flags::Saturation}, {"flip", Flags::FlipVertical}, {"3D LUT", Flags::Post3DLut},
        {"gamut compression", Flags::GamutCompression}, {"all options", 127 - Flags::FullResolution}};
    for (const auto& [name, flags] : options) addKernel(std::string("three planes, rgba, ") + name, false, flags, 0);
    addKernel("three planes at full scale, rgba", false, Flags::FullResolution, 0);
    for (uint32_t mode = 1; mode <= 5; ++mode)
        addKernel("three planes, rgba, anamorphic mode " + std::to_string(mode), false, 0, 0, mode);
    for (uint32_t format : {0, 2, 6})
        addKernel(std::string("cells at full scale, ") + formatNames[format], true, Flags::FullResolution, format);
    addKernel("cells at full scale, rgba, chroma roll-off", true, Flags::FullResolution | Flags::ChromaRollOff, 0);
    addKernel("cells at full scale, rgba, all options", true, 127, 0);
    addKernel("cells at reduced scale, rgba", true, 0, 0);

    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
