// Checks the blocks of parameters for all cameras, gammas and gamuts, and for values that no camera would write.

#include "colour/calibration_data.h"
#include "colour/camera_calibration.h"
#include "colour/names.h"
#include "colour/output_lut.h"
#include "colour/processing_parameters.h"
#include "reference_colours.h"
#include "reference_curves.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <gtest/gtest.h>
#include <memory>
#include <set>
#include <vector>

namespace zelk {
namespace {

// Builds parameter blocks from processing keys and compares them with double-precision reference
// formulas, fields of the calibration records or fixed numbers. Camera ties a table, a variant row
// and a record together and turns them into a key that the build accepts, and allCameras lists
// these combinations for the tests that sweep the tables. The fixture keeps one block that a
// further build writes over, so results have to be checked before the next build. holdsCurve
// compares the output table and also reads the block's saturation, so it needs the same key and
// data that filled the table.
constexpr ToneCurveValues someToneCurve = {1.3f, 1.2f, 0.45f, 0.7f, 1.4f, 0.01f, 0.98f};

// The pointers own nothing. The row has to belong to the table and the record to the row, or the
// key describes no real camera.
struct Camera {
    const CameraCalibrationTable* table;
    const CalibrationVariantRow* row;
    const ColourScienceRecord* record;

    ProcessingKey key(const IsoEntry& iso) const
    {
        ProcessingKey key;
        key.cameraModelId = table->modelId;
        key.calibrationVariant = row->variantNumber;
        key.colourScienceGeneration = record->generation;
        key.whiteBalanceKelvin = key.asShotKelvin = 5600;
        key.iso = iso.iso;
        // A finite positive gain has to be one that the camera offers, so it comes from the table.
        // It need not be the one for the key's ISO.
        key.analogGain = analogGainOf(*table, iso);
        key.toneCurve = someToneCurve;
        return key;
    }
};

std::vector<Camera> allCameras()
{
    std::vector<Camera> cameras;
    // The loops bind references because the addresses are kept. Copies would leave dangling
    // pointers in the list.
    for (const CameraCalibrationTable& table : cameraCalibrationTables)
        for (const CalibrationVariantRow& row : table.variantRows)
            for (const ColourScienceRecord& record : row.records) cameras.push_back({&table, &row, &record});
    return cameras;
}

class ProcessingParametersTest : public testing::Test {
protected:
    // GoogleTest makes a new fixture for each test, so no values carry over from one test to
    // another.
    std::unique_ptr<ProcessingParameters> parameters = std::make_unique<ProcessingParameters>();

    bool build(const ProcessingKey& key) { return buildProcessingParameters(*parameters, key); }
};

TEST_F(ProcessingParametersTest, HoldTheMatrixOfEveryCameraAndGamut)
{
    // Without a lower bound, an empty table would let the loop below pass with nothing checked.
    ASSERT_GE(allCameras().size(), 92u);
    for (const Camera& camera : allCameras()) {
        const IsoTable& isoTable = camera.table->isoTables.back();
        ProcessingKey key = camera.key(isoTable[isoTable.size() / 2]);
        for (key.gamma = filmGamma; key.gamma <= videoGamma; ++key.gamma) { // only video changes a matrix
            for (key.gamut = 0; key.gamut < gamutNames.size(); ++key.gamut) {
                ASSERT_TRUE(build(key)) << key.cameraModelId << ' ' << key.gamma << ' ' << key.gamut;
                EXPECT_EQ(parameters->gamut, key.gamut);
                // Generation 5 video in gamut 0 uses the matrix of gamut 1, although the block
                // still reports gamut 0. Other combinations use the matrix of their own gamut.
                const bool video = camera.record->generation == 5 && key.gamma == 1 && key.gamut == 0;
                const auto matrix =
                    reference::colourMatrix(*camera.record->illuminants, key.whiteBalanceKelvin, video ? 1 : key.gamut);
                // The block's matrix is flat, row by row, so i = 5 is compared with row 1, column
                // 2.
                for (int i = 0; i < 9; ++i)
                    ASSERT_NEAR(parameters->colourMatrix[i], matrix[i / 3][i % 3], 1e-5)
                        << key.cameraModelId << ' ' << key.gamma << ' ' << key.gamut;
            }
        }
    }
}

// Compares every entry of the output table with the definition of the key's gamma.
testing::AssertionResult holdsCurve(const ProcessingParameters& parameters, const ColourScienceData& data,
    const ProcessingKey& key, int headroom, uint32_t iso)
{
    // This maps codes above black to scene light. The middle grey code gives 0.18 at the ISO of
    // the first level; one stop more and twice the ISO make it 2 * 0.18 * 2 = 0.72.
    const double scale = std::exp2(double(key.exposure)) * 0.18 * iso / data.isoLevels[0].iso /
                         (data.isoLevels[0].middleGreyCode - data.outputBlackLevel);
    const bool videoRange = key.gamma >= 1 && key.gamma <= 3 && parameters.saturation != 1;
    const auto curve = reference::gammaCurve(data, key, iso);
    for (size_t i = 0; i < outputLutSize; ++i) {
        // Entry i stands for code headroom * i, so entry 100 means code 800 at a headroom of 8.
        // Entries below black give negative light, which the curves have to accept.
        double expected = curve(scale * (headroom * double(i) - data.outputBlackLevel));
        if (videoRange) expected = (16 + 219 * expected) / 255;
        // The tolerance is absolute up to 1 and relative above it: 1e-5 at 0.5, but 5e-4 at 50. A
        // NaN compares false, so it is reported as a failure.
        if (std::fabs(parameters.outputLut[i] - expected) <= 1e-5 * std::max(1.0, std::fabs(expected))) continue;
        return testing::AssertionFailure()
               << gammaNames[key.gamma] << " of generation " << data.version << " at " << key.exposure
               << " stops, entry " << i << ": " << parameters.outputLut[i] << " for " << expected;
    }
    return testing::AssertionSuccess();
}

TEST_F(ProcessingParametersTest, HoldExactCurves)
{
    std::set<const ColourScienceData*> seen;
    for (const Camera& camera : allCameras()) {
        const ColourScienceData& data = *camera.record->data;
        // Records are told apart by address, so data shared by several cameras is checked once.
        // The size of the set then serves as a counter that varies the settings below.
        if (!seen.insert(&data).second) continue;
        const IsoEntry& iso = camera.table->isoTables.front().back();
        const IsoLevelEntry& level = data.isoLevels[iso.isoLevelIndex];
        ProcessingKey key = camera.key(iso);
        for (key.gamma = 0; key.gamma < gammaNames.size(); ++key.gamma) {
            // Exposures lie between -4.25 and 3.75 in steps of one stop. The first record gets 1 -
            // 4.25 = -3.25 for gamma 0.
            key.exposure = float((seen.size() + key.gamma) % 9) - 4.25f;
            // This setting and the next change at different rates, so seven records meet all four
            // combinations: record 1 has neither, 2 and 3 recovery, 4 and 5 video black, 6 and 7
            // both.
            key.highlightRecovery = seen.size() / 2 % 2;
            key.videoBlackLevel = seen.size() / 4 % 2;
            ASSERT_TRUE(build(key));
            // The key holds only a request, which some cameras cannot meet. The block tells which
            // spacing its table has.
            const int headroom = parameters->highlightRecoveryActive ? 8 : 1;
            ASSERT_TRUE(holdsCurve(*parameters, data, key, headroom, level.iso)) << "model " << key.cameraModelId;
        }
    }
}

// These three decide which entries lie at black and where the pieces of a curve meet.
TEST_F(ProcessingParametersTest, HoldExactCurvesAtAnyExposureBlackLevelAndHeadroom)
{
    // This is a copy, so changing the black level below leaves the shared calibration data as it
    // is.
    ColourScienceData data = *findCameraCalibration(29, 1, 5).record->data;
    constexpr uint32_t iso = 400;
    ProcessingKey key;
    key.toneCurve = someToneCurve;
    // buildOutputLut is called without a full build, so saturation is set by hand. With 1,
    // holdsCurve expects gammas 1 to 3 on the full range.
    parameters->saturation = 1;
    // With black at 0 no entry is negative. With 512, black falls exactly on entry 512 at a
    // headroom of 1 and on entry 64 at 8.
    for (int32_t black : {0, 128, 512})
        for (int headroom : {1, 8})
            for (float exposure : {-5.0f, -2.46f, 0.0f, 1.37f, 5.0f})
                for (key.gamma = 0; key.gamma < gammaNames.size(); ++key.gamma) {
                    data.outputBlackLevel = black;
                    key.exposure = exposure;
                    ASSERT_TRUE(buildOutputLut(*parameters, data, key, headroom, iso));
                    EXPECT_TRUE(holdsCurve(*parameters, data, key, headroom, iso))
                        << "black " << black << ", headroom " << headroom;
                }
}

TEST(FilmCurve, FitsTheCamerasInputs)
{
    ColourScienceData data = *findCameraCalibration(29, 1, 4).record->data;
    data.filmWhiteCode = 940;
    data.filmReferenceIso = 400;
    data.filmIsoExponent = 0.15f;
    data.filmMiddleGreyCode = 400;
    data.filmClipExposure = 3.78308f;
    struct Case {
        uint32_t iso;
        std::array<double, 5> expected;
    };
    // At the reference ISO of 400 the log slope is the plain fit. ISO 100 multiplies it by (400 /
    // 100)^0.15 = 1.2311, which turns 0.306508 into 0.377356. The black code is 128 / 1024 = 0.125
    // at both.
    for (const Case& c : {Case{400, {0.125, 0.728212, 0.306508, 0.155019, 0.371441}},
             Case{100, {0.125, 0.601305, 0.377356, 0.244769, 0.354743}}}) {
        const FilmCurve film = fitFilmCurve(data, 128, c.iso);
        const std::array<double, 5> fitted = {
            film.blackCode, film.linearSlope, film.logSlope, film.logInputOffset, film.logOutputOffset};
        for (int i = 0; i < 5; ++i) EXPECT_NEAR(fitted[i], c.expected[i], 1e-6) << c.iso << ' ' << i;
    }
}

// The codes of a grey card follow from the definitions of the gammas. Video of generation 4 is on the video range.
TEST_F(ProcessingParametersTest, PutGreyWhereItsGammaHasIt)
{
    // Rows are gammas, columns generations 4 and 5. In row 1, generation 4 gives 0.4090 for a grey
    // of 0.18, and the video range turns that into (16 + 219 * 0.4090) / 255 = 0.4140. The loop
    // skips rows 2 and 3, so their zeros are not read.
    const double expected[gammaNames.size()][2] = {{0.3818, 0.3835}, {0.4140, 0.4034}, {0, 0}, {0, 0}, {0.18, 0.18},
        {0.2121, 0.2121}, {0.2573, 0.2573}, {0.4090, 0.4090}, {0.4136, 0.4136}, {0.4233, 0.4233}, {0.3878, 0.3878},
        {0.3910, 0.3910}, {0.3637, 0.3637}, {0.3360, 0.3360}, {0.4353, 0.4353}, {0.2784, 0.2784}};
    for (uint16_t generation : {4, 5}) {
        const CameraCalibration calibration = findCameraCalibration(29, 1, generation);
        const Camera camera = {calibration.table, calibration.variantRow, calibration.record};
        ProcessingKey key = camera.key(camera.table->isoTables[0][0]);
        const double grey = camera.record->data->isoLevels[0].middleGreyCode;
        for (key.gamma = 0; key.gamma < gammaNames.size(); ++key.gamma) {
            if (key.gamma == 2 || key.gamma == 3) continue;
            ASSERT_TRUE(build(key));
            const auto entry = size_t(grey);
            // Grey may lie between two codes: 1000.25 would take a quarter of entry 1001 and the
            // rest of entry 1000. Using the code as an index needs a headroom of 1.
            const double code =
                std::lerp(parameters->outputLut[entry], parameters->outputLut[entry + 1], grey - double(entry));
            EXPECT_NEAR(code, expected[key.gamma][generation - 4], 1e-4) << generation << ' ' << gammaNames[key.gamma];
        }
    }
}

TEST_F(ProcessingParametersTest, HoldTheCamerasLevels)
{
    const CameraCalibration calibration = findCameraCalibration(29, 1, 4);
    const Camera camera = {calibration.table, calibration.variantRow, calibration.record};
    const ColourScienceData& data = *camera.record->data;
    const IsoEntry& iso = *findIsoEntry(*camera.table, 8000);
    const AnalogGainEntry& gain = data.analogGains[iso.analogGainIndex];
    ASSERT_TRUE(build(camera.key(iso)));
    EXPECT_EQ(parameters->inputBlackLevel, 512);
    EXPECT_EQ(parameters->outputBlackLevel, 1024);
    EXPECT_EQ(parameters->clipLevel, data.clipLevel);
    EXPECT_EQ(parameters->reconstructionMode, data.reconstructionMode);
    EXPECT_EQ(parameters->reconstructionLevel, int32_t(gain.reconstructionLevel));
    EXPECT_EQ(parameters->curveLinearSlope, gain.curveLinearSlope);
    EXPECT_EQ(parameters->curveLinearOffset, gain.curveLinearOffset);
    EXPECT_EQ(parameters->curveQuadratic2, gain.curveQuadratic2);
    EXPECT_EQ(parameters->curveQuadratic1, gain.curveQuadratic1);
    EXPECT_EQ(parameters->curveQuadratic0, gain.curveQuadratic0);
    EXPECT_EQ(parameters->curveThreshold, 96);
    EXPECT_NEAR(parameters->curveValueAtThreshold, 512, 0.01);
    EXPECT_EQ(parameters->isoCurveValue, gain.isoCurveValue);
    // The block holds three times the record's level, so 1000 would become 3000.
    EXPECT_EQ(parameters->gamutMeasureLevel, 3 * data.gamutMeasureLevel);
    EXPECT_EQ(parameters->colourTableVersion, 4);
    EXPECT_FALSE(parameters->chromaRollOffActive);
}

TEST_F(ProcessingParametersTest, RecoverHighlightsWhereTheCameraCan)
{
    struct Case {
        uint32_t model;
        uint16_t wanted;
        bool active;
    };
    // Model 7 is asked for recovery and does not offer it. The build still succeeds, with the
    // plain headroom.
    for (const Case& c : {Case{29, 0, false}, Case{29, 1, true}, Case{7, 1, false}}) {
        ProcessingKey key;
        key.cameraModelId = c.model;
        key.iso = 800;
        key.highlightRecovery = c.wanted;
        ASSERT_TRUE(build(key));
        EXPECT_EQ(parameters->highlightRecoveryActive, c.active);
        // The scale is 2 to the power of minus the shift: 1 / 16 for 4 and 1 / 2 for 1. Their
        // ratio is the headroom of 8 used for the output table.
        EXPECT_EQ(parameters->headroomScale, c.active ? 0.0625f : 0.5f);
        EXPECT_EQ(parameters->headroomShift, c.active ? 4u : 1u);
    }
}

TEST_F(ProcessingParametersTest, CompressTheGamutOnRequest)
{
    struct Case {
        int32_t setting;
        uint16_t generation;
        bool active;
    };
    // A setting of -1 leaves the choice to the generation, which is off in 4 and on in 5.
    for (const Case& c :
        {Case{1, 4, true}, Case{-1, 4, false}, Case{-1, 5, true}, Case{0, 5, false}, Case{2, 5, false}}) {
        SCOPED_TRACE(testing::Message() << c.setting << " generation " << c.generation);
        ProcessingKey key;
        key.cameraModelId = 29;
        key.iso = 800;
        key.whiteBalanceKelvin = 5600;
        key.gamutCompression = c.setting;
        key.colourScienceGeneration = c.generation;
        ASSERT_TRUE(build(key));
        EXPECT_EQ(parameters->gamutCompressionActive, c.active);
        const Vector3 red = parameters->colourMatrix * Vector3{1, 0, 0};
        // Compression pulls the channels towards their mean and keeps the mean: (1, 0, 0) would
        // become (0.8125, 0.09375, 0.09375). When it is off, this matrix still has to act on red
        // like the colour matrix.
        const Vector3 compressed = parameters->compressionMatrix * Vector3{1, 0, 0};
        const float mean = (red[0] + red[1] + red[2]) / 3;
        for (int i = 0; i < 3; ++i)
            EXPECT_NEAR(compressed[i], c.active ? mean + 0.71875f * (red[i] - mean) : red[i], 1e-6);
    }
}

TEST_F(ProcessingParametersTest, BalanceWhiteRelativeToTheShot)
{
    struct Case {
        uint32_t model, variant, kelvin;
        int16_t tint;
        bool unchanged;
    };
    // The shot was taken at 5600 K with a tint of 10. Model 8 allows no change, and model 26 only in its second
    // variant.
    const Case cases[] = {{7, 1, 5600, 10, true}, {7, 1, 5600, 0, false}, {7, 1, 3200, 10, false},
        {8, 1, 3200, 10, true}, {26, 1, 3200, 10, true}, {26, 2, 3200, 10, false}, {29, 1, 5600, 10, false}};
    for (const Case& c : cases) {
        SCOPED_TRACE(testing::Message() << "model " << c.model << ' ' << c.kelvin << " K " << c.tint);
        ProcessingKey key;
        key.cameraModelId = c.model;
        key.calibrationVariant = c.variant;
        key.iso = 800;
        key.whiteBalanceKelvin = c.kelvin;
        key.whiteBalanceTint = c.tint;
        key.asShotKelvin = 5600;
        key.asShotTint = 10;
        ASSERT_TRUE(build(key));
        // The comparison is exact, so an unchanged white has to give gains of precisely 1.
        EXPECT_EQ(parameters->whiteBalanceGains == (Vector3{1, 1, 1}), c.unchanged);
        // Model 29 has gains other than 1 even at the white of the shot, where the relative
        // formula below would give 1, so that formula cannot be used for it.
        if (c.unchanged || c.model == 29) continue;
        const auto& illuminants = *findCameraCalibration(c.model, 1, 4).record->illuminants;
        const auto wanted = reference::whiteBalanceGains(illuminants, c.kelvin, c.tint);
        const auto shot = reference::whiteBalanceGains(illuminants, 5600, 10);
        // Gains are relative to the shot, with green kept at 1. Wanted gains of (2, 1, 1.5) over
        // shot gains of (1.6, 1, 2) give (1.25, 1, 0.75).
        for (int i = 0; i < 3; ++i)
            EXPECT_NEAR(parameters->whiteBalanceGains[i], wanted[i] / shot[i] * shot[1] / wanted[1], 1e-5);
        // An as-shot temperature of 0 leaves nothing to compare with. The build has to succeed and
        // leave the white alone.
        key.asShotKelvin = 0;
        ASSERT_TRUE(build(key));
        EXPECT_EQ(parameters->whiteBalanceGains, (Vector3{1, 1, 1}));
    }
}

TEST_F(ProcessingParametersTest, AreRefusedForUnknownSettings)
{
    ProcessingKey key;
    key.cameraModelId = 29;
    key.iso = 800;
    // The unchanged key has to build, or the refusals below could have another cause than the one
    // changed setting.
    ASSERT_TRUE(build(key));
    const auto refused = [&](auto member, auto value) {
        ProcessingKey changed = key;
        changed.*member = value;
        return !build(changed);
    };
    EXPECT_TRUE(refused(&ProcessingKey::cameraModelId, 43));
    EXPECT_TRUE(refused(&ProcessingKey::calibrationVariant, 2));
    EXPECT_TRUE(refused(&ProcessingKey::colourScienceGeneration, 6));
    EXPECT_TRUE(refused(&ProcessingKey::gamma, 16));
    EXPECT_TRUE(refused(&ProcessingKey::gamut, 14));
    EXPECT_TRUE(refused(&ProcessingKey::iso, 801));
    EXPECT_TRUE(refused(&ProcessingKey::analogGain, 1.12f));
    EXPECT_FALSE(refused(&ProcessingKey::analogGain, 16.0f)) << "offered at other ISO values alone";
}

// Frame metadata may hold anything. The block must be built anyway.
TEST_F(ProcessingParametersTest, SurviveAnyFrameMetadata)
{
    for (uint32_t model : {29, 7})
        for (uint32_t gamma = 0; gamma < gammaNames.size(); ++gamma)
            for (float value : {NAN, INFINITY, -INFINITY, 1e30f, -1e30f, 0.0f}) {
                ProcessingKey key;
                key.cameraModelId = model;
                // Model, ISO and gamma stay valid because wrong ones are refused. Only the
                // remaining fields take odd values.
                key.iso = cameraCalibrationTable(model)->isoTables[0][0].iso;
                key.gamma = gamma;
                key.exposure = value;
                // 1e30 is swapped for 0, since a finite positive gain that the camera does not
                // offer is refused. The other values here have to be tolerated.
                key.analogGain = value == 1e30f ? 0 : value;
                key.whiteBalanceTint = -32768;
                key.asShotKelvin = 1;
                key.toneCurve = {NAN, NAN, NAN, NAN, NAN, NAN, NAN};
                EXPECT_TRUE(build(key)) << gammaNames[gamma] << ' ' << value;
            }
}

} // namespace
} // namespace zelk
