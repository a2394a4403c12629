// Where the macroblocks of a plane lie in memory.

#pragma once

#include "decode/frame_header.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>

namespace zelk {

// A macroblock takes `blockRows` lines of `blockBytes` bytes. A plane that the job doesn't have is left empty.
struct MacroblockPlane {
    uint8_t* data = nullptr;
    uint32_t blockRows = 0;
    size_t blockBytes = 0;
    size_t pitch = 0; // bytes from one line to the next

    template <class Sample = uint8_t>
    Sample* at(size_t column, size_t row) const
    {
        return reinterpret_cast<Sample*>(data + row * blockRows * pitch + column * blockBytes);
    }
    ptrdiff_t stride() const { return ptrdiff_t(pitch / sizeof(uint16_t)); } // the pitch in samples

    MacroblockPlane startingAt(size_t column, size_t row) const
    {
        return {at(column, row), blockRows, blockBytes, pitch};
    }
    void clear(size_t column, size_t row, size_t columns, size_t rows) const
    {
        uint8_t* line = at(column, row);
        for (size_t i = 0; i < rows * blockRows; ++i, line += pitch) std::memset(line, 0, columns * blockBytes);
    }
};

using MacroblockPlanes = std::array<MacroblockPlane, 4>; // planes 0 to 2 and the aux plane

// A plane of 16-bit samples in which each row holds the lines of whole macroblocks.
inline MacroblockPlane makeSamplePlane(void* samples, BlockSize block, uint32_t blocksAcross)
{
    const size_t blockBytes = block.columns * sizeof(uint16_t);
    return {static_cast<uint8_t*>(samples), block.rows, blockBytes, blocksAcross * blockBytes};
}

} // namespace zelk
