// The settings that decide how a frame is developed. Frames with equal keys share one block of parameters.

#pragma once

#include <cstdint>

namespace zelk {

// Settings of the custom tone curve.
struct ToneCurveValues {
    float contrast = 0;
    float saturation = 0;
    float midpoint = 0;
    float highlights = 0;
    float shadows = 0;
    float blackLevel = 0;
    float whiteLevel = 0;

    bool operator==(const ToneCurveValues&) const = default;
};

// Decode back-ends receive this record inside the parameter block, so its layout is fixed.
struct ProcessingKey {
    uint32_t cameraModelId = 43;     // 43: no known camera
    uint32_t calibrationVariant = 1; // counted from 1
    uint32_t whiteBalanceKelvin = 0;
    uint16_t highlightRecovery = 0;
    int16_t whiteBalanceTint = 0;
    uint32_t gamut = 0;
    uint32_t gamma = 0;
    float exposure = 0; // in stops
    uint16_t colourScienceGeneration = 4;
    int16_t asShotTint = 0;
    uint32_t asShotKelvin = 0;
    uint32_t iso = 0;
    float analogGain = 1;
    ToneCurveValues toneCurve; // only the custom gamma uses it and the video black level
    uint16_t videoBlackLevel = 0;
    uint16_t reserved = 0;
    int32_t gamutCompression = -1; // 1 on, 0 off, -1 automatic
};

static_assert(sizeof(ProcessingKey) == 80);

} // namespace zelk
