// Turns the values of a sidecar into its text.

#pragma once

#include "sidecar/sidecar_file.h"

#include <string>

namespace zelk {

std::string writeSidecar(const ZelkSidecarCache& cache, const ZelkSidecarClip& clip);

} // namespace zelk
