// Rebuilds planes at the full size of plane 0, for pictures whose rows are resampled. Resampling needs the
// neighbours of every row.

#pragma once

#include "kernels/params.h"
#include "kernels/strip.h"

namespace zelk {

// All three have the size and the stride of plane 0.
struct ReconstructedPlanes {
    uint16_t* plane0; // not written for the three-plane layout, whose plane 0 serves as it is
    int16_t* plane1;
    int16_t* plane2;
};

// Rebuilds the rows [firstRow, firstRow + rowCount) of the picture's rectangle at the full size of plane 0.
using ReconstructionDriver = void (*)(const ReconstructedPlanes& output, const DecodedPlanes& input,
    const OutputKernelParams& params, uint32_t firstRow, uint32_t rowCount);

void reconstructThreePlaneBand(const ReconstructedPlanes& output, const DecodedPlanes& input,
    const OutputKernelParams& params, uint32_t firstRow, uint32_t rowCount);
void reconstructCellBandFullScale(const ReconstructedPlanes& output, const DecodedPlanes& input,
    const OutputKernelParams& params, uint32_t firstRow, uint32_t rowCount);
void reconstructCellBand(const ReconstructedPlanes& output, const DecodedPlanes& input,
    const OutputKernelParams& params, uint32_t firstRow, uint32_t rowCount);

} // namespace zelk
