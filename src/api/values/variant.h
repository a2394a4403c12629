// Fills and reads the value records of the public interface.

#pragma once

#include "corvantine_raw_api.h"

#include <cstring>
#include <new>
#include <span>
#include <string_view>

namespace zelk {

template <class Value>
constexpr uint32_t variantTypeOf = VariantTypeEmpty;
template <>
inline constexpr uint32_t variantTypeOf<uint8_t> = VariantTypeU8;
template <>
inline constexpr uint32_t variantTypeOf<int16_t> = VariantTypeS16;
template <>
inline constexpr uint32_t variantTypeOf<uint16_t> = VariantTypeU16;
template <>
inline constexpr uint32_t variantTypeOf<int32_t> = VariantTypeS32;
template <>
inline constexpr uint32_t variantTypeOf<uint32_t> = VariantTypeU32;
template <>
inline constexpr uint32_t variantTypeOf<float> = VariantTypeFloat32;
template <>
inline constexpr uint32_t variantTypeOf<CFStringRef> = VariantTypeString;
template <>
inline constexpr uint32_t variantTypeOf<SAFEARRAY*> = VariantTypeSafeArray;

// Doesn't release what the record held before, since a caller may pass a record that was never filled.
template <class Value>
requires(variantTypeOf<Value> != VariantTypeEmpty) void setVariant(VARIANT& variant, Value value)
{
    variant.vt = variantTypeOf<Value>;
    std::memcpy(&variant.value, &value, sizeof(value));
}

// Stores a new string, which is empty when the text is not UTF-8.
void setVariantText(VARIANT& variant, std::string_view text);

// Fills one record for each text. When it throws, it has cleared them all again, since callers clear nothing after a
// failure.
void setVariantTexts(VARIANT* variants, std::span<const char* const> texts);

template <auto limits>
void giveLimits(VARIANT& low, VARIANT& high)
{
    setVariant(low, limits.low);
    setVariant(high, limits.high);
}

// Returns null when the record holds another type. A string or an array in the record may itself be null.
template <class Value>
const Value* variantValue(const VARIANT& variant)
{
    return variant.vt == variantTypeOf<Value> ? reinterpret_cast<const Value*>(&variant.value) : nullptr;
}

// Returns an empty span with a null pointer when the record holds no array of this type.
template <class Element>
std::span<const Element> arrayElements(const VARIANT& variant)
{
    const auto* value = variantValue<SAFEARRAY*>(variant);
    const SAFEARRAY* const array = value ? *value : nullptr;
    if (!array || !array->data || array->vt != variantTypeOf<Element> || array->dimensionCount != 1) return {};
    return {static_cast<const Element*>(array->data), array->elementCount};
}

// Stores a new array that starts at 0. Throws std::bad_alloc when memory runs out.
template <class Element>
void setVariantArray(VARIANT& variant, std::span<const Element> elements)
{
    const SafeArrayBound bound{0, uint32_t(elements.size())};
    SAFEARRAY* const array = SafeArrayCreate(variantTypeOf<Element>, 1, &bound);
    if (!array) throw std::bad_alloc();
    if (!elements.empty()) std::memcpy(array->data, elements.data(), elements.size_bytes());
    setVariant(variant, array);
}

} // namespace zelk
