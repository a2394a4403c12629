// What the processing attributes of clips and frames may be: types, ranges and lists, for a camera's calibration.

#pragma once

#include "colour/camera_calibration.h"
#include "container/metadata_keys.h"
#include "corvantine_raw_api.h"

namespace zelk {

// An attribute that is a number between two bounds, which are allowed values themselves.
template <class Key>
struct RangedAttribute {
    uint32_t attribute;
    Key key;
    uint32_t variantType;
    float low, high;

    // Whether the record holds a value of this type and range.
    bool accepts(const VARIANT& value) const;
};
using RangedClipAttribute = RangedAttribute<ZelkMetadataKey>;
using RangedFrameAttribute = RangedAttribute<ZelkMetadataPerFrameKey>;

// Null for an attribute without a range.
const RangedClipAttribute* findRangedClipAttribute(uint32_t attribute);
const RangedClipAttribute* findRangedClipAttribute(ZelkMetadataKey key);
const RangedFrameAttribute* findRangedFrameAttribute(uint32_t attribute);

// Every out pointer may be null. Lists are written whole, whatever the array holds.
HRESULT getClipAttributeRange(
    const CameraCalibration& calibration, uint32_t attribute, VARIANT* low, VARIANT* high, bool* readOnly);
HRESULT getClipAttributeList(
    const CameraCalibration& calibration, uint32_t attribute, VARIANT* values, uint32_t* count, bool* readOnly);
HRESULT getFrameAttributeRange(
    const CameraCalibration& calibration, uint32_t attribute, VARIANT* low, VARIANT* high, bool* readOnly);
HRESULT getFrameAttributeList(const CameraCalibration& calibration, uint32_t attribute, VARIANT* values,
    uint32_t* count, bool* readOnly, float analogGain);

// Here the count also says how many values the array holds.
HRESULT getIsoList(const CameraCalibration& calibration, bool gainIsConstant, uint32_t* values, uint32_t* count,
    bool* readOnly, float analogGain);

} // namespace zelk
