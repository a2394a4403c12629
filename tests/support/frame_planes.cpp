// Decodes a frame tile by tile, with the tiles that a frame job would get.

#include "frame_planes.h"

#include "decode/cpu_frame_job.h"
#include "decode/tiles/dequantisation.h"
#include "decode/tiles/tile_boundary_filter.h"
#include "decode/tiles/tile_decoders.h"

namespace zelk::test {
namespace {

std::optional<TileGeometry> geometryOf(const ZelkFrameHeader& header, uint32_t scaleIndex)
{
    const BlockSize& block = blockSizePair(header);
    // Both functions below get their geometry here, so smoothing finds the tiles where decoding
    // put them.
    return computeTileGeometry(header, scaleIndex, {block.columns, block.rows, 0, 0});
}

MacroblockPlanes macroblocksOf(FramePlanes& planes, const ZelkFrameHeader& header, const TileGeometry& geometry)
{
    const auto& [plane0, chroma] = geometry.block;
    const uint32_t across = geometry.blocksAcross;
    MacroblockPlanes all{makeSamplePlane(planes.plane0.data(), plane0, across),
        makeSamplePlane(planes.plane1.data(), chroma, across), makeSamplePlane(planes.plane2.data(), chroma, across)};
    // One entry of auxBytes for each macroblock: with 2 bytes and 24 macroblocks across, a row
    // takes 48 bytes. Without an aux plane the fourth plane keeps its default.
    if (!planes.auxPlane.empty()) all[3] = {planes.auxPlane.data(), 1, auxBytes(header), across * auxBytes(header)};
    return all;
}

} // namespace

bool convertFrame(Bytes& frame)
{
    // The size is tested first, so the cast never reads a header that reaches past the end of the
    // buffer.
    return frame.size() >= sizeof(ZelkFrameHeader) &&
           convertFrameHeader(*reinterpret_cast<ZelkFrameHeader*>(frame.data()), frame.size(), 0);
}

FramePlanes decodeFrame(const Bytes& frame, uint32_t scaleIndex, bool dither, TileDecoder decoder, FramePlanes planes)
{
    const auto& header = *reinterpret_cast<const ZelkFrameHeader*>(frame.data());
    const auto geometry = geometryOf(header, scaleIndex);
    if (!geometry || auxBytes(header) > 2) return {};
    const auto& [plane0, chroma] = geometry->block;
    const size_t blocks = size_t(geometry->blocksAcross) * geometry->blocksDown;
    // A resize within the capacity allocates nothing and leaves old samples in place. After a tile
    // that fails early, such samples can remain, and only `intact` tells.
    planes.plane0.resize(blocks * plane0.rows * plane0.columns);
    planes.plane1.resize(blocks * chroma.rows * chroma.columns);
    planes.plane2.resize(planes.plane1.size());
    if (hasAuxPlane(header, scaleIndex)) planes.auxPlane.resize(blocks * auxBytes(header));

    DequantisationBlock factors;
    buildDequantTables(factors, scaleIndex, header);
    fillDitherAmplitudes(factors, header, dither);
    if (!decoder) decoder = AuxPlaneTileDecoders[header.layoutVariant][scaleIndex];
    // Holds pointers into the vectors, so it has to come after the last resize.
    const MacroblockPlanes whole = macroblocksOf(planes, header, *geometry);

    planes.intact = true;
    // `&=` doesn't short-circuit, so the tiles after a damaged one are still decoded.
    for (uint32_t column = 0; column < geometry->tileColumns; ++column)
        for (uint32_t row = 0; row < geometry->tileRows; ++row)
            planes.intact &= decoder(buildTileDecodeJob(header, *geometry, whole, column, row), factors, frame.data());
    return planes;
}

void smoothTileBoundaries(FramePlanes& planes, const Bytes& frame, uint32_t scaleIndex)
{
    const auto& header = *reinterpret_cast<const ZelkFrameHeader*>(frame.data());
    // Throws std::bad_optional_access when there is no geometry. The scale must be the one that
    // the planes were decoded at.
    const TileGeometry geometry = geometryOf(header, scaleIndex).value();
    const MacroblockPlanes whole = macroblocksOf(planes, header, geometry);
    filterTileBoundaries({whole[0], whole[3], header.edgeFilterWeights.data()}, geometry);
}

} // namespace zelk::test
