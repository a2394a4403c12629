// Frame attributes in a record of metadata, and their detached copy.

#include "api/frame_processing.h"

#include "api/attributes.h"
#include "api/clip_processing.h"
#include "api/variant.h"

namespace zelk {

// Asks for the record through QueryInterface, which here copies the whole record to the out
// address instead of storing a pointer there. Use the record only when this returns true: by COM
// custom, a failing QueryInterface stores null through the out pointer, which would overwrite the
// record's first bytes.
bool readFrameRecord(IZelkFrameProcessingAttributes& attributes, ZelkMetadataPerFrameRecord& record)
{
    return attributes.QueryInterface(IID_ZelkMetadataPerFrameRecord, reinterpret_cast<void**>(&record)) == S_OK;
}

HRESULT getFrameAttribute(const ZelkMetadataPerFrameRecord& record, uint32_t attribute, VARIANT* value)
{
    if (!value) return E_POINTER;
    // Comes before the switch, so that the caller has an empty variant after a failure too.
    VariantInit(value);
    switch (attribute) {
    case code("wbkv"):
        setVariant(*value, record.whiteBalanceKelvin);
        return S_OK;
    case code("wbtn"):
        setVariant(*value, record.whiteBalanceTint);
        return S_OK;
    case code("expo"):
        setVariant(*value, record.exposure);
        return S_OK;
    case code("fiso"):
        setVariant(*value, record.iso);
        return S_OK;
    case code("agpf"):
        // A gain of 0 or less counts as unknown. The negated comparison refuses a NaN as well,
        // which `<= 0` would let through.
        if (!(record.analogGain > 0)) return E_UNEXPECTED;
        setVariant(*value, record.analogGain);
        return S_OK;
    default:
        return E_INVALIDARG;
    }
}

ZelkFrameProcessingAttributes::ZelkFrameProcessingAttributes(
    const ClipProcessingBlock& block, const ZelkMetadataPerFrameRecord& record)
    : calibration(block.calibration), analogGainIsConstant(block.analogGainIsConstant), record(record)
{
}

HRESULT ZelkFrameProcessingAttributes::queryFurther(REFIID id, void** out)
{
    // The other end of readFrameRecord: `out` must point to a full record, and no reference is
    // added.
    if (id != IID_ZelkMetadataPerFrameRecord) return E_NOINTERFACE;
    *reinterpret_cast<ZelkMetadataPerFrameRecord*>(out) = record;
    return S_OK;
}

HRESULT ZelkFrameProcessingAttributes::GetFrameAttribute(uint32_t attribute, VARIANT* value)
{
    return getFrameAttribute(record, attribute, value);
}

HRESULT ZelkFrameProcessingAttributes::SetFrameAttribute(uint32_t attribute, const VARIANT* value)
{
    if (!value) return E_INVALIDARG;
    if (!calibration.found) return E_FAIL;
    // ISO has its own branch because its validator also depends on the record's analog gain, not
    // just on the calibration.
    if (attribute == code("fiso")) {
        const auto& key = frameMetadataKeyInfo(ZelkMetadataPerFrameKey::Iso);
        const uint32_t* const iso = variantValue<uint32_t>(*value);
        if (!iso || !isFrameKeyEditableForCamera(calibration, key.key) ||
            !key.validator(calibration, MetadataEntry(*iso), record.analogGain)) {
            return E_INVALIDARG;
        }
        record.iso = *iso;
        return S_OK;
    }
    const RangedFrameAttribute* const row = findRangedFrameAttribute(attribute);
    // The assignments below read the variant's union without looking at its type, so they rely on
    // accepts() having passed.
    if (!row || !row->accepts(*value) || !isFrameKeyEditableForCamera(calibration, row->key)) return E_INVALIDARG;
    switch (attribute) {
    case code("wbkv"):
        record.whiteBalanceKelvin = value->value.u32;
        break;
    case code("wbtn"):
        record.whiteBalanceTint = value->value.s16;
        break;
    // Exposure takes what is left. A new row in the table of ranged attributes needs its own case,
    // or its value would end up here.
    default:
        record.exposure = value->value.f32;
    }
    return S_OK;
}

HRESULT ZelkFrameProcessingAttributes::GetFrameAttributeRange(
    uint32_t attribute, VARIANT* low, VARIANT* high, bool* readOnly)
{
    return getFrameAttributeRange(calibration, attribute, low, high, readOnly);
}

HRESULT ZelkFrameProcessingAttributes::GetFrameAttributeList(
    uint32_t attribute, VARIANT* values, uint32_t* count, bool* readOnly)
{
    return guarded(
        [&] { return getFrameAttributeList(calibration, attribute, values, count, readOnly, record.analogGain); });
}

HRESULT ZelkFrameProcessingAttributes::GetIsoList(uint32_t* values, uint32_t* count, bool* readOnly)
{
    // Passes the same gain that SetFrameAttribute validates a new ISO against.
    return getIsoList(calibration, analogGainIsConstant, values, count, readOnly, record.analogGain);
}

} // namespace zelk
