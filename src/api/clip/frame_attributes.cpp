/*
 * Connects the attributes that callers know with the keys of the metadata record, and works out
 * which values a camera allows. A table gives each attribute its key and, where it has one, its
 * range. ISO is different, since its choices are a list that depends on the camera's calibration
 * table and the analog gain. Nothing is kept between calls: a frame and an editable copy of its
 * attributes share these functions and pass in their own calibration, record and gain.
 */
#include "api/clip/frame_attributes.h"

#include "api/values/metadata_values.h"
#include "api/values/object.h"
#include "api/values/variant.h"
#include "colour/setting_limits.h"

#include <algorithm>
#include <vector>

namespace zelk {
namespace {

constexpr struct FrameAttributeInfo {
    ZelkFrameAttribute attribute;
    ZelkMetadataPerFrameKey key;
    // ISO and analog gain leave this null, so asking for their range gives E_INVALIDARG.
    void (*giveRange)(VARIANT& low, VARIANT& high) = nullptr; // null when the attribute has no range
} frameAttributes[] = {
    {ZelkFrameAttributeIso, ZelkMetadataPerFrameKey::Iso},
    {ZelkFrameAttributeKelvin, ZelkMetadataPerFrameKey::WhiteBalanceKelvin, giveLimits<kelvinLimits>},
    {ZelkFrameAttributeTint, ZelkMetadataPerFrameKey::WhiteBalanceTint, giveLimits<tintLimits>},
    {ZelkFrameAttributeExposure, ZelkMetadataPerFrameKey::Exposure, giveLimits<exposureLimits>},
    {ZelkFrameAttributeAnalogGain, ZelkMetadataPerFrameKey::AnalogGain},
};

const FrameAttributeInfo* findFrameAttribute(ZelkFrameAttribute attribute)
{
    const auto row = std::ranges::find(frameAttributes, attribute, &FrameAttributeInfo::attribute);
    return row == std::end(frameAttributes) ? nullptr : row;
}

} // namespace

std::optional<ZelkMetadataPerFrameKey> keyOfWritableFrameAttribute(ZelkFrameAttribute attribute)
{
    const FrameAttributeInfo* const row = findFrameAttribute(attribute);
    return row && frameMetadataKeyInfo(row->key).editable ? std::optional(row->key) : std::nullopt;
}

HRESULT getFrameAttribute(const ZelkMetadataPerFrameRecord& record, ZelkFrameAttribute attribute, VARIANT* value)
{
    if (!value) return E_POINTER;
    // Runs before the lookup, so the variant is empty even if the attribute is unknown.
    // VariantInit doesn't free earlier contents, so callers must clear a used variant themselves.
    VariantInit(value);
    const FrameAttributeInfo* const row = findFrameAttribute(attribute);
    if (!row) return E_INVALIDARG;
    // Written as a negation so that NaN counts as no gain, just like zero and negative numbers.
    if (attribute == ZelkFrameAttributeAnalogGain && !(record.analogGain > 0)) return E_UNEXPECTED;
    return metadataValueToVariant(
        frameMetadataKeyInfo(row->key).valueType, frameMetadataValue(record, row->key), *value);
}

HRESULT getFrameAttributeRange(
    const CameraCalibration& calibration, ZelkFrameAttribute attribute, VARIANT* low, VARIANT* high, bool* readOnly)
{
    const FrameAttributeInfo* const row = findFrameAttribute(attribute);
    if (!row || !row->giveRange) return E_INVALIDARG;
    // The limits are written only as a pair. With just one of the pointers, neither is written,
    // yet the call succeeds and still answers readOnly.
    if (low && high) row->giveRange(*low, *high);
    if (readOnly) *readOnly = !isFrameKeyEditableForCamera(calibration, row->key);
    return S_OK;
}

HRESULT getFrameAttributeList(const CameraCalibration& calibration, ZelkFrameAttribute attribute, VARIANT* values,
    uint32_t* count, bool* readOnly, float analogGain)
{
    if (attribute != ZelkFrameAttributeIso) return E_INVALIDARG;
    // Counting and listing must use the same gain, as the count sets the room for the list.
    // Without an array to fill, only the vector's size matters.
    std::vector<uint32_t> isos(countIsoValues(*calibration.table, analogGain));
    if (values) {
        listIsoValues(*calibration.table, isos, analogGain);
        for (const uint32_t iso : isos) setVariant(*values++, iso);
    }
    if (count) *count = uint32_t(isos.size());
    // With fewer than two values there is nothing to choose, so the list counts as read-only.
    if (readOnly)
        *readOnly = isos.size() < 2 || !isFrameKeyEditableForCamera(calibration, ZelkMetadataPerFrameKey::Iso);
    return S_OK;
}

HRESULT getIsoList(const CameraCalibration& calibration, bool gainIsConstant, uint32_t* values, uint32_t* count,
    bool* readOnly, float analogGain)
{
    // An array without a count is refused, as its capacity would be unknown.
    if (values && !count) return E_INVALIDARG;
    return guarded([&] {
        size_t found = countIsoValues(*calibration.table, analogGain);
        if (values) found = listIsoValues(*calibration.table, {values, *count}, analogGain);
        // Replaces the capacity that came in, so it must follow the listing, which still needs
        // that number.
        if (count) *count = uint32_t(found);
        // Stricter than the list above: a clip whose gain varies between frames is read-only too,
        // because the ISO choices follow the gain.
        if (readOnly) *readOnly = found < 2 || !gainIsConstant || calibration.isIsoReadOnly();
        return S_OK;
    });
}

// Keys other than ISO pass at any gain. For ISO, the entry must already hold a uint32_t.
bool isOfferedAtGain(
    const CameraCalibration& calibration, ZelkMetadataPerFrameKey key, const MetadataEntry& value, float analogGain)
{
    return key != ZelkMetadataPerFrameKey::Iso ||
           findIsoEntryForGain(*calibration.table, value.as<uint32_t>(), analogGain);
}

} // namespace zelk
