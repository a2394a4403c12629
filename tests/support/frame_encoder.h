// Makes compressed frames from a picture, written from the frame format alone:
//
//     Bytes frame = encodeFrame({.width = 1920, .height = 1080}, [](float x, float y) { return Light{x, y, 0.1f}; });

#pragma once

#include "clip_maker.h"

#include <array>
#include <cstdint>
#include <functional>
#include <vector>

namespace zelk::test {

// The light that falls on the generic sensor. It is linear with black at 0, and the sensor clips above 1. Middle grey
// is 1 / 60.
struct Light {
    float red, green, blue;
};

// Returns the light at a place. x goes from 0 on the left to 1 on the right, y from top to bottom. Several threads call
// it at once.
using Picture = std::function<Light(float x, float y)>;

struct FrameSettings {
    uint32_t width = 384; // as stored
    uint32_t height = 216;

    // 0 is three planes, 1 to 3 are cells. Variant 3 is stored 1.5 times as wide and 0.75 times as high as it is shown,
    // and has no full scale. A scale offset leaves out the finest scales.
    uint32_t layoutVariant = 1;
    uint32_t scaleOffset = layoutVariant == 3 ? 1 : 0;

    // The tiles are equal, or have the sizes given here: widths that add up to the frame's, and the height of all rows
    // except the last.
    uint32_t tileColumns = 4;
    uint32_t tileRows = 4;
    std::vector<uint16_t> columnWidths = {};
    uint16_t rowHeight = 0;

    uint8_t quality = 0;          // 0 is the best
    uint8_t quantTableSelect = 0; // layout variants 1 to 3: 2 and 32 choose the shaped tables
    uint16_t ditherLevel = 0;
    std::array<uint64_t, 2> ditherSeed = {0x0123456789ABCDEF, 0xFEDCBA9876543210};

    // These decide how block edges are smoothed. There are four pairs of weights, neighbour and centre. Each macroblock
    // gets 4 x code bits to choose among them (8 x code in layout variant 2).
    std::array<uint8_t, 8> edgeWeights = {4, 8, 2, 12, 1, 14, 0, 16};
    uint8_t auxDepthCode = 0;
    std::function<uint32_t(uint32_t column, uint32_t row)> auxValue = {}; // of each macroblock; otherwise 0
};

Bytes encodeFrame(const FrameSettings& settings, const Picture& picture);

// A landscape with fine texture everywhere. It moves with the time in seconds. More grain makes larger frames.
Picture movingScene(float time, float grain = 0.02f);

} // namespace zelk::test
