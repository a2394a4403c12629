// What a tile decoder receives for one tile.

#pragma once

#include "decode/tiles/macroblock_plane.h"

#include <cstdint>

namespace zelk {

struct DequantisationBlock;
struct ZelkFrameHeader;

struct TileDecodeJob {
    // They begin at the tile's first macroblock. Interleaved decoders write all of a macroblock to the first one.
    MacroblockPlanes planes;
    uint32_t widthBlocks; // the tile's size in macroblocks
    uint32_t heightBlocks;

    const ZelkFrameHeader* header;
    uint64_t ditherState[2];

    // In bytes from the start of the frame's buffer. Every range ends inside the frame.
    uint32_t partitionOffsets[4];
    uint32_t partitionSizes[4];
};

// Decodes one tile of the frame whose buffer begins at `frame`. Returns false when a block ran past its partition; the
// tile is then complete only up to that block.
using TileDecoder = bool (*)(const TileDecodeJob& tile, const DequantisationBlock& factors, const uint8_t* frame);

} // namespace zelk
