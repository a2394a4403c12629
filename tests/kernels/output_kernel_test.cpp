// Compares all output kernels with the plain version on small pictures: every option, format, layout and anamorphic
// mode, any width and place of the crop, and any division into bands. Also checks that nothing is written outside the
// picture.

#include "kernel_params.h"
#include "plain_kernel.h"

#include <cmath>
#include <cstring>
#include <gtest/gtest.h>
#include <memory>
#include <random>
#include <string>

namespace zelk::test {
namespace {

using Flags = OutputKernelFlags;

constexpr int planeWidth = 320, planeHeight = 40; // more than two strips

// The planes have their exact size, so that the address sanitizer sees any read beyond them.
struct Frame {
    std::vector<uint16_t> plane0;
    std::vector<int16_t> plane1, plane2;

    // Half planes have half the width, and half the rows as well unless fullRows is set. The sizes
    // of the later planes are taken from the earlier ones, so the members must stay in this order.
    Frame(bool halfPlanes, bool fullRows)
        : plane0(planeWidth * planeHeight),
          plane1(plane0.size() / (halfPlanes ? fullRows ? 2 : 4 : 1)),
          plane2(plane1.size())
    {
        // The seed is fixed, so that a failure comes back in the next run.
        std::minstd_rand random(7);
        for (size_t i = 0; i < plane0.size(); ++i) {
            const bool wild = random() % 16 == 0; // a few values that no camera gives
            plane0[i] = wild ? uint16_t(random())
                             : uint16_t(1500 + 1400 * std::sin(double(i % planeWidth) / 9) + random() % 64);
        }
        for (auto* plane : {&plane1, &plane2})
            for (int16_t& sample : *plane) sample = int16_t(random() % 16 == 0 ? random() : random() % 400 - 200);
    }
    // The result only points into the vectors. The frame must live as long as the planes are in
    // use.
    DecodedPlanes planes() const { return {plane0.data(), plane1.data(), plane2.data(), planeWidth, planeHeight}; }
};

std::vector<float> makeLut3D(uint32_t size)
{
    std::vector<float> lut(3 * size * size * size);
    std::minstd_rand random(3);
    // Values go from -0.1 to 1.099, so both ends of the clipping in integer formats are reached.
    for (float& value : lut) value = float(random() % 1200) / 1000 - 0.1f;
    return lut;
}

std::unique_ptr<OutputKernelParams> makeParams(const Options& options, uint32_t mode = 0)
{
    auto params = makeKernelParams(options.format, options.flags, mode);
    params->planeRows = planeHeight;
    return params;
}

void setRect(OutputKernelParams& params, const OutputRect& rect)
{
    // Size comes first here and the position after it. Halves of odd numbers are rounded down.
    params.planeRect = {rect.width, rect.height, rect.x, rect.y};
    params.chromaPlaneRect = {rect.width / 2, rect.height / 2, rect.x / 2, rect.y / 2};
}

// Returns the kernel's picture, made in bands from the last to the first. Fails when a byte around the picture changes.
std::vector<uint8_t> run(const Options& options, const OutputKernelParams& params, const DecodedPlanes& planes,
    const OutputRect& rect, const Lut3D& lut, uint32_t bandRows, size_t size)
{
    constexpr size_t guard = 64;
    // Bytes that the kernel forgets inside the picture keep this pattern too, and then show up in
    // the comparison with the plain picture.
    std::vector<uint8_t> output(size + 2 * guard + 1, 0xA5);
    uint8_t* const picture = output.data() + guard + 1; // any alignment will do
    const OutputKernel kernel = outputKernelFor(options.cells, options.flags, options.format);
    // The number of bands is rounded up, so the last one may have fewer rows. Going backwards
    // shows that no band depends on an earlier one. The counter is signed because the loop ends at
    // -1.
    for (int band = int((rect.height + bandRows - 1) / bandRows) - 1; band >= 0; --band)
        kernel(picture, &params, planes.plane0, planes.plane1, planes.plane2, &rect, uint16_t(planes.stride),
            uint16_t(band), uint16_t(bandRows), lut.data, lut.size);
    // In front of the picture there are guard + 1 bytes and behind it guard. The reported position
    // is relative to the picture's first byte, so it is negative in front of it.
    for (size_t i = 0; i < output.size(); ++i)
        if ((i <= guard || i > guard + size) && output[i] != 0xA5)
            ADD_FAILURE() << "wrote at byte " << int(i - guard - 1);
    return {picture, picture + size};
}

// Colour planes are smaller only without an anamorphic mode, and then for cells or at full
// resolution. In all other cases they are as large as plane 0, and a frame of the wrong kind would
// be read beyond its end.
bool hasHalfPlanes(const Options& options, uint32_t mode)
{
    return mode == 0 && (options.cells || options.has(Flags::FullResolution));
}

std::string name(const Options& options, uint32_t mode)
{
    return std::string(options.cells ? "cells" : "three planes") + ", flags " + std::to_string(options.flags) +
           ", format " + std::to_string(options.format) + ", mode " + std::to_string(mode);
}

TEST(OutputKernel, EveryEntryGivesThePlainPicture)
{
    const std::vector<float> cube = makeLut3D(5);
    const Lut3D lut{cube.data(), 5};
    const Frame full(false, false), half(true, false);
    const OutputRect rect{8, 6, 41, 20};
    for (const bool cells : {false, true})
        for (uint32_t flags = 0; flags < Flags::Count; ++flags)
            for (uint32_t format = 0; format < outputFormats.size(); ++format) {
                const Options options{cells, flags, format};
                const auto params = makeParams(options);
                setRect(*params, rect);
                for (uint32_t mode = 0; mode < 6; ++mode) {
                    // The block is made once for all modes, and just this field changes between
                    // them.
                    params->anamorphicMode = mode;
                    const DecodedPlanes planes = (hasHalfPlanes(options, mode) ? half : full).planes();
                    const auto expected = convert(options, *params, planes, rect, lut);
                    // Bands of one group are the smallest possible division, with the most borders
                    // between bands. The second run uses 18 groups per band. The assertion ends
                    // the test at the first difference instead of reporting it for thousands of
                    // combinations.
                    ASSERT_EQ(run(options, *params, planes, rect, lut, groupRows[mode], expected.size()), expected)
                        << name(options, mode);
                    ASSERT_EQ(run(options, *params, planes, rect, lut, 18 * groupRows[mode], expected.size()), expected)
                        << name(options, mode);
                }
            }
}

TEST(OutputKernel, AnyCropWorks)
{
    const Frame full(false, false), half(true, false), fullRows(true, true);
    // In turn: no width at all, a single pixel, an odd height, odd places and sizes, the whole
    // plane, a crop that reaches 11 columns and 5 rows beyond the plane, and two that lie entirely
    // to the right of it or below it. The exact plane sizes make any read for the missing pixels
    // visible.
    const OutputRect rects[]{{0, 0, 0, 8}, {2, 2, 1, 1}, {0, 0, 8, 3}, {3, 5, 301, 9}, {0, 0, planeWidth, planeHeight},
        {planeWidth - 9, planeHeight - 7, 20, 12}, {planeWidth + 3, 1, 140, 4}, {1, planeHeight + 2, 5, 6}};
    for (const OutputRect& rect : rects)
        for (const bool cells : {false, true})
            for (const uint32_t flags : {0u, +Flags::FullResolution})
                for (uint32_t mode = 0; mode < 6; ++mode)
                    for (const uint32_t subsampleY : {1, 2}) {
                        // Colour planes with all rows are tried just for cells without flags or an
                        // anamorphic mode.
                        if (subsampleY == 1 && (flags || mode || !cells)) continue;
                        // Modes 0 to 5 get the formats 3, 4, 5, 6, 3 and 4, which spreads the
                        // sample types over the modes without another loop.
                        const Options options{cells, flags, mode % 4 + 3};
                        const auto params = makeParams(options, mode);
                        setRect(*params, rect);
                        params->colourSubsampleY = subsampleY;
                        const DecodedPlanes planes = (!hasHalfPlanes(options, mode) ? full
                                                      : subsampleY == 1             ? fullRows
                                                                                    : half)
                                                         .planes();
                        const auto expected = convert(options, *params, planes, rect, {});
                        // Seven groups put the borders between bands at other rows than single
                        // groups do.
                        for (const uint32_t groups : {1, 7})
                            EXPECT_EQ(
                                run(options, *params, planes, rect, {}, groups * groupRows[mode], expected.size()),
                                expected)
                                << name(options, mode) << ", crop at " << rect.x << ", " << rect.y << ", rows "
                                << subsampleY;
                    }
}

// The cubes have their exact size, and the brightest pixels reach their last colour.
TEST(OutputKernel, ReadsNothingBeyondA3DLut)
{
    const Frame frame(false, false);
    const OutputRect rect{0, 0, planeWidth, 4};
    const Options options{false, Flags::Post3DLut, 6};
    const auto params = makeParams(options);
    for (const uint32_t size : {1, 2, 3}) {
        // The cube has 3, 24 or 81 floats. At the last colour there is no next neighbour, so a
        // kernel that fetched one anyway would read past the vector. With size 1 this holds for
        // every pixel.
        const std::vector<float> cube = makeLut3D(size);
        const Lut3D lut{cube.data(), size};
        const auto expected = convert(options, *params, frame.planes(), rect, lut);
        EXPECT_EQ(run(options, *params, frame.planes(), rect, lut, 4, expected.size()), expected) << "size " << size;
    }
}

// A clip's metadata may hold anything: a white balance of 0, an exposure of NaN, a 3D LUT with infinite colours.
TEST(OutputKernel, UntrustedParametersGiveADefinedPicture)
{
    constexpr float infinity = std::numeric_limits<float>::infinity(), nan = std::numeric_limits<float>::quiet_NaN();
    std::vector<float> cube = makeLut3D(2);
    // These are the green of the second colour and the red of the fourth. Interpolating with them
    // gives infinities, and NaN where a weight is zero or both signs meet.
    cube[4] = infinity;
    cube[9] = -infinity;
    const Frame frame(false, false);
    const OutputRect rect{4, 4, 40, 8};
    for (const float gain : {0.f, nan, infinity, -infinity})
        for (const float entry : {0.5f, nan, infinity})
            for (const bool cells : {false, true})
                for (uint32_t flags = 0; flags < Flags::FullResolution; ++flags)
                    for (const uint32_t format : {0, 2, 6}) {
                        const Options options{cells, flags, format};
                        const auto params = makeParams(options, 5);
                        setRect(*params, rect);
                        params->channelGain[0] = gain;
                        // The curve holds floats just in these cases. Otherwise its entries are
                        // integers, and writing floats over them would test nothing useful. Every
                        // fifth entry is replaced, so interpolation also meets a bad entry beside
                        // a good one.
                        if (format == 6 || options.has(Flags::Saturation | Flags::Post3DLut))
                            for (size_t i = 0; i < 32768; i += 5) std::memcpy(&params->outputLut[4 * i], &entry, 4);
                        const Lut3D lut{cube.data(), 2};
                        auto expected = convert(options, *params, frame.planes(), rect, lut);
                        auto picture = run(options, *params, frame.planes(), rect, lut, 2, expected.size());
                        if (format == 6) { // any NaN is as good as another
                            // The pictures are compared byte by byte, but the sign and the payload
                            // of a NaN depend on the instructions and the order of their operands.
                            // Both pictures get the same NaN, while all other values must still
                            // match exactly.
                            for (auto* bytes : {&expected, &picture})
                                for (size_t i = 0; i < bytes->size(); i += 4) {
                                    float value;
                                    std::memcpy(&value, &(*bytes)[i], 4);
                                    if (std::isnan(value)) std::memcpy(&(*bytes)[i], &nan, 4);
                                }
                        }
                        ASSERT_EQ(picture, expected) << name(options, 5) << ", gain " << gain << ", entry " << entry;
                    }
}

} // namespace
} // namespace zelk::test
