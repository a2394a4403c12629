/*
 * Checks the string functions with valid and broken UTF-8. Creating a string from broken bytes
 * must fail, while toValidUtf8 replaces each bad byte and keeps the rest. Strings that could be
 * made are then measured, copied out and released. A second test covers copies, null and an
 * unknown encoding.
 */
#include "platform/strings.h"

#include <array>
#include <gtest/gtest.h>

namespace zelk {
namespace {

TEST(Strings, HoldOnlyUtf8)
{
    struct Case {
        const char* text;
        long length;          // in UTF-16 units, or -1 when there must be no string
        const char* repaired; // with replacement characters
    };
    // Characters above U+FFFF take two UTF-16 units, so the single one in the fourth row has
    // length 2. The row with the umlaut has 9 units: six letters, a space and two characters. In a
    // broken sequence each byte gets a replacement of its own, so a cut character of two bytes
    // becomes two.
    constexpr Case cases[] = {
        {"", 0, ""}, {"A001", 4, "A001"}, {"Z\u00FCrich \u65E5\u672C", 9, "Z\u00FCrich \u65E5\u672C"},
        {"\U0001F3A5", 2, "\U0001F3A5"}, {"\xF4\x8F\xBF\xBF", 2, "\xF4\x8F\xBF\xBF"},
        {"\xC0\xAF", -1, "\uFFFD\uFFFD"},                     // overlong
        {"\xE0\x80\xAF", -1, "\uFFFD\uFFFD\uFFFD"},           // overlong
        {"\xED\xA0\x80", -1, "\uFFFD\uFFFD\uFFFD"},           // surrogate
        {"\xF4\x90\x80\x80", -1, "\uFFFD\uFFFD\uFFFD\uFFFD"}, // above the last character
        {"a\xE6\x97", -1, "a\uFFFD\uFFFD"},                   // cut
        {"\x80z", -1, "\uFFFDz"},                             // begins in the middle
    };
    for (const Case& row : cases) {
        SCOPED_TRACE(row.repaired);
        EXPECT_EQ(toValidUtf8(row.text), row.repaired);
        const CFStringRef string = CFStringCreateWithCString(nullptr, row.text, kCFStringEncodingUTF8);
        // Null is expected for exactly the rows with length -1. Those have nothing to measure or
        // release, so the loop goes on.
        ASSERT_EQ(string != nullptr, row.length >= 0);
        if (!string) continue;
        EXPECT_EQ(CFStringGetLength(string), row.length);
        std::array<char, 64> buffer{};
        // Counts bytes and the terminating zero, unlike the length above.
        const long size = static_cast<long>(std::string_view(row.text).size()) + 1;
        // One byte too few must be refused, and the exact size must do. For the empty text these
        // are 0 and 1.
        EXPECT_FALSE(CFStringGetCString(string, buffer.data(), size - 1, kCFStringEncodingUTF8));
        EXPECT_TRUE(CFStringGetCString(string, buffer.data(), size, kCFStringEncodingUTF8));
        EXPECT_STREQ(buffer.data(), row.text);
        // The maximum leaves out the terminating zero, so one is added before comparing.
        EXPECT_GE(CFStringGetMaximumSizeForEncoding(row.length, kCFStringEncodingUTF8) + 1, size);
        CFRelease(string);
    }
}

TEST(Strings, CopiesShareOneText)
{
    const CFStringRef string = CFStringCreateWithCString(nullptr, "reel", kCFStringEncodingUTF8);
    const CFStringRef copy = CFStringCreateCopy(nullptr, string);
    CFRelease(string);
    // The copy must hold the text by itself or share it, as the original has already been
    // released.
    EXPECT_EQ(cfStringToString(copy), "reel");
    CFRelease(copy);
    // Releasing null must do nothing.
    CFRelease(nullptr);
    EXPECT_EQ(CFStringCreateWithCString(nullptr, nullptr, kCFStringEncodingUTF8), nullptr);
    EXPECT_EQ(CFStringCreateWithCString(nullptr, "reel", 0), nullptr);
}

} // namespace
} // namespace zelk
