/*
 * Moves single values in and out of a frame's record as raw bytes, at the offset and with the size
 * that the key table gives.
 */
#include "metadata/frame_metadata.h"

#include "metadata/metadata_entry.h"
#include "metadata/metadata_keys.h"

#include <algorithm>
#include <span>

namespace zelk {

MetadataEntry frameMetadataValue(const ZelkMetadataPerFrameRecord& record, ZelkMetadataPerFrameKey key)
{
    const ZelkMetadataPerFrameKeyInfo& info = frameMetadataKeyInfo(key);
    const char* field = reinterpret_cast<const char*>(&record) + info.recordOffset;
    const char* end = field + info.size;
    // A text may fill its field without a zero byte, so the search also stops at the field's end.
    const bool isText = info.valueType == ZelkMetadataType::ShortString;
    return MetadataEntry(std::string(field, isText ? std::find(field, end, '\0') : end));
}

void setFrameMetadataValue(ZelkMetadataPerFrameRecord& record, ZelkMetadataPerFrameKey key, const MetadataEntry& value)
{
    const ZelkMetadataPerFrameKeyInfo& info = frameMetadataKeyInfo(key);
    const std::span field(reinterpret_cast<char*>(&record) + info.recordOffset, info.size);
    // Without this, a shorter text would keep the tail of the old one: "2.8" written over "11.5"
    // would read back as "2.85".
    std::ranges::fill(field, '\0');
    std::ranges::copy(std::string_view(value.data).substr(0, info.size), field.begin());
}

} // namespace zelk
