#include "platform/memory.h"

#include "platform/process_wide.h"

#include <cstdlib>
#include <limits>
#include <mutex>
#include <new>
#include <sys/mman.h>
#include <unistd.h>
#include <unordered_map>

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/asan_interface.h>
#endif

namespace zelk {
namespace {

// The system hands out small pages more slowly than a frame is decoded into them.
constexpr uint64_t hugePageSize = 2 << 20;

// Blocks of at least this size come from the system itself and go back to it, since the C library may keep the memory
// of freed blocks. It may do so with smaller ones, as that helps hosts which make a codec for each thumbnail.
constexpr uint64_t leastMapped = hugePageSize / 4 * 3;

struct MappedBlocks {
    std::mutex mutex;
    std::unordered_map<void*, uint64_t> sizes;
};
ProcessWide<MappedBlocks> mappedBlocks;

// Ends the block with a whole huge page where that takes at most a third more.
uint64_t mappedSize(uint64_t size)
{
    const uint64_t rounded = roundUp(size, hugePageSize);
    return rounded - size <= size / 3 ? rounded : inWholePages(size);
}

// Maps a block that begins on a huge page. Returns null when memory runs out.
void* mapBlock(uint64_t size)
{
    if (size > uint64_t(std::numeric_limits<int64_t>::max())) return nullptr; // rounding could wrap
    const uint64_t taken = mappedSize(size);
    const uint64_t searched = taken + hugePageSize - systemPageSize();
    void* const start = mmap(nullptr, searched, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (start == MAP_FAILED) return nullptr;
    const uint64_t before = roundUp(uintptr_t(start), hugePageSize) - uintptr_t(start);
    char* const block = static_cast<char*>(start) + before;
    if (before != 0) munmap(start, before);
    if (taken + before != searched) munmap(block + taken, searched - taken - before);
    madvise(block, taken, MADV_HUGEPAGE);
    try {
        const std::lock_guard lock(mappedBlocks->mutex);
        mappedBlocks->sizes.emplace(block, taken);
    } catch (const std::bad_alloc&) {
        munmap(block, taken);
        return nullptr;
    }
    limitAccess(block, size, taken);
    return block;
}

// Returns the size of a mapped block, which others may get from now on, or 0 for any other block.
uint64_t takeMappedSize(void* block)
{
    if (uintptr_t(block) % hugePageSize != 0) return 0;
    const std::lock_guard lock(mappedBlocks->mutex);
    const auto entry = mappedBlocks->sizes.extract(block);
    return entry ? entry.mapped() : 0;
}

} // namespace

void* alignedAlloc(uint64_t size, uint64_t alignment)
{
    if (size >= leastMapped) return mapBlock(size);
    void* pointer = nullptr;
    return posix_memalign(&pointer, alignment, size) == 0 ? pointer : nullptr;
}

void alignedFree(void* pointer)
{
    const uint64_t size = takeMappedSize(pointer);
    if (size == 0) return std::free(pointer);
    limitAccess(pointer, size, size); // the next owner of these addresses may use them all
    munmap(pointer, size);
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
