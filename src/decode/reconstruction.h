// Rebuilds planes at the full size of plane 0 for pictures whose rows are resampled, which needs every row's
// neighbours.

#pragma once

#include "decode/instruction_set_services.h"

namespace zelk {

void reconstructThreePlaneBand(const ReconstructedPlanes& output, const DecodedPlanes& input,
    const OutputKernelParams& params, uint32_t firstRow, uint32_t rowCount);
void reconstructCellBandFullScale(const ReconstructedPlanes& output, const DecodedPlanes& input,
    const OutputKernelParams& params, uint32_t firstRow, uint32_t rowCount);
void reconstructCellBand(const ReconstructedPlanes& output, const DecodedPlanes& input,
    const OutputKernelParams& params, uint32_t firstRow, uint32_t rowCount);

} // namespace zelk
