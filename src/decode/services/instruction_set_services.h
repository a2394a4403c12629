// The kernels of the processor decoder for one family of vector instructions, and the choice among them for a frame.
// One set is built in; libraries may bring others.

#pragma once

#include "decode/tiles/tile_decode_job.h"
#include "kernels/output_kernel.h"
#include "kernels/reconstruction.h"

#include <cstdint>

namespace zelk {

struct FrameJobRequest;

// Smooths the upper edge of every 16 x 8 block in a rectangle, which is given in samples.
using BlockBoundaryFilter = uint16_t* (*)(uint16_t* plane, uint32_t firstRow, uint32_t endRow, uint32_t firstColumn,
    uint32_t endColumn, uint32_t stride, const uint8_t* auxPlane, const uint8_t* edgeWeights);

// Operations on whole planes for callers outside the frame job. Rectangles are x, y, width, height. The outputs are
// packed.
class InstructionSetKernels {
public:
    virtual ~InstructionSetKernels() = default;
    virtual void reconstructPlanes(const OutputKernelParams* params, const int32_t rectangle[4], uint32_t phase,
        uint32_t width, const int16_t* plane0, const int16_t* plane1, const int16_t* plane2, int16_t* output0,
        int16_t* output1, int16_t* output2) = 0;
    virtual void convertPlanesToRgb(const OutputKernelParams* params, const uint32_t rectangle[4],
        const uint16_t* plane0, const int16_t* plane1, const int16_t* plane2, float* red, float* green,
        float* blue) = 0;
    virtual void applyColourMatrix(const OutputKernelParams* params, const uint32_t rectangle[4], const float* input0,
        const float* input1, const float* input2, float* output0, float* output1, float* output2) = 0;
};

class InstructionSetServices {
public:
    virtual ~InstructionSetServices() = default;
    virtual uint32_t getId() = 0;
    virtual const char* getName() = 0;
    virtual InstructionSetKernels* getKernels() = 0;

    // Call it once for each frame, before selecting anything.
    virtual void prepareTileDecoding(DequantisationBlock& factors, uint32_t scaleIndex, const ZelkFrameHeader& header,
        const FrameJobRequest& request) = 0;
    // Returns null for a frame that no decoder can read.
    virtual TileDecoder selectTileDecoder(uint32_t jobFlags, uint32_t scaleIndex, const ZelkFrameHeader& header) = 0;
    // Returns null for a format without a kernel.
    virtual OutputKernel selectOutputKernel(uint32_t layoutVariant, ZelkResourceFormat resourceFormat,
        uint32_t scaleIndex, const OutputKernelParams& params, bool flip, uint32_t lutSize) = 0;
    virtual BlockBoundaryFilter getBlockBoundaryFilter() = 0;
    virtual ReconstructionDriver selectReconstructionDriver(uint32_t layoutVariant, uint32_t scaleIndex) = 0;

    // These do the same as those of getKernels().
    virtual void reconstructPlanes(const OutputKernelParams* params, const int32_t rectangle[4], uint32_t phase,
        uint32_t width, const int16_t* plane0, const int16_t* plane1, const int16_t* plane2, int16_t* output0,
        int16_t* output1, int16_t* output2) = 0;
    virtual void convertPlanesToRgb(const OutputKernelParams* params, const uint32_t rectangle[4],
        const uint16_t* plane0, const int16_t* plane1, const int16_t* plane2, float* red, float* green,
        float* blue) = 0;
    virtual void applyColourMatrix(const OutputKernelParams* params, const uint32_t rectangle[4], const float* input0,
        const float* input1, const float* input2, float* output0, float* output1, float* output2) = 0;
};

// Returns the built-in set, which is called "neon" on every processor. It lives as long as the library.
InstructionSetServices& neonInstructionSetServices();

} // namespace zelk
