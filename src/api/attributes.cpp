// The tables of ranges, and the lists that a camera offers.

#include "api/attributes.h"

#include "api/variant.h"
#include "colour/names.h"

#include <algorithm>
#include <vector>

namespace zelk {

namespace {

using enum ZelkMetadataKey;

// Bounds are floats whatever the type of the attribute. The rows with integer types have whole
// bounds that fit the type, so that the casts in setBound lose nothing; keep this so in new rows.
constexpr RangedClipAttribute clipRanges[] = {
    {code("hlry"), HighlightRecovery, VariantTypeU16, 0, 1},
    {code("gace"), GamutCompressionEnable, VariantTypeU16, 0, 1},
    {code("tcon"), ToneCurveContrast, VariantTypeFloat32, 0.002f, 1.998f},
    {code("tsat"), ToneCurveSaturation, VariantTypeFloat32, 0, 4},
    {code("tmid"), ToneCurveMidpoint, VariantTypeFloat32, 0, 1},
    {code("thih"), ToneCurveHighlights, VariantTypeFloat32, 0, 1.998f},
    {code("tsha"), ToneCurveShadows, VariantTypeFloat32, 0.002f, 2},
    {code("tblk"), ToneCurveBlackLevel, VariantTypeFloat32, -1, 1},
    {code("twit"), ToneCurveWhiteLevel, VariantTypeFloat32, 0, 2},
    {code("tvbl"), ToneCurveVideoBlackLevel, VariantTypeU16, 0, 1},
};

constexpr RangedFrameAttribute frameRanges[] = {
    {code("wbkv"), ZelkMetadataPerFrameKey::WhiteBalanceKelvin, VariantTypeU32, 2000, 50000},
    {code("wbtn"), ZelkMetadataPerFrameKey::WhiteBalanceTint, VariantTypeS16, -150, 150},
    {code("expo"), ZelkMetadataPerFrameKey::Exposure, VariantTypeFloat32, -5, 5},
};

// The member to compare is a parameter, so the same search serves attribute codes and metadata
// keys. The result points into the constant table, or is null when no row matches.
template <class Row, size_t count, class Member, class Value>
const Row* findRow(const Row (&rows)[count], Member member, Value value)
{
    const auto row = std::find_if(rows, rows + count, [&](const Row& row) { return row.*member == value; });
    return row == rows + count ? nullptr : row;
}

// Gives the bound the type that accepts demands of a value. The low bound of code("wbtn"), for
// example, is stored as -150.0f and given as a signed 16-bit -150.
void setBound(VARIANT& variant, uint32_t type, float value)
{
    switch (type) {
    case VariantTypeU16:
        setVariant(variant, static_cast<uint16_t>(value));
        break;
    case VariantTypeS16:
        setVariant(variant, static_cast<int16_t>(value));
        break;
    case VariantTypeU32:
        setVariant(variant, static_cast<uint32_t>(value));
        break;
    default:
        setVariant(variant, value);
    }
}

template <class Row>
void giveRange(const Row& row, VARIANT* low, VARIANT* high)
{
    // The bounds are given as a pair or not at all. A caller that passes only one pointer gets
    // neither bound, while the functions above this one still return S_OK.
    if (!low || !high) return;
    setBound(*low, row.variantType, row.low);
    setBound(*high, row.variantType, row.high);
}

void giveFlag(bool value, bool* out)
{
    if (out) *out = value;
}

template <class Names>
void giveNames(const Names& names, VARIANT* values, uint32_t* count, bool* readOnly)
{
    // With a null array only the count is given, so a caller can ask for the count, make room and
    // call again. The incoming count isn't read.
    for (size_t i = 0; values && i < names.size(); ++i) setVariantText(values[i], names[i]);
    if (count) *count = static_cast<uint32_t>(names.size());
    giveFlag(false, readOnly);
}

} // namespace

// The type must match exactly, because it decides which union member is read: a signed 16-bit 5000
// is refused for code("wbkv"), although the number is in range. A float that is NaN fails both
// comparisons and is refused too.
template <class Key>
bool RangedAttribute<Key>::accepts(const VARIANT& value) const
{
    if (value.vt != variantType) return false;
    const auto within = [&](auto number) { return low <= number && number <= high; };
    switch (variantType) {
    case VariantTypeU16:
        return within(value.value.u16);
    case VariantTypeS16:
        return within(value.value.s16);
    case VariantTypeU32:
        return within(value.value.u32);
    default:
        return within(value.value.f32);
    }
}
// The body of accepts is in this source file, so other files can link only to the versions that
// are instantiated here. A new key type needs its own line.
template struct RangedAttribute<ZelkMetadataKey>;
template struct RangedAttribute<ZelkMetadataPerFrameKey>;

const RangedClipAttribute* findRangedClipAttribute(uint32_t attribute)
{
    return findRow(clipRanges, &RangedClipAttribute::attribute, attribute);
}

const RangedClipAttribute* findRangedClipAttribute(ZelkMetadataKey key)
{
    return findRow(clipRanges, &RangedClipAttribute::key, key);
}

const RangedFrameAttribute* findRangedFrameAttribute(uint32_t attribute)
{
    return findRow(frameRanges, &RangedFrameAttribute::attribute, attribute);
}

HRESULT getClipAttributeRange(
    const CameraCalibration& calibration, uint32_t attribute, VARIANT* low, VARIANT* high, bool* readOnly)
{
    const RangedClipAttribute* row = findRangedClipAttribute(attribute);
    // Nothing is written on failure, so the out values keep what the caller had in them.
    if (!calibration.found || !row) return E_INVALIDARG;
    giveRange(*row, low, high);
    giveFlag(!isKeySupportedByCamera(calibration, row->key), readOnly);
    return S_OK;
}

HRESULT getClipAttributeList(
    const CameraCalibration& calibration, uint32_t attribute, VARIANT* values, uint32_t* count, bool* readOnly)
{
    // The three lists of names are the same for every camera and work without calibration. Only
    // code("csgn") needs it, to tell whether the camera supports the key.
    switch (attribute) {
    case code("gama"):
        giveNames(gammaNames, values, count, readOnly);
        return S_OK;
    case code("gamt"):
        giveNames(gamutNames, values, count, readOnly);
        return S_OK;
    case code("lutm"):
        giveNames(post3dLutModeNames, values, count, readOnly);
        return S_OK;
    case code("csgn"):
        if (!calibration.found) return E_INVALIDARG;
        // The choices are the numbers 4 and 5, as unsigned 16-bit values.
        for (uint16_t i = 0; values && i < 2; ++i) setVariant(values[i], static_cast<uint16_t>(4 + i));
        if (count) *count = 2;
        giveFlag(!isKeySupportedByCamera(calibration, ViewingCvngen), readOnly);
        return S_OK;
    default:
        return E_INVALIDARG;
    }
}

HRESULT getFrameAttributeRange(
    const CameraCalibration& calibration, uint32_t attribute, VARIANT* low, VARIANT* high, bool* readOnly)
{
    const RangedFrameAttribute* row = findRangedFrameAttribute(attribute);
    if (!calibration.found || !row) return E_INVALIDARG;
    giveRange(*row, low, high);
    giveFlag(!isFrameKeyEditableForCamera(calibration, row->key), readOnly);
    return S_OK;
}

HRESULT getFrameAttributeList(const CameraCalibration& calibration, uint32_t attribute, VARIANT* values,
    uint32_t* count, bool* readOnly, float analogGain)
{
    // This check must come first, since calibration.table is dereferenced below.
    if (!calibration.found || attribute != code("fiso")) return E_INVALIDARG;
    // The vector is sized by the count, and its size is what the caller gets, even when no array
    // was passed and the values were never listed.
    std::vector<uint32_t> isos(countIsoValues(*calibration.table, analogGain));
    if (values) {
        listIsoValues(*calibration.table, isos, analogGain);
        for (const uint32_t iso : isos) setVariant(*values++, iso);
    }
    if (count) *count = static_cast<uint32_t>(isos.size());
    // With fewer than two values there is nothing to choose from, so the list counts as read-only
    // whatever the camera allows.
    giveFlag(isos.size() < 2 || !isFrameKeyEditableForCamera(calibration, ZelkMetadataPerFrameKey::Iso), readOnly);
    return S_OK;
}

HRESULT getIsoList(const CameraCalibration& calibration, bool gainIsConstant, uint32_t* values, uint32_t* count,
    bool* readOnly, float analogGain)
{
    // An array without a count is refused, since its length would be unknown.
    if (!calibration.found || (values && !count)) return E_INVALIDARG;
    size_t found = countIsoValues(*calibration.table, analogGain);
    // Here the incoming count limits what is written, unlike in getFrameAttributeList. It is read
    // before the line below replaces it with the number that was found.
    if (values) found = listIsoValues(*calibration.table, {values, *count}, analogGain);
    if (count) *count = static_cast<uint32_t>(found);
    giveFlag(found < 2 || !gainIsConstant || calibration.isIsoReadOnly(), readOnly);
    return S_OK;
}

} // namespace zelk
