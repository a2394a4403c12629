// Smooths the edges between the blocks of plane 0. The filters inside a tile and along its border both use this; they
// only choose different edges.

#pragma once

#include "decode/tiles/macroblock_plane.h"

#include <cstdint>

namespace zelk {

struct BlockEdgeFilterParams {
    MacroblockPlane samples; // macroblocks are 16 or 24 samples across and hold two blocks side by side
    // One or two bytes for each macroblock choose among the header's four weight pairs. Without them every edge has the
    // same weights.
    MacroblockPlane auxPlane;
    const uint8_t* weights;
};

// Smooths the top edges of the macroblocks [column, endColumn) of a row.
void smoothTopEdges(const BlockEdgeFilterParams& plane, uint32_t row, uint32_t column, uint32_t endColumn);

// Smooths the edge between the two blocks of each of these macroblocks, and the edge to the next macroblock.
void smoothVerticalEdges(const BlockEdgeFilterParams& plane, uint32_t row, uint32_t column, uint32_t endColumn);

} // namespace zelk
