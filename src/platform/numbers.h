// Converts floating-point numbers from files and callers to integers. A plain cast is undefined for NaN and for values
// out of range.

#pragma once

#include <concepts>
#include <limits>

namespace zelk {

// Truncates towards zero. Values out of range give the nearest integer there is, NaN gives 0.
template <std::integral Integer, std::floating_point Float>
constexpr Integer truncateToInteger(Float value)
{
    using Limits = std::numeric_limits<Integer>;
    constexpr Float lowest = static_cast<Float>(Limits::min());
    constexpr Float end = static_cast<Float>(Limits::max() / 2 + 1) * 2; // max() itself may not be a Float
    if (value >= end) return Limits::max();
    if (value <= lowest) return Limits::min();
    return value == value ? static_cast<Integer>(value) : Integer{0};
}

} // namespace zelk
