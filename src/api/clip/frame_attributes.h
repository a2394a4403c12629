// Lists the attributes of a frame: the key under which the metadata keeps each one, and which values a camera allows.

#pragma once

#include "colour/camera_calibration.h"
#include "corvantine_raw_api.h"
#include "metadata/frame_metadata.h"
#include "metadata/metadata_entry.h"
#include "metadata/metadata_keys.h"

#include <optional>

namespace zelk {

// Returns the metadata key of an attribute, or nothing for one that callers can't set.
std::optional<ZelkMetadataPerFrameKey> keyOfWritableFrameAttribute(ZelkFrameAttribute attribute);

// Returns E_UNEXPECTED for the analog gain of a frame that has recorded none.
HRESULT getFrameAttribute(const ZelkMetadataPerFrameRecord& record, ZelkFrameAttribute attribute, VARIANT* value);

// Every out pointer may be null. A list is always written whole, so the caller's array must have room for all of it.
HRESULT getFrameAttributeRange(
    const CameraCalibration& calibration, ZelkFrameAttribute attribute, VARIANT* low, VARIANT* high, bool* readOnly);
HRESULT getFrameAttributeList(const CameraCalibration& calibration, ZelkFrameAttribute attribute, VARIANT* values,
    uint32_t* count, bool* readOnly, float analogGain);

// On entry, `count` says how many values the array can hold. This function doesn't throw.
HRESULT getIsoList(const CameraCalibration& calibration, bool gainIsConstant, uint32_t* values, uint32_t* count,
    bool* readOnly, float analogGain);

// Returns whether a frame with this analog gain can take the value. The camera may not offer every ISO at every gain.
bool isOfferedAtGain(
    const CameraCalibration& calibration, ZelkMetadataPerFrameKey key, const MetadataEntry& value, float analogGain);

} // namespace zelk
