// Gives the tone values of a camera's gammas, and samples tone curves, without a clip.

#pragma once

#include "api/values/object.h"

namespace zelk {

class ZelkToneCurve final : public TearOff<IZelkToneCurve> {
public:
    using TearOff::TearOff; // the owner is the codec

    HRESULT GetToneCurve(CFStringRef cameraType, CFStringRef gamma, uint32_t generation, float* contrast,
        float* saturation, float* midpoint, float* highlights, float* shadows, float* blackLevel, float* whiteLevel,
        uint16_t* videoBlackLevel) override;
    HRESULT EvaluateToneCurve(CFStringRef cameraType, uint32_t generation, uint16_t videoBlackLevel, float* values,
        uint32_t count, float contrast, float saturation, float midpoint, float highlights, float shadows,
        float blackLevel, float whiteLevel) override;
};

} // namespace zelk
