/*
 * Holds a caller's editable copy of a clip's processing settings and carries it back into the
 * library. Changes go through the attribute table and are checked against the camera's calibration
 * before they reach the block. The sidecar's 3D LUT is the exception: it arrives in parts, which
 * are kept beside the block until a LUT can be made of them. readProcessingBlock later fetches a
 * copy of the block through QueryInterface.
 */
#include "api/clip/clip_processing.h"

#include "api/clip/frame_attributes.h"
#include "api/values/metadata_values.h"
#include "api/values/variant.h"

#include <memory>

namespace zelk {

ZelkPost3DLut* ClipProcessingBlock::lutFor(uint32_t mode) const
{
    if (mode == lutDisabled) return nullptr;
    // Every mode other than disabled and embedded leads to the sidecar's LUT.
    return (mode == embeddedLutMode ? embeddedLut : sidecarLut).get();
}

bool ClipProcessingBlock::namesAbsentLut(std::string_view modeName) const
{
    const auto mode = lutModeFromName(modeName);
    // An unknown name gives false, so this doesn't replace the check that the name is valid.
    return mode && *mode != lutDisabled && !lutFor(*mode);
}

bool readProcessingBlock(IZelkClipProcessingAttributes& attributes, ClipProcessingBlock& block)
{
    void* copy = nullptr;
    if (attributes.QueryInterface(IID_ClipProcessingBlock, &copy) != S_OK || !copy) return false;
    // The identifier promises a new block, so it is owned at once and deleted on return. On
    // failure the caller's block is left unchanged.
    const std::unique_ptr<ClipProcessingBlock> owned(static_cast<ClipProcessingBlock*>(copy));
    block = std::move(*owned);
    return true;
}

ZelkClipProcessingAttributes::ZelkClipProcessingAttributes(ClipProcessingBlock source, HeldPipeline pipeline)
    : pipeline(std::move(pipeline)), block(std::move(source))
{
    // Starting from the parts of the existing LUT lets a caller replace just one, such as the
    // title, and keep the others. This reads `block` because `source` has been moved from.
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
    const ClipAttributeInfo* const info = findWritableClipAttribute(attribute);
    if (!value || !info) return E_INVALIDARG;
    return guarded([&] { return info->isSetting() ? setSetting(*info, *value) : setLutPart(info->key, *value); });
}

HRESULT ZelkClipProcessingAttributes::setSetting(const ClipAttributeInfo& setting, const VARIANT& value)
{
    const ZelkMetadataKeyInfo& key = clipMetadataKeyInfo(setting.key);
    MetadataEntry entry;
    // The order matters: the conversion fills the entry that the next two checks read. Choosing
    // the embedded mode in a block without an embedded LUT ends in E_INVALIDARG, and a refused
    // value leaves the block as it was.
    const bool isAllowed = isKeySupportedByCamera(block.calibration, key.key) &&
                           variantToMetadataValue(key.valueType, value, entry) == S_OK &&
                           key.validator(block.calibration, entry) &&
                           !(key.key == ZelkMetadataKey::Post3DLutMode && block.namesAbsentLut(entry.data));
    if (!isAllowed) return E_INVALIDARG;
    setting.fromMetadata(block, entry);
    return S_OK;
}

// Makes the 3D LUT as soon as its four parts fit together. Until then this returns S_FALSE, and there is no 3D LUT.
HRESULT ZelkClipProcessingAttributes::setLutPart(ZelkMetadataKey key, const VARIANT& value)
{
    const auto* text = variantValue<CFStringRef>(value);
    const auto* size = variantValue<uint16_t>(value);
    const auto floats = arrayElements<float>(value);
    if (key == ZelkMetadataKey::Post3DLutSidecarData && floats.data()) {
        lutData = Ref<SharedFloatBuffer>::take(new SharedFloatBuffer(floats));
    } else if (key == ZelkMetadataKey::Post3DLutSidecarSize && size) {
        lutSize = *size;
    } else if (key == ZelkMetadataKey::Post3DLutSidecarName && text && *text) {
        lutName = cfStringToString(*text);
    } else if (key == ZelkMetadataKey::Post3DLutSidecarTitle && text && *text) {
        lutTitle = cfStringToString(*text);
    } else {
        // Returns before the LUT is dropped, so a wrong key or type changes nothing.
        return E_INVALIDARG;
    }
    // The old LUT no longer matches the parts, so it goes first. While it is absent, a block in
    // sidecar mode has no active LUT.
    block.sidecarLut = nullptr;
    // The title may stay empty. A size that doesn't suit the data is left to make, whose null
    // result becomes S_FALSE, so a caller can set the size and then the data.
    if (lutName.empty() || !lutData) return S_FALSE;
    block.sidecarLut = ZelkPost3DLut::make(pipeline, lutName, lutTitle, lutSize, lutData);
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
    return getIsoList(block.calibration, block.analogGainIsConstant, values, count, readOnly, block.analogGain);
}

HRESULT ZelkClipProcessingAttributes::GetPost3DLut(IZelkPost3DLut** lut)
{
    // The temporary Ref takes a reference of its own and release hands it to the caller, so the
    // block keeps its own.
    return giveObject(lut, [&] { return Ref(block.activePost3DLut()).release(); });
}

} // namespace zelk
