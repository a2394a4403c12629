// All pixel arithmetic limits its values with these. NaN stays NaN unless a function says otherwise.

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

// When g++ knows the value of a bound, it emits up to five comparisons and blends for a limit. When it doesn't, it
// emits a single instruction.
inline float hidden(float constant)
{
    const volatile float value = constant;
    return value;
}

// Construct it outside the loop that uses it, so that the hidden bounds are read only once.
struct Range {
    Range(float lowest, float highest) : low(hidden(lowest)), high(hidden(highest)) {}

    float limit(float value) const { return atMost(atLeast(value, low), high); }

    // For values that become integers. NaN gives the lowest value.
    float limitToNumber(float value) const { return atMost(value > low ? value : low, high); }

    float low, high;
};

} // namespace zelk
