#include "platform/memory.h"

#include <algorithm>
#include <cstdlib>
#include <sys/mman.h>
#include <unistd.h>

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/asan_interface.h>
#endif

namespace zelk {

void* alignedAlloc(uint64_t size, uint64_t alignment)
{
    // The system hands out small pages more slowly than a frame is decoded into them.
    constexpr uint64_t hugePageSize = 2 << 20;
    // The C library may keep smaller blocks when they are freed. Bytes that are never touched take no memory.
    constexpr uint64_t leastTaken = 33 << 20;

    const bool isLarge = size >= hugePageSize / 2;
    uint64_t taken = size;
    if (isLarge) {
        alignment = std::max(alignment, hugePageSize);
        taken = std::max({size, roundUp(size, hugePageSize), leastTaken}); // rounding may wrap
    }
    void* pointer = nullptr;
    if (posix_memalign(&pointer, alignment, taken) != 0) return nullptr;
    if (isLarge) madvise(pointer, taken, MADV_HUGEPAGE);
    limitAccess(pointer, size, taken);
    return pointer;
}

void alignedFree(void* pointer)
{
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
