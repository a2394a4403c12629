// Gathers the inputs of a strip of pixels. The loops always run over whole strips, which makes vector code without a
// remainder; only copyPlaces knows where a plane ends.

#include "kernels/row_source.h"

#include "kernels/input_curve.h"
#include "platform/numbers.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <limits>

namespace zelk {
namespace {

constexpr int pairs = stripLength / 2;
constexpr int margin = 8; // whole vectors for loops that reach a place or two beyond the strip

// Rows, columns or cells of a plane that may be read. What lies outside repeats the nearest one.
struct Bounds {
    int first;
    int last;
    int nearest(int place) const { return std::clamp(place, first, last); }
};

// Copies places of `size` samples each from a row.
template <int size, int count, class Sample>
void copyPlaces(const Sample* row, int place, Bounds bounds, Sample* copy)
{
    if (place >= bounds.first && place + count - 1 <= bounds.last) {
        std::memcpy(copy, row + place * size, sizeof(Sample) * size * count);
        return;
    }
    for (int i = 0; i < count; ++i)
        std::memcpy(copy + i * size, row + bounds.nearest(place + i) * size, sizeof(Sample) * size);
}

template <class Sample>
void loadPlane(const Sample* plane, int stride, int row, int column, float* values)
{
    Sample samples[stripLength];
    copyPlaces<1, stripLength>(plane + ptrdiff_t(row) * stride, column, {0, stride - 1}, samples);
    std::copy_n(samples, stripLength, values);
}

// An output row of a group: plane rows from `first` on, counted from the group's first, with weights in 1 / 100,000.
struct SqueezedRow {
    int first;
    std::array<int, 8> weights;
};
constexpr std::array<std::array<SqueezedRow, 5>, 5> squeezedRows{{
    {{{-2, {-2930, 7389, 72023, 29642, -6124}}, {-1, {-319, -4450, 54769, 54769, -4450, -319}},
        {1, {-6124, 29642, 72023, 7389, -2930}}}},
    {{{-2, {-4204, 9304, 62324, 37838, -4747, -515}}, {-1, {-515, -4747, 37838, 62324, 9304, -4204}}}},
    {{{-2, {-4731, 10527, 54727, 42108, 0, -2632}}, {-1, {-674, -4665, 25686, 59307, 25686, -4665, -674}},
        {1, {-2632, 0, 42108, 54727, 10527, -4731}}}},
    {{{-2, {-185, -4701, 11127, 49610, 43428, 4750, -4029}}, {0, {-776, -4509, 18818, 53647, 35737, 0, -2917}},
        {2, {-1739, -3043, 27262, 55039, 27262, -3043, -1739}}, {4, {-2917, 0, 35737, 53647, 18818, -4509, -776}},
        {6, {-4029, 4750, 43428, 49610, 11127, -4701, -185}}}},
    {{{-3, {-886, -4194, 11650, 43430, 43430, 11650, -4194, -886}}}},
}};

template <class Sample>
void squeeze(const Sample* const (&rows)[8], const SqueezedRow& squeezed, int column, Bounds columns, float* values)
{
    std::fill_n(values, stripLength, -0.0f); // adding a product to it only rounds the product
    for (size_t i = 0; i < squeezed.weights.size(); ++i) {
        if (squeezed.weights[i] == 0) continue;
        Sample samples[stripLength];
        copyPlaces<1, stripLength>(rows[i], column, columns, samples);
        const float weight = float(squeezed.weights[i]) / 100'000;
        for (int j = 0; j < stripLength; ++j) values[j] = std::fma(weight, float(samples[j]), values[j]);
    }
    using Limits = std::numeric_limits<Sample>;
    for (int j = 0; j < stripLength; ++j)
        values[j] = atMost(atLeast(std::nearbyint(values[j]), Limits::min()), Limits::max());
}

// Values of a row from some column on, apart for every second column.
template <class Value>
struct SplitRow {
    Value columns[2][pairs + margin];

    // The first of the values at a column and every second one after it.
    const Value* from(int column) const { return columns[column & 1] + column / 2; }
};

// Joins the values of even and odd columns, from column `lead` on.
template <class Value>
void join(const Value (&columns)[2][pairs], int lead, Value* row)
{
    Value joined[stripLength];
    for (int i = 0; i < pairs; ++i) {
        joined[2 * i] = columns[0][i];
        joined[2 * i + 1] = columns[1][i];
    }
    std::memcpy(row, joined + lead, sizeof(Value) * (stripLength - lead));
}

int wrap(int value)
{
    return int16_t(value);
}
int saturate(int value)
{
    return std::clamp(value, -32768, 32767);
}

// An estimate of nine bits and one step of refinement. It differs from a division in the last places, which decides
// how some samples are rounded.
float reciprocal(int divisor)
{
    const float value = float(divisor);
    const int bits = std::bit_cast<int>(value), exponent = bits & 255 << 23;
    const int centre = 2 * (256 + (bits >> 15 & 255)) + 1;
    const int mantissa = (int(0x1p19f / float(centre)) + 1) >> 1;
    const float estimate = float(mantissa) * std::bit_cast<float>((245 << 23) - exponent);
    return std::fma(-estimate, value, 2.0f) * estimate;
}

int16_t magnitude(int16_t value)
{
    return int16_t(value < 0 ? -value : value);
}

// Four times the colours between pairs of sites, at the places where the guide, plane 0, stands between its values
// there. What fits 16 bits is done in a loop of its own, with twice as many values in a vector.
void interpolate(const int16_t* guide0, const int16_t* guide1, const int16_t* centre, const int16_t* site0,
    const int16_t* site1, int16_t floor, int16_t (&colours)[pairs])
{
    int16_t factors[pairs], divisors[pairs];
    for (int i = 0; i < pairs; ++i) {
        const int16_t first = guide0[i], second = guide1[i], own = centre[i];
        const int16_t low = std::min(first, second), high = std::max(first, second);
        const int16_t between = std::min(std::max(own, low), high);
        const int16_t near = magnitude(int16_t(between - first)), span = magnitude(int16_t(second - first));
        factors[i] = int16_t(2 * near - span);
        divisors[i] = std::max(span, floor);
    }
    for (int i = 0; i < pairs; ++i) {
        const int product = factors[i] * wrap(2 * saturate(site1[i] - site0[i])), divisor = divisors[i];
        const int shift = int(std::nearbyint(float(product) * reciprocal(std::max(divisor, 1))));
        colours[i] = int16_t(saturate((divisor > 0 ? saturate(shift) : 0) + wrap(2 * saturate(site0[i] + site1[i]))));
    }
}

using Guide = std::array<SplitRow<int16_t>, 3>; // above, at and below the strip, from one column before it on

// The rows of sites above and below the strip, from one site before it on; the same row when the strip has sites
// itself.
struct Sites {
    const int16_t* upper;
    const int16_t* lower;
    int column;
};

void rebuildPlane(const Guide& guide, const Sites& sites, int16_t floor, int16_t (&samples)[2][pairs])
{
    const int16_t *upper = sites.upper, *lower = sites.lower;
    for (int column = 0; column < 2; ++column) {
        int16_t* const out = samples[column];
        const int16_t* const centre = guide[1].from(column + 1);
        int16_t colours[pairs];
        if (column == sites.column && upper == lower) {
            std::copy_n(upper + 1, pairs, out);
        } else if (column == sites.column || upper == lower) {
            const bool vertical = column == sites.column;
            const int16_t *first = vertical ? guide[0].from(column + 1) : guide[1].from(column),
                          *second = vertical ? guide[2].from(column + 1) : guide[1].from(column + 2),
                          *site0 = vertical ? upper + 1 : upper + column, *site1 = vertical ? lower + 1 : site0 + 1;
            interpolate(first, second, centre, site0, site1, floor, colours);
            for (int i = 0; i < pairs; ++i) out[i] = int16_t(int16_t(colours[i] + 2) >> 2);
        } else {
            int16_t rising[pairs];
            interpolate(guide[0].from(column), guide[2].from(column + 2), centre, upper + column, lower + column + 1,
                floor, colours);
            interpolate(guide[2].from(column), guide[0].from(column + 2), centre, lower + column, upper + column + 1,
                floor, rising);
            for (int i = 0; i < pairs; ++i) out[i] = int16_t(int16_t(colours[i] + rising[i] + 4) >> 3);
        }
    }
}

// The input curve with what the cell layouts need beside it.
struct CellCurve : InputCurve {
    float black, floor, kneeValue;

    explicit CellCurve(const OutputKernelParams& params)
        : InputCurve(params),
          black(params.inputLevel0),
          floor(params.gradientFloor),
          kneeValue(params.curveColourOffset)
    {
    }

    float level(float brightness) const { return atLeast(brightness - black, floor); }

    float difference(float sample) const
    {
        const float place = std::abs(4 * sample) + knee;
        const float value = std::fma(std::fma(quadratic, place, linear), place, constant - kneeValue);
        return (sample < 0 ? -0.5f : 0.5f) * value;
    }
};

// A strip of a cell layout, from the first column of a pair on.
struct CellStrip {
    CellStrip(const OutputKernelParams& params, const DecodedPlanes& planes, int row, int column)
        : params(params), planes(planes), curve(params), row(row), column(column)
    {
    }

    const OutputKernelParams& params;
    const DecodedPlanes& planes;
    const CellCurve curve;
    const int row, column;

    float brightness[2][pairs];     // of the first and the second column of each pair
    float differences[2][2][pairs]; // the same of planes 1 and 2
};

using Levels = SplitRow<float>;
using Differences = std::array<float, pairs + margin>;

// `size` 1 counts in samples, 2 in cells.
template <int size>
Levels loadLevels(const CellStrip& strip, int row, int start, int place, Bounds places)
{
    constexpr int count = 2 * (pairs + margin);
    uint16_t samples[count];
    copyPlaces<size, count / size>(
        strip.planes.plane0 + ptrdiff_t(row) * strip.planes.stride + start, place, places, samples);
    Levels levels;
    for (int i = 0; i < count / 2; ++i)
        for (int j = 0; j < 2; ++j) levels.columns[j][i] = strip.curve.level(strip.curve(samples[2 * i + j]));
    return levels;
}

Differences loadDifferences(const CellStrip& strip, int plane, int row, int start, int place, Bounds places)
{
    int16_t samples[pairs + margin];
    const int16_t* const first = plane == 0 ? strip.planes.plane1 : strip.planes.plane2;
    copyPlaces<1, pairs + margin>(first + ptrdiff_t(row) * (strip.planes.stride / 2) + start, place, places, samples);
    Differences differences;
    for (int i = 0; i < pairs + margin; ++i) differences[i] = strip.curve.difference(samples[i]);
    return differences;
}

// At full scale a difference of plane 1 belongs to the first sample of its cell and one of plane 2 to the last. Other
// samples take theirs from the nearest two or four, in proportion to the brightness.
void loadFullScale(CellStrip& strip)
{
    const auto& [params, planes, curve, row, column, brightness, differences] = strip;
    const int x = int(params.planeRect.x), y = int(params.planeRect.y);
    const bool lowerRow = (row - y) & 1;
    const int chromaRow = int(params.chromaPlaneRect.y) + (row - lowerRow - y) / 2;
    const int chromaColumn = int(params.chromaPlaneRect.x) + (column - x) / 2;

    Levels levels[3]; // above, at and below the strip, from one column before it on
    for (int i = 0; i < 3; ++i)
        levels[i] =
            loadLevels<1>(strip, std::clamp(row + i - 1, 0, planes.rows - 1), 0, column - 1, {0, planes.stride - 1});
    const auto& [upperOdd, upperEven] = levels[0].columns;
    const auto& [ownOdd, ownEven] = levels[1].columns;
    const auto& [lowerOdd, lowerEven] = levels[2].columns;
    Differences sites[2][2]; // upper and lower row of each plane; that of plane 2 from one cell before the strip on
    for (int plane = 0; plane < 2; ++plane)
        for (int i = 0; i < 2; ++i)
            sites[plane][i] = loadDifferences(strip, plane, std::clamp(chromaRow - plane + i, 0, planes.rows / 2 - 1),
                0, chromaColumn - plane, {0, planes.stride / 2 - 1});
    const auto& [upper1, lower1] = sites[0];
    const auto& [upper2, lower2] = sites[1];

    auto& [even1, odd1] = strip.differences[0];
    auto& [even2, odd2] = strip.differences[1];
    if (lowerRow) {
        for (int i = 0; i < pairs; ++i) {
            even1[i] = ownEven[i] * (lower1[i] + upper1[i]) / (lowerEven[i] + upperEven[i]);
            odd1[i] = ownOdd[i + 1] * (upper1[i] + upper1[i + 1] + lower1[i] + lower1[i + 1]) /
                      ((lowerEven[i] + upperEven[i]) + (upperEven[i + 1] + lowerEven[i + 1]));
            even2[i] = ownEven[i] * (lower2[i + 1] + lower2[i]) / (ownOdd[i + 1] + ownOdd[i]);
            odd2[i] = lower2[i + 1];
        }
    } else {
        for (int i = 0; i < pairs; ++i) {
            even1[i] = upper1[i];
            odd1[i] = ownOdd[i + 1] * (upper1[i] + upper1[i + 1]) / (ownEven[i + 1] + ownEven[i]);
            even2[i] = ownEven[i] * ((lower2[i + 1] + upper2[i + 1]) + (upper2[i] + lower2[i])) /
                       ((lowerOdd[i + 1] + lowerOdd[i]) + (upperOdd[i] + upperOdd[i + 1]));
            odd2[i] = ownOdd[i + 1] * (lower2[i + 1] + upper2[i + 1]) / (lowerOdd[i + 1] + upperOdd[i + 1]);
        }
    }
}

// At reduced scale a pixel stands near the corner where four cells meet and takes a weighted share of each.
void loadReducedScale(CellStrip& strip)
{
    const auto& [params, planes, curve, row, column, brightness, differences] = strip;
    const int x = int(params.planeRect.x), y = int(params.planeRect.y);
    const int chromaX = int(params.chromaPlaneRect.x), chromaY = int(params.chromaPlaneRect.y);
    const int lowerRow = (row - 1 - y) & 1;
    // Cells count from the crop's first.
    const int cellRow = (row - 1 - lowerRow - y) / 2, cellColumn = (column - 1 - x) / 2;
    const Bounds cellRows{
        -std::min(y / 2, chromaY), std::min((planes.rows - 2 - y) >> 1, planes.rows / 2 - 1 - chromaY)};
    const Bounds cellColumns{
        -std::min(x / 2, chromaX), std::min((planes.stride - 2 - x) >> 1, planes.stride / 2 - 1 - chromaX)};

    const float* const weightSets[]{params.cellWeightsA.data(), params.cellWeightsB.data()};
    Differences cells[2][2], sums[2][2]; // of each plane, upper and lower cells
    for (int i = 0; i < 2; ++i) {
        const int cell = cellRows.nearest(cellRow + i);
        const Levels upper = loadLevels<2>(strip, y + 2 * cell, x, cellColumn, cellColumns);
        const Levels lower = loadLevels<2>(strip, y + 2 * cell + 1, x, cellColumn, cellColumns);
        for (int plane = 0; plane < 2; ++plane) {
            cells[plane][i] = loadDifferences(strip, plane, chromaY + cell, chromaX, cellColumn, cellColumns);
            const float* const weights = weightSets[plane] + 16;
            for (int j = 0; j < pairs + margin; ++j)
                sums[plane][i][j] = weights[1] * lower.columns[1][j] + weights[0] * lower.columns[0][j] +
                                    weights[2] * upper.columns[1][j] + weights[3] * upper.columns[0][j];
        }
    }
    for (int plane = 0; plane < 2; ++plane) {
        const auto& [upper, lower] = cells[plane];
        const auto& [upperSums, lowerSums] = sums[plane];
        for (int j = 0; j < 2; ++j) {
            const float* const weights = weightSets[plane] + 4 * (2 * lowerRow + j);
            for (int i = 0; i < pairs; ++i) {
                const float difference = std::fma(weights[3], upper[i],
                    std::fma(weights[2], upper[i + 1], std::fma(weights[1], lower[i + 1], weights[0] * lower[i])));
                const float sum = weights[0] * lowerSums[i] + weights[1] * lowerSums[i + 1] +
                                  weights[2] * upperSums[i + 1] + weights[3] * upperSums[i];
                strip.differences[plane][j][i] = difference * curve.level(brightness[j][i]) / sum;
            }
        }
    }
}

// Planes 1 and 2 with the full number of rows have a sample for every two pixels.
void loadFullRows(CellStrip& strip)
{
    for (int plane = 0; plane < 2; ++plane) {
        const Differences differences =
            loadDifferences(strip, plane, strip.row, 0, strip.column / 2, {0, strip.planes.stride / 2 - 1});
        for (int i = 0; i < pairs; ++i) {
            const float levels[]{strip.curve.level(strip.brightness[0][i]), strip.curve.level(strip.brightness[1][i])};
            for (int j = 0; j < 2; ++j)
                strip.differences[plane][j][i] = differences[i] * levels[j] / (0.5f * (levels[0] + levels[1]));
        }
    }
}

} // namespace

void loadSamples(const DecodedPlanes& planes, int row, int column, PixelStrip& pixels)
{
    loadPlane(planes.plane0, planes.stride, row, column, pixels.values[0]);
    loadPlane(planes.plane1, planes.stride, row, column, pixels.values[1]);
    loadPlane(planes.plane2, planes.stride, row, column, pixels.values[2]);
}

void loadSqueezed(
    const DecodedPlanes& planes, const OutputRect& rect, uint32_t mode, int outputRow, int column, PixelStrip& pixels)
{
    const RowGroup group = rowGroups[mode];
    const SqueezedRow& squeezed = squeezedRows[mode - 1][outputRow % group.outputRows];
    const int top = int(rect.y), end = top + int(rect.height);
    const int groupRow = top + outputRow / group.outputRows * group.planeRows;
    const auto load = [&](const auto* plane, float* values) {
        decltype(plane) rows[8];
        for (int i = 0; i < 8; ++i) {
            const int offset = squeezed.first + i;
            int row = groupRow + offset;
            if (offset < 0 && row < top) row = groupRow;
            if (offset >= group.planeRows && row >= end) row = end - 1;
            rows[i] = plane + ptrdiff_t(std::min(row, planes.rows - 1)) * planes.stride;
        }
        squeeze(rows, squeezed, column, {0, planes.stride - 1}, values);
    };
    load(planes.plane0, pixels.values[0]);
    load(planes.plane1, pixels.values[1]);
    load(planes.plane2, pixels.values[2]);
}

int rebuildColours(
    const DecodedPlanes& planes, uint32_t sitePhase, float gradientFloor, int row, int column, ColourSamples& samples)
{
    const int lead = column & 1, start = column - lead, chromaStride = planes.stride / 2;
    Guide guide;
    for (int i = 0; i < 3; ++i) {
        const int place = row + i - 1, inside = place < 0 ? 1 : place >= planes.rows ? place - 2 : place;
        uint16_t copy[stripLength + 2 * margin];
        copyPlaces<1, stripLength + 2 * margin>(
            planes.plane0 + ptrdiff_t(inside) * planes.stride, start - 1, {0, planes.stride - 1}, copy);
        // Past the border the guide is mirrored, as the sites are.
        if (start == 0) copy[0] = copy[2];
        if (const int end = planes.stride - start + 1; end < stripLength + 2) copy[end] = copy[end - 2];
        for (int j = 0; j < pairs + margin; ++j) {
            guide[i].columns[0][j] = int16_t(copy[2 * j]);
            guide[i].columns[1][j] = int16_t(copy[2 * j + 1]);
        }
    }

    const auto rebuild = [&](const int16_t* plane, int siteRow, int siteColumn, int16_t* out) {
        const bool between = (row & 1) != siteRow;
        const int upper = between ? (row - 1 - siteRow) / 2 : row / 2;
        int16_t sites[2][pairs + 2], rebuilt[2][pairs];
        for (int i = 0; i <= between; ++i) {
            const int place = std::clamp(upper + i, 0, planes.rows / 2 - 1);
            copyPlaces<1, pairs + 2>(
                plane + ptrdiff_t(place) * chromaStride, start / 2 - 1, {0, chromaStride - 1}, sites[i]);
        }
        rebuildPlane(
            guide, {sites[0], sites[between], siteColumn}, int16_t(truncateToInteger<int>(gradientFloor)), rebuilt);
        join(rebuilt, lead, out);
    };
    // Row and column of each plane's sites in a two by two group; those of plane 2 stand opposite.
    constexpr int siteRows[]{1, 0, 1, 0}, siteColumns[]{0, 1, 1, 0};
    const int siteRow = siteRows[sitePhase & 3], siteColumn = siteColumns[sitePhase & 3];
    rebuild(planes.plane1, siteRow, siteColumn, samples.plane1);
    rebuild(planes.plane2, 1 - siteRow, 1 - siteColumn, samples.plane2);
    return stripLength - lead;
}

int loadRebuilt(const OutputKernelParams& params, const DecodedPlanes& planes, int row, int column, PixelStrip& pixels)
{
    ColourSamples colours;
    const int count = rebuildColours(planes, params.colourSitePhase, params.gradientFloor, row, column, colours);
    loadPlane(planes.plane0, planes.stride, row, column, pixels.values[0]);
    std::copy_n(colours.plane1, stripLength, pixels.values[1]);
    std::copy_n(colours.plane2, stripLength, pixels.values[2]);
    return count;
}

int loadCells(const OutputKernelParams& params, const DecodedPlanes& planes, bool fullResolution, int row, int column,
    PixelStrip& pixels)
{
    const bool fullRows = !fullResolution && params.colourSubsampleY == 1;
    const int firstColumn = fullRows ? 0 : int(params.planeRect.x) + !fullResolution;
    const int lead = (column - firstColumn) & 1;
    CellStrip strip(params, planes, row, column - lead);

    uint16_t samples[stripLength];
    copyPlaces<1, stripLength>(
        planes.plane0 + ptrdiff_t(row) * planes.stride, strip.column, {0, planes.stride - 1}, samples);
    for (int i = 0; i < pairs; ++i)
        for (int j = 0; j < 2; ++j) strip.brightness[j][i] = strip.curve(samples[2 * i + j]);
    (fullRows ? loadFullRows : fullResolution ? loadFullScale : loadReducedScale)(strip);

    join(strip.brightness, lead, pixels.values[0]);
    for (int plane = 0; plane < 2; ++plane) join(strip.differences[plane], lead, pixels.values[1 + plane]);
    return stripLength - lead;
}

} // namespace zelk
