/*
 * Keeps a tree of atoms as nodes linked in document order, with the bytes of the literal ones side
 * by side in one buffer, and writes the result to a file. Adding or resizing a literal atom first
 * moves the bytes behind it and the offsets of the nodes that follow, then adds the change to the
 * sizes of the atom and its ancestors. Generated atoms have a node but no bytes in that buffer.
 * Serialising therefore asks their generators for sizes first, then walks the nodes from the root
 * and passes everything through a second buffer that reaches the file in whole sectors.
 */
#include "container/qtmovie/header_builder.h"

#include "container/qtmovie/bytes.h"
#include "platform/memory.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <stdexcept>
#include <system_error>

namespace CVNQTMovie {
namespace {

constexpr uint64_t atomHeaderSize = 8;

// A node counts as inside itself. Null gives false, which ends the walk in insertNode() at the end
// of the list.
bool isInside(const AtomNode* node, const AtomNode& ancestor)
{
    while (node && node != &ancestor) node = node->parent;
    return node != nullptr;
}

// A generated atom takes no room in the buffer, so the node after it gets the same offset.
uint64_t literalSize(const AtomNode& node)
{
    return node.generator ? 0 : node.ownSize;
}

void requireLiteral(const AtomNode& node, const char* reason)
{
    if (node.generator) throw std::logic_error(reason);
}

constexpr const char* notWritable = "Writing to atom with custom data generator";

} // namespace

// The sector size is a power of two, so the larger of it and 8192 is a multiple of it, and a full
// buffer holds whole sectors.
QTMovieHeaderSerialiser::QTMovieHeaderSerialiser(
    zelk::File& file, uint64_t position, uint64_t sectorSize, HeaderAllocator& allocator)
    : file(file),
      position(position),
      sectorSize(sectorSize),
      allocator(allocator),
      capacity(std::max<uint64_t>(8192, sectorSize))
{
    uint64_t granted = 0;
    buffer = static_cast<uint8_t*>(allocator.allocate(capacity, capacity, granted));
}

void QTMovieHeaderSerialiser::commit(const void* bytes, uint64_t count)
{
    // Flushing as soon as the buffer is full keeps used below capacity, so each pass copies
    // something. With a capacity of 8192 and 8000 used, 500 bytes go in as 192 and, after the
    // flush, 308.
    for (auto from = static_cast<const uint8_t*>(bytes); count != 0;) {
        const uint64_t part = std::min(count, capacity - used);
        std::memcpy(buffer + used, from, part);
        from += part;
        count -= part;
        used += part;
        if (used == capacity) flush();
    }
}

void QTMovieHeaderSerialiser::finish()
{
    // With 700 bytes used and sectors of 512, end is 1024 and 324 zeros are added.
    const uint64_t end = zelk::roundUp(used, sectorSize);
    std::memset(buffer + used, 0, end - used);
    used = end;
    flush();
}

void QTMovieHeaderSerialiser::flush()
{
    // A short write counts as a failure, and position moves on only after success.
    if (file.writeAt(buffer, used, int64_t(position)) != int64_t(used))
        throw std::system_error(EIO, std::system_category());
    position += used;
    used = 0;
}

HeaderBuilder::HeaderBuilder(HeaderAllocator& allocator, uint64_t firstBufferSize) : allocator(allocator)
{
    AtomNode& root = nodes.emplace_back(); // may throw, so the buffer comes after it
    buffer = static_cast<uint8_t*>(allocator.allocate(firstBufferSize, HeaderAllocator::noPreference, capacity));
    root.type = code("moov");
    root.ownSize = root.totalSize = used = atomHeaderSize;
    storeAtomHeader(buffer, atomHeaderSize, root.type);
}

AtomNode& HeaderBuilder::addAtom(
    AtomNode& parent, uint32_t type, std::span<const uint8_t> payload, const AtomNode* before)
{
    AtomNode& node = insertNode(parent, type, before);
    // The nodes to move are chosen by list order, not by offset, because a generated atom in front
    // may share this offset and must stay.
    shiftBytes(node.offset, int64_t(atomHeaderSize + payload.size()), node.next);
    storeBigEndian(buffer + node.offset + 4, type);
    std::ranges::copy(payload, buffer + node.offset + atomHeaderSize);
    node.ownSize = atomHeaderSize + payload.size();
    // totalSize is still 0, so this makes it equal to ownSize, and it fills in the size field of
    // the new header.
    growAtom(node, int64_t(node.ownSize));
    return node;
}

// The generator is kept by pointer, so it must outlive its use here. Its payload is counted later,
// by updateGeneratedSizes().
AtomNode& HeaderBuilder::addGeneratedAtom(AtomNode& parent, uint32_t type, const QTAtomDataGenerator& generator)
{
    AtomNode& node = insertNode(parent, type, nullptr);
    node.generator = &generator;
    node.ownSize = atomHeaderSize;
    growAtom(node, atomHeaderSize);
    generated.push_back(&node);
    return node;
}

// The new node has no bytes in the buffer yet.
AtomNode& HeaderBuilder::insertNode(AtomNode& parent, uint32_t type, const AtomNode* before)
{
    requireLiteral(parent, notWritable);
    // Steps over all descendants, not just children. If the parent holds A and B, and B holds C,
    // an atom added at the end is linked behind C.
    AtomNode* previous = &parent;
    while (previous->next != before && isInside(previous->next, parent)) previous = previous->next;
    // A deque doesn't move its elements when it grows at the end, so node pointers and returned
    // references stay valid.
    AtomNode& node = nodes.emplace_back();
    node.parent = &parent;
    node.next = previous->next;
    node.type = type;
    node.offset = previous->offset + literalSize(*previous);
    previous->next = &node;
    return node;
}

// Makes room in the buffer at an offset, or removes bytes there when the change is negative.
void HeaderBuilder::shiftBytes(uint64_t offset, int64_t change, AtomNode* firstAfter)
{
    const uint64_t newUsed = used + uint64_t(change);
    if (newUsed > capacity) {
        void* grown = buffer;
        allocator.reallocate(newUsed, grown, capacity);
        buffer = static_cast<uint8_t*>(grown);
    }
    // For offset 100 and change -20, the bytes from 120 on move to 100. For change 20, those from
    // 100 on move to 120.
    const uint64_t moved = change < 0 ? offset - uint64_t(change) : offset;
    std::memmove(buffer + moved + change, buffer + moved, used - moved);
    for (AtomNode* node = firstAfter; node; node = node->next) node->offset += uint64_t(change);
    used = newUsed;
}

void HeaderBuilder::growAtom(AtomNode& node, int64_t change)
{
    // The size in a literal atom's header is rewritten at once. A generated atom has no header in
    // the buffer, but its ancestors still grow.
    for (AtomNode* atom = &node; atom; atom = atom->parent) {
        atom->totalSize += uint64_t(change);
        if (!atom->generator) storeBigEndian(buffer + atom->offset, uint32_t(atom->totalSize));
    }
}

// Added bytes aren't cleared, so the caller has to write them.
void HeaderBuilder::resizeAtom(AtomNode& node, uint64_t payloadOffset, int64_t change)
{
    requireLiteral(node, notWritable);
    shiftBytes(node.offset + atomHeaderSize + payloadOffset, change, node.next);
    node.ownSize += uint64_t(change);
    growAtom(node, change);
}

void HeaderBuilder::appendAtomData(AtomNode& node, std::span<const uint8_t> bytes)
{
    requireLiteral(node, notWritable);
    const uint64_t end = node.ownSize - atomHeaderSize;
    resizeAtom(node, end, int64_t(bytes.size()));
    writeAtomData(node, bytes, end);
}

std::span<const uint8_t> HeaderBuilder::readAtomData(const AtomNode& node) const
{
    requireLiteral(node, "Reading from atom with custom data generator");
    return {buffer + node.offset + atomHeaderSize, node.ownSize - atomHeaderSize};
}

// The range must lie within the atom's present payload, because nothing is moved or grown here.
void HeaderBuilder::writeAtomData(AtomNode& node, std::span<const uint8_t> bytes, uint64_t payloadOffset)
{
    requireLiteral(node, notWritable);
    std::ranges::copy(bytes, buffer + node.offset + atomHeaderSize + payloadOffset);
}

void HeaderBuilder::writeNumber(AtomNode& node, uint64_t number, uint64_t payloadOffset)
{
    writeAtomData(node, joinBytes(uint32_t(number)), payloadOffset);
}

uint64_t HeaderBuilder::updateGeneratedSizes()
{
    for (AtomNode* node : generated) {
        const uint64_t size = atomHeaderSize + node->generator->payloadSize();
        // The unsigned difference turns into a signed change: from 48 to 40 gives -8. Calling this
        // again with unchanged generators adds 0.
        growAtom(*node, int64_t(size - node->ownSize));
        node->ownSize = size;
    }
    return root().totalSize;
}

void HeaderBuilder::serialise(zelk::File& file, uint64_t position, uint64_t sectorSize)
{
    // Enclosing atoms are written before their content, so their sizes must be final by now.
    updateGeneratedSizes();
    QTMovieHeaderSerialiser serialiser(file, position, sectorSize, allocator);
    for (const AtomNode* node = &root(); node; node = node->next) {
        if (!node->generator) {
            serialiser.commit(buffer + node->offset, node->ownSize);
            continue;
        }
        uint8_t header[atomHeaderSize];
        storeAtomHeader(header, node->totalSize, node->type);
        serialiser.commit(header, sizeof header);
        node->generator->writePayload(serialiser);
    }
    serialiser.finish();
}

} // namespace CVNQTMovie
