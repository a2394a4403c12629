// Operations on whole planes that the instruction-set services offer to callers outside the library.

#pragma once

#include "kernels/params.h"

#include <cstdint>

namespace zelk {

// Copies plane 0 of the three-plane layout and rebuilds planes 1 and 2 at its size. The rectangle is x, y, width,
// height, in planes whose rows hold `width` samples. The outputs are packed in rows of whole groups of 16 samples.
void reconstructPlanes(const OutputKernelParams& params, const int32_t rectangle[4], uint32_t phase, uint32_t width,
    const int16_t* plane0, const int16_t* plane1, const int16_t* plane2, int16_t* output0, int16_t* output1,
    int16_t* output2);

// Turns packed planes of full size into packed linear channels. A remainder of less than 8 samples is not converted.
void convertPlanesToRgb(const OutputKernelParams& params, uint32_t width, uint32_t height, const uint16_t* plane0,
    const int16_t* plane1, const int16_t* plane2, float* const outputs[3]);

// Applies the gains, the colour matrix and the output table. Rows are whole groups of 8 samples, in the inputs and in
// the outputs.
void applyColourMatrix(const OutputKernelParams& params, uint32_t width, uint32_t height, const float* const inputs[3],
    float* const outputs[3]);

uint16_t* blockBoundaryFilter(uint16_t* plane, uint32_t firstRow, uint32_t endRow, uint32_t firstColumn,
    uint32_t endColumn, uint32_t stride, const uint8_t* auxPlane, const uint8_t* edgeWeights);

} // namespace zelk
