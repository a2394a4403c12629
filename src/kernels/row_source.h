// Where the inputs of a pixel come from when its place has no sample of its own in planes 1 and 2: colour planes
// rebuilt along the edges of plane 0, and the cells of the cell layouts. Output kernels and the reconstruction of whole
// planes call the same functions, so both give the same pixels.

#pragma once

#include <cstdint>

namespace zelk {

struct OutputKernelParams;

/// The most pixels of a row that one call handles.
constexpr uint32_t stripLength = 64;

/// A frame's planes as the tile decoders leave them.
struct DecodedPlanes {
    const uint16_t* plane0;
    const int16_t* plane1;
    const int16_t* plane2;
    uint32_t stride; ///< samples in a row of plane 0
};

/// Brightness and two colour differences of each pixel.
struct alignas(64) PixelInputs {
    float values[3][stripLength];
};

/// Planes 1 and 2 of the three-plane layout at full size, from half-size planes. Row and column are those of plane 0;
/// the pixels must lie inside it.
void rebuildColourRow(const OutputKernelParams& params, const DecodedPlanes& planes, uint32_t row, uint32_t column,
    uint32_t count, int16_t* plane1, int16_t* plane2);

/// The inputs that belong to the plane-0 samples from this row and column on, for the cell layouts. The pixels must lie
/// inside plane 0.
void loadCellRow(const OutputKernelParams& params, const DecodedPlanes& planes, bool fullResolution, uint32_t row,
    uint32_t column, uint32_t count, PixelInputs& inputs);

} // namespace zelk
