// The cache through which a movie's header is read: a few blocks of the file, the least recently used one replaced.

#pragma once

#include "platform/file.h"

#include <cstdint>
#include <vector>

namespace CVNQTMovie {

class QTMovieReaderBuffer {
public:
    void setUp(zelk::File* file, uint64_t blockCount);

    // The bytes copied; fewer than asked for only at the end of the file.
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
