// What a frame job computes once for all its tiles: the factor of each coefficient at the decode scale, and the
// strength of the dither.

#pragma once

#include "decode/frame_header.h"

#include <array>
#include <cstdint>

namespace zelk {

// Rows 0 to 3 are for the full-size plane of layout variant 0, rows 6 to 11 for that of the other variants, and row 4
// for all half-size planes.
using DitherAmplitudeTable = std::array<std::array<int16_t, 8>, 12>;

// Factors are 16.16 fixed point. The factor of horizontal frequency u and vertical frequency v is entry rows x u + v,
// with the rows of the block. Coefficients have the same order everywhere.
struct alignas(32) DequantisationBlock {
    std::array<uint32_t, 144> fullPlaneFactors;
    std::array<uint32_t, 144> halfPlaneFactors;
    DitherAmplitudeTable ditherAmplitudes;
};

void buildDequantTables(DequantisationBlock& block, uint32_t scaleIndex, const ZelkFrameHeader& header);
void fillDitherAmplitudes(DequantisationBlock& block, const ZelkFrameHeader& header, bool dither);

// The frame's quantisation steps, one row for each vertical frequency.
const uint16_t* fullPlaneQuantTable(const ZelkFrameHeader& header);
const uint16_t* halfPlaneQuantTable(const ZelkFrameHeader& header);

} // namespace zelk
