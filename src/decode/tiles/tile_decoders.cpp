// One walk over the macroblocks of a tile for all decoders: they differ in how blocks are coded and in what is written.

#include "decode/tiles/tile_decoders.h"

#include "decode/tiles/block_edges.h"
#include "decode/tiles/coefficient_reader.h"
#include "decode/tiles/dequantisation.h"
#include "decode/tiles/dither.h"
#include "decode/tiles/inverse_transforms.h"

#include <algorithm>

namespace zelk {
namespace {

// Both blocks of a shape: levels as coded, and what stands where a level is zero. That is the dither, and at the DC's
// place the finished DC.
struct CoefficientPair {
    alignas(32) int16_t levels[maxPairSize + 1]{};
    alignas(32) int16_t others[maxPairSize]{};
    alignas(32) uint32_t factors[maxPairSize]{};
    alignas(32) float values[maxPairSize];
};

// The result has 16 bits; a product that needs more wraps.
int32_t dequantise(int32_t level, uint32_t factor)
{
    return int32_t(uint32_t(level) * factor + 32768) >> 16;
}

template <BlockSize shape>
struct ShapedPair : CoefficientPair {
    explicit ShapedPair(const std::array<uint32_t, 144>& blockFactors)
    {
        for (uint32_t u = 0; u < shape.columns; ++u)
            for (uint32_t v = 0; v < shape.rows; ++v)
                for (uint32_t block : {0, 1})
                    factors[pairPosition(shape, block, u, v)] = blockFactors[shape.rows * u + v];
    }

    template <const BlockCoding& coding>
    [[gnu::always_inline]] void read(std::array<TileBitReader, 4>& partitions, uint32_t block, int32_t& predictor)
    {
        constexpr size_t second = pairPosition(shape, 1, 0, 0);
        predictor = decodeCoefficientBlock<coding>(partitions, predictor, levels + block * second);
        others[block * second] = int16_t(dequantise(predictor, factors[0]));
    }

    // Leaves no levels behind for the next macroblock.
    void dequantiseAll()
    {
        for (size_t i = 0; i < pairSize(shape); ++i) {
            const int32_t level = levels[i], value = dequantise(level, factors[i]), other = others[i];
            values[i] = float(level != 0 ? value : other);
            levels[i] = 0;
        }
    }

    int16_t coefficient(uint32_t block, uint32_t u, uint32_t v) const
    {
        return int16_t(values[pairPosition(shape, block, u, v)]);
    }

    // In the order in which back-ends take coefficients.
    template <class Sample>
    Sample* copyBlock(uint32_t block, Sample* output) const
    {
        for (uint32_t u = 0; u < shape.columns; ++u)
            for (uint32_t v = 0; v < shape.rows; ++v) *output++ = Sample(coefficient(block, u, v));
        return output;
    }
};

// Where the macroblocks of a tile go. Each kind writes one from its finished coefficients, or clears its place.

template <uint32_t layoutVariant, uint32_t scaleIndex>
class SamplePlanes {
public:
    explicit SamplePlanes(const TileDecodeJob& tile) : tile(tile) {}

    void write(uint32_t row, uint32_t column, const CoefficientPair& full, const CoefficientPair& half)
    {
        const Place place = at(row, column);
        fullPlaneTransforms[layoutVariant][scaleIndex](full.values, place.plane0, tile.plane0Stride);
        halfPlaneTransforms[layoutVariant][scaleIndex](half.values, place.plane1, place.plane2, tile.chromaStride);
    }

    void clear(uint32_t row, uint32_t column)
    {
        const Place place = at(row, column);
        for (uint32_t y = 0; y < block.plane0.rows; ++y)
            std::fill_n(place.plane0 + y * tile.plane0Stride, block.plane0.columns, 0);
        for (int16_t* plane : {place.plane1, place.plane2})
            for (uint32_t y = 0; y < block.chroma.rows; ++y)
                std::fill_n(plane + y * tile.chromaStride, block.chroma.columns, 0);
    }

    void finish()
    {
        constexpr bool wholeBlocks = scaleIndex == 0 || (scaleIndex == 1 && layoutVariant >= 2);
        if (!wholeBlocks || tile.widthBlocks == 0) return;
        const BlockEdgeFilterParams plane{tile.plane0, tile.plane0Stride, block.plane0, tile.auxPlane,
            tile.auxPlane ? tile.auxBytes : 0u, tile.blocksPerRow, tile.header->edgeFilterWeights.data()};
        for (uint32_t row = 1; row < tile.heightBlocks; ++row) smoothTopEdges(plane, row, 0, tile.widthBlocks);
        for (uint32_t row = 1; row + 1 < tile.heightBlocks; ++row)
            smoothVerticalEdges(plane, row, 0, tile.widthBlocks - 1u);
    }

private:
    static constexpr ScaledBlock block = MacroblockScaleTable[layoutVariant][scaleIndex];
    struct Place {
        uint16_t* plane0;
        int16_t* plane1;
        int16_t* plane2;
    };

    Place at(size_t row, size_t column) const
    {
        const size_t chroma = row * block.chroma.rows * tile.chromaStride + column * block.chroma.columns;
        return {tile.plane0 + row * block.plane0.rows * tile.plane0Stride + column * block.plane0.columns,
            tile.plane1 + chroma, tile.plane2 + chroma};
    }

    const TileDecodeJob& tile;
};

// The frequencies across that layout variant 0 keeps of a half-size plane at the smallest scale.
constexpr std::array<uint32_t, 5> eighthFrequencies{0, 1, 3, 5, 7};

template <uint32_t layoutVariant, uint32_t scaleIndex>
class CoefficientRecords {
public:
    explicit CoefficientRecords(const TileDecodeJob& tile) : tile(tile) {}

    template <class Full, class Half>
    void write(uint32_t row, uint32_t column, const Full& full, const Half& half)
    {
        uint16_t* record = at(row, column);
        if constexpr (layoutVariant == 0 && scaleIndex == 3) {
            for (uint32_t block : {0, 1}) {
                record[block] = uint16_t(full.coefficient(block, 0, 0));
                for (uint32_t i = 0; i < eighthFrequencies.size(); ++i)
                    record[2 + 5 * block + i] = uint16_t(half.coefficient(block, eighthFrequencies[i], 0));
            }
        } else {
            for (uint32_t block : {0, 1}) record = full.copyBlock(block, record);
            for (uint32_t block : {0, 1}) record = half.copyBlock(block, record);
        }
    }

    void clear(uint32_t row, uint32_t column) { std::fill_n(at(row, column), size, 0); }
    void finish() {}

private:
    static constexpr uint32_t size = InterleavedBlockSamples[layoutVariant][scaleIndex];
    uint16_t* at(size_t row, size_t column) const { return tile.plane0 + (row * tile.blocksPerRow + column) * size; }

    const TileDecodeJob& tile;
};

template <uint32_t scaleIndex>
class CoefficientPlanes {
public:
    explicit CoefficientPlanes(const TileDecodeJob& tile) : tile(tile) {}

    template <class Full, class Half>
    void write(uint32_t row, uint32_t column, const Full& full, const Half& half)
    {
        uint16_t* plane0 = fullAt(row, column);
        for (uint32_t block : {0, 1}) {
            if constexpr (scaleIndex == 3)
                plane0[block * 64] = uint16_t(full.coefficient(block, 0, 0));
            else
                full.copyBlock(block, plane0 + block * 64);
            half.copyBlock(block, halfAt(block, row, column));
        }
    }

    void clear(uint32_t row, uint32_t column)
    {
        std::fill_n(fullAt(row, column), 128, 0);
        for (uint32_t block : {0, 1}) std::fill_n(halfAt(block, row, column), 32, 0);
    }
    void finish() {}

private:
    uint16_t* fullAt(size_t row, size_t column) const { return tile.plane0 + row * 8 * tile.frameWidth + column * 128; }
    int16_t* halfAt(uint32_t block, size_t row, size_t column) const
    {
        return (block ? tile.plane2 : tile.plane1) + (row * tile.blocksPerRow + column) * 32;
    }

    const TileDecodeJob& tile;
};

// Empty partitions take no place: the later ones move up.
std::array<TileBitReader, 4> openPartitions(const TileDecodeJob& tile, const uint8_t* frame)
{
    std::array<TileBitReader, 4> partitions;
    const uint64_t frameEnd = tile.header->frameSize;
    size_t used = 0;
    for (size_t i = 0; i < partitions.size(); ++i) {
        if (tile.partitionSizes[i] == 0) continue;
        const uint64_t begin = std::min<uint64_t>(tile.partitionOffsets[i], frameEnd);
        partitions[used++] = TileBitReader(frame, begin, std::min(begin + tile.partitionSizes[i], frameEnd));
    }
    return partitions;
}

void storeAuxValue(const TileDecodeJob& tile, size_t row, size_t column, uint32_t value)
{
    uint8_t* entry = tile.auxPlane + (row * tile.blocksPerRow + column) * tile.auxBytes;
    for (uint32_t i = 0; i < tile.auxBytes; ++i, value >>= 8) entry[i] = uint8_t(value);
}

template <uint32_t layoutVariant, uint32_t scaleIndex, class Output>
bool decodeTile(const TileDecodeJob& tile, const DequantisationBlock& factors, const uint8_t* frame)
{
    constexpr BlockShapes shapes = blockShapes(layoutVariant, scaleIndex);
    constexpr const BlockCoding& fullCoding = blockCoding<layoutVariant, scaleIndex, false>;
    constexpr const BlockCoding& halfCoding = blockCoding<layoutVariant, scaleIndex, true>;

    const std::array<TileBitReader, 4> opened = openPartitions(tile, frame);
    std::array<TileBitReader, 4> partitions = opened;
    TileDither dither(layoutVariant, scaleIndex, factors.ditherAmplitudes, tile.ditherState);
    ShapedPair<shapes.full> full(factors.fullPlaneFactors);
    ShapedPair<shapes.half> half(factors.halfPlaneFactors);
    Output output(tile);

    int32_t fullPredictor = 0, halfPredictors[2] = {};
    bool intact = true;
    for (uint32_t row = 0; row < tile.heightBlocks; ++row) {
        for (uint32_t column = 0; column < tile.widthBlocks; ++column) {
            if (intact) {
                if (dither.active()) dither.fill(full.others, half.others);
                for (uint32_t block : {0, 1}) full.template read<fullCoding>(partitions, block, fullPredictor);
                for (uint32_t block : {0, 1}) half.template read<halfCoding>(partitions, block, halfPredictors[block]);
                for (uint32_t i = 0; i < fullCoding.partitions; ++i) intact = intact && !partitions[i].overran();
            }
            if (!intact) {
                output.clear(row, column);
                if (tile.auxPlane) storeAuxValue(tile, row, column, 0);
                continue;
            }
            full.dequantiseAll();
            half.dequantiseAll();
            output.write(row, column, full, half);
            if (tile.auxBits != 0) {
                partitions[0].refill();
                const uint32_t value = partitions[0].take(tile.auxBits);
                if (tile.auxPlane) storeAuxValue(tile, row, column, value);
            }
        }
    }
    if (intact) output.finish();
    return intact;
}

// Layout variant 3 has no full scale, and only variant 0 has planes of coefficients. A job that asks for those of
// another variant succeeds and writes nothing.
bool decodeNothing(const TileDecodeJob&, const DequantisationBlock&, const uint8_t*)
{
    return true;
}

template <uint32_t layoutVariant, uint32_t scaleIndex>
constexpr TileDecoder toPlanes = decodeTile<layoutVariant, scaleIndex, SamplePlanes<layoutVariant, scaleIndex>>;
template <uint32_t layoutVariant, uint32_t scaleIndex>
constexpr TileDecoder toRecords = decodeTile<layoutVariant, scaleIndex, CoefficientRecords<layoutVariant, scaleIndex>>;
template <uint32_t scaleIndex>
constexpr TileDecoder toCoefficientPlanes = decodeTile<0, scaleIndex, CoefficientPlanes<scaleIndex>>;

} // namespace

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
