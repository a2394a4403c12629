// What the processor offers.

#pragma once

#include <cstdint>

namespace zelk {

struct CpuInfo {
    uint32_t hardwareThreadCount;
    bool hasAvx, hasAvx2; // whether to look for instruction-set libraries made for them: never
    bool hasNeon;         // the vector instructions that the built-in kernels are compiled for
    char brandString[48]; // empty when it can't be read
};

CpuInfo probeCpuInfo();

} // namespace zelk
