#pragma once

#include <array>
#include <cstdint>

namespace zelk {

struct CpuInfo {
    using Name = std::array<char, 48>;

    uint32_t hardwareThreadCount;
    bool hasAvx, hasAvx2; // never set by probeCpuInfo, so we look for no instruction-set libraries
    bool hasNeon;         // the vector instructions that the built-in kernels are compiled for
    Name brandString;     // empty when it can't be read
};

CpuInfo probeCpuInfo() noexcept;

// Returns CpuInfo::hasNeon without opening a file.
bool hasKernelInstructions();

} // namespace zelk
