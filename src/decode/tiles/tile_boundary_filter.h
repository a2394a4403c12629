// Smooths the block edges that the tile decoders leave: those on the border of a tile, which another task may still
// be writing while the tile is decoded.

#pragma once

#include "decode/tile_geometry.h"
#include "decode/tiles/block_edges.h"

namespace zelk {

void filterTileBoundaries(const BlockEdgeFilterParams& plane, const TileGeometry& geometry);

} // namespace zelk
