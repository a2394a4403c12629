// The order in which the coefficients of a block are coded, and how much of it a decoder needs at each scale.

#pragma once

#include "decode/tiles/coefficient_layout.h"

#include <algorithm>
#include <array>

namespace zelk {

// How the blocks of one plane are coded, as far as a decoder at one scale reads them. The index of a coefficient is its
// place in coding order. It also decides which partition holds the next symbol.
struct BlockCoding {
    static constexpr uint32_t maxCoefficients = 144;

    uint32_t last = 0;                       // index of the last coefficient that is read
    uint32_t partitions = 1;                 // partitions that hold symbols up to there
    std::array<uint32_t, 4> partitionEnds{}; // the last index of each
    bool endsByCodeOnly = false;             // no index ends the block: in damaged data it wraps around
    // Where each level goes in a coefficient pair, for the first block. In the last step the index may go up to 16
    // places beyond `last`.
    std::array<uint16_t, maxCoefficients + 16> positions{};
};

// Coding order. An entry is rows x u + v, with horizontal frequency u and vertical frequency v.
inline constexpr std::array<uint8_t, 64> zigZag64{0, 8, 1, 2, 9, 16, 24, 17, 10, 3, 4, 11, 18, 25, 32, 40, 33, 26, 19,
    12, 5, 6, 13, 20, 27, 34, 41, 48, 56, 49, 42, 35, 28, 21, 14, 7, 15, 22, 29, 36, 43, 50, 57, 58, 51, 44, 37, 30, 23,
    31, 38, 45, 52, 59, 60, 53, 46, 39, 47, 54, 61, 62, 55, 63};
inline constexpr std::array<uint8_t, 32> zigZag32{0, 4, 8, 12, 1, 5, 2, 6, 9, 13, 16, 20, 24, 28, 17, 21, 10, 14, 3, 7,
    11, 15, 18, 22, 25, 29, 26, 30, 19, 23, 27, 31};

// The cell layouts code the frequencies of each smaller scale first, so these two orders serve every block size.
inline constexpr std::array<uint8_t, 144> cellOrder144{0, 12, 1, 13, 2, 24, 36, 25, 14, 3, 15, 26, 37, 38, 27, 39, 4,
    48, 60, 49, 16, 5, 6, 17, 28, 50, 61, 72, 84, 73, 62, 51, 40, 29, 18, 7, 19, 30, 41, 52, 63, 74, 85, 86, 75, 64, 53,
    42, 31, 43, 54, 65, 76, 87, 88, 77, 66, 55, 67, 78, 89, 90, 79, 91, 8, 96, 108, 97, 20, 9, 10, 21, 32, 98, 109, 120,
    132, 121, 110, 99, 44, 33, 22, 11, 23, 34, 45, 56, 100, 111, 122, 133, 134, 123, 112, 101, 68, 57, 46, 35, 47, 58,
    69, 80, 102, 113, 124, 135, 136, 125, 114, 103, 92, 81, 70, 59, 71, 82, 93, 104, 115, 126, 137, 138, 127, 116, 105,
    94, 83, 95, 106, 117, 128, 139, 140, 129, 118, 107, 119, 130, 141, 142, 131, 143};
inline constexpr std::array<uint8_t, 72> cellOrder72{0, 6, 12, 18, 1, 7, 13, 19, 2, 8, 24, 30, 36, 42, 25, 31, 14, 20,
    3, 9, 15, 21, 26, 32, 37, 43, 38, 44, 27, 33, 39, 45, 4, 10, 48, 54, 60, 66, 49, 55, 16, 22, 5, 11, 17, 23, 28, 34,
    50, 56, 61, 67, 62, 68, 51, 57, 40, 46, 29, 35, 41, 47, 52, 58, 63, 69, 64, 70, 53, 59, 65, 71};

// Levels that are read but not needed are written behind the pair.
constexpr uint16_t dropped(BlockSize shape)
{
    return uint16_t(pairSize(shape));
}

template <size_t size>
constexpr void placeLevels(BlockCoding& coding, BlockSize shape, const std::array<uint8_t, size>& order, uint32_t rows)
{
    for (uint32_t i = 0; i <= coding.last; ++i)
        coding.positions[i] = uint16_t(pairPosition(shape, 0, order[i] / rows, order[i] % rows));
}

// At the smallest scale, layout variant 0 keeps only the mean of a full-size block, and of a half-size block these
// frequencies across.
inline constexpr std::array<uint32_t, 5> eighthFrequencies{0, 1, 3, 5, 7};

constexpr BlockCoding threePlaneCoding(uint32_t scaleIndex, bool half)
{
    const BlockShapes shapes = blockShapes(0, scaleIndex);
    BlockCoding coding;
    coding.endsByCodeOnly = true;
    coding.last = coding.partitionEnds[0] = half ? 31 : 63;
    if (half)
        placeLevels(coding, shapes.half, zigZag32, 4);
    else
        placeLevels(coding, shapes.full, zigZag64, 8);
    if (scaleIndex == 3) {
        for (uint32_t i = 0; i <= coding.last; ++i) {
            const bool isKept = half && zigZag32[i] % 4 == 0 && std::ranges::count(eighthFrequencies, zigZag32[i] / 4u);
            if (!isKept) coding.positions[i] = dropped(half ? shapes.half : shapes.full);
        }
    }
    for (size_t i = coding.last + 1; i < coding.positions.size(); ++i)
        coding.positions[i] = coding.positions[i - coding.last - 1]; // as the index wraps around
    return coding;
}

constexpr BlockCoding cellCoding(uint32_t layoutVariant, uint32_t scaleIndex, bool half)
{
    const BlockShapes shapes = blockShapes(layoutVariant, scaleIndex);
    const BlockSize shape = half ? shapes.half : shapes.full;
    BlockCoding coding;
    coding.positions.fill(dropped(shape));
    coding.last = shape.rows * shape.columns - 1;
    if (layoutVariant == 1)
        coding.partitionEnds = half ? std::array{0u, 6u, 14u, 31u} : std::array{2u, 14u, 30u, 63u};
    else
        coding.partitionEnds = half ? std::array{0u, 6u, 30u, 71u} : std::array{2u, 14u, 62u, 143u};
    while (coding.partitions < 4 && coding.partitionEnds[coding.partitions - 1] + 1 < coding.last) ++coding.partitions;

    if (half)
        placeLevels(coding, shape, cellOrder72, 6);
    else
        placeLevels(coding, shape, cellOrder144, 12);
    if (layoutVariant == 3 && scaleIndex == 1 && !half) {
        // At this scale a block of 12 x 6 is read as 8 x 8. Its vertical frequencies 6 and 7 don't exist, so they come
        // last.
        uint32_t i = 0;
        for (uint8_t position : cellOrder144)
            if (position / 12 < 8 && position % 12 < 6)
                coding.positions[i++] = uint16_t(pairPosition(shape, 0, position / 12, position % 12));
        for (uint32_t v : {6, 7})
            for (uint32_t u = 0; u < 8; ++u) coding.positions[i++] = uint16_t(pairPosition(shape, 0, u, v));
    }

    // Read the first partition to its end even where only the DC is kept. Otherwise the next block would begin inside
    // this one.
    coding.last = std::max(coding.last, coding.partitionEnds[0]);
    for (uint32_t& end : coding.partitionEnds) end = std::min(end, coding.last);
    return coding;
}

template <uint32_t layoutVariant, uint32_t scaleIndex, bool half>
inline constexpr BlockCoding blockCoding = layoutVariant == 0 ? threePlaneCoding(scaleIndex, half)
                                                              : cellCoding(layoutVariant, scaleIndex, half);

} // namespace zelk
