// The colours between sites are defined in 16-bit integers that wrap and saturate. For ordinary values, floats give the
// same results with half the work.

#include "kernels/rebuilt_source.h"

#include "kernels/bounds.h"
#include "platform/numbers.h"

#include <bit>
#include <cmath>

namespace zelk {
namespace {

// The sites of plane 1 in each phase. Those of plane 2 lie diagonally opposite.
constexpr int phaseRows[]{1, 0, 1, 0}, phaseColumns[]{0, 1, 1, 0};

// Estimates the reciprocal to nine bits and refines it once. The last places differ from those of a division, and they
// decide how some samples are rounded, so don't replace it by one.
float reciprocal(float divisor)
{
    constexpr int nineBits = -1 << 15, tenthBit = 1 << 14;
    const float centre = std::bit_cast<float>((std::bit_cast<int>(divisor) & nineBits) | tenthBit);
    const float estimate = std::bit_cast<float>((std::bit_cast<int>(1 / centre) + tenthBit) & nineBits);
    return std::fma(-estimate, divisor, 2.0f) * estimate;
}

// A site and the guide there, for each pair of columns.
struct Site {
    const float* colour;
    const float* guide;
};

struct SixteenBits {
    static int wrap(int value) { return int16_t(value); }
    static int saturate(int value) { return std::clamp(value, -32768, 32767); }

    // Returns four times the colour between two sites, at the place where the guide lies between its values there.
    float between(const Site& first, const Site& second, const float* centre, int i) const
    {
        const int guide0 = wrap(int(first.guide[i])), guide1 = wrap(int(second.guide[i]));
        const int colour0 = int(first.colour[i]), colour1 = int(second.colour[i]);
        const int own = std::clamp(wrap(int(centre[i])), std::min(guide0, guide1), std::max(guide0, guide1));
        const int near = wrap(std::abs(wrap(own - guide0))), span = wrap(std::abs(wrap(guide1 - guide0)));
        const int product = wrap(2 * near - span) * wrap(2 * saturate(colour1 - colour0));
        const int divisor = std::max(span, floor);
        const int shift = divisor > 0 ? int(std::nearbyint(float(product) * reciprocal(float(divisor)))) : 0;
        return float(saturate(saturate(shift) + wrap(2 * saturate(colour0 + colour1))));
    }
    template <int bits>
    static float scaleDown(float sum)
    {
        return float(wrap(int(sum) + (1 << bits) / 2) >> bits);
    }

    int floor;
};

struct Ordinary {
    float between(const Site& first, const Site& second, const float* centre, int i) const
    {
        const float toFirst = centre[i] - first.guide[i], toSecond = centre[i] - second.guide[i];
        const float divisor = atLeast(std::abs(toFirst - toSecond), floor);
        const float step = second.colour[i] - first.colour[i];
        const float shift = (std::abs(toFirst) - std::abs(toSecond)) * (step + step) * reciprocal(divisor);
        return std::fma(2.0f, first.colour[i] + second.colour[i], std::nearbyint(shift));
    }
    template <int bits>
    static float scaleDown(float sum)
    {
        return std::floor(std::fma(sum, 1.0f / (1 << bits), 0.5f));
    }

    float floor; // at least 1
};

// What we need to rebuild the colours of one plane in a row of the strip.
struct Neighbourhood {
    const SplitRow &above, &own, &below;
    const float *upperSites, *lowerSites;
    bool hasSites; // the row itself has sites; upperSites and lowerSites are then the same
    int siteColumn;
};

template <class Arithmetic>
void rebuild(const Arithmetic arithmetic, const Neighbourhood& around, float* colours)
{
    const auto& [above, own, below, upper, lower, hasSites, siteColumn] = around;
    const int gap = 1 - siteColumn; // the column without sites
    const float* const gapGuide = own.from(gap + 1);
    float inGaps[stripPairs], inSiteColumns[stripPairs];
    const float* columns[2];
    columns[gap] = inGaps;
    if (hasSites) {
        const Site left{upper + gap, own.from(gap)}, right{upper + gap + 1, own.from(gap + 2)};
        for (int i = 0; i < stripPairs; ++i)
            inGaps[i] = Arithmetic::template scaleDown<2>(arithmetic.between(left, right, gapGuide, i));
        columns[siteColumn] = upper + 1;
    } else {
        const Site top{upper + 1, above.from(siteColumn + 1)}, bottom{lower + 1, below.from(siteColumn + 1)};
        const float* const guide = own.from(siteColumn + 1);
        for (int i = 0; i < stripPairs; ++i)
            inSiteColumns[i] = Arithmetic::template scaleDown<2>(arithmetic.between(top, bottom, guide, i));
        const Site topLeft{upper + gap, above.from(gap)}, topRight{upper + gap + 1, above.from(gap + 2)};
        const Site bottomLeft{lower + gap, below.from(gap)}, bottomRight{lower + gap + 1, below.from(gap + 2)};
        for (int i = 0; i < stripPairs; ++i)
            inGaps[i] = Arithmetic::template scaleDown<3>(arithmetic.between(topLeft, bottomRight, gapGuide, i) +
                                                          arithmetic.between(bottomLeft, topRight, gapGuide, i));
        columns[siteColumn] = inSiteColumns;
    }
    join(columns[0], columns[1], colours);
}

} // namespace

RebuiltSource::RebuiltSource(const DecodedPlanes& planes, uint32_t sitePhase, float gradientFloor, int column)
    : PairedStrip(column, 0),
      planes(planes),
      colourPlanes{{{planes.plane1, phaseRows[sitePhase & 3], phaseColumns[sitePhase & 3]},
          {planes.plane2, 1 - phaseRows[sitePhase & 3], 1 - phaseColumns[sitePhase & 3]}}},
      floor(int16_t(truncateToInteger<int>(gradientFloor)))
{
}

// Past the borders we mirror the guide. The colours are mirrored too, since siteRow repeats the nearest row of sites.
const RebuiltSource::GuideRow& RebuiltSource::guideRow(int row)
{
    const int inside = row < 0 ? 1 : row >= planes.rows ? row - 2 : row;
    return guideRows.get(inside, [&](GuideRow& guide) {
        uint16_t spare[2 * stripPairsAndMargin];
        const uint16_t* const samples =
            readPlaces(planes.plane0 + ptrdiff_t(inside) * planes.stride, start - 1, {0, planes.stride - 1}, spare);
        // In these two cases readPlaces has copied the samples to `spare`.
        if (start == 0) spare[0] = spare[2];
        if (const int end = planes.stride - start + 1; end < stripLength + 2) spare[end] = spare[end - 2];
        split(samples, guide, [](float sample) { return sample; });
        uint16_t bits = 0;
        for (size_t i = 0; i < std::size(spare); ++i) bits |= samples[i];
        guide.isOrdinary = bits < 32768;
    });
}

const RebuiltSource::SiteRow& RebuiltSource::siteRow(int plane, int row)
{
    const int inside = std::clamp(row, 0, planes.rows / 2 - 1), stride = planes.stride / 2;
    return siteRows[plane].get(inside, [&](SiteRow& sites) {
        int16_t spare[stripPairsAndMargin];
        const int16_t* const samples =
            readPlaces(colourPlanes[plane].samples + ptrdiff_t(inside) * stride, start / 2 - 1, {0, stride - 1}, spare);
        uint16_t bits = 0;
        for (int i = 0; i < stripPairsAndMargin; ++i) {
            sites.values[i] = samples[i];
            bits |= uint16_t(samples[i] + 2048);
        }
        sites.isOrdinary = bits < 4096;
    });
}

void RebuiltSource::load(int row, PixelStrip& pixels)
{
    const GuideRow &above = guideRow(row - 1), &own = guideRow(row), &below = guideRow(row + 1);
    join(own.from(1), own.from(2), pixels.values[0]);
    for (int plane = 0; plane < 2; ++plane) {
        const int fromFirstSites = row - colourPlanes[plane].siteRow;
        const SiteRow &upper = siteRow(plane, fromFirstSites >> 1), &lower = siteRow(plane, (fromFirstSites + 1) >> 1);
        const Neighbourhood around{above, own, below, upper.values.data(), lower.values.data(), fromFirstSites % 2 == 0,
            colourPlanes[plane].siteColumn};
        if (above.isOrdinary && own.isOrdinary && below.isOrdinary && upper.isOrdinary && lower.isOrdinary)
            rebuild(Ordinary{float(std::max<int>(floor, 1))}, around, pixels.values[1 + plane]);
        else
            rebuild(SixteenBits{floor}, around, pixels.values[1 + plane]);
    }
    dropLead(pixels);
}

} // namespace zelk
