// Output curves in double precision, each value by itself and from the published definitions, to compare with.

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

// From a linear value, 0.18 for a grey card, to the code of the key's gamma on full range.
Curve gammaCurve(const ColourScienceData& data, const ProcessingKey& key, uint32_t isoLevelIso);

} // namespace zelk::reference
