#include "platform/memory.h"

#include <algorithm>
#include <cstdlib>
#include <malloc.h>
#include <sys/mman.h>
#include <unistd.h>

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/asan_interface.h>
#endif

namespace zelk {
namespace {

// The system hands out small pages more slowly than a frame is decoded into them.
constexpr uint64_t hugePageSize = 2 << 20;
// Blocks of at least this size end with a whole huge page, which takes at most a quarter more.
constexpr uint64_t leastRounded = 8'000'000;

} // namespace

void* alignedAlloc(uint64_t size, uint64_t alignment)
{
    const bool isLarge = size >= hugePageSize;
    uint64_t taken = size;
    if (isLarge) alignment = std::max(alignment, hugePageSize);
    if (size >= leastRounded) taken = std::max(size, roundUp(size, hugePageSize)); // rounding may wrap
    void* pointer = nullptr;
    if (posix_memalign(&pointer, alignment, taken) != 0) return nullptr;
    if (isLarge) madvise(pointer, taken / hugePageSize * hugePageSize, MADV_HUGEPAGE);
    limitAccess(pointer, size, taken);
    return pointer;
}

void alignedFree(void* pointer)
{
    // The C library may keep a freed block. Then it keeps only the addresses, since the memory goes back to the system.
    const uint64_t size = malloc_usable_size(pointer);
    if (size >= hugePageSize) madvise(pointer, size / systemPageSize() * systemPageSize(), MADV_DONTNEED);
    std::free(pointer);
}

void limitAccess([[maybe_unused]] void* block, [[maybe_unused]] uint64_t size, [[maybe_unused]] uint64_t taken)
{
#ifdef __SANITIZE_ADDRESS__
    __asan_unpoison_memory_region(block, size);
    __asan_poison_memory_region(static_cast<char*>(block) + size, taken - size);
#endif
}

uint64_t systemPageSize()
{
    static const uint64_t size = uint64_t(getpagesize());
    return size;
}

} // namespace zelk
