// The processor's name, threads and vector instructions on Linux.

#include "platform/cpu_info.h"

#include <fstream>
#include <string>
#include <thread>

namespace zelk {
namespace {

bool hasKernelInstructions()
{
#if defined(__x86_64__)
    return __builtin_cpu_supports("x86-64-v3");
#else
    return true;
#endif
}

std::string processorName()
{
    std::ifstream file("/proc/cpuinfo");
    for (std::string line; std::getline(file, line);) {
        if (!line.starts_with("model name")) continue;
        const size_t colon = line.find(": ");
        return colon == std::string::npos ? std::string() : line.substr(colon + 2);
    }
    return {};
}

} // namespace

CpuInfo probeCpuInfo()
{
    CpuInfo info{};
    info.hasNeon = hasKernelInstructions();
    info.hardwareThreadCount = std::thread::hardware_concurrency();
    processorName().copy(info.brandString, sizeof(info.brandString) - 1);
    return info;
}

} // namespace zelk
