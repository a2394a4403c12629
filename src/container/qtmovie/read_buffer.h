// Caches a few blocks of a file while its movie header is read. A new block replaces the least recently used one.

#pragma once

#include "platform/file.h"

#include <cstdint>
#include <vector>

namespace CVNQTMovie {

class QTMovieReaderBuffer {
public:
    void setUp(zelk::File* file, uint64_t blockCount);

    // Returns how many bytes it copied: fewer than length only at the end of the file.
    uint64_t read(uint64_t offset, void* dataOut, uint64_t length);

private:
    struct Block {
        uint64_t offset;
        uint8_t* bytes;
        uint64_t validLength;
    };

    Block& fetch(uint64_t blockStart);

    zelk::File* file = nullptr;
    uint64_t blockSize = 0;
    std::vector<Block> blocks; // the most recently used one first
    std::vector<uint8_t> data;
};

} // namespace CVNQTMovie
