// The values of one sidecar in memory.

#pragma once

#include "container/metadata_keys.h"
#include "sidecar/metadata_entry.h"

#include <cstdint>
#include <map>

namespace zelk {

// By the frame from which each value holds; a null entry ends the value before it.
using ZelkSidecarTimeline = std::map<uint64_t, MetadataEntry>;

// Both maps are in the order in which the file has the keys.
struct ZelkSidecarCache {
    std::map<ZelkMetadataKey, MetadataEntry> clipValues;
    std::map<ZelkMetadataPerFrameKey, ZelkSidecarTimeline> perFrameTimelines;
};

} // namespace zelk
