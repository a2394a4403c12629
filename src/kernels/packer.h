// Writes a strip of finished pixels in one of the nine output formats.

#pragma once

#include "kernels/row_source.h"

#include <cstddef>
#include <cstring>
#include <limits>
#include <type_traits>

namespace zelk {

template <class Sample>
using FinishedStrip = Sample[3][stripLength]; // red, green, blue

struct PixelLayout {
    int samples; ///< in a pixel; 1: each channel has a plane of its own
    bool blueFirst;
};

template <class Sample>
constexpr Sample opaque = std::is_floating_point_v<Sample> ? Sample(1) : std::numeric_limits<Sample>::max();

template <class Sample, int samples, bool blueFirst>
void interleave(const FinishedStrip<Sample>& strip, int count, std::byte* output)
{
    const auto &first = strip[blueFirst ? 2 : 0], &last = strip[blueFirst ? 0 : 2];
    Sample pixels[stripLength * samples];
    for (int i = 0; i < stripLength; ++i) {
        pixels[samples * i] = first[i];
        pixels[samples * i + 1] = strip[1][i];
        pixels[samples * i + 2] = last[i];
        if constexpr (samples == 4) pixels[samples * i + 3] = opaque<Sample>;
    }
    std::memcpy(output, pixels, sizeof(Sample) * samples * count);
}

/// The pixel's place counts in pixels from the start of the image, or of each of its planes.
template <class Sample>
void pack(const PixelLayout& layout, const FinishedStrip<Sample>& strip, int count, std::byte* output, size_t place,
    size_t planeSize)
{
    std::byte* const first = output + place * layout.samples * sizeof(Sample);
    if (layout.samples == 3) {
        interleave<Sample, 3, false>(strip, count, first);
    } else if (layout.samples == 4) {
        (layout.blueFirst ? interleave<Sample, 4, true> : interleave<Sample, 4, false>)(strip, count, first);
    } else {
        for (int c = 0; c < 3; ++c)
            std::memcpy(first + c * planeSize * sizeof(Sample), strip[c], sizeof(Sample) * count);
    }
}

} // namespace zelk
