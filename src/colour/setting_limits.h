// The smallest and the largest value that each setting may have.

#pragma once

#include <cstdint>

namespace zelk {

template <class Number>
struct Limits {
    Number low;
    Number high;
};

constexpr Limits<uint16_t> flagLimits{0, 1};
constexpr Limits<uint16_t> colourScienceGenerationLimits{4, 5};

constexpr Limits<uint32_t> kelvinLimits{2000, 50000};
constexpr Limits<int16_t> tintLimits{-150, 150};
constexpr Limits<float> exposureLimits{-5, 5};

// These belong to the custom tone curve.
constexpr Limits<float> contrastLimits{0.002f, 1.998f};
constexpr Limits<float> saturationLimits{0, 4};
constexpr Limits<float> midpointLimits{0, 1};
constexpr Limits<float> highlightsLimits{0, 1.998f};
constexpr Limits<float> shadowsLimits{0.002f, 2};
constexpr Limits<float> blackLevelLimits{-1, 1};
constexpr Limits<float> whiteLevelLimits{0, 2};

} // namespace zelk
