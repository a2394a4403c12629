// Checks what an open clip says of itself: size, time, metadata, sound, motion data and its sidecar.

#include "api/clip/clip.h"
#include "api/clip/resolution_scale.h"
#include "clip_maker.h"
#include "colour/calibration_data.h"
#include "joining_thread.h"
#include "shortage.h"
#include "test_caller.h"
#include "values.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <future>
#include <string>
#include <thread>
#include <vector>

namespace zelk::test {
namespace {

// Each test writes a clip into the test's own folder, opens it through the codec and asks it
// through one of its interfaces. Values and result codes are mostly compared as text, so that one
// expectation covers type, value and failure at once. Out variables often start with a wrong
// value, to prove that the call writes them.
class ClipTest : public CodecTest {
protected:
    // A clip finds its sidecar beside itself under its own name with another extension, so this
    // name has to keep the stem of clipPath.
    const std::string sidecarPath = folder / "clip.sidecar";
};

// Writes exactly the given characters, with no terminator, so that a test controls every byte and
// line number of a sidecar.
void writeText(const std::string& path, std::string_view text)
{
    writeFile(path, Bytes(text.begin(), text.end()));
}

// Gives the value with its type, such as "u16 5", or the result code of a failed call, such as
// "failure 80000003". Tests can therefore expect a failure in the same way as a value.
std::string metadata(IZelkClip& clip, const char* key)
{
    return valueFrom([&](VARIANT* value) { return clip.GetMetadata(Text(key), value); });
}

// Gives the bare result code as text: "0" for S_OK, otherwise for example "80000003". The value
// goes through as it is, so a null reaches the clip, which takes it as a wish to drop the change.
std::string setMetadata(IZelkClip& clip, const char* key, const VARIANT* value)
{
    return resultName(clip.SetMetadata(Text(key), value));
}

TEST_F(ClipTest, OpensWhatItsCamerasRecorded)
{
    // These models must fail to open even if they have a calibration table with rows. The other
    // models are judged by their table alone.
    constexpr std::array<uint32_t, 6> refused = {0, 2, 19, 34, 35, 41};
    // The bound is inclusive, so the number equal to the count of tables is tried too. A null from
    // the lookup counts as a camera that must be refused.
    for (uint32_t model = 0; model <= cameraCalibrationTables.size(); ++model) {
        const CameraCalibrationTable* const table = cameraCalibrationTable(model);
        const bool opens = table && !table->variantRows.empty() && std::ranges::count(refused, model) == 0;
        // Camera numbers have at least two digits: model 7 becomes "Corvantine Camera 07", model
        // 12 becomes "Corvantine Camera 12".
        const std::string camera = (model < 10 ? "Corvantine Camera 0" : "Corvantine Camera ") + std::to_string(model);
        writeClip(clipPath, {.metadata = {textItem("camera_type", camera)}});
        Ref<IZelkClip> clip;
        EXPECT_EQ(codec->OpenClip(Text(clipPath), Out(clip)), opens ? S_OK : E_FAIL) << camera;
        EXPECT_EQ(bool(clip), opens);
        if (!clip) continue;
        EXPECT_EQ(textFrom([&](CFStringRef* text) { return clip->GetCameraType(text); }), camera);
    }
}

TEST_F(ClipTest, CountsTheFramesOfAllParts)
{
    // The last timecode is that of frame count minus one. At 24 frames a second, frame 239 is 9 ×
    // 24 + 23, hence 09:23; at 48, frame 198 is 4 × 48 + 6, hence 04:06. With drop frame, the last
    // frame is 1798 + 59 = 1857; the labels ;00 and ;01 are skipped at minute one, so it is named
    // like 1859 = 61 × 30 + 29, hence 01:01;29.
    const struct {
        ClipSettings settings;
        float rate;
        const char* lastTimecode;
    } cases[] = {{{.frames = 240}, 24, "01:00:09:23"}, {{.frames = 199, .parts = 2}, 48, "01:00:04:06"},
        {{.frames = 60, .timeScale = 30000, .frameDuration = 1001, .startFrame = 1798, .dropFrame = true}, 29.97003f,
            "00:01:01;29"},
        {{.frames = 5, .hasTimecode = false}, 24, "no text"}};
    for (const auto& [settings, expectedRate, lastTimecode] : cases) {
        const auto clip = makeClip(settings);
        uint64_t frames = 0;
        float rate = 0;
        EXPECT_EQ(clip->GetFrameCount(&frames), S_OK);
        EXPECT_EQ(clip->GetFrameRate(&rate), S_OK);
        EXPECT_EQ(frames, settings.frames);
        EXPECT_FLOAT_EQ(rate, expectedRate);
        CFStringRef text = nullptr;
        // Frame numbers start at 0, so the count itself is already one too far. The clip without
        // timecode must give the same two errors, which means that the arguments are checked
        // before the timecode is looked for.
        EXPECT_EQ(clip->GetTimecodeForFrame(frames, &text), E_INVALIDARG);
        EXPECT_EQ(clip->GetTimecodeForFrame(0, nullptr), E_POINTER);
        const HRESULT first = clip->GetTimecodeForFrame(0, &text);
        EXPECT_EQ(first, settings.hasTimecode ? S_OK : E_UNEXPECTED);
        releaseCFString(text);
        EXPECT_EQ(
            textFrom([&](CFStringRef* string) { return clip->GetTimecodeForFrame(frames - 1, string); }), lastTimecode);

        uint32_t startFrame = 0;
        bool dropFrame = false;
        // A missing timecode is E_FAIL here but E_UNEXPECTED from GetTimecodeForFrame. Callers can
        // tell these codes apart, so neither should be changed to match the other.
        const HRESULT result = query<IZelkClipEx>(*clip)->GetTimecodeInfo(&startFrame, &dropFrame);
        EXPECT_EQ(result, settings.hasTimecode ? S_OK : E_FAIL);
        EXPECT_EQ(dropFrame, settings.hasTimecode && settings.dropFrame);
    }
}

// Every interface leads back to the same object. A query adds a reference only when it succeeds.
TEST_F(ClipTest, IsOneObjectWithManyFaces)
{
    const auto clip = makeClip({});
    for (const REFIID id : {IUnknown::id, IZelkClip::id, IZelkClipEx::id, IZelkClipResolutions::id, IZelkClipAudio::id,
             IZelkClipProcessingAttributes::id, IZelkMetadataAccess::id, IZelkClipAccelerometer::id,
             IZelkClipGyroscope::id, IZelkClipMotionCombined::id, IZelkClipScaleInfo::id}) {
        // Each round takes three references: face, again and identity. All interfaces share one
        // count, so three calls of Release through face give them all back.
        void *face = nullptr, *again = nullptr, *identity = nullptr;
        ASSERT_EQ(clip->QueryInterface(id, &face), S_OK);
        ASSERT_EQ(static_cast<IUnknown*>(face)->QueryInterface(id, &again), S_OK);
        ASSERT_EQ(static_cast<IUnknown*>(face)->QueryInterface(IUnknown::id, &identity), S_OK);
        EXPECT_EQ(face, again);
        EXPECT_EQ(identity, clip.get());
        for (int i = 0; i < 3; ++i) static_cast<IUnknown*>(face)->Release();
    }
    // Starts as a valid pointer to show that a failed query sets it to null and does not just
    // leave it alone.
    void* none = clip.get();
    EXPECT_EQ(clip->QueryInterface(IZelkFrame::id, &none), E_NOINTERFACE);
    EXPECT_EQ(none, nullptr);
    EXPECT_EQ(clip->QueryInterface(IZelkClip::id, nullptr), E_POINTER);
    // This query leads to another object, the codec that opened the clip. That is why IZelkCodec
    // is not in the list above, where the identity has to be the clip.
    EXPECT_EQ(query<IZelkCodec>(*clip).get(), codec.get());
    EXPECT_EQ(clip->UnsupportedOperation1(), E_NOTIMPL);
    // Release returns the count that is left. It is 1, the reference held by this test, only if
    // none of the queries above leaked a reference or gave back one too many.
    clip->AddRef();
    EXPECT_EQ(clip->Release(), 1u);
}

TEST_F(ClipTest, HasASizeForEachScale)
{
    using Sizes = std::vector<std::pair<uint32_t, uint32_t>>;
    // Sizes may number fewer than four, but blockRows has an entry for each of the four scales.
    // Each size has as many rows of blocks as the others: in variant1 184 / 8 = 92 / 4 = 23, in
    // variant2 180 / 12 = 120 / 8 = 15. The second size need not be half of the first: 232 is two
    // thirds of 348.
    const struct {
        const char* sample;
        Sizes sizes;
        std::vector<int32_t> blockRows;
        ZelkResolutionScale fullScale;
    } cases[] = {{"variant1", {{352, 184}, {176, 92}, {88, 46}, {44, 23}}, {8, 4, 2, 1}, ZelkResolutionScaleFull},
        {"variant2", {{348, 180}, {232, 120}, {116, 60}, {58, 30}}, {12, 8, 4, 2}, ZelkResolutionScaleFull},
        {"variant3", {{352, 184}, {176, 92}, {88, 46}}, {8, 4, 2, 2}, ZelkResolutionScaleHalf}};
    for (const auto& [sample, expected, blockRows, fullScale] : cases) {
        const auto clip = openSample(sample);
        const auto sizes = query<IZelkClipResolutions>(*clip);
        const auto scales = query<IZelkClipScaleInfo>(*clip);
        uint32_t count = 0, width = 0, height = 0;
        ZelkResolutionScale scale{};
        EXPECT_EQ(sizes->GetResolutionCount(&count), S_OK);
        EXPECT_EQ(count, expected.size());
        for (uint32_t i = 0; i < 4; ++i) {
            // A scale below the smallest size gives the smallest size again. In variant3, which
            // has three sizes, index 3 becomes min(3, 2) = 2 and so 88 by 46.
            const auto& [expectedWidth, expectedHeight] = expected[std::min<size_t>(i, count - 1)];
            // A flipped scale has the same size as the upright one.
            for (const uint32_t flip : {0, 1}) {
                EXPECT_EQ(sizes->GetResolutionForScale(indexToResolutionScale(i, flip), &width, &height), S_OK);
                EXPECT_EQ(std::pair(width, height), std::pair(expectedWidth, expectedHeight));
            }
            // The width may be left out by passing null; the height must still arrive.
            EXPECT_EQ(sizes->GetResolution(i, nullptr, &height), S_OK);
            EXPECT_EQ(height, expectedHeight);
            int32_t rows = 0;
            EXPECT_EQ(scales->GetBlockHeight(indexToResolutionScale(i, 1), &rows), S_OK);
            EXPECT_EQ(rows, blockRows[i]);
        }
        // Any number can be cast to the enum, so the clip has to refuse values that are no scale.
        EXPECT_EQ(sizes->GetResolutionForScale(ZelkResolutionScale(code("abcd")), &width, &height), E_INVALIDARG);
        // Both directions must fit. With 176 by 5000 in variant1 the full width of 352 is too
        // much, so the answer is the half scale; the second pair limits the height in the same
        // way. Looking at one direction only would give the full scale for one of the pairs.
        for (const auto& [roomAcross, roomDown] : {std::pair(expected[1].first, 5000u), {5000u, expected[1].second}}) {
            EXPECT_EQ(sizes->GetClosestScaleForResolution(roomAcross, roomDown, 0, &scale), S_OK);
            EXPECT_EQ(scale, ZelkResolutionScaleHalf);
        }
        // Nothing fits into one pixel, yet the call succeeds with the smallest scale. The third
        // argument asks for the flipped form. The answer is the eighth scale even for variant3,
        // which has only three sizes.
        EXPECT_EQ(sizes->GetClosestScaleForResolution(1, 1, 1, &scale), S_OK);
        EXPECT_EQ(scale, ZelkResolutionScaleEighthFlipped);
        // A clip may not offer the full scale. Variant3 answers with the half scale, and its width
        // and height are still those of its first size.
        EXPECT_EQ(scales->GetEffectiveScale(ZelkResolutionScaleFull, &scale), S_OK);
        EXPECT_EQ(scale, fullScale);
        EXPECT_EQ(clip->GetWidth(&width), S_OK);
        EXPECT_EQ(clip->GetHeight(&height), S_OK);
        EXPECT_EQ(std::pair(width, height), expected[0]);
    }
}

TEST_F(ClipTest, HasASizeWithoutItsFirstFrame)
{
    // Frame 0 is among the dropped ones, so the size cannot depend on reading it. The first case
    // also shows that the width given to the writer is not what the clip reports: 400 goes in, 352
    // comes out. The second has two parts and takes its size with crop metadata present.
    const struct {
        ClipSettings settings;
        uint32_t width, height;
    } cases[] = {{{.width = 400, .droppedFrames = {0, 1, 2}}, 352, 184},
        {{.droppedFrames = {0, 1, 2},
             .parts = 2,
             .metadata = {floatPairItem("crop_origin", 0, 16), floatPairItem("crop_size", 384, 184)}},
            368, 184}};
    for (const auto& [settings, expectedWidth, expectedHeight] : cases) {
        const auto clip = makeClip(settings);
        uint32_t width = 0, height = 0;
        EXPECT_EQ(clip->GetWidth(&width), S_OK);
        EXPECT_EQ(clip->GetHeight(&height), S_OK);
        EXPECT_EQ(std::pair(width, height), std::pair(expectedWidth, expectedHeight));
    }
}

TEST_F(ClipTest, IsSqueezedAsItsOverrideOrItsMetadataSay)
{
    const auto heightOf = [](IZelkClip& clip) {
        uint32_t height = 0;
        EXPECT_EQ(clip.GetHeight(&height), S_OK);
        return height;
    };
    const auto settingOf = [](IZelkClip& clip) {
        Ref<IZelkAnamorphicOverride> anamorphic;
        ZelkAnamorphic setting{};
        EXPECT_EQ(clip.GetAnamorphicOverride(Out(anamorphic)), S_OK);
        EXPECT_EQ(anamorphic->GetOverride(&setting), S_OK);
        return setting;
    };
    // The metadata ask for a 2x squeeze and enable it, but the configuration does not heed them
    // yet, so the height stays at 184 and the setting reads as disabled.
    writeClip(clipPath, {.metadata = {textItem("anamorphic", "2x"), u16Item("anamorphic_enable", 1)}});
    auto clip = openClip(*codec, clipPath);
    EXPECT_EQ(heightOf(*clip), 184u);
    EXPECT_EQ(settingOf(*clip), ZelkAnamorphicDisabled);

    Ref<IZelkAnamorphicOverride> anamorphic;
    factory->CreateAnamorphicOverride(Out(anamorphic));
    // The squeeze shows in the height: 184 / 2 = 92 for ZelkAnamorphic200, and 184 / 1.5 = 122.7
    // is cut to 122 for ZelkAnamorphic150.
    const std::pair<ZelkAnamorphic, uint32_t> heights[] = {{ZelkAnamorphic133, 138}, {ZelkAnamorphic150, 122},
        {ZelkAnamorphic166, 108}, {ZelkAnamorphic180, 100}, {ZelkAnamorphic200, 92}, {ZelkAnamorphicDisabled, 184}};
    for (const auto& [setting, height] : heights) {
        EXPECT_EQ(anamorphic->SetOverride(setting), S_OK);
        // An unknown setting is accepted with S_OK but changes nothing. The clone below still has
        // to show the setting made just before.
        EXPECT_EQ(anamorphic->SetOverride(ZelkAnamorphic(code("abcd"))), S_OK);
        Ref<IZelkClip> clone;
        ASSERT_EQ(clip->CloneWithAnamorphicOverride(anamorphic.get(), Out(clone)), S_OK);
        EXPECT_EQ(heightOf(*clone), height);
        EXPECT_EQ(settingOf(*clone), setting);
    }
    // With both arguments null the missing override is reported first. Only with a valid override
    // does the missing output give E_POINTER.
    EXPECT_EQ(clip->CloneWithAnamorphicOverride(nullptr, nullptr), E_INVALIDARG);
    EXPECT_EQ(clip->CloneWithAnamorphicOverride(anamorphic.get(), nullptr), E_POINTER);

    // The metadata only matter when there is no override.
    codec->configuration().SetAnamorphicFromMetadata(true);
    // The default override defers to the metadata: enabled, "2x" gives 92; not enabled, the same
    // text has no effect and the height is 184. Any other override wins, so ZelkAnamorphic150
    // gives 122 although the metadata say 2x.
    const struct {
        ZelkAnamorphic overridden;
        uint16_t enabled;
        ZelkAnamorphic setting;
        uint32_t height;
    } cases[] = {{ZelkAnamorphicDefault, 1, ZelkAnamorphic200, 92},
        {ZelkAnamorphicDefault, 0, ZelkAnamorphicDisabled, 184}, {ZelkAnamorphic150, 1, ZelkAnamorphic150, 122}};
    for (const auto& [overridden, enabled, setting, height] : cases) {
        writeClip(clipPath, {.metadata = {textItem("anamorphic", "2x"), u16Item("anamorphic_enable", enabled)}});
        anamorphic->SetOverride(overridden);
        ASSERT_EQ(codec->OpenClipWithAnamorphicOverride(Text(clipPath), anamorphic.get(), Out(clip)), S_OK);
        EXPECT_EQ(heightOf(*clip), height);
        EXPECT_EQ(settingOf(*clip), setting);
    }
}

// Cloning refuses a null override, so a clone needs an override object even when the test has
// nothing to override. The clone holds no claim on the original, which may be closed at once. If
// cloning fails, the test records it and the reference returned is empty.
Ref<IZelkClip> cloneOf(IZelkFactory& factory, IZelkClip& clip)
{
    Ref<IZelkAnamorphicOverride> anamorphic;
    Ref<IZelkClip> clone;
    factory.CreateAnamorphicOverride(Out(anamorphic));
    EXPECT_EQ(clip.CloneWithAnamorphicOverride(anamorphic.get(), Out(clone)), S_OK);
    return clone;
}

// Processing attributes are worked out from the metadata when they are asked for, and a clone
// copies what was worked out, not the unsaved metadata. The order of the calls is therefore the
// point of this test.
TEST_F(ClipTest, ACloneTakesUnsavedSettingsOnlyOnceTheyWereUsed)
{
    const auto contrastOf = [](IZelkClip& clip) {
        const auto attributes = query<IZelkClipProcessingAttributes>(clip);
        return valueFrom(
            [&](VARIANT* value) { return attributes->GetClipAttribute(ZelkClipAttributeContrast, value); });
    };
    writeText(sidecarPath, R"({"tone_curve_contrast": 1.25})");
    const auto clip = makeClip({});
    EXPECT_EQ(contrastOf(*clip), "f32 1.25");
    EXPECT_EQ(setMetadata(*clip, "tone_curve_contrast", Value(1.5f)), "0");
    // The clip has not been asked for its contrast since the change, so the clone knows nothing of
    // 1.5 and takes 1.25 from the sidecar on disk.
    EXPECT_EQ(contrastOf(*cloneOf(*factory, *clip)), "f32 1.25");
    // This question makes the clip work out its attributes with the new value. Without it the next
    // clone would have 1.25 too.
    EXPECT_EQ(contrastOf(*clip), "f32 1.5");
    const auto clone = cloneOf(*factory, *clip);
    EXPECT_EQ(contrastOf(*clone), "f32 1.5");
    // The clone has the contrast of 1.5 only as an attribute. Its metadata come from the sidecar
    // and still say 1.25.
    EXPECT_EQ(metadata(*clone, "tone_curve_contrast"), "f32 1.25");
    // Changing any metadata, even the unrelated scene, makes the clone work out its attributes
    // afresh. The copied 1.5 is lost and the 1.25 of its own metadata returns.
    EXPECT_EQ(setMetadata(*clone, "scene", Value("2")), "0");
    EXPECT_EQ(contrastOf(*clone), "f32 1.25");
}

// A clip of several parts looks for its sidecar as it opens, so its clone can save one.
TEST_F(ClipTest, ACloneSavesNoSidecarThatItNeverLookedFor)
{
    for (const uint32_t parts : {1, 2}) {
        // The text has no space after the colon, so a save in the clip's own layout changes the
        // bytes even though the value stays the same. It is written in each round because the save
        // at the end of the round before replaced it.
        writeText(sidecarPath, R"({"scene":"1"})");
        const Bytes before = readFile(sidecarPath);
        const auto clone = cloneOf(*factory, *makeClip({.parts = parts}));
        // Starts as the opposite of the expected answer, so that the call has to write it.
        bool attached = parts == 1;
        EXPECT_EQ(clone->GetSidecarFileAttached(&attached), S_OK);
        EXPECT_EQ(attached, parts > 1);
        // A clone with one part has not looked for the sidecar yet. Saving now would overwrite
        // settings it has never read, so the call must fail and leave the file untouched.
        EXPECT_EQ(clone->SaveSidecarFile(), parts > 1 ? S_OK : E_FAIL);
        EXPECT_EQ(readFile(sidecarPath) == before, parts == 1);
        // Asking for metadata makes the clone look for its sidecar, after which the same save
        // succeeds.
        EXPECT_EQ(metadata(*clone, "scene"), "1");
        EXPECT_EQ(clone->SaveSidecarFile(), S_OK);
    }
}

TEST_F(ClipTest, GivesItsMetadataByNameAndInTurn)
{
    const auto clip = makeClip({.metadata = {floatPairItem("safe_area", 0.9f, 0.8f), textItem("scene", "12b"),
                                    blobItem("post_3dlut_embedded_data", {1, 2, 3}), textItem(".timeline_id", "x")}});
    // The list mixes keys written above with some that the test did not pass to the writer. A key
    // the clip has no value for, such as "take", fails with the same code as a key that does not
    // exist.
    const std::pair<const char*, const char*> values[] = {{"safe_area", "f32 0.9 0.8"}, {"scene", "12b"},
        {"viewing_cvngen", "u16 5"}, {"multicard_volume_count", "u32 1"}, {"analog_gain", "f32 1"},
        {"post_3dlut_embedded_data", "u8 1 2 3"}, {".timeline_id", "x"}, {"take", "failure 80000003"},
        {"no such key", "failure 80000003"}};
    for (const auto& [key, value] : values) EXPECT_EQ(metadata(*clip, key), value) << key;
    EXPECT_EQ(clip->GetMetadata(nullptr, nullptr), E_INVALIDARG);
    EXPECT_EQ(clip->GetMetadata(Text("scene"), nullptr), E_POINTER);

    const auto walk = [&](uint32_t filter) {
        IZelkMetadataIterator* iterator = nullptr;
        EXPECT_EQ(query<IZelkMetadataAccess>(*clip)->GetMetadataIterator(filter, &iterator), S_OK);
        return readMetadata(iterator);
    };
    // Filter 2 gives all keys, also those that begin with a dot. Filter 1 gives one fewer, the one
    // without ".timeline_id". Other filters succeed but give an iterator with nothing in it.
    const auto all = walk(2);
    // Walking and asking by name must agree on each value, whichever way the clip keeps it.
    for (const auto& [key, value] : all) EXPECT_EQ(metadata(*clip, key.c_str()), value);
    EXPECT_EQ(all.at(".timeline_id"), "x");
    EXPECT_EQ(walk(1).size(), all.size() - 1);
    EXPECT_TRUE(walk(0).empty());
    EXPECT_TRUE(walk(3).empty());

    Ref<IZelkMetadataIterator> iterator;
    ASSERT_EQ(clip->GetMetadataIterator(Out(iterator)), S_OK);
    // Next gives S_OK for each step, S_FALSE once when it passes the last item and E_FAIL from
    // then on. After the end there is no key or value, but a null pointer is still reported before
    // that.
    HRESULT step = S_OK;
    while (step == S_OK) step = iterator->Next();
    Value value;
    CFStringRef key = nullptr;
    EXPECT_EQ(step, S_FALSE);
    EXPECT_EQ(iterator->Next(), E_FAIL);
    EXPECT_EQ(iterator->GetKey(&key), E_FAIL);
    EXPECT_EQ(iterator->GetData(&value), E_FAIL);
    EXPECT_EQ(iterator->GetData(nullptr), E_POINTER);
}

TEST_F(ClipTest, KeepsChangesInItsSidecar)
{
    auto clip = makeClip({.metadata = {textItem("scene", "1")}});
    bool attached = true;
    EXPECT_EQ(clip->GetSidecarFileAttached(&attached), S_OK);
    EXPECT_FALSE(attached);
    // A change must match the type and length that its key demands: safe_area takes two floats,
    // not one, and scene takes text, not a number. Quotes have a code of their own, 80000008. The
    // camera's identity and keys that begin with a dot cannot be changed at all.
    EXPECT_EQ(setMetadata(*clip, "scene", Value("2")), "0");
    EXPECT_EQ(setMetadata(*clip, "safe_area", Value(std::vector<float>{0.5f, 0.25f})), "0");
    EXPECT_EQ(setMetadata(*clip, "safe_area", Value(std::vector<float>{0.5f})), "80000003");
    EXPECT_EQ(setMetadata(*clip, "scene", Value(2.0f)), "80000003");
    EXPECT_EQ(setMetadata(*clip, "scene", Value("a \"quote\"")), "80000008");
    EXPECT_EQ(setMetadata(*clip, "camera_id", Value("x")), "80000003");
    EXPECT_EQ(setMetadata(*clip, ".timeline_id", Value("x")), "80000003");
    EXPECT_EQ(clip->SetMetadata(nullptr, Value("x")), E_INVALIDARG);
    // A variant can claim to be text and hold no string. It must be refused, not read.
    VARIANT noText{.vt = VariantTypeString, .value = {}};
    EXPECT_EQ(setMetadata(*clip, "scene", &noText), "80000003");
    // Changes live in memory until they are saved, so up to here no file may appear.
    EXPECT_FALSE(std::filesystem::exists(sidecarPath));
    EXPECT_EQ(clip->SaveSidecarFile(), S_OK);

    // A newly opened clip can know the changes only from the file.
    clip = openClip(*codec, clipPath);
    EXPECT_EQ(clip->GetSidecarFileAttached(&attached), S_OK);
    EXPECT_TRUE(attached);
    EXPECT_EQ(metadata(*clip, "scene"), "2");
    EXPECT_EQ(metadata(*clip, "safe_area"), "f32 0.5 0.25");
    // A null value drops the change, and the value "1" that was recorded in the clip shows again.
    EXPECT_EQ(setMetadata(*clip, "scene", nullptr), "0");
    EXPECT_EQ(metadata(*clip, "scene"), "1");
    // The lambda keeps one interface for all calls below, so it checks that an attribute already
    // worked out follows later changes and reloads.
    const auto contrast = [attributes = query<IZelkClipProcessingAttributes>(*clip)] {
        return valueFrom(
            [&](VARIANT* value) { return attributes->GetClipAttribute(ZelkClipAttributeContrast, value); });
    };
    EXPECT_EQ(setMetadata(*clip, "tone_curve_contrast", Value(0.5f)), "0");
    EXPECT_EQ(contrast(), "f32 0.5");
    // The new file has no safe_area, and the clip itself never had one, so after the reload that
    // key fails. The unsaved contrast of 0.5 is dropped as well and replaced by 1.5.
    writeText(sidecarPath, R"({"scene": "3", "tone_curve_contrast": 1.5})");
    EXPECT_EQ(clip->ReloadSidecarFile(), S_OK);
    EXPECT_EQ(metadata(*clip, "scene"), "3");
    EXPECT_EQ(metadata(*clip, "safe_area"), "failure 80000003");
    EXPECT_EQ(contrast(), "f32 1.5");
}

// Holds the first save at its sync to the disk and shows that metadata can be changed meanwhile,
// and that a second save started in that time has the last word.
TEST_F(ClipTest, CanBeUsedWhileTheDiskTakesItsSettings)
{
    const auto clip = makeClip();
    const auto inBackground = [](auto operation) { return std::async(std::launch::async, operation); };
    const auto setScene = [&](const char* scene) {
        const auto set = inBackground([&clip, scene] { EXPECT_EQ(setMetadata(*clip, "scene", Value(scene)), "0"); });
        // The limit of 20 seconds is shorter than the 40 for which the sync hangs. If setting had
        // to wait for the disk, this would fail the test, and the sync would still end by itself
        // instead of blocking for good.
        EXPECT_EQ(set.wait_for(std::chrono::seconds(20)), std::future_status::ready);
    };
    const auto save = [&] { return clip->SaveSidecarFile(); };
    std::promise<void> hangs, goesOn;
    std::atomic<int> syncs = 0;
    onSync = [&] {
        // Only the first sync hangs. The one of the second save passes, and the promise may be
        // fulfilled only once.
        if (syncs++ != 0) return;
        hangs.set_value();
        goesOn.get_future().wait_for(std::chrono::seconds(40));
    };
    setScene("1");
    auto first = inBackground(save);
    // Waits until the first save has reached the disk, so that scene "2" is surely set while that
    // save is under way.
    hangs.get_future().wait();
    setScene("2");
    auto second = inBackground(save);
    goesOn.set_value();
    EXPECT_EQ(first.get(), S_OK);
    EXPECT_EQ(second.get(), S_OK);
    // Reads the file through a new clip, since the old one would answer from memory. The result
    // would be "1" if the first save could finish after the second.
    EXPECT_EQ(metadata(*openClip(*codec, clipPath), "scene"), "2");
    // The hook refers to local variables and must be gone before they are.
    onSync = nullptr;
}

// A host may reload when it sees that the folder changes.
TEST_F(ClipTest, GetsWhatASaveUnderWayWillWrite)
{
    const auto clip = makeClip();
    // The first save puts "1" on the disk, so a reader that does not wait for the second save
    // gives itself away with the old scene.
    EXPECT_EQ(setMetadata(*clip, "scene", Value("1")), "0");
    EXPECT_EQ(clip->SaveSidecarFile(), S_OK);
    EXPECT_EQ(setMetadata(*clip, "scene", Value("2")), "0");
    std::future<void> reload;
    std::future<std::string> sceneOfClone;
    // The hook runs inside the save, so the reload and the clone need threads of their own. If the
    // hook waited for them without a limit, they would wait for the save and the save for them.
    // The results are collected only after the save has returned.
    onSync = [&] {
        reload = std::async(std::launch::async, [&] { EXPECT_EQ(clip->ReloadSidecarFile(), S_OK); });
        sceneOfClone = std::async(std::launch::async, [&] { return metadata(*cloneOf(*factory, *clip), "scene"); });
        reload.wait_for(std::chrono::milliseconds(200)); // neither should end before the file is written
        sceneOfClone.wait_for(std::chrono::milliseconds(200));
    };
    EXPECT_EQ(clip->SaveSidecarFile(), S_OK);
    onSync = nullptr;
    reload.get();
    EXPECT_EQ(sceneOfClone.get(), "2");
    EXPECT_EQ(metadata(*clip, "scene"), "2");
}

TEST_F(ClipTest, StaysWithItsFileWhenTheWorkingDirectoryChanges)
{
    namespace fs = std::filesystem;
    // The working directory belongs to the whole process, so its start is kept and restored at the
    // end for the tests that follow.
    const fs::path start = fs::current_path(), other = folder / "other";
    fs::create_directory(other);
    writeClip(clipPath, {});
    // A clip of the same name but with 3 frames lies in the other directory. A clone that looked
    // up the relative path again would find this one instead of the one with 8 frames.
    writeClip(other / "clip.zelk", {.frames = 3});
    fs::current_path(folder / ".");
    const auto clip = openClip(*codec, "clip.zelk");
    fs::current_path(other);
    uint64_t frames = 0;
    EXPECT_EQ(cloneOf(*factory, *clip)->GetFrameCount(&frames), S_OK);
    EXPECT_EQ(frames, 8u);
    EXPECT_EQ(setMetadata(*clip, "scene", Value("2")), "0");
    EXPECT_EQ(clip->SaveSidecarFile(), S_OK);
    EXPECT_FALSE(fs::exists(other / "clip.sidecar"));
    // Succeeds only if the sidecar was saved beside the right clip. It also clears the way for the
    // second half, which has to create the file anew.
    EXPECT_TRUE(fs::remove(sidecarPath));

    // A directory that was deleted has no absolute path any more, but still leads to its parent.
    fs::remove_all(other);
    const auto neighbour = openClip(*codec, "../clip.zelk");
    EXPECT_EQ(neighbour ? neighbour->SaveSidecarFile() : E_FAIL, S_OK);
    EXPECT_TRUE(fs::exists(sidecarPath));
    fs::current_path(start);
}

// The callback may call the clip, change it and keep it. When a clip reports while it opens, it must be ready for that.
TEST_F(ClipTest, TellsOfItsSidecarWithNoLockHeld)
{
    for (const uint32_t parts : {1, 2}) {
        writeClip(clipPath, {.parts = parts});
        writeText(sidecarPath, "{\"scene\": \"2\",\n\"no such key\": 1,\n\"take\": }");
        std::vector<std::string> reports;
        Ref<IZelkClip> kept;
        const auto report = [&](const char* kind) {
            return [&, kind](IZelkClip* clip, CFStringRef file, uint64_t line, CFStringRef) {
                reports.push_back(kind + std::to_string(line));
                EXPECT_EQ(cfStringToString(file), sidecarPath);
                // Asks from another thread and waits for it. If the reporting thread held a lock,
                // even one that it may take twice itself, this would never end.
                std::thread([&] { EXPECT_EQ(metadata(*clip, "multicard_volume_number"), "u32 1"); }).join();
                EXPECT_EQ(setMetadata(*clip, "reel_name", Value("A")), "0");
                // Takes a reference of its own from inside the callback. It must turn out to be
                // the same clip that opening hands out, so the clip has to be complete enough to
                // be held by then.
                kept = clip;
            };
        };
        callback->onSidecarWarning = report("warning ");
        callback->onSidecarError = report("error ");
        const auto clip = openClip(*codec, clipPath);
        const std::vector<std::string> expected{"warning 2", "error 3"};
        EXPECT_EQ(reports, expected);
        EXPECT_EQ(kept.get(), clip.get());
        // The change made inside the callback must outlast the loading that was under way when it
        // was made.
        EXPECT_EQ(metadata(*clip, "reel_name"), "A");
        reports.clear();
        EXPECT_EQ(clip->ReloadSidecarFile(), S_OK);
        EXPECT_EQ(reports, expected);

        // Saving first writes to a file with ".new" added to the name. A directory in that place,
        // not even an empty one, makes the save fail there.
        const std::filesystem::path obstacle = sidecarPath + ".new";
        std::filesystem::create_directories(obstacle / "x");
        // The callback clears the obstacle and saves again from within the failing save. The inner
        // save succeeds while the outer one still reports its own failure, so no lock may be held
        // here either.
        callback->onSidecarError = [&](IZelkClip* clip, CFStringRef file, uint64_t, CFStringRef) {
            EXPECT_EQ(cfStringToString(file), obstacle);
            std::filesystem::remove_all(obstacle);
            EXPECT_EQ(clip->SaveSidecarFile(), S_OK);
        };
        EXPECT_EQ(clip->SaveSidecarFile(), E_FAIL);
        // Holds only if the callback ran, and if the inner save left no ".new" file behind.
        EXPECT_FALSE(std::filesystem::exists(obstacle));
    }
}

TEST_F(ClipTest, CanBeClosedWhenItReportsOnItsSidecar)
{
    auto clip = makeClip();
    // Written after the clip was opened, so that the warnings come from the reload, when the
    // variable clip is already set.
    writeText(sidecarPath, R"({"no such key": 1, "nor this one": 2})");
    uint64_t frames = 0;
    callback->onSidecarWarning = [&](IZelkClip* reporting, CFStringRef, uint64_t, CFStringRef) {
        // Drops the only reference the test has, in the middle of the clip's own call. The clip
        // must keep itself alive until it has sent all its reports.
        clip = nullptr;
        uint64_t count = 0;
        EXPECT_EQ(reporting->GetFrameCount(&count), S_OK);
        frames += count;
    };
    // The raw pointer is used because the callback empties the variable during this call.
    EXPECT_EQ(clip.get()->ReloadSidecarFile(), S_OK);
    // Two unknown keys give two warnings, and the clip has to answer in both: 2 × 8 frames = 16.
    // The second comes after the test let go of the clip.
    EXPECT_EQ(frames, 16u);
}

TEST_F(ClipTest, ReadsSoundAcrossItsChunks)
{
    // The track stores its samples with the high byte first, while the clip hands them out with
    // the low byte first and calls the format "pcml".
    const SoundTrack track{.rate = 44100, .bits = 16, .format = "twos", .littleEndian = false};
    const auto clip = makeClip({.frames = 24, .sound = {track}});
    const auto sound = query<IZelkClipAudio>(*clip);
    uint32_t format = 0, bits = 0, channels = 0, rate = 0, samples = 0, size = 0;
    uint64_t count = 0;
    EXPECT_EQ(sound->GetAudioFormat(&format), S_OK);
    EXPECT_EQ(sound->GetAudioBitDepth(&bits), S_OK);
    EXPECT_EQ(sound->GetAudioChannelCount(&channels), S_OK);
    EXPECT_EQ(sound->GetAudioSampleRate(&rate), S_OK);
    EXPECT_EQ(sound->GetAudioSampleCount(&count), S_OK);
    EXPECT_EQ(format, code("pcml"));
    // 24 frames last one second, hence 44100 samples at this rate. A sample here covers both
    // channels.
    EXPECT_EQ((std::vector<uint64_t>{bits, channels, rate, count}), (std::vector<uint64_t>{16, 2, 44100, 44100}));

    Bytes expected = soundBytes(track, 1000, 40000), bytes(expected.size());
    // Swaps the two bytes of each 16-bit value to get from the stored order to the one that is
    // handed out.
    for (size_t i = 0; i < expected.size(); i += 2) std::swap(expected[i], expected[i + 1]);
    EXPECT_EQ(sound->ReadAudioSamples(1000, bytes.data(), uint32_t(bytes.size()), 40000, &samples, &size), S_OK);
    EXPECT_EQ(samples, 40000u);
    EXPECT_EQ(size, bytes.size());
    EXPECT_EQ(bytes, expected);
    // Only 100 samples are left after 44000 of 44100. Reading past the end is no error: it gives
    // what there is. The size may be left out.
    EXPECT_EQ(sound->ReadAudioSamples(44000, bytes.data(), uint32_t(bytes.size()), 40000, &samples, nullptr), S_OK);
    EXPECT_EQ(samples, 100u);
    // A sample takes 2 channels × 2 bytes = 4 bytes, so 100 bytes have room for 25. The call fails
    // rather than give fewer samples than the track has to offer.
    EXPECT_EQ(sound->ReadAudioSamples(0, bytes.data(), 100, 40000, &samples, &size), E_FAIL);
    EXPECT_EQ(sound->ReadAudioSamples(0, nullptr, 100, 1, &samples, &size), E_POINTER);

    // A clip without sound still has the audio interface. It answers with zeros and success, so a
    // caller need not treat it as a special case.
    const auto silent = query<IZelkClipAudio>(*makeClip({.sound = {}}));
    EXPECT_EQ(silent->GetAudioSampleRate(&rate), S_OK);
    EXPECT_EQ(rate, 0u);
    EXPECT_EQ(silent->ReadAudioSamples(0, bytes.data(), 100, 1, &samples, &size), S_OK);
    EXPECT_EQ(samples + size, 0u);
}

// A sample always has the three floats that the caller made room for, whatever the track stores.
TEST_F(ClipTest, ReadsMotionDataInThrees)
{
    // Two stored floats are filled up with a zero, three are given as they are, and of five only
    // the first three count. Copying the stored size instead would overrun or misplace the
    // caller's values.
    for (const uint32_t stored : {2, 3, 5}) {
        const MotionTrack track{.floatsPerSample = stored};
        const auto stream = query<IZelkClipGyroscope>(*makeClip({.frames = 24, .motion = {track}}));
        uint32_t count = 0, axes = 0, read = 0;
        float rate = 0;
        EXPECT_EQ(stream->GetSampleRate(&rate), S_OK);
        EXPECT_EQ(stream->GetSampleCount(&count), S_OK);
        EXPECT_EQ(stream->GetAxisCount(&axes), S_OK);
        EXPECT_EQ((std::vector<float>{rate, float(count), float(axes)}), (std::vector<float>{200, 200, 3}));
        std::vector<float> expected, values(600);
        for (uint32_t sample = 0; sample < count; ++sample) {
            for (uint32_t axis = 0; axis < 3; ++axis) {
                expected.push_back(axis < stored ? motionValue(track, sample, axis) : 0);
            }
        }
        // A count of 0 from sample 0 means the whole track: 200 samples of 3 floats fill the 600
        // values. From any other start a count of 0 is refused, as the calls below show.
        EXPECT_EQ(stream->ReadSamples(0, 0, values.data(), &read), S_OK);
        EXPECT_EQ(read, 200u);
        EXPECT_EQ(values, expected);
        EXPECT_EQ(stream->ReadSamples(199, 1, values.data(), &read), S_OK);
        EXPECT_EQ(read, 1u);
        // The last sample starts at 199 × 3 = 597.
        EXPECT_EQ(values[0], expected[597]);
        EXPECT_EQ(stream->ReadSamples(1, 0, values.data(), &read), E_INVALIDARG);
        EXPECT_EQ(stream->ReadSamples(200, 1, values.data(), &read), E_INVALIDARG);
        // The start plus the count would wrap round to 1 and look like a valid range, so a check
        // must not rest on that sum.
        EXPECT_EQ(stream->ReadSamples(~0ull, 2, values.data(), &read), E_INVALIDARG);
        EXPECT_EQ(stream->ReadSamples(0, 0, nullptr, &read), E_POINTER);
    }
}

TEST_F(ClipTest, DescribesBothMotionSensorsTogether)
{
    const MotionTrack gyroscope, accelerometer{.stream = "accelerometer"};
    const MotionTrack slower{.stream = "accelerometer", .rate = 100};
    uint32_t count = 0, axes = 0, read = 0;
    float rate = 0, value = 0;
    auto both = query<IZelkClipMotionCombined>(*makeClip({.frames = 24, .motion = {gyroscope, accelerometer}}));
    both->GetSampleRate(&rate);
    both->GetSampleCount(&count);
    both->GetAxisCount(&axes);
    // The combined stream has 4 axes and not twice the 3 of a single sensor.
    EXPECT_EQ((std::vector<float>{rate, float(count), float(axes)}), (std::vector<float>{200, 200, 4}));
    // Reading is not offered, but the range is checked first, so a bad range gives E_INVALIDARG.
    // One float is room enough as nothing is written.
    EXPECT_EQ(both->ReadSamples(0, 0, &value, &read), E_NOTIMPL);
    EXPECT_EQ(both->ReadSamples(200, 1, &value, &read), E_INVALIDARG);

    // With different rates the interface is still there but describes an empty stream. Rate and
    // count still hold 200 from above, so the zeros must be written, and with no samples even the
    // range 0, 0 is invalid.
    both = query<IZelkClipMotionCombined>(*makeClip({.frames = 24, .motion = {gyroscope, slower}}));
    both->GetSampleRate(&rate);
    both->GetSampleCount(&count);
    EXPECT_EQ(rate + float(count), 0);
    EXPECT_EQ(both->ReadSamples(0, 0, &value, &read), E_INVALIDARG);
}

TEST_F(ClipTest, IsNotMisledByDamagedMotionTracks)
{
    // Overwrites four bytes at a distance from the start of the atom's name, in its last
    // occurrence. That one belongs to the accelerometer, the last track in the file, so the
    // gyroscope stays intact. The name must occur in the file, as the place is not checked.
    const auto openDamaged = [&](std::string_view lastAtom, size_t offset, uint32_t value) {
        writeClip(clipPath, {.frames = 24});
        Bytes file = readFile(clipPath);
        const auto found = std::find_end(file.begin(), file.end(), lastAtom.begin(), lastAtom.end());
        put32(file, size_t(found - file.begin()) + offset, value);
        writeFile(clipPath, file);
        return openClip(*codec, clipPath);
    };
    // Starts as a valid pointer to show that the refused query clears it. Unlike different rates,
    // different sample counts (199 and 200) take the combined interface away altogether.
    void* both = this; // the accelerometer has one sample less than the gyroscope
    EXPECT_EQ(openDamaged("stsz", 12, 199)->QueryInterface(IZelkClipMotionCombined::id, &both), E_NOINTERFACE);
    EXPECT_EQ(both, nullptr);

    // The offsets count from the name: in "stsz" 12 leads to the number of samples, in "co64" to
    // the upper half of the first 64-bit chunk offset, so that a 1 there moves the chunk 4 GiB
    // further, beyond the end of the file.
    const struct {
        const char* what;
        const char* atom;
        size_t offset;
        uint32_t value, count;
    } cases[] = {{"a billion values in each sample", "flps", 4, 1u << 30, 200}, {"no values", "flps", 4, 0, 200},
        {"samples outside the file", "co64", 12, 1, 200}, {"no samples", "stsz", 12, 0, 0}};
    for (const auto& item : cases) {
        SCOPED_TRACE(item.what);
        const auto clip = openDamaged(item.atom, item.offset, item.value);
        const auto stream = query<IZelkClipAccelerometer>(*clip);
        float rate = 0, value = 0;
        // Both start with values that differ from the expected answer wherever samples are
        // claimed, so a call that writes nothing is noticed.
        uint32_t count = 1, read = item.count;
        stream->GetSampleRate(&rate);
        stream->GetSampleCount(&count);
        EXPECT_EQ(rate, 200);
        EXPECT_EQ(count, item.count);
        // Samples that are claimed but cannot be read give success with a count of 0. With no
        // samples at all, the start 0 is already out of range and the call fails.
        EXPECT_EQ(stream->ReadSamples(0, 1, &value, &read), item.count ? S_OK : E_INVALIDARG);
        EXPECT_EQ(read, 0u);
        IZelkJob* job = nullptr;
        const std::string copy = folder / "copy.zelk";
        ASSERT_EQ(clip->CreateTrimJob(Text(copy), 0, 1, nullptr, nullptr, &job), S_OK);
        // An export needs the motion data it copies, so the first three cases must fail. A track
        // that has no samples has nothing to copy and does not stand in the way.
        EXPECT_EQ(finish(job), item.count ? E_FAIL : S_OK);
        // Removing tells whether the file was there: a failed export must leave no copy behind, a
        // successful one must. It also clears the name for the next case.
        EXPECT_EQ(std::filesystem::remove(copy), item.count == 0);
    }
}

// One thread changes settings while others ask for values, read frames and export.
TEST_F(ClipTest, ServesManyThreadsAtOnce)
{
    const auto clip = makeClip({});
    // The callbacks may run on several threads at once, so the counters are atomic.
    std::atomic<int> reads = 0, exports = 0;
    callback->onRead = [&](IZelkJob*, HRESULT result, IZelkFrame*) { reads += result == S_OK; };
    callback->onTrim = [&](IZelkJob*, HRESULT result) { exports += result == S_OK; };
    constexpr int rounds = 30;
    const auto repeat = [&](auto operation) {
        // Copies the operation, since the thread goes on after repeat has returned. What the
        // operation itself refers to lives outside the inner block, or in attributes, which is
        // declared before the threads and so outlives them.
        return JoiningThread([=] {
            for (int i = 0; i < rounds; ++i) operation(i);
        });
    };
    {
        const auto attributes = query<IZelkClipProcessingAttributes>(*clip);
        // Setting the same callback over and over must not lose the report of any job that ends
        // meanwhile.
        const JoiningThread threads[] = {repeat([&](int) { codec->SetCallback(callback.get()); }),
            repeat([&](int i) {
                attributes->SetClipAttribute(ZelkClipAttributeContrast, Value(1 + float(i) / 100));
                attributes->SetClipAttribute(ZelkClipAttributeGamma, Value("Rec.709"));
                // Rounds 9, 19 and 29 throw the unsaved settings away while the other threads are
                // using them.
                if (i % 10 == 9) clip->ReloadSidecarFile();
            }),
            repeat([&](int) {
                Value gamma;
                EXPECT_EQ(attributes->GetClipAttribute(ZelkClipAttributeGamma, &gamma), S_OK);
                query<IZelkClipScaleInfo>(*clip);
                query<IZelkClipGyroscope>(*clip);
                uint32_t width = 0;
                EXPECT_EQ(clip->GetWidth(&width), S_OK);
                EXPECT_EQ(metadata(*clip, "viewing_cvngen"), "u16 5");
            }),
            repeat([&](int i) {
                IZelkJob* job = nullptr;
                EXPECT_EQ(clip->CreateReadJob(uint64_t(i) % 8, &job), S_OK);
                // The job is released as soon as it is submitted, so it has to stay alive by
                // itself until it has reported.
                job->Submit();
                job->Release();
            }),
            repeat([&](int i) {
                IZelkJob* job = nullptr;
                // Exports may overlap, so each round writes to a file of its own.
                const std::string copy = folder / (std::to_string(i) + ".zelk");
                EXPECT_EQ(clip->CreateTrimJob(Text(copy), 0, 2, nullptr, nullptr, &job), S_OK);
                job->Submit();
                job->Release();
            })};
    }
    // The inner block has joined all threads, so every job is submitted by now and the wait covers
    // all of them. Each round must then have brought exactly one successful report of its kind.
    codec->WaitForJobs();
    EXPECT_EQ(reads, rounds);
    EXPECT_EQ(exports, rounds);
}

} // namespace
} // namespace zelk::test
