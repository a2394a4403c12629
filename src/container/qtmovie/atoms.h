// Walking the atoms of a movie file: each is a size, a type and a payload, which may hold atoms again.

#pragma once

#include "container/qtmovie/read_buffer.h"

#include <cstdint>

namespace CVNQTMovie {

// Refusals of what a file holds throw std::invalid_argument.
[[noreturn]] void refuse(const char* reason);

struct AtomHeader {
    uint32_t type;
    uint64_t payload; // file offsets
    uint64_t end;
};

// All zero for an atom that ends its level: one of size 0 or of a size that can't hold its own header.
AtomHeader readAtomHeader(QTMovieReaderBuffer& cache, uint64_t offset);

// Reads bytes that must lie before the end of their atom.
void readAtomPayload(QTMovieReaderBuffer& cache, uint64_t offset, uint64_t end, void* destination, uint64_t byteCount);

// The atoms of one level, in file order. No atom reaches past the end of its level.
class AtomCursor {
public:
    AtomCursor(QTMovieReaderBuffer& cache, uint64_t offset, uint64_t byteCount);

    explicit operator bool() const { return atom.end != 0; }
    QTMovieReaderBuffer& buffer() const { return *cache; }
    uint32_t type() const { return atom.type; }
    uint64_t payloadOffset() const { return atom.payload; }
    uint64_t payloadSize() const { return atom.end - atom.payload; }

    void next();
    bool findChild(uint32_t type); // the current atom or the next one of this type
    AtomCursor firstChild() const { return {*cache, atom.payload, payloadSize()}; }

    void readPayload(void* destination, uint64_t byteCount, uint64_t position = 0) const;

private:
    void enter(uint64_t offset);

    QTMovieReaderBuffer* cache;
    uint64_t levelEnd;
    AtomHeader atom{};
};

} // namespace CVNQTMovie
