// Checks where the noise of a macroblock comes from and where it goes.

#include "decode/tiles/coefficient_layout.h"
#include "decode/tiles/dither.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <utility>
#include <vector>

namespace zelk::test {
namespace {

// Compares the dither noise with a separate model of its generator and with fixed tables of where
// each random byte goes. Amplitudes come from a header through fillDitherAmplitudes,
// secondMacroblock runs the dither on them from a fixed state, and FoldedBytes replays the same
// random sequence. The other tests compare two block sizes from one state and check when dithering
// is active.
DequantisationBlock amplitudes(uint16_t fullLevel, uint16_t halfLevel)
{
    ZelkFrameHeader header{};
    header.ditherLevelFullPlane = fullLevel;
    header.ditherLevelHalfPlane = halfLevel;
    DequantisationBlock block{};
    fillDitherAmplitudes(block, header, true);
    return block;
}

// The arrays start at zero, so positions that get no noise compare equal.
struct Noise {
    int16_t full[maxPairSize]{}, half[maxPairSize]{};
};

// Fills the same arrays twice and returns the second result, which is right only if the
// generator's state runs on from one macroblock to the next.
template <uint32_t variant, uint32_t scaleIndex>
Noise secondMacroblock(const DequantisationBlock& block)
{
    uint64_t state[2] = {0x0123456789ABCDEF, 0x1122334455667788};
    TileDither<variant, scaleIndex> dither(block.ditherAmplitudes, state);
    Noise noise;
    dither.fill(noise.full, noise.half);
    dither.fill(noise.full, noise.half);
    return noise;
}

// Gives the generator's outputs one after another, folded to -26..26.
class FoldedBytes {
public:
    // Returns eight values for each output, lowest byte first.
    std::vector<int> next(size_t outputs)
    {
        std::vector<int> values;
        for (size_t i = 0; i < outputs * 8; ++i) {
            if (i % 8 == 0) step();
            const int byte = int(output >> (i % 8 * 8) & 255);
            int value = byte % 64;
            // The low six bits give the size and the top bit the sign. The three steps fold 0..63
            // into 0..26: 63 becomes 6, 50 becomes 5 and 30 becomes 3. The byte 191 has the low
            // bits 63 and the top bit set, so it gives -6.
            if (value > 57) value -= 57;
            if (value > 45) value -= 45;
            if (value >= 27) value -= 27;
            values.push_back(byte < 128 ? value : -value);
        }
        return values;
    }

private:
    void step()
    {
        const auto rotate = [](uint64_t value, int count) { return value << count | value >> (64 - count); };
        // The output is the sum of the old state, so it must be taken before the state moves on,
        // as in xoroshiro128+.
        output = s0 + s1;
        const uint64_t t = s0 ^ s1;
        s0 = rotate(s0, 55) ^ t ^ t << 14;
        s1 = rotate(t, 36);
    }

    // The same start as in secondMacroblock; the two must change together.
    uint64_t s0 = 0x0123456789ABCDEF, s1 = 0x1122334455667788, output = 0;
};

TEST(Dither, FillsTheBlocksOfThreePlanes)
{
    const DequantisationBlock block = amplitudes(1190, 595); // a = 400, b = 400
    constexpr int a = 400, A = 800, b = 400;
    // Indexed by the random byte's number, not by its position in the block.
    const int weights[32] = {
        A, A, A, A, a, a, a, a, A, A, A, A, a, a, a, a, A, A, A, a, a, a, a, A, a, a, a, a, a, A, a, A};
    // Each entry holds a first position, counted in rows of eight, and the bytes for the positions
    // from there on. All 32 bytes are used once; position 0 gets none.
    const std::vector<std::pair<int, std::vector<int>>> fullBytes = {{1, {31, 23, 29, 22, 30}}, {8, {0, 1, 2, 3, 4, 5}},
        {16, {8, 9, 10, 11, 12, 13}}, {24, {16, 17, 18, 19, 20, 21}}, {32, {24, 25, 26, 27, 28}}, {40, {6, 14, 7, 15}}};
    const std::vector<std::pair<int, int>> halfBytes = {{1, 1}, {4, 4}, {5, 5}, {8, 2}, {9, 3}, {12, 6}};

    FoldedBytes bytes;
    // One output is dropped at the start and ten belong to the first macroblock: four for each
    // side of the full pair and one for each half plane.
    bytes.next(1 + 10);
    Noise expected;
    const BlockShapes shapes = blockShapes(0, 0);
    for (size_t side : {0, 1}) {
        const std::vector<int> values = bytes.next(4);
        for (const auto& [first, sources] : fullBytes)
            for (size_t i = 0; i < sources.size(); ++i) {
                // Byte 0 goes to position 8 with weight 800. A value of 26 gives 26 * 32 * 800 =
                // 665600, which rounds to 20 after the shift by 15.
                const size_t source = size_t(sources[i]), position = size_t(first) + i;
                expected.full[pairPosition(shapes.full, side, position / 8, position % 8)] =
                    int16_t((values[source] * 32 * weights[source] + 16384) >> 15);
            }
    }
    for (size_t plane : {0, 1}) {
        const std::vector<int> values = bytes.next(1);
        // The factor is 16 here instead of 32, so 26 with weight 400 becomes 5. Bytes 0 and 7 of
        // each output stay unused.
        for (const auto& [position, source] : halfBytes)
            expected.half[pairPosition(shapes.half, plane, size_t(position) / 4, size_t(position) % 4)] =
                int16_t((values[size_t(source)] * 16 * b + 16384) >> 15);
    }

    const Noise noise = secondMacroblock<0, 0>(block);
    EXPECT_TRUE(std::ranges::equal(noise.full, expected.full));
    EXPECT_TRUE(std::ranges::equal(noise.half, expected.half));
}

// Blocks of 12 x 12 begin like those of 8 x 8, which the sample clips cover. They also have a ninth row and column.
TEST(Dither, FillsLargerBlocksLikeSmallerOnes)
{
    const DequantisationBlock block = amplitudes(30000, 30000);
    const Noise large = secondMacroblock<2, 0>(block), small = secondMacroblock<2, 1>(block);
    const BlockShapes largeShapes = blockShapes(2, 0), smallShapes = blockShapes(2, 1);
    for (size_t side : {0, 1}) {
        // Counts noise in the 80 positions outside the 8 x 8 corner. A byte that folds to 0 leaves
        // no trace, hence a range below.
        size_t beyond = 0;
        for (size_t u = 0; u < 12; ++u) {
            for (size_t v = 0; v < 12; ++v) {
                const int16_t value = large.full[pairPosition(largeShapes.full, side, u, v)];
                if (u < 8 && v < 8)
                    EXPECT_EQ(value, small.full[pairPosition(smallShapes.full, side, u, v)]) << u << ' ' << v;
                else
                    beyond += value != 0;
            }
        }
        EXPECT_GE(beyond, 4u);
        EXPECT_LE(beyond, 6u);
    }
}

TEST(Dither, IsOffWithoutAmplitudes)
{
    uint64_t state[2] = {1, 2};
    // The inner parentheses keep the comma between the template arguments from splitting the
    // macro's argument.
    EXPECT_FALSE((TileDither<1, 0>(amplitudes(0, 0).ditherAmplitudes, state).active()));
    // A level for one of the planes is enough to switch dithering on.
    EXPECT_TRUE((TileDither<1, 0>(amplitudes(119, 0).ditherAmplitudes, state).active()));
}

} // namespace
} // namespace zelk::test
