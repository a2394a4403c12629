// Exports clips and ranges, and checks what the new clip holds and what is left when an export fails.

#include "clip_reader.h"
#include "file_size_limit.h"
#include "scarce_memory.h"
#include "shortage.h"
#include "test_caller.h"
#include "values.h"

#include <chrono>
#include <future>
#include <thread>
#include <tuple>

namespace zelk::test {
namespace {

// Gives the tests one target path and a helper that runs an export to its end. The helper returns
// the code of the creation when no job was made and otherwise the result of the finished job, so a
// caller that expects E_FAIL doesn't learn from the code alone which of the two steps failed.
class ExportTest : public CodecTest {
protected:
    HRESULT exportRange(IZelkClip& clip, uint64_t first, uint64_t count)
    {
        // An export doesn't overwrite a file, so one left by an earlier call would make this one
        // fail.
        std::filesystem::remove(path);
        IZelkJob* job = nullptr;
        const HRESULT result = clip.CreateTrimJob(Text(path), first, count, nullptr, nullptr, &job);
        // The job must be set on success and null on failure; a job beside an error code would
        // never be released here.
        EXPECT_EQ(job != nullptr, result == S_OK);
        return result == S_OK ? finish(job) : result;
    }

    const std::string path = folder / "copy.zelk";
};

// Returns the compressed frame, or nothing for a dropped one.
Bytes storedFrame(ZelkMovieReader& reader, uint64_t frame)
try {
    // A dropped frame becomes empty bytes, so two dropped frames compare as equal and a dropped
    // one never equals a recorded one.
    return readStoredFrame(reader, frame);
} catch (const FrameDropped&) {
    return {};
}

std::string timecode(IZelkClip& clip, uint64_t frame)
{
    return textFrom([&](CFStringRef* text) { return clip.GetTimecodeForFrame(frame, text); });
}

// Reads `count` samples from `first` on, in the format in which the clip stores them, and checks
// that the clip delivers that many. The bytes of two clips can be compared directly when both have
// the same format.
Bytes readSound(IZelkClip& clip, uint64_t first, uint64_t count)
{
    const auto sound = query<IZelkClipAudio>(clip);
    uint32_t bits = 0, channels = 0, samples = 0, size = 0;
    sound->GetAudioBitDepth(&bits);
    sound->GetAudioChannelCount(&channels);
    // The size follows from bits, not bytes: 100 samples of 24 bits in 2 channels need 100 * 24 *
    // 2 / 8 = 600 bytes. The extra byte keeps the buffer from being empty when `count` is 0, and
    // the resize below cuts it off again.
    Bytes bytes(count * bits * channels / 8 + 1);
    EXPECT_EQ(
        sound->ReadAudioSamples(first, bytes.data(), uint32_t(bytes.size()), uint32_t(count), &samples, &size), S_OK);
    EXPECT_EQ(samples, count);
    bytes.resize(size);
    return bytes;
}

// Returns all samples of one motion stream, three floats for each. A stream without samples must
// answer with E_INVALIDARG and a count of 0, which is checked here too, so the function also
// serves clips without motion and then returns an empty vector.
template <class Stream>
std::vector<float> readMotion(IZelkClip& clip)
{
    const auto stream = query<Stream>(clip);
    uint32_t count = 0, read = 0;
    stream->GetSampleCount(&count);
    // The spare float gives ReadSamples a real address even when there are no samples. It is
    // removed before the values are returned.
    std::vector<float> values(count * 3 + 1);
    const HRESULT result = stream->ReadSamples(0, 0, values.data(), &read);
    EXPECT_EQ(result, count == 0 ? E_INVALIDARG : S_OK);
    EXPECT_EQ(read, count);
    values.pop_back();
    return values;
}

// The sensor rate is kept apart from the clip's settings because it goes into each frame's
// metadata, and the expected range of motion samples is computed from it instead of from the
// clip's frame rate.
struct ExportCase {
    const char* name;
    ClipSettings settings;
    uint32_t sensorRate = 24;
};

// The exposure is different for each frame, so a record that lands on the wrong frame is noticed.
// Sixteenths are exact in a float: frame 5 gives 0.3125.
ZelkMetadataPerFrameRecord frameRecord(uint32_t sensorRate, uint32_t frame)
{
    ZelkMetadataPerFrameRecord record = defaultFrameMetadata;
    record.sensorRate[0] = sensorRate;
    record.analogGain = 1;
    record.exposure = float(frame) / 16;
    return record;
}

class ExportedRange : public ExportTest, public testing::WithParamInterface<ExportCase> {};

// Exports several ranges of one source and compares each copy with the source through the public
// interfaces and through the reader, which shows the stored bytes and records. The positions of
// sound and motion are computed here independently, from the rates in the settings.
TEST_P(ExportedRange, HasTheSameFramesSoundAndMotion)
{
    ClipSettings settings = GetParam().settings;
    settings.frames = 24;
    settings.frameMetadata = [](uint32_t frame) { return frameRecord(GetParam().sensorRate, frame); };
    const auto source = makeClip(settings);
    const auto sourceReader = openReader(clipPath);
    float rate = 0;
    source->GetFrameRate(&rate);
    const uint64_t last = settings.frames - 1;
    // Besides the whole clip, these are a range from the middle, a single frame, the tail and the
    // last frame alone. With the dropped frames 0, 5, 6, 11, 20 and 23 of the case "dropped", each
    // of them begins with a dropped frame.
    for (const auto& [first, end] : {std::pair<uint64_t, uint64_t>{0, 24}, {5, 12}, {6, 7}, {20, 24}, {last, 24}}) {
        SCOPED_TRACE(testing::Message() << "frames " << first << " to " << end);
        const uint64_t count = end - first;
        ASSERT_EQ(exportRange(*source, first, count), S_OK);
        const auto copy = openClip(*codec, path);
        ASSERT_TRUE(copy);

        uint64_t copiedFrames = 0;
        float copiedRate = 0;
        copy->GetFrameCount(&copiedFrames);
        copy->GetFrameRate(&copiedRate);
        EXPECT_EQ(copiedFrames, count);
        EXPECT_EQ(copiedRate, rate);
        const auto copyReader = openReader(path);
        EXPECT_EQ(copyReader->info().calibrationVariant, settings.calibrationVariant);
        for (uint64_t i = 0; i < count; ++i) {
            EXPECT_EQ(timecode(*copy, i), timecode(*source, first + i));
            // `shown` is the source frame whose data is expected at place i. With frames 5 and 6
            // dropped, the range from 6 to 7 steps back from 6 over 5 to 4. The search ends at
            // frame 0 even if that was dropped too; both sides are then empty. Later dropped
            // frames of the range stay dropped in the copy.
            uint64_t shown = first + i;
            // When its first frame was dropped, the new clip begins with the one that was shown in its place.
            if (i == 0)
                while (shown != 0 && settings.droppedFrames.contains(uint32_t(shown))) --shown;
            EXPECT_EQ(storedFrame(*copyReader, i), storedFrame(*sourceReader, shown)) << i;
            // A dropped frame has no record to compare.
            if (settings.droppedFrames.contains(uint32_t(shown))) continue;
            ZelkMetadataPerFrameRecord record, copied;
            sourceReader->readFrame(shown, &record, {}, 0);
            copyReader->readFrame(i, &copied, {}, 0);
            EXPECT_EQ(std::memcmp(&record, &copied, sizeof record), 0) << i;
        }

        uint64_t soundCount = 0, copiedCount = 0;
        query<IZelkClipAudio>(*source)->GetAudioSampleCount(&soundCount);
        query<IZelkClipAudio>(*copy)->GetAudioSampleCount(&copiedCount);
        if (!settings.sound.empty()) {
            const double perFrame = settings.sound[0].rate / double(rate);
            // The small addition keeps a rounding error in the float rate from costing a sample.
            // At 48000 samples and 30000/1001 frames a second there are 1601.6 samples to a frame,
            // so frame 5 begins at sample 8008; a product of 8007.9999 would be cut to 8007.
            const auto begin = uint64_t(perFrame * double(first) + 0.01);
            // The sound may end before the last frame does, so the end is limited to the samples
            // that the source has.
            const uint64_t wanted = std::min(uint64_t(perFrame * double(end) + 0.01), soundCount) - begin;
            // The count may differ by one sample through rounding, but the content must match
            // exactly from `begin` on, over as many samples as the copy has.
            EXPECT_NEAR(double(copiedCount), double(wanted), 1);
            EXPECT_EQ(readSound(*copy, 0, copiedCount), readSound(*source, begin, copiedCount));
        }

        const std::vector<float> motion = readMotion<IZelkClipGyroscope>(*source);
        const std::vector<float> copied = readMotion<IZelkClipGyroscope>(*copy);
        if (!settings.motion.empty()) {
            // Integer division rounds down to the sample at which the frame begins: at 1000
            // samples a second and a sensor rate of 48, frame 5 begins at sample 104.
            const auto sampleAt = [&](uint64_t frame) {
                return frame * settings.motion[0].rate / GetParam().sensorRate;
            };
            const size_t samples = motion.size() / 3;
            // This needs a source with at least one sample. A range that starts behind the last
            // sample gets `begin` = samples - 1, and the clamp below then gives `wanted` =
            // samples, which leaves exactly one. As `begin` is below `samples`, the lower bound of
            // the clamp can't exceed the upper one.
            const size_t begin = std::min(sampleAt(first), samples - 1); // at least one sample
            const size_t wanted = std::clamp(sampleAt(end), begin + 1, samples);
            EXPECT_EQ(copied, std::vector(motion.begin() + long(begin) * 3, motion.begin() + long(wanted) * 3));
        }
    }
}

// The last number, where given, is the sensor rate: 24 for each part in the cases with parts, 30
// for "ntsc", and 1 for "timeLapse", whose other settings are the defaults. Fields that a case
// leaves out keep the defaults of their struct.
const ExportCase exportCases[] = {
    {"whole", {}},
    {"silent", {.hasTimecode = false, .sound = {}, .motion = {}}},
    {"dropped", {.droppedFrames = {0, 5, 6, 11, 20, 23}}},
    {"droppedSilent", {.droppedFrames = {0, 5, 6, 11, 20, 23}, .sound = {}, .motion = {}}},
    {"twoParts", {.parts = 2}, 48},
    {"twoPartsDropped", {.droppedFrames = {0, 5, 6, 11, 20, 23}, .parts = 2}, 48},
    {"threePartsDroppedSilent", {.droppedFrames = {0, 5, 6, 11, 22, 23}, .parts = 3, .sound = {}, .motion = {}}, 72},
    {"ntsc", {.timeScale = 30000, .frameDuration = 1001, .dropFrame = true}, 30},
    {"bigEndian16", {.sound = {{.bits = 16, .format = "twos", .littleEndian = false}}}},
    {"bigEndian24", {.sound = {{.littleEndian = false}}}},
    {"bigEndianFloat",
        {.sound = {{.bits = 32, .version = 2, .format = "lpcm", .littleEndian = false, .isFloat = true}}}},
    {"float", {.sound = {{.bits = 32, .version = 2, .format = "lpcm", .isFloat = true}}}},
    {"lateSound", {.sound = {{.delay = 20000}}}},
    {"signed8", {.sound = {{.bits = 8, .format = "twos", .littleEndian = false}}}},
    {"unsigned8", {.sound = {{.channels = 1, .bits = 8, .version = 0, .format = "raw "}}}},
    {"fourChannels96", {.sound = {{.rate = 96000, .channels = 4, .version = 2, .format = "lpcm"}}}},
    {"timeLapse", {}, 1},
    {"secondCalibration", {.metadata = {textItem("camera_type", "Corvantine Camera 01")}, .calibrationVariant = 2}},
};
// GoogleTest accepts only unique names of letters, digits and underscores here, so a new case
// needs such a name.
INSTANTIATE_TEST_SUITE_P(
    All, ExportedRange, testing::ValuesIn(exportCases), [](const auto& info) { return std::string(info.param.name); });

// Collects the clip's metadata in a map, so two clips compare as equal whatever the order in which
// they list their items.
std::map<std::string, std::string> allMetadata(IZelkClip& clip)
{
    IZelkMetadataIterator* iterator = nullptr;
    EXPECT_EQ(query<IZelkMetadataAccess>(clip)->GetMetadataIterator(2, &iterator), S_OK);
    return readMetadata(iterator);
}

TEST_F(ExportTest, CarriesTheMetadataWithItsChanges)
{
    const auto clip = makeClip(
        {.metadata = {textItem("reel_name", "A001"), textItem("scene", "12b"), floatPairItem("safe_area", 0.9f, 0.8f),
             u32Item("zelk_codec_bitrate", 123456), textItem(".timeline_id", "internal")}});
    // The change is not saved to a sidecar file, so the export has to take it from the open clip.
    EXPECT_EQ(clip->SetMetadata(Text("reel_name"), Value("B002")), S_OK);
    std::map<std::string, std::string> expected = allMetadata(*clip);
    EXPECT_EQ(expected["reel_name"], "B002");
    // The source lists the item with the leading dot, which the erase confirms, but the copy must
    // not have it.
    EXPECT_EQ(expected.erase(".timeline_id"), 1u);
    // The copy states the mode of the 3D LUT even though the source has no such item.
    expected["post_3dlut_mode"] = "Disabled";
    ASSERT_EQ(exportRange(*clip, 0, 8), S_OK);
    EXPECT_EQ(allMetadata(*openClip(*codec, path)), expected);
}

TEST_F(ExportTest, CarriesTheFramesMetadataWithItsChanges)
{
    // Sets the value through the frame that was just read. The ASSERT leaves only this lambda, not
    // the test.
    const auto setKelvin = [&](IZelkClip& clip, uint64_t index, uint32_t kelvin) {
        ASSERT_EQ(read(clip, index), S_OK);
        EXPECT_EQ(frame->SetMetadata(Text("white_balance_kelvin"), Value(kelvin)), S_OK);
    };
    // Exports frames 1 to 4, so entry i of the result belongs to frame i + 1 of the source.
    const auto exportedKelvins = [&](IZelkClip& clip) {
        EXPECT_EQ(exportRange(clip, 1, 4), S_OK);
        const auto copy = openReader(path);
        std::vector<uint32_t> kelvins;
        for (uint64_t i = 0; i < 4; ++i) {
            ZelkMetadataPerFrameRecord record;
            copy->readFrame(i, &record, {}, 0);
            kelvins.push_back(record.whiteBalanceKelvin);
        }
        return kelvins;
    };
    const auto clip = makeClip({});
    setKelvin(*clip, 2, 3200);
    setKelvin(*clip, 4, 4000);
    const uint32_t recorded = defaultFrameMetadata.whiteBalanceKelvin;
    // A changed value holds until the next change: frame 1 keeps the recorded value, frame 3 takes
    // over the 3200 of frame 2, and frame 4 has its own 4000.
    EXPECT_EQ(exportedKelvins(*clip), (std::vector<uint32_t>{recorded, 3200, 3200, 4000}));

    // A value for all frames replaces the values of single frames.
    EXPECT_EQ(clip->SaveSidecarFile(), S_OK);
    codec->configuration().SetPerFrameTimeline(false);
    const auto reopened = openClip(*codec, clipPath);
    setKelvin(*reopened, 3, 5000);
    EXPECT_EQ(exportedKelvins(*reopened), std::vector<uint32_t>(4, 5000));
}

// Hands the processing attributes of a clip and of its frame 2 to the export, once as copies and
// once as the objects themselves. The copy must have these settings, and each of its frames must
// look as frame 2 does with them, while values that don't affect the picture stay those of the
// frame's own record.
TEST_F(ExportTest, CarriesTheGivenSettings)
{
    // A picture depends only on the values that are made from `light`.
    const auto record = [](uint32_t lens, uint32_t light) {
        // One digit, so `lens` has to stay between 0 and 9. The frame numbers used here do.
        const char text[] = {char('0' + lens), '\0'};
        ZelkMetadataPerFrameRecord record{.sensorRate = {24 + lens, 1},
            .internalNd = float(lens),
            .analogGain = float(1 + light),
            .asShotKelvin = 5000 + light,
            .asShotTint = int16_t(light),
            .exposure = float(light),
            .iso = 800 + light,
            .whiteBalanceKelvin = 6000 + light,
            .whiteBalanceTint = int16_t(10 + light)};
        for (char* field : {record.shutterValue, record.aperture, record.focalLength, record.distance}) {
            std::strcpy(field, text);
        }
        return record;
    };
    const struct {
        ZelkClipAttribute attribute;
        Value value;
    } settings[] = {{ZelkClipAttributeGamma, Value("Rec.709")}, {ZelkClipAttributeGamut, Value("Rec.2020")},
        {ZelkClipAttributeColourScience, Value(uint16_t(4))}, {ZelkClipAttributeHighlightRecovery, Value(uint16_t(1))},
        {ZelkClipAttributeGamutCompression, Value(uint16_t(1))}, {ZelkClipAttributeContrast, Value(1.5f)},
        {ZelkClipAttributeSaturation, Value(2.0f)}, {ZelkClipAttributeMidpoint, Value(0.25f)},
        {ZelkClipAttributeHighlights, Value(0.75f)}, {ZelkClipAttributeShadows, Value(1.25f)},
        {ZelkClipAttributeBlackLevel, Value(-0.5f)}, {ZelkClipAttributeWhiteLevel, Value(1.75f)},
        {ZelkClipAttributeVideoBlackLevel, Value(uint16_t(1))}};
    for (const bool isCopy : {true, false}) {
        SCOPED_TRACE(isCopy ? "a copy of the settings" : "the clip and the frame themselves");
        std::filesystem::remove(path);
        const auto clip = makeClip({.frameMetadata = [&](uint32_t number) { return record(number, number); }});
        const auto attributes = isCopy ? cloneAttributes<IZelkClipProcessingAttributes>(*clip)
                                       : query<IZelkClipProcessingAttributes>(*clip);
        for (const auto& [attribute, value] : settings) {
            EXPECT_EQ(attributes->SetClipAttribute(attribute, value), S_OK) << std::hex << attribute;
        }
        ASSERT_EQ(read(*clip, 2), S_OK);
        const auto frameAttributes = isCopy ? cloneAttributes<IZelkFrameProcessingAttributes>(*frame)
                                            : query<IZelkFrameProcessingAttributes>(*frame);
        EXPECT_EQ(frameAttributes->SetFrameAttribute(ZelkFrameAttributeKelvin, Value(3200u)), S_OK);

        IZelkJob* job = nullptr;
        // Exports frames 2 and 3. The settings count as they are at this call: the changes below
        // come before the job is submitted and still must not reach the file.
        ASSERT_EQ(clip->CreateTrimJob(Text(path), 2, 2, attributes.get(), frameAttributes.get(), &job), S_OK);
        EXPECT_EQ(attributes->SetClipAttribute(ZelkClipAttributeContrast, Value(1.0f)), S_OK)
            << "too late for the export";
        EXPECT_EQ(frameAttributes->SetFrameAttribute(ZelkFrameAttributeKelvin, Value(5600u)), S_OK);
        ASSERT_EQ(finish(job), S_OK);
        const auto copy = openClip(*codec, path);
        const auto copied = query<IZelkClipProcessingAttributes>(*copy);
        for (const auto& [attribute, value] : settings) {
            const auto get = [&, code = attribute](VARIANT* out) { return copied->GetClipAttribute(code, out); };
            EXPECT_EQ(valueFrom(get), describe(value));
        }
        ASSERT_EQ(read(*copy, 1), S_OK);
        // From here to the end of the block this name hides the fixture's read(), so frames have
        // to be read before it.
        const auto read = query<IZelkFrameProcessingAttributes>(*frame);
        EXPECT_EQ(valueFrom([&](VARIANT* out) { return read->GetFrameAttribute(ZelkFrameAttributeKelvin, out); }),
            "u32 3200");

        // Frame 1 of the copy is frame 3 of the source, so the `lens` values are those of 3. The
        // `light` values come from frame 2, whose attributes were given: gain 3 and ISO 802, for
        // example. Its white balance of 6002 gives way to the 3200 that was set.
        ZelkMetadataPerFrameRecord expected = record(3, 2), written;
        expected.whiteBalanceKelvin = 3200;
        openReader(path)->readFrame(1, &written, {}, 0);
        EXPECT_EQ(std::memcmp(&written, &expected, sizeof expected), 0);
    }
}

// The file has an older value of one of the settings, and none of the other.
TEST_F(ExportTest, CarriesTheSettingsThatACloneTookOver)
{
    const auto clip = makeClip({.metadata = {floatItem("tone_curve_contrast", 1.25f)}});
    const auto attributes = query<IZelkClipProcessingAttributes>(*clip);
    EXPECT_EQ(attributes->SetClipAttribute(ZelkClipAttributeContrast, Value(1.5f)), S_OK);
    EXPECT_EQ(attributes->SetClipAttribute(ZelkClipAttributeSaturation, Value(0.5f)), S_OK);
    Ref<IZelkAnamorphicOverride> anamorphic;
    Ref<IZelkClip> clone;
    ASSERT_EQ(clip->GetAnamorphicOverride(Out(anamorphic)), S_OK);
    // The clone is exported without given attributes, so both settings have to come from what it
    // took over from the clip. An export that went back to the file would find a contrast of 1.25
    // and no saturation.
    ASSERT_EQ(clip->CloneWithAnamorphicOverride(anamorphic.get(), Out(clone)), S_OK);
    ASSERT_EQ(exportRange(*clone, 0, 1), S_OK);
    auto copied = allMetadata(*openClip(*codec, path));
    EXPECT_EQ(copied["tone_curve_contrast"], "f32 1.5");
    EXPECT_EQ(copied["tone_curve_saturation"], "f32 0.5");
}

// The new clip embeds the 3D LUT that was active. It also embeds one that was switched off, and leaves it off.
TEST_F(ExportTest, CarriesA3DLut)
{
    // When the clip has both LUTs, the mode decides which one is embedded, and with "Disabled" it
    // is the given one. Without any LUT there is nothing to embed, and reading the name fails.
    const struct {
        bool embedded, sidecar;
        const char* mode;
        const char* expectedMode;
        const char* expectedName;
    } cases[] = {{true, false, "Embedded", "Embedded", "own"}, {true, false, "Disabled", "Disabled", "own"},
        {false, true, "Sidecar", "Embedded", "given"}, {false, true, "Disabled", "Disabled", "given"},
        {true, true, "Embedded", "Embedded", "own"}, {true, true, "Sidecar", "Embedded", "given"},
        {true, true, "Disabled", "Disabled", "given"}, {false, false, "Disabled", "Disabled", "failure 80000008"}};
    // A LUT of size 2 has 2 * 2 * 2 entries of three floats, which makes 24 floats or 96 bytes.
    const std::vector<float> cube(24, 0.5f);
    const auto* const bytes = reinterpret_cast<const uint8_t*>(cube.data());
    for (const auto& [embedded, sidecar, mode, expectedMode, expectedName] : cases) {
        ClipSettings settings;
        if (embedded)
            settings.metadata = {textItem("post_3dlut_embedded_name", "own"),
                textItem("post_3dlut_embedded_title", "Own"), u16Item("post_3dlut_embedded_size", 2),
                blobItem("post_3dlut_embedded_data", Bytes(bytes, bytes + 96))};
        const auto clip = makeClip(settings);
        const auto attributes = query<IZelkClipProcessingAttributes>(*clip);
        const auto set = [&](ZelkClipAttribute attribute, const Value& value) {
            return attributes->SetClipAttribute(attribute, value);
        };
        if (sidecar) {
            // The sidecar LUT arrives in four parts. The first three calls return S_FALSE as the
            // LUT is still incomplete, and the one that completes it returns S_OK.
            EXPECT_EQ(set(ZelkClipAttributeSidecarLutName, Value("given")), S_FALSE);
            EXPECT_EQ(set(ZelkClipAttributeSidecarLutTitle, Value("Given")), S_FALSE);
            EXPECT_EQ(set(ZelkClipAttributeSidecarLutSize, Value(uint16_t(2))), S_FALSE);
            EXPECT_EQ(set(ZelkClipAttributeSidecarLutData, Value(cube)), S_OK);
        }
        // The mode comes after the parts, so that "Sidecar" is chosen when there is a complete LUT
        // to choose.
        EXPECT_EQ(set(ZelkClipAttributeLutMode, Value(mode)), S_OK);
        ASSERT_EQ(exportRange(*clip, 0, 1), S_OK);
        const auto copy = query<IZelkClipProcessingAttributes>(*openClip(*codec, path));
        const auto get = [&](ZelkClipAttribute attribute) {
            return valueFrom([&](VARIANT* value) { return copy->GetClipAttribute(attribute, value); });
        };
        EXPECT_EQ(get(ZelkClipAttributeLutMode), expectedMode);
        EXPECT_EQ(get(ZelkClipAttributeEmbeddedLutName), expectedName);
        // Without a LUT the data can't be read either and gives the same failure text as the name.
        EXPECT_EQ(get(ZelkClipAttributeEmbeddedLutData), embedded || sidecar ? describe(Value(cube)) : expectedName);
    }
}

// Checks the codes of CreateTrimJob for a clip of four frames. A job that is created and released
// without being submitted must not create the file.
TEST_F(ExportTest, HasItsCodes)
{
    const auto clip = makeClip({.frames = 4});
    const struct {
        const char* path;
        uint64_t first, count;
        // The count ~0 is there for the overflow: 1 + (2^64 - 1) wraps to 0, which a plain
        // comparison of the sum with the 4 frames would accept. Frame 3 is the last valid start.
        HRESULT result;
    } cases[] = {{"", 0, 4, E_INVALIDARG}, {"x", 0, 0, E_INVALIDARG}, {"x", 0, 5, E_INVALIDARG},
        {"x", 5, 1, E_INVALIDARG}, {"x", 1, ~0ull, E_INVALIDARG}, {"x", 4, 1, E_INVALIDARG}, {"x", 3, 1, S_OK}};
    for (const auto& [path, first, count, expected] : cases) {
        // Starts with an address that isn't null, so the check shows that a failing call sets the
        // job to null.
        IZelkJob* job = reinterpret_cast<IZelkJob*>(1);
        EXPECT_EQ(clip->CreateTrimJob(Text(path), first, count, nullptr, nullptr, &job), expected);
        EXPECT_EQ(job != nullptr, expected == S_OK);
        if (job) job->Release();
    }
    IZelkJob* job = nullptr;
    EXPECT_EQ(clip->CreateTrimJob(nullptr, 0, 4, nullptr, nullptr, &job), E_INVALIDARG);
    EXPECT_EQ(clip->CreateTrimJob(Text("x"), 0, 4, nullptr, nullptr, nullptr), E_POINTER);
    // Without a callback no export can be created. This comes last because the codec has no
    // callback from here on.
    codec->SetCallback(nullptr);
    EXPECT_EQ(clip->CreateTrimJob(Text("x"), 0, 4, nullptr, nullptr, &job), E_INVALIDARG);
    EXPECT_FALSE(std::filesystem::exists("x"));
}

TEST_F(ExportTest, TellsItsProgress)
{
    std::vector<float> progress;
    callback->onTrimProgress = [&](IZelkJob*, float done) { progress.push_back(done); };
    ASSERT_EQ(exportRange(*makeClip({}), 2, 3), S_OK);
    // Three frames give four calls: one at the start and then one for each frame with the share
    // done before it. The value 1 is never reported.
    EXPECT_EQ(progress, (std::vector<float>{0, 0, 1 / 3.0f, 2 / 3.0f}));
}

// Six frames give seven progress calls. Step 0 aborts before the job is submitted and steps 1 to 6
// abort within the call of that number. After an abort there must be no further progress, no
// completion and no file.
TEST_F(ExportTest, AnAbortLeavesNothing)
{
    const auto clip = makeClip({.frames = 6});
    for (size_t steps = 0; steps < 7; ++steps) {
        IZelkJob* job = nullptr;
        ASSERT_EQ(clip->CreateTrimJob(Text(path), 0, 6, nullptr, nullptr, &job), S_OK);
        size_t calls = 0;
        callback->onTrimProgress = [&](IZelkJob* running, float) {
            const HRESULT result = ++calls == steps ? running->Abort() : S_OK;
            EXPECT_EQ(result, S_OK);
        };
        callback->onTrim = [&](IZelkJob*, HRESULT) { ADD_FAILURE() << "completed"; };
        EXPECT_EQ(steps == 0 ? job->Abort() : S_OK, S_OK);
        // Submitting succeeds even for the job that was aborted before, but it then makes no call.
        EXPECT_EQ(job->Submit(), S_OK);
        job->Release();
        // The callbacks refer to variables of this iteration, so the jobs have to be done before
        // it ends.
        codec->WaitForJobs();
        EXPECT_EQ(calls, steps);
        EXPECT_FALSE(std::filesystem::exists(path)) << steps;
    }
}

// An aborted job gives up its file at the abort and not only at its release. The next export to
// the path must therefore succeed while the first job is still held, and the late release must not
// remove the new file.
TEST_F(ExportTest, AnAbortedJobThatIsHeldLeavesItsPathToTheNext)
{
    const auto clip = makeClip({});
    IZelkJob* held = nullptr;
    ASSERT_EQ(clip->CreateTrimJob(Text(path), 0, 8, nullptr, nullptr, &held), S_OK);
    std::promise<HRESULT> aborted;
    callback->onTrimProgress = [&](IZelkJob* job, float) {
        // The callback also serves the next job, which must not be aborted. The promise can be set
        // just once, which holds because an aborted job reports no more progress.
        if (job == held) aborted.set_value(job->Abort());
    };
    held->Submit();
    EXPECT_EQ(aborted.get_future().get(), S_OK);

    std::promise<HRESULT> completed;
    callback->onTrim = [&](IZelkJob*, HRESULT result) { completed.set_value(result); };
    IZelkJob* next = nullptr;
    ASSERT_EQ(clip->CreateTrimJob(Text(path), 0, 8, nullptr, nullptr, &next), S_OK);
    // The reference is released right after Submit, so the codec itself has to keep the job alive
    // until it completes.
    Ref<IZelkJob>::take(next)->Submit();
    EXPECT_EQ(completed.get_future().get(), S_OK);
    held->Release();
    codec->WaitForJobs();
    EXPECT_TRUE(openClip(*codec, path));
}

// The export gets a relative path, and before the abort the file that this path leads to is
// exchanged for another one. The abort may remove the file that the job created, but not one that
// merely has its name.
TEST_F(ExportTest, AnAbortRemovesNoFileButItsOwn)
{
    namespace fs = std::filesystem;
    const auto clip = makeClip({});
    const fs::path start = fs::current_path(), other = folder / "other/copy.zelk";
    const Bytes precious{1, 2, 3};
    fs::create_directory(other.parent_path());
    const struct {
        const char* what;
        std::function<void()> meanwhile;
        fs::path survivor;
    } cases[] = {
        {"another working directory", [&] { fs::current_path(other.parent_path()); }, other},
        {"a file moved onto the path", [&] { fs::rename(other, path); }, path},
        {"a new file at the path", [&] { fs::remove(path), writeFile(path, precious); }, path},
    };
    for (const auto& item : cases) {
        SCOPED_TRACE(item.what);
        writeFile(other, precious);
        fs::current_path(folder / ".");
        IZelkJob* job = nullptr;
        ASSERT_EQ(clip->CreateTrimJob(Text("copy.zelk"), 0, 8, nullptr, nullptr, &job), S_OK);
        callback->onTrimProgress = [&](IZelkJob* running, float) {
            item.meanwhile();
            EXPECT_EQ(running->Abort(), S_OK);
        };
        finish(job);
        // Restored first, so that the checks and the later tests don't depend on the directory
        // that the case chose.
        fs::current_path(start);
        EXPECT_TRUE(fs::exists(item.survivor) && readFile(item.survivor) == precious);
        // remove() returns whether there was a file. In the first case the job's own file must be
        // gone already; in the other two the survivor lies here and is cleared away for the next
        // case.
        EXPECT_EQ(fs::remove(path), item.survivor == path);
    }
}

// Another thread may abort the export at any moment. Then either the abort succeeds or the export completes.
TEST_F(ExportTest, IsAbortedOrCompleteAndNeverBoth)
{
    const auto clip = makeClip({.frames = 2});
    int aborts = 0;
    // The delay grows from 0 to 2950 microseconds, so the abort comes at different moments of the
    // export.
    for (int round = 0; round < 60; ++round) {
        std::filesystem::remove(path);
        std::atomic<int> completions = 0;
        callback->onTrim = [&](IZelkJob*, HRESULT result) { completions += result == S_OK; };
        IZelkJob* job = nullptr;
        ASSERT_EQ(clip->CreateTrimJob(Text(path), 0, 2, nullptr, nullptr, &job), S_OK);
        job->Submit();
        std::this_thread::sleep_for(std::chrono::microseconds(round * 50));
        const bool isAborted = job->Abort() == S_OK;
        // A second abort fails either way, since the job is already aborted or complete.
        EXPECT_EQ(job->Abort(), E_FAIL);
        job->Release();
        // The completion comes from another thread, so its count and the file are final only after
        // this.
        codec->WaitForJobs();
        EXPECT_EQ(completions, isAborted ? 0 : 1);
        EXPECT_EQ(std::filesystem::exists(path), !isAborted);
        aborts += isAborted;
    }
    // Without a single abort in 60 rounds the test would have checked completed exports alone.
    EXPECT_GT(aborts, 0);
}

TEST_F(ExportTest, AFileThatWasThereIsNotTouched)
{
    const auto clip = makeClip({.frames = 3});
    const std::string secondCard = folder / "other.zelk2";
    writeFile(path, {1, 2, 3});
    writeClip(secondCard, {});
    // The targets are an ordinary file, the source clip itself, and a free path beside which the
    // file of a second card, with a 2 at the end of its name, already exists. The last one counts
    // as taken too, and nothing may be created there.
    for (const auto& [target, taken] :
        {std::pair(path, path), {clipPath, clipPath}, {folder / "other.zelk", secondCard}}) {
        const Bytes before = readFile(taken);
        IZelkJob* job = nullptr;
        // A taken path doesn't stop the creation of the job; the failure comes when it runs.
        ASSERT_EQ(clip->CreateTrimJob(Text(target), 0, 3, nullptr, nullptr, &job), S_OK);
        EXPECT_EQ(finish(job), E_FAIL) << target;
        EXPECT_EQ(readFile(taken), before);
        EXPECT_EQ(std::filesystem::exists(target), target == taken);
    }
}

TEST_F(ExportTest, ARangeBeforeTheFirstRecordedFrameIsAFailure)
{
    for (const uint32_t parts : {1, 2}) {
        const auto clip = makeClip({.droppedFrames = {0, 1, 2}, .parts = parts});
        // Frames 0 to 2 are dropped, so the first two ranges hold no picture and there is no
        // earlier one to begin with. The range from 2 also begins with a dropped frame but reaches
        // the recorded frame 3, which is enough.
        for (const auto& [first, count, result] : {std::tuple(0, 3, E_FAIL), {1, 1, E_FAIL}, {2, 2, S_OK}}) {
            EXPECT_EQ(exportRange(*clip, first, count), result) << parts << " parts, from " << first;
            EXPECT_EQ(std::filesystem::exists(path), result == S_OK);
        }
    }
}

// 24 frames last exactly 1.001 seconds. The rate comes from the sensor, or from the clip when the frames have none.
TEST_F(ExportTest, KeepsTheLastSamplesOfMotionAndSoundAtAFractionalRate)
{
    // The second and third pairs, with a zero in one of the two numbers, stand for frames that
    // have no sensor rate.
    for (const auto& rate : {std::array{24000u, 1001u}, {24000u, 0u}, {0u, 1u}}) {
        const auto clip = makeClip({.frames = 240,
            .timeScale = 24000,
            .frameDuration = 1001,
            .frameMetadata =
                [&](uint32_t) {
                    return ZelkMetadataPerFrameRecord{.sensorRate = {rate[0], rate[1]}};
                },
            .motion = {{.rate = 1000}}});
        ASSERT_EQ(exportRange(*clip, 0, 24), S_OK);
        // 1000 samples a second over 1.001 seconds make 1001 samples of three values. A rate
        // rounded to 24 would give 1000 and lose the last one.
        EXPECT_EQ(readMotion<IZelkClipGyroscope>(*openClip(*codec, path)).size(), 1001u * 3)
            << rate[0] << '/' << rate[1];
        ASSERT_EQ(exportRange(*clip, 0, 240), S_OK);
        uint64_t soundCount = 0;
        query<IZelkClipAudio>(*openClip(*codec, path))->GetAudioSampleCount(&soundCount);
        // 240 frames last 10.01 seconds, which is 480480 samples at 48000 a second.
        EXPECT_EQ(soundCount, 480480u);
    }
}

TEST_F(ExportTest, MotionThatCanBeReadOnlyInPartIsAFailure)
{
    writeClip(clipPath, {.frames = 48,
                            .frameMetadata = [](uint32_t frame) { return frameRecord(24, frame); },
                            .motion = {{.rate = 2}}});
    Bytes file = readFile(clipPath);
    // Replace the one size of all four samples by a table, in which the last size is wrong.
    std::string atom;
    size_t start = 0;
    for (const char* name : {"moov", "/trak:3", "/mdia", "/minf", "/stbl", "/stsz"}) {
        // The table adds four numbers of 4 bytes, so each atom around it grows by 16. The
        // positions are looked up in the file on disk, which is still unchanged, and hold for
        // `file` too because nothing is inserted until the loop is done. It leaves `start` at the
        // innermost atom, "stsz".
        start = findAtom(readFile(clipPath), atom += name);
        put32(file, start, CVNQTMovie::loadBigEndian<uint32_t>(&file[start]) + 16);
    }
    // The common sample size follows 8 bytes of atom header and 4 of version and flags. Zero means
    // that a table of sizes follows the sample count, hence the insertion at 20.
    put32(file, start + 12, 0);
    file.insert(file.begin() + ptrdiff_t(start + 20), {0, 0, 0, 20, 0, 0, 0, 20, 0, 0, 0, 20, 0, 0, 0, 16});
    writeFile(clipPath, file);
    const auto clip = openClip(*codec, clipPath);
    // With two samples a second the first 24 frames need samples 0 and 1, whose sizes are right.
    // The whole clip also needs the last one, which has 16 bytes instead of 20.
    EXPECT_EQ(exportRange(*clip, 0, 24), S_OK);
    EXPECT_EQ(exportRange(*clip, 0, 48), E_FAIL);
}

// The disk gets full at every possible place, also at the end of the header.
TEST_F(ExportTest, AFullDiskIsAFailure)
{
    const auto clip = makeClip({.frames = 3});
    ASSERT_EQ(exportRange(*clip, 0, 3), S_OK);
    // The size of a complete export sets the range of limits, so each of them is too small by at
    // least one byte.
    const uint64_t size = std::filesystem::file_size(path);
    for (uint64_t limit = 0; limit < size; limit += 4096) {
        // The limit holds while this object lives, so it needs a name and has to stay in scope
        // during the export.
        const FileSizeLimit diskSize(limit);
        EXPECT_EQ(exportRange(*clip, 0, 3), E_FAIL) << limit;
        EXPECT_FALSE(std::filesystem::exists(path)) << limit;
    }
    // The closest case: everything fits but the last byte.
    const FileSizeLimit diskSize(size - 1);
    EXPECT_EQ(exportRange(*clip, 0, 3), E_FAIL);
    EXPECT_FALSE(std::filesystem::exists(path));
}

TEST_F(ExportTest, ASourceThatVanishesIsAFailure)
{
    for (const bool hasSound : {false, true}) {
        // The clip is written anew for each pass, as the pass before has cut it short. The bool
        // serves as the number of sound tracks, 0 or 1.
        const auto clip = makeClip({.sound = std::vector<SoundTrack>(hasSound), .motion = {}});
        callback->onTrimProgress = [&](IZelkJob*, float progress) {
            // With eight frames this first happens at 5/8, when some frames are already copied and
            // the rest can no longer be read.
            if (progress > 0.5f) std::filesystem::resize_file(clipPath, 4096);
        };
        EXPECT_EQ(exportRange(*clip, 0, 8), E_FAIL);
        EXPECT_FALSE(std::filesystem::exists(path));
    }
}

// First refuses one request to the resource manager at a time, then one allocation at a time while
// a job is created. An export may succeed in spite of a refusal or fail without leaving a file,
// but in both cases it has to give back all its buffers.
TEST_F(ExportTest, AShortageOfMemoryIsOvercomeOrAFailure)
{
    const auto memory = Ref<ScarceMemory>::take(new ScarceMemory);
    codec->configuration().SetResourceManager(memory.get());
    // The text fills the first buffer for the new clip's header, so that each later track needs a larger one.
    const auto clip = makeClip({.frames = 3, .metadata = {textItem("reel_name", std::string(9000, 'x'))}});
    // Calls into the clip from within a request for memory. If the export held a lock of the clip
    // at that moment, this could block for ever.
    memory->onRequest = [&] {
        uint32_t size = 0;
        EXPECT_EQ(query<IZelkClipEx>(*clip)->GetRawFrameBufferSize(0, &size), S_OK) << "no lock is held";
    };
    ASSERT_EQ(exportRange(*clip, 0, 3), S_OK);
    const int requests = memory->requests;
    const Bytes complete = readFile(path);
    int successes = 0;
    for (int refused = 0; refused < requests; ++refused) {
        // Counting starts anew for each export, so that `refused` is the number of the request
        // within it.
        memory->requests = 0;
        memory->refused = refused;
        const HRESULT result = exportRange(*clip, 0, 3);
        EXPECT_EQ(std::filesystem::exists(path), result == S_OK) << refused;
        EXPECT_EQ(memory->inUse, 0) << refused;
        if (result != S_OK) continue;
        ++successes;
        EXPECT_EQ(readFile(path).size(), complete.size());
    }
    // Three frames and the sound of each make six requests whose refusal has to be overcome.
    EXPECT_GE(successes, 6) << "each frame and its sound are tried again";

    memory->refused = -1;
    // Made before the shortage begins, so that the refusals hit CreateTrimJob and not the making
    // of the text.
    const Text newPath(path);
    // Each pass grants one allocation more than the last. The loop ends with the first pass in
    // which nothing was refused, so each allocation of the creation has failed once.
    for (uint64_t granted = 0, refused = true; refused; ++granted) {
        Ref<IZelkJob> job;
        memorySupply.refuse(granted);
        clip->CreateTrimJob(newPath, 0, 3, nullptr, nullptr, Out(job));
        refused = memorySupply.restore();
        // A job that was created in spite of the shortage has to be released before the count of
        // buffers in use can be 0.
        job = nullptr;
        EXPECT_EQ(memory->inUse, 0) << granted;
    }
}

} // namespace
} // namespace zelk::test
