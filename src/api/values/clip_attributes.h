// The attributes of a clip: where a processing block and the metadata keep each, and what a camera allows for it.

#pragma once

#include "colour/camera_calibration.h"
#include "corvantine_raw_api.h"
#include "metadata/metadata_entry.h"
#include "metadata/metadata_keys.h"

#include <span>

namespace zelk {

struct ClipProcessingBlock;

struct ClipAttributeInfo {
    ZelkClipAttribute attribute;
    ZelkMetadataKey key;
    HRESULT (*get)(const ClipProcessingBlock&, VARIANT&);

    // For settings, which are all that can be set but the parts of the sidecar's 3D LUT. An automatic gamut compression
    // gives a null entry; an unknown name changes nothing.
    MetadataEntry (*toMetadata)(const ClipProcessingBlock&) = nullptr;
    void (*fromMetadata)(ClipProcessingBlock&, const MetadataEntry&) = nullptr;

    // For those that have one. A list returns its length and may be given null.
    void (*giveRange)(VARIANT& low, VARIANT& high) = nullptr;
    uint32_t (*giveList)(VARIANT* values) = nullptr;

    bool isSetting() const { return toMetadata != nullptr; }
};

std::span<const ClipAttributeInfo> clipAttributeInfo();

// Null for an attribute that is unknown or can't be set.
const ClipAttributeInfo* findWritableClipAttribute(ZelkClipAttribute attribute);

// E_FAIL for an attribute of an absent 3D LUT.
HRESULT getClipAttribute(const ClipProcessingBlock& block, ZelkClipAttribute attribute, VARIANT* value);

// Every out pointer may be null. Lists are written whole, whatever the array holds.
HRESULT getClipAttributeRange(
    const CameraCalibration& calibration, ZelkClipAttribute attribute, VARIANT* low, VARIANT* high, bool* readOnly);
HRESULT getClipAttributeList(const CameraCalibration& calibration, ZelkClipAttribute attribute, VARIANT* values,
    uint32_t* count, bool* readOnly);

} // namespace zelk
