/*
 * Turns float strips from a source object into whole-number planes for one band of rows. The entry
 * points choose the kind of source and pass a factory for it to one shared template, which crosses
 * the rectangle in strips and runs down the band's rows inside each. Output places are plane
 * coordinates, not offsets from the rectangle, so bands with separate rows write separate samples.
 */
#include "kernels/reconstruction.h"

#include "kernels/bounds.h"
#include "kernels/cell_source.h"
#include "kernels/rebuilt_source.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace zelk {
namespace {

// Values are limited before the narrowing to `Sample`, which could otherwise wrap. Rounding takes
// 2.5 to 2 in the default mode, as ties go to even; truncation drops the fraction, so -2.7 becomes
// -2.
template <class Sample>
void storeWhole(const float* values, int count, bool truncate, Sample* samples)
{
    const Range range(std::numeric_limits<Sample>::min(), std::numeric_limits<Sample>::max());
    for (int i = 0; i < count; ++i)
        samples[i] = Sample(int(range.limitToNumber(truncate ? values[i] : std::nearbyint(values[i]))));
}

// Reconstructs the picture's part of these rows. `sourceAt` returns the source of the strip that begins at a column.
template <class SourceAt>
void reconstruct(const ReconstructedPlanes& output, const DecodedPlanes& input, const OutputKernelParams& params,
    uint32_t firstRow, uint32_t rowCount, bool truncateTopRow, SourceAt sourceAt)
{
    const int end = int(params.planeRect.x + params.planeRect.width);
    // The source's width sets the step, so it must be above zero. With x 10, width 300 and strips
    // of 128, strips begin at 10, 138 and 266, and the last stores 44 pixels.
    for (int column = int(params.planeRect.x); column < end;) {
        auto source = sourceAt(column);
        const int count = std::min(source.width(), end - column);
        for (uint32_t row = firstRow; row < firstRow + rowCount; ++row) {
            PixelStrip pixels;
            source.load(int(row), pixels);
            // Compared with the picture's first row, not the band's, so the split into bands does
            // not change the result.
            const bool truncate = truncateTopRow && row == params.planeRect.y;
            const ptrdiff_t place = ptrdiff_t(row) * input.stride + column;
            if (output.plane0) storeWhole(pixels.values[0], count, truncate, output.plane0 + place);
            storeWhole(pixels.values[1], count, truncate, output.plane1 + place);
            storeWhole(pixels.values[2], count, truncate, output.plane2 + place);
        }
        column += count;
    }
}

// At reduced scale the picture's first row is truncated to whole numbers, while all others are rounded.
void reconstructCells(const ReconstructedPlanes& output, const DecodedPlanes& input, const OutputKernelParams& params,
    bool fullResolution, uint32_t firstRow, uint32_t rowCount)
{
    reconstruct(output, input, params, firstRow, rowCount, !fullResolution,
        [&](int column) { return CellSource(params, input, fullResolution, column); });
}

} // namespace

void reconstructThreePlaneBand(const ReconstructedPlanes& output, const DecodedPlanes& input,
    const OutputKernelParams& params, uint32_t firstRow, uint32_t rowCount)
{
    // Null replaces whatever plane 0 the caller passes.
    reconstruct({nullptr, output.plane1, output.plane2}, input, params, firstRow, rowCount, false,
        [&](int column) { return RebuiltSource(input, params.colourSitePhase, params.gradientFloor, column); });
}

void reconstructCellBandFullScale(const ReconstructedPlanes& output, const DecodedPlanes& input,
    const OutputKernelParams& params, uint32_t firstRow, uint32_t rowCount)
{
    reconstructCells(output, input, params, true, firstRow, rowCount);
}

void reconstructCellBand(const ReconstructedPlanes& output, const DecodedPlanes& input,
    const OutputKernelParams& params, uint32_t firstRow, uint32_t rowCount)
{
    reconstructCells(output, input, params, false, firstRow, rowCount);
}

} // namespace zelk
