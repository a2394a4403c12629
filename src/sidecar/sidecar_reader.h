// Turns the text of a sidecar into values.

#pragma once

#include "sidecar/sidecar_file.h"

#include <streambuf>
#include <string_view>

namespace zelk {

// Fills an empty cache; what it holds after a failure is of no use. Problems are reported under the path.
// What the input throws passes through.
ZelkSidecarReadStatus readSidecar(std::streambuf& input, std::string_view path, const ZelkSidecarClip& clip,
    ZelkSidecarErrorDelegate* errorDelegate, ZelkSidecarCache& cache);

} // namespace zelk
