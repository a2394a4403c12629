// The reconstruction of whole planes, strip by strip with the functions that output kernels use for single rows.

#include "decode/reconstruction.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace zelk {
namespace {

// Calls rebuild(row, column, remaining) for the picture's part of these rows, strip after strip; it returns how many
// columns it did at most.
template <class Rebuild>
void forEachStrip(const OutputKernelParams& params, uint32_t firstRow, uint32_t rowCount, Rebuild rebuild)
{
    const int end = int(params.planeRect.x + params.planeRect.width);
    for (int row = int(firstRow); row < int(firstRow + rowCount); ++row)
        for (int column = int(params.planeRect.x); column < end;) column += rebuild(row, column, end - column);
}

template <class Sample>
void storeWhole(const float* values, int count, bool truncate, Sample* samples)
{
    constexpr float low = std::numeric_limits<Sample>::min(), high = std::numeric_limits<Sample>::max();
    for (int i = 0; i < count; ++i) {
        const float whole = truncate ? std::trunc(values[i]) : std::nearbyint(values[i]);
        const float raised = whole > low ? whole : low;
        samples[i] = Sample(int(raised < high ? raised : high));
    }
}

void reconstructCells(const ReconstructedPlanes& output, const DecodedPlanes& input, const OutputKernelParams& params,
    bool fullResolution, uint32_t firstRow, uint32_t rowCount)
{
    forEachStrip(params, firstRow, rowCount, [&](int row, int column, int remaining) {
        PixelStrip pixels;
        const int count = std::min(loadCells(params, input, fullResolution, row, column, pixels), remaining);
        // The first row of a reduced picture is cut to whole numbers where all others are rounded.
        const bool truncate = !fullResolution && row == int(params.planeRect.y);
        const ptrdiff_t place = ptrdiff_t(row) * input.stride + column;
        storeWhole(pixels.values[0], count, truncate, output.plane0 + place);
        storeWhole(pixels.values[1], count, truncate, output.plane1 + place);
        storeWhole(pixels.values[2], count, truncate, output.plane2 + place);
        return count;
    });
}

} // namespace

void reconstructThreePlaneBand(const ReconstructedPlanes& output, const DecodedPlanes& input,
    const OutputKernelParams& params, uint32_t firstRow, uint32_t rowCount)
{
    forEachStrip(params, firstRow, rowCount, [&](int row, int column, int remaining) {
        ColourSamples colours;
        const int count = std::min(
            rebuildColours(input, params.colourSitePhase, params.gradientFloor, row, column, colours), remaining);
        const ptrdiff_t place = ptrdiff_t(row) * input.stride + column;
        std::copy_n(colours.plane1, count, output.plane1 + place);
        std::copy_n(colours.plane2, count, output.plane2 + place);
        return count;
    });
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
