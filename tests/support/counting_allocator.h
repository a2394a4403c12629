// Gives memory to the movie writer and counts the blocks, so that a test sees whether it returns all of them.

#pragma once

#include "container/qtmovie/header_builder.h"

#include <cstdlib>

namespace zelk::test {

// The interface is HeaderAllocator or derives from it.
template <class Interface = CVNQTMovie::HeaderAllocator>
class CountingAllocator : public Interface {
public:
    void* allocate(uint64_t minimumSize, uint64_t requestedSize, uint64_t& grantedSize) override
    {
        ++blocks;
        grantedSize = requestedSize == Interface::noPreference ? minimumSize : requestedSize;
        return std::malloc(grantedSize);
    }
    void reallocate(uint64_t newSize, void*& buffer, uint64_t& size) override
    {
        buffer = std::realloc(buffer, newSize);
        size = newSize;
    }
    void deallocate(void* buffer) override
    {
        --blocks;
        std::free(buffer);
    }

    int blocks = 0;
};

} // namespace zelk::test
