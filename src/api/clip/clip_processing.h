// The settings that decide how a clip is developed, and the copy of them that callers may change and hand to a job.

#pragma once

#include "api/clip/clip_attributes.h"
#include "api/clip/post_3d_lut.h"
#include "api/values/object.h"
#include "colour/camera_calibration.h"
#include "colour/names.h"
#include "colour/processing_key.h"
#include "decode/frame_header.h"

#include <string>

namespace zelk {

// For this identifier, QueryInterface of a clip or of a copy of its attributes returns a new ClipProcessingBlock. The
// caller must delete it.
constexpr REFIID IID_ClipProcessingBlock = iid("9843BE21-955E-421D-905B-76E35CDC69FE");

struct ClipProcessingBlock {
    CameraCalibration calibration;
    FrameRectangle cropRect{};
    uint16_t highlightRecovery = 0;
    uint16_t colourScienceGeneration = 4;
    uint32_t gamut = 0;
    uint32_t gamma = 0;
    int32_t gamutCompression = -1; // 1 on, 0 off, -1 automatic
    float analogGain = 1;
    bool analogGainIsConstant = true;
    ToneCurveValues toneCurve{1, 1, 0.5f, 1, 1, 0, 1};
    uint16_t videoBlackLevel = 0;
    uint32_t lutMode = lutDisabled;
    Ref<ZelkPost3DLut> embeddedLut;
    Ref<ZelkPost3DLut> sidecarLut;
    uint32_t anamorphicMode = 0;
    bool anamorphicOverridden = false;
    bool isInherited = false; // true for a clone, whose own metadata may have other values

    // Returns the 3D LUT that the mode chooses, or null when there is none.
    ZelkPost3DLut* activePost3DLut() const { return lutFor(lutMode); }
    ZelkPost3DLut* lutFor(uint32_t mode) const;
    bool namesAbsentLut(std::string_view modeName) const;
};

// Copies the block of a caller's attributes. Returns false when the object is not one of this library's.
bool readProcessingBlock(IZelkClipProcessingAttributes& attributes, ClipProcessingBlock& block);

class ZelkClipProcessingAttributes final : public Object<IZelkClipProcessingAttributes> {
public:
    ZelkClipProcessingAttributes(ClipProcessingBlock block, HeldPipeline pipeline);

    HRESULT GetClipAttribute(ZelkClipAttribute attribute, VARIANT* value) override;
    HRESULT SetClipAttribute(ZelkClipAttribute attribute, const VARIANT* value) override;
    HRESULT GetClipAttributeRange(ZelkClipAttribute attribute, VARIANT* low, VARIANT* high, bool* readOnly) override;
    HRESULT GetClipAttributeList(
        ZelkClipAttribute attribute, VARIANT* values, uint32_t* count, bool* readOnly) override;
    HRESULT GetIsoList(uint32_t* values, uint32_t* count, bool* readOnly) override;
    HRESULT GetPost3DLut(IZelkPost3DLut** lut) override;

private:
    HRESULT queryFurther(REFIID id, void** out) override;
    HRESULT setSetting(const ClipAttributeInfo& setting, const VARIANT& value);
    HRESULT setLutPart(ZelkMetadataKey key, const VARIANT& value);

    const HeldPipeline pipeline;
    ClipProcessingBlock block;
    // The parts of the sidecar's 3D LUT. Callers set them one by one.
    Ref<SharedFloatBuffer> lutData;
    std::string lutName;
    std::string lutTitle;
    uint16_t lutSize = 0;
};

} // namespace zelk
