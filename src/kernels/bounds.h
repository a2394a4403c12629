// The bounds that all pixel arithmetic uses. A value that is no number stays as it is.

#pragma once

namespace zelk {

inline float atLeast(float value, float bound)
{
    return value < bound ? bound : value;
}
inline float atMost(float value, float bound)
{
    return value > bound ? bound : value;
}

// A bound that g++ knows costs a loop up to five comparisons and blends; one that it doesn't, a single instruction.
inline float hidden(float constant)
{
    const volatile float value = constant;
    return value;
}

// To be made outside the loop that uses it.
struct Range {
    Range(float lowest, float highest) : low(hidden(lowest)), high(hidden(highest)) {}

    float limit(float value) const { return atMost(atLeast(value, low), high); }

    // For values that become integers: what is no number gives the lowest.
    float limitToNumber(float value) const { return atMost(value > low ? value : low, high); }

    float low, high;
};

} // namespace zelk
