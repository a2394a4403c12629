// Memory and threads that run out when a test says so. It holds for the whole test program.

#pragma once

#include <atomic>
#include <cstdint>

namespace zelk::test {

// Counts requests, on all threads, and refuses some.
class Supply {
public:
    void refuse(uint64_t after, uint64_t count = 1); // lets so many requests pass first
    bool restore();                                  // whether any was refused
    bool grants();

private:
    std::atomic<uint64_t> requests = 0, firstRefused = 0, endOfRefused = 0;
};

extern Supply memorySupply; // operator new and alignedAlloc, but not for the fake back-end
extern Supply threadSupply;

// Blocks from alignedAlloc that have not been freed.
extern std::atomic<int> alignedBlocks;

} // namespace zelk::test
