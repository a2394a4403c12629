// The walk over the tiles of a frame, as a frame job lays them out.

#include "frame_planes.h"

#include "decode/tile_geometry.h"
#include "decode/tiles/dequantisation.h"
#include "decode/tiles/tile_decoders.h"

namespace zelk::test {

bool convertFrame(Bytes& frame)
{
    return frame.size() >= sizeof(ZelkFrameHeader) &&
           convertFrameHeader(*reinterpret_cast<ZelkFrameHeader*>(frame.data()), frame.size(), 0);
}

FramePlanes decodeFrame(const Bytes& frame, uint32_t scaleIndex, bool dither, TileDecoder decoder, FramePlanes planes)
{
    const auto& header = *reinterpret_cast<const ZelkFrameHeader*>(frame.data());
    const BlockSize& block = blockSizePair(header);
    const auto geometry = computeTileGeometry(header, scaleIndex, {block.columns, block.rows, 0, 0});
    if (!geometry || auxBytes(header) > 2) return {};
    const auto& [plane0, chroma] = geometry->block;
    planes.width = geometry->planeWidth;
    planes.chromaWidth = geometry->blocksAcross * chroma.columns;
    planes.plane0.resize(size_t(planes.width) * geometry->planeHeight);
    planes.plane1.resize(size_t(planes.chromaWidth) * geometry->blocksDown * chroma.rows);
    planes.plane2.resize(planes.plane1.size());
    if (hasAuxPlane(header, scaleIndex))
        planes.auxPlane.resize(size_t(geometry->blocksAcross) * geometry->blocksDown * auxBytes(header));

    DequantisationBlock factors;
    buildDequantTables(factors, scaleIndex, header);
    fillDitherAmplitudes(factors, header, dither);
    if (!decoder) decoder = AuxPlaneTileDecoders[header.layoutVariant][scaleIndex];

    planes.intact = true;
    for (uint32_t column = 0; column < geometry->tileColumns; ++column) {
        for (uint32_t row = 0; row < geometry->tileRows; ++row) {
            const TileSpan &columns = geometry->columns[column], &rows = geometry->rows[row];
            const size_t firstChroma = rows.first * chroma.rows * planes.chromaWidth + columns.first * chroma.columns;
            TileDecodeJob tile{};
            tile.plane0 =
                planes.plane0.data() + rows.first * plane0.rows * planes.width + columns.first * plane0.columns;
            tile.plane1 = planes.plane1.data() + firstChroma;
            tile.plane2 = planes.plane2.data() + firstChroma;
            if (!planes.auxPlane.empty())
                tile.auxPlane =
                    planes.auxPlane.data() + (rows.first * geometry->blocksAcross + columns.first) * auxBytes(header);
            tile.header = &header;
            tile.ditherState[0] = header.ditherSeed[0];
            tile.ditherState[1] = header.ditherSeed[1] ^ (column * 32 + row) * 0x0001000100010001;
            for (uint32_t i = 0; i < header.scaleCount; ++i) {
                const TilePartition range = tilePartition(header, i, column, row);
                tile.partitionOffsets[i] = range.offset;
                tile.partitionSizes[i] = range.size;
            }
            tile.widthBlocks = uint16_t(columns.decoded);
            tile.heightBlocks = uint16_t(rows.decoded);
            tile.blocksPerRow = uint16_t(geometry->blocksAcross);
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
