// Metadata values to variants and back, and the two iterators.

#include "api/metadata_iterator.h"

#include "api/variant.h"

namespace zelk {
namespace {

// The entry must hold exactly the two values that the pair types have; they become an array of two
// elements.
template <class Value>
void setArray(VARIANT& variant, const MetadataEntry& entry)
{
    const auto pair = entry.as<std::array<Value, 2>>();
    setVariantArray<Value>(variant, pair);
}

template <class Number>
HRESULT readNumber(const VARIANT& variant, MetadataEntry& entry)
{
    const Number* const number = variantValue<Number>(variant);
    if (!number) return E_INVALIDARG;
    // The entry is replaced only after the type check, so a refused variant leaves it unchanged.
    entry = MetadataEntry(*number);
    return S_OK;
}

HRESULT readBlob(const VARIANT& variant, MetadataEntry& entry)
{
    // An array of floats is tried first, then one of bytes. Floats are stored as their raw bytes,
    // so three of them make a blob of 12 bytes.
    const auto floats = std::as_bytes(arrayElements<float>(variant));
    const auto bytes = floats.data() ? floats : std::as_bytes(arrayElements<uint8_t>(variant));
    if (!bytes.data()) return E_INVALIDARG;
    // The length is passed along, because a blob may contain zero bytes that would otherwise end
    // the string.
    entry = MetadataEntry(std::string(reinterpret_cast<const char*>(bytes.data()), bytes.size()));
    return S_OK;
}

HRESULT readFloatPair(const VARIANT& variant, MetadataEntry& entry)
{
    const auto* array = variantValue<SAFEARRAY*>(variant);
    // A variant without an array of floats gives E_FAIL, while an array that is too short gives
    // E_INVALIDARG below.
    if (!array || !*array || (*array)->vt != VariantTypeFloat32) return E_FAIL;
    const auto floats = arrayElements<float>(variant);
    if (floats.size() < 2) return E_INVALIDARG;
    // Further elements are ignored: of {1, 2, 3} the entry gets 1 and 2.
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

// Moves on to the next key that passes the filter.
template <class Iterator, class Passes>
HRESULT advance(Iterator& iterator, Passes&& passes)
{
    // Reaching the end gives S_FALSE once, and a further call gives E_FAIL. With the keys A, B and
    // C, where B fails the filter, the calls from A give S_OK at C, then S_FALSE, then E_FAIL.
    if (iterator.atEnd()) return E_FAIL;
    // The move comes before the test, as the current key has passed already and would otherwise
    // never be left.
    do {
        iterator.next();
    } while (!iterator.atEnd() && !passes());
    return iterator.atEnd() ? S_FALSE : S_OK;
}

template <class Iterator, class KeyInfo>
HRESULT giveValue(const Iterator& iterator, const KeyInfo& info, VARIANT* value)
{
    // The caller's variant may be uninitialised memory. This makes it a valid empty one, also for
    // when the conversion fails, but does not free an earlier value.
    VariantInit(value);
    return metadataValueToVariant(info.valueType, iterator.value(), *value);
}

} // namespace

bool metadataKeyPassesFilter(bool isInternal, uint32_t filter)
{
    // A filter that is neither of the two values lets no key through.
    return filter == allKeys || (filter == publicKeys && !isInternal);
}

HRESULT metadataValueToVariant(ZelkMetadataType type, const MetadataEntry& entry, VARIANT& variant)
{
    // A null entry has no value to convert, whatever its type, and the variant is left alone.
    if (entry.isNull) return E_FAIL;
    switch (type) {
    case ZelkMetadataType::Blob:
        // A blob comes out as an array of bytes, even if readBlob made it from floats.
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
    // U32Pair ends up here together with None, so a pair of integers can be given to a caller but
    // not taken from one.
    default:
        return E_FAIL;
    }
}

ZelkClipMetadataIterator::ZelkClipMetadataIterator(
    IUnknown& clip, std::mutex& clipMutex, ZelkMovieReader& reader, uint32_t filter)
    : clip(&clip), clipMutex(clipMutex), filter(filter), current(reader)
{
    // advance() moves at least one key on, so it may run only if the first key fails the filter.
    // Otherwise that key would be lost.
    if (!current.atEnd() && !passes()) advance(current, [&] { return passes(); });
}

bool ZelkClipMetadataIterator::passes() const
{
    return metadataKeyPassesFilter(clipMetadataKeyInfo(current.key()).internal, filter);
}

HRESULT ZelkClipMetadataIterator::Next()
{
    // The iterator reads through the clip's reader, which other calls on the clip use too, so
    // moving on and reading a value both hold the clip's mutex.
    const std::lock_guard lock(clipMutex);
    return guarded([&] { return advance(current, [&] { return passes(); }); });
}

HRESULT ZelkClipMetadataIterator::GetKey(CFStringRef* key)
{
    if (!key) return E_POINTER;
    return current.atEnd() ? E_FAIL : giveString(clipMetadataKeyInfo(current.key()).name, key);
}

HRESULT ZelkClipMetadataIterator::GetData(VARIANT* value)
{
    if (!value) return E_POINTER;
    const std::lock_guard lock(clipMutex);
    if (current.atEnd()) return E_FAIL;
    return guarded([&] { return giveValue(current, clipMetadataKeyInfo(current.key()), value); });
}

ZelkFrameMetadataIterator::ZelkFrameMetadataIterator(const ZelkMetadataPerFrameRecord& record, uint32_t filter)
    : current(record)
{
    while (!current.atEnd() && !metadataKeyPassesFilter(false, filter)) current.next();
}

HRESULT ZelkFrameMetadataIterator::Next()
{
    // No filter is needed here. It treats all frame keys alike, so the constructor has either kept
    // the first key or run to the end.
    return advance(current, [] { return true; });
}

HRESULT ZelkFrameMetadataIterator::GetKey(CFStringRef* key)
{
    if (!key) return E_POINTER;
    return current.atEnd() ? E_FAIL : giveString(frameMetadataKeyInfo(current.key()).name, key);
}

HRESULT ZelkFrameMetadataIterator::GetData(VARIANT* value)
{
    if (!value) return E_POINTER;
    if (current.atEnd()) return E_FAIL;
    return guarded([&] { return giveValue(current, frameMetadataKeyInfo(current.key()), value); });
}

} // namespace zelk
