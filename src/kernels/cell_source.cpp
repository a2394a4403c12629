// Each pixel takes the colour differences of the cells around it, in proportion to its own level and theirs.

#include "kernels/cell_source.h"

#include "kernels/bounds.h"
#include "kernels/input_curve.h"

#include <cmath>

namespace zelk {
namespace {

// True for layout variant 1 at its smallest scale, where planes 1 and 2 have as many rows as plane 0.
bool hasFullRows(const OutputKernelParams& params, bool fullResolution)
{
    return !fullResolution && params.colourSubsampleY == 1;
}

template <int size>
void loadBrightness(const OutputKernelParams& params, const uint16_t* row, int place, Places places, SplitRow& values)
{
    // readPlaces may return a pointer into this array, so it has to live until split is done.
    uint16_t spare[2 * stripPairsAndMargin];
    split(readPlaces<size>(row, place, places, spare), values, InputCurve(params));
}

void findLevels(const OutputKernelParams& params, const SplitRow& brightness, SplitRow& levels)
{
    const float black = params.inputLevel0, floor = params.gradientFloor;
    // With black at 512 and a floor of 16, brightness 500 gives 16 and 1000 gives 488. A value
    // depends only on its own place, so cellRow can pass the same row as input and output.
    for (int column = 0; column < 2; ++column)
        for (int i = 0; i < stripPairsAndMargin; ++i)
            levels.columns[column][i] = atLeast(brightness.columns[column][i] - black, floor);
}

void loadDifferences(const OutputKernelParams& params, const int16_t* row, int place, Places places, HalfRow& values)
{
    const InputCurve curve(params);
    const float constant = curve.constant - params.curveColourOffset;
    int16_t spare[stripPairsAndMargin];
    const int16_t* const samples = readPlaces(row, place, places, spare);
    for (int i = 0; i < stripPairsAndMargin; ++i) {
        // The magnitude is counted from the knee in steps of 4, so it always falls on the
        // quadratic part: with the knee at 100, sample -10 is evaluated at 140. The sample is a
        // float before std::abs, so -32768 is no special case.
        const float sample = samples[i], onCurve = std::fma(4.0f, std::abs(sample), curve.knee);
        const float value = std::fma(std::fma(curve.quadratic, onCurve, curve.linear), onCurve, constant);
        // Halves the result and gives it back the sign that std::abs removed.
        values[i] = std::copysign(0.5f, sample) * value;
    }
}

const int16_t* colourRow(const DecodedPlanes& planes, int plane, int row)
{
    // The stride counts samples of plane 0; a row of plane 1 or 2 has half as many.
    return (plane == 0 ? planes.plane1 : planes.plane2) + ptrdiff_t(row) * (planes.stride / 2);
}

// Returns the whole cells along one direction of a plane 0 of this size, counted from the crop's first cell.
Places wholeCells(int size, uint32_t origin, uint32_t chromaOrigin)
{
    const int first = int(origin), chromaFirst = int(chromaOrigin);
    // A cell must lie inside both plane 0 and the colour plane, hence the minima. For size 100,
    // origin 9 and colour origin 4, the cells run from -4 to 44; cell 45 would need sample 100.
    // Negative numbers are cells before the crop.
    return {-std::min(first / 2, chromaFirst), std::min((size - 2 - first) >> 1, size / 2 - 1 - chromaFirst)};
}

} // namespace

CellSource::CellSource(const OutputKernelParams& params, const DecodedPlanes& planes, bool fullResolution, int column)
    : PairedStrip(column, hasFullRows(params, fullResolution) ? 0 : int(params.planeRect.x) + !fullResolution),
      params(params),
      planes(planes),
      fullResolution(fullResolution)
{
}

void CellSource::load(int row, PixelStrip& pixels)
{
    const SplitRow& brightness = sampleRow(row).brightness;
    // The row begins one column before the strip, so its samples 1 and 2 are the strip's first two
    // pixels.
    join(brightness.from(1), brightness.from(2), pixels.values[0]);
    if (fullResolution)
        loadFullScale(row, pixels);
    else if (hasFullRows(params, fullResolution))
        loadFullRows(row, pixels);
    else
        loadReducedScale(row, pixels);
    // The loaders fill whole pairs from `start` on, so the lead can only go once all three values
    // are in place.
    dropLead(pixels);
}

const CellSource::SampleRow& CellSource::sampleRow(int row)
{
    // Callers may ask for the row above the first or below the last and get the edge row. Clamping
    // before the lookup lets such rows share one entry.
    const int inside = std::clamp(row, 0, planes.rows - 1);
    return sampleRows.get(inside, [&](SampleRow& samples) {
        loadBrightness<1>(params, planes.plane0 + ptrdiff_t(inside) * planes.stride, start - 1, {0, planes.stride - 1},
            samples.brightness);
        findLevels(params, samples.brightness, samples.levels);
    });
}

// Rows are kept by their number alone, so always ask for a plane from the same column on.
const HalfRow& CellSource::differenceRow(int plane, int row, int column)
{
    // The row is not clamped here; loadFullScale does that before it calls.
    return differenceRows[plane].get(row, [&](HalfRow& differences) {
        loadDifferences(params, colourRow(planes, plane, row), column, {0, planes.stride / 2 - 1}, differences);
    });
}

const CellSource::CellRow& CellSource::cellRow(int row)
{
    const PlaneRect &rect = params.planeRect, &chroma = params.chromaPlaneRect;
    // The row counts cells from the crop's first one and may lie outside the plane; the nearest
    // whole cell then stands in.
    const int inside = wholeCells(planes.rows, rect.y, chroma.y).nearest(row);
    return cellRows.get(inside, [&](CellRow& cells) {
        const Places columns = wholeCells(planes.stride, rect.x, chroma.x);
        const int column = (start - 1 - int(rect.x)) / 2;
        SplitRow levels[2];
        for (int i = 0; i < 2; ++i) {
            // Cell row n covers the rows 2n and 2n + 1 of plane 0, counted from the crop.
            const uint16_t* const samples = planes.plane0 + ptrdiff_t(int(rect.y) + 2 * inside + i) * planes.stride;
            loadBrightness<2>(params, samples + rect.x, column, columns, levels[i]);
            findLevels(params, levels[i], levels[i]);
        }
        const auto& [upper, lower] = levels;
        for (int plane = 0; plane < 2; ++plane) {
            loadDifferences(params, colourRow(planes, plane, int(chroma.y) + inside) + chroma.x, column, columns,
                cells.differences[plane]);
            const auto weights = plane == 0 ? params.cellWeightsA : params.cellWeightsB;
            // Estimates plane 0 at the spot where the colour difference belongs. Weights 16 to 19
            // stand in the order lower left, lower right, upper right, upper left, the same as in
            // loadReducedScale, which uses 0 to 15.
            for (int i = 0; i < stripPairsAndMargin; ++i)
                cells.levels[plane][i] = weights[17] * lower.columns[1][i] + weights[16] * lower.columns[0][i] +
                                         weights[18] * upper.columns[1][i] + weights[19] * upper.columns[0][i];
        }
    });
}

// At full scale, a difference of plane 1 belongs to the first sample of its cell and a difference of plane 2 to the
// last. The other samples take theirs from the nearest two or four.
void CellSource::loadFullScale(int row, PixelStrip& pixels)
{
    const int x = int(params.planeRect.x), y = int(params.planeRect.y);
    // Taking lowerRow off makes the halving below exact: with y = 10, row 13 is the lower row of
    // cell row (13 - 1 - 10) / 2 = 1.
    const bool lowerRow = (row - y) & 1;
    const int chromaRow = int(params.chromaPlaneRect.y) + (row - lowerRow - y) / 2;
    const int chromaColumn = int(params.chromaPlaneRect.x) + (start - x) / 2;

    // The rows begin at start - 1, so ownOdd[i] lies left of ownEven[i] and ownOdd[i + 1] right of
    // it. These references are used together, so RecentRows must keep at least three rows.
    const auto& [upperOdd, upperEven] = sampleRow(row - 1).levels.columns;
    const auto& [ownOdd, ownEven] = sampleRow(row).levels.columns;
    const auto& [lowerOdd, lowerEven] = sampleRow(row + 1).levels.columns;
    // For plane 2 we begin one cell further up and left.
    const auto sites = [&](int plane, int below) -> const HalfRow& {
        // Because of the shift for plane 2, its entry i + 1 is the cell that holds pixels 2i and
        // 2i + 1.
        return differenceRow(
            plane, std::clamp(chromaRow - plane + below, 0, planes.rows / 2 - 1), chromaColumn - plane);
    };
    const HalfRow &upper1 = sites(0, 0), &lower2 = sites(1, 1);

    auto& [brightness, plane1, plane2] = pixels.values;
    if (lowerRow) {
        const HalfRow& lower1 = sites(0, 1);
        ZELK_INDEPENDENT_ROUNDS
        for (int i = 0; i < stripPairs; ++i) {
            // Scales the neighbours' differences by level: with differences 10 and 30 at levels
            // 100 and 300, a pixel of level 200 gets 200 * 40 / 400 = 20.
            plane1[2 * i] = ownEven[i] * (lower1[i] + upper1[i]) / (lowerEven[i] + upperEven[i]);
            plane1[2 * i + 1] = ownOdd[i + 1] * (upper1[i] + upper1[i + 1] + lower1[i] + lower1[i + 1]) /
                                ((lowerEven[i] + upperEven[i]) + (upperEven[i + 1] + lowerEven[i + 1]));
            plane2[2 * i] = ownEven[i] * (lower2[i + 1] + lower2[i]) / (ownOdd[i + 1] + ownOdd[i]);
            // This sample is the site of plane 2 itself, so the difference is taken unchanged.
            plane2[2 * i + 1] = lower2[i + 1];
        }
    } else {
        const HalfRow& upper2 = sites(1, 0);
        ZELK_INDEPENDENT_ROUNDS
        for (int i = 0; i < stripPairs; ++i) {
            plane1[2 * i] = upper1[i];
            plane1[2 * i + 1] = ownOdd[i + 1] * (upper1[i] + upper1[i + 1]) / (ownEven[i + 1] + ownEven[i]);
            // The float sums are grouped on purpose of order: regrouping them can change the last
            // bits of the result.
            plane2[2 * i] = ownEven[i] * ((lower2[i + 1] + upper2[i + 1]) + (upper2[i] + lower2[i])) /
                            ((lowerOdd[i + 1] + lowerOdd[i]) + (upperOdd[i] + upperOdd[i + 1]));
            plane2[2 * i + 1] = ownOdd[i + 1] * (lower2[i + 1] + upper2[i + 1]) / (lowerOdd[i + 1] + upperOdd[i + 1]);
        }
    }
}

// At reduced scale, a pixel lies near the corner where four cells meet and takes a weighted share of each.
void CellSource::loadReducedScale(int row, PixelStrip& pixels)
{
    // Pixels are grouped around the corners between cells, which shifts the count by one row. With
    // y = 4, row 8 gives fromCrop 3: the lower row at the corner between cell rows 1 and 2.
    const int fromCrop = row - 1 - int(params.planeRect.y), lowerRow = fromCrop & 1;
    const CellRow &upperCells = cellRow(fromCrop >> 1), &lowerCells = cellRow((fromCrop >> 1) + 1);
    const SplitRow& levels = sampleRow(row).levels;
    for (int plane = 0; plane < 2; ++plane) {
        const HalfRow &upper = upperCells.differences[plane], &lower = lowerCells.differences[plane];
        const HalfRow &upperLevels = upperCells.levels[plane], &lowerLevels = lowerCells.levels[plane];
        float weights[2][4];
        // Eight weights belong to a pixel row, four for the pixel left of the corner and four for
        // the one right of it.
        std::memcpy(weights, &(plane == 0 ? params.cellWeightsA : params.cellWeightsB)[8 * lowerRow], sizeof weights);
        ZELK_INDEPENDENT_ROUNDS
        for (int i = 0; i < stripPairs; ++i)
            for (int j = 0; j < 2; ++j) {
                const auto [lowerLeft, lowerRight, upperRight, upperLeft] = weights[j];
                const float difference = std::fma(upperLeft, upper[i],
                    std::fma(upperRight, upper[i + 1], std::fma(lowerRight, lower[i + 1], lowerLeft * lower[i])));
                // Levels get the same weights as the differences, so the weights' sum cancels in
                // the division and need not be 1.
                const float level = lowerLeft * lowerLevels[i] + lowerRight * lowerLevels[i + 1] +
                                    upperRight * upperLevels[i + 1] + upperLeft * upperLevels[i];
                pixels.values[1 + plane][2 * i + j] = difference * levels.from(1 + j)[i] / level;
            }
    }
}

// Here each colour sample belongs to two pixels of its row.
void CellSource::loadFullRows(int row, PixelStrip& pixels)
{
    const SplitRow& levels = sampleRow(row).levels;
    const float *even = levels.from(1), *odd = levels.from(2);
    for (int plane = 0; plane < 2; ++plane) {
        const HalfRow& differences = differenceRow(plane, row, start / 2);
        for (int i = 0; i < stripPairs; ++i) {
            // Measured against the mean of the pair, the two results average to the stored
            // difference: levels 100 and 300 with difference 20 give 10 and 30.
            const float level = 0.5f * (even[i] + odd[i]);
            pixels.values[1 + plane][2 * i] = differences[i] * even[i] / level;
            pixels.values[1 + plane][2 * i + 1] = differences[i] * odd[i] / level;
        }
    }
}

} // namespace zelk
