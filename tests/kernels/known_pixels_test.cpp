// Runs whole kernels on small pictures whose results are known beforehand. There is a table for each step from the
// planes to the stored samples. All other steps are set to pass their values on.

#include "kernels/output_kernel.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <functional>
#include <gtest/gtest.h>
#include <vector>

namespace zelk::test {
namespace {

using Flags = OutputKernelFlags;
using Values = std::array<float, 3>;

// The numbers are the kernels' own format indices, so their order must match the table that
// outputKernelFor looks them up in. Three of the formats store a fourth sample of alpha, two keep
// each channel in a plane of its own, and the rest pack three samples a pixel.
constexpr uint32_t rgba = 0, bgra = 1, rgb16 = 2, rgba16 = 3, bgra16 = 4, planar16 = 5, rgbFloat = 6, planarFloat = 7,
                   bgraFloat = 8;

// The output curve gives linear values / 16.
struct Params : OutputKernelParams {
    // Value initialisation makes every field zero that isn't set below, so offsets, cell weights,
    // the saturation factor and the roll-off are neutral until a test fills them.
    Params() : OutputKernelParams{}
    {
        // With a slope of 1, an offset of 0 and a knee that no sample reaches, the input curve
        // returns the sample itself.
        curveSlope = 1;
        curveKnee = 1e9f;
        // A linear value v falls on place v / 16, and the entry there is its own place number. A
        // value of 65535 lands at about 4096, so there is room in the 32768 entries for recovered
        // highlights well above the clip level.
        lutScale = 1 / 16.f;
        channelGain = {1, 1, 1};
        // The matrix holds two factors for each output channel. They multiply red minus blue and
        // green minus blue, and blue is added to the sum, so a grey pixel stays grey whatever the
        // factors are. These values leave all three channels as they are.
        colourMatrix = {1, 0, 0, 1, 0, 0};
        colourSubsampleX = colourSubsampleY = 2;
        setOutputCurve([](int place) { return float(place); });
    }
    void setOutputCurve(const std::function<float(int)>& value)
    {
        // The curve is stored as raw bytes, hence the copy of four bytes per entry. Kernels for
        // integer formats read floats here only when saturation or a cube follows, so tests that
        // use this curve with such formats set one of those flags.
        for (int i = 0; i < 32768; ++i) {
            const float entry = value(i);
            std::memcpy(&outputLut[4 * i], &entry, sizeof entry);
        }
    }
    // Sets the three entries of the output curve that the channels of cameraFrame fall on.
    void setOutputValues(Values values)
    {
        // Divided by 16, these three values fall exactly on places 0, 1 and 2, so that
        // interpolation adds nothing from a neighbour.
        setCamera({0, 16, 32});
        setOutputCurve([=](int place) { return values[std::min(place, 2)]; });
    }
    // Makes the input curve give any three values for the channels of cameraFrame, which are 0, 2 and 4.
    void setCamera(Values channels)
    {
        // Below the knee the curve is offset + slope * sample: 0 gives the first value and 2 gives
        // offset + 2 * slope, which is the second. Sample 4 lies above the knee of 3, where the
        // linear and quadratic terms are still zero and just the constant is left. The three
        // values are therefore independent of each other.
        curveOffset = channels[0];
        curveSlope = (channels[1] - channels[0]) / 2;
        curveKnee = 3;
        curveConstant = channels[2];
    }
};

// The stride counts samples of plane 0. Half-width colour planes are read with half of it.
struct Frame {
    int stride;
    std::vector<uint16_t> plane0;
    std::vector<int16_t> plane1, plane2;
};

Frame evenFrame(int sample0, int sample1, int sample2)
{
    // All planes get the full 16 samples. Layouts with smaller colour planes read fewer of them,
    // which makes no difference because all samples of a plane are equal.
    return {
        4, std::vector(16, uint16_t(sample0)), std::vector(16, int16_t(sample1)), std::vector(16, int16_t(sample2))};
}
// In the three-plane layout, green is 2 - (1 - 1) / 2 = 2, red is 2 + 2 * -1 = 0 and blue is 2 + 2
// * 1 = 4. These are the inputs that setCamera is built for.
const Frame cameraFrame = evenFrame(2, 1, -1);

// Three floats per entry, in the order that makeCube writes them.
struct Cube {
    uint32_t size;
    std::vector<float> colours;
};

// Converts the whole crop in one call. It overwrites the rectangles and the row count in params,
// so a test can use the same block again with another frame or crop.
template <class Sample>
std::vector<Sample> convert(Params& params, bool cells, uint32_t flags, uint32_t format, const Frame& frame,
    const OutputRect& rect = {0, 0, 1, 1}, const Cube& cube = {})
{
    // The kernel's rectangles have the size before the position, the other way round from
    // OutputRect.
    params.planeRect = {rect.width, rect.height, rect.x, rect.y};
    params.chromaPlaneRect = {rect.width / 2, rect.height / 2, rect.x / 2, rect.y / 2};
    params.planeRows = uint32_t(frame.plane0.size() / frame.stride);
    // Four samples per pixel are enough for every format. With three channels the last quarter
    // stays zero, and StoredSamples relies on that.
    std::vector<Sample> picture(4 * rect.width * rect.height);
    // Band 0 with as many rows as the crop covers the picture in a single call.
    outputKernelFor(cells, flags, format)(reinterpret_cast<uint8_t*>(picture.data()), &params, frame.plane0.data(),
        frame.plane1.data(), frame.plane2.data(), &rect, uint16_t(frame.stride), 0, uint16_t(rect.height),
        cube.colours.data(), cube.size);
    return picture;
}

// Returns a pixel's linear values as they reach the output curve.
Values develop(Params& params, bool cells, uint32_t flags, const Frame& frame, const OutputRect& rect = {0, 0, 1, 1},
    uint32_t row = 0, uint32_t column = 0)
{
    // Float output is neither rounded nor clipped, and multiplying by 16 undoes the output curve.
    // Row and column count from the corner of the crop.
    const auto picture = convert<float>(params, cells, flags, rgbFloat, frame, rect);
    const float* const pixel = &picture[3 * (row * rect.width + column)];
    return {16 * pixel[0], 16 * pixel[1], 16 * pixel[2]};
}

// The pixel at column 1 lies between the colour sites at columns 0 and 2. Plane 0 tells how far
// the colour has moved from one to the other: a guide of 175 between 100 and 200 is three quarters
// of the way, and 40 + 0.75 * 40 = 70.
TEST(KnownPixels, ColoursBetweenSites)
{
    const struct {
        std::array<int, 3> guide; // at the first site, between the two and at the second
        std::array<int, 2> sites;
        // The smallest step that the guide is divided by. From 100 to 110 with a floor of 38, a
        // guide of 120 is first limited to 110, which is 5 past the middle. The place is then 0.5
        // + 5 / 38 = 0.63 and the colour 65. With a floor of 0 it is 0.5 + 5 / 10 = 1, the second
        // site's 80.
        float floor;
        // A guide without any step gives the mean, even when the floor is 0 as well. Halves are
        // rounded upwards: 60.5 becomes 61 and -50.5 becomes -50.
        float colour;
    } cases[]{
        {{100, 175, 200}, {40, 80}, 38, 70}, {{100, 120, 110}, {40, 80}, 38, 65}, // a step that may be noise
        {{100, 120, 110}, {40, 80}, 0, 80}, {{500, 500, 500}, {40, 81}, 0, 61}, {{500, 500, 500}, {-101, 0}, 20, -50},
        {{3113, 3111, 3075}, {740, 3445}, 20, 883}, // an exact division gives 882
    };
    for (const auto& [guide, sites, floor, colour] : cases) {
        Params params;
        params.colourSitePhase = 3;
        params.gradientFloor = floor;
        // The last guide and the last site fill the whole planes first, and the samples at the
        // start are then replaced. Only plane1[0] belongs to the first site.
        Frame frame = evenFrame(guide[2], sites[1], 0);
        frame.plane0[0] = uint16_t(guide[0]);
        frame.plane0[1] = uint16_t(guide[1]);
        frame.plane1[0] = int16_t(sites[0]);
        const Values pixel = develop(params, false, Flags::FullResolution, frame, {1, 0, 1, 1});
        // Plane 2 is zero, so green is plane 0 minus half of the colour. Turning that round gives
        // the interpolated colour back.
        EXPECT_EQ(2 * (float(guide[1]) - pixel[1]), colour) << guide[1] << ", floor " << floor;
    }
}

// The pixel lies in the middle of four sites. Plane 0 guides the colour a quarter of the way from the first site to the
// last. The other two sites contribute their mean.
TEST(KnownPixels, ColoursAmongFourSites)
{
    // In the first case the guide is (550 - 500) / (700 - 500) = 0.25 of the way, so the outer
    // sites give 1000 + 0.25 * 1000 = 1250. The other two have equal guides of 600 and give their
    // mean, -500. The mean of both results is 375.
    const struct {
        std::array<int16_t, 4> sites;
        float colour;
    } cases[]{{{1000, -600, -400, 2000}, 375}, {{4096, 4096, 4096, 4096}, -4096}}; // large sums wrap
    for (const auto& [sites, colour] : cases) {
        Params params;
        params.colourSitePhase = 3;
        params.gradientFloor = 16;
        Frame frame = evenFrame(600, 0, 0);
        // Samples 0, 5 and 10 lie on the diagonal of a plane that is 4 wide: the first site, the
        // pixel itself and the last site.
        frame.plane0[0] = 500;
        frame.plane0[5] = 550;
        frame.plane0[10] = 700;
        std::copy(sites.begin(), sites.end(), frame.plane1.begin());
        const Values pixel = develop(params, false, Flags::FullResolution, frame, {1, 1, 1, 1});
        EXPECT_EQ(2 * (550 - pixel[1]), colour);
    }
}

// Mode 1 makes 9 rows out of 12 and mode 5 makes 6. On a ramp of 1000 per row, the results must
// stay close to the centres of the source rows they cover, such as 1500 and 3500 for pairs.
TEST(KnownPixels, SqueezedRows)
{
    const struct {
        uint32_t mode;
        std::vector<float> rows;
    } cases[]{
        {1, {1174, 2497, 3841, 5159, 6500, 7841, 9159, 10503, 11826}},
        {5, {1506, 3473, 5500, 7500, 9509, 11494}},
    };
    // The rows of 9999 lie just outside the crop. If the filter read them instead of staying
    // within the crop, the first and last results would be pulled away.
    Frame frame{1, {9999}, std::vector<int16_t>(16), std::vector<int16_t>(16)};
    for (int row = 1; row <= 12; ++row) frame.plane0.push_back(uint16_t(1000 * row));
    frame.plane0.resize(16, 9999);
    for (const auto& [mode, rows] : cases) {
        Params params;
        params.anamorphicMode = mode;
        const auto picture = convert<float>(params, true, 0, rgbFloat, frame, {0, 1, 1, 12});
        // The picture is one pixel wide, so a row is three floats. Just the rows that the mode
        // produces are compared; the picture has room for all 12.
        for (size_t row = 0; row < rows.size(); ++row) EXPECT_EQ(16 * picture[3 * row], rows[row]) << "mode " << mode;
    }
}

TEST(KnownPixels, Cells)
{
    Frame frame{16, {}, {}, {}};
    for (int row = 0; row < 16; ++row)
        for (int column = 0; column < 16; ++column) {
            // The added 50 forms a chequerboard, so that taking a neighbouring sample by mistake
            // changes the result clearly. The two gradients differ, which also reveals swapped
            // rows and columns.
            frame.plane0.push_back(uint16_t(200 + 10 * row + 3 * column + 50 * ((row + column) & 1)));
            // The colour planes are 8 wide but keep all 16 rows. With a vertical subsampling of 2
            // the kernel needs only the upper half of them.
            if (column >= 8) continue;
            frame.plane1.push_back(int16_t(20 + 5 * row - 3 * column));
            frame.plane2.push_back(int16_t(-30 + 2 * row + 4 * column));
        }
    const struct {
        uint32_t flags, subsampleY, row, column;
        Values inputs; // brightness and two differences
    } cases[]{
        {0, 2, 2, 2, {2922.140625f, 474.072601f, -183.243484f}},
        {0, 2, 3, 3, {3108, 496.868408f, -133.527222f}},
        {0, 1, 2, 2, {2922.140625f, 861.190918f, -56.8101959f}},
        {Flags::FullResolution, 2, 2, 2, {2741.5625f, 500.5f, -268.51828f}},
        {Flags::FullResolution, 2, 2, 3, {3510.890625f, 636.152222f, -311.857819f}},
        {Flags::FullResolution, 2, 3, 2, {3619.0625f, 753.128357f, -336.11142f}},
    };
    for (const auto& [flags, subsampleY, row, column, inputs] : cases) {
        Params params;
        // Both parts of this curve give 768 at the knee of 96: 8 * 96, and 144 + 5 * 96 + 96 * 96
        // / 64. At full resolution, row 2 and column 2 of the crop is sample 200 + 60 + 18 = 278
        // of plane 0, and 144 + 5 * 278 + 278 * 278 / 64 = 2741.5625.
        params.curveSlope = 8;
        params.curveQuadratic = 1 / 64.f;
        params.curveLinear = 5;
        params.curveConstant = 144;
        params.curveKnee = 96;
        params.curveColourOffset = params.inputLevel0 = 768;
        params.gradientFloor = 40;
        params.colourSubsampleY = subsampleY;
        // Five groups of four weights. Each group adds up to 144, so after the division it adds up
        // to one and keeps an even colour unchanged.
        constexpr int weightsA[]{35, 25, 35, 49, 5, 55, 77, 7, 77, 55, 5, 7, 11, 121, 11, 1, 20, 4, 20, 100};
        constexpr int weightsB[]{11, 1, 11, 121, 5, 7, 77, 55, 77, 7, 5, 55, 35, 49, 35, 25, 20, 100, 20, 4};
        for (int i = 0; i < 20; ++i) {
            params.cellWeightsA[i] = float(weightsA[i]) / 144;
            params.cellWeightsB[i] = float(weightsB[i]) / 144;
        }
        // For cells, plane 0 is the mean of the three channels, and the colours are half of blue
        // minus green and half of red minus green. The lines below undo the conversion, which
        // works only while no channel is clipped.
        const auto [red, green, blue] = develop(params, true, flags, frame, {4, 4, 8, 8}, row, column);
        EXPECT_NEAR((red + green + blue) / 3, inputs[0], 1e-3) << row << ", " << column;
        EXPECT_NEAR((blue - green) / 2, inputs[1], 1e-3) << row << ", " << column;
        EXPECT_NEAR((red - green) / 2, inputs[2], 1e-3) << row << ", " << column;
    }
}

// With three planes, green is the first sample minus half the sum of the other two: 1000 - (200 -
// 100) / 2 = 950. With cells it is minus two thirds of that sum: 1000 - 2 * 150 / 3 = 900. Blue
// and red then add twice their own difference. The channels are clipped only after this, to 4095
// or to 65535.
TEST(KnownPixels, ChannelsFromPlanes)
{
    const struct {
        bool cells;
        std::array<int, 3> samples;
        Values channels;
    } cases[]{
        {false, {1000, 200, -100}, {750, 950, 1350}},
        {false, {100, 400, 0}, {0, 0, 700}},
        {false, {4000, 0, 200}, {4095, 3900, 3900}},
        {false, {40000, 0, 0}, {4095, 4095, 4095}},
        {true, {1000, 300, -150}, {600, 900, 1500}},
        {true, {60000, 0, 6000}, {65535, 56000, 56000}},
        {true, {10, 0, -30}, {0, 30, 30}},
        {true, {100, 0, 14}, {118.666664f, 90.6666641f, 90.6666641f}},
    };
    for (const auto& [cells, samples, channels] : cases) {
        Params params;
        params.anamorphicMode = cells ? 5 : 0; // mode 5 doesn't change planes whose rows are all equal
        const Frame frame = evenFrame(samples[0], samples[1], samples[2]);
        // The crop has two rows because mode 5 joins two into one.
        EXPECT_EQ(develop(params, cells, 0, frame, {0, 0, 1, 2}), channels) << "from " << samples[0];
    }
}

// A sample equal to the knee already takes the upper part of the curve.
TEST(KnownPixels, InputCurveKnee)
{
    Params params;
    params.curveKnee = 100;
    params.curveConstant = 777;
    EXPECT_EQ(develop(params, false, 0, evenFrame(99, 0, 0)), (Values{99, 99, 99}));
    EXPECT_EQ(develop(params, false, 0, evenFrame(100, 0, 0)), (Values{777, 777, 777}));
}

// At 537, which is 25 above black, 25 * 0.02 = 0.5 gives a share of 0.5 + 0.5 * 0.5 = 0.75. The
// difference of 10 becomes 7.5. The remaining quarter of the 25, 6.25, times the last two
// parameters is then added, giving 6.058 and -2.163. Green is 537 - 2 * (6.058 - 2.163) / 3 =
// 534.40.
TEST(KnownPixels, ChromaRollOff)
{
    const struct {
        int brightness;
        Values channels;
    } cases[]{
        {412, {424.051282f, 389.435897f, 422.512821f}}, // the same share below black
        {512, {508.666667f, 508.666667f, 518.666667f}}, // black: half of the difference is left
        {537, {530.076923f, 534.403846f, 546.519231f}},
        {562, {555.333333f, 555.333333f, 575.333333f}}, // 50 above, all of it
    };
    for (const auto& [brightness, channels] : cases) {
        Params params;
        params.anamorphicMode = 5;
        params.inputLevel0 = 512;
        params.rollOffParams = {0, 0.02f, 0.5f, -0.5f, -0.230769202f, -0.346153826f};
        const Values pixel = develop(params, true, Flags::ChromaRollOff, evenFrame(brightness, 10, 0), {0, 0, 1, 2});
        for (int c = 0; c < 3; ++c) EXPECT_FLOAT_EQ(pixel[c], channels[c]) << brightness;
    }
}

TEST(KnownPixels, HighlightRecovery)
{
    const struct {
        Values camera, recovered;
    } cases[]{
        {{65535, 65535, 65535}, {65535, 131070, 87380}}, // grey once the gains are applied
        {{40000, 65535, 50000}, {40000, 77500, 50000}},
        {{40000, 65535, 62000}, {40000, 83506.1406f, 62000}},
        {{40000, 65535, 30000}, {40000, 65535, 30000}}, // never darker
        {{40000, 58981, 65535}, {40000, 58981, 65535}}, // not yet near clipping
        {{40000, 58982, 65535}, {40000, 58983.6094f, 65535}},
        {{50000, 60000, 62000}, {50000, 65923.125f, 64149.4414f}}, // blue follows the green just found
        {{20000, 70000, 70000}, {20000, 70000, 70000}},
    };
    for (const auto& [camera, recovered] : cases) {
        Params params;
        // The ramp is about value * 10 / 65535 - 9. It is 0 at 58981.5, nine tenths of the clip
        // level, and 1 at 65535. This is why 58981 stays as it is and 58982 moves a little.
        params.highlightScale = 0x1.40013cp-13f;
        params.highlightOffset = -0x1.1ffffcp+3f;
        // Target, partner, and the factors that scale the low channel and the partner to the
        // target. The order matters: the second pass reads the green that the first one wrote. In
        // the seventh case that green is above the clip level, so blue follows red alone.
        params.highlightPasses = {{{1, 2, 2, 1.5f}, {2, 1, 1.33333337f, 0.666666687f}}};
        params.setCamera(camera);
        EXPECT_EQ(develop(params, false, Flags::HighlightRecovery, cameraFrame), recovered) << camera[1];
    }
}

// For a clip level of 0, the ramp is infinite and its offset is NaN.
TEST(KnownPixels, HighlightsWithoutClipLevel)
{
    Params params;
    params.highlightScale = INFINITY;
    params.highlightOffset = NAN;
    params.highlightPasses = {{{1, 2, 2, 1.5f}, {2, 1, 1.33333337f, 0.666666687f}}};
    // Red suggests a green of 131070 here, so even a slight recovery would show. A NaN in the
    // result would also fail, as it never equals anything.
    const Values camera{65535, 40000, 50000};
    params.setCamera(camera);
    EXPECT_EQ(develop(params, false, Flags::HighlightRecovery, cameraFrame), camera);
}

TEST(KnownPixels, GainsAndMatrix)
{
    Params params;
    params.channelGain = {2, 1, 1};
    params.channelOffset = {-1000, -500, 0};
    params.colourMatrix = {1, 0, 0, -1, 0, 0}; // green: twice blue less green
    params.setCamera({40000, 300, 100});
    // Red is 2 * 40000 - 1000 = 79000 and is clipped before the matrix, unless highlights are
    // recovered. Green is 300 - 500 = -200 and keeps its sign, so the matrix gives 2 * 100 + 200 =
    // 400.
    EXPECT_EQ(develop(params, false, 0, cameraFrame), (Values{65535, 400, 100}));
    EXPECT_EQ(develop(params, false, Flags::HighlightRecovery, cameraFrame), (Values{79000, 400, 100}));
}

// The result lies on the line from the colour matrix's output to that of the compression matrix.
// In the first case red goes from 56288 towards 49985 and covers 0.39 of the way, giving 53818.
// The second case goes beyond the compression matrix's output, so the amount isn't limited to one.
TEST(KnownPixels, GamutCompression)
{
    const struct {
        Values camera, output;
    } cases[]{
        {{20000, 12000, 8000}, {53818.1562f, 7792.62061f, 12706.0215f}},
        {{30000, 2000, 1000}, {76925.6797f, 570.752686f, 8270.3623f}},
        {{9000, 9000, 9000}, {21988, 6248.7998f, 15430}}, // below the knee
    };
    for (const auto& [camera, output] : cases) {
        Params params;
        params.inputLevel1 = 128;
        params.channelGain = {2, 1, 1.5f};
        // Each offset takes away the black of 256 after the gain and adds the output black of 128,
        // as in -2 * 256 + 128 = -384.
        params.channelOffset = {-384, -128, -256};
        params.colourMatrix = {1.6f, -0.4f, -0.2f, 1.4f, 0, -0.5f};
        // Every factor is 0.8 of the colour matrix's, plus 0.2 of the mean of its column over the
        // three channels: 0.8 * 1.6 + 0.2 * (1.6 - 0.2 + 0) / 3 = 1.3733.
        params.compressionMatrix = {1.3733333f, -0.2866667f, -0.06666668f, 1.1533333f, 0.09333333f, -0.36666667f};
        params.gamutParams = {3.33333337e-05f, 0, 0.5f, 0.300000012f, 5.00000048f, 0.600000024f};
        params.setCamera(camera);
        EXPECT_EQ(develop(params, false, Flags::GamutCompression, cameraFrame), output) << camera[0];
    }
}

// All entries are black except 101 and the last one, which interpolation never reaches.
TEST(KnownPixels, PlacesOnTheOutputCurve)
{
    const struct {
        bool cells;
        uint32_t format;
        bool interpolates;
    } cases[]{{false, rgba, false}, {false, rgb16, false}, {false, rgbFloat, true}, {true, rgba, false},
        {true, rgb16, true}, {true, rgbFloat, true}};
    for (const auto& [cells, format, interpolates] : cases) {
        Params params;
        params.anamorphicMode = cells ? 5 : 0;
        // A value of 201 falls on place 100.5. An interpolating kernel mixes in half of entry 101,
        // while the others take entry 100, which is black.
        params.lutScale = 0.5f;
        params.setOutputCurve([](int place) { return place == 101 || place == 32767 ? 0.5f : 0.0625f; });
        const auto convertLinear = [&](int value) {
            // The samples are zero, so the offset alone is the linear value of all channels. The
            // float vector is merely room for the bytes of any format.
            params.channelOffset.fill(float(value));
            return convert<float>(params, cells, Flags::Saturation, format, evenFrame(0, 0, 0), {0, 0, 1, 2});
        };
        const auto black = convertLinear(-3);
        EXPECT_EQ(convertLinear(201) != black, interpolates) << cells << ", format " << format;
        // Place 32767.5 is beyond the end. Kernels that don't interpolate read the last entry, and
        // the others stop short of it.
        EXPECT_EQ(convertLinear(65535) == black, interpolates) << cells << ", format " << format;
    }
}

TEST(KnownPixels, SaturationAndVideoRange)
{
    const struct {
        float factor;
        Values values;
        std::array<uint8_t, 3> narrow;
        std::array<uint16_t, 3> wide;
        Values floats;
    } cases[]{
        {0, {0, 0.5f, 1}, {0, 130, 255}, {0, 33516, 65535}, {-0.0730593577f, 0.511415482f, 1.0958904f}},
        {0, {16 / 255.f, 235 / 255.f, 0.0625f}, {0, 255, 0}, {19, 65535, 0}, {0.000286511611f, 1.00420809f, 0}},
        {0, {0.62018317f, 0.917962372f, 0.917962313f}, {166, 255, 255}, {42722, 65535, 65534},
            {0.65190357f, 0.99999249f, 0.99999243f}}, // 42722.5, and the two sides of 65534.5
        {-0x1.555556p-2f, {0.5f, 0.25f, 0.25f}, {180, 31, 31}, {46283, 7980, 7980},
            {0.706240475f, 0.121765584f, 0.121765584f}},
        {-1, {0.5f, 0.25f, 0.25f}, {255, 0, 0}, {65535, 0, 0}, {1.0958904f, -0.0730593577f, -0.0730593577f}},
    };
    for (const auto& [factor, values, narrow, wide, floats] : cases) {
        Params params;
        params.saturationFactor = factor;
        params.setOutputValues(values);
        const auto bytes = convert<uint8_t>(params, false, Flags::Saturation, rgba, cameraFrame);
        const auto words = convert<uint16_t>(params, false, Flags::Saturation, rgb16, cameraFrame);
        const auto singles = convert<float>(params, false, Flags::Saturation, rgbFloat, cameraFrame);
        for (int c = 0; c < 3; ++c) {
            EXPECT_EQ(bytes[c], narrow[c]) << values[c];
            EXPECT_EQ(words[c], wide[c]) << values[c];
            EXPECT_EQ(singles[c], floats[c]) << values[c];
        }
    }
}

// Blue runs fastest and red slowest. The function receives grid indices from 0 to size - 1, not
// colours from 0 to 1.
Cube makeCube(uint32_t size, const std::function<Values(float, float, float)>& colour)
{
    Cube cube{size, {}};
    for (uint32_t red = 0; red < size; ++red)
        for (uint32_t green = 0; green < size; ++green)
            for (uint32_t blue = 0; blue < size; ++blue) {
                const Values values = colour(float(red), float(green), float(blue));
                cube.colours.insert(cube.colours.end(), values.begin(), values.end());
            }
    return cube;
}

TEST(KnownPixels, Cube)
{
    // Squares aren't linear, so they show which corners are used. For {0.25, 0.5, 0.75} the path
    // goes by the largest fraction first: blue, green, red, over entries 0, 1, 3 and 7. That is
    // 0.25 * 1 + 0.25 * 9 + 0.25 * 49 = 14.75, whereas mixing all eight corners would give 11.75.
    const auto squares = [](uint32_t size) {
        return makeCube(size, [=](float red, float green, float blue) {
            const float place = (red * float(size) + green) * float(size) + blue;
            return Values{place * place, place * place + 1, place * place + 2};
        });
    };
    const Cube identity = makeCube(2, [](float red, float green, float blue) { return Values{red, green, blue}; });
    const struct {
        Cube cube;
        Values values, result;
    } cases[]{
        {squares(2), {0.25f, 0.5f, 0.75f}, {14.75f, 15.75f, 16.75f}},
        {squares(3), {0.3f, 0.9f, 0.6f}, {173.200012f, 174.199997f, 175.200012f}},
        {identity, {1, 7, -2}, {0.999899983f, 0.999899983f, 0}}, // white is just out of reach
    };
    for (const auto& [cube, values, result] : cases) {
        Params params;
        params.setOutputValues(values);
        const auto pixel = convert<float>(params, false, Flags::Post3DLut, rgbFloat, cameraFrame, {0, 0, 1, 1}, cube);
        for (int c = 0; c < 3; ++c) EXPECT_EQ(pixel[c], result[c]) << values[0];
    }
}

// The only entry of a cube must come out of every pixel.
template <class Sample>
std::vector<Sample> store(uint32_t format, const Values& colour)
{
    Params params;
    return convert<Sample>(params, false, Flags::Post3DLut, format, cameraFrame, {0, 0, 1, 1},
        makeCube(1, [&](float, float, float) { return colour; }));
}

TEST(KnownPixels, StoredSamples)
{
    using Bytes = std::vector<uint8_t>;
    using Words = std::vector<uint16_t>;
    using Floats = std::vector<float>;
    // Scaled to bytes these are 255, 127.5 and 25.5, and to words 65535, 32767.5 and 6553.5. The
    // halves go to the even neighbour.
    const Values colour{1, 0.5f, 0.1f};
    EXPECT_EQ(store<uint8_t>(rgba, colour), (Bytes{255, 128, 26, 255}));
    EXPECT_EQ(store<uint8_t>(bgra, colour), (Bytes{26, 128, 255, 255}));
    EXPECT_EQ(store<uint16_t>(rgb16, colour), (Words{65535, 32768, 6554, 0}));
    EXPECT_EQ(store<uint16_t>(rgba16, colour), (Words{65535, 32768, 6554, 65535}));
    EXPECT_EQ(store<uint16_t>(bgra16, colour), (Words{6554, 32768, 65535, 65535}));
    // With a single pixel, the planes are one sample long and look the same as a packed pixel.
    EXPECT_EQ(store<uint16_t>(planar16, colour), (Words{65535, 32768, 6554, 0}));
    EXPECT_EQ(store<float>(rgbFloat, colour), (Floats{1, 0.5f, 0.1f, 0}));
    EXPECT_EQ(store<float>(planarFloat, colour), (Floats{1, 0.5f, 0.1f, 0}));
    EXPECT_EQ(store<float>(bgraFloat, colour), (Floats{0.1f, 0.5f, 1, 1}));

    // Integer formats clip and turn NaN into 0. Floats are stored unclipped.
    EXPECT_EQ(store<uint8_t>(rgba, {200, -0.1f, NAN}), (Bytes{255, 0, 0, 255}));
    EXPECT_EQ(store<uint16_t>(rgb16, {200, -0.1f, NAN}), (Words{65535, 0, 0, 0}));
    EXPECT_EQ(store<float>(rgbFloat, {200, -0.1f, 1.2f}), (Floats{200, -0.1f, 1.2f, 0}));
}

} // namespace
} // namespace zelk::test
