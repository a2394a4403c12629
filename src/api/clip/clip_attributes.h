// Lists the attributes of a clip: where the processing block and the metadata keep each one, and which values it takes.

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

    // Only settings have these two. All attributes that callers can set are settings, except for the parts of the
    // sidecar's 3D LUT. toMetadata returns a null entry for automatic gamut compression. fromMetadata ignores an
    // unknown name.
    MetadataEntry (*toMetadata)(const ClipProcessingBlock&) = nullptr;
    void (*fromMetadata)(ClipProcessingBlock&, const MetadataEntry&) = nullptr;

    // An attribute may have a range or a list. giveList returns the length, also when `values` is null.
    void (*giveRange)(VARIANT& low, VARIANT& high) = nullptr;
    uint32_t (*giveList)(VARIANT* values) = nullptr;

    bool isSetting() const { return toMetadata != nullptr; }
};

std::span<const ClipAttributeInfo> clipAttributeInfo();

// Returns null for an attribute that is unknown or that callers can't set.
const ClipAttributeInfo* findWritableClipAttribute(ZelkClipAttribute attribute);

// Returns E_FAIL for an attribute of a 3D LUT that the clip doesn't have.
HRESULT getClipAttribute(const ClipProcessingBlock& block, ZelkClipAttribute attribute, VARIANT* value);

// Every out pointer may be null. A list is always written whole, so the caller's array must have room for all of it.
HRESULT getClipAttributeRange(
    const CameraCalibration& calibration, ZelkClipAttribute attribute, VARIANT* low, VARIANT* high, bool* readOnly);
HRESULT getClipAttributeList(const CameraCalibration& calibration, ZelkClipAttribute attribute, VARIANT* values,
    uint32_t* count, bool* readOnly);

} // namespace zelk
