/*
 * Serves reads at any offset from whole blocks, kept in order of use. setUp() has to come first.
 * read() then splits a request at block boundaries and gets each part through fetch(), which reads
 * from the file only when no cached block matches.
 */
#include "container/qtmovie/read_buffer.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>

namespace CVNQTMovie {
namespace {

constexpr uint64_t emptyBlock = ~uint64_t(0);

} // namespace

void QTMovieReaderBuffer::setUp(zelk::File* newFile, uint64_t blockCount)
{
    // file stays null until all memory is there, so read() refuses to work after a failed set-up.
    // blockCount must be at least 1, because fetch() takes the front block without looking.
    file = nullptr;
    blocks.clear();
    if (!newFile) throw std::invalid_argument("QTMovieReaderBuffer: no file given");
    blockSize = newFile->blockSize();
    try {
        data.resize(blockCount * blockSize);
        for (uint64_t i = 0; i < blockCount; ++i) blocks.push_back({emptyBlock, &data[i * blockSize], 0});
    } catch (const std::exception&) {
        blocks.clear();
        throw std::invalid_argument("QTMovieReaderBuffer: failed to allocate memory");
    }
    file = newFile;
}

uint64_t QTMovieReaderBuffer::read(uint64_t offset, void* dataOut, uint64_t length)
{
    if (!file) throw std::invalid_argument("QTMovieReaderBuffer: no file given");
    if (!dataOut) throw std::invalid_argument("QTMovieReaderBuffer: dataOut array not given");
    uint64_t copied = 0;
    while (copied < length) {
        // With blocks of 4096 bytes, offset 5000 is at 904 in the block that starts at 4096.
        const uint64_t position = offset & (blockSize - 1); // a power of two
        const Block& block = fetch(offset - position);
        if (block.validLength <= position) break;
        const uint64_t count = std::min(block.validLength - position, length - copied);
        std::memcpy(static_cast<uint8_t*>(dataOut) + copied, block.bytes + position, count);
        copied += count;
        offset += count;
    }
    return copied;
}

// Moves the block to the front. One that isn't cached is read in place of the last.
QTMovieReaderBuffer::Block& QTMovieReaderBuffer::fetch(uint64_t blockStart)
{
    if (blocks.front().offset == blockStart) return blocks.front();
    // The search leaves out the last block, so a miss yields just that one, the block to be
    // replaced. It may still be the one wanted, hence the check below.
    auto found =
        std::find_if(blocks.begin(), blocks.end() - 1, [&](const Block& block) { return block.offset == blockStart; });
    std::rotate(blocks.begin(), found, found + 1);

    Block& block = blocks.front();
    if (block.offset != blockStart) {
        block.offset = emptyBlock; // in case the reading throws
        block.validLength = file->readAt(block.bytes, blockSize, blockStart);
        block.offset = blockStart;
    }
    return block;
}

} // namespace CVNQTMovie
