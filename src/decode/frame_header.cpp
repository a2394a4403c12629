/*
 * Turns a stored frame header into host byte order and derives from it where each tile partition
 * lies, how large blocks are and how much memory a decode needs. convertFrameHeader must succeed
 * first, because the other functions that take a header rely on the layout variant, byte order and
 * offsets it leaves there. They only read the header. The geometry and buffer size functions build
 * on the smaller block, scale and aux helpers.
 */
#include "decode/frame_header.h"

#include "decode/job_flags.h"
#include "kernels/params.h"
#include "platform/byte_order.h"
#include "platform/memory.h"

#include <algorithm>
#include <bit>
#include <limits>

namespace zelk {
namespace {

template <class Number>
void swapBytes(Number& number)
{
    number = swapBigEndian(number);
}

template <class Numbers>
void swapEach(Numbers& numbers)
{
    for (auto& number : numbers) swapBytes(number);
}

// The edge filters divide by 16. We scale a pair of weights until bit 4 is the lowest set bit of centre + 2 x
// neighbour.
void rescaleWeights(uint8_t& neighbour, uint8_t& centre)
{
    // Weights of 1 and 2 sum to 2 + 2 x 1 = 4, which has two zero bits at its end, so both shift
    // left by 2 and become 4 and 8, with a sum of 16. A sum of 0 counts 32 zeros and leaves the
    // pair as it is.
    const int zeros = std::countr_zero(uint32_t(centre + 2 * neighbour));
    if (zeros > 4) return;
    neighbour = uint8_t(neighbour << (4 - zeros));
    centre = uint8_t(centre << (4 - zeros));
}

// Rounds start and size down to whole blocks. A start inside the first block moves one block in, and the size is then
// cut to end at least a block before the frame does.
void keepOffBorder(int32_t& start, int32_t& size, int32_t frameSize, int32_t block)
{
    start = start / block * block;
    size = size / block * block;
    if (start < block) {
        // For a frame of 100, blocks of 16 and a request from 0 to 100, end is 80 and start
        // becomes 16, so the size of 96 is cut to 64. With fewer than three whole blocks the cut
        // gives 0 or less, hence the clamp at the end.
        const int32_t end = frameSize / block * block - block;
        start = block;
        if (int64_t(size) + block >= end) size = end - block;
    }
    size = std::max(size, 0);
}

std::optional<uint32_t> bufferSize(uint64_t size)
{
    // Rounding comes before the check because it can carry a size past 32 bits.
    size = inWholePages(size);
    if (size > std::numeric_limits<uint32_t>::max()) return std::nullopt;
    return uint32_t(size);
}

} // namespace

bool convertFrameHeader(ZelkFrameHeader& header, uint64_t expectedFrameSize, uint32_t baseOffset)
{
    if (header.magic != std::array{'z', 'e', 'l', 'k'}) return false;
    // Block mode and scale offset are bits of the flags, so these need host order before any
    // layout decision.
    swapBytes(header.flags);
    const uint32_t blockMode = header.blockMode(), scaleOffset = header.scaleOffset();

    if (header.version == 1) { // has no limits for the DC factors; these are big-endian like the other fields
        header.dcQuantLimitFullPlane = 0xFFFF;
        // The loop over the 16-bit fields swaps this back to 256. The value above reads the same
        // in either byte order.
        header.dcQuantLimitHalfPlane = swapBigEndian(uint16_t(256));
    }
    if (header.version == 1 || header.version == 2) {
        if (blockMode != 0 || scaleOffset != 0) return false;
        header.layoutVariant = 0;
        header.scaleCount = 1;
    } else if (header.version == 4) {
        if (blockMode == 3 || (blockMode == 2 && scaleOffset == 0)) return false;
        if ((header.quantTableSelect & 0x55) != 0) return false;
        // partitionsPerTile depends on the layout variant, so this must precede the partition
        // count. A scale offset of 1 gives a scale count of 3, yet each tile keeps 4 entries in
        // the offset table.
        header.layoutVariant = uint8_t(blockMode + 1);
        header.scaleCount = uint8_t(4 - scaleOffset);
    } else {
        return false;
    }
    header.version = 4;

    const uint32_t partitions = header.partitionsPerTile() * header.tileColumns * header.tileRows;
    // The loop over partitionOffsets relies on this bound, which is the length of that array.
    if (partitions > maxPartitions) return false;
    swapBytes(header.frameSize);
    // The expected size counts from the frame's own start, so compare before the base offset is
    // added.
    if (header.frameSize != expectedFrameSize) return false;

    // The changed magic also makes a second conversion fail at the first check instead of swapping
    // the fields back.
    header.magic = {'k', 'l', 'e', 'z'};
    header.frameSize += baseOffset;
    for (uint16_t* field : {&header.width, &header.height, &header.tileRowHeight, &header.dcQuantLimitFullPlane,
             &header.dcQuantLimitHalfPlane, &header.ditherLevelFullPlane, &header.ditherLevelHalfPlane})
        swapBytes(*field);
    swapEach(header.tileColumnWidths);
    swapEach(header.ditherSeed);
    if (header.layoutVariant == 0) {
        swapEach(header.quantTable64);
        swapEach(header.quantTable32);
    }

    // Gathers the bits of all offsets, so one test finds any that isn't a multiple of 8: 4608 |
    // 4612 still has bit 2 set. The offsets enter it before the base offset is added.
    uint32_t anyOffset = 0;
    for (uint32_t i = 0; i < partitions; ++i) {
        uint32_t& offset = header.partitionOffsets[i];
        swapBytes(offset);
        anyOffset |= offset;
        offset += baseOffset;
    }
    if (anyOffset % 8 != 0 || header.partitionOffsets[0] != uint64_t(frameHeaderSize) + baseOffset) return false;

    for (size_t pair = 0; pair < header.edgeFilterWeights.size(); pair += 2)
        rescaleWeights(header.edgeFilterWeights[pair], header.edgeFilterWeights[pair + 1]);
    return true;
}

TilePartition tilePartition(const ZelkFrameHeader& header, uint32_t partition, uint32_t tileColumn, uint32_t tileRow)
{
    // Entries run through the tile rows first, then the partitions, then the tile columns. With 2
    // rows and 4 partitions a column takes 8 entries, so row 1, partition 1, column 1 is entry 1 +
    // 2 + 8 = 11.
    const uint32_t columnEntries = header.partitionsPerTile() * header.tileRows;
    const uint32_t entry = tileRow + header.tileRows * partition + columnEntries * tileColumn;
    const bool last = entry + 1 >= columnEntries * header.tileColumns;
    const uint32_t offset = header.partitionOffsets[entry];
    // If the next offset is smaller than this one, the subtraction wraps to a huge value, and the
    // minimum below cuts it to what remains of the frame.
    const uint32_t size = (last ? header.frameSize : header.partitionOffsets[entry + 1]) - offset;
    return {offset, std::min(size, header.frameSize - std::min(offset, header.frameSize))};
}

const BlockSize& blockSizePair(const ZelkFrameHeader& header)
{
    return MacroblockScaleTable[header.layoutVariant][0].plane0;
}
const BlockSize& subBlockSizePair(const ZelkFrameHeader& header)
{
    return MacroblockScaleTable[header.layoutVariant][0].chroma;
}

uint32_t auxBits(const ZelkFrameHeader& header)
{
    // The largest value is 3 x 8 = 24 bits, which auxBytes turns into 3 bytes; 4 bits still take a
    // whole byte.
    return header.filterControlCode() * (header.blockMode() == 1 ? 8 : 4);
}

uint32_t auxBytes(const ZelkFrameHeader& header)
{
    return (auxBits(header) + 7) / 8;
}

bool hasAuxPlane(const ZelkFrameHeader& header, uint32_t scaleIndex)
{
    // Layout variants 1 to 3 count as having the plane even with a filter control code of 0;
    // auxBytes is then 0 and the plane adds nothing to the decoded buffer.
    return (header.layoutVariant != 0 || auxBits(header) != 0) && smoothsBlockEdges(header.layoutVariant, scaleIndex);
}

uint32_t effectiveScaleIndex(uint32_t requestedScaleIndex, const ZelkFrameHeader& header)
{
    // Index 3 is the last column of the scale tables, so a request of 2 with a scale offset of 2
    // gives 3.
    return std::min(requestedScaleIndex + header.scaleOffset(), 3u);
}

ScaledGeometry computeScaledGeometry(
    const ZelkFrameHeader& header, const FrameRectangle& requested, uint32_t requestedScaleIndex)
{
    const BlockSize& block = blockSizePair(header);
    const BlockSize& finest = MacroblockScaleTable[header.layoutVariant][header.scaleOffset()].plane0;
    // Scales by the ratio of the stored block to the finest one held. In layout variant 2 with
    // scale offset 1, x = 160 becomes 160 x 24 / 16 = 240. The 64-bit product can't overflow.
    const auto stored = [](uint32_t value, uint32_t blockSize, uint32_t finestSize) {
        return int32_t(uint64_t(value) * blockSize / finestSize);
    };
    int32_t x = stored(requested.x, block.columns, finest.columns);
    int32_t width = stored(requested.width, block.columns, finest.columns);
    int32_t y = stored(requested.y, block.rows, finest.rows);
    int32_t height = stored(requested.height, block.rows, finest.rows);
    // Columns align to half a macroblock, rows to a whole one: a macroblock of 8 rows and 16
    // columns gives steps of 8 both ways.
    keepOffBorder(x, width, header.width, int32_t(block.columns / 2));
    keepOffBorder(y, height, header.height, int32_t(block.rows));
    return {{uint32_t(x), uint32_t(y), uint32_t(width), uint32_t(height)},
        effectiveScaleIndex(requestedScaleIndex, header)};
}

uint32_t bytesPerPixel(ZelkResourceFormat resourceFormat)
{
    const OutputFormat* const format = findOutputFormat(resourceFormat);
    return format ? format->pixelBytes() : 0;
}

std::optional<BufferSizes> computeBufferSizes(const ZelkFrameHeader& header, uint32_t processedWidth,
    uint32_t processedHeight, uint64_t jobFlags, uint32_t scaleIndex, ZelkResourceFormat resourceFormat)
{
    uint64_t decoded = 0, processed = 0;
    if (jobFlags & JobFlagDecode) {
        const BlockSize& block = blockSizePair(header);
        const BlockSize& subBlock = subBlockSizePair(header);
        const uint64_t blocks = uint64_t(header.height / block.rows) * (header.width / block.columns);
        if (jobFlags & JobFlagCoefficientPlanes) {
            decoded = uint64_t(header.width) * header.height + blocks * 2 * subBlock.rows * subBlock.columns;
        } else {
            // Makes a difference at scale index 3, where layout variant 0 then takes 192 samples a
            // macroblock instead of 12.
            const bool wholeBlocks = header.layoutVariant == 0 && (jobFlags & JobFlagAuxPlane);
            decoded = blocks * InterleavedBlockSamples[header.layoutVariant][wholeBlocks ? 0 : scaleIndex];
        }
        decoded *= sizeof(uint16_t);
        // Comes after the doubling because auxBytes already counts bytes, not samples.
        if (hasAuxPlane(header, scaleIndex)) decoded += blocks * auxBytes(header);
    }
    if (jobFlags & (JobFlagsImage | JobFlagCoefficientPlanes)) processed = uint64_t(processedWidth) * processedHeight;
    // Limiting the pixel count to 32 bits keeps the product with the pixel size within 64 bits.
    if (processed > std::numeric_limits<uint32_t>::max()) return std::nullopt;
    const auto decodedSize = bufferSize(decoded), processedSize = bufferSize(processed * bytesPerPixel(resourceFormat));
    if (!decodedSize || !processedSize) return std::nullopt;
    return BufferSizes{*decodedSize, *processedSize};
}

} // namespace zelk
