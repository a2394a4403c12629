// Aligned memory and the page size, from POSIX.

#include "platform/memory.h"

#include <cstdlib>
#include <unistd.h>

namespace zelk {

void* alignedAlloc(uint64_t size, uint64_t alignment)
{
    void* pointer = nullptr;
    return posix_memalign(&pointer, alignment, size) == 0 ? pointer : nullptr;
}

void alignedFree(void* pointer)
{
    std::free(pointer);
}

uint64_t systemPageSize()
{
    static const uint64_t size = uint64_t(getpagesize());
    return size;
}

} // namespace zelk
