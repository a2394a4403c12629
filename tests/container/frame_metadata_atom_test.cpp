/*
 * Checks how per-frame metadata is encoded, measured and decoded. A filled record goes through
 * encodeFrameMetadata and back, and its bytes are compared with a block from the test helpers. The
 * other tests give the decoder unusual items, for which defaults must remain, and give
 * frameMetadataSize broken headers, for which it must throw.
 */
#include "clip_maker.h"
#include "container/frame_metadata_atom.h"
#include "corvantine_raw_api.h"

#include <cstring>
#include <gtest/gtest.h>
#include <stdexcept>

namespace zelk {
namespace {

using test::Bytes;
using test::put32;

// Compares raw bytes, so text behind a terminator and the bits of a float count too: -0.0f and
// 0.0f would differ.
bool operator==(const ZelkMetadataPerFrameRecord& a, const ZelkMetadataPerFrameRecord& b)
{
    return std::memcmp(&a, &b, sizeof a) == 0;
}

const ZelkMetadataPerFrameRecord everyValue{.sensorRate = {24000, 1001},
    .shutterValue = "180deg",
    .internalNd = 2,
    .analogGain = 1.25f,
    .asShotKelvin = 5600,
    .asShotTint = -10,
    .aperture = "f/2.8",
    .exposure = -0.5f,
    .focalLength = "50mm",
    .distance = "a text of 23 characters",
    .iso = 1250,
    .whiteBalanceKelvin = 4300,
    .whiteBalanceTint = 150};

TEST(FrameMetadata, IsWrittenAsTheFormatHasItAndReadBack)
{
    // The 0xFF filler shows up in the comparison if the encoder leaves a byte unwritten that
    // should be zero.
    Bytes atom(maxFrameMetadataSize, 0xFF);
    encodeFrameMetadata(std::span(atom).first<maxFrameMetadataSize>(), everyValue);
    EXPECT_EQ(atom, test::frameMetadataBlock(everyValue));
    EXPECT_EQ(frameMetadataSize(atom, atom.size()), maxFrameMetadataSize);
    EXPECT_TRUE(decodeFrameMetadata(atom) == everyValue);
}

TEST(FrameMetadata, KeepsDefaultsForWhatIsMissingOrOfAnotherSize)
{
    Bytes atom(128);
    size_t position = 8;
    const auto addItem = [&](const char(&tag)[5], uint32_t size, uint32_t value) {
        put32(atom, position, size);
        put32(atom, position + 4, code(tag));
        if (size == 10)
            test::put16(atom, position + 8, uint16_t(value));
        else
            put32(atom, position + 8, value);
        position += size;
    };
    addItem("isoe", 10, 400); // only an ISO may have two bytes
    addItem("wkel", 10, 4000);
    addItem("what", 12, 1);
    addItem("asct", 12, 3200);
    // addItem has moved position to 8 + 10 + 10 + 12 + 12 = 52. A decoder that stepped on by 7
    // would find a complete "wkel" item at 59, with the value 0.
    put32(atom, position, 7); // too small for an item, so the list ends here
    put32(atom, position + 7, 12);
    put32(atom, position + 11, code("wkel"));

    ZelkMetadataPerFrameRecord expected = defaultFrameMetadata;
    expected.iso = 400;
    expected.asShotKelvin = 3200;
    EXPECT_TRUE(decodeFrameMetadata(atom) == expected);

    Bytes beyondTheEnd = test::frameMetadataBlock(everyValue);
    // Added to 222 in 32 bits, this size would wrap to 221 and seem to end inside the atom.
    put32(beyondTheEnd, 222, 0xFFFFFFFF); // the white balance, last in the list
    expected = everyValue;
    expected.whiteBalanceKelvin = defaultFrameMetadata.whiteBalanceKelvin;
    expected.whiteBalanceTint = defaultFrameMetadata.whiteBalanceTint;
    EXPECT_TRUE(decodeFrameMetadata(beyondTheEnd) == expected);
}

TEST(FrameMetadata, RefusesDamagedAtoms)
{
    // 100 is no multiple of 64. 320 = 5 * 64 is one, but exceeds a sample of 300 bytes.
    const struct {
        uint32_t size, type;
        uint64_t sampleSize;
        const char* reason;
    } cases[] = {
        {0, code("cvnf"), 5000, "failed to read per-frame metadata, corrupt file?"},
        {256, code("free"), 5000, "failed to read per-frame metadata, corrupt file?"},
        {100, code("cvnf"), 5000, "per-frame metadata size not a multiple of 64bytes, corrupt file?"},
        {320, code("cvnf"), 300, "per-frame metadata size too large! corrupt file?"},
    };
    for (const auto& item : cases) {
        Bytes head = test::frameMetadataBlock(everyValue);
        put32(head, 0, item.size);
        put32(head, 4, item.type);
        try {
            frameMetadataSize(head, item.sampleSize);
            ADD_FAILURE() << item.reason;
        } catch (const std::invalid_argument& error) {
            EXPECT_STREQ(error.what(), item.reason);
        }
    }
    // 7 bytes cannot hold the size and type, which take 8.
    EXPECT_THROW(frameMetadataSize(Bytes(7), 7), std::invalid_argument);
}

} // namespace
} // namespace zelk
