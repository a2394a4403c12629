// The attributes of a frame: the key that keeps each, and what a camera allows for it.

#pragma once

#include "colour/camera_calibration.h"
#include "corvantine_raw_api.h"
#include "metadata/metadata_entry.h"
#include "metadata/metadata_keys.h"

#include <optional>

namespace zelk {

// The key that keeps an attribute in the metadata; nothing for one that can't be set.
std::optional<ZelkMetadataPerFrameKey> keyOfFrameAttribute(ZelkFrameAttribute attribute);

// Every out pointer may be null. Lists are written whole, whatever the array holds.
HRESULT getFrameAttributeRange(
    const CameraCalibration& calibration, ZelkFrameAttribute attribute, VARIANT* low, VARIANT* high, bool* readOnly);
HRESULT getFrameAttributeList(const CameraCalibration& calibration, ZelkFrameAttribute attribute, VARIANT* values,
    uint32_t* count, bool* readOnly, float analogGain);

// Here the count also says how many values the array holds. Throws nothing.
HRESULT getIsoList(const CameraCalibration& calibration, bool gainIsConstant, uint32_t* values, uint32_t* count,
    bool* readOnly, float analogGain);

// Whether a frame of this gain can take the value: its ISO is one of that list.
bool isOfferedAtGain(
    const CameraCalibration& calibration, ZelkMetadataPerFrameKey key, const MetadataEntry& value, float analogGain);

} // namespace zelk
