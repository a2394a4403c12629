#include "platform/cpu_info.h"

#include <algorithm>
#include <cstdio>
#include <thread>

#if defined(__x86_64__)
#include <cpuid.h>
#endif

namespace zelk {
namespace {

CpuInfo::Name readProcessorName()
{
    CpuInfo::Name name{};
    std::FILE* const file = std::fopen("/proc/cpuinfo", "re");
    if (!file) return name;
    for (char line[256]; std::fgets(line, sizeof line, file);) {
        if (std::sscanf(line, "model name : %47[^\n]", name.data()) == 1) break;
    }
    std::fclose(file);
    return name;
}

} // namespace

// On x86-64 the kernels are built for x86-64-v3. __builtin_cpu_supports doesn't know that name in clang 16, nor the
// names of its last three instruction sets, so we read their bits.
bool hasKernelInstructions()
{
#if defined(__x86_64__)
    __builtin_cpu_init(); // this may run before the constructor that normally does it
    const auto hasBits = [](unsigned leaf, unsigned bits) {
        unsigned a = 0, b = 0, c = 0, d = 0;
        return __get_cpuid(leaf, &a, &b, &c, &d) && (c & bits) == bits;
    };
    return __builtin_cpu_supports("avx2") && __builtin_cpu_supports("fma") && __builtin_cpu_supports("bmi") &&
           __builtin_cpu_supports("bmi2") && hasBits(1, bit_MOVBE | bit_F16C) && hasBits(0x80000001, bit_LZCNT);
#else
    return true;
#endif
}

CpuInfo probeCpuInfo() noexcept
{
    static const CpuInfo::Name name = readProcessorName();
    static const bool hasNeon = hasKernelInstructions();
    return {.hardwareThreadCount = std::max(std::thread::hardware_concurrency(), 1u),
        .hasAvx = false,
        .hasAvx2 = false,
        .hasNeon = hasNeon,
        .brandString = name};
}

} // namespace zelk
