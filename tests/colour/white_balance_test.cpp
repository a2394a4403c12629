/*
 * Compares white balance gains, colour matrices and the gamut table with the functions in
 * zelk::reference or with published figures. The first test checks the table of isotemperature
 * lines, from which a temperature and tint become a chromaticity. The next follows such a white
 * through the camera's response and expects the gains to make it neutral. The gamut tests then
 * check the primaries by their luminances, the matrices from camera to gamut, and the refusal of
 * primaries that allow no matrix.
 */
#include "colour/white_balance.h"
#include "reference_colours.h"

#include <algorithm>
#include <gtest/gtest.h>

namespace zelk {
namespace {

// Krystek's approximation of the black-body locus holds from 1000 to 15000 K.
TEST(WhiteBalance, FollowsTheBlackBodies)
{
    // The table counts in mireds, a million divided by the temperature. Lines under about 66.7
    // mired lie above 15000 K and are passed over, as would be a line at 0 mired, whose
    // temperature is infinite.
    for (const IsotemperatureLine& line : robertsonIsotemperatureTable) {
        const double t = 1e6 / line.mired;
        if (t > 15000) continue;
        const double u =
            (0.860117757 + 1.54118254e-4 * t + 1.28641212e-7 * t * t) / (1 + 8.42420235e-4 * t + 7.08145163e-7 * t * t);
        const double v =
            (0.317398726 + 4.22806245e-5 * t + 4.20481691e-8 * t * t) / (1 - 2.89741816e-5 * t + 1.61456053e-7 * t * t);
        EXPECT_NEAR(line.u, u, 2e-4) << t;
        EXPECT_NEAR(line.v, v, 2e-4) << t;
    }
    const Chromaticity white = kelvinTintToXy(10000, 0); // a temperature that has a line of its own in the table
    // Turns the u and v of the 100 mired line into x and y. The divisor is 2.03456, so x is about
    // 0.28063 and y about 0.28828.
    EXPECT_NEAR(white.x, 3 * 0.19032 / (2 * 0.19032 - 8 * 0.29326 + 4), 1e-6);
    EXPECT_NEAR(white.y, 2 * 0.29326 / (2 * 0.19032 - 8 * 0.29326 + 4), 1e-6);
}

TEST(WhiteBalance, MakesItsWhiteNeutral)
{
    for (uint32_t model : {2, 6, 29}) // each has another gainScale
        for (uint32_t kelvin = 2000; kelvin <= 50000; kelvin += kelvin / 16)
            for (int32_t tint = -150; tint <= 150; tint += 25) {
                SCOPED_TRACE(testing::Message() << "model " << model << ' ' << kelvin << " K " << tint);
                const CameraCalibration calibration = findCameraCalibration(model, 1, 5);
                const IlluminantCalibration& illuminants = *calibration.record->illuminants;
                const Vector3 gains = computeWhiteBalanceGains(calibration, kelvin, tint);
                const auto expected = reference::whiteBalanceGains(illuminants, kelvin, tint);
                const auto seen = reference::cameraResponse(illuminants, kelvin, reference::whiteXyz(kelvin, tint));
                for (int i = 0; i < 3; ++i) {
                    EXPECT_NEAR(gains[i] / expected[i], 1, 1e-5);
                    // A neutral white has the same product of gain and response in all three
                    // channels. Green is the measure for the others.
                    EXPECT_NEAR(gains[i] * seen[i] / (gains[1] * seen[1]), 1, 1e-5);
                }
                // The gains are scaled so that the least of them is the model's gainScale.
                EXPECT_FLOAT_EQ(std::ranges::min(gains), illuminants.gainScale);
            }
}

TEST(Gamuts, HaveTheirPublishedLuminances)
{
    struct Case {
        uint32_t gamut;
        reference::Vector luminance;
    };
    const Case cases[] = {{1, {0.2126, 0.7152, 0.0722}}, {2, {0.2627, 0.6780, 0.0593}}, {3, {0.2290, 0.6917, 0.0793}},
        {4, {0.2095, 0.7216, 0.0689}}, {5, {0.3440, 0.7282, -0.0721}}, {6, {0.2722, 0.6741, 0.0537}},
        {9, {0.2607, 0.7749, -0.0356}}, {10, {0.2612, 0.8696, -0.1309}}, {11, {0.2920, 0.8238, -0.1158}},
        {13, {0.2545, 0.7815, -0.0360}}};
    for (const Case& c : cases)
        for (int i = 0; i < 3; ++i)
            EXPECT_NEAR(reference::rgbToXyz(gamutChromaticityTable[c.gamut])[1][i], c.luminance[i], 1.5e-4)
                << gamutNames[c.gamut];
}

TEST(Gamuts, AreReachedFromEveryCamera)
{
    for (uint32_t model : {2, 29}) // their matrices differ
        for (uint32_t kelvin : {0, 2000, 2760, 2800, 3200, 4100, 5600, 6500, 7400, 50000})
            for (uint32_t gamut = 0; gamut < gamutNames.size(); ++gamut) {
                SCOPED_TRACE(testing::Message() << "model " << model << ' ' << kelvin << " K " << gamutNames[gamut]);
                const CameraCalibration calibration = findCameraCalibration(model, 1, 5);
                const auto matrix = buildColourMatrix(calibration, kelvin, gamut);
                ASSERT_TRUE(matrix);
                const auto expected = reference::colourMatrix(*calibration.record->illuminants, kelvin, gamut);
                for (int i = 0; i < 9; ++i) EXPECT_NEAR((*matrix)[i], expected[i / 3][i % 3], 1e-5) << i;
                // Equal camera channels must stay neutral, so an RGB gamut gives 1, 1, 1. Gamuts 7
                // and 8 are XYZ and give the X of their white with a Y of 1.
                const Vector3 white = *matrix * Vector3{1, 1, 1};
                const bool xyz = gamut == 7 || gamut == 8;
                EXPECT_NEAR(white[0], !xyz ? 1 : gamut == 7 ? 0.96421 : 0.95042, 1e-4);
                EXPECT_NEAR(white[1], 1, 1e-5);
            }
    // The number of gamuts is the first index past the last one.
    EXPECT_FALSE(buildColourMatrix(findCameraCalibration(29, 1, 5), 5600, gamutNames.size()));
}

TEST(Gamuts, AreRefusedWhenDegenerate)
{
    // Primaries on one line span no triangle, and a white that equals red leaves green and blue
    // with no share. Either way the matrix has no inverse.
    const Chromaticity white = {0.3127f, 0.329f};
    EXPECT_FALSE(xyzToRgbFromChromaticities({{0.3f, 0.3f}, {0.4f, 0.4f}, {0.5f, 0.5f}, white})) << "on one line";
    EXPECT_FALSE(xyzToRgbFromChromaticities({{0.64f, 0.33f}, {0.3f, 0.6f}, {0.15f, 0.06f}, {0.64f, 0.33f}}))
        << "white on red";
}

} // namespace
} // namespace zelk
