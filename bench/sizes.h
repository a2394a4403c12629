// How much work the benchmarks do. With ZELK_BENCH_SMALL in the environment it is just enough to see that they run.

#pragma once

#include <cstdint>
#include <cstdlib>

inline const bool smallRun = std::getenv("ZELK_BENCH_SMALL") != nullptr;
inline const uint32_t frameWidth = smallRun ? 384 : 3840, frameHeight = smallRun ? 216 : 2160;
