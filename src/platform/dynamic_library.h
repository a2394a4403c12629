// Loads dynamic libraries and finds out where a loaded one lies on disk.

#pragma once

#include <string>
#include <string_view>
#include <utility>

namespace zelk {

void* openDynamicLibrary(const char* path);
void* findDynamicSymbol(void* library, const char* name);
void closeDynamicLibrary(void* library);

// Returns the file of the library or program that contains the address, or an empty string when there is none.
std::string imagePathOf(const void* address);

// Returns the directory of that file with a final '/', or "./" when the file is unknown.
std::string moduleDirectoryOf(const void* address);

// Returns the directory with its final '/', and the file name. Backslashes count as '/'.
std::pair<std::string, std::string> splitPath(std::string_view path);
std::string directoryWithTrailingSlash(std::string_view path);

} // namespace zelk
