// The settings that decide how one frame is developed: white balance, exposure and ISO.

#pragma once

#include "api/values/object.h"
#include "colour/camera_calibration.h"
#include "metadata/frame_metadata.h"

namespace zelk {

struct ZelkMovieInfo;

// For this identifier, QueryInterface of a frame or of a copy of its attributes writes a copy of the record to the out
// pointer, which must be that of a ZelkMetadataPerFrameRecord.
constexpr REFIID IID_ZelkMetadataPerFrameRecord = iid("66C22A15-E8CF-4D76-B239-010B28981D0A");

// Copies the record of a caller's attributes. Returns false when the object is not one of this library's.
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
