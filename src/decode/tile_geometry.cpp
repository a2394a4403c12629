/*
 * Turns a frame header, a scale and a crop into the measures that decoding needs.
 * computeTileGeometry() first checks the tile grid and the crop, then lays out columns and rows
 * with the same helper, and last scales the planes and the crop. Tile spans are counted in
 * macroblocks, which makes them independent of the scale.
 */
#include "decode/tile_geometry.h"

#include <algorithm>
#include <span>

namespace zelk {
namespace {

using TileSpans = std::array<TileSpan, maxTileColumns>;

// Returns false when the sizes don't add up to the frame.
bool layOutTiles(TileSpans& spans, std::span<const uint32_t> sizes, uint32_t frameSize, uint32_t block)
{
    uint32_t start = 0;
    for (size_t i = 0; i < sizes.size(); ++i) {
        const uint32_t first = start / block;
        start += sizes[i];
        spans[i] = {first, sizes[i] / block, start / block - first};
    }
    return start == frameSize;
}

bool isInside(uint32_t start, uint32_t size, uint32_t frameSize)
{
    // The sum is made in 64 bits, since in 32 it could wrap around and pass. In a frame 100 wide,
    // start 1 with size 98 passes (99 < 100), but size 99 doesn't.
    return start > 0 && uint64_t(start) + size < frameSize;
}

OutputRect scaled(const FrameRectangle& crop, const BlockSize& block, const BlockSize& scaledBlock)
{
    // Multiplying before dividing keeps the precision: for x = 101 and blocks scaled from 16 to 8
    // columns, 808 / 16 gives 50, whereas 8 / 16 would be 0 at once.
    return {crop.x * scaledBlock.columns / block.columns, crop.y * scaledBlock.rows / block.rows,
        crop.width * scaledBlock.columns / block.columns, crop.height * scaledBlock.rows / block.rows};
}

} // namespace

std::optional<TileGeometry> computeTileGeometry(
    const ZelkFrameHeader& header, uint32_t scaleIndex, const FrameRectangle& crop)
{
    const uint32_t tileColumns = header.tileColumns, tileRows = header.tileRows;
    // The limits keep the copies below within their arrays, and a row count of zero would make
    // tileRows - 1 wrap around.
    if (tileColumns == 0 || tileRows == 0 || tileColumns > maxTileColumns || tileRows > maxTileColumns) return {};
    if (!isInside(crop.x, crop.width, header.width) || !isInside(crop.y, crop.height, header.height)) return {};

    // All rows have the same height except the last, which takes what is left.
    const uint32_t upperRows = header.tileRowHeight * (tileRows - 1);
    // The last row must keep at least one sample. With four rows of 512, a height of 1536 is
    // refused, and 1600 leaves 64. A single row takes the full height, so its tileRowHeight may be
    // zero.
    if (upperRows >= header.height || (header.tileRowHeight == 0 && tileRows > 1)) return {};
    std::array<uint32_t, maxTileColumns> widths, heights;
    std::copy_n(header.tileColumnWidths.begin(), tileColumns, widths.begin());
    std::fill_n(heights.begin(), tileRows - 1, header.tileRowHeight);
    heights[tileRows - 1] = header.height - upperRows;

    const BlockSize& block = blockSizePair(header);
    TileGeometry geometry{};
    geometry.tileColumns = tileColumns;
    geometry.tileRows = tileRows;
    if (!layOutTiles(geometry.columns, {widths.data(), tileColumns}, header.width, block.columns)) return {};
    // The result needs no check, because the last height was computed to complete the frame. The
    // column widths come straight from the header and may not add up.
    layOutTiles(geometry.rows, {heights.data(), tileRows}, header.height, block.rows);

    const ScaledBlock& scaledBlock = MacroblockScaleTable[header.layoutVariant][scaleIndex];
    geometry.block = scaledBlock;
    // Rounds down, so an incomplete macroblock at the right or lower edge is left out: 1000
    // samples in blocks of 16 make 62.
    geometry.blocksAcross = header.width / block.columns;
    geometry.blocksDown = header.height / block.rows;
    geometry.planeWidth = geometry.blocksAcross * scaledBlock.plane0.columns;
    geometry.planeHeight = geometry.blocksDown * scaledBlock.plane0.rows;
    geometry.rectangle = scaled(crop, block, scaledBlock.plane0);
    geometry.chromaRectangle = scaled(crop, block, scaledBlock.chroma);
    return geometry;
}

} // namespace zelk
