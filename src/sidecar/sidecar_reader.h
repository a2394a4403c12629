// Turns the text of a sidecar into values.

#pragma once

#include "sidecar/sidecar_file.h"

#include <streambuf>
#include <string_view>

namespace zelk {

// Fills an empty cache. Don't use its values after a failure. The path is only for the reports. Lets exceptions of the
// input through.
ZelkSidecarReadStatus readSidecar(std::streambuf& input, std::string_view path, const ZelkSidecarClip& clip,
    ZelkSidecarErrorDelegate* errorDelegate, ZelkSidecarCache& cache);

} // namespace zelk
