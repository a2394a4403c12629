// The strings that cross the public interface: immutable, counted UTF-8 texts.

#pragma once

#include "corvantine_raw_api.h"

#include <string>
#include <string_view>

namespace zelk {

// A new string up to the text's first NUL; null when that is not UTF-8. The caller releases it.
CFStringRef createCFString(std::string_view text);
CFStringRef retainCFString(CFStringRef string);
void releaseCFString(CFStringRef string);

// The text of a string that is not null.
const std::string& cfStringToString(CFStringRef string);

// The text with every byte that is not part of a UTF-8 character replaced by U+FFFD.
std::string toValidUtf8(std::string_view text);

} // namespace zelk
