// Makes parameters for the output kernels like those of a camera in daylight.

#pragma once

#include "kernels/output_kernel.h"

#include <memory>

namespace zelk::test {

// The format is an index into outputFormats. The caller sets the rectangles and the number of plane rows.
std::unique_ptr<OutputKernelParams> makeKernelParams(uint32_t format, uint32_t flags, uint32_t anamorphicMode);

} // namespace zelk::test
