// The table of attributes, and the lists that a camera offers.

#include "api/values/attributes.h"

#include "api/values/variant.h"
#include "colour/names.h"
#include "colour/setting_limits.h"

#include <algorithm>
#include <vector>

namespace zelk {
namespace {

using enum ZelkMetadataKey;

// The limits are a template argument, so each set of limits yields its own plain function with the
// same signature. That lets the tables below hold a bare function pointer per row, with no
// captured state.
template <auto limits>
void giveLimits(VARIANT& low, VARIANT& high)
{
    setVariant(low, limits.low);
    setVariant(high, limits.high);
}

// An attribute that can be set, and the key that keeps it.
template <class Key>
struct Attribute {
    // Held as a plain uint32_t, whichever enum it comes from, so the same search works for clip
    // and frame attributes.
    uint32_t attribute;
    Key key;
    void (*giveRange)(VARIANT& low, VARIANT& high) = nullptr; // for those that have one
};

// A row with no third value keeps a null giveRange, and getClipAttributeRange then refuses it with
// E_INVALIDARG. Gamma, gamut, LUT mode and colour science are such rows because
// getClipAttributeList answers for them; the four sidecar rows have neither a range nor a list. A
// new row needs a range function here, or a case in that switch, before callers can ask what it
// allows.
constexpr Attribute<ZelkMetadataKey> clipAttributes[] = {
    {ZelkClipAttributeGamma, ViewingGamma},
    {ZelkClipAttributeGamut, ViewingGamut},
    {ZelkClipAttributeLutMode, Post3DLutMode},
    {ZelkClipAttributeColourScience, ViewingCvngen},
    {ZelkClipAttributeSidecarLutName, Post3DLutSidecarName},
    {ZelkClipAttributeSidecarLutTitle, Post3DLutSidecarTitle},
    {ZelkClipAttributeSidecarLutSize, Post3DLutSidecarSize},
    {ZelkClipAttributeSidecarLutData, Post3DLutSidecarData},
    {ZelkClipAttributeHighlightRecovery, HighlightRecovery, giveLimits<flagLimits>},
    {ZelkClipAttributeGamutCompression, GamutCompressionEnable, giveLimits<flagLimits>},
    {ZelkClipAttributeContrast, ToneCurveContrast, giveLimits<contrastLimits>},
    {ZelkClipAttributeSaturation, ToneCurveSaturation, giveLimits<saturationLimits>},
    {ZelkClipAttributeMidpoint, ToneCurveMidpoint, giveLimits<midpointLimits>},
    {ZelkClipAttributeHighlights, ToneCurveHighlights, giveLimits<highlightsLimits>},
    {ZelkClipAttributeShadows, ToneCurveShadows, giveLimits<shadowsLimits>},
    {ZelkClipAttributeBlackLevel, ToneCurveBlackLevel, giveLimits<blackLevelLimits>},
    {ZelkClipAttributeWhiteLevel, ToneCurveWhiteLevel, giveLimits<whiteLevelLimits>},
    {ZelkClipAttributeVideoBlackLevel, ToneCurveVideoBlackLevel, giveLimits<flagLimits>},
};

// ISO has no range: its values depend on the camera and the gain, so getFrameAttributeList and
// getIsoList work them out.
constexpr Attribute<ZelkMetadataPerFrameKey> frameAttributes[] = {
    {ZelkFrameAttributeIso, ZelkMetadataPerFrameKey::Iso},
    {ZelkFrameAttributeKelvin, ZelkMetadataPerFrameKey::WhiteBalanceKelvin, giveLimits<kelvinLimits>},
    {ZelkFrameAttributeTint, ZelkMetadataPerFrameKey::WhiteBalanceTint, giveLimits<tintLimits>},
    {ZelkFrameAttributeExposure, ZelkMetadataPerFrameKey::Exposure, giveLimits<exposureLimits>},
};

// Searches the rows in order, so the first of two rows with the same attribute would win. The
// array is taken by reference so that the compiler deduces both the key type and the row count
// from the table.
template <class Key, size_t count>
std::optional<Key> findKey(const Attribute<Key> (&attributes)[count], uint32_t attribute)
{
    const auto row = std::ranges::find(attributes, attribute, &Attribute<Key>::attribute);
    return row == std::end(attributes) ? std::nullopt : std::optional(row->key);
}

void giveFlag(bool value, bool* out)
{
    if (out) *out = value;
}

// Serves both tables: isEditable is the camera check that fits the table's key type. On
// E_INVALIDARG no out pointer has been written.
template <class Key, size_t count, class IsEditable>
HRESULT giveRange(const Attribute<Key> (&attributes)[count], IsEditable isEditable,
    const CameraCalibration& calibration, uint32_t attribute, VARIANT* low, VARIANT* high, bool* readOnly)
{
    const auto row = std::ranges::find(attributes, attribute, &Attribute<Key>::attribute);
    // The order matters: the row is dereferenced only once it is known not to be the end of the
    // table.
    if (!calibration.found || row == std::end(attributes) || !row->giveRange) return E_INVALIDARG;
    // The ends are written as a pair, so a caller that passes just one of the two pointers gets
    // neither, though readOnly is still filled in and the result is S_OK.
    if (low && high) row->giveRange(*low, *high);
    giveFlag(!isEditable(calibration, row->key), readOnly);
    return S_OK;
}

// With null values the loop doesn't run and only the count is given, so a caller can ask for the
// length first, allocate that many variants and call again.
template <class Names>
void giveNames(const Names& names, VARIANT* values, uint32_t* count, bool* readOnly)
{
    for (size_t i = 0; values && i < names.size(); ++i) {
        try {
            setVariantText(values[i], names[i]);
        } catch (...) {
            while (i > 0) VariantClear(&values[--i]); // a caller clears nothing after a failure
            // If the third name fails, i is 2, and entries 1 and 0 have been cleared by now. The
            // exception goes on to the caller, and count and readOnly stay unwritten.
            throw;
        }
    }
    if (count) *count = uint32_t(names.size());
    giveFlag(false, readOnly);
}

} // namespace

std::optional<ZelkMetadataKey> keyOfClipAttribute(ZelkClipAttribute attribute)
{
    return findKey(clipAttributes, attribute);
}

std::optional<ZelkMetadataPerFrameKey> keyOfFrameAttribute(ZelkFrameAttribute attribute)
{
    return findKey(frameAttributes, attribute);
}

HRESULT getClipAttributeRange(
    const CameraCalibration& calibration, ZelkClipAttribute attribute, VARIANT* low, VARIANT* high, bool* readOnly)
{
    return giveRange(clipAttributes, isKeySupportedByCamera, calibration, attribute, low, high, readOnly);
}

// The three lists of names are the same for every camera, so they are given even when no
// calibration was found. Only colour science depends on the camera.
HRESULT getClipAttributeList(
    const CameraCalibration& calibration, ZelkClipAttribute attribute, VARIANT* values, uint32_t* count, bool* readOnly)
{
    switch (attribute) {
    case ZelkClipAttributeGamma:
        giveNames(gammaNames, values, count, readOnly);
        return S_OK;
    case ZelkClipAttributeGamut:
        giveNames(gamutNames, values, count, readOnly);
        return S_OK;
    case ZelkClipAttributeLutMode:
        giveNames(post3dLutModeNames, values, count, readOnly);
        return S_OK;
    case ZelkClipAttributeColourScience:
        if (!calibration.found) return E_INVALIDARG;
        // The list is the low and the high limit, written as two separate entries, so the array
        // must have room for both.
        if (values) giveLimits<colourScienceGenerationLimits>(values[0], values[1]); // there are no more
        if (count) *count = 2;
        giveFlag(!isKeySupportedByCamera(calibration, ViewingCvngen), readOnly);
        return S_OK;
    default:
        return E_INVALIDARG;
    }
}

HRESULT getFrameAttributeRange(
    const CameraCalibration& calibration, ZelkFrameAttribute attribute, VARIANT* low, VARIANT* high, bool* readOnly)
{
    return giveRange(frameAttributes, isFrameKeyEditableForCamera, calibration, attribute, low, high, readOnly);
}

HRESULT getFrameAttributeList(const CameraCalibration& calibration, ZelkFrameAttribute attribute, VARIANT* values,
    uint32_t* count, bool* readOnly, float analogGain)
{
    // This check must come first, as the calibration's table is dereferenced on the next line.
    if (!calibration.found || attribute != ZelkFrameAttributeIso) return E_INVALIDARG;
    std::vector<uint32_t> isos(countIsoValues(*calibration.table, analogGain));
    // Without values the vector's contents are never filled or read; its size alone gives the
    // count and the read-only flag.
    if (values) {
        listIsoValues(*calibration.table, isos, analogGain);
        // The ISOs are listed as plain integers first, then each is wrapped in a variant of the
        // caller's array.
        for (const uint32_t iso : isos) setVariant(*values++, iso);
    }
    if (count) *count = uint32_t(isos.size());
    // A single ISO leaves nothing to choose, so the list counts as read-only even on a camera that
    // lets the key be edited.
    giveFlag(isos.size() < 2 || !isFrameKeyEditableForCamera(calibration, ZelkMetadataPerFrameKey::Iso), readOnly);
    return S_OK;
}

// Writes straight into the caller's array of integers, with no vector or variants in between.
HRESULT getIsoList(const CameraCalibration& calibration, bool gainIsConstant, uint32_t* values, uint32_t* count,
    bool* readOnly, float analogGain)
{
    // An array without a count is refused because its capacity would be unknown.
    if (!calibration.found || (values && !count)) return E_INVALIDARG;
    size_t found = countIsoValues(*calibration.table, analogGain);
    // On entry *count is the capacity of the array, so it has to be read here, before the next
    // line overwrites it with the number found.
    if (values) found = listIsoValues(*calibration.table, {values, *count}, analogGain);
    if (count) *count = uint32_t(found);
    // A gain that isn't constant also makes the list read-only, whatever the camera allows.
    giveFlag(found < 2 || !gainIsConstant || calibration.isIsoReadOnly(), readOnly);
    return S_OK;
}

} // namespace zelk
