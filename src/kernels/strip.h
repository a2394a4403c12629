// We work on planes in strips, each from top to bottom. What several rows need is then computed once and stays in the
// first cache. Loops run over the whole width of a strip, which makes vector code without a remainder. Where a plane
// ends, readPlaces gives them copies of its last samples.

#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <limits>

// Put this before a loop in which no round reads what another one writes.
#ifdef __clang__
#define ZELK_INDEPENDENT_ROUNDS _Pragma("clang loop vectorize(assume_safety)")
#else
#define ZELK_INDEPENDENT_ROUNDS _Pragma("GCC ivdep")
#endif

namespace zelk {

constexpr int stripLength = 128;
constexpr int stripPairs = stripLength / 2;
constexpr int stripPairsAndMargin = stripPairs + 8; // one more vector, for the neighbours beside the strip
constexpr int cacheLine = 64;

// One row of a strip: first brightness and two colour differences of each pixel, later red, green and blue.
struct alignas(cacheLine) PixelStrip {
    float values[3][stripLength];
};

// The planes of a frame as the tile decoders leave them.
struct DecodedPlanes {
    const uint16_t* plane0;
    const int16_t* plane1;
    const int16_t* plane2;
    int stride; // samples in a row of plane 0
    int rows;   // of plane 0
};

// The rows, columns or cells of a plane that may be read. Places outside repeat the nearest one inside.
struct Places {
    int first;
    int last;
    int nearest(int place) const { return std::clamp(place, first, last); }
};

// Reads as many samples as `spare` holds, beginning at a place of a row. A place has `size` samples. The result points
// into the row itself or, near the row's ends, to a copy in `spare`.
template <int size = 1, class Sample, int samples>
const Sample* readPlaces(const Sample* row, int place, Places places, Sample (&spare)[samples])
{
    constexpr int count = samples / size;
    if (place < places.first || place + count - 1 > places.last) {
        for (int i = 0; i < count; ++i) std::copy_n(row + places.nearest(place + i) * size, size, spare + i * size);
        return spare;
    }
    // Prefetch where the next strip continues, since the processor doesn't foresee that.
    const Sample* const next = row + std::min(place + count, places.last + 1 - count) * size;
    for (int i = 0; i < samples; i += cacheLine / sizeof(Sample)) __builtin_prefetch(next + i);
    return row + place * size;
}

using HalfRow = std::array<float, stripPairsAndMargin>;

// Values of a row from some column on. The columns of each pair are stored apart.
struct alignas(32) SplitRow {
    HalfRow columns[2];

    // Points to the value at this column. The values of every second column follow it.
    const float* from(int column) const { return columns[column & 1].data() + column / 2; }
};

template <class Convert>
void split(const uint16_t* __restrict samples, SplitRow& __restrict row, const Convert& convert)
{
    for (int i = 0; i < stripPairsAndMargin; ++i) {
        uint32_t pair; // splitting 32-bit pairs moves no values between the lanes of a vector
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

// Keeps what was computed for the latest rows. Any four neighbouring rows fit at once.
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

// Some sources compute pairs of columns. If their strip begins with the second column of a pair, they give one pixel
// less.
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
