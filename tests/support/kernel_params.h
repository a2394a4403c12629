// Parameters of the output kernels as a camera in daylight gives them.

#pragma once

#include "kernels/output_kernel.h"

#include <memory>

namespace zelk::test {

// The format is an index into outputFormats. The rectangles and the number of plane rows are left to be set.
std::unique_ptr<OutputKernelParams> makeKernelParams(uint32_t format, uint32_t flags, uint32_t anamorphicMode);

} // namespace zelk::test
