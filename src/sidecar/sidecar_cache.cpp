#include "sidecar/sidecar_cache.h"

namespace zelk {

const MetadataEntry* ZelkSidecarCache::findClipValue(ZelkMetadataKey key) const
{
    const auto found = values.find(key);
    return found == values.end() ? nullptr : &found->second;
}

const ZelkSidecarTimeline* ZelkSidecarCache::findPerFrameTimeline(ZelkMetadataPerFrameKey key) const
{
    const auto found = timelines.find(key);
    return found == timelines.end() ? nullptr : &found->second;
}

bool ZelkSidecarCache::storeClipValue(const CameraCalibration& calibration, ZelkMetadataKey key, MetadataEntry entry)
{
    if (!clipMetadataKeyInfo(key).sidecarWritable || !isKeySupportedByCamera(calibration, key)) return false;
    values[key] = std::move(entry);
    return true;
}

bool ZelkSidecarCache::storePerFrameValue(
    const CameraCalibration& calibration, uint64_t frame, ZelkMetadataPerFrameKey key, MetadataEntry entry)
{
    if (!frameMetadataKeyInfo(key).editable || !isFrameKeyEditableForCamera(calibration, key)) return false;
    if (const auto timeline = timelines.find(key); timeline != timelines.end()) {
        timeline->second[frame] = std::move(entry);
    } else { // add it with its first value: an empty one must not stay behind when memory runs out
        timelines.emplace(key, ZelkSidecarTimeline{{frame, std::move(entry)}});
    }
    return true;
}

bool ZelkSidecarCache::storeForAllFrames(
    const CameraCalibration& calibration, ZelkMetadataPerFrameKey key, MetadataEntry entry)
{
    if (!storePerFrameValue(calibration, 0, key, std::move(entry))) return false;
    ZelkSidecarTimeline& timeline = timelines[key];
    timeline.erase(timeline.upper_bound(0), timeline.end());
    return true;
}

bool isValidSidecarText(ZelkMetadataType type, std::string_view text)
{
    const size_t end = type == ZelkMetadataType::ShortString ? metadataValueSize(type) : 4096;
    return text.size() < end && text.find_first_of("\"\\") == text.npos;
}

} // namespace zelk
