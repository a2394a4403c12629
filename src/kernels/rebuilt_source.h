// Gives the pixels of the three-plane layout at full scale, where planes 1 and 2 have one site in every two by two
// samples of plane 0. Between the sites the colour follows plane 0, the guide, so that edges stay sharp.

#pragma once

#include "kernels/strip.h"

namespace zelk {

class RebuiltSource : public PairedStrip {
public:
    // The site phase is 0 to 3.
    RebuiltSource(const DecodedPlanes& planes, uint32_t sitePhase, float gradientFloor, int column);

    // All three values are whole numbers that fit their plane's samples.
    void load(int row, PixelStrip& pixels);

private:
    struct ColourPlane {
        const int16_t* samples;
        int siteRow, siteColumn; // in a two by two group
    };
    // Rows begin one place before the strip. A row is ordinary when no sum or difference of its values needs more than
    // 16 bits. That holds for every frame that a camera writes.
    struct GuideRow : SplitRow {
        bool isOrdinary;
    };
    struct alignas(32) SiteRow {
        HalfRow values;
        bool isOrdinary;
    };

    const GuideRow& guideRow(int row);
    const SiteRow& siteRow(int plane, int row);

    const DecodedPlanes& planes;
    const std::array<ColourPlane, 2> colourPlanes;
    const int16_t floor;
    RecentRows<GuideRow> guideRows;
    RecentRows<SiteRow> siteRows[2];
};

} // namespace zelk
