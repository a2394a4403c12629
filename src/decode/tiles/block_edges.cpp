/*
 * Softens block edges by replacing the sample on either side of an edge with a weighted sum of
 * itself and its two neighbours across that edge. For each macroblock, weightsOf turns the aux
 * bytes into weight pairs, and the two public functions apply these to the top edge or to the
 * vertical edges. Samples change in place. Both filters touch the samples where edges cross, so
 * the order in which a caller runs them affects the result.
 */
#include "decode/tiles/block_edges.h"

#include <array>

namespace zelk {
namespace {

struct Weights {
    uint16_t neighbour, centre;
};

struct MacroblockWeights {
    std::array<Weights, 4> top;          // weights for each quarter of the width
    std::array<Weights, 2> inner, right; // weights for the upper and the lower half
};

MacroblockWeights weightsOf(const BlockEdgeFilterParams& plane, uint32_t row, uint32_t column)
{
    const auto pair = [&](uint32_t field) {
        // Only the lowest two bits of a field count, so the callers below shift without masking.
        // Field 3 takes weights[6] as neighbour and weights[7] as centre.
        return Weights{plane.weights[field % 4 * 2], plane.weights[field % 4 * 2 + 1]};
    };
    const uint8_t* aux = plane.auxPlane.at(column, row);
    if (plane.auxPlane.blockBytes == 1) {
        // The fields don't lie in the order of their names: 0xB1 selects pair 2 for the top left,
        // 3 for the inner edge, 0 for the top right and 1 for the right edge.
        const Weights topLeft = pair(aux[0] >> 6), topRight = pair(aux[0] >> 2);
        const Weights inner = pair(aux[0] >> 4), right = pair(aux[0]);
        return {{topLeft, topLeft, topRight, topRight}, {inner, inner}, {right, right}};
    }
    if (plane.auxPlane.blockBytes == 2)
        return {{pair(aux[0] >> 6), pair(aux[0] >> 4), pair(aux[1] >> 6), pair(aux[1] >> 4)},
            {pair(aux[0] >> 2), pair(aux[0])}, {pair(aux[1] >> 2), pair(aux[1])}};
    constexpr Weights fixed{4, 8};
    return {{fixed, fixed, fixed, fixed}, {fixed, fixed}, {fixed, fixed}};
}

// These sums wrap at 16 bits, those in smoothAcross don't. It makes a difference for large weights.
template <uint32_t columns>
void smoothTopEdge(uint16_t* samples, ptrdiff_t stride, const std::array<Weights, 4>& quarters)
{
    uint16_t neighbour[columns], centre[columns];
    for (uint32_t i = 0; i < columns; ++i) {
        neighbour[i] = quarters[i / (columns / 4)].neighbour;
        centre[i] = quarters[i / (columns / 4)].centre;
    }
    const uint16_t* __restrict above = samples - 2 * stride;
    uint16_t* __restrict before = samples - stride;
    uint16_t* __restrict after = samples;
    const uint16_t* __restrict below = samples + stride;
    for (uint32_t i = 0; i < columns; ++i) {
        // Both samples are read before either changes, so each result depends on the old values.
        // With weights 4 and 8, the column 100, 100 | 200, 200 becomes 100, 125 | 175, 200.
        const uint16_t a = before[i], b = after[i];
        before[i] = uint16_t(centre[i] * a + neighbour[i] * (above[i] + b)) >> 4;
        after[i] = uint16_t(centre[i] * b + neighbour[i] * (a + below[i])) >> 4;
    }
}

void smoothAcross(uint16_t* after, Weights weights)
{
    const uint32_t a = after[-1], b = after[0];
    after[-1] = uint16_t((weights.centre * a + weights.neighbour * (after[-2] + b)) >> 4);
    after[0] = uint16_t((weights.centre * b + weights.neighbour * (a + after[1])) >> 4);
}

} // namespace

void smoothTopEdges(const BlockEdgeFilterParams& plane, uint32_t row, uint32_t column, uint32_t endColumn)
{
    // The filter reads two rows above the macroblock and changes the nearer one, so those rows
    // must exist.
    const auto smooth = plane.samples.blockBytes == 24 * sizeof(uint16_t) ? smoothTopEdge<24> : smoothTopEdge<16>;
    for (; column < endColumn; ++column)
        smooth(plane.samples.at<uint16_t>(column, row), plane.samples.stride(), weightsOf(plane, row, column).top);
}

void smoothVerticalEdges(const BlockEdgeFilterParams& plane, uint32_t row, uint32_t column, uint32_t endColumn)
{
    const uint32_t rows = plane.samples.blockRows;
    const size_t columns = plane.samples.blockBytes / sizeof(uint16_t);
    for (; column < endColumn; ++column) {
        const MacroblockWeights weights = weightsOf(plane, row, column);
        auto* samples = plane.samples.at<uint16_t>(column, row);
        for (uint32_t i = 0; i < rows; ++i, samples += plane.samples.stride()) {
            smoothAcross(samples + columns / 2, weights.inner[i >= rows / 2]);
            // This changes the first sample of the next macroblock and reads its second, so the
            // samples must continue beyond endColumn.
            smoothAcross(samples + columns, weights.right[i >= rows / 2]);
        }
    }
}

} // namespace zelk
