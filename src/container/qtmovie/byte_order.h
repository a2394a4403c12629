// Big-endian numbers and four-character codes, as they stand in a movie file.

#pragma once

#include <bit>
#include <concepts>
#include <cstdint>
#include <cstring>

namespace CVNQTMovie {

consteval uint32_t fourCharacterCode(const char (&text)[5])
{
    uint32_t code = 0;
    for (int i = 0; i < 4; ++i) code = code << 8 | uint8_t(text[i]);
    return code;
}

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

} // namespace CVNQTMovie
