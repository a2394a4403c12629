// The "cvnf" atom is a list of tagged items, one for each value.

#include "container/frame_metadata_atom.h"

#include "container/metadata_encoding.h"
#include "container/qtmovie/bytes.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>

namespace zelk {
namespace {

using CVNQTMovie::storeAtomHeader;

// The static_assert below relies on this size, and so do both walks over the items.
constexpr size_t headerSize = 8; // the atom and each item begin with their size and type

// The atom, each key and the unused rest begin with a header.
static_assert((frameMetadataKeyCount + 2) * headerSize + sizeof(ZelkMetadataPerFrameRecord) <= maxFrameMetadataSize,
    "the atom has no room for another key");

} // namespace

// Writes the items back to back in the order of the key table. The "skip" item takes up whatever
// is left, so the sizes add up to all 256 bytes and a reader that steps from size to size ends
// exactly at the atom's end.
void encodeFrameMetadata(std::span<uint8_t, maxFrameMetadataSize> atom, const ZelkMetadataPerFrameRecord& record)
{
    const auto* values = reinterpret_cast<const char*>(&record);
    std::ranges::fill(atom, uint8_t(0));
    storeAtomHeader(atom.data(), atom.size(), code("cvnf"));
    size_t position = headerSize;
    for (const auto& key : frameMetadataKeyInfo()) {
        storeAtomHeader(&atom[position], headerSize + key.size, key.tag);
        auto* payload = reinterpret_cast<char*>(&atom[position + headerSize]);
        std::memcpy(payload, values + key.recordOffset, key.size);
        // Swaps the copy in the atom, since the caller's record must keep the host's byte order.
        swapMetadataValue(key.valueType, {payload, key.size});
        position += headerSize + key.size;
    }
    storeAtomHeader(&atom[position], atom.size() - position, code("skip"));
}

size_t frameMetadataSize(std::span<const uint8_t> sampleHead, uint64_t sampleSize)
{
    // A head that is too short or of another type gets size 0, so the next check refuses it
    // together with an atom that claims no size.
    const bool isAtom = sampleHead.size() >= headerSize && loadBigEndian<uint32_t>(&sampleHead[4]) == code("cvnf");
    const uint32_t size = isAtom ? loadBigEndian<uint32_t>(&sampleHead[0]) : 0;
    if (size == 0) throw std::invalid_argument("failed to read per-frame metadata, corrupt file?");
    if (size % 64 != 0) throw std::invalid_argument("per-frame metadata size not a multiple of 64bytes, corrupt file?");
    if (size > sampleSize) throw std::invalid_argument("per-frame metadata size too large! corrupt file?");
    return size;
}

ZelkMetadataPerFrameRecord decodeFrameMetadata(std::span<const uint8_t> atom)
{
    ZelkMetadataPerFrameRecord record = defaultFrameMetadata;
    auto* values = reinterpret_cast<char*>(&record);
    for (size_t position = headerSize; position + headerSize <= atom.size();) {
        const auto item = atom.subspan(position);
        const uint32_t size = loadBigEndian<uint32_t>(&item[0]);
        const uint32_t tag = loadBigEndian<uint32_t>(&item[4]);
        // A size below 8 would make the payload's size wrap around, and 0 would also keep the loop
        // on the spot. The values read so far stand.
        if (size < headerSize || size > item.size()) break;
        const auto payload = item.subspan(headerSize, size - headerSize);
        // The size must match as well as the tag, or the copy could run past the field in the
        // record.
        const auto key = std::ranges::find_if(frameMetadataKeyInfo(),
            [&](const ZelkMetadataPerFrameKeyInfo& info) { return info.tag == tag && info.size == payload.size(); });
        if (key != frameMetadataKeyInfo().end()) {
            std::memcpy(values + key->recordOffset, payload.data(), payload.size());
            swapMetadataValue(key->valueType, {values + key->recordOffset, payload.size()});
        } else if (tag == code("isoe") && payload.size() == 2) { // an ISO may also have two bytes
            record.iso = loadBigEndian<uint16_t>(payload.data());
        }
        // Steps over unknown items too, so their fields keep the defaults, such as ISO 800.
        position += size;
    }
    return record;
}

} // namespace zelk
