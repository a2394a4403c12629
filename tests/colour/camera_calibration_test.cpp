// Checks that the camera tables are consistent, and the look-ups in them.

#include "colour/calibration_data.h"
#include "colour/camera_calibration.h"
#include "reference_colours.h"

#include <algorithm>
#include <cmath>
#include <gtest/gtest.h>
#include <optional>
#include <set>
#include <utility>
#include <vector>

namespace zelk {
namespace {

// The curved part of an analog gain's input curve, in the nested form of q2 * x * x + q1 * x + q0.
double inputCurve(const AnalogGainEntry& gain, double x)
{
    return (gain.curveQuadratic2 * x + gain.curveQuadratic1) * x + gain.curveQuadratic0;
}

void expectSoundMatrices(const IlluminantCalibration& illuminants)
{
    // Both pairs of temperatures run from the warmer illuminant to the cooler one; equal ones fail
    // too, as they leave no interval between them.
    EXPECT_LT(illuminants.calibrationKelvin[0], illuminants.calibrationKelvin[1]);
    EXPECT_LT(illuminants.matrixKelvin[0], illuminants.matrixKelvin[1]);
    // A list with too few numbers leaves the last places of the matrix zero, so a last element
    // that isn't zero shows that all nine were given.
    for (const auto& matrices : {illuminants.colourMatrix, illuminants.forwardMatrix})
        for (const Matrix3& matrix : matrices) EXPECT_NE(matrix[8], 0) << "A matrix lacks a number";
    for (const Matrix3& matrix : illuminants.forwardMatrix) {
        // Multiplying by ones adds up each row, which gives the XYZ colour that the matrix makes
        // of white.
        const Vector3 white = matrix * Vector3{1, 1, 1};
        // The parentheses keep the macro from splitting its arguments at the commas in the braces.
        for (int i = 0; i < 3; ++i) EXPECT_NEAR(white[i], (Vector3{0.9504f, 1, 1.0888f}[i]), 0.08) << "White isn't D65";
    }
}

// A mistake in the matrices shows where undoing it gives much better colours.
void expectRightColours(const IlluminantCalibration& illuminants)
{
    // This must be small by itself, and is also the error that the changed matrices below have to
    // beat.
    const double error = reference::colourError(illuminants);
    EXPECT_LT(error, 1) << "The colours are wrong";
    // Starts with the unchanged matrices, so that a set which no change improves is compared with
    // itself and passes.
    std::pair leastError(error, "");
    // Applies a change to a copy and keeps the smaller error with the name of its change. Pairs
    // compare by their first member, the error, before the text matters.
    const auto tryWith = [&](const char* change, auto apply) {
        IlluminantCalibration other = illuminants;
        apply(other.colourMatrix, other.forwardMatrix);
        leastError = std::min(leastError, std::pair(reference::colourError(other), change));
    };
    const auto exchange = [](std::array<Matrix3, 2>& matrices) { std::swap(matrices[0], matrices[1]); };
    tryWith("the colour matrices exchanged", [&](auto& colour, auto&) { exchange(colour); });
    tryWith("the forward matrices exchanged", [&](auto&, auto& forward) { exchange(forward); });
    tryWith("both pairs of matrices exchanged", [&](auto& colour, auto& forward) {
        exchange(colour);
        exchange(forward);
    });
    tryWith("the colour matrices transposed", [](auto& colour, auto&) {
        // The braces build a complete new matrix before the assignment, so no element is
        // overwritten while it is still needed.
        for (Matrix3& m : colour) m = {m[0], m[3], m[6], m[1], m[4], m[7], m[2], m[5], m[8]};
    });
    tryWith("the colour matrices inverted", [](auto& colour, auto&) {
        for (Matrix3& m : colour) {
            const auto rows = reference::inverse({{{m[0], m[1], m[2]}, {m[3], m[4], m[5]}, {m[6], m[7], m[8]}}});
            // Turns the rows back into nine numbers in a line: number 5 comes from row 1, column
            // 2.
            for (int i = 0; i < 9; ++i) m[i] = float(rows[i / 3][i % 3]);
        }
    });
    // An error of 0.4 fails if a change brings it to 0.1, as the limit is then 0.205. The added
    // 0.005 keeps tiny errors, whose ratio means little, from failing.
    EXPECT_LT(error, 2 * leastError.first + 0.005) << "Colours are much better with " << leastError.second;
}

void expectSoundLevels(const ColourScienceData& data, float gainScale)
{
    EXPECT_EQ(data.blackLevelBitDepth, 15);
    for (const AnalogGainEntry& gain : data.analogGains) {
        SCOPED_TRACE(testing::Message() << "the input curve at an analog gain of " << gain.analogGain);
        const double black = inputCurve(gain, gain.curveThreshold);
        // Where the curve begins, it must give twice the input black level, to within 30 codes.
        EXPECT_NEAR(black, 2 * data.inputBlackLevel, 30);
        // The straight line and the quadratic must meet at the threshold, or the curve would have
        // a step there.
        EXPECT_NEAR(black, gain.curveLinearSlope * gain.curveThreshold + gain.curveLinearOffset, 30);
        EXPECT_GT(inputCurve(gain, 4095), 0.6 * data.clipLevel);
        EXPECT_GT(gain.reconstructionLevel, 0u);
    }
    // With a clipLevel of 40000, a gainScale of 1.7 gives 68000, which is cut to 65535 and passes.
    // A gainScale of 1.2 gives 48000, which passes only if the as-shot white balance is already
    // applied.
    const float clip = std::min(float(data.clipLevel) * gainScale, 65535.0f); // after white balance
    EXPECT_TRUE(clip > 60000 || data.asShotWhiteBalanceApplied) << "gainScale must bring clipLevel to 65535";

    const IsoLevelEntry& base = data.isoLevels.front();
    const auto greyAboveBlack = [&](const IsoLevelEntry& level) {
        return level.middleGreyCode - data.outputBlackLevel;
    };
    // The ratios below divide by this value.
    EXPECT_GT(greyAboveBlack(base), 0);
    // The grey's distance from black must halve when the ISO doubles. If it is 1000 at a base of
    // ISO 400, ISO 800 needs about 500, and 400 to 600 passes. A wrong outputBlackLevel shifts all
    // greys equally and so spoils these ratios.
    for (const IsoLevelEntry& level : data.isoLevels)
        EXPECT_NEAR(greyAboveBlack(level) * float(level.iso) / (greyAboveBlack(base) * float(base.iso)), 1, 0.2)
            << "The greys of ISO " << base.iso << " and " << level.iso << " don't fit outputBlackLevel";
    if (data.version != 4) return; // only this generation uses the film values
    // With clip 65535, an output black of 0, a base grey of 512 and a base ISO of 800, this is 64
    // * 2 / 64, or about 2.
    const double clipExposure = (clip / 2 - data.outputBlackLevel) / greyAboveBlack(base) * 1600 / base.iso / 64;
    // The logarithm makes the tolerance the same in both directions: the value may be up to about
    // 1.6 times too large or too small.
    EXPECT_NEAR(std::log2(data.filmClipExposure / clipExposure), 0, 0.7) << "The levels give " << clipExposure;
}

// Each ISO value is that of its level times the analog gain, times a factor that all ISO values of the camera share.
void expectSoundIsoValues(const CameraCalibrationTable& table, const ColourScienceData& data)
{
    // Taken from the first entry of the first table that has one; all later entries are compared
    // with it. If that first entry is wrong, the others are the ones reported.
    std::optional<double> factor;
    // Starts at the highest offset allowed, so it ends at 0 only if some entry has exactly the
    // index of its gain and none has a lower one.
    int32_t leastIndexAboveGain = 1;
    for (const IsoTable& entries : table.isoTables) {
        uint32_t lower = 0;
        for (const IsoEntry& entry : entries) {
            SCOPED_TRACE(testing::Message() << "ISO " << entry.iso);
            // The exchange returns the previous ISO value and stores this one for the next round.
            // As lower starts at 0 for each table, the first value must be above 0, and a later
            // table may begin lower than the last one ended.
            EXPECT_LT(std::exchange(lower, entry.iso), entry.iso) << "The ISO values must ascend";
            // These two checks end the function on failure, because the lines below use the
            // indices to read the arrays.
            ASSERT_LT(entry.analogGainIndex, data.analogGains.size());
            ASSERT_LT(entry.isoLevelIndex, data.isoLevels.size());
            const float gain = data.analogGains[entry.analogGainIndex].analogGain;
            // May be 0 or 1. If isoGainIndexBase were one off, all offsets would move together,
            // and the check after the loops would notice even when this limit still holds.
            const int32_t indexAboveGain = entry.gainIndex - gainIndexOf(table, gain);
            EXPECT_LE(indexAboveGain, 1) << "The entry's two indices mean different analog gains";
            leastIndexAboveGain = std::min(leastIndexAboveGain, indexAboveGain);
            // For example, ISO 800 from a gain of 2 and a level of ISO 400 gives 1.
            const double ratio = entry.iso / (analogGainOf(table, entry) * data.isoLevels[entry.isoLevelIndex].iso);
            if (!factor) factor = ratio;
            EXPECT_NEAR(ratio / *factor, 1, 0.15)
                << "The level or the analog gain of this ISO or of the first is wrong";
        }
    }
    EXPECT_EQ(leastIndexAboveGain, 0) << "The gain indices don't fit the analog gains and isoGainIndexBase";
}

TEST(CameraTables, AreConsistent)
{
    for (uint32_t id = 0; id < cameraCalibrationTables.size(); ++id) {
        SCOPED_TRACE(testing::Message() << "camera " << id);
        const CameraCalibrationTable& table = cameraCalibrationTables[id];
        // A table's place in the array must equal its model number.
        EXPECT_EQ(table.modelId, id);
        // A set, because the same ISO value can occur at several analog gains, as ISO 1000 does
        // for model 7, and isoValueCount counts it once.
        std::set<uint32_t> isoValues;
        for (const IsoTable& entries : table.isoTables)
            for (const IsoEntry& entry : entries) isoValues.insert(entry.iso);
        EXPECT_EQ(table.isoValueCount, isoValues.size());
        for (size_t row = 0; row < table.variantRows.size(); ++row) {
            // Variants are numbered from 1 without gaps, in the order of the rows.
            EXPECT_EQ(table.variantRows[row].variantNumber, row + 1);
            for (const ColourScienceRecord& record : table.variantRows[row].records) {
                SCOPED_TRACE(testing::Message() << "generation " << record.generation);
                const ColourScienceData& data = *record.data;
                EXPECT_EQ(data.version, record.generation);
                // Compares two truth values, so it fails both when generation 5 has a film
                // reference and when another generation lacks one.
                EXPECT_EQ(data.filmReferenceIso == 0, record.generation == 5) << "This is the other generation's data";
                EXPECT_LE(data.reconstructionMode, 3u);
                expectSoundLevels(data, record.illuminants->gainScale);
                expectSoundIsoValues(table, data);
                expectSoundMatrices(*record.illuminants);
                if (data.whiteBalanceEditable)
                    expectRightColours(*record.illuminants); // others need no colour matrices
            }
        }
    }
}

TEST(CameraCalibration, IsFoundByModelVariantAndGeneration)
{
    struct Case {
        uint32_t model, variant, generation;
        bool found;
    };
    // Model 8 has a variant 2 but no 3, and variant 0 isn't a default. The last case would be
    // found if the generation were cut to 16 bits, where 65536 + 5 becomes 5.
    const Case cases[] = {{0, 1, 5, false}, {43, 1, 5, false}, {100, 1, 5, false}, {8, 2, 5, true}, {8, 3, 5, false},
        {8, 0, 5, false}, {29, 1, 4, true}, {29, 1, 5, true}, {29, 1, 6, false}, {29, 1, 65536 + 5, false}};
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
    // The two rows of model 26 differ only in white balance, which shows that this permission
    // belongs to the variant and not to the model.
    const Case cases[] = {{29, 1, false, false, true, false}, {7, 1, false, true, false, false},
        {8, 1, true, true, false, false}, {10, 1, false, false, true, true}, {11, 1, false, true, true, false},
        {26, 1, true, true, false, false}, {26, 2, false, true, false, false}, {27, 2, false, true, false, false}};
    for (const Case& c : cases) {
        SCOPED_TRACE(c.model);
        const CameraCalibration calibration = findCameraCalibration(c.model, c.variant, 5);
        // Stops the test on failure, as variantRow is dereferenced below.
        ASSERT_TRUE(calibration.found);
        EXPECT_EQ(calibration.isWhiteBalanceReadOnly(), c.whiteBalanceReadOnly);
        EXPECT_EQ(calibration.isIsoReadOnly(), c.isoReadOnly);
        EXPECT_EQ(calibration.supportsHighlightRecovery(), c.highlightRecovery);
        // In all these cases the as-shot white balance is applied exactly where highlight recovery
        // is missing.
        EXPECT_EQ(calibration.appliesAsShotWhiteBalance(), !c.highlightRecovery);
        EXPECT_EQ(calibration.variantRow->chromaRollOff, c.chromaRollOff);
    }
}

TEST(CameraCalibration, FindsGainsWithinTolerance)
{
    // The look-up's result ends with this statement, so the reference depends on the data lying
    // outside that result.
    const ColourScienceData& data = *findCameraCalibration(29, 1, 5).record->data;
    ASSERT_NE(findAnalogGainEntry(data, 16.0005f), nullptr);
    // 16.0005 is 0.0005 away from the entry and matches; 16.002 is 0.002 away and doesn't.
    EXPECT_EQ(findAnalogGainEntry(data, 16.0005f)->analogGain, 16);
    EXPECT_EQ(findAnalogGainEntry(data, 16.002f), nullptr);
    // Comparisons with NaN are false, so a search that only rejects differences above the
    // tolerance would wrongly accept the first entry.
    EXPECT_EQ(findAnalogGainEntry(data, NAN), nullptr);
}

TEST(IsoValues, AreListedByAnalogGain)
{
    struct Case {
        uint32_t model;
        float gain;
        std::vector<uint32_t> values;
    };
    // A gain that the camera doesn't use gives an empty list, and 0 doesn't stand for all gains.
    // Model 7 has 640 and 800 at both of its gains here, so the lists may overlap.
    const Case cases[] = {{29, 1, {100, 125, 160, 200, 250, 320, 400, 500, 640, 800, 1000}}, {29, 12.6992f, {8000}},
        {29, 1.12f, {}}, {29, 0, {}}, {6, 1, {200, 250, 320}}, {6, 2, {400, 500, 640}},
        {7, 1, {200, 250, 320, 400, 500, 640, 800}}, {7, 3.175f, {640, 800, 1000, 1250, 1600, 2000, 2500}}, {35, 1, {}},
        {35, 2.9f, {125, 160, 200, 250, 320, 400, 500, 640, 800, 1000, 1250, 1600, 2000, 2500, 3200}}, {0, 1, {}}};
    for (const Case& c : cases) {
        SCOPED_TRACE(testing::Message() << "model " << c.model << " gain " << c.gain);
        const CameraCalibrationTable& table = *cameraCalibrationTable(c.model);
        std::vector<uint32_t> values(64);
        // The function returns how many values it wrote, and the vector is cut to that. 64 places
        // are more than any of these lists needs.
        values.resize(listIsoValues(table, values, c.gain));
        EXPECT_EQ(values, c.values);
        EXPECT_EQ(countIsoValues(table, c.gain), c.values.size());
    }
    std::vector<uint32_t> few(3);
    // There are seven values at this gain, but the result is what fitted, not what exists.
    // countIsoValues() gives the full number.
    EXPECT_EQ(listIsoValues(*cameraCalibrationTable(7), few, 3.175f), 3u);
    EXPECT_EQ(few, (std::vector<uint32_t>{640, 800, 1000}));
}

TEST(IsoValues, AreFoundWithAndWithoutAGain)
{
    const CameraCalibrationTable& table = *cameraCalibrationTable(7);
    const IsoEntry* entry = findIsoEntry(table, 1000);
    ASSERT_NE(entry, nullptr);
    EXPECT_EQ(entry->gainIndex, 2); // the first of two
    // Going back with the entry's own gain must lead to the very same entry, not just to an equal
    // one.
    EXPECT_EQ(findIsoEntryForGain(table, 1000, analogGainOf(table, *entry)), entry);
    ASSERT_NE(findIsoEntryForGain(table, 1000, 3.175f), nullptr);
    EXPECT_EQ(findIsoEntryForGain(table, 1000, 3.175f)->gainIndex, 10);
    // Model 7 has ISO 1000, but its list at a gain of 1 ends at 800.
    EXPECT_EQ(findIsoEntryForGain(table, 1000, 1), nullptr);
    EXPECT_EQ(findIsoEntry(table, 999), nullptr);
    EXPECT_EQ(findIsoEntry(*cameraCalibrationTable(0), 1000), nullptr);
    EXPECT_FLOAT_EQ(analogGainOf(*cameraCalibrationTable(6), *findIsoEntry(*cameraCalibrationTable(6), 800)), 4);
}

} // namespace
} // namespace zelk
