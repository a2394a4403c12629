// Aligned memory and the page size.

#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

namespace zelk {

// The alignment must be a power of two, at least a pointer's size and at most a page. Returns null when it isn't, and
// when memory runs out.
void* alignedAlloc(uint64_t size, uint64_t alignment);
void alignedFree(void* pointer);

// Tells the address sanitizer that only the first `size` of the `taken` bytes of a block may be used.
void limitAccess(void* block, uint64_t size, uint64_t taken);

uint64_t systemPageSize();

constexpr uint64_t roundUp(uint64_t value, uint64_t unit)
{
    return (value + unit - 1) / unit * unit;
}
inline uint64_t inWholePages(uint64_t size)
{
    return roundUp(size, systemPageSize());
}

struct AlignedDeleter {
    void operator()(void* pointer) const { alignedFree(pointer); }
};

// A block from alignedAlloc that frees itself.
template <class T = std::byte>
using AlignedBuffer = std::unique_ptr<T[], AlignedDeleter>;

template <class T = std::byte>
AlignedBuffer<T> makeAlignedBuffer(uint64_t count, uint64_t alignment)
{
    return AlignedBuffer<T>(static_cast<T*>(alignedAlloc(count * sizeof(T), alignment)));
}

} // namespace zelk
