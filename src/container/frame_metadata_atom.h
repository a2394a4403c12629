// A clip stores each frame's metadata in an atom before the compressed frame.

#pragma once

#include "metadata/frame_metadata.h"

#include <cstddef>
#include <span>

namespace zelk {

constexpr size_t maxFrameMetadataSize = 256; // of the atoms that we write; others may be larger

void encodeFrameMetadata(std::span<uint8_t, maxFrameMetadataSize> atom, const ZelkMetadataPerFrameRecord& record);

// Returns the size of the atom at the start of a video sample. The compressed frame follows it. The sample's first 8
// bytes are enough. Throws std::invalid_argument when there is no valid atom.
size_t frameMetadataSize(std::span<const uint8_t> sampleHead, uint64_t sampleSize);

ZelkMetadataPerFrameRecord decodeFrameMetadata(std::span<const uint8_t> atom);

} // namespace zelk
