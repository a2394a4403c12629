/*
 * Holds an editable copy of one frame's record, apart from the frame and its sidecar. Setters
 * check a value against the camera's calibration and change only this copy, while getters share
 * their work with the frame through the functions for frame attributes. The settings reach a job
 * when readFrameRecord copies the record out through QueryInterface.
 */
#include "api/clip/frame_processing.h"

#include "api/clip/frame_attributes.h"
#include "api/values/metadata_values.h"
#include "container/movie_reader.h"

namespace zelk {

// Passes the record's own address as the out pointer, which matches how queryFurther writes to it.
// An object that doesn't know the identifier reports a failure, and the result is false.
bool readFrameRecord(IZelkFrameProcessingAttributes& attributes, ZelkMetadataPerFrameRecord& record)
{
    return attributes.QueryInterface(IID_ZelkMetadataPerFrameRecord, reinterpret_cast<void**>(&record)) == S_OK;
}

ZelkFrameProcessingAttributes::ZelkFrameProcessingAttributes(
    const ZelkMovieInfo& clip, const ZelkMetadataPerFrameRecord& record)
    : calibration(clip.calibration), analogGainIsConstant(clip.analogGainIsConstant), record(record)
{
}

HRESULT ZelkFrameProcessingAttributes::queryFurther(REFIID id, void** out)
{
    if (id != IID_ZelkMetadataPerFrameRecord) return E_NOINTERFACE;
    *reinterpret_cast<ZelkMetadataPerFrameRecord*>(out) = record;
    return S_OK;
}

HRESULT ZelkFrameProcessingAttributes::GetFrameAttribute(ZelkFrameAttribute attribute, VARIANT* value)
{
    return getFrameAttribute(record, attribute, value);
}

// The record changes only after every check has passed, so a refused value leaves the former one
// in place.
HRESULT ZelkFrameProcessingAttributes::SetFrameAttribute(ZelkFrameAttribute attribute, const VARIANT* value)
{
    if (!value) return E_INVALIDARG;
    const auto key = keyOfWritableFrameAttribute(attribute);
    if (!key || !isFrameKeyEditableForCamera(calibration, *key)) return E_INVALIDARG;
    return guarded([&] {
        const ZelkMetadataPerFrameKeyInfo& info = frameMetadataKeyInfo(*key);
        MetadataEntry entry;
        // The order matters: the conversion fills the entry that the validator and the ISO check
        // then read. The gain is that of this copy's record.
        if (variantToMetadataValue(info.valueType, *value, entry) != S_OK || !info.validator(calibration, entry) ||
            !isOfferedAtGain(calibration, *key, entry, record.analogGain)) {
            return E_INVALIDARG;
        }
        setFrameMetadataValue(record, *key, entry);
        return S_OK;
    });
}

HRESULT ZelkFrameProcessingAttributes::GetFrameAttributeRange(
    ZelkFrameAttribute attribute, VARIANT* low, VARIANT* high, bool* readOnly)
{
    return getFrameAttributeRange(calibration, attribute, low, high, readOnly);
}

HRESULT ZelkFrameProcessingAttributes::GetFrameAttributeList(
    ZelkFrameAttribute attribute, VARIANT* values, uint32_t* count, bool* readOnly)
{
    return guarded(
        [&] { return getFrameAttributeList(calibration, attribute, values, count, readOnly, record.analogGain); });
}

HRESULT ZelkFrameProcessingAttributes::GetIsoList(uint32_t* values, uint32_t* count, bool* readOnly)
{
    return getIsoList(calibration, analogGainIsConstant, values, count, readOnly, record.analogGain);
}

} // namespace zelk
