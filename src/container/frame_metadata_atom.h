// The atom before every compressed frame, in which the file keeps the frame's metadata.

#pragma once

#include "metadata/frame_metadata.h"

#include <cstddef>
#include <span>

namespace zelk {

constexpr size_t maxFrameMetadataSize = 256; // of the atom as written; one from elsewhere may be larger

void encodeFrameMetadata(std::span<uint8_t, maxFrameMetadataSize> atom, const ZelkMetadataPerFrameRecord& record);

// The size of the atom that begins a video sample; the compressed frame follows it. Only the first bytes of the
// sample need be at hand. Throws std::invalid_argument when there is no sound atom.
size_t frameMetadataSize(std::span<const uint8_t> sampleHead, uint64_t sampleSize);

ZelkMetadataPerFrameRecord decodeFrameMetadata(std::span<const uint8_t> atom);

} // namespace zelk
