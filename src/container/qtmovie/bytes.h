// Makes the byte strings and atoms of a movie file, which store numbers big-endian.

#pragma once

#include "corvantine_raw_api.h"
#include "platform/byte_order.h"

#include <algorithm>
#include <concepts>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

namespace CVNQTMovie {

using zelk::code;
using zelk::loadBigEndian;
using zelk::storeBigEndian;
using zelk::swapBigEndian;

inline void storeAtomHeader(uint8_t* header, uint64_t atomSize, uint32_t type)
{
    storeBigEndian(header, uint32_t(atomSize));
    storeBigEndian(header + 4, type);
}

// Reverses the bytes of each number.
template <class Byte>
void reverseEach(std::span<Byte> numbers, size_t numberSize)
{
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
    storeBigEndian(&bytes[bytes.size() - sizeof value], value);
}

// Puts the values one after another: numbers in the width of their type, texts without a terminator.
template <class... Values>
Bytes joinBytes(const Values&... values)
{
    Bytes bytes;
    (append(bytes, values), ...);
    return bytes;
}

template <class... Values>
Bytes makeAtom(uint32_t type, const Values&... payload)
{
    Bytes atom = joinBytes(uint32_t(0), type, payload...);
    storeBigEndian(atom.data(), uint32_t(atom.size()));
    return atom;
}

} // namespace CVNQTMovie
