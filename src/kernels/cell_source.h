// Gives the pixels of the cell layouts, where planes 1 and 2 have one colour difference for each cell of two by two
// samples of plane 0. All three values have passed the input curve.

#pragma once

#include "kernels/params.h"
#include "kernels/strip.h"

namespace zelk {

class CellSource : public PairedStrip {
public:
    CellSource(const OutputKernelParams& params, const DecodedPlanes& planes, bool fullResolution, int column);

    void load(int row, PixelStrip& pixels);

private:
    // A row of plane 0, beginning one column before the strip. Levels are counted from black and never fall below a
    // floor, since we divide by them.
    struct SampleRow {
        SplitRow brightness, levels;
    };
    // A row of cells: the differences of planes 1 and 2, and the level of plane 0 where each difference belongs.
    struct alignas(32) CellRow {
        HalfRow differences[2], levels[2];
    };

    const SampleRow& sampleRow(int row);
    const HalfRow& differenceRow(int plane, int row, int column);
    const CellRow& cellRow(int row);
    void loadFullScale(int row, PixelStrip& pixels);
    void loadReducedScale(int row, PixelStrip& pixels);
    void loadFullRows(int row, PixelStrip& pixels);

    const OutputKernelParams& params;
    const DecodedPlanes& planes;
    const bool fullResolution;
    RecentRows<SampleRow> sampleRows;
    alignas(32) RecentRows<HalfRow> differenceRows[2];
    RecentRows<CellRow> cellRows;
};

} // namespace zelk
