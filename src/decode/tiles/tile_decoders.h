// The decoders of one tile, by layout variant and scale index. A tile whose data runs out keeps the macroblocks
// decoded so far; the rest of it is cleared.

#pragma once

#include "decode/tiles/tile_decode_job.h"

#include <array>

namespace zelk {

// Samples in three planes, block edges inside the tile smoothed. For frames with up to maxAuxBytes.
constexpr uint32_t maxAuxBytes = 2;
extern const std::array<std::array<TileDecoder, 4>, 4> AuxPlaneTileDecoders;

// Dequantised coefficients, all blocks of a macroblock in one record.
extern const std::array<std::array<TileDecoder, 4>, 4> InterleavedTileDecoders;

// Dequantised coefficients in three planes; only layout variant 0 has any.
extern const std::array<std::array<TileDecoder, 4>, 4> PlanarTileDecoders;

} // namespace zelk
