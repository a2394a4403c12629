// Codes of the resolution scales. A scale's code with its bytes reversed asks for the same picture bottom-up.

#pragma once

#include "corvantine_raw_api.h"

#include <array>

namespace zelk {

inline constexpr std::array<uint32_t, 4> resolutionScales = {code("full"), code("half"), code("qrtr"), code("eith")};

struct ScaleIndex {
    uint32_t index;
    uint32_t flip; // 0 or 1
    bool operator==(const ScaleIndex&) const = default;
};

// Any other code is that of the full scale, not flipped.
constexpr ScaleIndex resolutionScaleToIndex(uint32_t scale)
{
    for (uint32_t index = 0; index < resolutionScales.size(); ++index) {
        if (scale == resolutionScales[index]) return {index, 0};
        if (scale == __builtin_bswap32(resolutionScales[index])) return {index, 1};
    }
    return {0, 0};
}

constexpr uint32_t indexToResolutionScale(uint32_t index, uint32_t flip)
{
    if (index >= resolutionScales.size()) return resolutionScales[0];
    return flip == 1 ? __builtin_bswap32(resolutionScales[index]) : resolutionScales[index];
}

} // namespace zelk
