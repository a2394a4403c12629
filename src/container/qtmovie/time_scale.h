// Conversion of times between the scales of a movie and of its tracks.

#pragma once

#include <cstdint>

namespace CVNQTMovie {

// The number that is added before the division decides how the time is rounded.
constexpr uint64_t rescale(uint64_t time, uint32_t from, uint32_t to, uint32_t added)
{
    return time / from * to + (time % from * to + added) / from;
}

constexpr uint64_t rescaleDown(uint64_t time, uint32_t from, uint32_t to)
{
    return rescale(time, from, to, 0);
}

constexpr uint64_t rescaleToNearest(uint64_t time, uint32_t from, uint32_t to)
{
    return rescale(time, from, to, from / 2);
}

constexpr uint64_t rescaleUp(uint64_t time, uint32_t from, uint32_t to)
{
    return rescale(time, from, to, from - 1);
}

} // namespace CVNQTMovie
