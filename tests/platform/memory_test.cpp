#include "platform/memory.h"

#include <cstdlib>
#include <cstring>
#include <fstream>
#include <gtest/gtest.h>
#include <vector>

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/asan_interface.h>
#endif

namespace zelk {
namespace {

uint64_t addressesInUse()
{
    uint64_t pages = 0;
    std::ifstream("/proc/self/statm") >> pages;
    return pages * systemPageSize();
}

TEST(Memory, LargeBlocksTakeFewAddressesAndGiveThemBack)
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
    EXPECT_LT(addressesInUse(), before + 2 * size * blocks.size());

    // The last one would keep the C library from giving up the addresses of the others.
    void* const last = blocks.back();
    blocks.pop_back();
    for (void* block : blocks) alignedFree(block);
    EXPECT_LT(addressesInUse(), before + 4 * size);
    alignedFree(last);
}

#ifdef __SANITIZE_ADDRESS__
TEST(Memory, TheNextOwnerOfALargeBlocksAddressesMayUseThemAll)
{
    constexpr uint64_t size = 2'000'000;
    auto* const block = static_cast<char*>(alignedAlloc(size, 32));
    ASSERT_TRUE(__asan_address_is_poisoned(block + size));
    alignedFree(block);
    EXPECT_FALSE(__asan_address_is_poisoned(block + size));
}
#endif

} // namespace
} // namespace zelk
