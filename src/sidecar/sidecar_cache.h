// The values of one sidecar in memory, and what may become one.

#pragma once

#include "metadata/metadata_entry.h"
#include "metadata/metadata_keys.h"

#include <cstdint>
#include <map>
#include <string_view>

namespace zelk {

// By the frame from which each value holds; a null entry ends the value before it.
using ZelkSidecarTimeline = std::map<uint64_t, MetadataEntry>;

struct ZelkSidecarCache {
    // In the order in which the file has them.
    std::map<ZelkMetadataKey, MetadataEntry> clipValues;
    std::map<ZelkMetadataPerFrameKey, ZelkSidecarTimeline> perFrameTimelines;

    // False for a key that can't be changed, at all or with this camera.
    bool storeClipValue(const CameraCalibration& calibration, ZelkMetadataKey key, MetadataEntry entry);
    bool storePerFrameValue(
        const CameraCalibration& calibration, uint64_t frame, ZelkMetadataPerFrameKey key, MetadataEntry entry);
};

// A text of either type must be short and free of double quotes and backslashes.
bool isValidSidecarText(ZelkMetadataType type, std::string_view text);

} // namespace zelk
