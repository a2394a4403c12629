/*
 * Ties the compressed bytes of one frame to its clip, answers questions about its metadata and
 * picture, and creates the job that develops it. The record as read never changes: edits go to the
 * clip's sidecar under the frame's index, and currentRecord brings the two together for reading.
 * Scale and format are atomics that callers may change at any time. When a job is created,
 * buildDecodeState gathers the header, these choices and the settings of clip and frame into one
 * DecodeState, which goes to the codec with the bitstream.
 */
#include "api/clip/frame.h"

#include "api/clip/frame_attributes.h"
#include "api/clip/frame_processing.h"
#include "api/clip/metadata_iterator.h"
#include "api/clip/resolution_scale.h"
#include "api/codec.h"
#include "api/values/metadata_values.h"

#include <algorithm>
#include <cstring>

namespace zelk {
namespace {

// For this identifier, QueryInterface returns the frame's own address, without a reference.
constexpr REFIID IID_ZelkFrame = iid("CF071A7F-800C-48B4-A7DE-DDA1338E0311");

} // namespace

ZelkFrame::ZelkFrame(ZelkClip& clip, uint64_t index, const ZelkMetadataPerFrameRecord& record,
    std::span<uint8_t> buffer, std::shared_ptr<uint8_t> memory)
    : clip(&clip), index(index), record(record), memory(std::move(memory)), buffer(buffer)
{
    // The buffer must hold at least sizeof header bytes, since this reads that many whatever the
    // span's size.
    std::memcpy(&header, buffer.data(), sizeof header);
}

// Recognises the library's own frames by an identifier that other objects don't know. The result
// holds no reference, so callers must not release it, and it is valid only while they keep the
// interface alive.
ZelkFrame* ZelkFrame::of(IZelkFrame& frame)
{
    void* found = nullptr;
    return frame.QueryInterface(IID_ZelkFrame, &found) == S_OK ? static_cast<ZelkFrame*>(found) : nullptr;
}

HRESULT ZelkFrame::queryFurther(REFIID id, void** out)
{
    if (id == IID_ZelkFrame) {
        *out = this;
        return S_OK;
    }
    // Here the out pointer is the address of a whole record, not of an interface pointer, so a
    // copy is written and no reference is counted.
    if (id == IID_ZelkMetadataPerFrameRecord) {
        return guarded([&] {
            *reinterpret_cast<ZelkMetadataPerFrameRecord*>(out) = currentRecord();
            return S_OK;
        });
    }
    // Asking a frame for IZelkClip leads to the clip that it belongs to.
    return id == IZelkClip::id ? clip->QueryInterface(id, out) : E_NOINTERFACE;
}

// Asks the clip anew on each call instead of keeping the result, so that a sidecar value set since
// the last call is seen.
ZelkMetadataPerFrameRecord ZelkFrame::currentRecord()
{
    return clip->frameAttributeRecord(index, record);
}

HRESULT ZelkFrame::GetFrameIndex(uint64_t* out)
{
    return give(index, out);
}

HRESULT ZelkFrame::GetTimecode(CFStringRef* timecode)
{
    return clip->GetTimecodeForFrame(index, timecode);
}

// Metadata

HRESULT ZelkFrame::GetMetadataIterator(IZelkMetadataIterator** iterator)
{
    return GetMetadataIterator(publicKeys, iterator);
}

HRESULT ZelkFrame::GetMetadataIterator(uint32_t filter, IZelkMetadataIterator** iterator)
{
    // The record is fetched once, when the iterator is created, so later edits of the frame don't
    // show up in it.
    return giveObject(iterator, [&] { return new ZelkFrameMetadataIterator(currentRecord(), filter); });
}

HRESULT ZelkFrame::GetMetadata(CFStringRef name, VARIANT* value)
{
    if (!name) return E_INVALIDARG;
    if (!value) return E_POINTER;
    return guarded([&]() -> HRESULT {
        // The name leads to the key's description, which supplies both the key to look up in the
        // record and the type that the variant gets. An unknown name gives E_FAIL.
        const ZelkMetadataPerFrameKeyInfo* const info = findFrameMetadataKey(cfStringToString(name));
        if (!info) return E_FAIL;
        return metadataValueToVariant(info->valueType, frameMetadataValue(currentRecord(), info->key), *value);
    });
}

HRESULT ZelkFrame::SetMetadata(CFStringRef name, const VARIANT* value)
{
    if (!name) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        const ZelkMetadataPerFrameKeyInfo* const info = findFrameMetadataKey(cfStringToString(name));
        if (!info || !info->editable) return E_FAIL;
        MetadataEntry entry;
        // A null value is allowed and skips the conversion, so the clip receives a
        // default-constructed entry for this key.
        const HRESULT result = value ? variantToMetadataValue(info->valueType, *value, entry) : S_OK;
        return result < 0 ? result : clip->setSidecarFrameValue(index, info->key, std::move(entry));
    });
}

// Processing attributes

HRESULT ZelkFrame::CloneProcessingAttributes(IZelkFrameProcessingAttributes** attributes)
{
    // The copy starts from the current values and is then independent: changes to it affect a
    // picture only when it is passed to CreateDecodeAndProcessJob.
    return giveObject(attributes, [&] { return new ZelkFrameProcessingAttributes(clip->info(), currentRecord()); });
}

HRESULT ZelkFrame::GetFrameAttribute(ZelkFrameAttribute attribute, VARIANT* value)
{
    return guarded([&] { return getFrameAttribute(currentRecord(), attribute, value); });
}

HRESULT ZelkFrame::SetFrameAttribute(ZelkFrameAttribute attribute, const VARIANT* value)
{
    const auto key = keyOfWritableFrameAttribute(attribute);
    if (!value || !key) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        MetadataEntry entry;
        const HRESULT result = variantToMetadataValue(frameMetadataKeyInfo(*key).valueType, *value, entry);
        if (result < 0) return result;
        // This check must follow the conversion, because it reads the ISO out of the entry. An ISO
        // that the camera doesn't offer at this frame's gain is refused before anything reaches
        // the sidecar.
        if (!isOfferedAtGain(clip->info().calibration, *key, entry, analogGain())) return E_FAIL;
        return clip->setSidecarFrameValue(index, *key, std::move(entry));
    });
}

HRESULT ZelkFrame::GetFrameAttributeRange(ZelkFrameAttribute attribute, VARIANT* low, VARIANT* high, bool* readOnly)
{
    return getFrameAttributeRange(clip->info().calibration, attribute, low, high, readOnly);
}

HRESULT ZelkFrame::GetFrameAttributeList(ZelkFrameAttribute attribute, VARIANT* values, uint32_t* count, bool* readOnly)
{
    return guarded([&] {
        return getFrameAttributeList(clip->info().calibration, attribute, values, count, readOnly, analogGain());
    });
}

HRESULT ZelkFrame::GetIsoList(uint32_t* values, uint32_t* count, bool* readOnly)
{
    return guarded([&] {
        const ZelkMovieInfo& info = clip->info();
        return getIsoList(info.calibration, info.analogGainIsConstant, values, count, readOnly, analogGain());
    });
}

// Takes the clip's gain when it is the same for all frames, and otherwise the frame's own. The ISO
// functions need it because the values on offer depend on the gain.
float ZelkFrame::analogGain()
{
    return clip->info().analogGainIsConstant ? clip->info().analogGain : currentRecord().analogGain;
}

// The picture

HRESULT ZelkFrame::SetResolutionScale(ZelkResolutionScale scale)
{
    // Affects only sizes queried and jobs created from now on, as buildDecodeState copies the
    // scale into each job's state.
    resolutionScale = scale;
    return S_OK;
}

HRESULT ZelkFrame::GetResolutionScale(ZelkResolutionScale* scale)
{
    return give(resolutionScale.load(), scale);
}

HRESULT ZelkFrame::SetResourceFormat(ZelkResourceFormat format)
{
    // A pixel size of 0 marks a format that can't be used. It is refused here, and the frame keeps
    // its former format.
    if (bytesPerPixel(format) == 0) return E_INVALIDARG;
    resourceFormat = format;
    return S_OK;
}

HRESULT ZelkFrame::GetResourceFormat(ZelkResourceFormat* format)
{
    return give(resourceFormat.load(), format);
}

HRESULT ZelkFrame::GetSensorRate(float* rate)
{
    if (!rate) return E_POINTER;
    // The rate is stored as a fraction, so that 24000 / 1001 gives about 23.976. A denominator of
    // 0 is reported as a failure instead of being divided by.
    const auto [numerator, denominator] = record.sensorRate;
    if (denominator == 0) return E_FAIL;
    *rate = float(numerator) / float(denominator);
    return S_OK;
}

HRESULT ZelkFrame::GetBitstreamSize(uint32_t* size)
{
    // The size includes the frame header, with which the buffer begins.
    return give(uint32_t(buffer.size()), size);
}

HRESULT ZelkFrame::GetProcessedResolution(uint32_t* width, uint32_t* height)
{
    if (!width || !height) return E_POINTER;
    // Uses the clip's current settings, so a job that is given other clip attributes, with another
    // crop for example, may produce a different size.
    return guarded([&] {
        const Resolution size =
            processedResolution(clip->processingBlock(), resolutionScaleToIndex(resolutionScale).index);
        *width = size.width;
        *height = size.height;
        return S_OK;
    });
}

Resolution ZelkFrame::processedResolution(const ClipProcessingBlock& settings, uint32_t scaleIndex) const
{
    const auto sizes = resolutionsOf(header, settings.cropRect, settings.anamorphicMode);
    // A scale beyond the end of the list gets the smallest size: with three sizes, index 3 becomes
    // min(3, 2) = 2.
    return sizes[std::min<size_t>(scaleIndex, sizes.size() - 1)];
}

// Reads all settings and checks the sizes before it writes to the state or the LUT, so both are
// untouched when it fails. Attributes that come from another library's object give E_INVALIDARG.
HRESULT ZelkFrame::buildDecodeState(DecodeState& state, Ref<ZelkPost3DLut>& lut, uint8_t allowedJobFlags,
    IZelkClipProcessingAttributes* clipAttributes, IZelkFrameProcessingAttributes* frameAttributes)
{
    ClipProcessingBlock settings;
    if (!clipAttributes) {
        settings = clip->processingBlock();
    } else if (!readProcessingBlock(*clipAttributes, settings)) {
        return E_INVALIDARG;
    }
    ZelkMetadataPerFrameRecord values = defaultFrameMetadata;
    if (!frameAttributes) {
        values = currentRecord();
    } else if (!readFrameRecord(*frameAttributes, values)) {
        return E_INVALIDARG;
    }

    // Read these only once, as another thread may change them meanwhile.
    const auto [scaleIndex, flip] = resolutionScaleToIndex(resolutionScale);
    const ZelkResourceFormat format = resourceFormat;
    // From here on, geometry.scaleIndex counts for the job, not the index that the caller chose.
    // The rectangle, the buffer sizes and the state must all use the same one to fit together.
    const ScaledGeometry geometry = computeScaledGeometry(header, settings.cropRect, scaleIndex);
    const Resolution size = processedResolution(settings, scaleIndex);
    const auto bufferSizes =
        computeBufferSizes(header, size.width, size.height, allowedJobFlags, geometry.scaleIndex, format);
    if (!bufferSizes || bufferSizes->decoded == 0 || size.width == 0 || size.height == 0) return E_FAIL;

    state = {};
    state.frameHeader = header;
    state.rawFrameSize = uint32_t(buffer.size());
    // If the header says 900000 bytes but the buffer holds 600000, the state gets 600000. Only the
    // state's copy of the header changes, not the frame's.
    state.frameHeader.frameSize = std::min(header.frameSize, state.rawFrameSize); // decoders stop at this size
    state.decodedBufferSize = bufferSizes->decoded;
    state.processedBufferSize = bufferSizes->processed;
    state.outputWidth = size.width;
    state.outputHeight = size.height;
    state.resourceFormat = format;
    state.scaleIndex = geometry.scaleIndex;
    state.flipVertical = flip;
    state.allowedJobFlags = allowedJobFlags;
    state.scaledGeometry = geometry.rectangle;
    state.anamorphicMode = settings.anamorphicMode;
    // The caller receives the reference and must hold it until the job has been created. Without a
    // LUT, both size fields stay as the reset above left them.
    lut = settings.activePost3DLut();
    if (lut) {
        state.lutSize = lut->size();
        lut->GetResourceSizeBytes(&state.lutByteSize);
    }
    // Joins both sources: white balance, as-shot values, exposure, ISO and gain come from the
    // frame, the rest from the clip's settings. Designated initializers must keep the order in
    // which the members are declared, which is why the two are mixed.
    state.processingKey = {
        .cameraModelId = settings.calibration.table->modelId,
        .calibrationVariant = settings.calibration.variantRow->variantNumber,
        .whiteBalanceKelvin = values.whiteBalanceKelvin,
        .highlightRecovery = settings.highlightRecovery,
        .whiteBalanceTint = values.whiteBalanceTint,
        .gamut = settings.gamut,
        .gamma = settings.gamma,
        .exposure = values.exposure,
        .colourScienceGeneration = settings.colourScienceGeneration,
        .asShotTint = values.asShotTint,
        .asShotKelvin = values.asShotKelvin,
        .iso = values.iso,
        .analogGain = values.analogGain,
        .toneCurve = settings.toneCurve,
        .videoBlackLevel = settings.videoBlackLevel,
        .gamutCompression = settings.gamutCompression,
    };
    return S_OK;
}

HRESULT ZelkFrame::CreateDecodeAndProcessJob(
    IZelkClipProcessingAttributes* clipAttributes, IZelkFrameProcessingAttributes* frameAttributes, IZelkJob** job)
{
    if (!job) return E_POINTER;
    *job = nullptr;
    if (buffer.size() <= frameHeaderSize) return E_FAIL; // there is only the header
    return guarded([&] {
        ZelkCodec& codec = clip->codec();
        // Read once and used for both the state and the job, so that the buffer sizes are computed
        // for the same flags with which the job is created.
        const uint8_t jobFlags = codec.dispatcher().allowedJobFlags();
        auto state = std::make_unique<DecodeState>();
        Ref<ZelkPost3DLut> lut;
        const HRESULT result = buildDecodeState(*state, lut, jobFlags, clipAttributes, frameAttributes);
        if (result < 0) return result;

        JobBufferSet buffers;
        // Until this point the unique_ptr frees the state on an early return. The release hands it
        // over to the job buffer.
        buffers.state = makeJobBuffer(state.release(), sizeof(DecodeState), JobBufferKind::DecodeState);
        buffers.bitstream = borrowed(buffer.data(), uint32_t(buffer.size()));
        // The LUT goes in as a plain pointer, which the local reference keeps valid during this
        // call.
        return codec.createProcessingJob(job, this, jobFlags, JobProcessingMode::Staged, lut.get(), buffers);
    });
}

} // namespace zelk
