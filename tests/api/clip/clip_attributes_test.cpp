// Checks every setting of clips and frames: its first value, the values it may take, and what else changes with it.

#include "api/values/variant.h"
#include "clip_maker.h"
#include "decode/services/plugin_manager.h"
#include "platform/memory.h"
#include "scarce_memory.h"
#include "test_caller.h"
#include "values.h"

#include <algorithm>
#include <cmath>
#include <fstream>
#include <iterator>

namespace zelk::test {
namespace {

// Sets and reads attributes through two kinds of object: the one queried from a clip or frame, and
// a copy cloned from it. Many checks run on both, the copy first, to show that its changes don't
// reach the original. Tests build on the state of their clip: a change stays until the sidecar is
// reloaded, so the order of cases matters. LutTest adds the 3D LUT, whose parts are set one by
// one, saved, reloaded and copied to a back-end. For such a copy, the plugin directory and the
// pipeline have to be set first.
class AttributesTest : public CodecTest {};

// Gives the value as a text with its type, such as "u16 5" or "f32 1", and a failed call as
// "failure" with its code. A string has no prefix. One comparison with the expected text thus
// checks the result, the type and the value.
std::string get(IZelkClipProcessingAttributes& attributes, ZelkClipAttribute attribute)
{
    return valueFrom([&](VARIANT* value) { return attributes.GetClipAttribute(attribute, value); });
}

std::string get(IZelkFrameProcessingAttributes& attributes, ZelkFrameAttribute attribute)
{
    return valueFrom([&](VARIANT* value) { return attributes.GetFrameAttribute(attribute, value); });
}

// The code holds its first letter in the highest byte: 0x61626364 gives "abcd".
std::string nameOf(uint32_t attribute)
{
    return {char(attribute >> 24), char(attribute >> 16), char(attribute >> 8), char(attribute)};
}

TEST_F(AttributesTest, ClipSettingsChangeWithinTheirLimits)
{
    // refused has the right type but lies outside the limits, often just past allowed: for the
    // contrast, 1.998 passes and 2 doesn't. wrongType may even be a number in range, such as 5 as
    // a u32 for the u16 colour science, because it must not be converted. Names must match in
    // case, so "acescct" is refused. The LUT mode has two rows, because the clip returns different
    // codes for "Sidecar" without a sidecar LUT and for an unknown mode.
    const struct {
        ZelkClipAttribute attribute;
        const char* initial;
        Value allowed, refused, wrongType;
        HRESULT refusalOfClip = E_INVALIDARG; // a copy of the settings always returns that
    } cases[] = {
        {ZelkClipAttributeGamma, "Corvantine Video", Value("ACEScct"), Value("acescct"), Value(1u)},
        {ZelkClipAttributeGamut, "Corvantine", Value("Rec.2020"), Value(""), Value(1u)},
        {ZelkClipAttributeLutMode, "Disabled", Value("Disabled"), Value("Sidecar"), Value(uint16_t(0))},
        {ZelkClipAttributeLutMode, "Disabled", Value("Disabled"), Value("Other"), Value(uint16_t(0)), E_FAIL},
        {ZelkClipAttributeColourScience, "u16 5", Value(uint16_t(4)), Value(uint16_t(6)), Value(5u)},
        {ZelkClipAttributeHighlightRecovery, "u16 0", Value(uint16_t(1)), Value(uint16_t(2)), Value(1.0f), E_FAIL},
        {ZelkClipAttributeGamutCompression, "u16 1", Value(uint16_t(0)), Value(uint16_t(2)), Value(1.0f)},
        {ZelkClipAttributeVideoBlackLevel, "u16 0", Value(uint16_t(1)), Value(uint16_t(2)), Value(1.0f)},
        {ZelkClipAttributeContrast, "f32 1", Value(1.998f), Value(2.0f), Value(uint16_t(1))},
        {ZelkClipAttributeSaturation, "f32 1", Value(4.0f), Value(-0.1f), Value(uint16_t(1))},
        {ZelkClipAttributeMidpoint, "f32 0.5", Value(0.0f), Value(1.1f), Value(uint16_t(1))},
        {ZelkClipAttributeHighlights, "f32 1", Value(0.0f), Value(std::nanf("")), Value(uint16_t(1))},
        {ZelkClipAttributeShadows, "f32 1", Value(0.002f), Value(0.0f), Value(uint16_t(1))},
        {ZelkClipAttributeBlackLevel, "f32 0", Value(-1.0f), Value(-1.5f), Value(uint16_t(1)), E_FAIL},
        {ZelkClipAttributeWhiteLevel, "f32 1", Value(2.0f), Value(2.5f), Value(uint16_t(1)), E_FAIL},
    };
    const auto clip = makeClip();
    const auto settings = query<IZelkClipProcessingAttributes>(*clip);
    for (const auto& [attribute, initial, allowed, refused, wrongType, refusalOfClip] : cases) {
        SCOPED_TRACE(nameOf(attribute));
        const auto copy = cloneAttributes<IZelkClipProcessingAttributes>(*clip);
        // The copy comes first. When the clip's settings then still have their initial value, the
        // change of the copy hasn't reached the clip. Only the code for a refused value may differ
        // between the two: E_INVALIDARG for the copy, and for the clip what the row says.
        for (const auto& [changed, refusal] : {std::pair(copy, E_INVALIDARG), {settings, refusalOfClip}}) {
            EXPECT_EQ(get(*changed, attribute), initial);
            EXPECT_EQ(changed->SetClipAttribute(attribute, refused), refusal);
            EXPECT_EQ(changed->SetClipAttribute(attribute, wrongType), E_INVALIDARG);
            EXPECT_EQ(changed->SetClipAttribute(attribute, nullptr), E_INVALIDARG);
            EXPECT_EQ(get(*changed, attribute), initial);
            EXPECT_EQ(changed->SetClipAttribute(attribute, allowed), S_OK);
            EXPECT_EQ(get(*changed, attribute), describe(allowed));
        }
        EXPECT_EQ(clip->ReloadSidecarFile(), S_OK); // drops the change
    }
    // Readable or not, none of these takes a float. The gain is refused even though 1 is its
    // present value in the right type, so it is read-only; the name of the sidecar LUT takes
    // texts, as setLut shows. A part of an absent LUT and an unknown attribute fail with different
    // codes.
    for (const auto& [attribute, value] : {std::pair(ZelkClipAttributeAnalogGain, "f32 1"),
             {ZelkClipAttributeAnalogGainIsConstant, "u16 1"}, {ZelkClipAttributeEmbeddedLutData, "failure 80000008"},
             {ZelkClipAttributeSidecarLutName, "failure 80000008"},
             {ZelkClipAttribute(code("abcd")), "failure 80000003"}}) {
        EXPECT_EQ(get(*settings, attribute), value);
        EXPECT_EQ(settings->SetClipAttribute(attribute, Value(1.0f)), E_INVALIDARG);
    }
    EXPECT_EQ(settings->GetClipAttribute(ZelkClipAttributeGamma, nullptr), E_POINTER);
}

TEST_F(AttributesTest, TellTheirRangesAndLists)
{
    const auto clip = makeClip();
    const auto copy = cloneAttributes<IZelkClipProcessingAttributes>(*clip);
    for (const auto& settings : {query<IZelkClipProcessingAttributes>(*clip), copy}) {
        const struct {
            ZelkClipAttribute attribute;
            const char *low, *high;
        } ranges[] = {{ZelkClipAttributeHighlightRecovery, "u16 0", "u16 1"},
            {ZelkClipAttributeGamutCompression, "u16 0", "u16 1"},
            {ZelkClipAttributeContrast, "f32 0.002", "f32 1.998"}, {ZelkClipAttributeSaturation, "f32 0", "f32 4"},
            {ZelkClipAttributeMidpoint, "f32 0", "f32 1"}, {ZelkClipAttributeHighlights, "f32 0", "f32 1.998"},
            {ZelkClipAttributeShadows, "f32 0.002", "f32 2"}, {ZelkClipAttributeBlackLevel, "f32 -1", "f32 1"},
            {ZelkClipAttributeWhiteLevel, "f32 0", "f32 2"}, {ZelkClipAttributeVideoBlackLevel, "u16 0", "u16 1"}};
        for (const auto& [attribute, expectedLow, expectedHigh] : ranges) {
            Value low, high;
            // Starts as the opposite of what is expected, so the check below fails if the call
            // leaves it alone.
            bool readOnly = true;
            EXPECT_EQ(settings->GetClipAttributeRange(attribute, &low, &high, &readOnly), S_OK);
            EXPECT_EQ(describe(low), expectedLow);
            EXPECT_EQ(describe(high), expectedHigh);
            EXPECT_FALSE(readOnly);
        }
        const struct {
            ZelkClipAttribute attribute;
            std::vector<std::string> firstValues;
            uint32_t count;
        } lists[] = {{ZelkClipAttributeGamma, {"Corvantine Film", "Corvantine Video"}, 16},
            {ZelkClipAttributeGamut, {"Corvantine", "Rec.709"}, 14},
            {ZelkClipAttributeLutMode, {"Embedded", "Sidecar", "Disabled"}, 3},
            {ZelkClipAttributeColourScience, {"u16 4", "u16 5"}, 2}};
        for (const auto& [attribute, firstValues, expectedCount] : lists) {
            uint32_t count = 0;
            bool readOnly = true;
            // Two calls, as a caller would make them: the first, without a buffer, gives the
            // count, and the second fills a buffer of that size. Both leave out pointers that they
            // don't need, which must not make them fail.
            EXPECT_EQ(settings->GetClipAttributeList(attribute, nullptr, &count, nullptr), S_OK);
            EXPECT_EQ(count, expectedCount);
            std::vector<VARIANT> values(count);
            EXPECT_EQ(settings->GetClipAttributeList(attribute, values.data(), nullptr, &readOnly), S_OK);
            for (size_t i = 0; i < firstValues.size(); ++i) EXPECT_EQ(describe(values[i]), firstValues[i]);
            // The list hands over its strings, so the caller has to free them.
            for (VARIANT& value : values) VariantClear(&value);
            EXPECT_FALSE(readOnly);
        }
        // The gamma has a list and the contrast has a range; asking for the other kind is refused,
        // not answered with an empty result.
        EXPECT_EQ(settings->GetClipAttributeRange(ZelkClipAttributeGamma, nullptr, nullptr, nullptr), E_INVALIDARG);
        EXPECT_EQ(settings->GetClipAttributeList(ZelkClipAttributeContrast, nullptr, nullptr, nullptr), E_INVALIDARG);
    }
}

TEST_F(AttributesTest, FrameSettingsChangeWithinTheirLimits)
{
    // The rows depend on their order: the frame keeps its change, so the second ISO row starts
    // with the 400 that the first one set. The ISO has a list of values instead of a range, so 801
    // is refused although 800 passes, and its limits here are null.
    const struct {
        ZelkFrameAttribute attribute;
        const char* initial;
        Value allowed, refused, wrongType;
        const char *low, *high;
    } cases[] = {
        {ZelkFrameAttributeKelvin, "u32 5500", Value(2000u), Value(1999u), Value(uint16_t(2000)), "u32 2000",
            "u32 50000"},
        {ZelkFrameAttributeTint, "s16 3", Value(int16_t(150)), Value(int16_t(-151)), Value(3u), "s16 -150", "s16 150"},
        {ZelkFrameAttributeExposure, "f32 0", Value(5.0f), Value(5.5f), Value(1u), "f32 -5", "f32 5"},
        {ZelkFrameAttributeIso, "u32 800", Value(400u), Value(801u), Value(uint16_t(400)), nullptr, nullptr},
        {ZelkFrameAttributeIso, "u32 400", Value(800u), Value(6400u), Value(uint16_t(400)), nullptr, nullptr},
    };
    const auto clip = makeClip();
    ASSERT_EQ(read(*clip, 1), S_OK);
    const auto settings = query<IZelkFrameProcessingAttributes>(*frame);
    for (const auto& [attribute, initial, allowed, refused, wrongType, expectedLow, expectedHigh] : cases) {
        SCOPED_TRACE(nameOf(attribute));
        const auto copy = cloneAttributes<IZelkFrameProcessingAttributes>(*frame);
        // The same refused value gives E_INVALIDARG on a copy and E_FAIL on the frame itself, but
        // a wrong type or a null gives E_INVALIDARG on both.
        for (const auto& [changed, refusal] : {std::pair(copy, E_INVALIDARG), {settings, E_FAIL}}) {
            EXPECT_EQ(get(*changed, attribute), initial);
            EXPECT_EQ(changed->SetFrameAttribute(attribute, refused), refusal);
            EXPECT_EQ(changed->SetFrameAttribute(attribute, wrongType), E_INVALIDARG);
            EXPECT_EQ(changed->SetFrameAttribute(attribute, nullptr), E_INVALIDARG);
            EXPECT_EQ(get(*changed, attribute), initial);
            EXPECT_EQ(changed->SetFrameAttribute(attribute, allowed), S_OK);
            EXPECT_EQ(get(*changed, attribute), describe(allowed));
            Value low, high;
            bool readOnly = true;
            const HRESULT result = changed->GetFrameAttributeRange(attribute, &low, &high, &readOnly);
            EXPECT_EQ(result, expectedLow ? S_OK : E_INVALIDARG);
            if (!expectedLow) continue;
            EXPECT_EQ(describe(low), expectedLow);
            EXPECT_EQ(describe(high), expectedHigh);
            EXPECT_FALSE(readOnly);
        }
    }
    EXPECT_EQ(get(*settings, ZelkFrameAttributeAnalogGain), "f32 1");
    EXPECT_EQ(settings->SetFrameAttribute(ZelkFrameAttributeAnalogGain, Value(1.0f)), E_INVALIDARG);
    EXPECT_EQ(get(*settings, ZelkFrameAttribute(code("abcd"))), "failure 80000003");
}

TEST_F(AttributesTest, ListTheIsoValuesOfTheCamera)
{
    const auto clip = makeClip();
    ASSERT_EQ(read(*clip, 1), S_OK);
    // Also checks how GetIsoList treats its arguments: a buffer needs a count, and a count of 1
    // with a longer list succeeds and stays 1, so a caller may ask for just the beginning of the
    // list.
    const auto listOf = [](auto& settings) {
        uint32_t count = 0;
        bool readOnly = true;
        EXPECT_EQ(settings.GetIsoList(nullptr, &count, &readOnly), S_OK);
        EXPECT_FALSE(readOnly);
        std::vector<uint32_t> values(count);
        EXPECT_EQ(settings.GetIsoList(values.data(), &count, nullptr), S_OK);
        uint32_t one = 1;
        EXPECT_EQ(settings.GetIsoList(values.data(), &one, nullptr), S_OK);
        EXPECT_EQ(one, 1u);
        EXPECT_EQ(settings.GetIsoList(values.data(), nullptr, nullptr), E_INVALIDARG);
        return values;
    };
    const auto settings = query<IZelkFrameProcessingAttributes>(*frame);
    const std::vector<uint32_t> values = listOf(*settings);
    // The check of the lowest value at the end counts on this order, because it looks at the first
    // value only.
    EXPECT_TRUE(std::ranges::is_sorted(values));
    EXPECT_EQ(std::ranges::count(values, 800u), 1);
    // The frame has the same gain as the clip here, so the frame, the clip and the copies of both
    // must offer the same list.
    EXPECT_EQ(listOf(*query<IZelkClipProcessingAttributes>(*clip)), values);
    EXPECT_EQ(listOf(*cloneAttributes<IZelkClipProcessingAttributes>(*clip)), values);
    EXPECT_EQ(listOf(*cloneAttributes<IZelkFrameProcessingAttributes>(*frame)), values);

    uint32_t count = 0;
    EXPECT_EQ(settings->GetFrameAttributeList(ZelkFrameAttributeIso, nullptr, &count, nullptr), S_OK);
    std::vector<VARIANT> variants(count);
    EXPECT_EQ(settings->GetFrameAttributeList(ZelkFrameAttributeIso, variants.data(), nullptr, nullptr), S_OK);
    ASSERT_EQ(variants.size(), values.size());
    EXPECT_EQ(describe(variants.back()), "u32 " + std::to_string(values.back()));

    // A frame may have a gain of its own, for which the camera offers other ISO values.
    const auto record = [](uint32_t) { return ZelkMetadataPerFrameRecord{.analogGain = 10.0794f, .iso = 1600}; };
    // With analog_gain_is_constant at 0, the frame's gain of 10.0794 counts instead of one gain
    // for the whole clip.
    const auto brighter = makeClip({.frameMetadata = record, .metadata = {u16Item("analog_gain_is_constant", 0)}});
    ASSERT_EQ(read(*brighter, 1), S_OK);
    for (const auto& ofFrame :
        {query<IZelkFrameProcessingAttributes>(*frame), cloneAttributes<IZelkFrameProcessingAttributes>(*frame)}) {
        uint32_t lowest = 0;
        // The call may write to count, so it is set to 1 again for each object. With room for one
        // value, just the lowest comes back.
        EXPECT_EQ(ofFrame->GetIsoList(&lowest, &(count = 1), nullptr), S_OK);
        EXPECT_EQ(lowest, 1250u);
    }
}

// For every camera, callers can set exactly those attributes that are not read-only.
TEST_F(AttributesTest, AreReadOnlyWhereTheCameraSaysSo)
{
    std::map<uint32_t, int> readOnlyCameras;
    int cameras = 0;
    for (int camera = 1; camera <= 42; ++camera) {
        const std::string name = "Corvantine Camera " + std::to_string(camera / 10) + std::to_string(camera % 10);
        writeClip(clipPath, {.frames = 1, .sound = {}, .motion = {}, .metadata = {textItem("camera_type", name)}});
        Ref<IZelkClip> clip;
        // Some of the 42 names don't open a clip, and these are passed over. The count of 37 at
        // the end keeps this from hiding a camera that no longer opens.
        if (codec->OpenClip(Text(clipPath), Out(clip)) != S_OK) continue;
        ++cameras;
        ASSERT_EQ(read(*clip, 0), S_OK);
        const auto settings = cloneAttributes<IZelkClipProcessingAttributes>(*clip);
        const auto frameSettings = cloneAttributes<IZelkFrameProcessingAttributes>(*frame);
        bool readOnly = false;
        EXPECT_EQ(
            settings->GetClipAttributeRange(ZelkClipAttributeHighlightRecovery, nullptr, nullptr, &readOnly), S_OK);
        for (const auto& changed : {settings, query<IZelkClipProcessingAttributes>(*clip)}) {
            // Here the clip and its copy refuse with the same code, although the first test
            // expects E_FAIL from the clip when this attribute gets a value out of range.
            const HRESULT result = changed->SetClipAttribute(ZelkClipAttributeHighlightRecovery, Value(uint16_t(1)));
            EXPECT_EQ(result, readOnly ? E_INVALIDARG : S_OK) << name;
        }
        readOnlyCameras[ZelkClipAttributeHighlightRecovery] += readOnly;

        EXPECT_EQ(frameSettings->GetFrameAttributeRange(ZelkFrameAttributeKelvin, nullptr, nullptr, &readOnly), S_OK);
        EXPECT_EQ(
            frameSettings->SetFrameAttribute(ZelkFrameAttributeKelvin, Value(3200u)), readOnly ? E_INVALIDARG : S_OK)
            << name;
        const HRESULT result =
            query<IZelkFrameProcessingAttributes>(*frame)->SetFrameAttribute(ZelkFrameAttributeKelvin, Value(3200u));
        EXPECT_EQ(result, readOnly ? E_FAIL : S_OK) << name;
        readOnlyCameras[ZelkFrameAttributeKelvin] += readOnly;
    }
    EXPECT_EQ(cameras, 37);
    // Each attribute must be read-only for some cameras and open for others, or one half of the
    // conditions above would have gone untested. An attribute that is nowhere read-only is in the
    // map too, with 0, because += creates its entry.
    for (const auto& [attribute, count] : readOnlyCameras) {
        EXPECT_GT(count, 0) << nameOf(attribute);
        EXPECT_LT(count, cameras) << nameOf(attribute);
    }
}

// Puts a sidecar LUT together, for clips and copies alike, and fetches the one in effect. setLut
// fixes the size at 2, so its cube must have 2 * 2 * 2 * 3 = 24 floats; with another length, the
// data would not complete the LUT and the S_OK expected for them would not come.
class LutTest : public AttributesTest {
protected:
    // Sets the four parts one after the other. There is no 3D LUT before the last one.
    static void setLut(IZelkClipProcessingAttributes& settings, const std::vector<float>& cube)
    {
        // S_FALSE means that the part has been taken but the LUT isn't complete. Until it is, the
        // mode "Sidecar" is refused.
        EXPECT_EQ(settings.SetClipAttribute(ZelkClipAttributeSidecarLutName, Value("look")), S_FALSE);
        EXPECT_EQ(settings.SetClipAttribute(ZelkClipAttributeSidecarLutTitle, Value("A look")), S_FALSE);
        EXPECT_EQ(settings.SetClipAttribute(ZelkClipAttributeSidecarLutSize, Value(uint16_t(2))), S_FALSE);
        EXPECT_EQ(settings.SetClipAttribute(ZelkClipAttributeLutMode, Value("Sidecar")), E_INVALIDARG);
        EXPECT_EQ(settings.SetClipAttribute(ZelkClipAttributeSidecarLutData, Value(cube)), S_OK);
        EXPECT_EQ(settings.SetClipAttribute(ZelkClipAttributeLutMode, Value("Sidecar")), S_OK);
    }
    static Ref<IZelkPost3DLut> activeLut(IZelkClipProcessingAttributes& settings)
    {
        // Stays null when there is no LUT; the call returns S_OK all the same.
        Ref<IZelkPost3DLut> lut;
        EXPECT_EQ(settings.GetPost3DLut(Out(lut)), S_OK);
        return lut;
    }
    static std::vector<float> makeCube(size_t size)
    {
        std::vector<float> cube(size * size * size * 3);
        // Size 2 gives 0, 1/24, 2/24 and so on up to 23/24. These values all differ, so a swapped
        // or missing one shows in a comparison.
        for (size_t i = 0; i < cube.size(); ++i) cube[i] = float(i) / float(cube.size());
        return cube;
    }
};

TEST_F(LutTest, StandsWhenItsPartsFitTogether)
{
    const std::vector<float> cube = makeCube(2);
    const auto clip = makeClip();
    // The copy gets its LUT first; the clip's settings must still have none when their turn comes.
    for (const auto& settings :
        {cloneAttributes<IZelkClipProcessingAttributes>(*clip), query<IZelkClipProcessingAttributes>(*clip)}) {
        EXPECT_FALSE(activeLut(*settings));
        setLut(*settings, cube);
        const auto lut = activeLut(*settings);
        ASSERT_TRUE(lut);
        uint32_t size = 0, bytes = 0;
        void* data = nullptr;
        EXPECT_EQ(textFrom([&](CFStringRef* text) { return lut->GetName(text); }), "look");
        EXPECT_EQ(textFrom([&](CFStringRef* text) { return lut->GetTitle(text); }), "A look");
        EXPECT_EQ(lut->GetSize(&size), S_OK);
        EXPECT_EQ(lut->GetResourceSizeBytes(&bytes), S_OK);
        EXPECT_EQ(lut->GetResourceCpu(&data), S_OK);
        EXPECT_EQ(size, 2u);
        // The 96 bytes of the table take up a whole page, and the rest of it must be zero; the
        // last float of the page is checked for that.
        EXPECT_EQ(bytes, systemPageSize());
        EXPECT_TRUE(std::equal(cube.begin(), cube.end(), static_cast<const float*>(data)));
        EXPECT_EQ(static_cast<const float*>(data)[bytes / 4 - 1], 0);
        EXPECT_EQ(get(*settings, ZelkClipAttributeSidecarLutData), describe(Value(cube)));
        EXPECT_EQ(get(*settings, ZelkClipAttributeSidecarLutSize), "u16 2");

        // Twelve bytes don't make a table of size 2, although they take up the same page.
        EXPECT_EQ(settings->SetClipAttribute(ZelkClipAttributeSidecarLutData, Value(std::vector<float>(3))), S_FALSE);
        EXPECT_EQ(settings->SetClipAttribute(ZelkClipAttributeSidecarLutData, Value(std::vector<float>())), S_FALSE);
        EXPECT_EQ(settings->SetClipAttribute(ZelkClipAttributeSidecarLutSize, Value(uint16_t(0))), S_FALSE);
        // 24 integers have as many bytes as 24 floats, so the length alone would let them pass;
        // the type of the elements has to be checked too.
        EXPECT_EQ(settings->SetClipAttribute(ZelkClipAttributeSidecarLutData, Value(std::vector<uint32_t>(24))),
            E_INVALIDARG);
        EXPECT_EQ(settings->SetClipAttribute(ZelkClipAttributeSidecarLutSize, Value("2")), E_INVALIDARG);
        EXPECT_FALSE(activeLut(*settings));
        // No call has removed the name, yet it can't be read while the parts don't make a LUT.
        EXPECT_EQ(get(*settings, ZelkClipAttributeSidecarLutName), "failure 80000008");
    }
}

TEST_F(LutTest, ComesBackFromTheSidecar)
{
    auto clip = makeClip();
    auto settings = query<IZelkClipProcessingAttributes>(*clip);
    // 0.25 comes through the decimal text unchanged, which a value such as 1/24 from makeCube
    // would not, so the tables can be compared exactly.
    const std::vector<float> cube(24, 0.25f);
    setLut(*settings, cube);
    EXPECT_EQ(clip->SaveSidecarFile(), S_OK);
    // Removing one part is enough to take the LUT away. The saved file still has all four, and the
    // reload brings them back.
    EXPECT_EQ(clip->SetMetadata(Text("post_3dlut_sidecar_name"), nullptr), S_FALSE);
    EXPECT_FALSE(activeLut(*settings));
    EXPECT_EQ(clip->ReloadSidecarFile(), S_OK);
    EXPECT_EQ(get(*settings, ZelkClipAttributeSidecarLutData), describe(Value(cube)));
    EXPECT_TRUE(activeLut(*settings));

    clip = openClip(*codec, clipPath);
    settings = query<IZelkClipProcessingAttributes>(*clip);
    EXPECT_EQ(get(*settings, ZelkClipAttributeLutMode), "Sidecar");
    EXPECT_EQ(get(*settings, ZelkClipAttributeSidecarLutTitle), "A look");
    EXPECT_TRUE(activeLut(*settings));
}

TEST_F(LutTest, OfTheClipNeedsAllItsParts)
{
    const std::vector<float> cube = makeCube(2);
    const auto* const bytes = reinterpret_cast<const uint8_t*>(cube.data());
    // The mode must stay last, at index 4, because the loop below leaves it in.
    const std::vector<MetadataItem> parts = {textItem("post_3dlut_embedded_name", "own"),
        textItem("post_3dlut_embedded_title", "Own"), u16Item("post_3dlut_embedded_size", 2),
        blobItem("post_3dlut_embedded_data", Bytes(bytes, bytes + 96)), textItem("post_3dlut_mode", "Embedded")};
    // The first four passes each leave out one part and must find no LUT. The last one erases
    // nothing: it shows that the set is complete, so the other results come from the missing part.
    for (size_t missing = 0; missing < parts.size(); ++missing) {
        ClipSettings settings{.metadata = parts};
        if (missing != 4) settings.metadata.erase(settings.metadata.begin() + long(missing));
        EXPECT_EQ(bool(activeLut(*query<IZelkClipProcessingAttributes>(*makeClip(settings)))), missing == 4);
    }

    // The references to the clip and its settings end with this line, and the LUT must remain
    // usable without them.
    const auto lut = activeLut(*query<IZelkClipProcessingAttributes>(*makeClip({.metadata = parts})));
    ZelkResourceType type{};
    void* resource = nullptr;
    EXPECT_EQ(lut->GetResourceGpu(nullptr, nullptr, &type, &resource), E_UNEXPECTED);
    EXPECT_EQ(lut->WriteCubeFile(nullptr), E_INVALIDARG);
    EXPECT_EQ(lut->WriteCubeFile(Text((folder / "none/look.cube").string())), E_FAIL);
    const std::string cubePath = folder / "look.cube";
    ASSERT_EQ(lut->WriteCubeFile(Text(cubePath)), S_OK);
    std::ifstream file(cubePath);
    const std::string text{std::istreambuf_iterator<char>(file), {}};
    EXPECT_NE(text.find("TITLE \"Own\""), text.npos) << text;
    EXPECT_NE(text.find("LUT_3D_SIZE 2"), text.npos) << text;
}

TEST_F(LutTest, HasACopyForEachQueueOfABackEnd)
{
    ASSERT_EQ(decoderPluginManager().setPluginDirectory(std::string(ZELK_BACK_END_FOLDER)), 1);
    ASSERT_EQ(codec->configuration().SetPipeline(ZelkPipelineMetal, nullptr, nullptr), S_OK);
    const auto settings = query<IZelkClipProcessingAttributes>(*makeClip());
    const std::vector<float> cube = makeCube(2);
    setLut(*settings, cube);
    const auto lut = activeLut(*settings);
    const auto copyFor = [&](void* queue) {
        ZelkResourceType type{};
        void* resource = nullptr;
        EXPECT_EQ(lut->GetResourceGpu(nullptr, queue, &type, &resource), S_OK);
        EXPECT_EQ(type, ZelkResourceTypeMetal);
        return resource;
    };
    int queue = 0;
    // Asking again for the same queue must give the same copy. The address of a local variable is
    // enough to tell a second queue from null, and that queue must get a copy of its own.
    void* const copy = copyFor(nullptr);
    EXPECT_EQ(copyFor(nullptr), copy);
    EXPECT_NE(copyFor(&queue), copy);
    EXPECT_EQ(lut->GetResourceGpu(nullptr, nullptr, nullptr, nullptr), E_POINTER);

    Ref<IZelkResourceManager> manager;
    codec->configuration().GetResourceManager(Out(manager));
    void* bytes = nullptr;
    EXPECT_EQ(manager->GetResourceHostPointer(nullptr, nullptr, copy, ZelkResourceTypeMetal, &bytes), S_OK);
    EXPECT_TRUE(std::equal(cube.begin(), cube.end(), static_cast<const float*>(bytes)));
}

// The manager asks the clip something. If the clip released a replaced 3D LUT with its mutex locked, this test would
// hang.
TEST_F(LutTest, GivesItsCopiesBackWithoutALock)
{
    struct AskingManager final : ScarceMemory {
        HRESULT CreateResource(void* context, void* queue, uint32_t size, ZelkResourceType type,
            ZelkResourceUsage usage, void** resource) override
        {
            constexpr uint32_t header = 16; // of the test's back-end
            return ScarceMemory::CreateResource(context, queue, size + header, type, usage, resource);
        }
        HRESULT ReleaseResource(void* context, void* queue, void* resource, ZelkResourceType type) override
        {
            // Runs while the clip is giving up a LUT, so this calls back into the clip from inside
            // one of its own methods.
            uint32_t width = 0;
            EXPECT_EQ(clip->GetWidth(&width), S_OK);
            return ScarceMemory::ReleaseResource(context, queue, resource, type);
        }
        // Not owned, and used without a check, so it must be set before the first copy is
        // released.
        IZelkClip* clip = nullptr;
    };
    const auto manager = Ref<AskingManager>::take(new AskingManager);
    ASSERT_EQ(decoderPluginManager().setPluginDirectory(std::string(ZELK_BACK_END_FOLDER)), 1);
    ASSERT_EQ(codec->configuration().SetPipeline(ZelkPipelineMetal, nullptr, nullptr), S_OK);
    codec->configuration().SetResourceManager(manager.get());
    const auto clip = makeClip();
    manager->clip = clip.get();
    const auto settings = query<IZelkClipProcessingAttributes>(*clip);
    // The LUT goes in two ways: by a reload, since it was never saved here, and by the removal of
    // one of its parts.
    for (const bool reloads : {true, false}) {
        setLut(*settings, makeCube(2));
        ZelkResourceType type{};
        void* resource = nullptr;
        // The reference from activeLut ends with this statement. After that, the test holds no LUT
        // of its own that could keep the copy alive when the clip drops it.
        EXPECT_EQ(activeLut(*settings)->GetResourceGpu(nullptr, nullptr, &type, &resource), S_OK);
        EXPECT_EQ(manager->inUse, 1);
        if (reloads) {
            EXPECT_EQ(clip->ReloadSidecarFile(), S_OK);
        } else {
            EXPECT_EQ(clip->SetMetadata(Text("post_3dlut_sidecar_name"), nullptr), S_FALSE);
        }
        // Checked right after the call: the copy must have gone back before the clip's method
        // returned.
        EXPECT_EQ(manager->inUse, 0);
    }
}

} // namespace
} // namespace zelk::test
