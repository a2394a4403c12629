#pragma once

#include "api/values/object.h"
#include "container/motion_data.h"

#include <optional>

namespace zelk {

class ZelkClip;

struct MotionStreamInfo {
    uint32_t sampleRate = 0;
    uint32_t sampleCount = 0;
};

// Gives the samples of the gyroscope or the accelerometer. Each sample has three floats, whatever the track stores.
// Without a kind, this only describes both sensors together and has no samples.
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
