// The stages that a frame's job runs through.

#pragma once

#include <cstdint>

namespace zelk {

// The first four run on the processor. Back-ends have 0x10 to 0x40; asked for 0x70 they do all that is left.
enum JobFlags : uint32_t {
    JobFlagDecode = 0x01,
    JobFlagAuxPlane = 0x02,
    JobFlagBoundaryFilter = 0x04,
    JobFlagProcess = 0x08,
    JobFlagBackEndProcess = 0x40,
    JobFlagCoefficientPlanes = 0x80, // decode coefficients, plane by plane
    JobFlagsCpuStages = 0x0F,
    JobFlagsBackEndStages = 0x70,
    JobFlagsImage = JobFlagProcess | JobFlagBackEndProcess,
};

} // namespace zelk
