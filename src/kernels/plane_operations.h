// Steps on whole planes that the instruction-set services offer to callers outside the library.

#pragma once

#include "kernels/output_kernel.h"

#include <cstdint>

namespace zelk {

// Planes 1 and 2 of the three-plane layout at full size, from the rectangle x, y, width, height of planes whose rows
// hold `width` samples. Outputs are packed in rows of whole groups of 16 samples.
void reconstructPlanes(const OutputKernelParams& params, const int32_t rectangle[4], uint32_t phase, uint32_t width,
    const int16_t* plane0, const int16_t* plane1, const int16_t* plane2, int16_t* output0, int16_t* output1,
    int16_t* output2);

// Packed planes of full size to packed linear channels. Takes whole groups of 8 samples.
void convertPlanesToRgb(const OutputKernelParams& params, uint32_t width, uint32_t height, const uint16_t* plane0,
    const int16_t* plane1, const int16_t* plane2, float* const outputs[3]);

// Gains, colour matrix and output table. Rows are whole groups of 8 samples here as well as there.
void applyColourMatrix(const OutputKernelParams& params, uint32_t width, uint32_t height, const float* const inputs[3],
    float* const outputs[3]);

uint16_t* blockBoundaryFilter(uint16_t* plane, uint32_t firstRow, uint32_t endRow, uint32_t firstColumn,
    uint32_t endColumn, uint32_t stride, const uint8_t* auxPlane, const uint8_t* edgeWeights);

} // namespace zelk
