// Checks that the camera tables are consistent, and the look-ups in them.

#include "colour/calibration_data.h"
#include "colour/camera_calibration.h"

#include <cmath>
#include <gtest/gtest.h>
#include <set>
#include <vector>

namespace zelk {
namespace {

double inputCurve(const AnalogGainEntry& gain, double x)
{
    return (gain.curveQuadratic2 * x + gain.curveQuadratic1) * x + gain.curveQuadratic0;
}

void expectSoundRecord(const CameraCalibrationTable& table, const ColourScienceRecord& record)
{
    const ColourScienceData& data = *record.data;
    EXPECT_EQ(data.version, record.generation);
    EXPECT_LE(data.reconstructionMode, 3u);
    for (const AnalogGainEntry& gain : data.analogGains) {
        const double atThreshold = inputCurve(gain, gain.curveThreshold);
        EXPECT_NEAR(atThreshold, data.inputBlackLevel << (16 - data.blackLevelBitDepth), 0.01);
        EXPECT_NEAR(atThreshold, gain.curveLinearSlope * gain.curveThreshold + gain.curveLinearOffset, 0.01);
        EXPECT_GE(inputCurve(gain, 4095), 44000);
        EXPECT_GT(gain.reconstructionLevel, 0u);
    }
    for (const IsoTable& entries : table.isoTables)
        for (const IsoEntry& entry : entries) {
            ASSERT_LT(entry.analogGainIndex, data.analogGains.size());
            ASSERT_LT(entry.isoLevelIndex, data.isoLevels.size());
        }
    for (const Matrix3& matrix : record.illuminants->forwardMatrix) {
        const Vector3 white = matrix * Vector3{1, 1, 1};
        EXPECT_NEAR(white[0], 0.950417, 2e-6);
        EXPECT_NEAR(white[1], 1, 2e-6);
        EXPECT_NEAR(white[2], 1.088808, 2e-6);
    }
}

TEST(CameraTables, AreConsistent)
{
    for (uint32_t id = 0; id < cameraCalibrationTables.size(); ++id) {
        SCOPED_TRACE(id);
        const CameraCalibrationTable& table = cameraCalibrationTables[id];
        EXPECT_EQ(table.modelId, id);
        std::set<uint32_t> isoValues;
        for (const IsoTable& entries : table.isoTables)
            for (const IsoEntry& entry : entries) isoValues.insert(entry.iso);
        EXPECT_EQ(table.isoValueCount, isoValues.size());
        for (size_t row = 0; row < table.variantRows.size(); ++row) {
            EXPECT_EQ(table.variantRows[row].variantNumber, row + 1);
            for (const ColourScienceRecord& record : table.variantRows[row].records) expectSoundRecord(table, record);
        }
    }
}

TEST(CameraCalibration, IsFoundByModelVariantAndGeneration)
{
    struct Case {
        uint32_t model, variant, generation;
        bool found;
    };
    const Case cases[] = {{0, 1, 5, false}, {43, 1, 5, false}, {100, 1, 5, false}, {8, 2, 5, true}, {8, 3, 5, false},
        {8, 0, 5, false}, {5, 1, 4, true}, {5, 1, 5, true}, {5, 1, 6, false}, {5, 1, 65536 + 5, false}};
    for (const Case& c : cases)
        EXPECT_EQ(findCameraCalibration(c.model, c.variant, c.generation).found, c.found)
            << c.model << ' ' << c.variant << ' ' << c.generation;
}

TEST(CameraCalibration, KnowsWhatMayBeChanged)
{
    struct Case {
        uint32_t model, variant;
        bool whiteBalanceReadOnly, isoReadOnly, highlightRecovery, chromaRollOff;
    };
    const Case cases[] = {{5, 1, false, false, true, false}, {7, 1, false, true, false, false},
        {8, 1, true, true, false, false}, {10, 1, false, false, true, true}, {11, 1, false, true, true, false},
        {26, 1, true, true, false, false}, {26, 2, false, true, false, false}, {27, 2, false, true, false, false}};
    for (const Case& c : cases) {
        SCOPED_TRACE(c.model);
        const CameraCalibration calibration = findCameraCalibration(c.model, c.variant, 5);
        ASSERT_TRUE(calibration.found);
        EXPECT_EQ(calibration.isWhiteBalanceReadOnly(), c.whiteBalanceReadOnly);
        EXPECT_EQ(calibration.isIsoReadOnly(), c.isoReadOnly);
        EXPECT_EQ(calibration.supportsHighlightRecovery(), c.highlightRecovery);
        EXPECT_EQ(calibration.appliesAsShotWhiteBalance(), !c.highlightRecovery);
        EXPECT_EQ(calibration.variantRow->chromaRollOff, c.chromaRollOff);
    }
}

TEST(CameraCalibration, FindsGainsWithinTolerance)
{
    const ColourScienceData& data = *findCameraCalibration(5, 1, 5).record->data;
    ASSERT_NE(findAnalogGainEntry(data, 16.0005f), nullptr);
    EXPECT_EQ(findAnalogGainEntry(data, 16.0005f)->analogGain, 16);
    EXPECT_EQ(findAnalogGainEntry(data, 16.002f), nullptr);
    EXPECT_EQ(findAnalogGainEntry(data, NAN), nullptr);
}

TEST(IsoValues, AreListedByAnalogGain)
{
    struct Case {
        uint32_t model;
        float gain;
        std::vector<uint32_t> values;
    };
    const Case cases[] = {{5, 1, {100, 125, 160, 200, 250, 320, 400, 500, 640, 800, 1000}}, {5, 12.6992f, {8000}},
        {5, 1.12f, {}}, {5, 0, {}}, {6, 1, {200, 250, 320}}, {6, 2, {400, 500, 640}},
        {7, 1, {200, 250, 320, 400, 500, 640, 800}}, {7, 3.175f, {640, 800, 1000, 1250, 1600, 2000, 2500}}, {35, 1, {}},
        {35, 2.9f, {125, 160, 200, 250, 320, 400, 500, 640, 800, 1000, 1250, 1600, 2000, 2500, 3200}}, {0, 1, {}}};
    for (const Case& c : cases) {
        SCOPED_TRACE(testing::Message() << "model " << c.model << " gain " << c.gain);
        const CameraCalibrationTable& table = *cameraCalibrationTable(c.model);
        std::vector<uint32_t> values(64);
        values.resize(listIsoValues(table, values, c.gain));
        EXPECT_EQ(values, c.values);
        EXPECT_EQ(countIsoValues(table, c.gain), c.values.size());
    }
    std::vector<uint32_t> few(3);
    EXPECT_EQ(listIsoValues(*cameraCalibrationTable(7), few, 3.175f), 3u);
    EXPECT_EQ(few, (std::vector<uint32_t>{640, 800, 1000}));
}

TEST(IsoValues, AreFoundWithAndWithoutAGain)
{
    const CameraCalibrationTable& table = *cameraCalibrationTable(7);
    const IsoEntry* entry = findIsoEntry(table, 1000);
    ASSERT_NE(entry, nullptr);
    EXPECT_EQ(entry->gainIndex, 2); // the first of two
    EXPECT_EQ(findIsoEntryForGain(table, 1000, analogGainOf(table, *entry)), entry);
    ASSERT_NE(findIsoEntryForGain(table, 1000, 3.175f), nullptr);
    EXPECT_EQ(findIsoEntryForGain(table, 1000, 3.175f)->gainIndex, 10);
    EXPECT_EQ(findIsoEntryForGain(table, 1000, 1), nullptr);
    EXPECT_EQ(findIsoEntry(table, 999), nullptr);
    EXPECT_EQ(findIsoEntry(*cameraCalibrationTable(0), 1000), nullptr);
    EXPECT_FLOAT_EQ(analogGainOf(*cameraCalibrationTable(6), *findIsoEntry(*cameraCalibrationTable(6), 800)), 4);
}

} // namespace
} // namespace zelk
