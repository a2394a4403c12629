// Inverse transforms for each layout variant and scale. They turn the coefficients of a macroblock, which are whole
// numbers, into its samples.

#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace zelk {

// Gives both blocks of the full-size plane, side by side, as 0 to 4095.
using FullPlaneTransform = void (*)(const float* coefficients, uint16_t* samples, ptrdiff_t stride);
extern const std::array<std::array<FullPlaneTransform, 4>, 4> fullPlaneTransforms; // [layout variant][scale index]

// Gives one block of each half-size plane, as -2048 to 2047.
using HalfPlaneTransform = void (*)(const float* coefficients, int16_t* plane1, int16_t* plane2, ptrdiff_t stride);
extern const std::array<std::array<HalfPlaneTransform, 4>, 4> halfPlaneTransforms;

} // namespace zelk
