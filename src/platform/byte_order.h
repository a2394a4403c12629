// Converts numbers between the host's byte order and big-endian, in which clips and frames are stored.

#pragma once

#include <bit>
#include <concepts>
#include <cstdint>
#include <cstring>

namespace zelk {

template <std::integral Integer>
constexpr Integer swapBigEndian(Integer value)
{
    if constexpr (std::endian::native == std::endian::big || sizeof(Integer) == 1) return value;
    if constexpr (sizeof(Integer) == 2) return Integer(__builtin_bswap16(uint16_t(value)));
    if constexpr (sizeof(Integer) == 4) return Integer(__builtin_bswap32(uint32_t(value)));
    if constexpr (sizeof(Integer) == 8) return Integer(__builtin_bswap64(uint64_t(value)));
}

template <std::integral Integer>
Integer loadBigEndian(const void* bytes)
{
    Integer value;
    std::memcpy(&value, bytes, sizeof value);
    return swapBigEndian(value);
}

template <std::integral Integer>
void storeBigEndian(void* bytes, Integer value)
{
    value = swapBigEndian(value);
    std::memcpy(bytes, &value, sizeof value);
}

} // namespace zelk
