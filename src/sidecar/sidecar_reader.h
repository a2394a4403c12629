// Turns the text of a sidecar into values.

#pragma once

#include "sidecar/sidecar_file.h"

#include <istream>
#include <string_view>

namespace zelk {

// Fills an empty cache; what it holds after a failure is of no use. Problems are reported under the path.
ZelkSidecarReadStatus readSidecar(std::istream& input, std::string_view path, const ZelkSidecarClip& clip,
    ZelkSidecarErrorDelegate* errorDelegate, ZelkSidecarCache& cache);

} // namespace zelk
