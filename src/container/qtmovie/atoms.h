// A movie file consists of atoms. Each has a size, a type and a payload, which may contain atoms again.

#pragma once

#include "container/qtmovie/read_buffer.h"

#include <cstdint>

namespace CVNQTMovie {

// Throws std::invalid_argument.
[[noreturn]] void refuse(const char* reason);

struct AtomHeader {
    uint32_t type;
    uint64_t payload; // where it begins in the file
    uint64_t end;     // likewise
};

// Returns all zeros for an atom whose size is 0 or too small for its header. No atom can follow it on its level.
AtomHeader readAtomHeader(QTMovieReaderBuffer& cache, uint64_t offset);

// Reads bytes of an atom, and refuses those that lie behind its end.
void readAtomPayload(QTMovieReaderBuffer& cache, uint64_t offset, uint64_t end, void* destination, uint64_t byteCount);

// Walks the atoms of one level in file order. An atom that claims to reach past the end of its level is cut there.
class AtomCursor {
public:
    AtomCursor(QTMovieReaderBuffer& cache, uint64_t offset, uint64_t byteCount);

    explicit operator bool() const { return atom.end != 0; }
    QTMovieReaderBuffer& buffer() const { return *cache; }
    uint32_t type() const { return atom.type; }
    uint64_t payloadOffset() const { return atom.payload; }
    uint64_t payloadSize() const { return atom.end - atom.payload; }

    void next();
    bool findChild(uint32_t type); // stays if the current atom has this type, else goes on to the next that has
    AtomCursor firstChild() const { return {*cache, atom.payload, payloadSize()}; }

    void readPayload(void* destination, uint64_t byteCount, uint64_t position = 0) const;
    uint32_t readNumber(uint64_t position) const; // in the payload

private:
    void enter(uint64_t offset);

    QTMovieReaderBuffer* cache;
    uint64_t levelEnd;
    AtomHeader atom{};
};

} // namespace CVNQTMovie
