// The values of one sidecar in memory.

#pragma once

#include "metadata/metadata_entry.h"
#include "metadata/metadata_keys.h"

#include <cstdint>
#include <map>
#include <string_view>

namespace zelk {

// Each value applies from its frame on, until the next one. A null entry ends the value before it.
using ZelkSidecarTimeline = std::map<uint64_t, MetadataEntry>;

class ZelkSidecarCache {
public:
    // These are in the order in which they are written.
    const std::map<ZelkMetadataKey, MetadataEntry>& clipValues() const { return values; }
    const std::map<ZelkMetadataPerFrameKey, ZelkSidecarTimeline>& perFrameTimelines() const { return timelines; }

    // These return null for a key that was never stored.
    const MetadataEntry* findClipValue(ZelkMetadataKey key) const;
    const ZelkSidecarTimeline* findPerFrameTimeline(ZelkMetadataPerFrameKey key) const;

    // These return false for a key that can't be changed, or not with this camera.
    bool storeClipValue(const CameraCalibration& calibration, ZelkMetadataKey key, MetadataEntry entry);
    bool storePerFrameValue(
        const CameraCalibration& calibration, uint64_t frame, ZelkMetadataPerFrameKey key, MetadataEntry entry);
    bool storeForAllFrames(const CameraCalibration& calibration, ZelkMetadataPerFrameKey key, MetadataEntry entry);

    void removeClipValue(ZelkMetadataKey key) { values.erase(key); }

private:
    std::map<ZelkMetadataKey, MetadataEntry> values;
    std::map<ZelkMetadataPerFrameKey, ZelkSidecarTimeline> timelines;
};

// Texts must be short, and must not contain double quotes or backslashes.
bool isValidSidecarText(ZelkMetadataType type, std::string_view text);

} // namespace zelk
