// How the coefficients of a macroblock lie in memory between decoding and the inverse transform.

#pragma once

#include "decode/frame_header.h"

#include <cstddef>

namespace zelk {

// A macroblock has two blocks of each shape: the two halves of the full-size plane, and one block of each half-size
// plane.
struct BlockShapes {
    BlockSize full;
    BlockSize half;
};

// The frequencies that are left of a block at a scale. Layout variant 0 keeps whole blocks at every scale.
constexpr BlockShapes blockShapes(uint32_t layoutVariant, uint32_t scaleIndex)
{
    const ScaledBlock& block = MacroblockScaleTable[layoutVariant][layoutVariant ? scaleIndex : 0];
    return {{block.plane0.rows, block.plane0.columns / 2}, block.chroma};
}

// Both blocks of a shape are interleaved, so that a vector of eight lanes holds four vertical frequencies of each.
constexpr int pairLanes = 8;

constexpr size_t pairSize(BlockSize shape)
{
    return (shape.rows + 3) / 4 * shape.columns * pairLanes;
}
constexpr size_t maxPairSize = pairSize({12, 12});

constexpr size_t pairPosition(BlockSize shape, size_t block, size_t across, size_t down)
{
    return (down / 4 * shape.columns + across) * pairLanes + block * 4 + down % 4;
}

} // namespace zelk
