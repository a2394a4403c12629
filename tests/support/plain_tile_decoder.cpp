/*
 * Turns the bits of one tile into samples by the most literal route. Two lookup tables, built once
 * from the code strings, map the next 18 bits to a symbol. A reader walks through each partition,
 * a block collects dequantised coefficients in a grid, and two weight matrices turn the grid into
 * samples. The tile decoder does this for four blocks per macroblock and then smooths block edges
 * inside the tile where the scale calls for it. The DC predictors run on through the whole tile,
 * so the order of blocks matters and damage in one block ends the tile.
 */
#include "bitstream_format.h"
#include "decode/tiles/block_edges.h"
#include "decode/tiles/dequantisation.h"
#include "frame_planes.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

namespace zelk::test {
namespace {

struct Symbol {
    int run = 0, size = 0, length = 0; // length 0 means that there is no code
};
constexpr int longestCode = 18;
using CodeTable = std::vector<Symbol>; // by the next 18 bits

// Fills each entry whose leading bits are the code. The code 101 is 5 and has 3 bits, so it fills
// 2^15 = 32768 entries from 5 x 32768 = 163840 on. Entries that no code reaches keep length 0.
void addCode(CodeTable& table, std::string_view code, int run, int size)
{
    size_t first = 0;
    for (char bit : code) first = first * 2 + size_t(bit - '0');
    const size_t span = size_t(1) << (longestCode - code.size());
    std::fill_n(table.begin() + ptrdiff_t(first * span), span, Symbol{run, size, int(code.size())});
}

const CodeTable dcTable = [] {
    CodeTable table(1 << longestCode);
    for (int category = 0; category < 16; ++category) addCode(table, dcCode(category), 0, category);
    return table;
}();
const CodeTable coefficientTable = [] {
    CodeTable table(1 << longestCode);
    // Size 0 exists only with run 0, which ends a block, and with run 15, which moves on 16 places
    // without a value.
    for (int run = 0; run < 16; ++run)
        for (int size = run == 0 || run == 15 ? 0 : 1; size <= 12; ++size)
            addCode(table, coefficientCode(run, size), run, size);
    return table;
}();

class PlainReader {
public:
    PlainReader() = default;
    PlainReader(const uint8_t* bytes, size_t size) : bytes(bytes), end(size * 8) {}

    // Five bytes give at least 33 bits at any bit offset. At position 13 the shift is 24 + 5 = 29,
    // which drops what was read before. Past the end the bits are ones. The count must not be 0,
    // since that would shift by 64.
    uint32_t peek(int count) const
    {
        uint64_t word = 0;
        for (size_t i = 0; i < 5; ++i) word = word << 8 | (position / 8 + i < end / 8 ? bytes[position / 8 + i] : 0xFF);
        return uint32_t(word << (24 + position % 8) >> (64 - count));
    }
    Symbol symbol(const CodeTable& table)
    {
        const Symbol symbol = table[peek(longestCode)];
        // An unknown code moves on by 255 bits, which overruns a partition that is nearly used up.
        // Otherwise its run 0 and size 0 look like the end of a block, unless the caller checks
        // the length.
        position += size_t(symbol.length ? symbol.length : 255);
        return symbol;
    }
    // A leading 1 means a positive value, a leading 0 a negative one. With size 3, 101 is 5 and
    // 010 is 2 - 7 = -5.
    int value(int size)
    {
        if (size == 0) return 0;
        const int bits = int(peek(size));
        position += size_t(size);
        return bits >> (size - 1) ? bits : bits - ((1 << size) - 1);
    }
    void skip(int count) { position += size_t(count); }
    bool overran() const { return position > end; }

private:
    const uint8_t* bytes = nullptr;
    size_t position = 0, end = 0;
};

// Weights [sample][frequency] that turn the frequencies of one direction into samples, or into fewer samples.
using Weights = std::vector<std::vector<float>>;

Weights makeWeights(uint32_t layoutVariant, int frequencies, int samples, bool full)
{
    Weights weights(samples, std::vector<float>(frequencies));
    for (int n = 0; n < samples; ++n) {
        for (int k = 0; k < frequencies; ++k) {
            // Depends on the number of frequencies and not on the samples, so a flat block keeps
            // its brightness at a smaller scale.
            const double norm = std::sqrt((k ? 2.0 : 1.0) / frequencies);
            double weight = 0;
            if (layoutVariant == 0) { // each sample is the mean of several at full scale
                const int covered = frequencies / samples;
                for (int i = n * covered; i < (n + 1) * covered; ++i)
                    weight += std::cos((2 * i + 1) * k * std::numbers::pi / (2 * frequencies)) / covered;
            } else if (k < samples) { // the lowest frequencies make fewer samples
                weight = std::cos((2 * n + 1) * k * std::numbers::pi / (2 * samples));
                // Full planes at a reduced scale get their highest remaining frequencies damped.
                // With 8 samples from 12 frequencies, k = 6 is weighted 0.875 and k = 7 is
                // weighted 0.625.
                if (full && samples < frequencies && k == 3 && samples == 4) weight *= 0.75;
                if (full && samples < frequencies && k >= 6) weight *= k == 6 ? 0.875 : 0.625;
            }
            weights[n][k] = float(norm * weight);
        }
        // At the smallest scale the format makes an exception.
        if (layoutVariant == 0 && !full && frequencies == 8 && samples == 2) weights[n][3] = -weights[n][1];
    }
    return weights;
}

struct PlainBlock {
    const BlockFormat& format;
    const uint32_t* factors;
    BlockSize kept; // the frequencies that have factors
    Weights across, down;
    bool dcOnly = false; // store only the DC, even when a damaged run wraps around to its place

    // One block's coefficients, dequantised, at [horizontal][vertical frequency].
    using Coefficients = std::array<std::array<float, 12>, 12>;

    bool read(std::vector<PlainReader>& partitions, int& predictor, Coefficients& coefficients) const
    {
        // The stream names only some coefficients, so the others must start at zero.
        coefficients = {};
        const auto store = [&](int index, int level) {
            if (index >= int(format.order.size())) return;
            // The order counts places down the columns: with 8 rows, place 19 is u = 2, v = 3.
            const uint32_t u = uint32_t(format.order[size_t(index)] / format.rows);
            const uint32_t v = uint32_t(format.order[size_t(index)] % format.rows);
            if (u >= kept.columns || v >= kept.rows) return;
            // Factors have 16 fractional bits. Level 3 with factor 98304 (1.5) gives 4.5, which
            // rounds to 5. Unsigned arithmetic wraps on damaged data, and the cast to int16_t
            // brings the sign back.
            coefficients[u][v] = int16_t((uint32_t(level) * factors[kept.rows * u + v] + 32768) >> 16);
        };
        const Symbol category = partitions[0].symbol(dcTable);
        if (category.length == 0 || partitions[0].overran()) return false;
        predictor = int(uint32_t(predictor) + uint32_t(partitions[0].value(category.size)));
        store(0, predictor);

        for (int index = 0;;) {
            const auto& ends = format.partitionEnds;
            // The index of the last coefficient chooses the partition, and an index equal to an
            // end still belongs to that partition. When the partition isn't among those kept, the
            // block is finished.
            const size_t i = size_t(std::lower_bound(ends.begin(), ends.end(), index) - ends.begin());
            if (i >= partitions.size()) return true;
            const Symbol symbol = partitions[i].symbol(coefficientTable);
            const int level = partitions[i].value(symbol.size);
            if (partitions[i].overran() || (symbol.length == 0 && ends.size() == 1)) return false;
            if (symbol.size == 0 && symbol.run == 0) return true;
            index += symbol.run + 1;
            // With a single partition a run past the end wraps around: if the end is 63, index 66
            // becomes 2. With several, it ends the block.
            if (ends.size() == 1) index %= ends[0] + 1;
            if (index > ends.back()) return true;
            if (level != 0 && !dcOnly) store(index, level);
        }
    }

    template <class Sample>
    void transform(const Coefficients& coefficients, Sample* samples, ptrdiff_t stride, float middle) const
    {
        // Rows and columns are separate: first the sum over u for this x, then the sum over v for
        // each y.
        for (size_t x = 0; x < across.size(); ++x) {
            float column[12] = {};
            for (size_t u = 0; u < across[x].size(); ++u)
                for (size_t v = 0; v < 12; ++v) column[v] += across[x][u] * coefficients[u][v];
            for (size_t y = 0; y < down.size(); ++y) {
                float sum = 0;
                for (size_t v = 0; v < down[y].size(); ++v) sum += down[y][v] * column[v];
                // Clamps to 12 bits around the middle: 0 to 4095 for 2048, and -2048 to 2047 for
                // 0.
                samples[ptrdiff_t(y) * stride + ptrdiff_t(x)] =
                    Sample(std::clamp(std::lround(sum) + long(middle), long(middle) - 2048, long(middle) + 2047));
            }
        }
    }
};

template <uint32_t scaleIndex>
bool decodeTile(const TileDecodeJob& tile, const DequantisationBlock& factors, const uint8_t* frame)
{
    const uint32_t variant = tile.header->layoutVariant;
    const ScaledBlock scaled = MacroblockScaleTable[variant][scaleIndex];
    // Variant 0 averages full-scale samples, so it needs the frequencies of scale 0 at each scale.
    const ScaledBlock kept = MacroblockScaleTable[variant][variant ? scaleIndex : 0];
    const BlockFormat &fullFormat = blockFormat(variant, false), &halfFormat = blockFormat(variant, true);
    const PlainBlock full{fullFormat, factors.fullPlaneFactors.data(), {kept.plane0.rows, kept.plane0.columns / 2},
        makeWeights(variant, fullFormat.columns, int(scaled.plane0.columns / 2), true),
        makeWeights(variant, fullFormat.rows, int(scaled.plane0.rows), true), variant == 0 && scaleIndex == 3};
    const PlainBlock half{halfFormat, factors.halfPlaneFactors.data(), kept.chroma,
        makeWeights(variant, halfFormat.columns, int(scaled.chroma.columns), false),
        makeWeights(variant, halfFormat.rows, int(scaled.chroma.rows), false)};

    std::vector<PlainReader> partitions; // empty ones don't count
    for (size_t i = 0; i < 4; ++i)
        if (tile.partitionSizes[i] != 0)
            partitions.emplace_back(frame + tile.partitionOffsets[i], tile.partitionSizes[i]);
    // Keep only those with frequencies that the scale needs, since the fast decoders don't notice damage in the others.
    constexpr size_t needed[4][4]{{1, 1, 1, 1}, {4, 2, 1, 1}, {4, 3, 2, 1}, {4, 3, 2, 1}};
    // This may also add readers when the tile has too few partitions. They are empty, so the first
    // read from them overruns and the tile fails.
    partitions.resize(needed[variant][scaleIndex]);

    const auto& [plane0, plane1, plane2, auxPlane] = tile.planes;
    const int auxValueBits = int(auxBits(*tile.header));
    int predictors[3] = {};
    for (size_t row = 0; row < tile.heightBlocks; ++row) {
        for (size_t column = 0; column < tile.widthBlocks; ++column) {
            PlainBlock::Coefficients left, right, blue, red;
            // The blocks lie in the stream in this order. Both halves of plane0 share one
            // predictor.
            if (!full.read(partitions, predictors[0], left) || !full.read(partitions, predictors[0], right) ||
                !half.read(partitions, predictors[1], blue) || !half.read(partitions, predictors[2], red))
                return false;
            auto* samples = plane0.at<uint16_t>(column, row);
            full.transform(left, samples, plane0.stride(), 2048);
            full.transform(right, samples + scaled.plane0.columns / 2, plane0.stride(), 2048);
            half.transform(blue, plane1.at<int16_t>(column, row), plane1.stride(), 0);
            half.transform(red, plane2.at<int16_t>(column, row), plane2.stride(), 0);
            // The aux value follows the four blocks in the first partition.
            const uint32_t aux = auxValueBits ? partitions[0].peek(auxValueBits) : 0;
            partitions[0].skip(auxValueBits);
            for (size_t i = 0; i < auxPlane.blockBytes; ++i) auxPlane.at(column, row)[i] = uint8_t(aux >> (8 * i));
        }
    }
    // Edges are smoothed at scale 0, and at scale 1 only in variants 2 and 3.
    if (tile.widthBlocks == 0 || scaleIndex > 1 || (scaleIndex == 1 && variant < 2)) return true;
    const BlockEdgeFilterParams edges{plane0, auxPlane, tile.header->edgeFilterWeights.data()};
    // The second loop works on samples that the first has already smoothed, and leaves out the
    // last row as well as the first.
    for (uint32_t row = 1; row < tile.heightBlocks; ++row) smoothTopEdges(edges, row, 0, tile.widthBlocks);
    for (uint32_t row = 1; row + 1 < tile.heightBlocks; ++row) smoothVerticalEdges(edges, row, 0, tile.widthBlocks - 1);
    return true;
}

} // namespace

TileDecoder plainTileDecoder(uint32_t scaleIndex)
{
    constexpr std::array<TileDecoder, 4> decoders{decodeTile<0>, decodeTile<1>, decodeTile<2>, decodeTile<3>};
    // The index isn't checked; it must be below 4.
    return decoders[scaleIndex];
}

} // namespace zelk::test
