// The output curve combines the exposure, the normalisation to 18 % grey and the gamma in one table.

#pragma once

#include "colour/camera_calibration.h"
#include "colour/processing_parameters.h"

#include <cstdint>

namespace zelk {

// The log curve that we fit to a camera in generation 4. With t = linear value / 0.18 it is blackCode + linearSlope * t
// near black, and logOutputOffset + logSlope * log10(logInputOffset + t) above.
struct FilmCurve {
    double blackCode;
    double linearSlope;
    double logSlope;
    double logInputOffset;
    double logOutputOffset;
};

FilmCurve fitFilmCurve(const ColourScienceData& data, int32_t filmBlackCode, uint32_t iso);

// Fills the output table. Entry i stands for the sensor code headroom * i. Set the parameters' saturation first.
// Returns false for an unknown gamma.
bool buildOutputLut(ProcessingParameters& parameters, const ColourScienceData& data, const ProcessingKey& key,
    int32_t headroom, uint32_t isoLevelIso);

} // namespace zelk
