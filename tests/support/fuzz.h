// Runs tests with random damage for the number of rounds that a test asks for, or for ZELK_FUZZ_SECONDS when that is
// set.

#pragma once

#include <chrono>
#include <cstdint>
#include <cstdlib>
#include <gtest/gtest.h>
#include <random>

namespace zelk::test {

// Calls `run(random, round)`. A round does the same every time, since its number is the seed.
template <class Run>
void fuzz(uint32_t rounds, Run&& run)
{
    using Clock = std::chrono::steady_clock;
    const char* const seconds = std::getenv("ZELK_FUZZ_SECONDS");
    const auto end = Clock::now() + std::chrono::seconds(seconds ? std::atoi(seconds) : 0);
    for (uint32_t round = 0; seconds ? Clock::now() < end : round < rounds; ++round) {
        SCOPED_TRACE(testing::Message() << "round " << round);
        std::mt19937 random(round);
        run(random, round);
        if (testing::Test::HasFatalFailure()) return;
    }
}

} // namespace zelk::test
