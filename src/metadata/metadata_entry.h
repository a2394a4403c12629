#pragma once

#include <algorithm>
#include <array>
#include <cstring>
#include <string>
#include <type_traits>
#include <utility>

namespace zelk {

// The value of a metadata key. The key's type tells how to read the bytes: numbers are in host order, a text has no
// terminator. A null entry means that there is no value, or that its user removed it.
struct MetadataEntry {
    std::string data;
    bool isNull = true;

    MetadataEntry() = default;
    explicit MetadataEntry(std::string bytes) : data(std::move(bytes)), isNull(false) {}

    template <class Number>
    requires std::is_arithmetic_v<Number>
    explicit MetadataEntry(Number number) : MetadataEntry(std::array{number}) {}

    template <class Number, size_t count>
    explicit MetadataEntry(const std::array<Number, count>& numbers)
        : data(reinterpret_cast<const char*>(numbers.data()), sizeof numbers), isNull(false)
    {
    }

    template <class Value>
    Value as() const
    {
        Value value{};
        std::memcpy(&value, data.data(), std::min(sizeof value, data.size()));
        return value;
    }

    bool operator==(const MetadataEntry&) const = default;
};

} // namespace zelk
