// Compares developed frames with pictures that were made without this library.

#include "api/values/variant.h"
#include "platform/fnv1a.h"
#include "test_caller.h"

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <string>
#include <type_traits>
#include <variant>
#include <vector>

namespace zelk::test {
namespace {

template <class Attribute>
struct Setting {
    Attribute attribute;
    std::variant<const char*, float, uint16_t, uint32_t, int16_t> value;
};

// One case of the test. The name also finds the expected picture, as name plus ".ppm", and becomes
// the test's name without its hyphens, so it must stay unique even when they are gone.
struct SamplePicture {
    const char* name;
    const char* clip;
    ZelkResolutionScale scale;
    std::vector<Setting<ZelkClipAttribute>> clipSettings;
    std::vector<Setting<ZelkFrameAttribute>> frameSettings;
    int largestDifference; // of 65535; at most 5 of 100 samples may differ by more than 2
    uint32_t hash;         // of our own samples, which must be the same on every machine
};
// GoogleTest finds this by argument-dependent lookup, so it must stay in the namespace of
// SamplePicture. Without it, a failure would print the bytes of the struct.
void PrintTo(const SamplePicture& picture, std::ostream* out)
{
    *out << picture.name;
}

// Shortens the cast that makes the variant hold a uint16_t; a bare 1 in the table wouldn't
// compile.
uint16_t u16(int value)
{
    return uint16_t(value);
}

// The limit of difference belongs to the case: "variant1-full" allows 2, so no sample may be
// further off, while "variant0-half" allows single samples to be off by 5000. A deliberate change
// to the arithmetic of development changes the hashes even where the pictures stay within their
// limits.
const SamplePicture samplePictures[] = {
    {"variant0-full", "variant0", ZelkResolutionScaleFull, {}, {}, 1000, 0xef0aef5f},
    {"variant0-half", "variant0", ZelkResolutionScaleHalf,
        {{ZelkClipAttributeGamma, "Corvantine Film"}, {ZelkClipAttributeGamut, "Rec.2020"}},
        {{ZelkFrameAttributeExposure, 1.0f}, {ZelkFrameAttributeKelvin, 4000u}, {ZelkFrameAttributeTint, int16_t{20}}},
        5000, 0xa044277b},
    {"variant0-quarter", "variant0", ZelkResolutionScaleQuarterFlipped,
        {{ZelkClipAttributeGamma, "Rec.2100 Hybrid Log Gamma"}, {ZelkClipAttributeGamut, "Rec.2020"},
            {ZelkClipAttributeHighlightRecovery, u16(1)}, {ZelkClipAttributeGamutCompression, u16(0)}},
        {}, 2000, 0xe0c65bff},
    {"variant1-full", "variant1", ZelkResolutionScaleFull, {}, {}, 2, 0xc1cb2ac2},
    {"variant1-half", "variant1", ZelkResolutionScaleHalfFlipped,
        {{ZelkClipAttributeGamma, "Corvantine Custom"}, {ZelkClipAttributeContrast, 1.3f},
            {ZelkClipAttributeSaturation, 0.6f}, {ZelkClipAttributeMidpoint, 0.45f},
            {ZelkClipAttributeHighlights, 0.8f}, {ZelkClipAttributeShadows, 1.2f},
            {ZelkClipAttributeVideoBlackLevel, u16(1)}},
        {}, 2000, 0xa5c46a5b},
    {"variant1-quarter", "variant1", ZelkResolutionScaleQuarter,
        {{ZelkClipAttributeGamma, "Rec.709"}, {ZelkClipAttributeGamut, "Rec.709"},
            {ZelkClipAttributeGamutCompression, u16(0)}},
        {{ZelkFrameAttributeExposure, -1.0f}}, 1000, 0x18ffb27a},
    {"variant2-full", "variant2", ZelkResolutionScaleFull, {}, {}, 2, 0xf5f6e436},
    {"variant2-half", "variant2", ZelkResolutionScaleHalf,
        {{ZelkClipAttributeGamma, "ACEScct"}, {ZelkClipAttributeGamut, "ACES AP1"},
            {ZelkClipAttributeColourScience, u16(5)}, {ZelkClipAttributeHighlightRecovery, u16(1)}},
        {}, 2, 0x5ba1c425},
    {"variant2-quarter", "variant2", ZelkResolutionScaleQuarterFlipped,
        {{ZelkClipAttributeGamma, "Corvantine Extended Video"}, {ZelkClipAttributeGamut, "DCI-P3 D65"}},
        {{ZelkFrameAttributeExposure, 0.5f}}, 2000, 0xd61dd50f},
    {"variant3-full", "variant3", ZelkResolutionScaleFull, {}, {}, 60, 0x9411a0a9},
    {"variant3-half", "variant3", ZelkResolutionScaleHalfFlipped,
        {{ZelkClipAttributeGamma, "Linear"}, {ZelkClipAttributeGamut, "Corvantine"},
            {ZelkClipAttributeGamutCompression, u16(0)}},
        {}, 200, 0xaa53b3cc},
    {"variant3-quarter", "variant3", ZelkResolutionScaleQuarter, {{ZelkClipAttributeGamma, "Rec.709"}},
        {{ZelkFrameAttributeKelvin, 4000u}, {ZelkFrameAttributeTint, int16_t{-20}}}, 400, 0x92641e61},
};

// Serves clip and frame attributes alike, since the setter comes as a pointer to a member
// function.
template <class Settings, class Attributes, class Set>
void apply(const Settings& settings, Attributes& attributes, Set set)
{
    for (const auto& setting : settings) {
        VARIANT value;
        // Text needs a branch of its own because the variant gets a string object made from it,
        // whereas numbers are stored as they are. The choice is made at compile time for each
        // alternative, so setVariant is never instantiated for const char*.
        std::visit(
            [&](auto plain) {
                if constexpr (std::is_same_v<decltype(plain), const char*>) {
                    setVariantText(value, plain);
                } else {
                    setVariant(value, plain);
                }
            },
            setting.value);
        // EXPECT rather than ASSERT, so that a refused setting is reported by its code in
        // hexadecimal and the ones after it are still tried.
        EXPECT_EQ((attributes.*set)(setting.attribute, &value), S_OK) << std::hex << setting.attribute;
        // Releases the string that a text value holds. The setter has returned by now, so the
        // value is no longer needed here.
        VariantClear(&value);
    }
}

struct Picture16 {
    uint32_t width = 0, height = 0;
    std::vector<uint16_t> samples;
};

// Reads a binary PPM with two bytes per sample, the high byte first. A file that can't be opened
// leaves both sizes at zero and fails the check at the end.
Picture16 readPpm(const std::string& path)
{
    std::ifstream file(path, std::ios::binary);
    std::string magic;
    uint32_t maximum = 0;
    Picture16 picture;
    file >> magic >> picture.width >> picture.height >> maximum;
    // Skips the one whitespace byte between the header and the samples. Left in place, it would
    // shift every sample by a byte.
    file.get();
    // Starting with a size_t keeps the product from wrapping at 32 bits.
    picture.samples.resize(size_t{3} * picture.width * picture.height);
    for (uint16_t& sample : picture.samples) {
        // The high byte is read in a statement of its own because the operands of | have no fixed
        // order of evaluation. Bytes 0x12 and 0x34 give 0x1234.
        const int high = file.get();
        sample = uint16_t(high << 8 | file.get());
    }
    // Reading past the end puts the stream into a failed state, so this also catches a file that
    // is cut short.
    EXPECT_TRUE(file) << path;
    return picture;
}

class SamplePictures : public CodecTest, public testing::WithParamInterface<SamplePicture> {
protected:
    // Returns its picture through a parameter because ASSERT macros need a function that returns
    // void. If one of them fails, the picture stays 0 by 0 and the caller's comparison of sizes
    // ends the test.
    void develop(const SamplePicture& sample, Picture16& picture)
    {
        const auto clip = openSample(sample.clip);
        // Sets the fixture's frame, which the lines below work on.
        ASSERT_EQ(read(*clip, 0), S_OK);
        IZelkJob* job = nullptr;
        // The settings go into clones, which are then handed to the job explicitly.
        const auto clipAttributes = cloneAttributes<IZelkClipProcessingAttributes>(*clip);
        const auto frameAttributes = cloneAttributes<IZelkFrameProcessingAttributes>(*frame);
        apply(sample.clipSettings, *clipAttributes, &IZelkClipProcessingAttributes::SetClipAttribute);
        apply(sample.frameSettings, *frameAttributes, &IZelkFrameProcessingAttributes::SetFrameAttribute);
        frame->SetResolutionScale(sample.scale);
        // The cast to uint16_t and the three samples per pixel below depend on this format.
        frame->SetResourceFormat(ZelkResourceFormatRgb16);
        ASSERT_EQ(frame->CreateDecodeAndProcessJob(clipAttributes.get(), frameAttributes.get(), &job), S_OK);
        ASSERT_EQ(finish(job), S_OK);
        void* pixels = nullptr;
        // The size is taken from the image, since it depends on the resolution scale.
        image->GetWidth(&picture.width);
        image->GetHeight(&picture.height);
        image->GetResource(&pixels);
        const auto* const first = static_cast<const uint16_t*>(pixels);
        picture.samples.assign(first, first + size_t{3} * picture.width * picture.height);
    }
};

TEST_P(SamplePictures, ComeOutAsTheyShould)
{
    const SamplePicture& sample = GetParam();
    const Picture16 expected = readPpm(std::string(ZELK_TEST_DATA "/") + sample.name + ".ppm");
    Picture16 picture;
    develop(sample, picture);
    ASSERT_EQ(picture.width, expected.width);
    ASSERT_EQ(picture.height, expected.height);
    int largest = 0;
    size_t apart = 0;
    for (size_t i = 0; i < expected.samples.size(); ++i) {
        // Both samples are promoted to int before the subtraction, so a negative difference
        // doesn't wrap around.
        const int difference = std::abs(picture.samples[i] - expected.samples[i]);
        largest = std::max(largest, difference);
        apart += difference > 2;
    }
    EXPECT_LE(largest, sample.largestDifference);
    // The limit of 5 in 100 without a division: of 6000 samples, 300 may be apart, as 300 * 20 =
    // 6000.
    EXPECT_LE(apart * 20, expected.samples.size());
    const auto* const bytes = reinterpret_cast<const char*>(picture.samples.data());
    // Finds changes that are too small for the comparison above. It covers our own samples as they
    // lie in memory, not the expected ones.
    EXPECT_EQ(hashFnv1a({bytes, picture.samples.size() * sizeof(uint16_t)}), sample.hash);
}

INSTANTIATE_TEST_SUITE_P(All, SamplePictures, testing::ValuesIn(samplePictures), [](const auto& info) {
    std::string name = info.param.name;
    // GoogleTest doesn't accept a hyphen in the name of a test, so "variant0-full" becomes
    // "variant0full".
    std::erase(name, '-');
    return name;
});

} // namespace
} // namespace zelk::test
