// Gives the ranges and lists of attributes for a type of camera, without a clip.

#pragma once

#include "api/values/object.h"

namespace zelk {

class ZelkConstants final : public TearOff<IZelkConstants> {
public:
    using TearOff::TearOff; // the owner is the codec

    HRESULT GetClipAttributeRange(
        CFStringRef cameraType, ZelkClipAttribute attribute, VARIANT* low, VARIANT* high, bool* readOnly) override;
    HRESULT GetClipAttributeList(
        CFStringRef cameraType, ZelkClipAttribute attribute, VARIANT* values, uint32_t* count, bool* readOnly) override;
    HRESULT GetFrameAttributeRange(
        CFStringRef cameraType, ZelkFrameAttribute attribute, VARIANT* low, VARIANT* high, bool* readOnly) override;
    HRESULT GetFrameAttributeList(CFStringRef cameraType, ZelkFrameAttribute attribute, VARIANT* values,
        uint32_t* count, bool* readOnly) override;
    HRESULT GetIsoList(CFStringRef cameraType, uint32_t gainIsConstant, uint32_t* values, uint32_t* count,
        bool* readOnly, float analogGain) override;
};

} // namespace zelk
