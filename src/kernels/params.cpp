/*
 * Turns a frame's processing parameters and a picture request into the numbers that kernels and
 * plane reconstruction read, so that per-pixel code finds slopes, offsets and weights ready.
 * Helpers derive the values of the optional stages when these are active; otherwise those fields
 * are zero. The output table comes last, and its entry type depends on the output format, the
 * saturation and the 3D LUT.
 */
#include "kernels/params.h"

#include "platform/numbers.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

namespace zelk {
namespace {

std::array<float, 6> firstColumns(const Matrix3& matrix)
{
    return {matrix[0], matrix[1], matrix[3], matrix[4], matrix[6], matrix[7]};
}

// Sets the four weights of a two by two group: lower left, lower right, upper right, upper left.
void setGroup(float* weights, double left, double upper)
{
    // The weights are products of a horizontal and a vertical share, so they sum to 1: left 0.75
    // and upper 0.25 give 0.5625, 0.1875, 0.0625 and 0.1875.
    const double right = 1 - left, lower = 1 - upper;
    const double group[]{left * lower, right * lower, right * upper, left * upper};
    std::copy(std::begin(group), std::end(group), weights);
}

// A colour sample lies dx samples left of and dy samples above the middle of its cell. The first four groups hold, for
// each pixel of a quad, the weights of the four cells around it. The last group holds the weights of a cell's four
// samples at the place of the colour sample.
CellWeightSet cellWeights(double dx, double dy)
{
    CellWeightSet weights;
    for (int row = 0; row < 2; ++row)
        for (int column = 0; column < 2; ++column)
            setGroup(&weights[8 * row + 4 * column], 1 - (0.5 + column + dx) / 2, 1 - (0.5 + row + dy) / 2);
    setGroup(&weights[16], 0.5 + dx, 0.5 + dy);
    return weights;
}

void setCellWeights(OutputKernelParams& params, uint32_t layoutVariant, uint32_t scaleIndex)
{
    params.cellWeightsA = params.cellWeightsB = {};
    if (layoutVariant == 0 || scaleIndex == 0 || (layoutVariant == 1 && scaleIndex == 3)) return;
    // The distance halves with each scale step: variant 1 has 0.25 at index 1 and 0.125 at index
    // 2. The two sets mirror each other through the cell's middle, except in variant 3, where they
    // are equal.
    const double distance = (layoutVariant == 1 ? 0.5 : 2.0 / 3) / (1 << scaleIndex);
    const bool sharedRows = layoutVariant == 3;
    params.cellWeightsA = cellWeights(distance, sharedRows ? 0 : distance);
    params.cellWeightsB = sharedRows ? params.cellWeightsA : cellWeights(-distance, -distance);
}

void setHighlightRecovery(OutputKernelParams& params, const ProcessingParameters& processing)
{
    const float clip = float(int32_t(processing.clipLevel));
    constexpr float start = 0.9f, length = 1 - start; // of the ramp up to the clip level, as fractions of that level
    // A level times the scale plus the offset gives 0 at 90% of the clip level and 1 at the clip
    // level itself.
    params.highlightScale = 1 / length / clip;
    params.highlightOffset = (clip * -start) / (clip * length);
    const auto& gains = processing.whiteBalanceGains;
    const auto ratioToGreen = [&](float gain) { return gains[1] / (gain > 0.001f ? gain : 0.001f); };
    const float ratios[]{ratioToGreen(gains[0]), 1, ratioToGreen(gains[2])};
    // Picks the channel with the smallest ratio, for ordinary gains the one with the largest gain.
    // On a tie, red goes before green and both go before blue.
    uint16_t low = ratios[0] > 1 ? 1 : 0;
    if (ratios[2] < ratios[low]) low = 2;
    const uint16_t first = low == 0 ? 1 : 0, second = low == 2 ? 1 : 2;
    params.highlightLowChannel = low;
    // Gains of 2, 1 and 1.5 give ratios 0.5, 1 and 0.667, so red is the low channel. Green then
    // gets refRatio 2 and partnerRatio 1.5, blue 1.333 and 0.667.
    params.highlightPasses = {{{first, second, ratios[first] / ratios[low], ratios[first] / ratios[second]},
        {second, first, ratios[second] / ratios[low], ratios[second] / ratios[first]}}};
}

void setGamutCompression(OutputKernelParams& params, const ProcessingParameters& processing)
{
    const float knee = processing.gamutCompressionThreshold, limit = processing.gamutCompressionLimit;
    const float range = processing.gamutMeasureLevel - processing.gamutMeasureFloor;
    // An empty range gives scale 0 instead of a division by zero. The slope squeezes the stretch
    // from knee to 1 into knee to limit: 0.8 and 0.9 give slope 0.5 and intercept 0.4, so 0.8
    // stays and 1 becomes 0.9. Neither knee nor limit may be 1.
    const float scale = range > 0 ? 1 / range : 0, slope = (limit - knee) / (1 - knee);
    params.gamutParams = {
        scale, scale * -processing.gamutMeasureFloor, slope, std::fma(-slope, knee, knee), 1 / (1 - limit), knee};
}

void setChromaRollOff(OutputKernelParams& params, const ProcessingParameters& processing)
{
    const auto& gains = processing.whiteBalanceGains;
    // The last two values are half the blue-green and red-green differences, divided by the mean
    // of the three inverse gains.
    const float red = 1 / gains[0], green = 1 / gains[1], blue = 1 / gains[2], sum = (green + red) + blue;
    params.rollOffParams = {0, 0.02f, 0.5f, -0.5f, ((blue - green) * 1.5f) / sum, ((red - green) * 1.5f) / sum};
}

template <class Entry>
void setOutputLut(OutputKernelParams& params, const ProcessingParameters& processing)
{
    // Rounds to the nearest entry: for bytes, 0.5 becomes 128 and 1 becomes 255. Integer entries
    // fill only the start of the buffer, and the bytes after them keep their old contents.
    constexpr float highest = std::numeric_limits<Entry>::max();
    std::array<Entry, outputLutSize> entries;
    for (size_t i = 0; i < entries.size(); ++i)
        entries[i] = truncateToInteger<Entry>(std::fma(processing.outputLut[i], highest, 0.5f));
    std::memcpy(params.outputLut.data(), entries.data(), sizeof entries);
}

} // namespace

void fillOutputKernelParams(
    OutputKernelParams& params, const ProcessingParameters& processing, const OutputRequest& request)
{
    params.colourSitePhase = processing.reconstructionMode;
    params.curveSlope = processing.curveLinearSlope;
    params.curveOffset = processing.curveLinearOffset;
    params.curveQuadratic = processing.curveQuadratic2;
    params.curveLinear = processing.curveQuadratic1;
    params.curveConstant = processing.curveQuadratic0;
    params.curveKnee = processing.curveThreshold;
    params.curveColourOffset = processing.curveValueAtThreshold;
    params.inputBias = processing.isoCurveValue;
    params.gradientFloor = float(processing.reconstructionLevel);
    params.saturationFactor = std::fma(-processing.saturation, 1.0f / 3, 1.0f / 3);
    params.lutShift = processing.headroomShift;
    params.lutScale = processing.headroomScale;
    params.inputLevel0 = float(processing.inputBlackLevel);
    params.inputLevel1 = float(processing.outputBlackLevel);
    params.colourMatrix = firstColumns(processing.colourMatrix);
    params.compressionMatrix = firstColumns(processing.compressionMatrix);
    params.channelGain = processing.whiteBalanceGains;
    // Makes gain * level + offset turn inputLevel0 into inputLevel1: gain 2 with levels 512 and
    // 100 gives -924. The gains and levels must be set before this.
    for (int i = 0; i < 3; ++i)
        params.channelOffset[i] = std::fma(-params.channelGain[i], params.inputLevel0, params.inputLevel1);

    const OutputRect &rect = request.rect, &chroma = request.chromaRect;
    params.planeRect = {rect.width, rect.height, rect.x, rect.y};
    params.chromaPlaneRect = {chroma.width, chroma.height, chroma.x, chroma.y};
    params.colourSubsampleX = chroma.width ? rect.width / chroma.width : 0;
    params.colourSubsampleY = chroma.height ? rect.height / chroma.height : 0;
    params.planeRows = request.planeRows;
    setCellWeights(params, request.layoutVariant, request.scaleIndex);

    params.highlightRecovery = processing.highlightRecoveryActive;
    params.gamutCompression = processing.gamutCompressionActive;
    params.chromaRollOff = processing.chromaRollOffActive;
    params.reserved = 0;
    // Cleared first, so that a reused block keeps nothing from a stage that is now off.
    params.highlightScale = params.highlightOffset = 0;
    params.highlightLowChannel = 0;
    params.highlightPasses = {};
    params.gamutParams = params.rollOffParams = {};
    if (params.highlightRecovery) setHighlightRecovery(params, processing);
    if (params.gamutCompression) setGamutCompression(params, processing);
    if (params.chromaRollOff) setChromaRollOff(params, processing);
    params.anamorphicMode = request.anamorphicMode;

    const OutputFormat* const format = findOutputFormat(request.resourceFormat);
    const int sampleBytes = format ? format->sampleBytes : 4;
    // The block doesn't record the entry type, so a reader of the table must derive it from these
    // same conditions. An unknown format counts as float.
    if (processing.saturation != 1 || request.lutSize != 0 || sampleBytes == 4) {
        std::memcpy(params.outputLut.data(), processing.outputLut.data(), sizeof processing.outputLut);
    } else if (sampleBytes == 2) {
        setOutputLut<uint16_t>(params, processing);
    } else {
        setOutputLut<uint8_t>(params, processing);
    }
}

const OutputFormat* findOutputFormat(ZelkResourceFormat code)
{
    const auto format = std::ranges::find(outputFormats, code, &OutputFormat::code);
    return format == outputFormats.end() ? nullptr : &*format;
}

} // namespace zelk
