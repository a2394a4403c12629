// The decoders of one tile, by layout variant and scale index. When a tile's data runs out, the macroblocks decoded so
// far stay and the rest of the tile is cleared.

#pragma once

#include "decode/tiles/tile_decode_job.h"

#include <array>

namespace zelk {

// They write samples in three planes and smooth the block edges inside the tile. The frame's aux values may have up to
// maxAuxBytes.
constexpr uint32_t maxAuxBytes = 2;
extern const std::array<std::array<TileDecoder, 4>, 4> AuxPlaneTileDecoders;

// They write dequantised coefficients, all blocks of a macroblock in one record.
extern const std::array<std::array<TileDecoder, 4>, 4> InterleavedTileDecoders;

// They write dequantised coefficients in three planes. Only layout variant 0 has them.
extern const std::array<std::array<TileDecoder, 4>, 4> PlanarTileDecoders;

} // namespace zelk
