// From a colour temperature and tint, and an output gamut, to the gains and the matrix that develop camera colours.

#pragma once

#include "colour/camera_calibration.h"
#include "colour/matrix3.h"
#include "colour/names.h"

#include <array>
#include <cstdint>
#include <optional>

namespace zelk {

struct Chromaticity {
    float x;
    float y;

    bool operator==(const Chromaticity&) const = default;
};

// Red, green, blue and white point of a colour space.
struct GamutChromaticities {
    Chromaticity red;
    Chromaticity green;
    Chromaticity blue;
    Chromaticity white;
};

// In the order of gamutNames.
extern const std::array<GamutChromaticities, gamutNames.size()> gamutChromaticityTable;

// A line of equal colour temperature across the locus of black bodies, in the CIE 1960 uv diagram.
struct IsotemperatureLine {
    float mired;
    float u;
    float v;
    float slope;
};

extern const std::array<IsotemperatureLine, 31> robertsonIsotemperatureTable;

Chromaticity kelvinTintToXy(uint32_t kelvin, int32_t tint);

// The gains that make a white of this temperature and tint neutral. 0 K gives no finite numbers.
Vector3 computeWhiteBalanceGains(const CameraCalibration& calibration, uint32_t kelvin, int32_t tint);

// Nothing for degenerate primaries.
std::optional<Matrix3> xyzToRgbFromChromaticities(const GamutChromaticities& gamut);

// From white-balanced camera colours to a gamut. Nothing for an unknown gamut or generation of the calibration.
std::optional<Matrix3> buildColourMatrix(const CameraCalibration& calibration, uint32_t kelvin, uint32_t gamut);

// Pulls the three channels towards their mean, to the given part of their distance.
Matrix3 desaturationMatrix(float saturation);

} // namespace zelk
