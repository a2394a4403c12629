// Converts the codes of the resolution scales to indices and back.

#pragma once

#include "corvantine_raw_api.h"

#include <array>

namespace zelk {

inline constexpr std::array resolutionScales = {
    ZelkResolutionScaleFull, ZelkResolutionScaleHalf, ZelkResolutionScaleQuarter, ZelkResolutionScaleEighth};
inline constexpr std::array flippedScales = {ZelkResolutionScaleFullFlipped, ZelkResolutionScaleHalfFlipped,
    ZelkResolutionScaleQuarterFlipped, ZelkResolutionScaleEighthFlipped};

struct ScaleIndex {
    uint32_t index;
    uint32_t flip; // 0 or 1
    bool operator==(const ScaleIndex&) const = default;
};

// An unknown code counts as the full scale, not flipped.
constexpr ScaleIndex resolutionScaleToIndex(ZelkResolutionScale scale)
{
    for (uint32_t index = 0; index < resolutionScales.size(); ++index) {
        if (scale == resolutionScales[index]) return {index, 0};
        if (scale == flippedScales[index]) return {index, 1};
    }
    return {0, 0};
}

constexpr ZelkResolutionScale indexToResolutionScale(uint32_t index, uint32_t flip)
{
    if (index >= resolutionScales.size()) return resolutionScales[0];
    return flip == 1 ? flippedScales[index] : resolutionScales[index];
}

} // namespace zelk
