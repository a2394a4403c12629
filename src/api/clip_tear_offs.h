// Interfaces that a clip makes when they are first asked for: its motion data, and what its scales mean.

#pragma once

#include "api/object.h"
#include "container/motion_data.h"
#include "decode/frame_header.h"

#include <vector>

namespace zelk {

class ZelkClip;

struct Resolution {
    uint32_t width;
    uint32_t height;
};

// The picture's size at each scale, the largest first. A clip that is stored smaller has fewer scales.
std::vector<Resolution> resolutionsOf(
    const ZelkFrameHeader& header, const FrameRectangle& cropRect, uint32_t anamorphicIndex);

class ZelkClipScaleInfo final : public TearOff<IZelkClipScaleInfo> {
public:
    ZelkClipScaleInfo(IUnknown& clip, const ZelkFrameHeader& header) : TearOff(clip), header(header) {}

    HRESULT GetBlockHeight(uint32_t scale, int32_t* rows) override;
    HRESULT GetEffectiveScale(uint32_t scale, uint32_t* effectiveScale) override;

private:
    const ZelkFrameHeader header;
};

struct MotionStreamInfo {
    float sampleRate = 0;
    uint32_t sampleCount = 0;
};

// Range of a request for samples; a count of 0 stands for all. False when it doesn't lie within the stream.
bool resolveMotionRange(const MotionStreamInfo& info, uint64_t firstSample, uint32_t& count);

template <class Interface, uint32_t axisCount>
class MotionStream : public TearOff<Interface> {
public:
    MotionStream(IUnknown& clip, const MotionStreamInfo& info) : TearOff<Interface>(clip), info(info) {}

    HRESULT GetSampleRate(float* rate) override { return give(info.sampleRate, rate); }
    HRESULT GetSampleCount(uint32_t* count) override { return give(info.sampleCount, count); }
    HRESULT GetAxisCount(uint32_t* count) override { return give(axisCount, count); }

protected:
    ~MotionStream() = default;

    const MotionStreamInfo info;
};

constexpr uint32_t motionAxisCount = 3;

// Samples of three floats, whatever the track stores.
template <class Interface, ZelkMotionDataKind kind>
class ZelkClipMotionStream final : public MotionStream<Interface, motionAxisCount> {
public:
    ZelkClipMotionStream(ZelkClip& clip, const MotionStreamInfo& info);
    HRESULT ReadSamples(uint64_t firstSample, uint32_t count, float* values, uint32_t* samplesRead) override;

private:
    ZelkClip& clip;
};
using ZelkClipGyroscope = ZelkClipMotionStream<IZelkClipGyroscope, ZelkMotionDataKind::Gyroscope>;
using ZelkClipAccelerometer = ZelkClipMotionStream<IZelkClipAccelerometer, ZelkMotionDataKind::Accelerometer>;

// Describes both streams together; samples are read from each alone.
class ZelkClipMotionCombined final : public MotionStream<IZelkClipMotionCombined, 4> {
public:
    using MotionStream::MotionStream;
    HRESULT ReadSamples(uint64_t firstSample, uint32_t count, float* values, uint32_t* samplesRead) override;
};

} // namespace zelk
