// Builds a movie header while samples are being written. Literal atoms are kept in one buffer, as the bytes that go to
// the file. Sample tables are generated when the header is written.

#pragma once

#include "platform/file.h"

#include <cstdint>
#include <deque>
#include <span>
#include <vector>

namespace CVNQTMovie {

// Provides the memory for the header and the sample tables. Throws when there is none.
class HeaderAllocator {
public:
    static constexpr uint64_t noPreference = ~uint64_t(0);

    virtual ~HeaderAllocator() = default;
    virtual void* allocate(uint64_t minimumSize, uint64_t requestedSize, uint64_t& grantedSize) = 0;
    virtual void reallocate(uint64_t newSize, void*& buffer, uint64_t& size) = 0;
    virtual void deallocate(void* buffer) = 0;
};

// Gathers bytes and writes them to the file in whole sectors.
class QTMovieHeaderSerialiser {
public:
    // The position must be a multiple of the sector size, which must be a power of two.
    QTMovieHeaderSerialiser(zelk::File& file, uint64_t position, uint64_t sectorSize, HeaderAllocator& allocator);
    ~QTMovieHeaderSerialiser() { allocator.deallocate(buffer); }
    QTMovieHeaderSerialiser(const QTMovieHeaderSerialiser&) = delete;
    QTMovieHeaderSerialiser& operator=(const QTMovieHeaderSerialiser&) = delete;

    void commit(const void* bytes, uint64_t count);
    void finish(); // fills the last sector with zeros

private:
    void flush();

    zelk::File& file;
    uint64_t position;
    uint64_t sectorSize;
    HeaderAllocator& allocator;
    uint8_t* buffer;
    uint64_t capacity;
    uint64_t used = 0;
};

class QTAtomDataGenerator {
public:
    virtual ~QTAtomDataGenerator() = default;
    virtual uint64_t payloadSize() const = 0;
    virtual void writePayload(QTMovieHeaderSerialiser& serialiser) const = 0;
};

struct AtomNode {
    AtomNode* parent = nullptr;
    AtomNode* next = nullptr; // in document order
    uint32_t type = 0;
    uint64_t totalSize = 0; // with all atoms inside
    uint64_t ownSize = 0;   // without them
    uint64_t offset = 0;    // of its header in the buffer
    const QTAtomDataGenerator* generator = nullptr;
};

class HeaderBuilder {
public:
    HeaderBuilder(HeaderAllocator& allocator, uint64_t firstBufferSize);
    ~HeaderBuilder() { allocator.deallocate(buffer); }
    HeaderBuilder(const HeaderBuilder&) = delete;
    HeaderBuilder& operator=(const HeaderBuilder&) = delete;

    AtomNode& root() { return nodes.front(); } // "moov"

    // The new atom goes before the given child of the parent, or else behind all children.
    AtomNode& addAtom(
        AtomNode& parent, uint32_t type, std::span<const uint8_t> payload = {}, const AtomNode* before = nullptr);
    AtomNode& addGeneratedAtom(AtomNode& parent, uint32_t type, const QTAtomDataGenerator& generator);

    // These take only literal atoms, and throw std::logic_error for others. Offsets count from the start of the
    // payload.
    void resizeAtom(AtomNode& node, uint64_t payloadOffset, int64_t change);
    void appendAtomData(AtomNode& node, std::span<const uint8_t> bytes);
    std::span<const uint8_t> readAtomData(const AtomNode& node) const; // valid until the header changes
    void writeAtomData(AtomNode& node, std::span<const uint8_t> bytes, uint64_t payloadOffset);
    void writeNumber(AtomNode& node, uint64_t number, uint64_t payloadOffset); // as 32 bits

    uint64_t updateGeneratedSizes(); // returns the size of the whole header
    void serialise(zelk::File& file, uint64_t position, uint64_t sectorSize);

private:
    AtomNode& insertNode(AtomNode& parent, uint32_t type, const AtomNode* before);
    void shiftBytes(uint64_t offset, int64_t change, AtomNode* firstAfter);
    void growAtom(AtomNode& node, int64_t change);

    HeaderAllocator& allocator;
    uint8_t* buffer = nullptr;
    uint64_t capacity = 0;
    uint64_t used = 0;
    std::deque<AtomNode> nodes;
    std::vector<AtomNode*> generated;
};

} // namespace CVNQTMovie
