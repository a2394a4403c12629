// The settings that decide how one frame is developed: white balance, exposure and ISO.

#pragma once

#include "api/values/object.h"
#include "colour/camera_calibration.h"
#include "metadata/frame_metadata.h"

namespace zelk {

struct ZelkMovieInfo;

// Asks a frame or a copy of its attributes for its record. The out pointer is that of a ZelkMetadataPerFrameRecord,
// which receives a copy.
constexpr REFIID IID_ZelkMetadataPerFrameRecord = iid("66C22A15-E8CF-4D76-B239-010B28981D0A");

// The record behind an interface that a caller hands in. False for an object that is not this library's.
bool readFrameRecord(IZelkFrameProcessingAttributes& attributes, ZelkMetadataPerFrameRecord& record);

class ZelkFrameProcessingAttributes final : public Object<IZelkFrameProcessingAttributes> {
public:
    ZelkFrameProcessingAttributes(const ZelkMovieInfo& clip, const ZelkMetadataPerFrameRecord& record);

    HRESULT GetFrameAttribute(ZelkFrameAttribute attribute, VARIANT* value) override;
    HRESULT SetFrameAttribute(ZelkFrameAttribute attribute, const VARIANT* value) override;
    HRESULT GetFrameAttributeRange(ZelkFrameAttribute attribute, VARIANT* low, VARIANT* high, bool* readOnly) override;
    HRESULT GetFrameAttributeList(
        ZelkFrameAttribute attribute, VARIANT* values, uint32_t* count, bool* readOnly) override;
    HRESULT GetIsoList(uint32_t* values, uint32_t* count, bool* readOnly) override;

private:
    HRESULT queryFurther(REFIID id, void** out) override;

    const CameraCalibration calibration;
    const bool analogGainIsConstant;
    ZelkMetadataPerFrameRecord record;
};

} // namespace zelk
