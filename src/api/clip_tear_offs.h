// Further interfaces of a clip that live and die with it: its motion data, and what its scales mean.

#pragma once

#include "api/object.h"
#include "container/motion_data.h"
#include "decode/frame_header.h"

#include <optional>
#include <vector>

namespace zelk {

class ZelkClip;

struct Resolution {
    uint32_t width;
    uint32_t height;
};

// The picture's size at each scale, the largest first. A clip that is stored smaller has fewer scales.
std::vector<Resolution> resolutionsOf(
    const ZelkFrameHeader& header, const FrameRectangle& cropRect, uint32_t anamorphicMode);

class ZelkClipScaleInfo final : public TearOff<IZelkClipScaleInfo> {
public:
    ZelkClipScaleInfo(IUnknown& clip, const ZelkFrameHeader& header) : TearOff(clip), header(header) {}

    HRESULT GetBlockHeight(uint32_t scale, int32_t* rows) override;
    HRESULT GetEffectiveScale(uint32_t scale, uint32_t* effectiveScale) override;

private:
    const ZelkFrameHeader header;
};

struct MotionStreamInfo {
    uint32_t sampleRate = 0;
    uint32_t sampleCount = 0;
};

// The samples of the gyroscope or the accelerometer, three floats each, whatever the track stores. Without a kind it
// describes both together and has no samples of its own.
template <class Interface>
class ZelkClipMotionStream final : public TearOff<Interface> {
public:
    explicit ZelkClipMotionStream(ZelkClip& clip, std::optional<ZelkMotionDataKind> kind = {});

    HRESULT GetSampleRate(float* rate) override;
    HRESULT GetSampleCount(uint32_t* count) override;
    HRESULT GetAxisCount(uint32_t* count) override;
    HRESULT ReadSamples(uint64_t firstSample, uint32_t count, float* values, uint32_t* samplesRead) override;

private:
    ZelkClip& clip;
    const std::optional<ZelkMotionDataKind> kind;
};

} // namespace zelk
