// Output curves in double precision, to compare the library's with. Each value is computed by itself from the published
// definition.

#pragma once

#include "colour/camera_calibration.h"
#include "colour/processing_key.h"
#include "colour/tone_curve.h"

#include <cstdint>
#include <functional>

namespace zelk::reference {

using Curve = std::function<double(double)>;

// The tone curve between 0 and 1.
Curve toneCurve(const ToneCurveParameters& parameters);

// Turns a linear value into the code of the key's gamma on full range. A grey card has 0.18.
Curve gammaCurve(const ColourScienceData& data, const ProcessingKey& key, uint32_t isoLevelIso);

} // namespace zelk::reference
