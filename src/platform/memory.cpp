#include "platform/memory.h"

#include "platform/process_wide.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdlib>
#include <limits>
#include <mutex>
#include <new>
#include <sys/mman.h>
#include <unistd.h>
#include <unordered_map>
#include <utility>

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/asan_interface.h>
#endif

namespace zelk {
namespace {

constexpr uint64_t hugePageSize = 2 << 20;

// Blocks of at least this size come from the system itself and go back to it, since the C library may keep the memory
// of freed blocks.
constexpr uint64_t leastMapped = 1 << 20;

// The system hands out small pages more slowly than a frame is decoded into them, and the C library may ask for new
// ones for each block of this size. So when blocks without a huge page are freed, the last few are kept for the next
// frame, which may be that of another codec.
constexpr uint64_t leastKept = 128 << 10;
constexpr size_t mostKept = 4;

struct Block {
    void* start = nullptr;
    uint64_t size = 0;
};

// Returns null when memory runs out.
void* map(uint64_t size)
{
    void* const start = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    return start == MAP_FAILED ? nullptr : start;
}

// Without a huge page, a block needs no place of its own. The system joins such neighbours into one address range, of
// which a process may have only 65,530. A huge page across two of them would stay until both are freed.
void* mapSmallPages(uint64_t size)
{
    void* const block = map(size);
    if (block) madvise(block, size, MADV_NOHUGEPAGE);
    return block;
}

void* mapHugePages(uint64_t size)
{
    const uint64_t searched = size + hugePageSize - systemPageSize();
    void* const start = map(searched);
    if (!start) return nullptr;
    const uint64_t before = roundUp(uintptr_t(start), hugePageSize) - uintptr_t(start);
    char* const block = static_cast<char*>(start) + before;
    if (before != 0) munmap(start, before);
    if (before + size != searched) munmap(block + size, searched - size - before);
    madvise(block, size, MADV_HUGEPAGE);
    return block;
}

// Returns a block without a start when memory runs out.
Block makeBlock(uint64_t size)
{
    if (size < leastMapped) {
        void* start = nullptr;
        return {posix_memalign(&start, systemPageSize(), size) == 0 ? start : nullptr, size};
    }
    if (size > uint64_t(std::numeric_limits<int64_t>::max())) return {}; // rounding could wrap
    // The block ends with a whole huge page where that takes at most a third more.
    const uint64_t rounded = roundUp(size, hugePageSize);
    const uint64_t taken = rounded - size <= size / 3 ? rounded : inWholePages(size);
    return {taken < hugePageSize ? mapSmallPages(taken) : mapHugePages(taken), taken};
}

void endBlock(const Block& block)
{
    limitAccess(block.start, block.size, block.size); // the next owner of these addresses may use them all
    if (block.size < leastMapped)
        std::free(block.start);
    else if (munmap(block.start, block.size) != 0) // no address range is left to part it from its neighbours
        madvise(block.start, block.size, MADV_DONTNEED);
}

struct Blocks {
    ~Blocks() { std::ranges::for_each(kept, endBlock); }

    std::mutex mutex;
    std::unordered_map<void*, uint64_t> sizes; // of the blocks in use, from leastKept on
    std::array<Block, mostKept> kept;          // in the order in which they were freed
};
ProcessWide<Blocks> blocks;

// Returns a block without a start when none fits.
Block takeKept(uint64_t size)
{
    const std::lock_guard lock(blocks->mutex);
    const auto found = std::ranges::find_if(
        blocks->kept, [&](const Block& block) { return block.size >= size && block.size - size <= size / 4; });
    return found == blocks->kept.end() ? Block{} : std::exchange(*found, {});
}

} // namespace

void* alignedAlloc(uint64_t size, uint64_t alignment)
{
    if (!std::has_single_bit(alignment) || alignment > systemPageSize()) return nullptr;
    if (size < leastKept) {
        void* pointer = nullptr;
        return posix_memalign(&pointer, alignment, size) == 0 ? pointer : nullptr;
    }
    Block block = takeKept(size);
    if (!block.start) block = makeBlock(size);
    if (!block.start) return nullptr;
    try {
        const std::lock_guard lock(blocks->mutex);
        blocks->sizes.emplace(block.start, block.size);
    } catch (const std::bad_alloc&) {
        endBlock(block);
        return nullptr;
    }
    limitAccess(block.start, size, block.size);
    return block.start;
}

void alignedFree(void* pointer)
{
    Block block{pointer};
    {
        const std::lock_guard lock(blocks->mutex);
        if (const auto entry = blocks->sizes.extract(pointer)) block.size = entry.mapped();
        if (block.size != 0 && block.size < hugePageSize) {
            limitAccess(block.start, 0, block.size);
            std::ranges::rotate(blocks->kept, blocks->kept.begin() + 1);
            std::swap(block, blocks->kept.back()); // ends the oldest one below
        }
    }
    endBlock(block);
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
