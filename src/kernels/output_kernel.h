// An output kernel does the last step of every picture: it turns one band of rows of a frame's decoded planes into
// finished pixels. There is one kernel for each frame layout, set of options and pixel format.

#pragma once

#include "kernels/params.h"

#include <array>
#include <cstdint>

namespace zelk {

struct OutputKernelFlags {
    static constexpr uint32_t HighlightRecovery = 1;
    static constexpr uint32_t Saturation = 2;
    static constexpr uint32_t FlipVertical = 4;
    static constexpr uint32_t Post3DLut = 8;
    static constexpr uint32_t GamutCompression = 16;
    static constexpr uint32_t ChromaRollOff = 32; // for the cell layouts only
    static constexpr uint32_t FullResolution = 64;
    static constexpr uint32_t Count = 128;
};

// Converts the plane rows from rect.y + bandIndex * bandRows on and writes only the output rows made from them, so
// bands of one frame may run at the same time. The rectangle may have any width and place. With an anamorphic mode,
// bandRows must be a multiple of the group's rows. Planes 1 and 2 have the size that they were decoded with, or that of
// plane 0 once they are reconstructed. The 3D LUT may be null for kernels without one.
using OutputKernel = void (*)(uint8_t* output, const OutputKernelParams* params, const uint16_t* plane0,
    const int16_t* plane1, const int16_t* plane2, const OutputRect* rect, uint16_t planeStride, uint16_t bandIndex,
    uint16_t bandRows, const float* lut3dData, uint32_t lut3dSize);

// The first table serves layout variant 0, the second all others.
using OutputKernelTable = std::array<OutputKernel, OutputKernelFlags::Count * outputFormats.size()>;
extern const OutputKernelTable ThreePlaneKernels;
extern const OutputKernelTable CellPlaneKernels;

// The format is an index into outputFormats.
inline OutputKernel outputKernelFor(bool cells, uint32_t flags, size_t format)
{
    return (cells ? CellPlaneKernels : ThreePlaneKernels)[flags * outputFormats.size() + format];
}

// Returns null for a format without a kernel.
OutputKernel selectOutputKernel(uint32_t layoutVariant, ZelkResourceFormat resourceFormat, uint32_t scaleIndex,
    const OutputKernelParams& params, bool flip, uint32_t lutSize);

} // namespace zelk
