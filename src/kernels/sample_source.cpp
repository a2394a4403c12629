/*
 * Fills one strip of a row with float values from three planes of equal stride, either sample by
 * sample or as a weighted mix of up to eight plane rows. The mixing path finds the output row's
 * group, picks its weights from a table, gathers row pointers kept within the plane, and then
 * sums, rounds and limits.
 */
#include "kernels/sample_source.h"

#include "kernels/bounds.h"

#include <cmath>

namespace zelk {
namespace {

template <class Sample>
void loadSamples(const Sample* plane, int stride, int row, int column, float* values)
{
    Sample spare[stripLength];
    std::copy_n(readPlaces(plane + ptrdiff_t(row) * stride, column, {0, stride - 1}, spare), stripLength, values);
}

// One output row of a group. `first` is its first plane row, counted from the start of the group. The weights are in 1
// / 100,000.
struct SqueezedRow {
    int first;
    // Unused places at the end are zero. Each set adds up to 100,000, give or take 1, so flat
    // areas keep their level almost exactly.
    std::array<int, 8> weights;
};
// Indexed by mode - 1, then by the output row within its group. The sets of a group mirror each
// other from its first output row to its last.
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
void squeeze(const Sample* const (&rows)[8], const SqueezedRow& squeezed, int column, Places columns, float* values)
{
    // Adding the first product to -0 changes nothing, not even the sign of a zero.
    std::fill_n(values, stripLength, -0.0f);
    for (size_t i = 0; i < squeezed.weights.size(); ++i) {
        // Zeros also stand between other weights, so the loop must go on instead of stopping here.
        if (squeezed.weights[i] == 0) continue;
        Sample spare[stripLength];
        const Sample* const samples = readPlaces(rows[i], column, columns, spare);
        const float weight = float(squeezed.weights[i]) / 100'000;
        for (int j = 0; j < stripLength; ++j) values[j] = std::fma(weight, float(samples[j]), values[j]);
    }
    // Negative weights let the sum overshoot. Rows of 0, 0, 65535, 65535, 0 under the first set
    // give about 66626, which is limited to 65535.
    const Range range(std::numeric_limits<Sample>::min(), std::numeric_limits<Sample>::max());
    for (int j = 0; j < stripLength; ++j) values[j] = range.limit(std::nearbyint(values[j]));
}

} // namespace

void SampleSource::load(int row, PixelStrip& pixels) const
{
    loadSamples(planes.plane0, planes.stride, row, column, pixels.values[0]);
    loadSamples(planes.plane1, planes.stride, row, column, pixels.values[1]);
    loadSamples(planes.plane2, planes.stride, row, column, pixels.values[2]);
}

// The mode must be 1 to 5, as 0 would index before the table. In mode 1, output row 4 is the
// second of the group that starts at top + 4, and its weights cover top + 3 to top + 8.
void SqueezedSource::load(int outputRow, PixelStrip& pixels) const
{
    const RowGroup group = rowGroups[mode];
    const SqueezedRow& squeezed = squeezedRows[mode - 1][outputRow % group.outputRows];
    const int top = int(rect.y), end = top + int(rect.height);
    const int groupRow = top + outputRow / group.outputRows * group.planeRows;
    const auto loadPlane = [&](const auto* plane, float* values) {
        decltype(plane) rows[8];
        for (int i = 0; i < 8; ++i) {
            const int offset = squeezed.first + i;
            int row = groupRow + offset;
            if (offset < 0 && row < top) row = groupRow;
            // Only rows beyond the group are held to the rectangle's end. Those inside it may pass
            // that end and are bounded by the plane's last row alone.
            if (offset >= group.planeRows && row >= end) row = end - 1;
            rows[i] = plane + ptrdiff_t(std::min(row, planes.rows - 1)) * planes.stride;
        }
        squeeze(rows, squeezed, column, {0, planes.stride - 1}, values);
    };
    loadPlane(planes.plane0, pixels.values[0]);
    loadPlane(planes.plane1, pixels.values[1]);
    loadPlane(planes.plane2, pixels.values[2]);
}

} // namespace zelk
