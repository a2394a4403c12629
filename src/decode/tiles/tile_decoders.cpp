// All decoders are one walk over the macroblocks of a tile. They differ in how blocks are coded and in what is written.

#include "decode/tiles/tile_decoders.h"

#include "decode/tiles/block_edges.h"
#include "decode/tiles/coefficient_reader.h"
#include "decode/tiles/dequantisation.h"
#include "decode/tiles/dither.h"
#include "decode/tiles/inverse_transforms.h"

namespace zelk {
namespace {

// Both blocks of a shape. Where a level is zero, the coefficient comes from `others`, which holds the dither and, in
// the first place, the finished DC.
struct CoefficientPair {
    // Zero marks a coefficient that was not coded, so the pair must be zero before a macroblock is
    // read. Levels dropped behind it are not cleared; dequantiseAll stops before them.
    alignas(32) int16_t levels[maxPairSize + pairLanes]{}; // dropped levels go behind the pair
    alignas(32) int16_t others[maxPairSize]{};
    alignas(32) uint32_t factors[maxPairSize]{};
    // Holds nothing useful until dequantiseAll has run.
    alignas(32) float values[maxPairSize];
};

// The result has 16 bits. A product that needs more wraps.
int32_t dequantise(int32_t level, uint32_t factor)
{
    // The factor counts in 65536ths, and 32768 adds the half for rounding: level 3 with factor
    // 40000 gives 152768 >> 16 = 2. The product is unsigned because signed overflow would be
    // undefined.
    return int32_t(uint32_t(level) * factor + 32768) >> 16;
}

template <BlockSize shape>
struct ShapedPair : CoefficientPair {
    explicit ShapedPair(const std::array<uint32_t, 144>& blockFactors)
    {
        // The table holds one column after another with shape.rows entries each, so with 8 rows, u
        // = 1 and v = 2 read entry 10. Both blocks use the same factors.
        for (uint32_t u = 0; u < shape.columns; ++u)
            for (uint32_t v = 0; v < shape.rows; ++v)
                for (uint32_t block : {0, 1})
                    factors[pairPosition(shape, block, u, v)] = blockFactors[shape.rows * u + v];
    }

    // The predictor goes in as the previous DC level of its chain and comes out as this block's,
    // so the calls must follow the order in which the blocks were coded.
    template <const BlockCoding& coding>
    [[gnu::always_inline]] void read(std::array<TileBitReader, 4>& partitions, uint32_t block, int32_t& predictor)
    {
        constexpr size_t second = pairPosition(shape, 1, 0, 0);
        // Block 1 lies further back, so testing its highest position covers block 0 too, dropped
        // levels included.
        static_assert(second + std::ranges::max(coding.positions) < sizeof levels / sizeof levels[0]);
        predictor = decodeCoefficientBlock<coding>(partitions, predictor, levels + block * second);
        // The DC bypasses `levels`. dequantiseAll takes it from here as long as the level in its
        // place is zero.
        others[block * second] = int16_t(dequantise(predictor, factors[0]));
    }

    // Also clears the levels for the next macroblock.
    void dequantiseAll()
    {
        // The level decides, not the product: level 1 with factor 20000 gives 52768 >> 16 = 0, and
        // that zero is kept instead of the dither.
        for (size_t i = 0; i < pairSize(shape); ++i) {
            const int32_t level = levels[i], value = dequantise(level, factors[i]), other = others[i];
            values[i] = float(level != 0 ? value : other);
            levels[i] = 0;
        }
    }

    int16_t coefficient(uint32_t block, uint32_t u, uint32_t v) const
    {
        // The cast loses nothing: the values are whole numbers of 16 bits, which a float holds
        // exactly.
        return int16_t(values[pairPosition(shape, block, u, v)]);
    }

    // Back-ends take coefficients in this order.
    template <class Sample>
    Sample* copyBlock(uint32_t block, Sample* output) const
    {
        // Runs down the rows of one column before it takes the next. The returned end lets the
        // next block follow directly.
        for (uint32_t u = 0; u < shape.columns; ++u)
            for (uint32_t v = 0; v < shape.rows; ++v) *output++ = Sample(coefficient(block, u, v));
        return output;
    }
};

// Full pairs hold two blocks of plane 0. In half pairs, block 0 belongs to plane 1 and block 1 to
// plane 2.
template <uint32_t layoutVariant, uint32_t scaleIndex>
using FullPair = ShapedPair<blockShapes(layoutVariant, scaleIndex).full>;
template <uint32_t layoutVariant, uint32_t scaleIndex>
using HalfPair = ShapedPair<blockShapes(layoutVariant, scaleIndex).half>;

// These three write a macroblock from its finished coefficients: as samples, as one record of coefficients, or as
// coefficients in three planes.

template <uint32_t layoutVariant, uint32_t scaleIndex>
void writeSamples(const TileDecodeJob& tile, uint32_t column, uint32_t row,
    const FullPair<layoutVariant, scaleIndex>& full, const HalfPair<layoutVariant, scaleIndex>& half)
{
    const auto& [plane0, plane1, plane2, auxPlane] = tile.planes;
    fullPlaneTransforms[layoutVariant][scaleIndex](full.values, plane0.at<uint16_t>(column, row), plane0.stride());
    // Only the stride of plane 1 is passed, so plane 2 must have the same one.
    halfPlaneTransforms[layoutVariant][scaleIndex](
        half.values, plane1.at<int16_t>(column, row), plane2.at<int16_t>(column, row), plane1.stride());
}

template <uint32_t layoutVariant, uint32_t scaleIndex>
void writeRecord(const TileDecodeJob& tile, uint32_t column, uint32_t row,
    const FullPair<layoutVariant, scaleIndex>& full, const HalfPair<layoutVariant, scaleIndex>& half)
{
    auto* record = tile.planes[0].at<uint16_t>(column, row);
    // Here the record keeps only the DC of the full blocks, in places 0 and 1. The chosen
    // frequencies of half block 0 start at place 2 and those of block 1 at place 7.
    if constexpr (layoutVariant == 0 && scaleIndex == 3) {
        for (uint32_t block : {0, 1}) {
            record[block] = uint16_t(full.coefficient(block, 0, 0));
            for (uint32_t i = 0; i < eighthFrequencies.size(); ++i)
                record[2 + 5 * block + i] = uint16_t(half.coefficient(block, eighthFrequencies[i], 0));
        }
    } else {
        // copyBlock returns the end of its block, so the four blocks stand without gaps: both full
        // ones, then both half ones.
        for (uint32_t block : {0, 1}) record = full.copyBlock(block, record);
        for (uint32_t block : {0, 1}) record = half.copyBlock(block, record);
    }
}

template <uint32_t scaleIndex>
void writeCoefficientPlanes(const TileDecodeJob& tile, uint32_t column, uint32_t row,
    const FullPair<0, scaleIndex>& full, const HalfPair<0, scaleIndex>& half)
{
    auto* plane0 = tile.planes[0].at<uint16_t>(column, row);
    // The second full block starts 64 values after the first at any scale, even when the blocks
    // are smaller and leave a gap.
    for (uint32_t block : {0, 1}) {
        if constexpr (scaleIndex == 3)
            plane0[block * 64] = uint16_t(full.coefficient(block, 0, 0));
        else
            full.copyBlock(block, plane0 + block * 64);
        half.copyBlock(block, tile.planes[1 + block].at<int16_t>(column, row));
    }
}

// An empty partition takes no place: the later ones move up.
std::array<TileBitReader, 4> openPartitions(const TileDecodeJob& tile, const uint8_t* frame)
{
    std::array<TileBitReader, 4> partitions;
    size_t used = 0;
    for (size_t i = 0; i < partitions.size(); ++i) {
        // In 64 bits the sum of offset and size can't wrap.
        const uint64_t begin = tile.partitionOffsets[i], size = tile.partitionSizes[i];
        // Sizes of 100, 0, 50 and 0 give readers 0 and 1 the two partitions with data; readers 2
        // and 3 stay as constructed.
        if (size != 0) partitions[used++] = TileBitReader(frame, begin, begin + size);
    }
    return partitions;
}

// Clears the tile from this macroblock on.
void clearRest(const TileDecodeJob& tile, uint32_t column, uint32_t row)
{
    for (const MacroblockPlane& plane : tile.planes) {
        // Two rectangles cover the rest. At column 3, row 2 of a tile of 10 by 5, they are 7
        // macroblocks of row 2 and then 10 by 2 from row 3 on. In the last row the second has no
        // height.
        plane.clear(column, row, tile.widthBlocks - column, 1);
        plane.clear(0, row + 1, tile.widthBlocks, tile.heightBlocks - row - 1);
    }
}

// Bit readers, dither and predictors run on from one macroblock to the next and are not reset
// between rows, so a tile can only be decoded from its start and in this order.
template <uint32_t layoutVariant, uint32_t scaleIndex, auto writeMacroblock>
bool decodeTile(const TileDecodeJob& tile, const DequantisationBlock& factors, const uint8_t* frame)
{
    constexpr const BlockCoding& fullCoding = blockCoding<layoutVariant, scaleIndex, false>;
    constexpr const BlockCoding& halfCoding = blockCoding<layoutVariant, scaleIndex, true>;

    std::array<TileBitReader, 4> partitions = openPartitions(tile, frame);
    TileDither<layoutVariant, scaleIndex> dither(factors.ditherAmplitudes, tile.ditherState);
    FullPair<layoutVariant, scaleIndex> full(factors.fullPlaneFactors);
    HalfPair<layoutVariant, scaleIndex> half(factors.halfPlaneFactors);
    const MacroblockPlane& auxPlane = tile.planes[3];
    const uint32_t auxValueBits = auxBits(*tile.header);

    // The two full blocks share one chain of DC prediction, while planes 1 and 2 have a chain
    // each.
    int32_t fullPredictor = 0, halfPredictors[2] = {};
    for (uint32_t row = 0; row < tile.heightBlocks; ++row) {
        for (uint32_t column = 0; column < tile.widthBlocks; ++column) {
            // The dither must go in before the blocks are read, since read then puts the DC in the
            // first place. Without dither, the other places of `others` stay zero from
            // construction.
            if (dither.active()) dither.fill(full.others, half.others);
            for (uint32_t block : {0, 1}) full.template read<fullCoding>(partitions, block, fullPredictor);
            for (uint32_t block : {0, 1}) half.template read<halfCoding>(partitions, block, halfPredictors[block]);
            // Tested before anything is written, so coefficients read past a partition's end don't
            // reach the planes. The current macroblock is cleared with the rest.
            for (uint32_t i = 0; i < fullCoding.partitions; ++i) {
                if (!partitions[i].overran()) continue;
                clearRest(tile, column, row);
                return false;
            }
            // The writers take their input from `values`, so this comes first. It also has to run
            // for both pairs, or old levels would show up in the next macroblock.
            full.dequantiseAll();
            half.dequantiseAll();
            writeMacroblock(tile, column, row, full, half);
            if (auxValueBits != 0) {
                // The aux value follows the blocks in the first partition. The refill comes first
                // so that the reader has its bits at hand.
                partitions[0].refill();
                uint32_t value = partitions[0].take(auxValueBits);
                uint8_t* entry = auxPlane.at(column, row);
                // Low byte first: 0x1234 in two bytes becomes 34, 12. Bytes beyond the value
                // become zero.
                for (size_t i = 0; i < auxPlane.blockBytes; ++i, value >>= 8) entry[i] = uint8_t(value);
            }
        }
    }
    return true;
}

template <uint32_t layoutVariant, uint32_t scaleIndex>
bool decodeToPlanes(const TileDecodeJob& tile, const DequantisationBlock& factors, const uint8_t* frame)
{
    // A tile that ran out of data is returned without smoothing.
    if (!decodeTile<layoutVariant, scaleIndex, writeSamples<layoutVariant, scaleIndex>>(tile, factors, frame))
        return false;
    // Without the test for zero, widthBlocks - 1 below would wrap to a huge count.
    if (smoothsBlockEdges(layoutVariant, scaleIndex) && tile.widthBlocks != 0) {
        const BlockEdgeFilterParams edges{tile.planes[0], tile.planes[3], tile.header->edgeFilterWeights.data()};
        // Row 0 is left out because its top edge borders on another tile or the frame's edge. All
        // top edges are done before the first vertical one: in a tile of 5 rows, those of rows 1
        // to 4, then the vertical edges of rows 1 to 3.
        for (uint32_t row = 1; row < tile.heightBlocks; ++row) smoothTopEdges(edges, row, 0, tile.widthBlocks);
        for (uint32_t row = 1; row + 1 < tile.heightBlocks; ++row)
            smoothVerticalEdges(edges, row, 0, tile.widthBlocks - 1);
    }
    return true;
}

// Layout variant 3 has no full scale, and only variant 0 has planes of coefficients. A job that asks for them anyway
// succeeds and writes nothing.
bool decodeNothing(const TileDecodeJob&, const DequantisationBlock&, const uint8_t*)
{
    return true;
}

template <uint32_t layoutVariant, uint32_t scaleIndex>
constexpr TileDecoder toPlanes = decodeToPlanes<layoutVariant, scaleIndex>;
// Smoothing works on samples, so the decoders that write coefficients use decodeTile directly.
template <uint32_t layoutVariant, uint32_t scaleIndex>
constexpr TileDecoder toRecords = decodeTile<layoutVariant, scaleIndex, writeRecord<layoutVariant, scaleIndex>>;
template <uint32_t scaleIndex>
constexpr TileDecoder toCoefficientPlanes = decodeTile<0, scaleIndex, writeCoefficientPlanes<scaleIndex>>;

} // namespace

// The first index is the layout variant, the second the scale index. Gaps hold decodeNothing
// instead of null, so an entry can be called without a test.
const std::array<std::array<TileDecoder, 4>, 4> AuxPlaneTileDecoders{{
    {toPlanes<0, 0>, toPlanes<0, 1>, toPlanes<0, 2>, toPlanes<0, 3>},
    {toPlanes<1, 0>, toPlanes<1, 1>, toPlanes<1, 2>, toPlanes<1, 3>},
    {toPlanes<2, 0>, toPlanes<2, 1>, toPlanes<2, 2>, toPlanes<2, 3>},
    {decodeNothing, toPlanes<3, 1>, toPlanes<3, 2>, toPlanes<3, 3>},
}};

const std::array<std::array<TileDecoder, 4>, 4> InterleavedTileDecoders{{
    {toRecords<0, 0>, toRecords<0, 1>, toRecords<0, 2>, toRecords<0, 3>},
    {toRecords<1, 0>, toRecords<1, 1>, toRecords<1, 2>, toRecords<1, 3>},
    {toRecords<2, 0>, toRecords<2, 1>, toRecords<2, 2>, toRecords<2, 3>},
    {decodeNothing, toRecords<3, 1>, toRecords<3, 2>, toRecords<3, 3>},
}};

const std::array<std::array<TileDecoder, 4>, 4> PlanarTileDecoders{{
    {toCoefficientPlanes<0>, toCoefficientPlanes<1>, toCoefficientPlanes<2>, toCoefficientPlanes<3>},
    {decodeNothing, decodeNothing, decodeNothing, decodeNothing},
    {decodeNothing, decodeNothing, decodeNothing, decodeNothing},
    {decodeNothing, decodeNothing, decodeNothing, decodeNothing},
}};

} // namespace zelk
