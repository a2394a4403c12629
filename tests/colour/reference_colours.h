// White balance and colour matrices in double precision, to compare the library's with.

#pragma once

#include "colour/camera_calibration.h"
#include "colour/white_balance.h"

#include <array>
#include <cstdint>

namespace zelk::reference {

using Vector = std::array<double, 3>;
using Matrix = std::array<Vector, 3>; // of rows

Vector operator*(const Matrix& m, const Vector& v);
Matrix operator*(const Matrix& a, const Matrix& b);
Matrix inverse(const Matrix& m);

// Returns a white with this temperature and tint, at Y = 1.
Vector whiteXyz(double kelvin, double tint);

// Returns what the camera sees of a colour under light of this temperature.
Vector cameraResponse(const IlluminantCalibration& illuminants, double kelvin, const Vector& xyz);

Vector whiteBalanceGains(const IlluminantCalibration& illuminants, double kelvin, double tint);

Matrix rgbToXyz(const GamutChromaticities& gamut);

// Returns the matrix from white-balanced camera colours to a gamut.
Matrix colourMatrix(const IlluminantCalibration& illuminants, double kelvin, uint32_t gamut);

// Returns how much the primaries of Rec.709 change on their way through the camera, under both of its lights.
double colourError(const IlluminantCalibration& illuminants);

} // namespace zelk::reference
