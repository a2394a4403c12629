// The output kernels. They are all one function: an entry of the tables only names the layout, options and format.

#include "kernels/output_kernel.h"

#include "kernels/packer.h"
#include "kernels/stage_chain.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

namespace zelk {
namespace {

using Flags = OutputKernelFlags;

struct Variant {
    bool cells;
    uint32_t flags;
    const OutputFormat& format;

    bool has(uint32_t options) const { return flags & options; }
};

struct Call {
    std::byte* output;
    const OutputKernelParams& params;
    DecodedPlanes planes;
    const OutputRect& rect;
    const float* lut3dData;
    uint32_t lut3dSize;
};

// The inputs of an output row's pixels from a column on; returns how many.
int loadPixels(const Variant& variant, const Call& call, int outputRow, int outputColumn, PixelStrip& pixels)
{
    const auto& [output, params, planes, rect, lut3dData, lut3dSize] = call;
    const uint32_t mode = params.anamorphicMode;
    const bool full = variant.has(Flags::FullResolution), cells = variant.cells && mode == 0;
    int row = int(rect.y) + outputRow, column = int(rect.x) + outputColumn;
    if (cells) {
        row = int(params.planeRect.y) + outputRow + !full;
        column = int(params.planeRect.x) + outputColumn + !full;
    }
    // Pixels beyond the planes repeat the last one inside.
    row = std::min(row, planes.rows - 1);
    column = std::min(column, planes.stride - 1);
    int count = stripLength;
    if (mode != 0) {
        loadSqueezed(planes, rect, mode, outputRow, column, pixels);
    } else if (cells) {
        count = loadCells(params, planes, full, row, column, pixels);
    } else if (full) {
        count = loadRebuilt(params, planes, row, column, pixels);
    } else {
        loadSamples(planes, row, column, pixels);
    }
    for (int inside = planes.stride - column; inside < count; ++inside)
        for (auto& values : pixels.values) values[inside] = values[inside - 1];
    return count;
}

template <class Sample>
constexpr bool isFloat = std::is_same_v<Sample, float>;

template <class Sample>
Sample toSample(float value)
{
    if constexpr (isFloat<Sample>) return value;
    constexpr float highest = std::numeric_limits<Sample>::max();
    return Sample(int(std::nearbyint(atMost(value > 0 ? value : 0, highest))));
}

// From the inputs of a strip to linear values of the output gamut.
template <class Sample>
void developLinear(const Variant& variant, const OutputKernelParams& params, PixelStrip& pixels)
{
    const bool recover = variant.has(Flags::HighlightRecovery), compress = variant.has(Flags::GamutCompression);
    if (!variant.cells) {
        rebuildThreePlaneChannels(params, pixels);
    } else {
        if (variant.has(Flags::ChromaRollOff)) rollOffChroma(params, pixels);
        const bool plain =
            !variant.has(Flags::HighlightRecovery | Flags::GamutCompression | Flags::Saturation | Flags::Post3DLut);
        (isFloat<Sample> && plain ? rebuildCellChannels<true> : rebuildCellChannels<false>)(pixels);
    }
    if (recover) recoverHighlights(params, pixels);
    (compress ? applyMatrix<true> : applyMatrix<false>)(params, recover ? INFINITY : 65535, pixels);
}

// The output curve, what may follow it, and the picture.
template <class Sample>
void finish(const Variant& variant, const Call& call, PixelStrip& pixels, const StripPlace& place)
{
    const OutputKernelParams& params = call.params;
    const bool saturation = variant.has(Flags::Saturation), cube = variant.has(Flags::Post3DLut);
    if constexpr (!isFloat<Sample>) {
        if (!saturation && !cube) {
            Places places;
            findEntries(params, pixels, places);
            const Sample* const curve = outputCurve<Sample>(params);
            return pack<Sample>(variant.format, place, [&](int c, int i) { return curve[places[c][i]]; });
        }
    }
    const bool interpolates = isFloat<Sample> || (variant.cells && sizeof(Sample) == 2);
    (interpolates ? interpolateCurve : lookUpCurve)(params, pixels);
    if (saturation) {
        const float range = cube || isFloat<Sample> ? 0x1.2b404ap+0f
                            : sizeof(Sample) == 2   ? 0x1.2b3f1ep+16f
                                                    : 0x1.2a150ap+8f;
        saturate(params.saturationFactor, range, pixels);
    }
    if (cube) apply3DLut(call.lut3dData, int(call.lut3dSize), pixels);
    const float scale = cube && !isFloat<Sample> ? std::numeric_limits<Sample>::max() : 1;
    pack<Sample>(variant.format, place, [&](int c, int i) { return toSample<Sample>(pixels.values[c][i] * scale); });
}

template <class Sample>
void convertRows(const Variant& variant, const Call& call, uint32_t firstRow, uint32_t endRow, uint32_t outputRows)
{
    const uint32_t width = call.rect.width;
    for (uint32_t row = firstRow; row < endRow; ++row) {
        const size_t place = variant.has(Flags::FlipVertical) ? outputRows - 1 - row : row;
        for (uint32_t column = 0; column < width;) {
            PixelStrip pixels;
            const uint32_t count = std::min<uint32_t>(loadPixels(variant, call, row, column, pixels), width - column);
            const StripPlace strip{call.output, size_t(outputRows) * width, place * width + column, int(count)};
            prefetch<Sample>(variant.format, strip);
            developLinear<Sample>(variant, call.params, pixels);
            finish<Sample>(variant, call, pixels, strip);
            column += count;
        }
    }
}

using ConvertRows = void (*)(
    const Variant& variant, const Call& call, uint32_t firstRow, uint32_t endRow, uint32_t outputRows);

[[gnu::noinline]] void convertBand(uint8_t* output, const OutputKernelParams* params, const uint16_t* plane0,
    const int16_t* plane1, const int16_t* plane2, const OutputRect* rect, uint16_t planeStride, uint16_t bandIndex,
    uint16_t bandRows, const float* lut3dData, uint32_t lut3dSize, bool cells, uint32_t index)
{
    const Variant variant{cells, uint32_t(index / outputFormats.size()), outputFormats[index % outputFormats.size()]};
    const int limit = params->planeRows ? int(params->planeRows) : 1 << 30;
    const RowGroup& group = rowGroups[params->anamorphicMode];
    const uint32_t outputRows = group.squeeze(rect->height), rows = group.squeeze(bandRows);
    const uint32_t firstRow = bandIndex * rows, endRow = std::min(firstRow + rows, outputRows);
    const ConvertRows convert = variant.format.sampleBytes == 1   ? convertRows<uint8_t>
                                : variant.format.sampleBytes == 2 ? convertRows<uint16_t>
                                                                  : convertRows<float>;
    convert(variant,
        {reinterpret_cast<std::byte*>(output), *params, {plane0, plane1, plane2, planeStride, limit}, *rect, lut3dData,
            lut3dSize},
        firstRow, endRow, outputRows);
}

template <bool cells, uint32_t index>
void outputKernel(uint8_t* output, const OutputKernelParams* params, const uint16_t* plane0, const int16_t* plane1,
    const int16_t* plane2, const OutputRect* rect, uint16_t planeStride, uint16_t bandIndex, uint16_t bandRows,
    const float* lut3dData, uint32_t lut3dSize)
{
    convertBand(output, params, plane0, plane1, plane2, rect, planeStride, bandIndex, bandRows, lut3dData, lut3dSize,
        cells, index);
}

template <bool cells, size_t... index>
constexpr OutputKernelTable makeTable(std::index_sequence<index...>)
{
    return {outputKernel<cells, index>...};
}

constexpr size_t tableSize = std::tuple_size_v<OutputKernelTable>;

} // namespace

constinit const OutputKernelTable ThreePlaneKernels = makeTable<false>(std::make_index_sequence<tableSize>());
constinit const OutputKernelTable CellPlaneKernels = makeTable<true>(std::make_index_sequence<tableSize>());

} // namespace zelk
