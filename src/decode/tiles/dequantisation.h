// What a frame job prepares once for all its tiles: the factor of every coefficient at the decode scale, and how
// strong the dither is.

#pragma once

#include "decode/frame_header.h"

#include <array>
#include <cstdint>

namespace zelk {

// Rows 0 to 3 and 6 to 11 serve the full-size plane of layout variant 0 and of the others, row 4 the half-size planes.
using DitherAmplitudeTable = std::array<std::array<int16_t, 8>, 12>;

// Factors are 16.16 fixed point. The one of horizontal frequency u and vertical frequency v is entry rows x u + v of a
// block with that many rows; the same order holds for coefficients everywhere.
struct alignas(32) DequantisationBlock {
    std::array<uint32_t, 144> fullPlaneFactors;
    std::array<uint32_t, 144> halfPlaneFactors;
    DitherAmplitudeTable ditherAmplitudes;
};

void buildDequantTables(DequantisationBlock& block, uint32_t scaleIndex, const ZelkFrameHeader& header);
void fillDitherAmplitudes(DequantisationBlock& block, const ZelkFrameHeader& header, bool dither);

// The frame's quantisation steps, row after row of vertical frequencies.
const uint16_t* fullPlaneQuantTable(const ZelkFrameHeader& header);
const uint16_t* halfPlaneQuantTable(const ZelkFrameHeader& header);

} // namespace zelk
