// What a tile decoder receives for one tile: where its compressed bytes lie, where its samples go, and the seed of
// its noise.

#pragma once

#include <cstdint>

namespace zelk {

struct DequantisationBlock;
struct ZelkFrameHeader;

struct TileDecodeJob {
    // The tile's first sample in each plane. Interleaved decoders write all of a macroblock through plane0; the other
    // two are null then.
    uint16_t* plane0;
    int16_t* plane1;
    int16_t* plane2;
    uint8_t* auxPlane; // the tile's first value in the aux plane, or null when the job keeps none

    const ZelkFrameHeader* header;
    uint64_t ditherState[2];

    // In bytes from the start of the frame's buffer; every range ends inside the frame.
    uint32_t partitionOffsets[4];
    uint32_t partitionSizes[4];

    uint16_t widthBlocks; // macroblocks in a row of the tile
    uint16_t heightBlocks;
    uint16_t blocksPerRow; // of the whole frame
    uint8_t auxBits;       // of a macroblock's value there
    uint8_t auxBytes;

    uint16_t frameWidth;   // in stored samples
    uint16_t plane0Stride; // in samples
    uint16_t chromaStride;
};

// Decodes one tile of the frame whose buffer begins at `frame`. False: a block ran past its partition, and the tile is
// complete only up to there.
using TileDecoder = bool (*)(const TileDecodeJob& tile, const DequantisationBlock& factors, const uint8_t* frame);

} // namespace zelk
