// The 32-bit FNV-1a hash, by which stored texts and records are compared.

#pragma once

#include <cstdint>
#include <string_view>

namespace zelk {

constexpr uint32_t hashFnv1a(std::string_view bytes)
{
    uint32_t hash = 2166136261;
    for (char byte : bytes) hash = (hash ^ uint8_t(byte)) * 16777619;
    return hash;
}

} // namespace zelk
