// Calculates the gains and the matrix that develop camera colours, from a colour temperature, a tint and an output
// gamut.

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

// The order is that of gamutNames.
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

// Returns the gains that make a white of this temperature and tint neutral. They are not finite for 0 K.
Vector3 computeWhiteBalanceGains(const CameraCalibration& calibration, uint32_t kelvin, int32_t tint);

// Returns nothing for degenerate primaries.
std::optional<Matrix3> xyzToRgbFromChromaticities(const GamutChromaticities& gamut);

// Returns the matrix from white-balanced camera colours to a gamut, or nothing for an unknown gamut or generation of
// the calibration.
std::optional<Matrix3> buildColourMatrix(const CameraCalibration& calibration, uint32_t kelvin, uint32_t gamut);

// Returns a matrix that moves the three channels towards their mean and keeps the given part of their distance to it.
Matrix3 desaturationMatrix(float saturation);

} // namespace zelk
