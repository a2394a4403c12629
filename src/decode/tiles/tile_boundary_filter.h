// Smooths the block edges that the tile decoders leave out: those along the border of a tile, where another task may
// still be writing during the decode. Only the vertical edges in the last column of macroblocks are never smoothed.

#pragma once

#include "decode/tile_geometry.h"
#include "decode/tiles/block_edges.h"

namespace zelk {

void filterTileBoundaries(const BlockEdgeFilterParams& plane, const TileGeometry& geometry);

} // namespace zelk
