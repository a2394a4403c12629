// Writes a strip of finished pixels in one of the nine output formats.

#pragma once

#include "kernels/params.h"
#include "kernels/strip.h"

#include <cstddef>
#include <cstring>
#include <limits>
#include <type_traits>

namespace zelk {

struct StripPlace {
    std::byte* picture;
    size_t planeSize; // in pixels
    size_t pixel;     // the strip's first pixel, counted from the start of the picture
    int count;
};

// Prefetches the memory that a strip will be written to. Otherwise the stores wait for each cache line. It is always
// inlined, because the compiler drops calls to a function that only prefetches.
[[gnu::always_inline]] inline void prefetch(const OutputFormat& format, const StripPlace& place)
{
    const size_t pixelSize = format.samples * format.sampleBytes;
    for (int plane = 0; plane < (format.samples == 1 ? 3 : 1); ++plane) {
        const std::byte* const first = place.picture + (plane * place.planeSize + place.pixel) * pixelSize;
        for (size_t i = 0; i < place.count * pixelSize; i += cacheLine) __builtin_prefetch(first + i, 1);
    }
}

template <class Sample>
void store(std::byte* samples, int index, Sample sample)
{
    std::memcpy(samples + index * sizeof sample, &sample, sizeof sample);
}

template <class Sample, int samples, bool blueFirst, class Channels>
void packPixels(const StripPlace& place, const Channels channels)
{
    constexpr int first = blueFirst ? 2 : 0, last = 2 - first;
    std::byte* __restrict const output = place.picture + place.pixel * samples * sizeof(Sample);
    const int count = place.count;
    for (int i = 0; i < count; ++i) {
        if constexpr (samples == 4 && std::is_integral_v<Sample>) {
            using Pixel = std::conditional_t<sizeof(Sample) == 1, uint32_t, uint64_t>;
            constexpr int bits = 8 * sizeof(Sample);
            constexpr Pixel opaque = Pixel(std::numeric_limits<Sample>::max()) << 3 * bits;
            store(output, i,
                Pixel(channels(first, i)) | Pixel(channels(1, i)) << bits | Pixel(channels(last, i)) << 2 * bits |
                    opaque);
        } else {
            store<Sample>(output, samples * i, channels(first, i));
            store<Sample>(output, samples * i + 1, channels(1, i));
            store<Sample>(output, samples * i + 2, channels(last, i));
            if constexpr (samples == 4) store<Sample>(output, samples * i + 3, 1);
        }
    }
}

template <class Sample, class Channels>
void packPlanes(const StripPlace& place, const Channels channels)
{
    const int count = place.count;
    for (int c = 0; c < 3; ++c) {
        std::byte* __restrict const output = place.picture + (c * place.planeSize + place.pixel) * sizeof(Sample);
        for (int i = 0; i < count; ++i) store<Sample>(output, i, channels(c, i));
    }
}

// `channels(c, i)` gives channel c of the strip's pixel i. The channels are red, green and blue.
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
