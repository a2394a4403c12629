// Attributes of a processing block, and the detached copy that a caller changes.

#include "api/clip_processing.h"

#include "api/attributes.h"
#include "api/codec.h"
#include "api/variant.h"
#include "colour/processing_parameters.h"

namespace zelk {

namespace {

// Ties an attribute code to a member of the tone curve, so that getting and setting share one
// table and a new tone value needs only a new row there.
struct ToneAttribute {
    uint32_t attribute;
    float ToneCurveValues::*value;
};
constexpr ToneAttribute toneAttributes[] = {
    {code("tcon"), &ToneCurveValues::contrast},
    {code("tsat"), &ToneCurveValues::saturation},
    {code("tmid"), &ToneCurveValues::midpoint},
    {code("thih"), &ToneCurveValues::highlights},
    {code("tsha"), &ToneCurveValues::shadows},
    {code("tblk"), &ToneCurveValues::blackLevel},
    {code("twit"), &ToneCurveValues::whiteLevel},
};

// Null means that the code isn't a tone attribute, and the callers then go on to their other
// cases.
const ToneAttribute* findToneAttribute(uint32_t attribute)
{
    for (const ToneAttribute& row : toneAttributes) {
        if (row.attribute == attribute) return &row;
    }
    return nullptr;
}

HRESULT getLutAttribute(const Ref<ZelkPost3DLut>& lut, char part, VARIANT& value)
{
    // A missing LUT is a failure of its own, unlike an unknown attribute, which gives
    // E_INVALIDARG.
    if (!lut) return E_FAIL;
    switch (part) {
    case 'd':
        setVariantArray(value, lut->shareData()->floats());
        break;
    case 'n':
        setVariantText(value, lut->name());
        break;
    case 's':
        setVariant(value, lut->size());
        break;
    default:
        setVariantText(value, lut->title());
    }
    return S_OK;
}

// The number that an attribute names by its text.
template <class Value>
HRESULT setNamed(std::optional<uint32_t> found, Value& value)
{
    // An unknown name leaves the old value in place.
    if (!found) return E_INVALIDARG;
    value = static_cast<Value>(*found);
    return S_OK;
}

} // namespace

ZelkPost3DLut* ClipProcessingBlock::activePost3DLut() const
{
    // The pointer is borrowed from the block. It can be null in the other modes too, because
    // setLutPart may remove the sidecar LUT while its mode stays selected.
    switch (lutMode) {
    case LutMode::Embedded:
        return embeddedLut.get();
    case LutMode::Sidecar:
        return sidecarLut.get();
    default:
        return nullptr;
    }
}

bool ClipProcessingBlock::hasLutFor(LutMode mode) const
{
    return mode == LutMode::Disabled || (mode == LutMode::Embedded ? embeddedLut : sidecarLut);
}

std::optional<uint32_t> lutModeFromName(std::string_view name)
{
    // The position in the table is the number of the mode, so the names must stay in the order of
    // LutMode. getClipAttribute uses the same table in the other direction.
    for (uint32_t mode = 0; mode < post3dLutModeNames.size(); ++mode) {
        if (name == post3dLutModeNames[mode]) return mode;
    }
    return {};
}

bool readProcessingBlock(IZelkClipProcessingAttributes& attributes, ClipProcessingBlock& block)
{
    void* copy = nullptr;
    // This private id doesn't return an interface but a new copy of the block, made by
    // queryFurther. The caller owns it, hence the unique_ptr. Attributes that don't know the id
    // make this return false.
    if (attributes.QueryInterface(IID_ClipProcessingBlock, &copy) != S_OK || !copy) return false;
    const std::unique_ptr<ClipProcessingBlock> owned(static_cast<ClipProcessingBlock*>(copy));
    block = std::move(*owned);
    return true;
}

HRESULT getClipAttribute(const ClipProcessingBlock& block, uint32_t attribute, VARIANT* value)
{
    if (!value) return E_POINTER;
    // The value is emptied before the lookup, so a failure further down doesn't leave old content
    // in it.
    VariantInit(value);
    if (const ToneAttribute* const tone = findToneAttribute(attribute)) {
        setVariant(*value, block.toneCurve.*tone->value);
        return S_OK;
    }
    switch (attribute) {
    case code("gama"):
        setVariantText(*value, gammaNames[block.gamma]);
        return S_OK;
    case code("gamt"):
        setVariantText(*value, gamutNames[block.gamut]);
        return S_OK;
    case code("lutm"):
        setVariantText(*value, post3dLutModeNames[uint32_t(block.lutMode)]);
        return S_OK;
    case code("hlry"):
        setVariant(*value, block.highlightRecovery);
        return S_OK;
    case code("gace"):
        // This gives the effective state as 0 or 1, which also depends on the colour science
        // generation. It can therefore differ from the number that setRanged stored.
        setVariant(*value, uint16_t(isGamutCompressionEnabled(block.gamutCompression, block.colourScienceGeneration)));
        return S_OK;
    case code("gain"):
        setVariant(*value, block.analogGain);
        return S_OK;
    case code("agic"):
        setVariant(*value, uint16_t(block.analogGainIsConstant));
        return S_OK;
    case code("csgn"):
        setVariant(*value, block.colourScienceGeneration);
        return S_OK;
    case code("tvbl"):
        setVariant(*value, block.videoBlackLevel);
        return S_OK;
    case code("emld"):
    case code("emln"):
    case code("emls"):
    case code("emlt"):
        // The cast keeps the lowest byte, which getLutAttribute expects to be the last letter of
        // the code: "emld" asks for the data and "emln" for the name.
        return getLutAttribute(block.embeddedLut, static_cast<char>(attribute), *value);
    case code("scld"):
    case code("scln"):
    case code("scls"):
    case code("sclt"):
        return getLutAttribute(block.sidecarLut, static_cast<char>(attribute), *value);
    default:
        return E_INVALIDARG;
    }
}

ZelkClipProcessingAttributes::ZelkClipProcessingAttributes(ClipProcessingBlock source, ZelkCodec& codec)
    : codec(&codec), block(std::move(source))
{
    // The parts of an existing sidecar LUT are taken over, so that a caller can replace one of
    // them and setLutPart can rebuild the LUT with the other three.
    if (!block.sidecarLut) return;
    lutData = block.sidecarLut->shareData();
    lutName = block.sidecarLut->name();
    lutTitle = block.sidecarLut->title();
    lutSize = block.sidecarLut->size();
}

HRESULT ZelkClipProcessingAttributes::queryFurther(REFIID id, void** out)
{
    // The new block belongs to the caller, who must delete it as a ClipProcessingBlock and can't
    // release it like an interface.
    if (id != IID_ClipProcessingBlock) return E_NOINTERFACE;
    return guarded([&] {
        *out = new ClipProcessingBlock(block);
        return S_OK;
    });
}

HRESULT ZelkClipProcessingAttributes::GetClipAttribute(uint32_t attribute, VARIANT* value)
{
    return guarded([&] { return getClipAttribute(block, attribute, value); });
}

HRESULT ZelkClipProcessingAttributes::SetClipAttribute(uint32_t attribute, const VARIANT* value)
{
    if (!value) return E_INVALIDARG;
    // Without a calibration there is nothing to check the values against, so no attribute can be
    // set.
    if (!block.calibration.found) return E_FAIL;
    return guarded([&] {
        const auto* string = variantValue<CFStringRef>(*value);
        const std::string text = string && *string ? cfStringToString(*string) : std::string();
        const uint16_t* const number = variantValue<uint16_t>(*value);
        switch (attribute) {
        case code("gama"):
            return setNamed(gammaFromName(text), block.gamma);
        case code("gamt"):
            return setNamed(gamutFromName(text), block.gamut);
        case code("lutm"): {
            const auto mode = lutModeFromName(text);
            // A mode can be selected only when its LUT exists, so the parts of a sidecar LUT must
            // be set before its mode. An unknown name gets past this test and is refused by
            // setNamed.
            if (mode && !block.hasLutFor(LutMode(*mode))) return E_INVALIDARG;
            return setNamed(mode, block.lutMode);
        }
        case code("csgn"):
            // Which generations are allowed depends on the camera and on the analog gain, so the
            // rule for the metadata key is used here as well.
            if (!number || !clipMetadataKeyInfo(ZelkMetadataKey::ViewingCvngen)
                                .validator(block.calibration, MetadataEntry(*number), block.analogGain)) {
                return E_INVALIDARG;
            }
            block.colourScienceGeneration = *number;
            return S_OK;
        case code("scld"):
        case code("scln"):
        case code("scls"):
        case code("sclt"):
            return setLutPart(attribute, *value);
        default:
            return setRanged(attribute, *value);
        }
    });
}

HRESULT ZelkClipProcessingAttributes::setRanged(uint32_t attribute, const VARIANT& value)
{
    const RangedClipAttribute* const row = findRangedClipAttribute(attribute);
    // The row must accept the value before the union is read below, because the branches take the
    // float or the 16-bit number without looking at the type again.
    if (!row || !row->accepts(value) || !isKeySupportedByCamera(block.calibration, row->key)) return E_INVALIDARG;
    if (const ToneAttribute* const tone = findToneAttribute(attribute)) {
        block.toneCurve.*tone->value = value.value.f32;
    } else if (attribute == code("hlry")) {
        block.highlightRecovery = value.value.u16;
    } else if (attribute == code("gace")) {
        block.gamutCompression = value.value.u16;
    } else {
        // Each remaining row of the range table ends up here, so a new ranged attribute needs a
        // branch of its own above.
        block.videoBlackLevel = value.value.u16;
    }
    return S_OK;
}

// The 3D LUT stands as soon as its four parts fit together; until then the answer is S_FALSE and there is none.
HRESULT ZelkClipProcessingAttributes::setLutPart(uint32_t attribute, const VARIANT& value)
{
    if (attribute == code("scld")) {
        // Wrong input returns before anything is changed, so both the stored parts and the current
        // LUT stay as they were.
        if (!arrayElements<float>(value).data()) return E_INVALIDARG;
        lutData = Ref<SharedFloatBuffer>::take(SharedFloatBuffer::fromVariant(value));
    } else if (attribute == code("scls")) {
        const uint16_t* const size = variantValue<uint16_t>(value);
        if (!size) return E_INVALIDARG;
        lutSize = *size;
    } else {
        const auto* text = variantValue<CFStringRef>(value);
        if (!text || !*text) return E_INVALIDARG;
        (attribute == code("scln") ? lutName : lutTitle) = cfStringToString(*text);
    }
    // From here on a part has changed, so the old LUT must go even if no new one can be built yet.
    // The mode isn't touched.
    block.sidecarLut = nullptr;
    // The title may be empty, but the size, the name and the data are required. A new LUT that
    // gets its size, then its name and then matching data answers S_FALSE twice and then S_OK.
    if (lutSize == 0 || lutName.empty() || !lutData) return S_FALSE;
    try {
        block.sidecarLut = Ref<ZelkPost3DLut>::take(new ZelkPost3DLut(*codec, lutName, lutTitle, lutSize, lutData));
        // A runtime_error during construction counts as parts that don't fit yet. They are kept,
        // so that a later call can complete them.
        return S_OK;
    } catch (const std::runtime_error&) {
        return S_FALSE;
    }
}

HRESULT ZelkClipProcessingAttributes::GetClipAttributeRange(
    uint32_t attribute, VARIANT* low, VARIANT* high, bool* readOnly)
{
    return getClipAttributeRange(block.calibration, attribute, low, high, readOnly);
}

HRESULT ZelkClipProcessingAttributes::GetClipAttributeList(
    uint32_t attribute, VARIANT* values, uint32_t* count, bool* readOnly)
{
    return guarded([&] { return getClipAttributeList(block.calibration, attribute, values, count, readOnly); });
}

HRESULT ZelkClipProcessingAttributes::GetIsoList(uint32_t* values, uint32_t* count, bool* readOnly)
{
    return getIsoList(block.calibration, block.analogGainIsConstant, values, count, readOnly, block.analogGain);
}

HRESULT ZelkClipProcessingAttributes::GetPost3DLut(IZelkPost3DLut** lut)
{
    // Having no active LUT isn't an error: the caller then gets null with S_OK. Otherwise the
    // caller receives a reference and must release it.
    if (!lut) return E_POINTER;
    *lut = Ref(block.activePost3DLut()).release();
    return S_OK;
}

} // namespace zelk
