// Writes a strip of finished pixels in one of the nine output formats.

#pragma once

#include "kernels/row_source.h"

#include <cstddef>
#include <cstring>
#include <limits>
#include <type_traits>

namespace zelk {

// Where a strip goes in the picture.
struct StripPlace {
    std::byte* picture;
    size_t planeSize; // in pixels
    size_t pixel;     // the strip's first, counted from the start of the picture
    int count;
};

// Asks for the memory of a strip that is about to be worked on. Without it the stores wait for each line. Always
// inline, since the compiler drops calls of a function that only does this.
template <class Sample>
[[gnu::always_inline]] inline void prefetch(const OutputFormat& format, const StripPlace& place)
{
    constexpr int cacheLine = 64;
    const size_t pixelSize = format.samples * sizeof(Sample);
    for (int plane = 0; plane < (format.samples == 1 ? 3 : 1); ++plane) {
        const std::byte* const first = place.picture + (plane * place.planeSize + place.pixel) * pixelSize;
        for (size_t i = 0; i < place.count * pixelSize; i += cacheLine) __builtin_prefetch(first + i, 1);
    }
}

template <class Sample, int samples, bool blueFirst, class Channels>
void packPixels(const StripPlace& place, const Channels& channels)
{
    constexpr int first = blueFirst ? 2 : 0, last = 2 - first;
    std::byte* const output = place.picture + place.pixel * samples * sizeof(Sample);
    if constexpr (samples == 4 && std::is_integral_v<Sample>) {
        // One store for each pixel
        using Pixel = std::conditional_t<sizeof(Sample) == 1, uint32_t, uint64_t>;
        constexpr int bits = 8 * sizeof(Sample);
        Pixel pixels[stripLength];
        for (int i = 0; i < stripLength; ++i)
            pixels[i] = Pixel(channels(first, i)) | Pixel(channels(1, i)) << bits |
                        Pixel(channels(last, i)) << 2 * bits | Pixel(std::numeric_limits<Sample>::max()) << 3 * bits;
        std::memcpy(output, pixels, sizeof(Pixel) * place.count);
    } else {
        Sample pixels[stripLength * samples];
        for (int i = 0; i < stripLength; ++i) {
            pixels[samples * i] = channels(first, i);
            pixels[samples * i + 1] = channels(1, i);
            pixels[samples * i + 2] = channels(last, i);
            if constexpr (samples == 4) pixels[samples * i + 3] = 1;
        }
        std::memcpy(output, pixels, sizeof(Sample) * samples * place.count);
    }
}

template <class Sample, class Channels>
void packPlanes(const StripPlace& place, const Channels& channels)
{
    for (int c = 0; c < 3; ++c) {
        Sample samples[stripLength];
        for (int i = 0; i < stripLength; ++i) samples[i] = channels(c, i);
        std::memcpy(place.picture + (c * place.planeSize + place.pixel) * sizeof(Sample), samples,
            sizeof(Sample) * place.count);
    }
}

// `channels` gives the sample of a channel, red, green and blue, and a pixel of the strip.
template <class Sample, class Channels>
void pack(const OutputFormat& format, const StripPlace& place, const Channels& channels)
{
    if (format.samples == 1)
        packPlanes<Sample>(place, channels);
    else if (format.samples == 3)
        packPixels<Sample, 3, false>(place, channels);
    else if (format.blueFirst)
        packPixels<Sample, 4, true>(place, channels);
    else
        packPixels<Sample, 4, false>(place, channels);
}

} // namespace zelk
