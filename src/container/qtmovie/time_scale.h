// Conversion of times between the scales of a movie and of its tracks.

#pragma once

#include <cstdint>

namespace CVNQTMovie {

constexpr uint64_t rescaleDown(uint64_t time, uint32_t from, uint32_t to)
{
    return time / from * to + time % from * to / from;
}

constexpr uint64_t rescaleUp(uint64_t time, uint32_t from, uint32_t to)
{
    return time / from * to + (time % from * to + from - 1) / from;
}

} // namespace CVNQTMovie
