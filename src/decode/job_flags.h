// The stages that a frame's job runs through.

#pragma once

#include <cstdint>

namespace zelk {

// The first four run on the processor, 0x10 to 0x40 on a back-end. A back-end that gets 0x70 does everything after
// decoding.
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
