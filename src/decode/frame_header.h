// The header that begins every compressed frame, its conversion from the stored form, and what follows from it:
// block sizes, the geometry of a decode scale and the sizes of the buffers that hold a decoded and a processed frame.

#pragma once

#include "corvantine_raw_api.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

namespace zelk {

constexpr uint32_t frameHeaderSize = 4608;
constexpr uint32_t maxPartitions = 1024;

// Files store it big-endian, so read it only after convertFrameHeader. Partition offsets then count from the start of
// the buffer in which it was converted.
struct ZelkFrameHeader {
    std::array<char, 4> magic; // "zelk" as stored, "klez" once converted
    uint32_t frameSize;        // end of the last partition
    uint8_t version;
    uint8_t quality;
    uint8_t tileColumns;
    uint8_t tileRows;
    uint16_t width;
    uint16_t height;
    uint16_t tileRowHeight; // of every tile row but the last
    uint16_t flags;
    std::array<uint8_t, 8> edgeFilterWeights; // four pairs: neighbour, centre
    uint16_t ditherLevelFullPlane;
    uint16_t ditherLevelHalfPlane;
    uint16_t dcQuantLimitFullPlane; // in 1/32
    uint16_t dcQuantLimitHalfPlane;
    uint8_t quantTableSelect;
    std::array<uint8_t, 27> reserved37;
    std::array<uint16_t, 32> tileColumnWidths;
    std::array<uint32_t, maxPartitions> partitionOffsets;
    std::array<uint16_t, 64> quantTable64; // only layout variant 0 uses this table and the next
    std::array<uint16_t, 32> quantTable32;
    std::array<uint8_t, 174> reserved4416;
    uint8_t scaleCount;    // partitions of a tile that hold data
    uint8_t layoutVariant; // 0: three planes; 1 to 3: cells, in the order of the block modes
    std::array<uint64_t, 2> ditherSeed;

    uint32_t filterControlCode() const { return flags >> 1 & 3; }
    uint32_t blockMode() const { return flags >> 3 & 3; }
    uint32_t scaleOffset() const { return flags >> 8 & 3; }
    uint32_t partitionsPerTile() const { return layoutVariant ? 4 : 1; } // in partitionOffsets
};
static_assert(sizeof(ZelkFrameHeader) == frameHeaderSize && offsetof(ZelkFrameHeader, partitionOffsets) == 128 &&
              offsetof(ZelkFrameHeader, quantTable64) == 4224 && offsetof(ZelkFrameHeader, ditherSeed) == 4592);

// Checks a stored header and converts it in place. Returns false when it is not valid; its bytes are then of no use.
// The base offset is the distance from the header's place to where its frame was read in the same buffer.
bool convertFrameHeader(ZelkFrameHeader& header, uint64_t expectedFrameSize, uint32_t baseOffset);

// The range ends inside the frame. A damaged header may name an offset beyond the frame's end; the size is then 0.
struct TilePartition {
    uint32_t offset;
    uint32_t size;
};
TilePartition tilePartition(const ZelkFrameHeader& header, uint32_t partition, uint32_t tileColumn, uint32_t tileRow);

struct BlockSize {
    uint32_t rows;
    uint32_t columns;
};
// Samples that one macroblock covers in the full-size plane and in each half-size plane, as stored.
const BlockSize& blockSizePair(const ZelkFrameHeader& header);
const BlockSize& subBlockSizePair(const ZelkFrameHeader& header);

// The same after decoding at a scale.
struct ScaledBlock {
    BlockSize plane0;
    BlockSize chroma;
};
inline constexpr std::array<std::array<ScaledBlock, 4>, 4> MacroblockScaleTable{{
    // [layout variant][scale index]
    {{{{8, 16}, {4, 8}}, {{4, 8}, {4, 8}}, {{2, 4}, {2, 4}}, {{1, 2}, {1, 2}}}},
    {{{{8, 16}, {4, 8}}, {{4, 8}, {2, 4}}, {{2, 4}, {1, 2}}, {{1, 2}, {1, 1}}}},
    {{{{12, 24}, {6, 12}}, {{8, 16}, {4, 8}}, {{4, 8}, {2, 4}}, {{2, 4}, {1, 2}}}},
    {{{{6, 24}, {6, 12}}, {{8, 16}, {4, 8}}, {{4, 8}, {2, 4}}, {{2, 4}, {1, 2}}}},
}};

// Block edges are smoothed only at scales where a decoded macroblock has 16 columns or more.
constexpr bool smoothsBlockEdges(uint32_t layoutVariant, uint32_t scaleIndex)
{
    return MacroblockScaleTable[layoutVariant][scaleIndex].plane0.columns >= 16;
}

// The aux plane holds a value for each macroblock, whose fields of two bits choose the weights with which its edges are
// smoothed. The first two functions give the size of a value, the third tells whether a decode at this scale keeps the
// plane.
uint32_t auxBits(const ZelkFrameHeader& header);
uint32_t auxBytes(const ZelkFrameHeader& header);
bool hasAuxPlane(const ZelkFrameHeader& header, uint32_t scaleIndex);

struct FrameRectangle {
    uint32_t x;
    uint32_t y;
    uint32_t width;
    uint32_t height;
    bool operator==(const FrameRectangle&) const = default;
};

// The request counts from the finest scale that the frame holds; the effective index counts from the stored size.
uint32_t effectiveScaleIndex(uint32_t requestedScaleIndex, const ZelkFrameHeader& header);

// computeScaledGeometry takes a rectangle in samples of the finest scale that the frame holds. It returns the rectangle
// in stored samples, in whole blocks and at least one block away from the frame's border. Width or height are 0 when
// nothing is left.
struct ScaledGeometry {
    FrameRectangle rectangle;
    uint32_t scaleIndex;
};
ScaledGeometry computeScaledGeometry(
    const ZelkFrameHeader& header, const FrameRectangle& requested, uint32_t requestedScaleIndex);

// Samples of 16 bits that one macroblock takes in the interleaved decoded buffer.
inline constexpr std::array<std::array<uint32_t, 4>, 4> InterleavedBlockSamples{
    {{192, 192, 192, 12}, {192, 48, 12, 4}, {432, 192, 48, 12}, {432, 192, 48, 12}}}; // [layout variant][scale index]

// Takes an output format such as "rgba" or "f32p"; returns 0 for any other code.
uint32_t bytesPerPixel(ZelkResourceFormat resourceFormat);

// Sizes are in whole pages, and 0 for a buffer that the job flags don't need. computeBufferSizes returns nothing when a
// size does not fit 32 bits.
struct BufferSizes {
    uint32_t decoded;
    uint32_t processed;
};
std::optional<BufferSizes> computeBufferSizes(const ZelkFrameHeader& header, uint32_t processedWidth,
    uint32_t processedHeight, uint64_t jobFlags, uint32_t scaleIndex, ZelkResourceFormat resourceFormat);

} // namespace zelk
