// Planes are worked on in strips, each from top to bottom, so that what several rows need is computed once and stays in
// the first cache. Loops run over a strip's whole width, which makes vector code without a remainder; only readPlaces
// knows where a plane ends.

#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <limits>

// Before a loop in which no round reads what another one writes.
#ifdef __clang__
#define ZELK_INDEPENDENT_ROUNDS _Pragma("clang loop vectorize(assume_safety)")
#else
#define ZELK_INDEPENDENT_ROUNDS _Pragma("GCC ivdep")
#endif

namespace zelk {

constexpr int stripLength = 128;
constexpr int stripPairs = stripLength / 2;
constexpr int stripPairsAndMargin = stripPairs + 8; // a whole vector more, for neighbours beside the strip
constexpr int cacheLine = 64;

// A row of a strip: brightness and two colour differences of each pixel, later red, green and blue.
struct alignas(cacheLine) PixelStrip {
    float values[3][stripLength];
};

// A frame's planes as the tile decoders leave them.
struct DecodedPlanes {
    const uint16_t* plane0;
    const int16_t* plane1;
    const int16_t* plane2;
    int stride; // samples in a row of plane 0
    int rows;   // of plane 0
};

// Rows, columns or cells of a plane that may be read. What lies outside repeats the nearest one.
struct Places {
    int first;
    int last;
    int nearest(int place) const { return std::clamp(place, first, last); }
};

// As many samples as `spare` holds, from a place of a row on; a place has `size` samples. They lie in the row itself
// or, near its ends, in `spare`.
template <int size = 1, class Sample, int samples>
const Sample* readPlaces(const Sample* row, int place, Places places, Sample (&spare)[samples])
{
    constexpr int count = samples / size;
    if (place < places.first || place + count - 1 > places.last) {
        for (int i = 0; i < count; ++i) std::copy_n(row + places.nearest(place + i) * size, size, spare + i * size);
        return spare;
    }
    // The processor doesn't foresee that the next strip goes on from here.
    const Sample* const next = row + std::min(place + count, places.last + 1 - count) * size;
    for (int i = 0; i < samples; i += cacheLine / sizeof(Sample)) __builtin_prefetch(next + i);
    return row + place * size;
}

using HalfRow = std::array<float, stripPairsAndMargin>;

// Values of a row from some column on, apart for every second column.
struct alignas(32) SplitRow {
    HalfRow columns[2];

    // The value at a column and those at every second one after it.
    const float* from(int column) const { return columns[column & 1].data() + column / 2; }
};

template <class Convert>
void split(const uint16_t* __restrict samples, SplitRow& __restrict row, Convert convert)
{
    for (int i = 0; i < stripPairsAndMargin; ++i) {
        uint32_t pair; // taken apart without moving values between the lanes of a vector
        std::memcpy(&pair, samples + 2 * i, sizeof pair);
        row.columns[0][i] = convert(float(int(pair & 0xFFFF)));
        row.columns[1][i] = convert(float(int(pair >> 16)));
    }
}

inline void join(const float* even, const float* odd, float* __restrict row)
{
    for (int i = 0; i < stripPairs; ++i) {
        row[2 * i] = even[i];
        row[2 * i + 1] = odd[i];
    }
}

// What has been computed of the latest rows. Of any four neighbouring rows none pushes another out.
template <class Row>
class RecentRows {
public:
    RecentRows() { numbers.fill(std::numeric_limits<int>::min()); }

    template <class Compute>
    const Row& get(int number, Compute compute)
    {
        const int slot = number & 3;
        if (numbers[slot] != number) compute(rows[slot]);
        numbers[slot] = number;
        return rows[slot];
    }

private:
    std::array<Row, 4> rows;
    std::array<int, 4> numbers;
};

// Sources that compute pairs of columns give a pixel less when their strip begins with the second of a pair.
struct PairedStrip {
    PairedStrip(int column, int firstOfAPair) : lead((column - firstOfAPair) & 1), start(column - lead) {}

    int width() const { return stripLength - lead; }
    void dropLead(PixelStrip& pixels) const
    {
        if (lead == 0) return;
        for (auto& values : pixels.values) std::shift_left(values, values + stripLength, 1);
    }

    const int lead;
    const int start;
};

} // namespace zelk
