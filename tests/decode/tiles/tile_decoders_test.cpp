// Compares tiles with the planes of the sample clips and with plain decoders.

#include "bitstream_format.h"
#include "decode/tiles/coefficient_layout.h"
#include "decode/tiles/inverse_transforms.h"
#include "decode/tiles/tile_decoders.h"
#include "decoder_frames.h"
#include "frame_planes.h"
#include "fuzz.h"

#include <algorithm>
#include <bitset>
#include <cstring>
#include <filesystem>
#include <gtest/gtest.h>
#include <stdexcept>

namespace zelk::test {
namespace {

// The result points into the frame's own bytes, so it holds only until the frame is resized or
// destroyed. The frame must be at least as long as a header.
const ZelkFrameHeader& headerOf(const Bytes& frame)
{
    return *reinterpret_cast<const ZelkFrameHeader*>(frame.data());
}

// Counts the samples that differ by more than this distance.
template <class Sample>
size_t countApart(const std::vector<Sample>& one, const std::vector<Sample>& other, int distance)
{
    size_t count = 0;
    // The loop runs over the first vector alone, so the second must be at least as long. Samples
    // narrower than int are widened before the subtraction, so a negative difference doesn't wrap
    // round.
    for (size_t i = 0; i < one.size(); ++i) count += std::abs(one[i] - other[i]) > distance;
    return count;
}

// One row stands for one file of expected planes, whose name is the clip, a hyphen, the text in
// planes and the extension. The sizes in that text only serve the name; the decoder takes its
// sizes from the frame.
struct SamplePlanes {
    const char* clip;
    uint32_t scaleIndex; // from the stored size
    const char* planes;
    bool exact; // transforms at other scales may round a half either way
};
// The index doesn't always halve the picture: variant2 goes from 384x216 to 256x144 at index 1 and
// to 128x72 at index 2. The rows of variant3 begin at index 1, which is already its full picture.
const SamplePlanes samplePlanes[] = {
    {"variant0", 0, "full-384x216-192x108", true},
    {"variant0", 1, "half-192x108-192x108", false},
    {"variant0", 2, "quarter-96x54-96x54", false},
    {"variant0", 3, "eighth-48x27-48x27", false},
    {"variant1", 0, "full-384x216-192x108", true},
    {"variant1", 1, "half-192x108-96x54", false},
    {"variant1", 2, "quarter-96x54-48x27", false},
    {"variant1", 3, "eighth-48x27-24x27", false},
    {"variant2", 0, "full-384x216-192x108", true},
    {"variant2", 1, "half-256x144-128x72", true},
    {"variant2", 2, "quarter-128x72-64x36", false},
    {"variant2", 3, "eighth-64x36-32x18", false},
    {"variant3", 1, "full-384x216-192x108", true},
    {"variant3", 2, "half-192x108-96x54", false},
    {"variant3", 3, "quarter-96x54-48x27", false},
};

TEST(TileDecoders, GiveThePlanesOfTheSampleClips)
{
    for (const SamplePlanes& sample : samplePlanes) {
        SCOPED_TRACE(std::string(sample.clip) + "-" + sample.planes);
        Bytes frame = readSampleFrame(sample.clip);
        ASSERT_TRUE(convertFrame(frame));
        FramePlanes planes = decodeFrame(frame, sample.scaleIndex);
        EXPECT_TRUE(planes.intact);
        // This has to come before the comparison, because the files hold such planes with this
        // step applied. Frames without an auxiliary plane at this scale skip it.
        if (hasAuxPlane(headerOf(frame), sample.scaleIndex)) smoothTileBoundaries(planes, frame, sample.scaleIndex);

        Bytes expected = readFile(
            std::filesystem::path(ZELK_TEST_DATA) / (std::string(sample.clip) + "-" + sample.planes + ".planes"));
        // Takes the next plane off the front of the file. The argument is a copy of the decoded
        // plane, which supplies type and length and is then overwritten. Each call removes the
        // bytes it used, so the calls below must follow the order of the planes in the file.
        const auto take = [&](auto plane) {
            const size_t size = plane.size() * sizeof(plane[0]);
            if (size > expected.size()) throw std::runtime_error("the file of planes is too short");
            // An empty plane may have a null data pointer, which memcpy must not get even for zero
            // bytes.
            if (size != 0) std::memcpy(plane.data(), expected.data(), size);
            expected.erase(expected.begin(), expected.begin() + ptrdiff_t(size));
            return plane;
        };
        const auto compare = [&](const auto& plane) {
            const auto right = take(plane);
            // In rows that aren't exact, a sample may be off by one, but the next check lets only
            // one in fifty differ at all. Of the 20736 samples in a 192x108 plane, that is at most
            // 414.
            EXPECT_EQ(countApart(plane, right, sample.exact ? 0 : 1), 0u);
            EXPECT_LE(countApart(plane, right, 0), plane.size() / 50);
        };
        compare(planes.plane0);
        compare(planes.plane1);
        compare(planes.plane2);
        // The auxiliary plane must match exactly, even in rows where the other planes may round
        // differently.
        EXPECT_EQ(planes.auxPlane, take(planes.auxPlane));
        // Bytes left over would mean that the decoded planes are smaller than the expected ones.
        EXPECT_TRUE(expected.empty());
    }
}

TEST(TileDecoders, AgreeWithPlainDecoders)
{
    for (uint32_t variant = 0; variant < 4; ++variant) {
        // Variant 2 is tested with the codes 0 to 2, the others with 0 to 3.
        for (uint8_t auxDepthCode = 0; auxDepthCode < (variant == 2 ? 3 : 4); ++auxDepthCode) {
            const FrameSettings settings = unevenTiles(variant, auxDepthCode);
            Bytes frame = encodeFrame(settings, movingScene(0, 0.3f));
            ASSERT_TRUE(convertFrame(frame));
            for (uint32_t scale = settings.scaleOffset; scale < 4; ++scale) {
                SCOPED_TRACE(testing::Message()
                             << "variant " << variant << ", code " << int(auxDepthCode) << ", scale " << scale);
                const FramePlanes planes = decodeFrame(frame, scale, false);
                // The same frame goes through the same call, with only the tile decoder replaced,
                // so a difference must come from the decoders. Three planes may differ by one in
                // rounding, the auxiliary plane not at all.
                const FramePlanes expected = decodeFrame(frame, scale, false, plainTileDecoder(scale));
                EXPECT_TRUE(planes.intact);
                EXPECT_EQ(countApart(planes.plane0, expected.plane0, 1), 0u);
                EXPECT_EQ(countApart(planes.plane1, expected.plane1, 1), 0u);
                EXPECT_EQ(countApart(planes.plane2, expected.plane2, 1), 0u);
                EXPECT_EQ(planes.auxPlane, expected.auxPlane);
            }
        }
    }
}

// Back-ends get coefficients instead of samples. We transform them here, and they must give the same planes.
template <uint32_t variant, uint32_t scaleIndex>
void transformMacroblock(
    const TileDecodeJob& tile, size_t row, size_t column, const std::array<const int16_t*, 4>& blocks)
{
    constexpr BlockShapes shapes = blockShapes(variant, scaleIndex);
    // Each buffer holds a pair of blocks, as the transforms take two at once. They start as zeros,
    // so places that a smaller shape doesn't fill add nothing.
    float full[maxPairSize]{}, half[maxPairSize]{};
    // Coefficients arrive column by column: in a shape with eight rows, number 9 belongs to column
    // 1, row 1. pairPosition then says where the pair keeps it.
    const auto fill = [](float* pair, BlockSize shape, size_t block, const int16_t* coefficients) {
        for (size_t i = 0; i < shape.columns * shape.rows; ++i)
            pair[pairPosition(shape, block, i / shape.rows, i % shape.rows)] = coefficients[i];
    };
    // The order of the four pointers is fixed: first the two blocks of plane 0, then the one of
    // plane 1 and the one of plane 2.
    for (size_t i : {0, 1}) {
        fill(full, shapes.full, i, blocks[i]);
        fill(half, shapes.half, i, blocks[2 + i]);
    }
    const auto& [plane0, plane1, plane2, auxPlane] = tile.planes;
    fullPlaneTransforms[variant][scaleIndex](full, plane0.at<uint16_t>(column, row), plane0.stride());
    // One call writes both planes, but it gets only the stride of plane 1, so plane 2 must have
    // the same one.
    halfPlaneTransforms[variant][scaleIndex](
        half, plane1.at<int16_t>(column, row), plane2.at<int16_t>(column, row), plane1.stride());
}

// Has the signature of a tile decoder, so decodeFrame can call it in place of the usual one. It
// decodes the tile to records in a buffer of its own, then transforms each record into the planes
// that the caller asked for.
template <uint32_t variant, uint32_t scaleIndex>
bool decodeThroughRecords(const TileDecodeJob& tile, const DequantisationBlock& factors, const uint8_t* frame)
{
    constexpr uint32_t size = InterleavedBlockSamples[variant][scaleIndex];
    constexpr BlockShapes shapes = blockShapes(variant, scaleIndex);
    constexpr size_t fullSize = shapes.full.rows * shapes.full.columns,
                     halfSize = shapes.half.rows * shapes.half.columns;
    // One record for each macroblock, row after row without gaps. The cast makes the product 64
    // bits wide before it can overflow.
    std::vector<int16_t> records(size_t(tile.heightBlocks) * tile.widthBlocks * size);
    TileDecodeJob recordTile = tile;
    // Records go to the first plane as blocks one row high, and the next two planes stay empty.
    // The auxiliary plane needs no transform, so the decoder writes it straight to the caller's
    // memory.
    recordTile.planes = {makeSamplePlane(records.data(), {1, size}, tile.widthBlocks), {}, {}, tile.planes[3]};
    if (!InterleavedTileDecoders[variant][scaleIndex](recordTile, factors, frame)) return false;
    for (size_t row = 0; row < tile.heightBlocks; ++row) {
        for (size_t column = 0; column < tile.widthBlocks; ++column) {
            const int16_t* record = &records[(row * tile.widthBlocks + column) * size];
            // Declared outside the branch below, because record may point into it until the
            // transform is done.
            std::vector<int16_t> whole(2 * (fullSize + halfSize));
            // The smallest records of layout variant 0 hold two means and twice five frequencies.
            if (size != whole.size()) {
                // Spreads a short record over blocks of full size, where all else stays zero. The
                // five values of a half block go to places 0, 4, 12, 20 and 28. They come from
                // record[2] to record[6] for the first block and from record[7] to record[11] for
                // the second.
                for (size_t i : {0, 1}) {
                    whole[i * fullSize] = record[i];
                    for (size_t j = 0; j < 5; ++j)
                        whole[2 * fullSize + i * halfSize + (j ? 2 * j - 1 : 0) * 4] = record[2 + 5 * i + j];
                }
                record = whole.data();
            }
            transformMacroblock<variant, scaleIndex>(tile, row, column,
                {record, record + fullSize, record + 2 * fullSize, record + 2 * fullSize + halfSize});
        }
    }
    return true;
}

// The counterpart of decodeThroughRecords for decoders that put the coefficients of each plane in
// a buffer of its own. It serves layout variant 0 only.
template <uint32_t scaleIndex>
bool decodeThroughPlanes(const TileDecodeJob& tile, const DequantisationBlock& factors, const uint8_t* frame)
{
    const uint32_t width = tile.widthBlocks;
    // A macroblock has two blocks of 64 coefficients here and one block of 32 in each of the other
    // two planes.
    std::vector<int16_t> plane0(size_t(tile.heightBlocks) * width * 128);
    std::vector<int16_t> plane1(size_t(tile.heightBlocks) * width * 32), plane2 = plane1;
    TileDecodeJob planeTile = tile;
    planeTile.planes = {makeSamplePlane(plane0.data(), {1, 128}, width), makeSamplePlane(plane1.data(), {1, 32}, width),
        makeSamplePlane(plane2.data(), {1, 32}, width), tile.planes[3]};
    if (!PlanarTileDecoders[0][scaleIndex](planeTile, factors, frame)) return false;
    for (size_t row = 0; row < tile.heightBlocks; ++row) {
        for (size_t column = 0; column < tile.widthBlocks; ++column) {
            const size_t block = row * width + column;
            const int16_t *full = &plane0[block * 128], *blue = &plane1[block * 32], *red = &plane2[block * 32];
            transformMacroblock<0, scaleIndex>(tile, row, column, {full, full + 64, blue, red});
        }
    }
    return true;
}

TEST(TileDecoders, CoefficientsGiveTheSamePlanes)
{
    const struct {
        uint32_t variant, scaleIndex;
        TileDecoder decoder;
    } cases[] = {{0, 0, decodeThroughRecords<0, 0>}, {0, 1, decodeThroughRecords<0, 1>},
        {0, 2, decodeThroughRecords<0, 2>}, {0, 3, decodeThroughRecords<0, 3>}, {1, 0, decodeThroughRecords<1, 0>},
        {1, 1, decodeThroughRecords<1, 1>}, {1, 2, decodeThroughRecords<1, 2>}, {1, 3, decodeThroughRecords<1, 3>},
        {2, 0, decodeThroughRecords<2, 0>}, {2, 1, decodeThroughRecords<2, 1>}, {2, 2, decodeThroughRecords<2, 2>},
        {2, 3, decodeThroughRecords<2, 3>}, {3, 1, decodeThroughRecords<3, 1>}, {3, 2, decodeThroughRecords<3, 2>},
        {3, 3, decodeThroughRecords<3, 3>}, {0, 0, decodeThroughPlanes<0>}, {0, 1, decodeThroughPlanes<1>},
        {0, 2, decodeThroughPlanes<2>}, {0, 3, decodeThroughPlanes<3>}};
    for (const auto& [variant, scaleIndex, decoder] : cases) {
        SCOPED_TRACE(testing::Message() << "variant " << variant << ", scale " << scaleIndex);
        FrameSettings settings = unevenTiles(variant, 2);
        settings.ditherLevel = 200;
        settings.edgeWeights = {0, 16, 0, 16, 0, 16, 0, 16}; // no smoothing
        Bytes frame = encodeFrame(settings, movingScene(0, 0.05f));
        ASSERT_TRUE(convertFrame(frame));
        // Unlike the comparison with the plain decoders, this one allows no rounding: the whole
        // results must be equal.
        EXPECT_EQ(decodeFrame(frame, scaleIndex, true, decoder), decodeFrame(frame, scaleIndex));
    }
}

// A damaged tile must stop cleanly, whatever it holds, and give the same planes as the plain decoder. The frame ends
// where its memory ends, so that the address sanitizer sees any read behind it.
TEST(TileDecoders, SurviveDamage)
{
    // Encoding happens once per variant, and each round damages a copy. With 480 rounds, each
    // variant gets 120.
    std::vector<Bytes> frames;
    for (uint32_t variant = 0; variant < 4; ++variant) {
        FrameSettings settings = unevenTiles(variant, 1);
        settings.width = 240;
        settings.columnWidths = {96, 144};
        settings.height = 120;
        // The height is no multiple of this, so the rows are 48, 48 and 24 lines high.
        settings.rowHeight = 48;
        frames.push_back(encodeFrame(settings, movingScene(0, 0.1f)));
    }
    size_t intact = 0, damaged = 0;
    fuzz(480, [&](std::mt19937& random, uint32_t round) {
        // Gives a number from 0 to end - 1. The end must not be 0, or the subtraction would wrap
        // to the largest size.
        const auto below = [&](size_t end) { return std::uniform_int_distribution<size_t>(0, end - 1)(random); };
        Bytes frame = frames[round % 4];
        switch (below(4)) {
        case 0: // a few bytes
            // Changes 1 to 20 bytes. The start is drawn once per round: half of these rounds spare
            // the header, so that more frames get as far as the tiles.
            for (size_t i = below(20) + 1, start = below(2) ? frameHeaderSize : 0; i > 0; --i)
                frame[start + below(frame.size() - start)] = uint8_t(random());
            break;
        case 1: { // a range
            const size_t start = frameHeaderSize + below(frame.size() - frameHeaderSize);
            const size_t end = std::min(frame.size(), start + below(5000));
            // The values are 0, 85, 170, 255 and 340. The last fits no byte and stands for random
            // ones.
            const int value = int(below(5)) * 85; // zeros, ones, both patterns between or anything
            for (size_t i = start; i < end; ++i) frame[i] = uint8_t(value == 340 ? random() : value);
            break;
        }
        case 2: { // symbols, with long ones as often as short ones
            std::string bits;
            while (bits.size() < 8000) {
                const int size = int(below(13));
                // The code is followed by as many random bits as its size says. Size 0 has none
                // and is paired with 15 only.
                bits += coefficientCode(size ? int(below(16)) : 15, size);
                for (int i = 0; i < size; ++i) bits += char('0' + below(2));
            }
            // The start leaves room for the 1000 bytes written next, so the frame must be longer
            // than its header by more than that.
            const size_t start = frameHeaderSize + below(frame.size() - frameHeaderSize - 1000);
            // The first character becomes the highest bit, so "10000000" gives 128. Bits beyond
            // 8000 are dropped, which may cut the last symbol short.
            for (size_t i = 0; i < 1000; ++i) frame[start + i] = uint8_t(std::bitset<8>(bits, 8 * i, 8).to_ulong());
            break;
        }
        default: // partitions begin anywhere, and the frame ends early
            // Overwrites one to eight of the 30 entries that begin at byte 132. Values are rounded
            // down to multiples of 8, and three in four start out inside the frame.
            for (size_t i = below(8) + 1; i > 0; --i)
                put32(frame, 132 + 4 * below(30), uint32_t(below(4) ? below(frame.size()) : random()) & ~7u);
            frame.resize(frameHeaderSize + below(frame.size() - frameHeaderSize));
            // The length in the header has to follow the cut.
            put32(frame, 4, uint32_t(frame.size()));
            // Without this, the vector could keep its old capacity, and a read just behind the end
            // would still hit memory it owns.
            frame.shrink_to_fit();
        }
        // A refused frame ends only this round and counts neither as intact nor as damaged.
        if (!convertFrame(frame)) return;
        for (uint32_t scale = headerOf(frame).scaleOffset(); scale < 4; ++scale) {
            const FramePlanes planes = decodeFrame(frame, scale);
            // A second run shows results that depend on leftover memory or on the order of
            // threads.
            EXPECT_EQ(planes, decodeFrame(frame, scale));
            Bytes soundWeights = frame; // damaged weights would multiply a difference in rounding
            reinterpret_cast<ZelkFrameHeader*>(soundWeights.data())->edgeFilterWeights = FrameSettings{}.edgeWeights;
            const FramePlanes even = decodeFrame(soundWeights, scale, false);
            const FramePlanes expected = decodeFrame(soundWeights, scale, false, plainTileDecoder(scale));
            // Both decoders must also agree on whether the frame is damaged, not just on the
            // samples.
            EXPECT_EQ(even.intact, expected.intact);
            EXPECT_EQ(countApart(even.plane0, expected.plane0, 1), 0u);
            EXPECT_EQ(countApart(even.plane2, expected.plane2, 1), 0u);
            ++(even.intact ? intact : damaged);
        }
    });
    // These limits keep the test from passing idly, for instance if nearly all frames were refused
    // or none of the damage were noticed.
    EXPECT_GT(intact, 20u);
    EXPECT_GT(damaged, 100u);
}

} // namespace
} // namespace zelk::test
