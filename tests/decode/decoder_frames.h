// Frames for the tests of the decoder.

#pragma once

#include "frame_encoder.h"

#include <algorithm>
#include <string>
#include <string_view>

namespace zelk::test {

// Returns the first frame of a sample clip as it is stored.
inline Bytes readSampleFrame(const std::string& name)
{
    const Bytes clip = readFile(ZELK_TEST_DATA "/" + name + ".zelk");
    constexpr std::string_view magic = "zelk";
    const auto start = std::search(clip.begin(), clip.end(), magic.begin(), magic.end());
    return {start, start + (start[4] << 24 | start[5] << 16 | start[6] << 8 | start[7])};
}

// The tiles have different sizes, and the last ones are small.
inline FrameSettings unevenTiles(uint32_t variant, uint8_t auxDepthCode)
{
    return {.width = 480,
        .height = 244,
        .layoutVariant = variant,
        .tileRows = 3,
        .columnWidths = {144, 288, 48},
        .rowHeight = 96,
        .quality = 8,
        .quantTableSelect = uint8_t(auxDepthCode % 2 ? 34 : 0),
        .auxDepthCode = auxDepthCode,
        .auxValue = [](uint32_t column, uint32_t row) { return column * 7 + row * 1301; }};
}

} // namespace zelk::test
