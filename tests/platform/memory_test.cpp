/*
 * Measures how alignedAlloc and alignedFree treat the memory of the whole process. Large blocks
 * should give their addresses back, smaller ones should be kept and used again without new page
 * faults, and many blocks should share few address ranges. The numbers come from the kernel's own
 * counts, so the tests compare a state before with one after and leave some slack. With
 * AddressSanitizer, further tests check which bytes are marked as unusable.
 */
#include "platform/memory.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <gtest/gtest.h>
#include <iterator>
#include <sys/mman.h>
#include <sys/resource.h>
#include <vector>

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/asan_interface.h>
#endif

namespace zelk {
namespace {

struct MemoryInUse {
    uint64_t addresses = 0, resident = 0;
};
MemoryInUse memoryInUse()
{
    MemoryInUse pages;
    // The first two numbers in this file are the size of the address space and the resident part,
    // both in pages. The return below turns them into bytes.
    std::ifstream("/proc/self/statm") >> pages.addresses >> pages.resident;
    return {pages.addresses * systemPageSize(), pages.resident * systemPageSize()};
}

TEST(Memory, LargeBlocksTakeFewAddressesAndGiveThemBack)
{
    // After this the C library keeps freed blocks that are smaller.
    void* volatile large = std::malloc(31 << 20);
    // Freeing a block that glibc had mapped by itself raises the size from which it maps blocks
    // singly. 31 MiB stays below the 32 MiB up to which it does so on 64-bit systems.
    std::free(large);

    constexpr uint64_t size = 3'000'000;
    const uint64_t before = memoryInUse().addresses;
    std::vector<void*> blocks(20);
    for (void*& block : blocks) {
        block = alignedAlloc(size, 32);
        ASSERT_NE(block, nullptr);
        std::memset(block, 1, size);
    }
    // Twenty blocks of 3 MB may take up to 120 MB of addresses, which leaves room for alignment.
    EXPECT_LT(memoryInUse().addresses, before + 2 * size * blocks.size());

    // The last one would keep the C library from giving up the addresses of the others.
    void* const last = blocks.back();
    blocks.pop_back();
    for (void* block : blocks) alignedFree(block);
    // Of the 12 MB allowed here, the last block needs 3 MB itself.
    EXPECT_LT(memoryInUse().addresses, before + 4 * size);
    alignedFree(last);
}

TEST(Memory, OtherBlocksNeedNoNewPagesWhenTheyAreUsedAgain)
{
    const auto pageFaults = [] {
        rusage usage{};
        getrusage(RUSAGE_SELF, &usage);
        return usage.ru_minflt;
    };
    for (const uint64_t size : {300'000, 1'200'000}) {
        const auto use = [&] {
            void* const block = alignedAlloc(size, 32);
            std::memset(block, 1, size);
            alignedFree(block);
        };
        // The first use may fault in all pages. Only the second one is measured.
        use();
        const long before = pageFaults();
        use();
        // With pages of 4096 bytes the larger size covers 292 pages, and fewer than 146 faults are
        // allowed. A block mapped afresh would need about one per page.
        EXPECT_LT(pageFaults() - before, long(size / systemPageSize() / 2)) << size;
    }
}

#ifndef __SANITIZE_THREAD__ // which needs address ranges of its own
// A process may have only so many address ranges, and the host needs some, too.
TEST(Memory, BlocksWithoutHugePagesShareAddressRanges)
{
    const auto ranges = [] {
        std::ifstream maps("/proc/self/maps");
        // The file has one line for each address range of the process.
        return std::count(std::istreambuf_iterator<char>(maps), {}, '\n');
    };
    std::vector<void*> blocks(100);
    // Counted after the vector has its storage, so that only the blocks can add ranges.
    const auto before = ranges();
    for (void*& block : blocks) block = alignedAlloc(1'200'000, 32);
    EXPECT_LT(ranges() - before, 20);
    for (void* block : blocks) alignedFree(block);
}

TEST(Memory, FreedBlocksGiveTheirMemoryBackWhenTheHostHasTakenAllAddressRanges)
{
    uint64_t most = 0;
    std::ifstream("/proc/sys/vm/max_map_count") >> most;
    if (most > 1'000'000) GTEST_SKIP() << "it would take long to use up so many address ranges";
    std::vector<void*> blocks(40);
    for (void*& block : blocks) {
        block = alignedAlloc(1'200'000, 32);
        std::memset(block, 1, 1'200'000);
    }
    // Reserves addresses without access, which takes no memory. Making every second page readable
    // then splits the range, and each split adds two, so the limit is met after about half of the
    // pages that could be changed.
    const uint64_t page = systemPageSize(), size = 2 * most * page;
    auto* const host = static_cast<char*>(mmap(nullptr, size, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
    ASSERT_NE(host, MAP_FAILED);
    uint64_t taken = page;
    while (taken < size && mprotect(host + taken, page, PROT_READ) == 0) taken += 2 * page;
    // The loop must have ended because the system refused, not because it ran out of pages.
    EXPECT_LT(taken, size);

    const uint64_t before = memoryInUse().resident;
    // Frees every second block, so each has neighbours in use. Unmapping such a block could need
    // one more range, which the system now refuses, yet its memory must still go back.
    for (size_t i = 1; i < blocks.size(); i += 2) alignedFree(blocks[i]);
    // Twenty blocks were freed, and the memory of more than 15 of them must be gone.
    EXPECT_LT(memoryInUse().resident, before - 15 * 1'200'000);
    // Gives the ranges back before anything else needs them.
    munmap(host, size);
    for (size_t i = 0; i < blocks.size(); i += 2) alignedFree(blocks[i]);
}
#endif

#ifdef __SANITIZE_ADDRESS__
TEST(Memory, TheNextOwnerOfALargeBlocksAddressesMayUseThemAll)
{
    constexpr uint64_t size = 2'000'000;
    auto* const block = static_cast<char*>(alignedAlloc(size, 32));
    ASSERT_TRUE(__asan_address_is_poisoned(block + size));
    alignedFree(block);
    // The marks belong to addresses and not to blocks. One left behind would make a later mapping
    // at the same place look unusable.
    EXPECT_FALSE(__asan_address_is_poisoned(block + size));
}

TEST(Memory, NobodyMayUseABlockThatIsKept)
{
    auto* const block = static_cast<char*>(alignedAlloc(500'000, 32));
    alignedFree(block);
    EXPECT_TRUE(__asan_address_is_poisoned(block));
    // The kept block of 500,000 bytes serves the smaller request. Only the 450,000 bytes asked for
    // may then be used, and the rest stays marked.
    ASSERT_EQ(alignedAlloc(450'000, 32), block);
    EXPECT_FALSE(__asan_address_is_poisoned(block + 449'999));
    EXPECT_TRUE(__asan_address_is_poisoned(block + 450'000));
    alignedFree(block);
}
#endif

} // namespace
} // namespace zelk
