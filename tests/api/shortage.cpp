// Replaces operator new, pthread_create, pread and fsync, and through the linker's --wrap also alignedAlloc and
// alignedFree.

#include "shortage.h"

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <dlfcn.h>
#include <new>
#include <pthread.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace zelk::test {

// Constant initialization makes these usable before any constructor of a global object runs, which
// may already call operator new.
constinit Supply memorySupply, threadSupply, readSupply;
constinit std::atomic<int> alignedBlocks = 0;
std::function<void()> onSync;

// After 10 requests, refuse(3, 2) grants numbers 10 to 12, refuses 13 and 14, and grants again
// from 15.
void Supply::refuse(uint64_t after, uint64_t count)
{
    firstRefused = requests + after;
    endOfRefused = firstRefused + count;
}

bool Supply::restore()
{
    // An end of 0 leaves no number in the refused range, while firstRefused stays for the
    // comparison below.
    endOfRefused = 0;
    return requests > firstRefused;
}

bool Supply::grants()
{
    // The atomic increment gives each request its own number, even across threads.
    const uint64_t number = requests++;
    return number < firstRefused || number >= endOfRefused;
}

namespace {

// A refused request is still granted if the calling module's path contains "/Decoder". It has been
// counted all the same.
void* allocate(size_t size, void* caller)
{
    Dl_info module;
    if (!memorySupply.grants() && !(dladdr(caller, &module) && std::strstr(module.dli_fname, "/Decoder")))
        return nullptr;
    // malloc(0) may return null, which would look like a failure.
    return std::malloc(size != 0 ? size : 1);
}

} // namespace
} // namespace zelk::test

using namespace zelk::test;

// Must not be inlined, or the return address would no longer lie in the module that asked for
// memory.
[[gnu::noinline]] void* operator new(size_t size)
{
    if (void* const memory = allocate(size, __builtin_return_address(0))) return memory;
    throw std::bad_alloc();
}
[[gnu::noinline]] void* operator new(size_t size, const std::nothrow_t&) noexcept
{
    return allocate(size, __builtin_return_address(0));
}
[[gnu::noinline]] void operator delete(void* memory) noexcept
{
    std::free(memory);
}
[[gnu::noinline]] void operator delete(void* memory, size_t) noexcept
{
    std::free(memory);
}

extern "C" {

int pthread_create(pthread_t* thread, const pthread_attr_t* attributes, void* (*run)(void*), void* argument) noexcept
{
    // Finds the next definition after this one, which is the system's.
    static const auto create = reinterpret_cast<decltype(&pthread_create)>(dlsym(RTLD_NEXT, "pthread_create"));
    return threadSupply.grants() ? create(thread, attributes, run, argument) : EAGAIN;
}

ssize_t pread(int file, void* buffer, size_t size, off_t offset)
{
    // Goes straight to the kernel, because a call to pread would end up here again.
    if (readSupply.grants()) return syscall(SYS_pread64, file, buffer, size, offset);
    errno = EIO;
    return -1;
}

int fsync(int file)
{
    if (onSync) onSync();
    return int(syscall(SYS_fsync, file));
}

// The linker's --wrap works on symbols, hence the mangled names: calls to alignedAlloc arrive at
// __wrap_, and __real_ leads to the function itself.
void* __real__ZN4zelk12alignedAllocEmm(uint64_t size, uint64_t alignment);
void* __wrap__ZN4zelk12alignedAllocEmm(uint64_t size, uint64_t alignment)
{
    void* const block = memorySupply.grants() ? __real__ZN4zelk12alignedAllocEmm(size, alignment) : nullptr;
    alignedBlocks += block != nullptr;
    return block;
}

void __real__ZN4zelk11alignedFreeEPv(void* block);
void __wrap__ZN4zelk11alignedFreeEPv(void* block)
{
    // Freeing null leaves the count alone, just as a refused allocation did.
    alignedBlocks -= block != nullptr;
    __real__ZN4zelk11alignedFreeEPv(block);
}

} // extern "C"
