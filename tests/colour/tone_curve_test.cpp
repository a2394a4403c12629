// Checks the shape of the custom tone curve and the tone values of the gammas.

#include "colour/tone_curve.h"
#include "reference_curves.h"

#include <array>
#include <cmath>
#include <gtest/gtest.h>
#include <random>
#include <vector>

namespace zelk {
namespace {

// The third tone curve parameter throughout these tests. In the settings test the same number is
// also the midpoint expected of gamma 0.
constexpr float pivot = 0.38356164f;

TEST(ToneCurve, HasItsKnownShapes)
{
    struct Case {
        ToneCurveParameters parameters;
        std::array<double, 11> samples;
    };
    // The samples are the curve at 0, 0.1, 0.2 and so on up to 1. In the first case the third and
    // fourth parameters are equal and the next three are 1, which gives a straight line even
    // though the last two parameters differ.
    const Case cases[] = {
        {{0, 1, pivot, pivot, 1, 1, 1, 0.3f, 0.8f}, {0, 0.1, 0.2, 0.3, 0.4, 0.5, 0.6, 0.7, 0.8, 0.9, 1}},
        {{0, 1, pivot, 0.40900773f, 1.58f, 1.25f, 1, 0.7f, 0.7f},
            {0, 0.0275, 0.0855, 0.2143, 0.4482, 0.6862, 0.86, 0.9431, 0.9828, 0.9983, 1}},
        {{0, 1, pivot, 0.40900773f, 1.4f, 1.8f, 0.6f, 0.65f, 0.65f},
            {0, 0.0717, 0.1626, 0.2798, 0.4364, 0.6027, 0.7354, 0.8316, 0.9041, 0.9592, 1}},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.parameters.contrast);
        std::array<float, 11> values;
        evaluateToneCurve(values, c.parameters);
        // The samples are rounded to four decimals and so may be off by 5e-5. That leaves the
        // curve itself an error of 1e-5, the same as in the next test.
        for (size_t i = 0; i < values.size(); ++i) EXPECT_NEAR(values[i], c.samples[i], 6e-5) << i;
    }
}

// Compares any settings, in range and beyond, with the curve found by bisection.
TEST(ToneCurve, IsExactForAllSettings)
{
    // The fixed seed repeats the same settings in each run, so that a failure can be looked into.
    std::mt19937 random(1);
    const auto pick = [&](double low, double high) {
        // Widens the range by a tenth at both ends: pick(0, 2) draws from -0.2 to 2.2.
        const double value =
            std::uniform_real_distribution(low - 0.1 * (high - low), high + 0.1 * (high - low))(random);
        return float(value);
    };
    std::vector<float> values(257);
    for (int run = 0; run < 2000; ++run) {
        // Values in braces are evaluated from left to right, so a given draw belongs to the same
        // parameter in each run.
        const ToneCurveParameters p = {
            pick(-1, 1), pick(0, 2), pivot, pick(0, 1), pick(0, 2), pick(0, 2), pick(0, 2), pick(0, 1), pick(0, 1)};
        evaluateToneCurve(values, p);
        const auto expected = reference::toneCurve(p);
        // With 257 entries, entry i lies at i / 256, which a double holds exactly. The first bad
        // entry ends the test and prints its settings.
        for (size_t i = 0; i < values.size(); ++i)
            ASSERT_NEAR(values[i], expected(double(i) / 256), 1e-5)
                << "entry " << i << " of " << p.blackLevel << ' ' << p.whiteLevel << ' ' << p.midpoint << ' '
                << p.contrast << ' ' << p.shadows << ' ' << p.highlights << ' ' << p.toeShape << ' ' << p.shoulderShape;
    }
}

TEST(ToneCurve, MapsAnyValue)
{
    const ToneCurveParameters p = {0, 1, pivot, 0.40900773f, 1.58f, 1.25f, 1, 0.7f, 0.7f};
    std::vector<float> table(1024);
    evaluateToneCurve(table, p);
    // The second value is where entry 512 of a table of 1024 lies. The others go past both ends in
    // equal steps, so that straightness shows as equal differences. For infinity the call only has
    // to return.
    std::vector<float> values = {0, 512 / 1023.0f, 1, 1.5f, 2, -0.25f, -0.5f, NAN, INFINITY};
    sampleToneCurve(values, p);
    EXPECT_FLOAT_EQ(values[0], table.front());
    EXPECT_NEAR(values[1], table[512], 1e-6);
    EXPECT_FLOAT_EQ(values[2], table.back());
    EXPECT_NEAR(values[4] - values[3], values[3] - values[2], 1e-6) << "straight above 1";
    EXPECT_GE(values[3], 1);
    EXPECT_NEAR(values[6] - values[5], values[5] - values[0], 1e-6) << "straight below 0";
    EXPECT_TRUE(std::isnan(values[7]));
}

TEST(ToneCurve, HoldsOutWithoutNumbers)
{
    std::vector<float> values(100);
    evaluateToneCurve(values, {NAN, NAN, NAN, NAN, NAN, NAN, NAN, NAN, NAN});
    for (float value : values) EXPECT_TRUE(std::isfinite(value));
    // A table of one entry has no step between entries, as dividing by its size less one would
    // divide by 0. Its entry is the curve at 0, the black level.
    evaluateToneCurve(std::span(values).first(1), {0.25f, 1, pivot, 0.5f, 1, 1, 1, 0, 0});
    EXPECT_FLOAT_EQ(values[0], 0.25f);
}

TEST(ToneCurveSettings, DependOnTheGamma)
{
    const ToneCurveSettings custom = {{1.1f, 1.2f, 0.3f, 0.4f, 0.5f, 0.06f, 0.7f}, 1};
    struct Case {
        uint32_t gamma, model, generation;
        std::optional<ToneCurveSettings> expected;
    };
    // Gamma 3 gives back the caller's own settings. Gamma 2 has values for model 29 that differ
    // between generations 4 and 5, and none for generation 6 or model 43.
    const Case cases[] = {{3, 43, 5, custom}, {0, 43, 5, ToneCurveSettings{{1, 1, pivot, 1, 1, 0, 1}, 0}},
        {2, 29, 5, ToneCurveSettings{{1.58f, 1.4f, 0.40900773f, 1, 1.25f, 0, 1}, 0}},
        {2, 29, 4, ToneCurveSettings{{1.4f, 1.15f, 0.40900773f, 0.6f, 1.8f, 0, 1}, 1}}, {2, 43, 5, {}}, {2, 29, 6, {}},
        {1, 29, 5, {}}, {7, 29, 5, {}}};
    for (const Case& c : cases) {
        SCOPED_TRACE(testing::Message() << "gamma " << c.gamma << " generation " << c.generation);
        const auto settings = getToneCurveParameters(c.gamma, c.model, c.generation, custom);
        ASSERT_EQ(settings.has_value(), c.expected.has_value());
        if (!settings) continue;
        // Compares the part that holds the seven curve values. The video black level lies outside
        // that part and needs its own check.
        EXPECT_EQ(static_cast<const ToneCurveValues&>(*settings), *c.expected);
        EXPECT_EQ(settings->videoBlackLevel, c.expected->videoBlackLevel);
    }
}

} // namespace
} // namespace zelk
