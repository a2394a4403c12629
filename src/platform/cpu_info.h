// What the processor offers.

#pragma once

#include <array>
#include <cstdint>

namespace zelk {

struct CpuInfo {
    using Name = std::array<char, 48>;

    uint32_t hardwareThreadCount;
    bool hasAvx, hasAvx2; // whether to look for instruction-set libraries made for them: never
    bool hasNeon;         // the vector instructions that the built-in kernels are compiled for
    Name brandString;     // empty when it can't be read
};

CpuInfo probeCpuInfo() noexcept;

// CpuInfo::hasNeon alone, for which no file is opened.
bool hasKernelInstructions();

} // namespace zelk
