// Checks how large blocks get along with the C library's allocator, which the sanitizers replace.

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

#include "platform/memory.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <vector>

namespace zelk {
namespace {

uint64_t addressesInUse()
{
    uint64_t pages = 0;
    std::ifstream("/proc/self/statm") >> pages;
    return pages * systemPageSize();
}

TEST(Memory, LargeBlocksTakeFewAddressesAndGiveTheirMemoryBack)
{
    // After this the C library keeps freed blocks that are smaller.
    void* volatile large = std::malloc(31 << 20);
    std::free(large);

    constexpr uint64_t size = 3'000'000;
    const uint64_t before = addressesInUse();
    std::vector<void*> blocks(20);
    for (void*& block : blocks) {
        block = alignedAlloc(size, 32);
        ASSERT_NE(block, nullptr);
        std::memset(block, 1, size);
    }
    EXPECT_LT(addressesInUse() - before, 2 * size * blocks.size());

    // The last one keeps the C library from giving up the addresses of the others.
    void* const last = blocks.back();
    blocks.pop_back();
    for (void* block : blocks) alignedFree(block);
    for (void* block : blocks) {
        std::vector<unsigned char> isResident(size / systemPageSize());
        if (mincore(block, isResident.size() * systemPageSize(), isResident.data()) != 0) continue; // not mapped
        EXPECT_EQ(std::ranges::count(isResident, 0), ptrdiff_t(isResident.size()));
    }
    alignedFree(last);
}

} // namespace
} // namespace zelk

#endif
