// The custom tone curve: a straight line through a pivot, with a toe down to the black level and a shoulder up to the
// white level.

#pragma once

#include "colour/camera_calibration.h"
#include "colour/processing_key.h"

#include <cstdint>
#include <optional>
#include <span>

namespace zelk {

constexpr float extendedVideoMidpoint = 0.40900773f;

// The tone values that go with a gamma.
struct ToneCurveSettings : ToneCurveValues {
    uint16_t videoBlackLevel = 0;
};

// Values out of range count as the nearest one in range.
struct ToneCurveParameters {
    float blackLevel;
    float whiteLevel;
    float pivotInput;
    float midpoint; // output at the pivot, as a fraction between black and white level
    float contrast; // slope of the line up to 1, steeper beyond: 1 / (2 - contrast)
    float shadows;  // how far the toe replaces the line
    float highlights;
    float toeShape; // 0 for a straight toe, 1 for the sharpest bend
    float shoulderShape;
};

// Returns the curve for these tone values. The camera's data gives the shapes of toe and shoulder.
ToneCurveParameters toneCurveParameters(const ToneCurveValues& values, const ColourScienceData& data);

// Samples the curve at even distances from 0 to 1.
void evaluateToneCurve(std::span<float> values, const ToneCurveParameters& parameters);

// Replaces each value by the curve's value at it.
void sampleToneCurve(std::span<float> values, const ToneCurveParameters& parameters);

// Returns the tone curve of the extended video gamma, without a change of saturation.
ToneCurveValues defaultToneCurve(const ColourScienceData& data);

// Returns nothing for gammas without a tone curve and for unknown cameras.
std::optional<ToneCurveSettings> getToneCurveParameters(
    uint32_t gamma, uint32_t cameraModelId, uint32_t colourScienceGeneration, const ToneCurveSettings& customSettings);

} // namespace zelk
