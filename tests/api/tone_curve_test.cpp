/*
 * Checks the named tone curves and the sampling of a curve against fixed numbers. Both tests go
 * through the fixture's get() and evaluate(), which turn plain texts into strings and fill in the
 * arguments that don't vary. Failing calls are mixed in between, and the results from before are
 * compared again afterwards to show that errors leave the output alone.
 */
#include "api/tone_curve.h"
#include "values.h"

#include <array>
#include <gtest/gtest.h>

namespace zelk {
namespace {

struct Owner final : Object<IUnknown> {};

constexpr const char* camera = "Corvantine Camera 29";

class ToneCurveTest : public testing::Test {
protected:
    // Must come before the tone curve, which is constructed with it.
    Owner owner;
    ZelkToneCurve toneCurve{owner};
    std::array<float, 7> values{};
    // Starts at a value that neither gamma below gives, so the test notices if it isn't written.
    uint16_t videoBlackLevel = 7;

    HRESULT get(const char* cameraType, const char* gamma, uint32_t generation)
    {
        // A null text becomes a null string, which is how the tests pass a missing camera or
        // gamma.
        return toneCurve.GetToneCurve(test::Text(cameraType), test::Text(gamma), generation, &values[0], &values[1],
            &values[2], &values[3], &values[4], &values[5], &values[6], &videoBlackLevel);
    }
    HRESULT evaluate(const char* cameraType, uint32_t generation, float* samples, uint32_t count, float saturation)
    {
        return toneCurve.EvaluateToneCurve(
            test::Text(cameraType), generation, 0, samples, count, 1.58f, saturation, 0.40900773f, 1, 1.25f, 0, 1);
    }
};

TEST_F(ToneCurveTest, KnowsTheValuesOfGammas)
{
    using Values = std::array<float, 7>;
    ASSERT_EQ(get(camera, "Corvantine Custom", 5), S_OK);
    EXPECT_EQ(values, (Values{1, 1, 0.40900773f, 1, 1, 0, 0}));
    EXPECT_EQ(videoBlackLevel, 0);
    ASSERT_EQ(get(camera, "Corvantine Extended Video", 4), S_OK);
    EXPECT_EQ(values, (Values{1.4f, 1.15f, 0.40900773f, 0.6f, 1.8f, 0, 1}));
    EXPECT_EQ(videoBlackLevel, 1);
    // The four calls that follow fail in different ways, and none of them may change a value.
    const Values before = values;
    EXPECT_EQ(get(camera, "Corvantine Video", 5), E_INVALIDARG);
    EXPECT_EQ(get(camera, nullptr, 5), E_INVALIDARG);
    EXPECT_EQ(get("Camera", "Corvantine Film", 5), E_INVALIDARG);
    EXPECT_EQ(get(camera, "Corvantine Extended Video", 6), E_INVALIDARG);
    EXPECT_EQ(values, before);
    float value;
    // One missing output is enough for E_POINTER, and it takes precedence over the missing texts,
    // which alone would give E_INVALIDARG.
    EXPECT_EQ(toneCurve.GetToneCurve(
                  nullptr, nullptr, 5, &value, &value, &value, &value, &value, &value, nullptr, &videoBlackLevel),
        E_POINTER);
}

TEST_F(ToneCurveTest, SamplesCurves)
{
    std::array<float, 11> samples{};
    ASSERT_EQ(evaluate(camera, 5, samples.data(), 11, 1), S_OK);
    EXPECT_NEAR(samples[4], 0.4482, 1e-4);
    std::array<float, 11> saturated{};
    // Doubling the saturation must not change the curve.
    ASSERT_EQ(evaluate(camera, 5, saturated.data(), 11, 2), S_OK);
    EXPECT_EQ(saturated, samples);
    EXPECT_EQ(evaluate(camera, 5, nullptr, 11, 1), E_POINTER);
    EXPECT_EQ(evaluate(camera, 5, samples.data(), 0, 1), E_INVALIDARG);
    EXPECT_EQ(evaluate(nullptr, 5, samples.data(), 11, 1), E_INVALIDARG);
    EXPECT_EQ(evaluate(camera, 3, samples.data(), 11, 1), E_INVALIDARG);
    // The copy made with the other saturation still matches, so the failed calls wrote nothing to
    // the samples.
    EXPECT_EQ(saturated, samples);
}

} // namespace
} // namespace zelk
