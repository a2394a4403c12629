// The output kernels once more, one pixel at a time and as plain as possible. The tests compare the fast kernels with
// them.

#pragma once

#include "kernels/output_kernel.h"
#include "kernels/strip.h"

#include <array>
#include <cstdint>
#include <vector>

namespace zelk::test {

struct Options {
    bool cells;
    uint32_t flags;
    uint32_t format;

    bool has(uint32_t bits) const { return flags & bits; }
};

struct Lut3D {
    const float* data;
    uint32_t size;
};

using Values = std::array<float, 3>;

// Each anamorphic mode squeezes groups of this many plane rows.
constexpr int groupRows[]{1, 4, 3, 5, 9, 2};

// Returns four times the colour between two sites.
int interpolateSites(int guide0, int centre, int guide1, int site0, int site1, int floor);

// Returns the inputs of output pixel (row, column), counted in the unflipped picture.
Values pixelInputs(const Options& options, const OutputKernelParams& params, const DecodedPlanes& planes,
    const OutputRect& rect, int row, int column);

// These return the camera channels before the gains, the result of the colour matrix, and the values that the format
// stores.
Values cameraChannels(const Options& options, const OutputKernelParams& params, Values inputs);
Values outputChannels(const Options& options, const OutputKernelParams& params, Values camera);
Values finishedValues(const Options& options, const OutputKernelParams& params, const Lut3D& lut, Values output);

Values sample3DLut(const Lut3D& lut, Values values);

uint32_t outputRowCount(const OutputKernelParams& params, const OutputRect& rect);

// Makes the whole picture.
std::vector<uint8_t> convert(const Options& options, const OutputKernelParams& params, const DecodedPlanes& planes,
    const OutputRect& rect, const Lut3D& lut);

} // namespace zelk::test
