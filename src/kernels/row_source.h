// Where the inputs of a pixel come from when its place has no sample of its own in planes 1 and 2: colour planes
// rebuilt along the edges of plane 0, and the cells of the cell layouts. Output kernels and the reconstruction of whole
// planes call the same functions, so both give the same pixels.

#pragma once

#include "kernels/output_kernel.h"

#include <array>
#include <cstdint>

namespace zelk {

// Rows are worked on in strips of this many pixels.
constexpr int stripLength = 128;

// A frame's planes as the tile decoders leave them.
struct DecodedPlanes {
    const uint16_t* plane0;
    const int16_t* plane1;
    const int16_t* plane2;
    int stride; // samples in a row of plane 0
    int rows;   // of plane 0
};

// An anamorphic mode turns groups of plane rows into fewer output rows.
struct RowGroup {
    int planeRows;
    int outputRows;

    uint32_t squeeze(uint32_t rows) const { return rows / planeRows * outputRows; }
};
constexpr std::array<RowGroup, 6> rowGroups{{{1, 1}, {4, 3}, {3, 2}, {5, 3}, {9, 5}, {2, 1}}};

struct ColourSamples {
    int16_t plane1[stripLength];
    int16_t plane2[stripLength];
};

// Brightness and two colour differences of each pixel.
struct alignas(64) PixelStrip {
    float values[3][stripLength];
};

// The samples of three planes of the same size, row and column inside them.
void loadSamples(const DecodedPlanes& planes, int row, int column, PixelStrip& pixels);

// An output row of an anamorphic mode, 1 to 5, counted from the rectangle's first.
void loadSqueezed(
    const DecodedPlanes& planes, const OutputRect& rect, uint32_t mode, int outputRow, int column, PixelStrip& pixels);

// The rest give the pixels of a plane-0 row from a column on; both must lie inside plane 0. They return how many:
// stripLength, or one fewer when the column is the second of a pair. Pixels past the end of the row mean nothing.

// Planes 1 and 2 of the three-plane layout at full size, from half-size planes. The site phase is 0 to 3.
int rebuildColours(
    const DecodedPlanes& planes, uint32_t sitePhase, float gradientFloor, int row, int column, ColourSamples& samples);

// The samples of plane 0 with these colours.
int loadRebuilt(const OutputKernelParams& params, const DecodedPlanes& planes, int row, int column, PixelStrip& pixels);

// The inputs that belong to the samples of plane 0 of a cell layout.
int loadCells(const OutputKernelParams& params, const DecodedPlanes& planes, bool fullResolution, int row, int column,
    PixelStrip& pixels);

} // namespace zelk
