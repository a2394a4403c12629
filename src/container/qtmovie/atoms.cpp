/*
 * Reads atom headers and payloads through a buffer and steps through the atoms of one level. A
 * cursor enters its first atom when it is made, and next() continues at the current atom's end. An
 * end of 0 marks a cursor with no atom left.
 */
#include "container/qtmovie/atoms.h"

#include "container/qtmovie/bytes.h"

#include <algorithm>
#include <limits>
#include <stdexcept>

namespace CVNQTMovie {

void refuse(const char* reason)
{
    throw std::invalid_argument(reason);
}

AtomHeader readAtomHeader(QTMovieReaderBuffer& cache, uint64_t offset)
{
    constexpr const char* unreadable = "Failed reading atom header, corrupt file?";
    uint8_t header[16];
    if (cache.read(offset, header, 8) != 8) refuse(unreadable);
    uint64_t size = loadBigEndian<uint32_t>(header);
    uint64_t headerSize = 8;
    // A size of 1 means that the real one follows the type as a 64-bit number.
    if (size == 1) {
        headerSize = 16;
        if (cache.read(offset + 8, header + 8, 8) != 8) refuse(unreadable);
        size = loadBigEndian<uint64_t>(header + 8);
    }
    if (size < headerSize) return {};
    // Keeps the end from wrapping round: at offset 100, a size of 2^64 - 1 is cut to 2^64 - 101.
    const uint64_t largestSize = std::numeric_limits<uint64_t>::max() - offset;
    return {loadBigEndian<uint32_t>(header + 4), offset + headerSize, offset + std::min(size, largestSize)};
}

void readAtomPayload(QTMovieReaderBuffer& cache, uint64_t offset, uint64_t end, void* destination, uint64_t byteCount)
{
    // The first test keeps the subtraction in the second from wrapping.
    if (offset > end || byteCount > end - offset) refuse("Incomplete atom, corrupt file?");
    if (cache.read(offset, destination, byteCount) != byteCount) refuse("Failed reading atom data, corrupt file?");
}

AtomCursor::AtomCursor(QTMovieReaderBuffer& cache, uint64_t offset, uint64_t byteCount)
    : cache(&cache), levelEnd(offset + byteCount)
{
    enter(offset);
}

void AtomCursor::enter(uint64_t offset)
{
    atom = {};
    if (levelEnd < offset || levelEnd - offset < 8) return;
    atom = readAtomHeader(*cache, offset);
    if (atom.payload > levelEnd) atom = {};
    // After a reset the end is 0 and stays 0, so the cursor tests false.
    atom.end = std::min(atom.end, levelEnd);
}

// Call it only while the cursor is on an atom; otherwise it would start again at offset 0.
void AtomCursor::next()
{
    enter(atom.end);
}

bool AtomCursor::findChild(uint32_t type)
{
    while (*this && atom.type != type) next();
    return bool(*this);
}

void AtomCursor::readPayload(void* destination, uint64_t byteCount, uint64_t position) const
{
    readAtomPayload(*cache, atom.payload + position, atom.end, destination, byteCount);
}

uint32_t AtomCursor::readNumber(uint64_t position) const
{
    uint32_t number;
    readPayload(&number, sizeof number, position);
    return swapBigEndian(number);
}

} // namespace CVNQTMovie
