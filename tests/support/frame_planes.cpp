// The walk over the tiles of a frame, as a frame job lays them out.

#include "frame_planes.h"

#include "decode/dequantisation.h"
#include "decode/tile_decoders.h"

namespace zelk::test {

bool convertFrame(Bytes& frame)
{
    return frame.size() >= sizeof(ZelkFrameHeader) &&
           convertFrameHeader(*reinterpret_cast<ZelkFrameHeader*>(frame.data()), frame.size(), 0);
}

FramePlanes decodeFrame(const Bytes& frame, uint32_t scaleIndex, bool dither, TileDecoder decoder)
{
    const auto& header = *reinterpret_cast<const ZelkFrameHeader*>(frame.data());
    const BlockSize block = blockSizePair(header);
    const ScaledBlock scaled = MacroblockScaleTable[header.layoutVariant][scaleIndex];
    const uint32_t across = header.width / block.columns, down = header.height / block.rows;
    FramePlanes planes{across * scaled.plane0.columns, down * scaled.plane0.rows, across * scaled.chroma.columns,
        down * scaled.chroma.rows, {}, {}, {}, {}, true};
    planes.plane0.resize(planes.width * planes.height);
    planes.plane1.resize(planes.chromaWidth * planes.chromaHeight);
    planes.plane2.resize(planes.chromaWidth * planes.chromaHeight);
    if (hasAuxPlane(header, scaleIndex)) planes.codes.resize(across * down * auxBytes(header));

    DequantisationBlock factors;
    buildDequantTables(factors, scaleIndex, header);
    fillDitherAmplitudes(factors, header, dither);
    if (!decoder) decoder = AuxPlaneTileDecoders[header.layoutVariant][scaleIndex][auxBytes(header)];

    uint32_t x = 0;
    for (uint32_t column = 0; column < header.tileColumns; x += header.tileColumnWidths[column++]) {
        for (uint32_t row = 0; row < header.tileRows; ++row) {
            const uint32_t y = row * header.tileRowHeight;
            const uint32_t height = row + 1u < header.tileRows ? header.tileRowHeight : header.height - y;
            const size_t firstRow = y / block.rows, firstColumn = x / block.columns;
            const size_t chroma =
                firstRow * scaled.chroma.rows * planes.chromaWidth + firstColumn * scaled.chroma.columns;
            TileDecodeJob tile{};
            tile.plane0 = planes.plane0.data() + firstRow * scaled.plane0.rows * planes.width +
                          firstColumn * scaled.plane0.columns;
            tile.plane1 = planes.plane1.data() + chroma;
            tile.plane2 = planes.plane2.data() + chroma;
            if (!planes.codes.empty())
                tile.auxPlane = planes.codes.data() + (firstRow * across + firstColumn) * auxBytes(header);
            tile.header = &header;
            tile.ditherState[0] = header.ditherSeed[0];
            tile.ditherState[1] = header.ditherSeed[1] ^ (column * 32 + row) * 0x0001000100010001;
            for (uint32_t i = 0; i < header.scaleCount; ++i) {
                const TilePartition range = tilePartition(header, i, column, row);
                tile.partitionOffsets[i] = range.offset;
                tile.partitionSizes[i] = range.size;
            }
            tile.widthBlocks = uint16_t(header.tileColumnWidths[column] / block.columns);
            tile.heightBlocks = uint16_t(height / block.rows);
            tile.blocksPerRow = uint16_t(across);
            tile.auxBits = uint8_t(auxBits(header));
            tile.auxBytes = uint8_t(auxBytes(header));
            tile.frameWidth = header.width;
            tile.plane0Stride = uint16_t(planes.width);
            tile.chromaStride = uint16_t(planes.chromaWidth);
            planes.intact &= decoder(tile, factors, frame.data());
        }
    }
    return planes;
}

} // namespace zelk::test
