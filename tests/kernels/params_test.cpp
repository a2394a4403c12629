// Checks the parameter block of the output kernels and the choice of the kernel.

#include "colour/processing_parameters.h"
#include "kernels/output_kernel.h"

#include <cmath>
#include <cstring>
#include <gtest/gtest.h>
#include <memory>

namespace zelk::test {
namespace {

// Each test gets its own fixture, with white balance gains of 2, 1 and 1.5 and a clip level of
// 65535 to start from.
class OutputKernelParamsTest : public testing::Test {
protected:
    OutputKernelParamsTest()
    {
        processing->saturation = 1;
        processing->whiteBalanceGains = {2, 1, 1.5f};
        processing->clipLevel = 65535;
    }
    // Every call writes to the same block and returns a reference to it, so a reference from an
    // earlier call shows the new values.
    const OutputKernelParams& fill()
    {
        fillOutputKernelParams(*params, *processing, request);
        return *params;
    }

    OutputRequest request{};
    // Both structures contain a whole output curve and are therefore kept on the heap.
    std::unique_ptr<ProcessingParameters> processing = std::make_unique<ProcessingParameters>();
    std::unique_ptr<OutputKernelParams> params = std::make_unique<OutputKernelParams>();
};

TEST_F(OutputKernelParamsTest, HighlightRecoveryFollowsTheChannelThatClipsLast)
{
    // The low channel is the one with the largest gain. The ratios are its gain and the partner's,
    // each divided by the target's: for {2, 1, 4} the first pass has 4 / 2 = 2 and 1 / 2 = 0.5. A
    // gain of 0 or NaN counts as about 0.001, which keeps the ratios finite at about 1000.
    const struct {
        Vector3 gains;
        uint32_t low;
        std::array<HighlightPass, 2> passes;
    } cases[]{
        {{2, 1, 1.6f}, 0, {{{1, 2, 2, 1.6f}, {2, 1, 1.25f, 0.625f}}}},
        {{1, 2, 1.5f}, 1, {{{0, 2, 2, 1.5f}, {2, 0, 1.33333337f, 0.666666687f}}}},
        {{2, 1, 4}, 2, {{{0, 1, 2, 0.5f}, {1, 0, 4, 2}}}},
        {{2, 2, 1}, 0, {{{1, 2, 1, 0.5f}, {2, 1, 2, 2}}}}, // the first of two equal ones
        {{1, 1, 1}, 0, {{{1, 2, 1, 1}, {2, 1, 1, 1}}}},
        {{0, 1, 1}, 1, {{{0, 2, 999.999939f, 999.999939f}, {2, 0, 1, 0.00100000005f}}}},
        {{NAN, 1, 1}, 1, {{{0, 2, 999.999939f, 999.999939f}, {2, 0, 1, 0.00100000005f}}}},
    };
    processing->highlightRecoveryActive = true;
    for (const auto& [gains, low, passes] : cases) {
        processing->whiteBalanceGains = gains;
        const OutputKernelParams& filled = fill();
        EXPECT_EQ(filled.highlightLowChannel, low) << gains[0];
        for (int i = 0; i < 2; ++i) {
            EXPECT_EQ(filled.highlightPasses[i].target, passes[i].target) << gains[0];
            EXPECT_EQ(filled.highlightPasses[i].partner, passes[i].partner) << gains[0];
            EXPECT_EQ(filled.highlightPasses[i].refRatio, passes[i].refRatio) << gains[0];
            EXPECT_EQ(filled.highlightPasses[i].partnerRatio, passes[i].partnerRatio) << gains[0];
        }
        // The ramp depends on the clip level and not on the gains, so it is the same for all
        // cases.
        EXPECT_EQ(filled.highlightScale, 0x1.40013cp-13f);
        EXPECT_EQ(filled.highlightOffset, -0x1.1ffffcp+3f);
    }
    processing->highlightRecoveryActive = false;
    // The block still holds the values of the last case, so filling it has to clear them when
    // recovery is off.
    EXPECT_EQ(fill().highlightScale, 0);
    EXPECT_EQ(fill().highlightPasses[0].refRatio, 0);
}

TEST_F(OutputKernelParamsTest, OptionsAndLevels)
{
    processing->inputBlackLevel = 256;
    processing->outputBlackLevel = 128;
    processing->saturation = 0.7f;
    processing->chromaRollOffActive = processing->gamutCompressionActive = true;
    processing->gamutCompressionThreshold = 0.6f;
    processing->gamutMeasureLevel = 30000;
    processing->gamutCompressionLimit = 0.8f;
    const OutputKernelParams& filled = fill();
    // The offset is the output black less the gain times the input black: 128 - 2 * 256 = -384 for
    // red.
    EXPECT_EQ(filled.channelOffset, (std::array<float, 3>{-384, -128, -256}));
    // One third of 1 - 0.7.
    EXPECT_EQ(filled.saturationFactor, 0x1.99999cp-4f);
    // The last two values are the colour differences of a neutral pixel per unit of brightness.
    // With these gains, neutral is proportional to {1/2, 1, 2/3}, whose mean is 0.7222. Half of
    // blue minus green is -0.1667, and -0.1667 / 0.7222 = -0.2308. For red it is -0.25 / 0.7222 =
    // -0.3462.
    EXPECT_EQ(filled.rollOffParams, (std::array<float, 6>{0, 0.02f, 0.5f, -0.5f, -0.230769202f, -0.346153826f}));
    EXPECT_EQ(
        filled.gamutParams, (std::array<float, 6>{3.33333337e-05f, 0, 0.5f, 0.300000012f, 5.00000048f, 0.600000024f}));

    // The scale is one over the distance from the floor to the level, 1 / 30000 above. With both
    // equal it must become 0 rather than infinite.
    processing->gamutMeasureFloor = 30000; // no pixel is bright enough
    EXPECT_EQ(fill().gamutParams[0], 0);
}

TEST_F(OutputKernelParamsTest, CellWeights)
{
    const struct {
        uint32_t layoutVariant, scaleIndex;
        int denominator;
        // Each group of four is the product of two pairs of linear weights. For variant 2 at scale
        // 1, 5/12 and 7/12 in both directions give 35, 25, 35 and 49 of 144. In variant 3 both
        // kinds of cell have the same weights. The last three combinations have no weights, and
        // all entries must be zero.
        std::array<int, 20> weightsA, weightsB;
    } cases[]{
        {1, 1, 64, {15, 9, 15, 25, 3, 21, 35, 5, 35, 21, 3, 5, 7, 49, 7, 1, 12, 4, 12, 36},
            {7, 1, 7, 49, 3, 5, 35, 21, 35, 5, 3, 21, 15, 25, 15, 9, 12, 36, 12, 4}},
        {2, 1, 144, {35, 25, 35, 49, 5, 55, 77, 7, 77, 55, 5, 7, 11, 121, 11, 1, 20, 4, 20, 100},
            {11, 1, 11, 121, 5, 7, 77, 55, 77, 7, 5, 55, 35, 49, 35, 25, 20, 100, 20, 4}},
        {2, 2, 36, {8, 4, 8, 16, 2, 10, 20, 4, 20, 10, 2, 4, 5, 25, 5, 1, 8, 4, 8, 16},
            {5, 1, 5, 25, 2, 4, 20, 10, 20, 4, 2, 10, 8, 16, 8, 4, 8, 16, 8, 4}},
        {2, 3, 576, {119, 49, 119, 289, 35, 133, 323, 85, 323, 133, 35, 85, 95, 361, 95, 25, 140, 100, 140, 196},
            {95, 25, 95, 361, 35, 85, 323, 133, 323, 85, 35, 133, 119, 289, 119, 49, 140, 196, 140, 100}},
        {3, 1, 48, {7, 5, 15, 21, 1, 11, 33, 3, 21, 15, 5, 7, 3, 33, 11, 1, 20, 4, 4, 20},
            {7, 5, 15, 21, 1, 11, 33, 3, 21, 15, 5, 7, 3, 33, 11, 1, 20, 4, 4, 20}},
        {3, 3, 96, {17, 7, 21, 51, 5, 19, 57, 15, 51, 21, 7, 17, 15, 57, 19, 5, 28, 20, 20, 28},
            {17, 7, 21, 51, 5, 19, 57, 15, 51, 21, 7, 17, 15, 57, 19, 5, 28, 20, 20, 28}},
        {2, 0, 1, {}, {}},
        {1, 3, 1, {}, {}},
        {0, 2, 1, {}, {}},
    };
    for (const auto& [layoutVariant, scaleIndex, denominator, weightsA, weightsB] : cases) {
        request.layoutVariant = layoutVariant;
        request.scaleIndex = scaleIndex;
        const OutputKernelParams& filled = fill();
        for (int i = 0; i < 20; ++i) {
            EXPECT_EQ(filled.cellWeightsA[i], float(weightsA[i]) / float(denominator)) << layoutVariant << scaleIndex;
            EXPECT_EQ(filled.cellWeightsB[i], float(weightsB[i]) / float(denominator)) << layoutVariant << scaleIndex;
        }
    }
}

TEST_F(OutputKernelParamsTest, OutputCurveHasTheTypeThatTheKernelReads)
{
    processing->outputLut[0] = 0.5f;
    processing->outputLut[1] = 1.5f;
    processing->outputLut[2] = NAN;
    // The first argument only selects the entry type. Its size decides how many bytes are copied,
    // so a curve stored with another type gives wrong numbers.
    const auto entries = [&]<class Entry>(Entry, ZelkResourceFormat format, uint32_t lutSize) {
        request.resourceFormat = format;
        request.lutSize = lutSize;
        std::array<Entry, 3> first;
        std::memcpy(first.data(), fill().outputLut.data(), sizeof first);
        return first;
    };
    // 0.5 * 255 = 127.5 becomes 128, 1.5 is clipped and NaN becomes 0.
    EXPECT_EQ(entries(uint8_t{}, ZelkResourceFormatBgra8, 0), (std::array<uint8_t, 3>{128, 255, 0}));
    EXPECT_EQ(entries(uint16_t{}, ZelkResourceFormatPlanar16, 0), (std::array<uint16_t, 3>{32768, 65535, 0}));
    // Float entries aren't clipped. Just the second one is compared, because the third is NaN and
    // equals nothing.
    EXPECT_EQ(entries(float{}, ZelkResourceFormatBgraFloat, 0)[1], 1.5f);
    // A cube or a change of saturation still has to work on the curve's result, so even integer
    // formats get floats.
    EXPECT_EQ(entries(float{}, ZelkResourceFormatBgra8, 33)[1], 1.5f);
    processing->saturation = 0.7f;
    EXPECT_EQ(entries(float{}, ZelkResourceFormatPlanar16, 0)[1], 1.5f);
}

TEST_F(OutputKernelParamsTest, SelectsTheKernel)
{
    // The index is the flags times 9 plus the format. Layout variant 0 uses the three-plane table,
    // and the others tried here use the cell table.
    EXPECT_EQ(selectOutputKernel(0, ZelkResourceFormatRgba8, 1, *params, false, 0), ThreePlaneKernels[0]);
    EXPECT_EQ(
        selectOutputKernel(0, ZelkResourceFormatBgraFloat, 0, *params, true, 0), ThreePlaneKernels[(4 + 64) * 9 + 8]);
    EXPECT_EQ(selectOutputKernel(3, ZelkResourceFormatRgb16, 2, *params, false, 33), CellPlaneKernels[8 * 9 + 2]);
    // An unknown format has no kernel, so the caller must be ready for a null pointer.
    EXPECT_EQ(selectOutputKernel(0, ZelkResourceFormat(code("abcd")), 1, *params, false, 0), nullptr);
    params->highlightRecovery = params->gamutCompression = params->chromaRollOff = 1;
    // A negative factor raises the saturation, so the choice must test for a value other than zero
    // and not for a positive one. With all seven flags set, the index is 127 * 9 + 8 = 1151.
    params->saturationFactor = -0.1f;
    EXPECT_EQ(selectOutputKernel(1, ZelkResourceFormatBgraFloat, 0, *params, true, 33), CellPlaneKernels[1151]);
}

} // namespace
} // namespace zelk::test
