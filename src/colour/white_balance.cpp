/*
 * Works out white balance gains and the matrix from camera colours to an output gamut. For the
 * gains, temperature and tint become a chromaticity, the camera's matrix predicts its response to
 * that white, and the gains even the response out. The colour matrix starts from the forward
 * matrix, adapts the white point where the gamut needs it and ends with the conversion from XYZ to
 * RGB. Both paths blend the two matrices of the calibration by temperature.
 */
#include "colour/white_balance.h"

#include <algorithm>
#include <cmath>

namespace zelk {
namespace {

constexpr Chromaticity d65 = {0.312717f, 0.3290312f};
// This is xyzToCone applied to the XYZ of d65, so it must change with either of them.
constexpr Vector3 d65ConeResponse = {0.94924355f, 1.035428f, 1.0871851f};

// The CAT02 transform from XYZ to cone responses.
constexpr Matrix3 xyzToCone = {0.7328f, 0.4296f, -0.1624f, -0.7036f, 1.6975f, 0.0061f, 0.0030f, 0.0136f, 0.9834f};
// The inverse of xyzToCone. The two must change together.
constexpr Matrix3 coneToXyz = {1.0961238f, -0.27886903f, 0.18274519f, 0.45436907f, 0.4735332f, 0.072097816f,
    -0.00962761f, -0.0056980313f, 1.0153257f};

// The result has Y = 1.
Vector3 toXyz(Chromaticity c)
{
    // The y of the chromaticity must not be 0.
    return {c.x / c.y, 1, (1 - c.x - c.y) / c.y};
}

// Interpolates the matrix for a temperature between the two of the calibration, or extrapolates it beyond them.
Matrix3 interpolate(const std::array<Matrix3, 2>& matrices, const std::array<uint16_t, 2>& kelvins, float kelvin)
{
    // The blend is linear in mired, not in kelvin. Between 2500 K (400 mired) and 5000 K (200
    // mired), 4000 K is 250 mired, so the first matrix gets a weight of 0.25. The two temperatures
    // must differ.
    const auto mired = [](float value) { return 1e6f / value; };
    const float weight = (mired(kelvin) - mired(kelvins[1])) / (mired(kelvins[0]) - mired(kelvins[1]));
    Matrix3 result;
    for (size_t i = 0; i < result.size(); ++i) result[i] = weight * matrices[0][i] + (1 - weight) * matrices[1][i];
    return result;
}

float limitTo(const std::array<uint16_t, 2>& range, uint32_t kelvin)
{
    return float(std::clamp<uint32_t>(kelvin, range[0], range[1]));
}

std::optional<Matrix3> invert(const Matrix3& m)
{
    // The cofactors are already transposed, so dividing them by the determinant gives the inverse.
    // That is why the determinant takes elements 0, 3 and 6 for the first row.
    const Matrix3 cofactors = {m[4] * m[8] - m[5] * m[7], m[2] * m[7] - m[1] * m[8], m[1] * m[5] - m[2] * m[4],
        m[5] * m[6] - m[3] * m[8], m[0] * m[8] - m[2] * m[6], m[2] * m[3] - m[0] * m[5], m[3] * m[7] - m[4] * m[6],
        m[1] * m[6] - m[0] * m[7], m[0] * m[4] - m[1] * m[3]};
    const float determinant = m[0] * cofactors[0] + m[1] * cofactors[3] + m[2] * cofactors[6];
    // A matrix this close to singular would give huge, useless values.
    if (std::fabs(determinant) <= 1e-5f) return std::nullopt;
    Matrix3 inverse;
    std::ranges::transform(cofactors, inverse.begin(), [&](float value) { return value / determinant; });
    return inverse;
}

constexpr Matrix3 diagonal(const Vector3& v)
{
    return {v[0], 0, 0, 0, v[1], 0, 0, 0, v[2]};
}

// Returns the matrix from D65 to another white point.
Matrix3 adaptationMatrix(Chromaticity white)
{
    // White is scaled separately in each cone channel: D65 gives exactly the reference response,
    // and the gains turn that into the response of the new white.
    Vector3 gains = xyzToCone * toXyz(white);
    for (int i = 0; i < 3; ++i) gains[i] /= d65ConeResponse[i];
    return coneToXyz * diagonal(gains) * xyzToCone;
}

} // namespace

// Published by Robertson. Many prints have a wrong u at 325 mired, 0.24702.
constinit const std::array<IsotemperatureLine, 31> robertsonIsotemperatureTable = {{
    {0, 0.18006, 0.26352, -0.24341},
    {10, 0.18066, 0.26589, -0.25479},
    {20, 0.18133, 0.26846, -0.26876},
    {30, 0.18208, 0.27119, -0.28539},
    {40, 0.18293, 0.27407, -0.30470},
    {50, 0.18388, 0.27709, -0.32675},
    {60, 0.18494, 0.28021, -0.35156},
    {70, 0.18611, 0.28342, -0.37915},
    {80, 0.18740, 0.28668, -0.40955},
    {90, 0.18880, 0.28997, -0.44278},
    {100, 0.19032, 0.29326, -0.47888},
    {125, 0.19462, 0.30141, -0.58204},
    {150, 0.19962, 0.30921, -0.70471},
    {175, 0.20525, 0.31647, -0.84901},
    {200, 0.21142, 0.32312, -1.0182},
    {225, 0.21807, 0.32909, -1.2168},
    {250, 0.22511, 0.33439, -1.4512},
    {275, 0.23247, 0.33904, -1.7298},
    {300, 0.24010, 0.34308, -2.0637},
    {325, 0.24792, 0.34655, -2.4681},
    {350, 0.25591, 0.34951, -2.9641},
    {375, 0.26400, 0.35200, -3.5814},
    {400, 0.27218, 0.35407, -4.3633},
    {425, 0.28039, 0.35577, -5.3762},
    {450, 0.28863, 0.35714, -6.7262},
    {475, 0.29685, 0.35823, -8.5955},
    {500, 0.30505, 0.35907, -11.324},
    {525, 0.31320, 0.35968, -15.628},
    {550, 0.32129, 0.36011, -23.325},
    {575, 0.32931, 0.36038, -40.770},
    {600, 0.33724, 0.36051, -116.45},
}};

// The two XYZ spaces have each other's white point. Leave it so, since stored pictures rely on it.
constinit const std::array<GamutChromaticities, gamutNames.size()> gamutChromaticityTable = {{
    {{0.7177215f, 0.3171181f}, {0.228041f, 0.861569f}, {0.1005841f, -0.0820452f}, d65},
    {{0.64f, 0.33f}, {0.3f, 0.6f}, {0.15f, 0.06f}, d65},
    {{0.708f, 0.292f}, {0.17f, 0.797f}, {0.131f, 0.046f}, d65},
    {{0.68f, 0.32f}, {0.265f, 0.69f}, {0.15f, 0.06f}, d65},
    {{0.68f, 0.32f}, {0.265f, 0.69f}, {0.15f, 0.06f}, {0.314f, 0.351f}},
    {{0.7347f, 0.2653f}, {0, 1}, {0.0001f, -0.077f}, {0.32168f, 0.33767f}},
    {{0.713f, 0.293f}, {0.165f, 0.83f}, {0.128f, 0.044f}, {0.32168f, 0.33767f}},
    {{1, 0}, {0, 1}, {0, 0}, {0.34567f, 0.3585f}},
    {{1, 0}, {0, 1}, {0, 0}, d65},
    {{0.73f, 0.28f}, {0.165f, 0.84f}, {0.1f, -0.03f}, d65},
    {{0.74f, 0.27f}, {0.17f, 1.14f}, {0.08f, -0.1f}, d65},
    {{0.684f, 0.313f}, {0.221f, 0.848f}, {0.0861f, -0.102f}, d65},
    {{0.8f, 0.313f}, {0.1682f, 0.9877f}, {0.079f, -0.1155f}, d65},
    {{0.7347f, 0.2653f}, {0.1424f, 0.8576f}, {0.0991f, -0.0308f}, d65},
}};

Chromaticity kelvinTintToXy(uint32_t kelvin, int32_t tint)
{
    // The temperature must not be 0.
    const float mired = 1e6f / float(kelvin);
    // Finds the pair of lines around the temperature. The search stops at the last pair, so
    // anything above 600 mired, below about 1667 K, is extrapolated from it.
    auto line = robertsonIsotemperatureTable.begin();
    while (line != robertsonIsotemperatureTable.end() - 2 && !(mired < line[1].mired)) ++line;
    // The weight of the first line. For 6500 K, about 153.8 mired, the pair is 150 and 175 and the
    // weight about 0.85.
    const float weight = (line[1].mired - mired) / (line[1].mired - line[0].mired);
    const auto blend = [&](float first, float second) { return weight * first + (1 - weight) * second; };

    const auto lengthOf = [](float slope) { return std::sqrt(1 + slope * slope); };
    const float length0 = lengthOf(line[0].slope);
    const float length1 = lengthOf(line[1].slope);
    // Unit vectors along the two lines are blended, since the slopes themselves grow very steep
    // towards the end of the table.
    const float directionU = blend(1 / length0, 1 / length1);
    const float directionV = blend(line[0].slope / length0, line[1].slope / length1);
    // A tint of 150 moves the point by 0.05 in u and v. Dividing by the length is needed because a
    // blend of two unit vectors is shorter than 1. The slopes are negative, so a positive tint
    // lowers u and raises v.
    const float offset = float(tint) / -3000 / std::hypot(directionU, directionV);

    const float u = blend(line[0].u, line[1].u) + offset * directionU;
    const float v = blend(line[0].v, line[1].v) + offset * directionV;
    // Converts CIE 1960 u and v to x and y. 5000 K without tint has u 0.21142 and v 0.32312, so
    // the divisor is 0.91894 and the result about (0.345, 0.352).
    const float divisor = u - 4 * v + 2;
    return {1.5f * u / divisor, v / divisor};
}

Vector3 computeWhiteBalanceGains(const CameraCalibration& calibration, uint32_t kelvin, int32_t tint)
{
    const IlluminantCalibration& illuminants = *calibration.record->illuminants;
    Chromaticity white = kelvinTintToXy(kelvin, tint);
    constexpr float triangleEdge = 0.999999f; // beyond it, Z is negative
    const float sum = white.x + white.y;
    // Scaling both coordinates keeps their ratio.
    if (sum > triangleEdge) white = {white.x * triangleEdge / sum, white.y * triangleEdge / sum};

    // Only the choice of matrix is limited to the calibrated range. The white point keeps the
    // requested temperature.
    const float limited = limitTo(illuminants.calibrationKelvin, kelvin);
    const Vector3 neutral =
        interpolate(illuminants.colourMatrix, illuminants.calibrationKelvin, limited) * toXyz(white);
    // A response of {1.25, 1, 0.5} gives gains {0.8, 1, 2}. Dividing by the smallest makes them
    // {1, 1.25, 2.5} times the gain scale, so no gain is below that scale.
    Vector3 gains = {neutral[1] / neutral[0], 1, neutral[1] / neutral[2]};
    const float smallest = std::ranges::min(gains);
    for (float& gain : gains) gain *= illuminants.gainScale / smallest;
    return gains;
}

std::optional<Matrix3> xyzToRgbFromChromaticities(const GamutChromaticities& gamut)
{
    const Vector3 red = toXyz(gamut.red);
    const Vector3 green = toXyz(gamut.green);
    const Vector3 blue = toXyz(gamut.blue);
    // The columns are the primaries, each with Y = 1.
    const Matrix3 primaries = {red[0], green[0], blue[0], red[1], green[1], blue[1], red[2], green[2], blue[2]};
    const auto inverse = invert(primaries);
    if (!inverse) return std::nullopt;
    // The inner product tells how much of each primary adds up to white. With the columns scaled
    // by that, the inverse maps the gamut's white to {1, 1, 1}.
    return invert(primaries * diagonal(*inverse * toXyz(gamut.white)));
}

std::optional<Matrix3> buildColourMatrix(const CameraCalibration& calibration, uint32_t kelvin, uint32_t gamut)
{
    const uint16_t version = calibration.record->data->version;
    if ((version != 4 && version != 5) || gamut >= gamutChromaticityTable.size()) return std::nullopt;
    const GamutChromaticities& chromaticities = gamutChromaticityTable[gamut];

    const IlluminantCalibration& illuminants = *calibration.record->illuminants;
    // The limits here are the matrix's own range, so the blend may go beyond the two calibrated
    // temperatures.
    const float limited = limitTo(illuminants.matrixKelvin, kelvin);
    Matrix3 matrix = interpolate(illuminants.forwardMatrix, illuminants.calibrationKelvin, limited);
    // The exact comparison works because the D65 rows of the table use this same constant.
    if (chromaticities.white != d65) matrix = adaptationMatrix(chromaticities.white) * matrix;
    // XYZ is the wanted output already. Its primaries include y = 0, which toXyz can't divide by,
    // so this return must come first.
    if (gamut == xyzD65Gamut || gamut == xyzD50Gamut) return matrix;
    const auto xyzToRgb = xyzToRgbFromChromaticities(chromaticities);
    if (!xyzToRgb) return std::nullopt;
    return *xyzToRgb * matrix;
}

Matrix3 desaturationMatrix(float saturation)
{
    // Each row adds up to 1, so greys stay as they are. A saturation of 0.7 gives 0.8 on the
    // diagonal and 0.1 elsewhere, and 1 gives the identity.
    const float own = (2 * saturation + 1) / 3;
    const float other = (1 - saturation) / 3;
    return {own, other, other, other, own, other, other, other, own};
}

} // namespace zelk
