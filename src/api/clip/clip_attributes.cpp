/*
 * Describes each clip attribute as one row of a constant table and answers reads, range queries
 * and list queries from it. A row ties an attribute to its metadata key and to small functions
 * that move the value between a processing block, a VARIANT and a MetadataEntry. The templates
 * build the rows, and the functions at the end look a row up and call what it holds. Nothing here
 * keeps state or takes a lock, so the owner of the block must guard it during a call.
 */
#include "api/clip/clip_attributes.h"

#include "api/clip/clip_processing.h"
#include "api/values/variant.h"
#include "colour/processing_parameters.h"
#include "colour/setting_limits.h"

#include <algorithm>

namespace zelk {
namespace {

using Block = ClipProcessingBlock;
using Key = ZelkMetadataKey;

// Returns a member of the block, or a member of that member.
template <auto... members>
auto& fieldOf(auto& block)
{
    // clang-format off
    return (block .* ... .* members);
    // clang-format on
}

// Builds the row of a numeric setting. The path in `members` has one step for a field such as
// highlightRecovery, and two for toneCurve and then contrast. The lambdas capture nothing, which
// lets them become the plain function pointers that a row holds.
template <auto limits, auto... members>
constexpr ClipAttributeInfo number(ZelkClipAttribute attribute, Key key)
{
    // The type of limits.low decides how fromMetadata reads an entry, so limits of another type
    // would change the conversion as well as the range.
    return {attribute, key,
        [](const Block& block, VARIANT& value) { return setVariant(value, fieldOf<members...>(block)), S_OK; },
        [](const Block& block) { return MetadataEntry(fieldOf<members...>(block)); },
        [](Block& block, const MetadataEntry& entry) { fieldOf<members...>(block) = entry.as<decltype(limits.low)>(); },
        giveLimits<limits>};
}

// Fixes the first step of the path, so that a row in the table names only the member of
// ToneCurveValues.
template <auto limits, auto member>
constexpr auto toneCurve = number<limits, &Block::toneCurve, member>;

// The block keeps the index of the name.
template <auto index, const auto& names, auto indexOfName>
constexpr ClipAttributeInfo name(ZelkClipAttribute attribute, Key key)
{
    // Both getters use the index directly, so the block must hold one below names.size(). An
    // unknown name keeps the old index and reports nothing, which is why setSetting validates an
    // entry before it calls fromMetadata.
    return {attribute, key,
        [](const Block& block, VARIANT& value) { return setVariantText(value, names[block.*index]), S_OK; },
        [](const Block& block) { return MetadataEntry(std::string(names[block.*index])); },
        [](Block& block, const MetadataEntry& entry) { block.*index = indexOfName(entry.data).value_or(block.*index); },
        nullptr,
        [](VARIANT* values) {
            // With a null array a caller learns the length first, and can then call again with an
            // array of that size.
            if (values) setVariantTexts(values, names);
            return uint32_t(names.size());
        }};
}

// There are only two generations, so callers get a list of them in place of a range.
constexpr ClipAttributeInfo colourScience(ZelkClipAttribute attribute, Key key)
{
    // Reading and writing stay those of a numeric row. Only the range gives way to the list, so a
    // range query for this attribute returns E_INVALIDARG.
    auto row = number<colourScienceGenerationLimits, &Block::colourScienceGeneration>(attribute, key);
    row.giveRange = nullptr;
    row.giveList = [](VARIANT* values) {
        // The lowest and the highest generation fill the two elements. That is the whole list only
        // while there are exactly two; a third would need its own element and a new length below.
        if (values) giveLimits<colourScienceGenerationLimits>(values[0], values[1]);
        return 2u;
    };
    return row;
}

// When the setting is automatic, callers get whether the compression is on.
constexpr ClipAttributeInfo gamutCompression(ZelkClipAttribute attribute, Key key)
{
    auto row = number<flagLimits, &Block::gamutCompression>(attribute, key);
    // Reading and saving differ on purpose. With a stored -1, this gives 0 or 1 depending on the
    // colour science generation, so the value may change when only the generation is set.
    row.get = [](const Block& block, VARIANT& value) {
        setVariant(value, uint16_t(isGamutCompressionEnabled(block.gamutCompression, block.colourScienceGeneration)));
        return S_OK;
    };
    row.toMetadata = [](const Block& block) {
        // The null entry keeps "automatic" apart from on and off. Without this test, the cast
        // would turn -1 into 65535.
        return block.gamutCompression < 0 ? MetadataEntry() : MetadataEntry(uint16_t(block.gamutCompression));
    };
    return row;
}

// Reads a value that isn't a setting. The cast picks the type that callers receive:
// analogGainIsConstant is a bool in the block and arrives as a uint16_t of 0 or 1.
template <class Type, auto member>
HRESULT recorded(const Block& block, VARIANT& value)
{
    setVariant(value, Type(block.*member));
    return S_OK;
}

template <auto lut, auto part>
HRESULT lutPart(const Block& block, VARIANT& value)
{
    // The value stays empty here, because getClipAttribute has initialised it before the call.
    if (!(block.*lut)) return E_FAIL;
    part(*(block.*lut), value);
    return S_OK;
}
constexpr auto lutName = [](const ZelkPost3DLut& lut, VARIANT& value) { setVariantText(value, lut.name()); };
constexpr auto lutTitle = [](const ZelkPost3DLut& lut, VARIANT& value) { setVariantText(value, lut.title()); };
constexpr auto lutSize = [](const ZelkPost3DLut& lut, VARIANT& value) { setVariant(value, lut.size()); };
constexpr auto lutData = [](const ZelkPost3DLut& lut, VARIANT& value) {
    setVariantArray(value, lut.shareData()->floats());
};

using Tone = ToneCurveValues;
// Rows with only three members leave toMetadata null, so isSetting() is false for them. Of these,
// the writable ones reach setLutPart, not fromMetadata. A new attribute needs a row here, or every
// lookup treats it as unknown.
constexpr ClipAttributeInfo clipAttributes[] = {
    name<&Block::gamma, gammaNames, gammaFromName>(ZelkClipAttributeGamma, Key::ViewingGamma),
    name<&Block::gamut, gamutNames, gamutFromName>(ZelkClipAttributeGamut, Key::ViewingGamut),
    name<&Block::lutMode, post3dLutModeNames, lutModeFromName>(ZelkClipAttributeLutMode, Key::Post3DLutMode),
    colourScience(ZelkClipAttributeColourScience, Key::ViewingCvngen),
    gamutCompression(ZelkClipAttributeGamutCompression, Key::GamutCompressionEnable),
    number<flagLimits, &Block::highlightRecovery>(ZelkClipAttributeHighlightRecovery, Key::HighlightRecovery),
    number<flagLimits, &Block::videoBlackLevel>(ZelkClipAttributeVideoBlackLevel, Key::ToneCurveVideoBlackLevel),
    toneCurve<contrastLimits, &Tone::contrast>(ZelkClipAttributeContrast, Key::ToneCurveContrast),
    toneCurve<saturationLimits, &Tone::saturation>(ZelkClipAttributeSaturation, Key::ToneCurveSaturation),
    toneCurve<midpointLimits, &Tone::midpoint>(ZelkClipAttributeMidpoint, Key::ToneCurveMidpoint),
    toneCurve<highlightsLimits, &Tone::highlights>(ZelkClipAttributeHighlights, Key::ToneCurveHighlights),
    toneCurve<shadowsLimits, &Tone::shadows>(ZelkClipAttributeShadows, Key::ToneCurveShadows),
    toneCurve<blackLevelLimits, &Tone::blackLevel>(ZelkClipAttributeBlackLevel, Key::ToneCurveBlackLevel),
    toneCurve<whiteLevelLimits, &Tone::whiteLevel>(ZelkClipAttributeWhiteLevel, Key::ToneCurveWhiteLevel),
    {ZelkClipAttributeSidecarLutName, Key::Post3DLutSidecarName, lutPart<&Block::sidecarLut, lutName>},
    {ZelkClipAttributeSidecarLutTitle, Key::Post3DLutSidecarTitle, lutPart<&Block::sidecarLut, lutTitle>},
    {ZelkClipAttributeSidecarLutSize, Key::Post3DLutSidecarSize, lutPart<&Block::sidecarLut, lutSize>},
    {ZelkClipAttributeSidecarLutData, Key::Post3DLutSidecarData, lutPart<&Block::sidecarLut, lutData>},
    {ZelkClipAttributeEmbeddedLutName, Key::Post3DLutEmbeddedName, lutPart<&Block::embeddedLut, lutName>},
    {ZelkClipAttributeEmbeddedLutTitle, Key::Post3DLutEmbeddedTitle, lutPart<&Block::embeddedLut, lutTitle>},
    {ZelkClipAttributeEmbeddedLutSize, Key::Post3DLutEmbeddedSize, lutPart<&Block::embeddedLut, lutSize>},
    {ZelkClipAttributeEmbeddedLutData, Key::Post3DLutEmbeddedData, lutPart<&Block::embeddedLut, lutData>},
    {ZelkClipAttributeAnalogGain, Key::AnalogGain, recorded<float, &Block::analogGain>},
    {ZelkClipAttributeAnalogGainIsConstant, Key::AnalogGainIsConstant,
        recorded<uint16_t, &Block::analogGainIsConstant>},
};

const ClipAttributeInfo* findClipAttribute(ZelkClipAttribute attribute)
{
    // A linear search that returns the first match, so a second row for the same attribute would
    // have no effect here.
    const auto row = std::ranges::find(clipAttributes, attribute, &ClipAttributeInfo::attribute);
    return row == std::end(clipAttributes) ? nullptr : row;
}

} // namespace

std::span<const ClipAttributeInfo> clipAttributeInfo()
{
    return clipAttributes;
}

const ClipAttributeInfo* findWritableClipAttribute(ZelkClipAttribute attribute)
{
    const ClipAttributeInfo* const row = findClipAttribute(attribute);
    // The metadata key decides what callers may set, not the row's functions. A row can thus be
    // writable without having fromMetadata, so check isSetting() before calling that.
    return row && clipMetadataKeyInfo(row->key).sidecarWritable ? row : nullptr;
}

HRESULT getClipAttribute(const ClipProcessingBlock& block, ZelkClipAttribute attribute, VARIANT* value)
{
    if (!value) return E_POINTER;
    // Comes before the lookup, so the caller gets an empty value on failure too. VariantInit
    // doesn't release what the VARIANT held, so the caller must clear an old value first.
    VariantInit(value);
    const ClipAttributeInfo* const row = findClipAttribute(attribute);
    return row ? row->get(block, *value) : E_INVALIDARG;
}

HRESULT getClipAttributeRange(
    const CameraCalibration& calibration, ZelkClipAttribute attribute, VARIANT* low, VARIANT* high, bool* readOnly)
{
    const ClipAttributeInfo* const row = findClipAttribute(attribute);
    if (!row || !row->giveRange) return E_INVALIDARG;
    // The limits are written only as a pair. If one pointer is null the other stays untouched, but
    // readOnly is still answered.
    if (low && high) row->giveRange(*low, *high);
    if (readOnly) *readOnly = !isKeySupportedByCamera(calibration, row->key);
    return S_OK;
}

HRESULT getClipAttributeList(
    const CameraCalibration& calibration, ZelkClipAttribute attribute, VARIANT* values, uint32_t* count, bool* readOnly)
{
    const ClipAttributeInfo* const row = findClipAttribute(attribute);
    if (!row || !row->giveList) return E_INVALIDARG;
    // `count` is purely an output: its incoming value isn't read as the array's capacity.
    const uint32_t length = row->giveList(values);
    if (count) *count = length;
    if (readOnly) *readOnly = !isKeySupportedByCamera(calibration, row->key);
    return S_OK;
}

} // namespace zelk
