// Movie files store numbers big-endian. These functions convert them, and make byte strings and atoms of them.

#pragma once

#include "corvantine_raw_api.h"

#include <algorithm>
#include <bit>
#include <concepts>
#include <cstdint>
#include <cstring>
#include <span>
#include <string_view>
#include <vector>

namespace CVNQTMovie {

using zelk::code;

template <std::integral Integer>
constexpr Integer swapBigEndian(Integer value)
{
    // One byte has no order, and a big-endian machine already has the file's order. The swap is
    // its own inverse, so it serves for loading and storing alike.
    if constexpr (std::endian::native == std::endian::big || sizeof(Integer) == 1) return value;
    if constexpr (sizeof(Integer) == 2) return Integer(__builtin_bswap16(uint16_t(value)));
    if constexpr (sizeof(Integer) == 4) return Integer(__builtin_bswap32(uint32_t(value)));
    if constexpr (sizeof(Integer) == 8) return Integer(__builtin_bswap64(uint64_t(value)));
}

template <std::integral Integer>
Integer loadBigEndian(const void* bytes)
{
    Integer value;
    // Copying allows any alignment, so numbers can be read from anywhere in a buffer.
    std::memcpy(&value, bytes, sizeof value);
    return swapBigEndian(value);
}

template <std::integral Integer>
void storeBigEndian(void* bytes, Integer value)
{
    value = swapBigEndian(value);
    std::memcpy(bytes, &value, sizeof value);
}

inline void storeAtomHeader(uint8_t* header, uint64_t atomSize, uint32_t type)
{
    // The size counts the header's 8 bytes and has to fit in 32 bits.
    storeBigEndian(header, uint32_t(atomSize));
    storeBigEndian(header + 4, type);
}

// Reverses the bytes of each number.
template <class Byte>
void reverseEach(std::span<Byte> numbers, size_t numberSize)
{
    // Bytes that don't fill a last number stay as they are: of 7 bytes with a numberSize of 3, the
    // seventh is untouched. numberSize must be at least 1, or the loop would never advance.
    for (size_t i = 0; i + numberSize <= numbers.size(); i += numberSize)
        std::ranges::reverse(numbers.subspan(i, numberSize));
}

using Bytes = std::vector<uint8_t>;

inline void append(Bytes& bytes, const Bytes& more)
{
    bytes.insert(bytes.end(), more.begin(), more.end());
}

inline void append(Bytes& bytes, std::string_view text)
{
    bytes.insert(bytes.end(), text.begin(), text.end());
}

template <std::integral Integer>
void append(Bytes& bytes, Integer value)
{
    bytes.resize(bytes.size() + sizeof value);
    // The address is taken after the resize, which may move the storage.
    storeBigEndian(&bytes[bytes.size() - sizeof value], value);
}

// Puts the values one after another: numbers in the width of their type, texts without a terminator.
template <class... Values>
Bytes joinBytes(const Values&... values)
{
    // The argument's type decides how many bytes are written, so cast literals to the width that
    // the format needs.
    Bytes bytes;
    (append(bytes, values), ...);
    return bytes;
}

template <class... Values>
Bytes makeAtom(uint32_t type, const Values&... payload)
{
    // The size is 0 at first and is filled in once the length is known. A payload of one uint32_t
    // gives 4 + 4 + 4 = 12. Atoms made this way can be passed as payload to nest them.
    Bytes atom = joinBytes(uint32_t(0), type, payload...);
    storeBigEndian(atom.data(), uint32_t(atom.size()));
    return atom;
}

} // namespace CVNQTMovie
