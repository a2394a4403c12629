// All output kernels are one function. An entry of the tables only names the layout, options and format.

#include "kernels/output_kernel.h"

#include "kernels/cell_source.h"
#include "kernels/packer.h"
#include "kernels/rebuilt_source.h"
#include "kernels/sample_source.h"
#include "kernels/stage_chain.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <tuple>
#include <utility>

namespace zelk {
namespace {

using Flags = OutputKernelFlags;

// What the index of a table entry stands for; convertBand decodes it.
struct Variant {
    bool cells;
    uint32_t flags;
    const OutputFormat& format;

    // With several options combined, one that is set is enough.
    bool has(uint32_t options) const { return flags & options; }
};

// The arguments of an OutputKernel, in their order.
struct Call {
    uint8_t* output;
    const OutputKernelParams* params;
    const uint16_t* plane0;
    const int16_t *plane1, *plane2;
    const OutputRect* rect;
    // outputKernel fills the struct by position. Two neighbours of the same type, such as
    // bandIndex and bandRows, could be swapped without an error from the compiler.
    uint16_t planeStride, bandIndex, bandRows;
    const float* lut3dData;
    uint32_t lut3dSize;

    DecodedPlanes planes() const { return {plane0, plane1, plane2, planeStride, params->rowLimit()}; }
};

template <class Sample>
constexpr bool isFloat = std::is_same_v<Sample, float>;

// Turns the inputs of a strip into linear values of the output gamut.
void developLinear(const Variant& variant, const OutputKernelParams& params, PixelStrip& pixels)
{
    const bool recover = variant.has(Flags::HighlightRecovery), compress = variant.has(Flags::GamutCompression);
    if (!variant.cells) {
        rebuildThreePlaneChannels(params, pixels);
    } else {
        // Has to come before the channels are rebuilt, while the strip still holds brightness and
        // colour differences.
        if (variant.has(Flags::ChromaRollOff)) rollOffChroma(params, pixels);
        const bool plain =
            !variant.has(Flags::HighlightRecovery | Flags::GamutCompression | Flags::Saturation | Flags::Post3DLut);
        (variant.format.sampleBytes == sizeof(float) && plain ? rebuildCellChannels<true>
                                                              : rebuildCellChannels<false>)(pixels);
    }
    if (recover) recoverHighlights(params, pixels);
    // Recovered highlights may go beyond 16 bits, so the upper limit is lifted for them.
    const float highest = hidden(recover ? INFINITY : 65535);
    if (compress)
        applyCompressingMatrix(params, highest, pixels);
    else
        applyMatrix(params, highest, pixels, [](auto...) {});
}

// Applies the output curve and the options that follow it, and writes the strip to the picture.
template <class Sample>
void finish(const Variant& variant, const Call& call, PixelStrip& pixels, const StripPlace& place)
{
    const OutputKernelParams& params = *call.params;
    const bool saturation = variant.has(Flags::Saturation), cube = variant.has(Flags::Post3DLut);
    if constexpr (!isFloat<Sample>) {
        // Without later steps, the curve's table already holds finished samples, so they are
        // copied out with no scaling or rounding.
        if (!saturation && !cube) {
            Entries entries;
            findEntries(params, pixels, entries);
            const Sample* const curve = outputCurve<Sample>(params);
            return pack<Sample>(
                variant.format, place, [curve, &entries](int c, int i) { return curve[entries[c][i]]; });
        }
    }
    const bool interpolates = isFloat<Sample> || (variant.cells && sizeof(Sample) == 2);
    (interpolates ? interpolateCurve : lookUpCurve)(params, pixels);
    if (saturation) {
        // Saturation needs the value of white in the scale of its input: 1 for floats and ahead of
        // the cube, otherwise the largest sample, such as 255.
        const float white = cube || isFloat<Sample> ? 1 : std::numeric_limits<Sample>::max();
        saturate(params.saturationFactor, videoToFullRange * white, pixels);
    }
    if (cube) apply3DLut(call.lut3dData, int(call.lut3dSize), pixels);
    if constexpr (isFloat<Sample>) {
        pack<Sample>(variant.format, place, [&](int c, int i) { return pixels.values[c][i]; });
    } else {
        const Range range(0, std::numeric_limits<Sample>::max());
        // The cube leaves values where 1 is white, so they are scaled here: 0.5 in 8 bits becomes
        // 127.5, which rounds to 128. Without it they are already on the sample's scale.
        const float scale = cube ? range.high : 1;
        pack<Sample>(variant.format, place, [=, &pixels](int c, int i) {
            // The limit comes before the conversion because a NaN or a number out of range would
            // be undefined as an int. NaN becomes 0.
            return Sample(int(std::nearbyint(range.limitToNumber(pixels.values[c][i] * scale))));
        });
    }
}

// Takes a row of a strip from its inputs to the picture. Pixels beyond the planes repeat the last one inside.
void develop(const Variant& variant, const Call& call, PixelStrip& pixels, int inside, const StripPlace& place)
{
    // `inside` is at least 1, since convertStrip keeps the column within the planes. With 20
    // inside and a count of 32, pixels 20 to 31 repeat pixel 19.
    if (inside < place.count)
        for (auto& values : pixels.values) std::fill(values + inside, values + place.count, values[inside - 1]);
    developLinear(variant, *call.params, pixels);
    const int bytes = variant.format.sampleBytes;
    (bytes == 1 ? finish<uint8_t> : bytes == 2 ? finish<uint16_t> : finish<float>)(variant, call, pixels, place);
}

// Converts the band's rows of the strip that begins at this column of the picture. Returns the width of the strip.
uint32_t convertStrip(const Variant& variant, const Call& call, uint32_t outputColumn)
{
    const OutputKernelParams& params = *call.params;
    const DecodedPlanes planes = call.planes();
    const uint32_t mode = params.anamorphicMode, width = call.rect->width;
    const uint32_t outputRows = rowGroups[mode].squeeze(call.rect->height),
                   rows = rowGroups[mode].squeeze(call.bandRows);
    // The last band may be shorter. A band past the end converts no rows, but the strip's width is
    // still returned.
    const uint32_t firstRow = call.bandIndex * rows, endRow = std::min(firstRow + rows, outputRows);
    // An anamorphic mode turns off cell reading and takes its position from the rectangle, yet
    // developLinear still goes by variant.cells.
    const bool full = variant.has(Flags::FullResolution), cells = variant.cells && mode == 0;
    // At reduced scale the picture begins one sample inside the crop; loadReducedScale takes that
    // one off again.
    const int top = int(cells ? params.planeRect.y + !full : call.rect->y);
    const int left = int(cells ? params.planeRect.x + !full : call.rect->x);
    const int column = std::min(left + int(outputColumn), planes.stride - 1);
    const auto convert = [&](auto&& source) {
        const int count = std::min(source.width(), int(width - outputColumn));
        for (uint32_t row = firstRow; row < endRow; ++row) {
            // Flipping mirrors within the whole picture, not the band: of 100 rows, row 0 goes to
            // row 99.
            const size_t rowsBefore = variant.has(Flags::FlipVertical) ? outputRows - 1 - row : row;
            const StripPlace place{reinterpret_cast<std::byte*>(call.output), size_t(outputRows) * width,
                rowsBefore * width + outputColumn, count};
            prefetch(variant.format, place);
            PixelStrip pixels;
            // A squeezed source gets the picture's row; the others get a row of the planes, held
            // at the last one.
            source.load(mode != 0 ? int(row) : std::min(top + int(row), planes.rows - 1), pixels);
            develop(variant, call, pixels, planes.stride - column, place);
        }
        return uint32_t(count);
    };
    // One source serves all rows of the strip in the band, so the rows it keeps are reused from
    // one to the next.
    if (mode != 0) return convert(SqueezedSource{planes, *call.rect, mode, column});
    if (cells) return convert(CellSource(params, planes, full, column));
    if (full) return convert(RebuiltSource(planes, params.colourSitePhase, params.gradientFloor, column));
    return convert(SampleSource{planes, column});
}

[[gnu::noinline]] void convertBand(const Call& call, bool cells, uint32_t index)
{
    // The index is flags * number of formats + format. With 5 formats, 13 would mean flags 2 and
    // format 3.
    const Variant variant{cells, uint32_t(index / outputFormats.size()), outputFormats[index % outputFormats.size()]};
    for (uint32_t column = 0; column < call.rect->width;) column += convertStrip(variant, call, column);
}

template <bool cells, uint32_t index, class... Arguments>
void outputKernel(Arguments... arguments)
{
    // Each table entry is only this thin wrapper; the work is in convertBand, which is compiled
    // once.
    convertBand({arguments...}, cells, index);
}

template <bool cells, size_t... index>
constexpr OutputKernelTable makeTable(std::index_sequence<index...>)
{
    // The conversion to OutputKernel is what tells the compiler the argument types of
    // outputKernel.
    return {OutputKernel{outputKernel<cells, index>}...};
}

constexpr size_t tableSize = std::tuple_size_v<OutputKernelTable>;

} // namespace

// constinit guarantees that the tables are ready before any dynamic initialisation runs.
constinit const OutputKernelTable ThreePlaneKernels = makeTable<false>(std::make_index_sequence<tableSize>());
constinit const OutputKernelTable CellPlaneKernels = makeTable<true>(std::make_index_sequence<tableSize>());

OutputKernel selectOutputKernel(uint32_t layoutVariant, ZelkResourceFormat resourceFormat, uint32_t scaleIndex,
    const OutputKernelParams& params, bool flip, uint32_t lutSize)
{
    const OutputFormat* const format = findOutputFormat(resourceFormat);
    // An unknown format gives null, which the caller has to test for.
    if (!format) return nullptr;
    // A comparison yields 0 or 1, so a product is either the flag or nothing. Scale indices other
    // than 0 share their kernels.
    const uint32_t flags =
        (params.highlightRecovery != 0) * Flags::HighlightRecovery |
        (params.saturationFactor != 0) * Flags::Saturation | flip * Flags::FlipVertical |
        (lutSize != 0) * Flags::Post3DLut | (params.gamutCompression != 0) * Flags::GamutCompression |
        (params.chromaRollOff != 0) * Flags::ChromaRollOff | (scaleIndex == 0) * Flags::FullResolution;
    return outputKernelFor(layoutVariant != 0, flags, size_t(format - outputFormats.data()));
}

} // namespace zelk
