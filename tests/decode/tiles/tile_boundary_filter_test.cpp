// Checks which edges between blocks are smoothed, where each field of the aux plane applies, and by how much.

#include "decode/tiles/tile_boundary_filter.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <random>
#include <set>
#include <utility>
#include <vector>

namespace zelk {
namespace {

// Runs the edge filters on small planes and compares every changed sample with edges worked out
// separately. The first two tests call smoothTopEdges and smoothVerticalEdges directly, to check
// which aux field rules which segment and how the sums are formed. The last one runs
// filterTileBoundaries over whole grids of tiles and repeats its work with a simple model. Each
// pair here holds the weight of the two neighbours and that of the sample itself, in sixteenths,
// and a two-bit aux field picks the pair.
constexpr std::array<uint8_t, 8> weightPairs{0, 16, 4, 8, 2, 12, 16, 16}; // the first leaves samples as they are

using Place = std::pair<uint32_t, uint32_t>; // row, column

TEST(BlockEdges, FieldsOfTheAuxPlaneChooseTheirSegment)
{
    // One two-bit field of the aux bytes and the edge it rules. Zero rows mark a horizontal edge,
    // zero columns a vertical one.
    struct Segment {
        uint32_t byte, shift;
        uint32_t row, column, rows, columns; // in eighths of a macroblock's width and halves of its height
    };
    // A horizontal edge changes one row on each side, a vertical edge one column.
    const std::vector<Segment> segments[] = {{},
        {{0, 6, 0, 0, 0, 4}, {0, 2, 0, 4, 0, 4}, {0, 4, 0, 4, 2, 0}, {0, 0, 0, 8, 2, 0}},
        {{0, 6, 0, 0, 0, 2}, {0, 4, 0, 2, 0, 2}, {1, 6, 0, 4, 0, 2}, {1, 4, 0, 6, 0, 2}, {0, 2, 0, 4, 1, 0},
            {0, 0, 1, 4, 1, 0}, {1, 2, 0, 8, 1, 0}, {1, 0, 1, 8, 1, 0}}};

    for (const BlockSize block : {BlockSize{8, 16}, BlockSize{12, 24}}) {
        for (uint32_t auxBytes : {1, 2}) {
            // The table is indexed by the number of aux bytes, which is why its first list is
            // empty.
            for (const Segment& segment : segments[auxBytes]) {
                const uint32_t stride = 2 * block.columns, top = block.rows;
                std::vector<uint16_t> samples(stride * 2 * block.rows);
                // A checkerboard of 0 and 4000. Each sample differs from its neighbours in both
                // directions, so smoothing with the weights 4, 8, 4 turns it into 2000 and no
                // change goes unnoticed.
                for (uint32_t i = 0; i < samples.size(); ++i) samples[i] = (i + i / stride) % 2 * 4000;
                const std::vector<uint16_t> before = samples;
                std::vector<uint8_t> auxPlane(4 * auxBytes);
                // The field gets the value 1, which picks the weights 4 and 8. The other fields
                // stay 0 and leave their segments as they are.
                auxPlane[2 * auxBytes + segment.byte] = uint8_t(1 << segment.shift); // the lower left macroblock
                const BlockEdgeFilterParams plane{makeSamplePlane(samples.data(), block, 2),
                    {auxPlane.data(), 1, auxBytes, 2 * auxBytes}, weightPairs.data()};
                smoothTopEdges(plane, 1, 0, 2);
                // Stops before the last macroblock, because a right edge needs samples beyond it.
                smoothVerticalEdges(plane, 1, 0, 1);

                // Comparing whole sets also shows that nothing outside the segment has changed.
                std::set<Place> changed, expected;
                for (uint32_t i = 0; i < samples.size(); ++i)
                    if (samples[i] != before[i]) changed.insert({i / stride, i % stride});
                // For blocks of 8 x 16, the segment {0, 4, 0, 4, 2, 0} starts at row 8 and column
                // 8, so columns 7 and 8 change in rows 8 to 15.
                const uint32_t row = top + segment.row * block.rows / 2, column = segment.column * block.columns / 8;
                for (uint32_t i = 0; i < segment.columns * block.columns / 8; ++i)
                    expected.insert({{row - 1, column + i}, {row, column + i}});
                for (uint32_t i = 0; i < segment.rows * block.rows / 2; ++i)
                    expected.insert({{row + i, column - 1}, {row + i, column}});
                EXPECT_EQ(changed, expected) << block.columns << " columns, byte " << segment.byte << ", bit "
                                             << segment.shift << " of " << auxBytes << " bytes";
            }
        }
    }
}

TEST(BlockEdges, BothSidesAreComputedFromTheOldSamples)
{
    const std::array<std::array<uint16_t, 4>, 4> cases{{
        {100, 200, 300, 400}, // a ramp stays
        {0, 0, 4000, 4000},
        {4095, 4095, 4095, 4095},
        {10, 20, 30, 50},
    }};
    // For 0, 0, 4000, 4000 the results are (0 + 0 + 4000) / 4 = 1000 and (0 + 8000 + 4000) / 4 =
    // 3000. Using the new 1000 for the second would give 3250. The last case has 130 / 4 and
    // rounds down to 32.
    const std::array<std::array<uint16_t, 2>, 4> smoothed{{{200, 300}, {1000, 3000}, {4095, 4095}, {20, 32}}};
    for (size_t i = 0; i < cases.size(); ++i) {
        std::vector<uint16_t> across(8 * 32), down(16 * 16);
        // The four samples lie around the edge between columns 15 and 16, and in the other plane
        // around that between rows 7 and 8.
        for (uint32_t row = 0; row < 8; ++row) std::copy_n(cases[i].begin(), 4, &across[row * 32 + 14]);
        for (uint32_t row = 0; row < 4; ++row) std::fill_n(&down[(row + 6) * 16], 16, cases[i][row]);
        smoothVerticalEdges({makeSamplePlane(across.data(), {8, 16}, 2), {}, weightPairs.data()}, 0, 0, 1);
        smoothTopEdges({makeSamplePlane(down.data(), {8, 16}, 1), {}, weightPairs.data()}, 1, 0, 1);
        EXPECT_EQ((std::array{across[15], across[16]}), smoothed[i]);
        EXPECT_EQ((std::array{down[7 * 16], down[8 * 16 + 15]}), smoothed[i]);
    }

    // A weighted sum that needs more than 16 bits wraps, but only at horizontal edges.
    uint8_t auxBytes[2] = {0xFF, 0xFF};
    const MacroblockPlane auxPlane{auxBytes, 1, 1, 1};
    std::vector<uint16_t> samples(16 * 16 + 1, 4095);
    smoothTopEdges({makeSamplePlane(samples.data(), {8, 16}, 1), auxPlane, weightPairs.data()}, 1, 0, 1);
    // 48 * 4095 = 196560 wraps to 65488, which gives 4093. The vertical edge below keeps the full
    // sum and gives 12285.
    EXPECT_EQ(samples[8 * 16], uint16_t(48 * 4095) >> 4);
    samples.assign(8 * 32, 4095);
    smoothVerticalEdges({makeSamplePlane(samples.data(), {8, 16}, 2), auxPlane, weightPairs.data()}, 0, 0, 1);
    EXPECT_EQ(samples[16], 48 * 4095 >> 4);
}

// A last size of 0 stands for a tile that holds less than one macroblock.
struct Grid {
    const char* name;
    std::vector<uint32_t> widths, heights; // of the tiles, in macroblocks
};

// Smooths an edge between samples by its definition, with the fixed weights.
void smooth(std::vector<uint16_t>& samples, uint32_t after, uint32_t step)
{
    // All four samples are read before either is written, so both sides use old values. The step
    // is 1 across a vertical edge and the stride across a horizontal one.
    const uint32_t a = samples[after - step], b = samples[after];
    const uint32_t left = samples[after - 2 * step], right = samples[after + step];
    samples[after - step] = uint16_t((left + 2 * a + b) / 4);
    samples[after] = uint16_t((a + 2 * b + right) / 4);
}

TEST(TileBoundaryFilter, SmoothsTheEdgesThatTheTilesLeave)
{
    const Grid grids[] = {
        {"one tile", {4}, {4}},
        {"one tile of one row", {3}, {1}},
        {"even", {3, 3}, {3, 3}},
        {"uneven", {1, 5, 2}, {4, 4, 3}},
        {"last row of a single block row", {4, 2}, {3, 3, 1}},
        {"last row and column of no whole macroblock", {4, 0}, {3, 0}},
    };
    std::mt19937 random(1);
    for (const Grid& grid : grids) {
        // Leaves room for less than a macroblock at the right and the lower border. It belongs to the last tiles.
        constexpr uint32_t rest = 3;
        ZelkFrameHeader header{};
        header.layoutVariant = 1;
        header.tileColumns = uint8_t(grid.widths.size());
        header.tileRows = uint8_t(grid.heights.size());
        // The header has one height for all tile rows, so only the last height of a grid may
        // differ from the first.
        header.tileRowHeight = uint16_t(grid.heights[0] * 8);
        uint32_t across = 0, down = 0;
        for (uint32_t i = 0; i < grid.widths.size(); ++i) {
            header.tileColumnWidths[i] = uint16_t(grid.widths[i] * 16);
            across += grid.widths[i];
        }
        for (uint32_t height : grid.heights) down += height;
        header.tileColumnWidths[grid.widths.size() - 1] += rest;
        header.width = uint16_t(across * 16 + rest);
        header.height = uint16_t(down * 8 + rest);
        const auto geometry = computeTileGeometry(header, 0, {1, 1, 1, 1});
        ASSERT_TRUE(geometry) << grid.name;

        // The planes hold whole macroblocks only; the rest counts in the header's sizes but has no
        // samples here.
        const uint32_t stride = across * 16;
        std::vector<uint16_t> samples(stride * down * 8);
        for (uint16_t& sample : samples) sample = random() % 4096;
        std::vector<uint16_t> expected = samples;

        // Horizontal edges come first. Where edges cross, the vertical ones read samples that are
        // already smoothed, so another order would give other results.
        uint32_t tileTop = 0;
        for (uint32_t height : grid.heights) {
            // The plane's upper border has nothing above it, and a tile row of height 0 would
            // begin below the last sample.
            if (tileTop > 0 && height > 0)
                for (uint32_t column = 0; column < stride; ++column)
                    smooth(expected, tileTop * 8 * stride + column, stride);
            tileTop += height;
        }
        // Smooths the vertical edges in the middle and at the right border of a macroblock. The
        // second reads two samples of the next macroblock, so the last column must not be passed
        // in.
        const auto smoothMacroblock = [&](uint32_t row, uint32_t column) {
            for (uint32_t line = row * 8; line < row * 8 + 8; ++line) {
                smooth(expected, line * stride + column * 16 + 8, 1);
                smooth(expected, line * stride + column * 16 + 16, 1);
            }
        };
        tileTop = 0;
        for (uint32_t height : grid.heights) {
            for (uint32_t row = 0; row < height; ++row) {
                // Tiles leave their first and last macroblock rows unsmoothed. A tile of height 1
                // has one row that is both.
                const bool border = row == 0 || row + 1 == height;
                uint32_t tileEnd = grid.widths[0];
                for (uint32_t column = 0, tile = 0; column + 1 < across; ++column) {
                    // With the widths 1, 5, 2 the tile ends are 1, 6 and 8. In the inner rows only
                    // columns 0 and 5 are smoothed, as they lie left of another tile.
                    if (column == tileEnd) tileEnd += grid.widths[++tile];
                    if (border || column + 1 == tileEnd) smoothMacroblock(tileTop + row, column);
                    // The format wants these edges smoothed twice.
                    if (height == 1 && grid.heights[0] > 1) smoothMacroblock(tileTop + row, column);
                }
            }
            tileTop += height;
        }
        // There is no aux plane and the header's weights are all zero, yet the edges must be
        // smoothed: this case uses the fixed weights.
        filterTileBoundaries(
            {makeSamplePlane(samples.data(), {8, 16}, across), {}, header.edgeFilterWeights.data()}, *geometry);
        EXPECT_EQ(samples, expected) << grid.name;
    }
}

} // namespace
} // namespace zelk
