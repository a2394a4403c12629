// Dynamic loading, and where a loaded image lies on disk.

#pragma once

#include <string>
#include <string_view>
#include <utility>

namespace zelk {

void* openDynamicLibrary(const char* path);
void* findDynamicSymbol(void* library, const char* name);
void closeDynamicLibrary(void* library);

// The file of the loaded image that holds the address; empty when there is none.
std::string imagePathOf(const void* address);

// The directory of that file with a final '/'; "./" when the file is unknown.
std::string moduleDirectoryOf(const void* address);

// Directory (with its final '/') and file name. Backslashes count as '/'.
std::pair<std::string, std::string> splitPath(std::string_view path);
std::string directoryWithTrailingSlash(std::string_view path);

} // namespace zelk
