// An allocator such as hosts bring or preload to find their faults: it guards each block and overwrites it once it is
// freed. Like most, it has no malloc_usable_size.

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <cstring>

namespace {

struct Header {
    size_t size;
    uint64_t guard;
};
constexpr uint64_t intact = 0xFDFDFDFDFDFDFDFD;

alignas(4096) char memory[1 << 30]; // takes no room until it is used
std::atomic<size_t> used = 0;

void* allocate(size_t size, size_t alignment)
{
    const size_t room = size + alignment + sizeof(Header);
    const size_t start = used.fetch_add(room);
    if (start + room > sizeof memory) return nullptr;
    char* const block = memory + (start + sizeof(Header) + alignment - 1) / alignment * alignment;
    reinterpret_cast<Header*>(block)[-1] = {size, intact};
    return block;
}

} // namespace

extern "C" {

void* malloc(size_t size)
{
    return allocate(size, alignof(max_align_t));
}
void free(void* block)
{
    if (!block) return;
    const Header header = static_cast<Header*>(block)[-1];
    if (header.guard != intact) std::abort();
    std::memset(block, 0xDD, header.size);
}
void* calloc(size_t count, size_t size)
{
    return malloc(count * size); // memory is never reused, so it is zero
}
void* realloc(void* block, size_t size)
{
    void* const moved = malloc(size);
    if (block && moved) std::memcpy(moved, block, std::min(size, static_cast<Header*>(block)[-1].size));
    free(block);
    return moved;
}
void* aligned_alloc(size_t alignment, size_t size)
{
    return allocate(size, alignment);
}
int posix_memalign(void** block, size_t alignment, size_t size)
{
    *block = allocate(size, alignment);
    return *block ? 0 : ENOMEM;
}

} // extern "C"
