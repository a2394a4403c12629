// Lets memory and threads run out, or a disk fail or hang, when a test says so. This works on the whole test program.

#pragma once

#include <atomic>
#include <cstdint>
#include <functional>

namespace zelk::test {

// Counts the requests of all threads and refuses some of them.
class Supply {
public:
    void refuse(uint64_t after, uint64_t count = 1); // grants `after` more requests, then refuses `count`
    bool restore();                                  // returns whether a request was refused
    bool grants();

private:
    std::atomic<uint64_t> requests = 0, firstRefused = 0, endOfRefused = 0;
};

extern Supply memorySupply; // for operator new and alignedAlloc, but never refuses the fake back-end
extern Supply threadSupply;
extern Supply readSupply; // for pread

// Runs before each fsync.
extern std::function<void()> onSync;

// Blocks from alignedAlloc that have not been freed.
extern std::atomic<int> alignedBlocks;

} // namespace zelk::test
