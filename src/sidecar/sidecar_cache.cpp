// The rules of storing a value.

#include "sidecar/sidecar_cache.h"

namespace zelk {

bool ZelkSidecarCache::storeClipValue(const CameraCalibration& calibration, ZelkMetadataKey key, MetadataEntry entry)
{
    if (!clipMetadataKeyInfo(key).sidecarWritable || !isKeySupportedByCamera(calibration, key)) return false;
    clipValues[key] = std::move(entry);
    return true;
}

bool ZelkSidecarCache::storePerFrameValue(
    const CameraCalibration& calibration, uint64_t frame, ZelkMetadataPerFrameKey key, MetadataEntry entry)
{
    if (!frameMetadataKeyInfo(key).editable || !isFrameKeyEditableForCamera(calibration, key)) return false;
    perFrameTimelines[key][frame] = std::move(entry);
    return true;
}

bool isValidSidecarText(ZelkMetadataType type, std::string_view text)
{
    const size_t end = type == ZelkMetadataType::ShortString ? 24 : 4096;
    return text.size() < end && text.find_first_of("\"\\") == text.npos;
}

} // namespace zelk
