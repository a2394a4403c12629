// The strings that cross the public interface: immutable, counted UTF-8 texts.

#pragma once

#include "corvantine_raw_api.h"

#include <string>
#include <string_view>

namespace zelk {

// Makes a string from the text up to its first NUL. Returns null when that is not UTF-8. The caller must release the
// string.
CFStringRef createCFString(std::string_view text);
CFStringRef retainCFString(CFStringRef string);
void releaseCFString(CFStringRef string);

// The string must not be null.
const std::string& cfStringToString(CFStringRef string);

// Replaces every byte that is not part of a UTF-8 character with U+FFFD.
std::string toValidUtf8(std::string_view text);

} // namespace zelk
