// An open clip. One mutex guards its reader, its sidecar and its settings.

#pragma once

#include "api/clip/clip_motion.h"
#include "api/clip/clip_processing.h"
#include "api/clip/clip_resolutions.h"
#include "api/values/object.h"
#include "container/movie_reader.h"

#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace zelk {

class ZelkClip;
class ZelkCodec;

constexpr uint64_t roomAfterFrame = 15; // decoders may load so many bytes beyond a frame's end

// Returns the size of the buffer for a frame whose sample has this size. The buffer has room for whole pages, even when
// the sample doesn't begin on one.
uint64_t frameBufferSize(uint64_t sampleSize);

// A warning or an error about a sidecar. `operation` is the callback's function that reports it.
struct SidecarReport {
    void (IZelkCallback::*operation)(IZelkClip*, CFStringRef, uint64_t, CFStringRef);
    std::string path;
    uint64_t line;
    std::string message;
};

// Collects reports while a lock is held. The caller hears of them afterwards, since the callback may use the clip.
class SidecarReports final : public ZelkSidecarErrorDelegate {
public:
    void reportWarning(std::string_view path, uint64_t line, std::string_view message) override;
    void reportError(std::string_view path, uint64_t line, std::string_view message) override;
    void passOn(ZelkClip& clip) const;

private:
    std::vector<SidecarReport> list;
};

class ZelkClip final : public Object<IZelkClip, IZelkClipEx, IZelkClipResolutions, IZelkClipAudio,
                           IZelkClipProcessingAttributes, IZelkMetadataAccess> {
public:
    // Throws what the reader throws, and std::runtime_error for a camera that isn't supported. The override may be
    // null. A clone starts with a copy of its source's settings, even when the source has not filled them yet.
    ZelkClip(ZelkCodec& codec, std::string path, IZelkAnamorphicOverride* anamorphic, ZelkClip* source = nullptr);

    HRESULT GetWidth(uint32_t* width) override;
    HRESULT GetHeight(uint32_t* height) override;
    HRESULT GetFrameRate(float* rate) override;
    HRESULT GetFrameCount(uint64_t* count) override;
    HRESULT GetTimecodeForFrame(uint64_t frame, CFStringRef* timecode) override;
    HRESULT GetMetadataIterator(IZelkMetadataIterator** iterator) override;
    HRESULT GetMetadata(CFStringRef key, VARIANT* value) override;
    HRESULT SetMetadata(CFStringRef key, const VARIANT* value) override;
    HRESULT GetCameraType(CFStringRef* cameraType) override;
    HRESULT CloneProcessingAttributes(IZelkClipProcessingAttributes** attributes) override;
    HRESULT UnsupportedOperation1() override { return E_NOTIMPL; }
    HRESULT UnsupportedOperation2() override { return E_NOTIMPL; }
    HRESULT GetSidecarFileAttached(bool* attached) override;
    HRESULT SaveSidecarFile() override;
    HRESULT ReloadSidecarFile() override;
    HRESULT CreateReadJob(uint64_t frame, IZelkJob** job) override;
    HRESULT CreateTrimJob(CFStringRef path, uint64_t firstFrame, uint64_t frameCount,
        IZelkClipProcessingAttributes* clipAttributes, IZelkFrameProcessingAttributes* frameAttributes,
        IZelkJob** job) override;
    HRESULT GetAnamorphicOverride(IZelkAnamorphicOverride** anamorphic) override;
    HRESULT CloneWithAnamorphicOverride(IZelkAnamorphicOverride* anamorphic, IZelkClip** clip) override;

    HRESULT GetMaxRawFrameBufferSize(uint32_t* size) override;
    HRESULT GetRawFrameBufferSize(uint64_t frame, uint32_t* size) override;
    HRESULT CreateReadJobIntoBuffer(uint64_t frame, void* buffer, uint32_t size, IZelkJob** job) override;
    HRESULT GetTimecodeInfo(uint32_t* startFrame, bool* dropFrame) override;

    HRESULT GetResolutionCount(uint32_t* count) override;
    HRESULT GetResolution(uint32_t index, uint32_t* width, uint32_t* height) override;
    HRESULT GetResolutionForScale(ZelkResolutionScale scale, uint32_t* width, uint32_t* height) override;
    HRESULT GetClosestScaleForResolution(
        uint32_t width, uint32_t height, uint32_t flip, ZelkResolutionScale* scale) override;

    HRESULT GetAudioFormat(uint32_t* format) override;
    HRESULT GetAudioBitDepth(uint32_t* bits) override;
    HRESULT GetAudioChannelCount(uint32_t* channels) override;
    HRESULT GetAudioSampleRate(uint32_t* rate) override;
    HRESULT GetAudioSampleCount(uint64_t* count) override;
    HRESULT ReadAudioSamples(uint64_t firstSample, void* buffer, uint32_t bufferSize, uint32_t sampleCount,
        uint32_t* samplesRead, uint32_t* bytesRead) override;

    HRESULT GetClipAttribute(ZelkClipAttribute attribute, VARIANT* value) override;
    HRESULT SetClipAttribute(ZelkClipAttribute attribute, const VARIANT* value) override;
    HRESULT GetClipAttributeRange(ZelkClipAttribute attribute, VARIANT* low, VARIANT* high, bool* readOnly) override;
    HRESULT GetClipAttributeList(
        ZelkClipAttribute attribute, VARIANT* values, uint32_t* count, bool* readOnly) override;
    HRESULT GetIsoList(uint32_t* values, uint32_t* count, bool* readOnly) override;
    HRESULT GetPost3DLut(IZelkPost3DLut** lut) override;

    HRESULT GetMetadataIterator(uint32_t filter, IZelkMetadataIterator** iterator) override;

    // Locks the clip's mutex and gives access to the reader. The destructor unlocks the mutex, and only then tells the
    // caller what the sidecar's reader has reported meanwhile.
    class Session {
    public:
        explicit Session(ZelkClip& clip) : clip(clip), lock(clip.mutex) {}
        ~Session();
        ZelkMovieReader* operator->() const { return &clip.reader; }
        ZelkMovieReader& operator*() const { return clip.reader; }

    private:
        ZelkClip& clip;
        std::unique_lock<std::mutex> lock;
    };

    ZelkCodec& codec() const { return *owner; }
    const ZelkMovieInfo& info() const { return reader.info(); }
    uint64_t frameCount() const { return info().frameCount; }

    MotionStreamInfo motionStreamInfo(std::optional<ZelkMotionDataKind> kind) const; // without a kind, of both together
    ClipProcessingBlock processingBlock();
    ZelkMetadataPerFrameRecord frameAttributeRecord(uint64_t frame, const ZelkMetadataPerFrameRecord& record);
    HRESULT setSidecarFrameValue(uint64_t frame, ZelkMetadataPerFrameKey key, MetadataEntry entry);

private:
    HRESULT queryFurther(REFIID id, void** out) override;

    template <class Operation>
    HRESULT withReader(Operation&& operation)
    {
        return guarded([&] {
            const Session session(*this);
            return operation();
        });
    }

    // These expect the mutex to be held.
    const ClipProcessingBlock& initProcessingBlock();
    void fillBlock();
    Ref<ZelkPost3DLut> makePost3DLut(LutMode source); // embedded or sidecar
    void renewSidecarLut();
    HRESULT writeClipAttribute(ZelkMetadataKey key, const VARIANT* value);
    HRESULT validateClipAttribute(ZelkMetadataKey key, const MetadataEntry& entry);
    const std::vector<Resolution>& buildResolutionList();
    ZelkFrameHeader firstFrameHeader();

    const Ref<ZelkCodec> owner;
    std::mutex saving; // locked before the other one
    std::mutex mutex;  // guards what follows, except info()
    ZelkMovieReader reader;
    SidecarReports reports;
    std::vector<Resolution> resolutions; // made once
    ClipProcessingBlock block;
    bool blockIsValid = false;
    Ref<ZelkPost3DLut> replacedLut; // released without the mutex, as the caller's resource manager may have its copies
    std::optional<ZelkClipScaleInfo> scaleInfo; // made when it is first asked for

    ZelkClipMotionStream<IZelkClipGyroscope> gyroscope{*this, ZelkMotionDataKind::Gyroscope};
    ZelkClipMotionStream<IZelkClipAccelerometer> accelerometer{*this, ZelkMotionDataKind::Accelerometer};
    ZelkClipMotionStream<IZelkClipMotionCombined> motionCombined{*this};
};

} // namespace zelk
