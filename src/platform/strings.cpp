/*
 * Checks, counts and converts the strings that callers hold as CFStringRef. createCFString()
 * accepts only text that characterLength() can walk to its end, and CFStringGetLength() relies on
 * that when it looks at single bytes. A string starts with one reference, and the release that
 * takes the last one deletes it. The CF functions at the end wrap those of the namespace or read
 * the text directly.
 */
#include "platform/strings.h"

#include <atomic>
#include <cstring>

struct CFStringObject {
    explicit CFStringObject(std::string_view characters) : text(characters) {}

    // Mutable because the count changes through pointers to const, and atomic because threads may
    // share a string.
    mutable std::atomic<uint32_t> references{1};
    const std::string text;
};

namespace zelk {
namespace {

// Returns the length of the character at the start of the text in bytes, or 0 when it is not valid UTF-8.
size_t characterLength(std::string_view text)
{
    // Bytes past the end read as 0, which continues no character, so a character that is cut off
    // is refused.
    const auto byte = [&](size_t i) { return i < text.size() ? uint8_t(text[i]) : 0u; };
    const auto continues = [&](size_t i) { return (byte(i) & 0xC0) == 0x80; };
    const uint32_t first = byte(0);
    if (first < 0x80) return 1;
    // 0x80 to 0xBF only continue a character, and 0xC0 and 0xC1 could only start needlessly long
    // forms of ASCII.
    if (first < 0xC2) return 0;
    if (first < 0xE0) return continues(1) ? 2 : 0;
    if (first < 0xF0) {
        const bool overlong = first == 0xE0 && byte(1) < 0xA0;
        const bool surrogate = first == 0xED && byte(1) >= 0xA0;
        return continues(1) && continues(2) && !overlong && !surrogate ? 3 : 0;
    }
    // F4 90 80 80 would be U+110000, just past the last code point, U+10FFFF.
    const bool outside = (first == 0xF0 && byte(1) < 0x90) || (first == 0xF4 && byte(1) >= 0x90) || first > 0xF4;
    return continues(1) && continues(2) && continues(3) && !outside ? 4 : 0;
}

bool isUtf8(std::string_view text)
{
    while (!text.empty()) {
        const size_t length = characterLength(text);
        if (length == 0) return false;
        text.remove_prefix(length);
    }
    return true;
}

} // namespace

CFStringRef createCFString(std::string_view text)
{
    text = text.substr(0, text.find('\0'));
    return isUtf8(text) ? new CFStringObject(text) : nullptr;
}

CFStringRef retainCFString(CFStringRef string)
{
    if (string) ++string->references;
    return string;
}

void releaseCFString(CFStringRef string)
{
    // The decrement and its result are one atomic step, so only one thread sees 0.
    if (string && --string->references == 0) delete string;
}

const std::string& cfStringToString(CFStringRef string)
{
    return string->text;
}

std::string toValidUtf8(std::string_view text)
{
    std::string result;
    while (!text.empty()) {
        const size_t length = characterLength(text);
        result += length ? text.substr(0, length) : "\uFFFD";
        text.remove_prefix(length ? length : 1);
    }
    return result;
}

} // namespace zelk

CFStringRef CFStringCreateWithCString(const void*, const char* text, uint32_t encoding)
try {
    return text && encoding == kCFStringEncodingUTF8 ? zelk::createCFString(text) : nullptr;
} catch (...) {
    return nullptr;
}

CFStringRef CFStringCreateCopy(const void*, CFStringRef string)
{
    // A string never changes, so another reference serves as the copy.
    return zelk::retainCFString(string);
}

bool CFStringGetCString(CFStringRef string, char* buffer, long bufferSize, uint32_t encoding)
{
    if (!string || !buffer || encoding != kCFStringEncodingUTF8) return false;
    // The size includes the final NUL: "abc" needs a buffer of 4. A negative buffer size must be
    // refused before the cast, which would make it huge.
    const size_t size = string->text.size() + 1;
    if (bufferSize < 0 || size > size_t(bufferSize)) return false;
    std::memcpy(buffer, string->text.c_str(), size);
    return true;
}

// Counts UTF-16 units: one for each character, and two for characters of four bytes.
long CFStringGetLength(CFStringRef string)
{
    long length = 0;
    if (string) {
        for (const char c : string->text) {
            const uint8_t byte = uint8_t(c);
            length += (byte & 0xC0) != 0x80;
            length += byte >= 0xF0;
        }
    }
    return length;
}

long CFStringGetMaximumSizeForEncoding(long length, uint32_t)
{
    // A UTF-16 unit takes at most 3 bytes in UTF-8, and a pair of units takes 4. The final NUL is
    // not included.
    return 3 * length;
}

void CFRelease(const void* object)
{
    zelk::releaseCFString(static_cast<CFStringRef>(object));
}
