/*
 * Derives from the frame header the factor of each coefficient and the amplitudes of the dither.
 * The step tables come either from the header or from the constants here, and buildDequantTables
 * scales them by the quality and hands them to fillFactors, which reorders them and converts them
 * to fixed point. fillDitherAmplitudes writes another member of the same block and needs nothing
 * from the factors, so the two can run in either order.
 */
#include "decode/tiles/dequantisation.h"

#include "decode/tiles/coefficient_layout.h"
#include "platform/numbers.h"

#include <algorithm>
#include <cmath>

namespace zelk {
namespace {

template <size_t size>
using Steps = std::array<uint16_t, size>;

template <size_t size>
constexpr Steps<size> flat(uint16_t step, size_t used = size)
{
    // Entries from used onwards stay zero, and a zero step gives a zero factor.
    Steps<size> steps{};
    std::fill_n(steps.begin(), used, step);
    return steps;
}

constexpr Steps<64> flat8x8 = flat<64>(33);
constexpr Steps<32> flat8x4 = flat<32>(33);
constexpr Steps<144> flat12x12 = flat<144>(50);
constexpr Steps<72> flat12x6 = flat<72>(50);
constexpr Steps<72> flat12x6Cells = flat<72>(35);

// At half scale, blocks of 12 x 6 are read as 8 x 8. The two rows of zeros drop the frequencies that don't exist.
constexpr Steps<96> flat12x8 = flat<96>(35, 72);

// clang-format off
constexpr Steps<64> shaped8x8{
    38, 34, 33, 46, 64, 64, 64, 64,
    38, 38, 42, 52, 64, 64, 64, 64,
    42, 40, 46, 64, 64, 64, 64, 84,
    42, 48, 62, 64, 64, 64, 84, 84,
    50, 62, 64, 64, 64, 84, 84, 84,
    64, 64, 64, 64, 84, 84, 84, 84,
    64, 64, 64, 84, 84, 84, 84, 84,
    64, 64, 84, 84, 84, 84, 84, 84};
constexpr Steps<32> shaped8x4{
    36, 33, 36, 44, 50, 68, 80, 80,
    36, 36, 38, 50, 70, 80, 80, 80,
    38, 38, 52, 72, 80, 80, 80, 80,
    44, 54, 74, 80, 80, 80, 80, 80};
constexpr Steps<144> shaped12x12{
    57, 53, 50, 50, 62, 77, 96, 96, 96, 96, 96, 96,
    57, 56, 56, 59, 69, 81, 96, 96, 96, 96, 96, 96,
    59, 57, 60, 65, 77, 87, 96, 96, 96, 96, 102, 105,
    63, 60, 63, 69, 87, 96, 96, 96, 96, 96, 116, 126,
    63, 66, 74, 84, 92, 96, 96, 96, 102, 116, 122, 126,
    66, 74, 83, 93, 95, 96, 96, 102, 113, 126, 126, 126,
    75, 87, 93, 96, 96, 96, 96, 116, 126, 126, 126, 126,
    89, 93, 95, 96, 96, 102, 116, 122, 126, 126, 126, 126,
    96, 96, 96, 96, 102, 113, 126, 126, 126, 126, 126, 126,
    96, 96, 96, 96, 116, 126, 126, 126, 126, 126, 126, 126,
    96, 96, 102, 116, 122, 126, 126, 126, 126, 126, 126, 126,
    96, 96, 105, 126, 126, 126, 126, 126, 126, 126, 126, 126};
constexpr Steps<72> shaped12x6{
    54, 51, 51, 54, 62, 69, 75, 92, 108, 120, 120, 120,
    54, 53, 53, 56, 66, 80, 95, 107, 116, 120, 120, 120,
    54, 54, 57, 63, 78, 93, 110, 116, 120, 120, 120, 120,
    57, 57, 63, 78, 98, 111, 120, 120, 120, 120, 120, 120,
    63, 69, 81, 99, 110, 117, 120, 120, 120, 120, 120, 120,
    66, 75, 90, 111, 117, 120, 120, 120, 120, 120, 120, 120};
// Only 72 of the 96 entries are listed. The others are zero, which drops the last two rows as in
// flat12x8.
constexpr Steps<96> shaped12x8{
    40, 37, 35, 35, 43, 54, 68, 68, 68, 68, 68, 68,
    42, 41, 43, 46, 56, 63, 68, 68, 68, 68, 74, 77,
    45, 49, 55, 62, 66, 68, 68, 70, 75, 85, 87, 89,
    59, 64, 66, 68, 68, 70, 76, 84, 89, 89, 89, 89,
    68, 68, 68, 68, 80, 87, 89, 89, 89, 89, 89, 89,
    68, 68, 74, 89, 89, 89, 89, 89, 89, 89, 89, 89};
constexpr Steps<72> shaped12x6Cells{
    38, 36, 36, 38, 43, 49, 53, 65, 76, 85, 85, 85,
    38, 37, 37, 39, 47, 56, 67, 75, 82, 85, 85, 85,
    38, 38, 40, 45, 55, 66, 77, 82, 85, 85, 85, 85,
    40, 40, 45, 55, 69, 78, 85, 85, 85, 85, 85, 85,
    45, 49, 57, 70, 77, 83, 85, 85, 85, 85, 85, 85,
    47, 53, 64, 78, 83, 85, 85, 85, 85, 85, 85, 85};
// clang-format on

using TablePair = std::array<const uint16_t*, 2>; // a flat and a shaped table
// The last pair is null, so block mode 3 yields no table here or in halfPlaneTables.
constexpr std::array<TablePair, 4> fullPlaneTables{{{flat8x8.data(), shaped8x8.data()},
    {flat12x12.data(), shaped12x12.data()}, {flat12x8.data(), shaped12x8.data()}, {}}};
constexpr std::array<TablePair, 4> halfPlaneTables{{{flat8x4.data(), shaped8x4.data()},
    {flat12x6.data(), shaped12x6.data()}, {flat12x6Cells.data(), shaped12x6Cells.data()}, {}}};

// Takes the lowest frequencies from a table in rows and writes their factors in columns.
void fillFactors(std::array<uint32_t, 144>& factors, const uint16_t* steps, size_t stepsInRow, BlockSize shape,
    float scale, uint16_t dcLimit)
{
    // Vertical frequencies become neighbours: with 8 steps in a row and 8 rows in the block, u = 2
    // and v = 1 read step 10 and write factor 17. Entries beyond the shape keep their old
    // contents.
    for (size_t u = 0; u < shape.columns; ++u) {
        for (size_t v = 0; v < shape.rows; ++v) {
            // Steps count as signed 16-bit numbers, so a header step of 0xFFFF acts as -1.
            float factor = scale * float(int16_t(steps[stepsInRow * v + u]));
            // Only the lowest frequency is capped. Limit and scale both count in 1/32: at scale
            // 1.0 a step of 33 gives 33.0, but a limit of 640 lowers that to 20.0, stored as
            // 1310720.
            if (u == 0 && v == 0) factor = std::min(float(dcLimit) * 0.03125f, factor);
            factors[shape.rows * u + v] = uint32_t(truncateToInteger<int32_t>(factor * 65536.0f));
        }
    }
}

} // namespace

const uint16_t* fullPlaneQuantTable(const ZelkFrameHeader& header)
{
    // Only layout variant 0 uses the steps in the header. For the others, bit 1 of
    // quantTableSelect chooses between flat and shaped, and for the half-size planes bit 5 does.
    if (header.layoutVariant == 0) return header.quantTable64.data();
    return fullPlaneTables[header.blockMode()][header.quantTableSelect >> 1 & 1];
}

const uint16_t* halfPlaneQuantTable(const ZelkFrameHeader& header)
{
    if (header.layoutVariant == 0) return header.quantTable32.data();
    return halfPlaneTables[header.blockMode()][header.quantTableSelect >> 5 & 1];
}

void buildDequantTables(DequantisationBlock& block, uint32_t scaleIndex, const ZelkFrameHeader& header)
{
    const BlockShapes shapes = blockShapes(header.layoutVariant, scaleIndex);
    const float quality = float(header.quality + 4);
    // Half the quality, rounded to the nearest whole number with halves going up, but at least 4.
    // A header quality of 9 gives 13 and 7, while 0 gives 4 for both planes.
    const float halfQuality = std::max(std::floor(quality * 0.5f + 0.5f), 4.0f);
    // The row length comes from the header alone and not from the scale. A smaller shape therefore
    // takes the low-frequency corner of the full table.
    fillFactors(block.fullPlaneFactors, fullPlaneQuantTable(header), blockSizePair(header).columns / 2, shapes.full,
        quality * 0.03125f, header.dcQuantLimitFullPlane);
    fillFactors(block.halfPlaneFactors, halfPlaneQuantTable(header), subBlockSizePair(header).columns, shapes.half,
        halfQuality * 0.03125f, header.dcQuantLimitHalfPlane);
}

void fillDitherAmplitudes(DequantisationBlock& block, const ZelkFrameHeader& header, bool dither)
{
    const auto amplitude = [dither](uint16_t level, float scale) {
        // Without dither all amplitudes are zero, and the noise computed from them is zero too.
        return dither ? int16_t(uint16_t(float(level) * scale)) : int16_t(0);
    };
    // A is twice the truncated a, so it is always even. A level of 100 gives a = 33 and A = 66,
    // and the same level gives b = 67. TileDither scales the bytes of row 4 by half as much, so b
    // ends up about as strong as a.
    const int16_t a = amplitude(header.ditherLevelFullPlane, 0.336134464f), A = int16_t(2 * a);
    const int16_t b = amplitude(header.ditherLevelHalfPlane, 0.672268927f);
    block.ditherAmplitudes = {{{A, A, A, A, a, a, a, a}, {A, A, A, A, a, a, a, a}, {A, A, A, a, a, a, a, A},
        {a, a, a, a, a, A, a, A}, {b, b, b, b, b, b, b, b}, {}, {A, A, A, A, A, A, a, a}, {a, A, A, A, A, A, A, A},
        {A, A, A, A, a, a, a, a}, {A, A, A, A, A, A, a, a}, {A, A, a, a, A, A, A, A}, {a, a, a, a, a, a, a, a}}};
}

} // namespace zelk
