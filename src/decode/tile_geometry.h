// A frame as it is decoded at one scale: its macroblocks, its planes and its grid of tiles.

#pragma once

#include "decode/frame_header.h"
#include "kernels/params.h"

#include <array>
#include <optional>

namespace zelk {

constexpr uint32_t maxTileColumns = 32; // the header has widths for this many columns; rows have the same limit

// A tile column or row, in macroblocks. A macroblock on the border of two tiles is decoded by neither and counts as
// covered by the first.
struct TileSpan {
    uint32_t first;
    uint32_t decoded;
    uint32_t covered;
};

struct TileGeometry {
    ScaledBlock block;
    uint32_t blocksAcross;
    uint32_t blocksDown;
    uint32_t planeWidth; // of plane 0
    uint32_t planeHeight;
    OutputRect rectangle; // the crop in plane 0, and in planes 1 and 2
    OutputRect chromaRectangle;
    uint32_t tileColumns;
    uint32_t tileRows;
    std::array<TileSpan, maxTileColumns> columns;
    std::array<TileSpan, maxTileColumns> rows;
};

// The crop is in stored samples. Returns nothing when the tiles don't make up the frame or the crop touches its border.
std::optional<TileGeometry> computeTileGeometry(
    const ZelkFrameHeader& header, uint32_t scaleIndex, const FrameRectangle& crop);

} // namespace zelk
