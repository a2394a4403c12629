#include "decode/tiles/tile_boundary_filter.h"

namespace zelk {

void filterTileBoundaries(const BlockEdgeFilterParams& plane, const TileGeometry& geometry)
{
    const uint32_t blocksAcross = geometry.blocksAcross;
    if (blocksAcross == 0) return;
    for (uint32_t i = 1; i < geometry.tileRows; ++i) {
        const TileSpan& rows = geometry.rows[i];
        if (rows.first > 0 && rows.decoded > 0) smoothTopEdges(plane, rows.first, 0, blocksAcross);
    }

    // This depends on the first tile row alone: when it has several rows of macroblocks, a tile row with only one is
    // smoothed twice. The format is defined this way.
    const bool severalRows = geometry.rows[0].decoded > 1;
    for (uint32_t i = 0; i < geometry.tileRows; ++i) {
        const TileSpan& rows = geometry.rows[i];
        if (rows.decoded == 0) continue;
        smoothVerticalEdges(plane, rows.first, 0, blocksAcross - 1);
        if (severalRows) smoothVerticalEdges(plane, rows.first + rows.decoded - 1, 0, blocksAcross - 1);
    }

    for (uint32_t i = 0; i + 1 < geometry.tileColumns; ++i) {
        const uint32_t end = geometry.columns[i].first + geometry.columns[i].decoded;
        if (geometry.columns[i].decoded == 0 || end >= blocksAcross) continue;
        for (uint32_t j = 0; j < geometry.tileRows; ++j) {
            const TileSpan& rows = geometry.rows[j];
            for (uint32_t row = 1; row + 1 < rows.decoded; ++row)
                smoothVerticalEdges(plane, rows.first + row, end - 1, end);
        }
    }
}

} // namespace zelk
