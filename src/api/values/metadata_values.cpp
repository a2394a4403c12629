/*
 * Translates between stored metadata entries and the variants of the public interface, in both
 * directions. The metadata type passed by the caller picks the conversion, and the entry is read
 * or built as that type. Going out, one switch fills the variant directly; coming in, each type
 * has a small reader that checks what the variant holds and assigns the entry only once it fits,
 * so a refused value leaves the entry as it was. Pairs of U32 can be read but not set.
 */
#include "api/values/metadata_values.h"

#include "api/values/variant.h"
#include "platform/strings.h"

#include <array>
#include <string>

namespace zelk {
namespace {

template <class Value>
void setArray(VARIANT& variant, const MetadataEntry& entry)
{
    const auto pair = entry.as<std::array<Value, 2>>();
    setVariantArray<Value>(variant, pair);
}

// Number must match the variant's own type, as nothing is converted here: a 16-bit variant offered
// for a U32 key is refused, not widened.
template <class Number>
HRESULT readNumber(const VARIANT& variant, MetadataEntry& entry)
{
    const Number* const number = variantValue<Number>(variant);
    if (!number) return E_INVALIDARG;
    entry = MetadataEntry(*number);
    return S_OK;
}

// Takes an array of floats or of bytes and keeps its raw memory, so two floats become a blob of 8
// bytes.
HRESULT readBlob(const VARIANT& variant, MetadataEntry& entry)
{
    const auto floats = std::as_bytes(arrayElements<float>(variant));
    // A null data pointer, not a size of zero, is what tells that the array isn't one of floats.
    const auto bytes = floats.data() ? floats : std::as_bytes(arrayElements<uint8_t>(variant));
    if (!bytes.data()) return E_INVALIDARG;
    entry = MetadataEntry(std::string(reinterpret_cast<const char*>(bytes.data()), bytes.size()));
    return S_OK;
}

HRESULT readFloatPair(const VARIANT& variant, MetadataEntry& entry)
{
    const auto* array = variantValue<SAFEARRAY*>(variant);
    // The element type is checked separately from the length, so an array of another type gives
    // E_FAIL and a float array that is too short gives E_INVALIDARG.
    if (!array || !*array || (*array)->vt != VariantTypeFloat32) return E_FAIL;
    const auto floats = arrayElements<float>(variant);
    if (floats.size() < 2) return E_INVALIDARG;
    // Further elements are ignored: of three floats the first two are kept.
    entry = MetadataEntry(std::array{floats[0], floats[1]});
    return S_OK;
}

HRESULT readText(const VARIANT& variant, MetadataEntry& entry)
{
    const auto* text = variantValue<CFStringRef>(variant);
    if (!text || !*text) return E_INVALIDARG;
    entry = MetadataEntry(cfStringToString(*text));
    return S_OK;
}

} // namespace

HRESULT metadataValueToVariant(ZelkMetadataType type, const MetadataEntry& entry, VARIANT& variant)
{
    VariantInit(&variant);
    if (entry.isNull) return E_FAIL;
    switch (type) {
    case ZelkMetadataType::Blob:
        // The length is passed along, so zero bytes inside the blob don't cut it short.
        setVariantArray<uint8_t>(variant, {reinterpret_cast<const uint8_t*>(entry.data.data()), entry.data.size()});
        return S_OK;
    case ZelkMetadataType::U16:
        setVariant(variant, entry.as<uint16_t>());
        return S_OK;
    case ZelkMetadataType::U32:
        setVariant(variant, entry.as<uint32_t>());
        return S_OK;
    case ZelkMetadataType::U32Pair:
        setArray<uint32_t>(variant, entry);
        return S_OK;
    case ZelkMetadataType::S16:
        setVariant(variant, entry.as<int16_t>());
        return S_OK;
    case ZelkMetadataType::S32:
        setVariant(variant, entry.as<int32_t>());
        return S_OK;
    case ZelkMetadataType::Float:
        setVariant(variant, entry.as<float>());
        return S_OK;
    case ZelkMetadataType::FloatPair:
        setArray<float>(variant, entry);
        return S_OK;
    case ZelkMetadataType::ShortString:
    case ZelkMetadataType::String:
        setVariantText(variant, entry.data);
        return S_OK;
    case ZelkMetadataType::None:
        break;
    }
    return E_FAIL;
}

HRESULT variantToMetadataValue(ZelkMetadataType type, const VARIANT& variant, MetadataEntry& entry)
{
    switch (type) {
    case ZelkMetadataType::Blob:
        return readBlob(variant, entry);
    case ZelkMetadataType::U16:
        return readNumber<uint16_t>(variant, entry);
    case ZelkMetadataType::U32:
        return readNumber<uint32_t>(variant, entry);
    case ZelkMetadataType::S16:
        return readNumber<int16_t>(variant, entry);
    case ZelkMetadataType::S32:
        return readNumber<int32_t>(variant, entry);
    case ZelkMetadataType::Float:
        return readNumber<float>(variant, entry);
    case ZelkMetadataType::FloatPair:
        return readFloatPair(variant, entry);
    case ZelkMetadataType::ShortString:
    case ZelkMetadataType::String:
        return readText(variant, entry);
    // U32Pair and None end up here.
    default:
        return E_FAIL;
    }
}

} // namespace zelk
