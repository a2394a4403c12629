// Who may read a file that replaces another one.

#pragma once

#include <sys/stat.h>

namespace zelk {

// Lets the same users read a new file as the one that it will replace, as far as createNewFile promises.
void copyAccess(int file, const char* replaced, struct stat old);

} // namespace zelk
