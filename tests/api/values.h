// Strings and value records that release themselves at the end of their scope, and functions that turn values and
// metadata into plain texts.

#pragma once

#include "api/values/object.h"
#include "api/values/variant.h"

#include <map>
#include <sstream>
#include <string>
#include <vector>

namespace zelk::test {

class Text {
public:
    explicit Text(std::string_view text) : string(createCFString(text)) {}
    explicit Text(const char* text) : string(text ? createCFString(text) : nullptr) {}
    Text(const Text&) = delete;
    Text& operator=(const Text&) = delete;
    ~Text() { releaseCFString(string); }
    operator CFStringRef() const { return string; }

private:
    const CFStringRef string;
};

struct Value : VARIANT {
    Value() { VariantInit(this); }
    explicit Value(const char* text) { setVariantText(*this, text); }
    template <class Number>
    explicit Value(Number number)
    {
        setVariant(*this, number);
    }
    template <class Element>
    explicit Value(const std::vector<Element>& elements)
    {
        setVariantArray<Element>(*this, elements);
    }
    Value(const Value&) = delete;
    Value& operator=(const Value&) = delete;
    ~Value() { VariantClear(this); }
    operator const VARIANT*() const { return this; }
};

// Returns the type and the value, such as "u16 5" or "f32 0.5 0.25". A text comes without its type.
inline std::string describe(const VARIANT& variant)
{
    std::ostringstream out;
    const auto isNumber = [&](const char* type, const auto* number) {
        if (number) out << type << ' ' << *number;
        return number != nullptr;
    };
    const auto isArray = [&](const char* type, auto elements) {
        if (elements.data()) out << type;
        for (const auto element : elements) out << ' ' << +element;
        return elements.data() != nullptr;
    };
    if (const auto* text = variantValue<CFStringRef>(variant)) return cfStringToString(*text);
    if (isNumber("u16", variantValue<uint16_t>(variant)) || isNumber("s16", variantValue<int16_t>(variant)) ||
        isNumber("u32", variantValue<uint32_t>(variant)) || isNumber("s32", variantValue<int32_t>(variant)) ||
        isNumber("f32", variantValue<float>(variant)) || isArray("u8", arrayElements<uint8_t>(variant)) ||
        isArray("u32", arrayElements<uint32_t>(variant)) || isArray("f32", arrayElements<float>(variant))) {
        return out.str();
    }
    return "nothing";
}

inline std::string resultName(HRESULT result)
{
    std::ostringstream out;
    out << std::hex << result;
    return out.str();
}

// Returns the description of the value that a getter gives, or its result code when it fails.
template <class Get>
std::string valueFrom(Get get)
{
    Value value;
    const HRESULT result = get(&value);
    return result == S_OK ? describe(value) : "failure " + resultName(result);
}

template <class Get>
std::string textFrom(Get get)
{
    CFStringRef string = nullptr;
    if (get(&string) != S_OK) return "no text";
    const std::string text = cfStringToString(string);
    releaseCFString(string);
    return text;
}

// Returns everything that the iterator finds, and releases the iterator.
inline std::map<std::string, std::string> readMetadata(IZelkMetadataIterator* iterator)
{
    std::map<std::string, std::string> metadata;
    const auto owned = Ref<IZelkMetadataIterator>::take(iterator);
    CFStringRef key = nullptr;
    for (HRESULT step = S_OK; step == S_OK && iterator->GetKey(&key) == S_OK; step = iterator->Next()) {
        metadata[cfStringToString(key)] = valueFrom([&](VARIANT* value) { return iterator->GetData(value); });
        releaseCFString(key);
    }
    return metadata;
}

} // namespace zelk::test
