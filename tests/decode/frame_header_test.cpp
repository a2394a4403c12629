// Checks which headers are converted and which are refused, and the sizes that follow from them.

#include "clip_maker.h"
#include "corvantine_raw_api.h"
#include "decode/frame_header.h"
#include "decode/tiles/dequantisation.h"
#include "platform/memory.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <gtest/gtest.h>

namespace zelk::test {
namespace {

// A header as files store it, with one tile of 1920 x 1080 and 8 bytes of data for each partition.
struct Stored {
    uint8_t version = 4;
    uint16_t flags = 0;
    uint8_t columns = 1, rows = 1;
    // This runs last in store, so it can overwrite a byte that store has already filled in.
    std::function<void(Bytes&)> change = {};
};

// Numbers are stored with the most significant byte first. A test that changes a single byte
// relies on this: the low byte of a field is its last one.
Bytes store(const Stored& stored)
{
    Bytes header(frameHeaderSize);
    // Version 4 has four partitions for each tile, one for each scale, and the other versions here
    // have one. With 2 x 3 tiles that makes 24 or 6. convert repeats this formula and must stay in
    // step with it.
    const uint32_t partitions = (stored.version == 4 ? 4u : 1u) * stored.columns * stored.rows;
    std::memcpy(header.data(), "zelk", 4);
    // The size counts the data of the partitions too, although the returned bytes hold the header
    // alone.
    put32(header, 4, frameHeaderSize + 8 * partitions);
    header[8] = stored.version;
    header[10] = stored.columns;
    header[11] = stored.rows;
    put16(header, 12, 1920);
    put16(header, 14, 1080);
    put16(header, 18, stored.flags);
    // The bound keeps a header with too many tiles from writing past the table of offsets. With 16
    // x 17 tiles the size still counts all 1,088 partitions, so the header can be refused for
    // their number.
    for (uint32_t i = 0; i < std::min(partitions, maxPartitions); ++i)
        put32(header, 128 + 4 * i, frameHeaderSize + 8 * i);
    if (stored.change) stored.change(header);
    return header;
}

// Copies the stored bytes over the struct and lets convertFrameHeader rewrite them in place. The
// result is empty when the header is refused. The available size comes from the tile counts and
// not from the bytes, so a changed size field no longer agrees with it.
std::optional<ZelkFrameHeader> convert(const Stored& stored, uint32_t baseOffset = 0)
{
    const Bytes bytes = store(stored);
    ZelkFrameHeader header;
    std::memcpy(&header, bytes.data(), sizeof(header));
    const uint32_t partitions = (stored.version == 4 ? 4u : 1u) * stored.columns * stored.rows;
    if (!convertFrameHeader(header, frameHeaderSize + 8 * partitions, baseOffset)) return {};
    return header;
}

// Puts the block mode from bit 3 on and the scale offset from bit 8 on. mode(2, 1) is 16 + 256 =
// 272.
constexpr uint16_t mode(int blockMode, int scaleOffset = 0)
{
    return uint16_t(blockMode << 3 | scaleOffset << 8);
}

auto put(size_t offset, uint8_t value)
{
    return [=](Bytes& header) { header[offset] = value; };
}

// The refused cases each differ from an accepted header in one respect. In version 4, 16 x 16
// tiles make 1,024 partitions and 16 x 17 make 1,088, while version 2 reaches 1,024 with 32 x 32
// tiles. The single bytes that are changed are low bytes: 7 belongs to the frame size, 131 to the
// first partition offset and 135 to the second.
TEST(FrameHeader, AcceptsOnlyWhatADecoderCanRead)
{
    const struct {
        const char* what;
        Stored stored;
        bool accepted;
    } cases[] = {
        {"version 1", {.version = 1}, true},
        {"version 2", {.version = 2}, true},
        {"version 3", {.version = 3}, false},
        {"version 5", {.version = 5}, false},
        {"three planes in another block mode", {.version = 2, .flags = mode(1)}, false},
        {"three planes with a scale offset", {.version = 2, .flags = mode(0, 1)}, false},
        {"flat blocks at full scale", {.flags = mode(2)}, false},
        {"flat blocks", {.flags = mode(2, 1)}, true},
        {"no such block mode", {.flags = mode(3, 1)}, false},
        {"1,024 partitions", {.columns = 16, .rows = 16}, true},
        {"1,088 partitions", {.columns = 16, .rows = 17}, false},
        {"1,024 tiles of three planes", {.version = 2, .columns = 32, .rows = 32}, true},
        {"no tiles", {.columns = 0}, false},
        {"another magic", {.change = put(0, 'Z')}, false},
        {"another size", {.change = put(7, 1)}, false},
        {"an offset that is no multiple of 8", {.change = put(135, 12)}, false},
        {"a gap before the first partition", {.change = put(131, 8)}, false},
        {"an unknown quantisation table", {.change = put(36, 1)}, false},
        {"the shaped quantisation tables", {.change = put(36, 0xAA)}, true},
        {"any table byte with three planes", {.version = 2, .change = put(36, 1)}, true},
    };
    for (const auto& [what, stored, accepted] : cases) EXPECT_EQ(convert(stored).has_value(), accepted) << what;
}

// The values have unequal bytes, so a field that was left in stored order would show. The places
// are the last entries of their arrays, which also checks where the arrays end.
TEST(FrameHeader, IsReadInHostOrder)
{
    const auto header = convert({.version = 1, .change = [](Bytes& bytes) {
                                     put16(bytes, 16, 0x0102);
                                     // The widths take two bytes each from offset 64 on, so entry
                                     // 31 is at 64 + 62 = 126, just before the partition offsets.
                                     put16(bytes, 126, 0x0304);
                                     put16(bytes, 32, 7);
                                     // The 1,024 partition offsets fill 4,096 bytes after offset
                                     // 128, so this table starts at 4224. Its entry 63 lies 126
                                     // bytes further.
                                     put16(bytes, 4224 + 126, 0x0506);
                                     put64(bytes, 4600, 0x0102030405060708);
                                     const uint8_t weights[] = {4, 8, 1, 2, 1, 1, 0, 0};
                                     std::copy_n(weights, 8, bytes.begin() + 20);
                                 }});
    ASSERT_TRUE(header);
    // Conversion also brings older versions to the form of version 4, so later code needn't tell
    // them apart by this field. The layout variant 0 and the single scale remain as the
    // difference.
    EXPECT_EQ(header->version, 4);
    EXPECT_EQ(header->layoutVariant, 0);
    EXPECT_EQ(header->scaleCount, 1);
    EXPECT_EQ(header->width, 1920);
    EXPECT_EQ(header->tileRowHeight, 0x0102);
    EXPECT_EQ(header->tileColumnWidths[31], 0x0304);
    EXPECT_EQ(header->dcQuantLimitFullPlane, 65535); // version 1 has no such limit, whatever its header holds there
    EXPECT_EQ(header->dcQuantLimitHalfPlane, 256);
    EXPECT_EQ(header->quantTable64[63], 0x0506);
    EXPECT_EQ(header->ditherSeed[1], 0x0102030405060708u);
    // The weights are rescaled, not copied: the pair 1, 2 becomes 4, 8 and the pair 1, 1 becomes
    // 16, 16, while the zeros stay zero.
    EXPECT_EQ(header->edgeFilterWeights, (std::array<uint8_t, 8>{4, 8, 4, 8, 16, 16, 0, 0})); // sums of 16
    // Of the four scales, an offset of 1 leaves three.
    EXPECT_EQ(convert({.flags = mode(2, 1)})->scaleCount, 3);
}

TEST(FrameHeader, FindsPartitionsFromTheStartOfTheBuffer)
{
    const auto header = convert({.columns = 2, .rows = 3}, 4);
    ASSERT_TRUE(header);
    // Partitions are ordered by column, then scale, then row. With 3 rows and 4 scales, column 1
    // starts at 12 and scale 2 adds 2 * 3, which gives 18. The base offset of 4 is added to the
    // stored offset.
    const TilePartition third = tilePartition(*header, 2, 1, 0);
    EXPECT_EQ(third.offset, frameHeaderSize + 8 * 18 + 4);
    EXPECT_EQ(third.size, 8u);
    // No offset follows the last partition, so its end is checked against the frame size.
    const TilePartition last = tilePartition(*header, 3, 1, 2);
    EXPECT_EQ(last.offset + last.size, header->frameSize);
}

TEST(FrameGeometry, KeepsABlockOffTheBorder)
{
    const auto cells = convert({}), flat = convert({.flags = mode(1, 1)});
    const auto rectangle = [](const auto& header, const FrameRectangle& requested) {
        return computeScaledGeometry(*header, requested, 0).rectangle;
    };
    // A border of 8 is lost on all four sides: 1920 - 16 = 1904 and 1080 - 16 = 1064.
    EXPECT_EQ(rectangle(cells, {0, 0, 1920, 1080}), (FrameRectangle{8, 8, 1904, 1064}));
    // A smaller request is moved inwards and keeps its width. Its height is rounded down to a
    // multiple of 8, from 540 to 536.
    EXPECT_EQ(rectangle(cells, {0, 0, 960, 540}), (FrameRectangle{8, 8, 960, 536}));
    EXPECT_EQ(rectangle(cells, {100, 50, 960, 540}), (FrameRectangle{96, 48, 960, 536}));
    // In this mode the values come out one and a half times as large, such as 32 to 48 and 320 to
    // 480.
    EXPECT_EQ(rectangle(flat, {32, 16, 320, 160}), (FrameRectangle{48, 24, 480, 240}));

    const auto low = convert({.change = put(15, 8)}); // 1032 rows; then a frame of a single row of blocks
    EXPECT_EQ(rectangle(low, {0, 0, 1920, 1080}).height, 1016u);
    const auto lowest = convert({.change = [](Bytes& bytes) { put16(bytes, 14, 8); }});
    // Both borders together are higher than this frame. The height must end at 0 and not wrap
    // round.
    EXPECT_EQ(rectangle(lowest, {0, 0, 1920, 8}).height, 0u);
}

// The scale offset is added to the requested scale, and the sum stops at the last index: 0 + 2 =
// 2, but 2 + 2 gives 3.
TEST(FrameGeometry, NeverDecodesFinerThanTheFrame)
{
    const auto offset = convert({.flags = mode(1, 2)});
    EXPECT_EQ(effectiveScaleIndex(0, *offset), 2u);
    EXPECT_EQ(effectiveScaleIndex(2, *offset), 3u);
    EXPECT_EQ(computeScaledGeometry(*offset, {64, 64, 64, 64}, 3).scaleIndex, 3u);
}

// The expected bytes are two for each sample, plus the aux bytes where the scale has them. A block
// has 192 samples at full scale and 48 at half. With mode(1) the macroblocks are 24 x 12, so 1920
// x 1080 holds 80 x 90 of them.
TEST(BufferSizes, HoldEverythingThatIsWritten)
{
    constexpr uint64_t toPlanes = 0x0F, toRecords = 0x01, toCoefficientPlanes = 0xF1;
    constexpr uint64_t blocks = 120 * 135; // of 16 x 8
    const uint32_t aux = 1 << 1;           // 4 bits for each macroblock take a byte
    const struct {
        Stored stored;
        uint64_t jobFlags;
        uint32_t scaleIndex;
        uint64_t bytes;
    } cases[] = {
        {{}, toPlanes, 0, 2 * 192 * blocks},
        {{.flags = aux}, toPlanes, 0, (2 * 192 + 1) * blocks},
        {{.flags = aux}, toPlanes, 1, 2 * 48 * blocks},
        {{.flags = uint16_t(aux | mode(1))}, toPlanes, 1, (2 * 192 + 1) * 80 * 90},
        {{.version = 2}, toPlanes, 3, 2 * 192 * blocks},
        {{.version = 2}, toRecords, 3, 2 * 12 * blocks},
        {{.version = 2}, toCoefficientPlanes, 3, 2 * 192 * blocks},
    };
    for (const auto& [stored, jobFlags, scaleIndex, bytes] : cases) {
        const auto sizes =
            computeBufferSizes(*convert(stored), 960, 540, jobFlags, scaleIndex, ZelkResourceFormatPlanar16);
        ASSERT_TRUE(sizes);
        // These three checks together mean that the size is rounded up to whole pages, without a
        // page to spare.
        EXPECT_EQ(sizes->decoded % systemPageSize(), 0u);
        EXPECT_GE(sizes->decoded, bytes);
        EXPECT_LT(sizes->decoded, bytes + systemPageSize());
        // A picture of 960 x 540 needs 6 bytes for each pixel here. The job for coefficient planes
        // must reserve it too, although its flags lack the bit 8.
        EXPECT_EQ(sizes->processed >= 960u * 540 * 6, jobFlags != toRecords);
    }
    EXPECT_EQ(computeBufferSizes(*convert({}), 960, 540, 7, 0, ZelkResourceFormatPlanar16)->processed, 0u);

    const auto huge = convert({.change = [](Bytes& bytes) {
        put16(bytes, 12, 65535);
        put16(bytes, 14, 65535);
    }});
    // About 33.5 million blocks of 384 bytes don't fit into 32 bits, so the planes alone are
    // refused. In the next check it is the picture that is too large.
    EXPECT_FALSE(computeBufferSizes(*huge, 0, 0, toPlanes, 0, {}));
    EXPECT_FALSE(computeBufferSizes(*convert({}), 65535, 65535, toPlanes, 0, ZelkResourceFormatBgraFloat));
}

// Factors are fixed-point numbers with 16 fractional bits, so 65536 stands for 1.
TEST(Dequantisation, ScalesTheStepsWithTheQuality)
{
    constexpr uint32_t one = 65536;
    DequantisationBlock block;
    auto header = convert({.flags = mode(1), .change = [](Bytes& bytes) {
                               bytes[9] = 28;
                               // The limit is stored in units of 1/32, so 320 limits the first
                               // factor to 10. Without it the factor would be 50, like the last
                               // one.
                               put16(bytes, 32, 32 * 10);
                               put16(bytes, 34, 65535);
                           }});
    buildDequantTables(block, 0, *header);
    EXPECT_EQ(block.fullPlaneFactors[0], 10 * one); // limited
    EXPECT_EQ(block.fullPlaneFactors[143], 50 * one);
    EXPECT_EQ(block.halfPlaneFactors[0], 25 * one);

    // At half scale we expect the corner of 8 x 8 of the shaped table, turned into columns.
    header->quantTableSelect = 2;
    buildDequantTables(block, 1, *header);
    // The two places mirror each other across the diagonal and hold different values, so a table
    // that wasn't turned would fail.
    EXPECT_EQ(block.fullPlaneFactors[8 * 4 + 1], 69 * one);
    EXPECT_EQ(block.fullPlaneFactors[8 * 1 + 4], 66 * one);

    // Flat blocks lack the last two rows of frequencies.
    buildDequantTables(block, 1, *convert({.flags = mode(2, 1)}));
    // The factors run down the columns: 5 is the sixth row of the first column, and 6 and 63 lie
    // in the two missing rows.
    EXPECT_GT(block.fullPlaneFactors[5], 0u);
    EXPECT_EQ(block.fullPlaneFactors[6], 0u);
    EXPECT_EQ(block.fullPlaneFactors[63], 0u);

    // Every entry of the shaped tables, weighted by its place.
    const auto sum = [](const std::array<uint32_t, 144>& factors) {
        // The weight makes the sum change when two unequal factors swap places, which a plain sum
        // would miss.
        uint64_t total = 0;
        for (size_t i = 0; i < factors.size(); ++i) total += (i + 1) * factors[i];
        return total / one;
    };
    const struct {
        uint16_t flags;
        uint64_t fullPlane, halfPlane;
    } shapedTables[] = {{mode(0), 150319, 37691}, {mode(1), 1143332, 285614}, {mode(2, 1), 202634, 202033}};
    for (const auto& [flags, fullPlane, halfPlane] : shapedTables) {
        // Cleared so that factors of a larger block from the case before can't enter the sum.
        block = {};
        buildDequantTables(block, 0, *convert({.flags = flags, .change = [](Bytes& bytes) {
                                                   bytes[9] = 60;
                                                   // Sets both limits, at 32 and 34, to 65535, so that
                                                   // the first factors aren't cut.
                                                   put32(bytes, 32, ~0u);
                                                   bytes[36] = 0x22;
                                               }}));
        EXPECT_EQ(sum(block.fullPlaneFactors), 2 * fullPlane) << flags;
        EXPECT_EQ(sum(block.halfPlaneFactors), halfPlane) << flags;
    }
}

} // namespace
} // namespace zelk::test
