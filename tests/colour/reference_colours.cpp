// All formulas are plain and in double precision.

#include "reference_colours.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace zelk::reference {
namespace {

// Computes white balance gains and camera-to-gamut matrices from a camera's illuminant
// calibration. Both rest on this blend of two matrices, which is linear in reciprocal temperature
// and does not limit the temperature, so the callers clamp it first. For the gains, a white from
// whiteXyz goes through cameraResponse, and the channels are then evened out. colourMatrix blends
// the forward matrices, adapts the white and converts to the gamut, and colourError sends
// primaries through both paths.
Matrix interpolate(const IlluminantCalibration& illuminants, const std::array<Matrix3, 2>& matrices, double kelvin)
{
    const double cold = 1 / double(illuminants.calibrationKelvin[1]);
    // The weight is 1 at the first calibration temperature and 0 at the second, so the two must
    // differ. With 2500 K and 5000 K, 4000 K gives (0.00025 - 0.0002) / (0.0004 - 0.0002) = 0.25.
    const double weight = (1 / kelvin - cold) / (1 / double(illuminants.calibrationKelvin[0]) - cold);
    Matrix result;
    for (int i = 0; i < 9; ++i) result[i / 3][i % 3] = std::lerp(matrices[1][i], matrices[0][i], weight);
    return result;
}

Vector xyz(double x, double y)
{
    return {x / y, 1, (1 - x - y) / y};
}

Vector whiteOf(const GamutChromaticities& gamut)
{
    return xyz(gamut.white.x, gamut.white.y);
}

// Returns the matrix that turns colours under one white into those that look the same under another.
Matrix adaptation(const Vector& from, const Vector& to)
{
    const Matrix cat02 = {{{0.7328, 0.4296, -0.1624}, {-0.7036, 1.6975, 0.0061}, {0.0030, 0.0136, 0.9834}}};
    const Vector fromCone = cat02 * from, toCone = cat02 * to;
    Matrix gains{};
    // The scaling is done on cone responses, so the first white lands exactly on the second.
    for (int i = 0; i < 3; ++i) gains[i][i] = toCone[i] / fromCone[i];
    return inverse(cat02) * gains * cat02;
}

} // namespace

Vector operator*(const Matrix& m, const Vector& v)
{
    Vector result{};
    for (int i = 0; i < 9; ++i) result[i / 3] += m[i / 3][i % 3] * v[i % 3];
    return result;
}

Matrix operator*(const Matrix& a, const Matrix& b)
{
    Matrix result{};
    // i / 9 is the row, i % 3 the column and i / 3 % 3 the index summed over. Step 14 adds a[1][1]
    // * b[1][2].
    for (int i = 0; i < 27; ++i) result[i / 9][i % 3] += a[i / 9][i / 3 % 3] * b[i / 3 % 3][i % 3];
    return result;
}

// This is Gauss-Jordan elimination.
Matrix inverse(const Matrix& m)
{
    Matrix left = m;
    Matrix right = {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}};
    for (int column = 0; column < 3; ++column) {
        int pivot = column;
        // Taking the largest entry avoids dividing by a zero on the diagonal. The search starts at
        // the current row because the rows above are finished.
        for (int row = column; row < 3; ++row)
            if (std::fabs(left[row][column]) > std::fabs(left[pivot][column])) pivot = row;
        std::swap(left[column], left[pivot]);
        std::swap(right[column], right[pivot]);
        // This has to be a copy, because the loop overwrites the entry before it has finished
        // dividing.
        const double scale = left[column][column];
        for (int i = 0; i < 3; ++i) left[column][i] /= scale, right[column][i] /= scale;
        for (int row = 0; row < 3; ++row) {
            // The pivot row gets 0, or it would be subtracted from itself.
            const double factor = row == column ? 0 : left[row][column];
            for (int i = 0; i < 3; ++i)
                left[row][i] -= factor * left[column][i], right[row][i] -= factor * right[column][i];
        }
    }
    return right;
}

Vector whiteXyz(double kelvin, double tint)
{
    const double mired = 1e6 / kelvin;
    // i stops at 29, so i + 1 is at most 30. A mired value beyond that line gives a weight above 1
    // and extends the last pair.
    size_t i = 0;
    while (i < 29 && mired >= robertsonIsotemperatureTable[i + 1].mired) ++i;
    const IsotemperatureLine& a = robertsonIsotemperatureTable[i];
    const IsotemperatureLine& b = robertsonIsotemperatureTable[i + 1];
    const double weight = (mired - a.mired) / (b.mired - a.mired);
    // We blend directions of length 1 and bring the result back to length 1.
    const double angleA = std::atan(double(a.slope));
    const double angleB = std::atan(double(b.slope));
    const double directionU = std::lerp(std::cos(angleA), std::cos(angleB), weight);
    const double directionV = std::lerp(std::sin(angleA), std::sin(angleB), weight);
    const double direction = std::atan2(directionV, directionU);
    // Tint moves the white along the isotemperature line, by 1 / 3000 for each unit. A tint of 10
    // is a step of 0.0033.
    const double u = std::lerp(a.u, b.u, weight) - tint / 3000 * std::cos(direction);
    const double v = std::lerp(a.v, b.v, weight) - tint / 3000 * std::sin(direction);
    const double x = 3 * u / (2 * u - 8 * v + 4);
    const double y = 2 * v / (2 * u - 8 * v + 4);
    // If x + y reached 1, Z would be zero or negative. A sum of 1.25 is scaled by about 0.8.
    const double scale = std::min(1.0, 0.999999 / (x + y));
    return xyz(x * scale, y * scale);
}

Vector cameraResponse(const IlluminantCalibration& illuminants, double kelvin, const Vector& xyz)
{
    const auto& range = illuminants.calibrationKelvin;
    return interpolate(illuminants, illuminants.colourMatrix, std::clamp<double>(kelvin, range[0], range[1])) * xyz;
}

Vector whiteBalanceGains(const IlluminantCalibration& illuminants, double kelvin, double tint)
{
    const Vector neutral = cameraResponse(illuminants, kelvin, whiteXyz(kelvin, tint));
    // This is the greatest channel, found through ratios to green. A neutral of (0.5, 1, 0.8)
    // gives gains of (2, 1, 1.25) times gainScale.
    const double greatest = std::max({neutral[0] / neutral[1], 1.0, neutral[2] / neutral[1]}) * neutral[1];
    Vector gains;
    for (int i = 0; i < 3; ++i) gains[i] = illuminants.gainScale * greatest / neutral[i];
    return gains;
}

Matrix rgbToXyz(const GamutChromaticities& gamut)
{
    const Vector red = xyz(gamut.red.x, gamut.red.y);
    const Vector green = xyz(gamut.green.x, gamut.green.y);
    const Vector blue = xyz(gamut.blue.x, gamut.blue.y);
    Matrix primaries;
    for (int i = 0; i < 3; ++i) primaries[i] = {red[i], green[i], blue[i]};
    // The primaries are scaled so that RGB of (1, 1, 1) adds up to the gamut's white.
    const Vector scale = inverse(primaries) * whiteOf(gamut);
    for (Vector& row : primaries)
        for (int i = 0; i < 3; ++i) row[i] *= scale[i];
    return primaries;
}

Matrix colourMatrix(const IlluminantCalibration& illuminants, double kelvin, uint32_t gamut)
{
    const auto& range = illuminants.matrixKelvin;
    Matrix matrix = interpolate(illuminants, illuminants.forwardMatrix, std::clamp<double>(kelvin, range[0], range[1]));
    const GamutChromaticities& output = gamutChromaticityTable[gamut];
    const GamutChromaticities& rec709 = gamutChromaticityTable[rec709Gamut];
    // The forward matrices lead to XYZ under the white of Rec.709, so a gamut with another white
    // is adapted before its primaries come in. Gamuts 7 and 8 stay in XYZ.
    if (output.white != rec709.white) matrix = adaptation(whiteOf(rec709), whiteOf(output)) * matrix;
    return gamut == 7 || gamut == 8 ? matrix : inverse(rgbToXyz(output)) * matrix;
}

double colourError(const IlluminantCalibration& illuminants)
{
    const GamutChromaticities& rec709 = gamutChromaticityTable[rec709Gamut];
    double sum = 0;
    for (const double kelvin : illuminants.calibrationKelvin) {
        const Vector white = whiteXyz(kelvin, 0);
        const Vector neutral = cameraResponse(illuminants, kelvin, white);
        const Matrix toLight = adaptation(whiteOf(rec709), white) * rgbToXyz(rec709);
        const Matrix toPicture = colourMatrix(illuminants, kelvin, rec709Gamut);
        for (const Vector& primary : Matrix{{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}}) {
            Vector seen = cameraResponse(illuminants, kelvin, toLight * primary);
            // Dividing by the response to white is the white balance that the matrix expects of
            // its input.
            for (int i = 0; i < 3; ++i) seen[i] /= neutral[i];
            const Vector shown = toPicture * seen;
            for (int i = 0; i < 3; ++i) sum += std::pow(shown[i] - primary[i], 2);
        }
    }
    // Two lights and three primaries make six errors, so this is their root mean square length. If
    // each is 0.01 long, the result is 0.01.
    return std::sqrt(sum / 6);
}

} // namespace zelk::reference
