// Attributes of a processing block, and the detached copy that a caller changes.

#include "api/clip/clip_processing.h"

#include "api/codec.h"
#include "api/values/attributes.h"
#include "api/values/metadata_values.h"
#include "api/values/variant.h"
#include "colour/processing_parameters.h"

#include <memory>

namespace zelk {
namespace {

// The part is the last letter of the attribute's code.
HRESULT getLutAttribute(const Ref<ZelkPost3DLut>& lut, char part, VARIANT& value)
{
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

} // namespace

ZelkPost3DLut* ClipProcessingBlock::lutFor(uint32_t mode) const
{
    if (mode == lutDisabled) return nullptr;
    return (mode == embeddedLutMode ? embeddedLut : sidecarLut).get();
}

bool readProcessingBlock(IZelkClipProcessingAttributes& attributes, ClipProcessingBlock& block)
{
    void* copy = nullptr;
    if (attributes.QueryInterface(IID_ClipProcessingBlock, &copy) != S_OK || !copy) return false;
    const std::unique_ptr<ClipProcessingBlock> owned(static_cast<ClipProcessingBlock*>(copy));
    block = std::move(*owned);
    return true;
}

HRESULT getClipAttribute(const ClipProcessingBlock& block, ZelkClipAttribute attribute, VARIANT* value)
{
    if (!value) return E_POINTER;
    VariantInit(value);
    visitNumbers(block, [&](ZelkClipAttribute candidate, auto number) {
        if (candidate == attribute) setVariant(*value, number);
    });
    visitNames(block, [&](ZelkClipAttribute candidate, uint32_t, const char* name, auto&&) {
        if (candidate == attribute) setVariantText(*value, name);
    });
    if (value->vt != VariantTypeEmpty) return S_OK;
    switch (attribute) {
    case ZelkClipAttributeGamutCompression:
        setVariant(*value, uint16_t(isGamutCompressionEnabled(block.gamutCompression, block.colourScienceGeneration)));
        return S_OK;
    case ZelkClipAttributeAnalogGain:
        setVariant(*value, block.analogGain);
        return S_OK;
    case ZelkClipAttributeAnalogGainIsConstant:
        setVariant(*value, uint16_t(block.analogGainIsConstant));
        return S_OK;
    case ZelkClipAttributeEmbeddedLutData:
    case ZelkClipAttributeEmbeddedLutName:
    case ZelkClipAttributeEmbeddedLutSize:
    case ZelkClipAttributeEmbeddedLutTitle:
        return getLutAttribute(block.embeddedLut, char(attribute), *value);
    case ZelkClipAttributeSidecarLutData:
    case ZelkClipAttributeSidecarLutName:
    case ZelkClipAttributeSidecarLutSize:
    case ZelkClipAttributeSidecarLutTitle:
        return getLutAttribute(block.sidecarLut, char(attribute), *value);
    default:
        return E_INVALIDARG;
    }
}

ZelkClipProcessingAttributes::ZelkClipProcessingAttributes(ClipProcessingBlock source, ZelkCodec& codec)
    : codec(&codec), block(std::move(source))
{
    if (!block.sidecarLut) return;
    lutData = block.sidecarLut->shareData();
    lutName = block.sidecarLut->name();
    lutTitle = block.sidecarLut->title();
    lutSize = block.sidecarLut->size();
}

HRESULT ZelkClipProcessingAttributes::queryFurther(REFIID id, void** out)
{
    if (id != IID_ClipProcessingBlock) return E_NOINTERFACE;
    return guarded([&] {
        *out = new ClipProcessingBlock(block);
        return S_OK;
    });
}

HRESULT ZelkClipProcessingAttributes::GetClipAttribute(ZelkClipAttribute attribute, VARIANT* value)
{
    return guarded([&] { return getClipAttribute(block, attribute, value); });
}

HRESULT ZelkClipProcessingAttributes::SetClipAttribute(ZelkClipAttribute attribute, const VARIANT* value)
{
    if (!value) return E_INVALIDARG;
    if (!block.calibration.found) return E_FAIL;
    return guarded([&] {
        switch (attribute) {
        case ZelkClipAttributeGamma:
        case ZelkClipAttributeGamut:
        case ZelkClipAttributeLutMode:
            return setName(attribute, *value);
        case ZelkClipAttributeSidecarLutData:
        case ZelkClipAttributeSidecarLutName:
        case ZelkClipAttributeSidecarLutSize:
        case ZelkClipAttributeSidecarLutTitle:
            return setLutPart(attribute, *value);
        default:
            return setNumber(attribute, *value);
        }
    });
}

HRESULT ZelkClipProcessingAttributes::setName(ZelkClipAttribute attribute, const VARIANT& value)
{
    const auto* text = variantValue<CFStringRef>(value);
    if (!text || !*text) return E_INVALIDARG;
    HRESULT result = E_INVALIDARG;
    visitNames(block, [&](ZelkClipAttribute candidate, uint32_t& index, const char*, auto&& indexOfName) {
        if (candidate != attribute) return;
        const auto found = indexOfName(cfStringToString(*text));
        if (!found || (attribute == ZelkClipAttributeLutMode && !block.allowsLutMode(*found))) return;
        index = *found;
        result = S_OK;
    });
    return result;
}

HRESULT ZelkClipProcessingAttributes::setNumber(ZelkClipAttribute attribute, const VARIANT& value)
{
    const auto key = keyOfClipAttribute(attribute);
    if (!key || !isKeySupportedByCamera(block.calibration, *key)) return E_INVALIDARG;
    const ZelkMetadataKeyInfo& info = clipMetadataKeyInfo(*key);
    MetadataEntry entry;
    if (variantToMetadataValue(info.valueType, value, entry) != S_OK ||
        !info.validator(block.calibration, entry, block.analogGain)) {
        return E_INVALIDARG;
    }
    if (attribute == ZelkClipAttributeGamutCompression) block.gamutCompression = entry.as<uint16_t>();
    visitNumbers(block, [&]<class Number>(ZelkClipAttribute candidate, Number& number) {
        if (candidate == attribute) number = entry.as<Number>();
    });
    return S_OK;
}

// The 3D LUT stands as soon as its four parts fit together; until then the answer is S_FALSE and there is none.
HRESULT ZelkClipProcessingAttributes::setLutPart(ZelkClipAttribute attribute, const VARIANT& value)
{
    const auto* text = variantValue<CFStringRef>(value);
    const auto* size = variantValue<uint16_t>(value);
    const auto floats = arrayElements<float>(value);
    if (attribute == ZelkClipAttributeSidecarLutData && floats.data()) {
        lutData = Ref<SharedFloatBuffer>::take(new SharedFloatBuffer(floats));
    } else if (attribute == ZelkClipAttributeSidecarLutSize && size) {
        lutSize = *size;
    } else if (attribute == ZelkClipAttributeSidecarLutName && text && *text) {
        lutName = cfStringToString(*text);
    } else if (attribute == ZelkClipAttributeSidecarLutTitle && text && *text) {
        lutTitle = cfStringToString(*text);
    } else {
        return E_INVALIDARG;
    }
    block.sidecarLut = nullptr;
    if (lutSize == 0 || lutName.empty() || !lutData) return S_FALSE;
    block.sidecarLut = ZelkPost3DLut::make(*codec, lutName, lutTitle, lutSize, lutData);
    return block.sidecarLut ? S_OK : S_FALSE;
}

HRESULT ZelkClipProcessingAttributes::GetClipAttributeRange(
    ZelkClipAttribute attribute, VARIANT* low, VARIANT* high, bool* readOnly)
{
    return getClipAttributeRange(block.calibration, attribute, low, high, readOnly);
}

HRESULT ZelkClipProcessingAttributes::GetClipAttributeList(
    ZelkClipAttribute attribute, VARIANT* values, uint32_t* count, bool* readOnly)
{
    return guarded([&] { return getClipAttributeList(block.calibration, attribute, values, count, readOnly); });
}

HRESULT ZelkClipProcessingAttributes::GetIsoList(uint32_t* values, uint32_t* count, bool* readOnly)
{
    return guarded([&] {
        return getIsoList(block.calibration, block.analogGainIsConstant, values, count, readOnly, block.analogGain);
    });
}

HRESULT ZelkClipProcessingAttributes::GetPost3DLut(IZelkPost3DLut** lut)
{
    return giveObject(lut, [&] { return Ref(block.activePost3DLut()).release(); });
}

} // namespace zelk
