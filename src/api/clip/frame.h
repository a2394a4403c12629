// A compressed frame in memory, with the caller's choices for its picture.

#pragma once

#include "api/clip/clip.h"
#include "api/values/object.h"
#include "decode/decode_state.h"

#include <memory>
#include <span>

namespace zelk {

class ZelkFrame final
    : public Object<IZelkFrame, IZelkFrameSizes, IZelkFrameProcessingAttributes, IZelkMetadataAccess> {
public:
    // The buffer begins with the converted frame header. Without `memory`, it belongs to the caller.
    ZelkFrame(ZelkClip& clip, uint64_t index, const ZelkMetadataPerFrameRecord& record, std::span<uint8_t> buffer,
        std::shared_ptr<uint8_t> memory);

    // Returns the frame behind a caller's interface, or null when the object is not one of this library's.
    static ZelkFrame* of(IZelkFrame& frame);

    HRESULT GetFrameIndex(uint64_t* out) override;
    HRESULT GetTimecode(CFStringRef* timecode) override;
    HRESULT GetMetadataIterator(IZelkMetadataIterator** iterator) override;
    HRESULT GetMetadata(CFStringRef key, VARIANT* value) override;
    HRESULT SetMetadata(CFStringRef key, const VARIANT* value) override;
    HRESULT CloneProcessingAttributes(IZelkFrameProcessingAttributes** attributes) override;
    HRESULT SetResolutionScale(ZelkResolutionScale scale) override;
    HRESULT GetResolutionScale(ZelkResolutionScale* scale) override;
    HRESULT SetResourceFormat(ZelkResourceFormat format) override;
    HRESULT GetResourceFormat(ZelkResourceFormat* format) override;
    HRESULT GetSensorRate(float* rate) override;
    HRESULT CreateDecodeAndProcessJob(IZelkClipProcessingAttributes* clipAttributes,
        IZelkFrameProcessingAttributes* frameAttributes, IZelkJob** job) override;

    HRESULT GetBitstreamSize(uint32_t* size) override;
    HRESULT GetProcessedResolution(uint32_t* width, uint32_t* height) override;

    HRESULT GetFrameAttribute(ZelkFrameAttribute attribute, VARIANT* value) override;
    HRESULT SetFrameAttribute(ZelkFrameAttribute attribute, const VARIANT* value) override;
    HRESULT GetFrameAttributeRange(ZelkFrameAttribute attribute, VARIANT* low, VARIANT* high, bool* readOnly) override;
    HRESULT GetFrameAttributeList(
        ZelkFrameAttribute attribute, VARIANT* values, uint32_t* count, bool* readOnly) override;
    HRESULT GetIsoList(uint32_t* values, uint32_t* count, bool* readOnly) override;

    HRESULT GetMetadataIterator(uint32_t filter, IZelkMetadataIterator** iterator) override;

    // Fills the state with all that a job needs to know. Null attributes stand for those of the clip and of the frame.
    // `lut` gets the 3D LUT that the state describes, or null.
    HRESULT buildDecodeState(DecodeState& state, Ref<ZelkPost3DLut>& lut, uint8_t allowedJobFlags,
        IZelkClipProcessingAttributes* clipAttributes, IZelkFrameProcessingAttributes* frameAttributes);

private:
    HRESULT queryFurther(REFIID id, void** out) override;
    ZelkMetadataPerFrameRecord currentRecord(); // with the sidecar's values
    float analogGain();
    Resolution processedResolution(const ClipProcessingBlock& settings, uint32_t scaleIndex) const;

    const Ref<ZelkClip> clip;
    const uint64_t index;
    const ZelkMetadataPerFrameRecord record; // as read
    const std::shared_ptr<uint8_t> memory;
    const std::span<uint8_t> buffer;
    ZelkFrameHeader header; // a copy, since a caller's buffer for only the header may be unaligned
    std::atomic<ZelkResolutionScale> resolutionScale = ZelkResolutionScaleFull;
    std::atomic<ZelkResourceFormat> resourceFormat = ZelkResourceFormatRgba8;
};

} // namespace zelk
