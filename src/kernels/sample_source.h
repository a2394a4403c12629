// Gives pixels from three planes of the same size, either their samples or rows resampled for an anamorphic mode.

#pragma once

#include "kernels/params.h"
#include "kernels/strip.h"

namespace zelk {

// Like every source, it gives the rows of the strip that begins at a column inside plane 0. Ignore pixels past the end
// of the row.
struct SampleSource {
    int width() const { return stripLength; }
    void load(int row, PixelStrip& pixels) const;

    const DecodedPlanes& planes;
    int column;
};

struct SqueezedSource {
    int width() const { return stripLength; }
    void load(int outputRow, PixelStrip& pixels) const; // outputRow counts from the top of the rectangle

    const DecodedPlanes& planes;
    const OutputRect& rect;
    uint32_t mode; // 1 to 5
    int column;
};

} // namespace zelk
