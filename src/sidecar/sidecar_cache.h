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

class ZelkSidecarCache {
public:
    // In the order in which the file has them.
    const std::map<ZelkMetadataKey, MetadataEntry>& clipValues() const { return values; }
    const std::map<ZelkMetadataPerFrameKey, ZelkSidecarTimeline>& perFrameTimelines() const { return timelines; }

    // Null for a key that was never stored.
    const MetadataEntry* findClipValue(ZelkMetadataKey key) const;
    const ZelkSidecarTimeline* findPerFrameTimeline(ZelkMetadataPerFrameKey key) const;

    // False for a key that can't be changed, at all or with this camera.
    bool storeClipValue(const CameraCalibration& calibration, ZelkMetadataKey key, MetadataEntry entry);
    bool storePerFrameValue(
        const CameraCalibration& calibration, uint64_t frame, ZelkMetadataPerFrameKey key, MetadataEntry entry);
    bool storeForAllFrames(const CameraCalibration& calibration, ZelkMetadataPerFrameKey key, MetadataEntry entry);

    void removeClipValue(ZelkMetadataKey key) { values.erase(key); }

private:
    std::map<ZelkMetadataKey, MetadataEntry> values;
    std::map<ZelkMetadataPerFrameKey, ZelkSidecarTimeline> timelines;
};

// A text of either type must be short and free of double quotes and backslashes.
bool isValidSidecarText(ZelkMetadataType type, std::string_view text);

} // namespace zelk
