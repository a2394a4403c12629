// Tiles against the planes of the sample clips and against plain decoders.

#include "decode/tile_boundary_filter.h"
#include "frame_encoder.h"
#include "frame_planes.h"

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <gtest/gtest.h>

namespace zelk::test {
namespace {

// Decodes frames and compares planes sample by sample, once with stored planes and once with a
// second decoder. Clip frames are cut out of their files by firstFrame, decoded, filtered across
// tile boundaries where an aux plane exists, and matched with the file of planes in its stored
// order. Synthetic frames are encoded with uneven tiles and decoded twice, by the usual and by the
// plain decoder. In both tests convertFrame must succeed before decoding. The header returned here
// lies inside the frame's bytes, so it is valid only while they stay in place.
const ZelkFrameHeader& headerOf(const Bytes& frame)
{
    return *reinterpret_cast<const ZelkFrameHeader*>(frame.data());
}

// Tries each occurrence of the tag until one has a plausible size and converts. Conversion works
// on a copy, which is returned; a failed attempt moves the search on by one byte. The result is
// empty if the file runs out.
Bytes firstFrame(const std::string& clip)
{
    const Bytes file = readFile(std::filesystem::path(ZELK_TEST_DATA) / clip);
    for (auto at = file.begin();; ++at) { // "zelk" stands elsewhere too
        at = std::search(at, file.end(), "zelk", "zelk" + 4);
        // This also ends the loop: a search without a match returns the end, which leaves 0 bytes.
        // Past this check, the size bytes can be read.
        if (file.end() - at < ptrdiff_t(frameHeaderSize)) return {};
        // The size is big-endian, so the bytes 0, 0, 2, 0 give 512. A stray match can give a size
        // that is negative, too small or beyond the file, and the next line passes over it.
        const ptrdiff_t size = at[4] << 24 | at[5] << 16 | at[6] << 8 | at[7];
        if (size < ptrdiff_t(frameHeaderSize) || size > file.end() - at) continue;
        Bytes frame(at, at + size);
        if (convertFrame(frame)) return frame;
    }
}

// How many samples are further apart; 0 counts all that differ.
template <class Sample>
size_t countApart(const std::vector<Sample>& one, const std::vector<Sample>& other, int distance)
{
    // Both vectors need the same length, since only the first one's size is used. Samples narrower
    // than int are subtracted as int, so 0 - 4095 does not wrap.
    size_t count = 0;
    for (size_t i = 0; i < one.size(); ++i) count += std::abs(one[i] - other[i]) > distance;
    return count;
}

struct SamplePlanes {
    const char* clip;
    // For variant3 the planes named full have index 1, because the name does not count from the
    // stored size.
    uint32_t scaleIndex; // from the stored size
    const char* planes;
    bool exact; // transforms at other scales may round a half either way
};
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
        const Bytes frame = firstFrame(std::string(sample.clip) + ".zelk");
        ASSERT_FALSE(frame.empty());
        const ZelkFrameHeader& header = headerOf(frame);
        FramePlanes planes = decodeFrame(frame, sample.scaleIndex);
        EXPECT_TRUE(planes.intact);
        // The stored planes include the smoothing between tiles, so it must run before the
        // comparison. It changes plane0 in place and reads the decoded codes as its aux plane.
        if (hasAuxPlane(header, sample.scaleIndex)) {
            const auto geometry = computeTileGeometry(header, sample.scaleIndex, {24, 12, 24, 12});
            ASSERT_TRUE(geometry);
            filterTileBoundaries({planes.plane0.data(), planes.width, geometry->block.plane0, planes.codes.data(),
                                     auxBytes(header), geometry->blocksAcross, header.edgeFilterWeights.data()},
                *geometry);
        }

        Bytes expected = readFile(
            std::filesystem::path(ZELK_TEST_DATA) / (std::string(sample.clip) + "-" + sample.planes + ".planes"));
        // Takes its argument by value to get a buffer of the right type and size, fills it from
        // the front of the file and removes those bytes. The calls must therefore follow the
        // file's order: the three planes, then the codes.
        const auto take = [&](auto plane) {
            const size_t size = plane.size() * sizeof(plane[0]);
            if (size > expected.size()) throw std::runtime_error("the file of planes is too short");
            // The codes may be empty, and memcpy must not get a null pointer even for 0 bytes.
            if (size != 0) std::memcpy(plane.data(), expected.data(), size);
            expected.erase(expected.begin(), expected.begin() + ptrdiff_t(size));
            return plane;
        };
        const auto compare = [&](const auto& plane) {
            const auto right = take(plane);
            EXPECT_EQ(countApart(plane, right, sample.exact ? 0 : 1), 0u);
            // Being one apart is allowed for inexact planes, but only for one sample in fifty: 400
            // of 20000. This catches a small shift of the whole plane.
            EXPECT_LE(countApart(plane, right, 0), plane.size() / 50);
        };
        compare(planes.plane0);
        compare(planes.plane1);
        compare(planes.plane2);
        EXPECT_EQ(planes.codes, take(planes.codes));
        // Bytes left over would mean that the decoded planes are smaller than the stored ones.
        EXPECT_TRUE(expected.empty());
    }
}

FrameSettings unevenTiles(uint32_t variant, uint8_t controlCode)
{
    // The widths add up to 480 and divide by both 16 and 24. Rows of 96 leave 52 for the last one,
    // which divides by neither 8 nor 12, so the frame ends inside a block row.
    return {.width = 480,
        .height = 244,
        .layoutVariant = variant,
        .tileRows = 3,
        .columnWidths = {144, 48, 288},
        .rowHeight = 96,
        .quality = 8,
        .quantTableSelect = uint8_t(controlCode % 2 ? 34 : 0),
        .controlCode = controlCode,
        .controls = [](uint32_t column, uint32_t row) { return column * 7 + row * 1301; }};
}

TEST(TileDecoders, AgreeWithPlainDecoders)
{
    for (uint32_t variant = 0; variant < 4; ++variant) {
        // Variant 2 is tested with the codes 0 to 2, the others with 0 to 3, which makes 15
        // frames.
        for (uint8_t controlCode = 0; controlCode < (variant == 2 ? 3 : 4); ++controlCode) {
            const FrameSettings settings = unevenTiles(variant, controlCode);
            Bytes frame = encodeFrame(settings, movingScene(0, 0.3f));
            ASSERT_TRUE(convertFrame(frame));
            for (uint32_t scale = settings.scaleOffset; scale < 4; ++scale) {
                SCOPED_TRACE(testing::Message()
                             << "variant " << variant << ", code " << int(controlCode) << ", scale " << scale);
                const FramePlanes planes = decodeFrame(frame, scale, false);
                // Apart from the decoder, the arguments equal those of the line before, so a
                // difference can only come from decoding the tiles.
                const FramePlanes expected = decodeFrame(frame, scale, false, plainTileDecoder(scale));
                EXPECT_TRUE(planes.intact);
                EXPECT_EQ(countApart(planes.plane0, expected.plane0, 1), 0u);
                EXPECT_EQ(countApart(planes.plane1, expected.plane1, 1), 0u);
                EXPECT_EQ(countApart(planes.plane2, expected.plane2, 1), 0u);
                EXPECT_EQ(planes.codes, expected.codes);
            }
        }
    }
}

} // namespace
} // namespace zelk::test
