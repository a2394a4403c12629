/*
 * Checks the two tables that describe metadata keys, one for clips and one for single frames. Each
 * row carries a name and a validator, which judges a value together with the calibration of a
 * camera. The tests feed the validators values at and just beyond their limits, look rows up by
 * key and by name, and ask which keys two different cameras let a user change.
 */
#include "colour/camera_calibration.h"
#include "colour/names.h"
#include "metadata/metadata_entry.h"
#include "metadata/metadata_keys.h"

#include <gtest/gtest.h>
#include <limits>
#include <stdexcept>

namespace zelk {
namespace {

// Goes from a camera's name to its model and then to its calibration. An unknown name throws at
// value(), so a misspelt one fails the test at once.
CameraCalibration camera(const char* name)
{
    return findCameraCalibration(cameraModelFromName(name).value(), 1, 5);
}

TEST(MetadataKeys, ChecksValues)
{
    using Key = ZelkMetadataKey;
    using FrameKey = ZelkMetadataPerFrameKey;
    const CameraCalibration calibration = camera("Corvantine Camera 29");
    // The key is generic because rows for clips and rows for frames are different types with the
    // same kind of validator.
    const auto accepts = [&](const auto& key, MetadataEntry entry) { return key.validator(calibration, entry); };
    const auto text = [](const char* value) { return MetadataEntry(std::string(value)); };
    // The cast selects the type that the entry stores. A plain int would not say that 16 unsigned
    // bits are meant.
    const auto u16 = [](int value) { return MetadataEntry(uint16_t(value)); };

    const struct {
        Key key;
        // Numbers have two accepted ends and a value beyond each. Contrast takes 0.002 and 1.998
        // but neither 0 nor 2, while highlights take 0 and shadows take 2. Texts have no order, so
        // there the first two are accepted names and the last two refused ones. Names must match
        // fully and in case: "Disabled" passes and "disabled" does not, nor does "2.0x" for "2x".
        MetadataEntry lowest, highest, tooLow, tooHigh;
    } clipRanges[] = {
        {Key::ToneCurveContrast, MetadataEntry(0.002f), MetadataEntry(1.998f), MetadataEntry(0.f), MetadataEntry(2.f)},
        {Key::ToneCurveSaturation, MetadataEntry(0.f), MetadataEntry(4.f), MetadataEntry(-.1f), MetadataEntry(4.1f)},
        {Key::ToneCurveMidpoint, MetadataEntry(0.f), MetadataEntry(1.f), MetadataEntry(-.1f), MetadataEntry(1.1f)},
        {Key::ToneCurveHighlights, MetadataEntry(0.f), MetadataEntry(1.998f), MetadataEntry(-.1f), MetadataEntry(2.f)},
        {Key::ToneCurveShadows, MetadataEntry(0.002f), MetadataEntry(2.f), MetadataEntry(0.f), MetadataEntry(2.1f)},
        {Key::ToneCurveBlackLevel, MetadataEntry(-1.f), MetadataEntry(1.f), MetadataEntry(-1.1f), MetadataEntry(1.1f)},
        {Key::ToneCurveWhiteLevel, MetadataEntry(0.f), MetadataEntry(2.f), MetadataEntry(-.1f), MetadataEntry(2.1f)},
        {Key::ViewingCvngen, u16(4), u16(5), u16(3), u16(6)},
        {Key::AnamorphicEnable, u16(0), u16(1), u16(2), u16(65535)},
        {Key::Anamorphic, text("Disabled"), text("2x"), text("disabled"), text("2.0x")},
        {Key::Rotation, text("Disabled"), text("Clockwise270"), text("Clockwise"), text("")},
        {Key::Post3DLutMode, text("Embedded"), text("Disabled"), text("embedded"), text("Off")},
        {Key::ViewingGamma, text("Corvantine Film"), text("ARRI LogC4"), text("Film"), text("ARRI LogC5")},
        {Key::ViewingGamut, text("Corvantine"), text("ARRI Wide Gamut 4"), text("sRGB"), text("")},
    };
    for (const auto& range : clipRanges) {
        const ZelkMetadataKeyInfo& key = clipMetadataKeyInfo(range.key);
        EXPECT_TRUE(accepts(key, range.lowest) && accepts(key, range.highest)) << key.name;
        // Joined with "or", so that one wrongly accepted value is enough to fail. The key's name
        // tells which row it was.
        EXPECT_FALSE(accepts(key, range.tooLow) || accepts(key, range.tooHigh)) << key.name;
    }

    const auto u32 = [](uint32_t value) { return MetadataEntry(value); };
    const auto s16 = [](int value) { return MetadataEntry(int16_t(value)); };
    const struct {
        FrameKey key;
        // For whole numbers the refused values are the direct neighbours of the limits. 2000
        // kelvin passes and 1999 does not, and a tint of 150 passes where 151 fails.
        MetadataEntry lowest, highest, tooLow, tooHigh;
    } frameRanges[] = {
        {FrameKey::WhiteBalanceKelvin, u32(2000), u32(50000), u32(1999), u32(50001)},
        {FrameKey::WhiteBalanceTint, s16(-150), s16(150), s16(-151), s16(151)},
        {FrameKey::Exposure, MetadataEntry(-5.f), MetadataEntry(5.f), MetadataEntry(-5.1f), MetadataEntry(5.1f)},
        {FrameKey::Iso, u32(100), u32(25600), u32(99), u32(25601)},
    };
    for (const auto& range : frameRanges) {
        const ZelkMetadataPerFrameKeyInfo& key = frameMetadataKeyInfo(range.key);
        EXPECT_TRUE(accepts(key, range.lowest) && accepts(key, range.highest)) << key.name;
        EXPECT_FALSE(accepts(key, range.tooLow) || accepts(key, range.tooHigh)) << key.name;
    }

    const float notANumber = std::numeric_limits<float>::quiet_NaN();
    // Each ordered comparison with NaN is false. A validator that only refused what is below the
    // lowest or above the highest value would let it through.
    EXPECT_FALSE(accepts(frameMetadataKeyInfo(FrameKey::Exposure), MetadataEntry(notANumber)));
    // An entry without a value passes for each key in both tables, whatever range the key has.
    for (const auto& key : clipMetadataKeyInfo()) EXPECT_TRUE(accepts(key, {})) << key.name;
    for (const auto& key : frameMetadataKeyInfo()) EXPECT_TRUE(accepts(key, {})) << key.name;
}

TEST(MetadataKeys, FindsRowsByKeyAndName)
{
    EXPECT_STREQ(clipMetadataKeyInfo(ZelkMetadataKey::MulticardTimecode).name, ".multicard_timecode");
    // The same name stands in both tables, and each search must give the key of its own
    // enumeration.
    EXPECT_EQ(findClipMetadataKey("analog_gain")->key, ZelkMetadataKey::AnalogGain);
    EXPECT_EQ(findFrameMetadataKey("analog_gain")->key, ZelkMetadataPerFrameKey::AnalogGain);
    // ISO is a key of frames, so a search among the clip keys gives null and doesn't fall back to
    // the other table.
    EXPECT_EQ(findClipMetadataKey("iso"), nullptr);
    // Count names no row. The lookup must throw and not read behind the table.
    EXPECT_THROW(clipMetadataKeyInfo(ZelkMetadataKey::Count), std::out_of_range);
    EXPECT_THROW(frameMetadataKeyInfo(ZelkMetadataPerFrameKey::Count), std::out_of_range);
}

// Compares a camera whose settings are free with one that fixes some of them. The fixed one still
// allows the viewing gamma, and for frames the white balance and the exposure, but neither
// highlight recovery nor another ISO.
TEST(MetadataKeys, CameraDecidesWhatMayChange)
{
    const CameraCalibration free = camera("Corvantine Camera 29"), fixed = camera("Corvantine Camera 07");
    EXPECT_TRUE(isKeySupportedByCamera(free, ZelkMetadataKey::HighlightRecovery));
    EXPECT_FALSE(isKeySupportedByCamera(fixed, ZelkMetadataKey::HighlightRecovery));
    EXPECT_TRUE(isKeySupportedByCamera(fixed, ZelkMetadataKey::ViewingGamma));
    EXPECT_TRUE(isFrameKeyEditableForCamera(free, ZelkMetadataPerFrameKey::Iso));
    EXPECT_FALSE(isFrameKeyEditableForCamera(fixed, ZelkMetadataPerFrameKey::Iso));
    EXPECT_TRUE(isFrameKeyEditableForCamera(fixed, ZelkMetadataPerFrameKey::WhiteBalanceKelvin));
    EXPECT_TRUE(isFrameKeyEditableForCamera(fixed, ZelkMetadataPerFrameKey::Exposure));
}

} // namespace
} // namespace zelk
