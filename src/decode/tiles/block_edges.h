// Smoothing of the edges between the blocks of plane 0. The filters inside a tile and along its border differ only in
// the edges that they choose.

#pragma once

#include "decode/frame_header.h"

#include <cstddef>
#include <cstdint>

namespace zelk {

struct BlockEdgeFilterParams {
    uint16_t* samples; // of the first macroblock
    size_t stride;     // in samples
    BlockSize block;   // samples of a macroblock, 16 or 24 across; it holds two blocks side by side

    // At the first macroblock: 0, 1 or 2 bytes for each, blocksPerRow x auxBytes in a row. They choose among the
    // header's four weight pairs; without them every edge has the same weights.
    const uint8_t* auxPlane;
    uint32_t auxBytes;
    uint32_t blocksPerRow;
    const uint8_t* weights;
};

// Along the top of the macroblocks [column, endColumn) of a row.
void smoothTopEdges(const BlockEdgeFilterParams& plane, uint32_t row, uint32_t column, uint32_t endColumn);

// Between the two blocks of each of these macroblocks, and between the macroblock and the next one.
void smoothVerticalEdges(const BlockEdgeFilterParams& plane, uint32_t row, uint32_t column, uint32_t endColumn);

} // namespace zelk
