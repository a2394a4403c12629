/*
 * Writes small clips with known contents, reads them back through the movie reader and compares
 * what comes out. Most tests hand settings to makeClip, which gives an open reader; others write a
 * file, change some of its bytes and open it themselves. The tests go from metadata through
 * frames, the sidecar and timecode to sound, motion data and recordings spread over several cards.
 * Settings that a test leaves out have defaults that the expected numbers rely on: 8 frames at 24
 * a second, with sound at 48000 Hz.
 */
#include "clip_test.h"
#include "container/metadata_iterators.h"
#include "container/movie_reader.h"
#include "corvantine_raw_api.h"
#include "decode/frame_header.h"
#include "needed.h"

#include <cstring>
#include <sched.h>
#include <sys/mount.h>
#include <thread>
#include <unistd.h>

namespace zelk {
namespace {

using namespace test;

class ClipReader : public ClipTest {};

TEST_F(ClipReader, OpensClipsOfEveryLayout)
{
    const struct {
        const char *file, *camera, *timecode, *gamma, *gamut;
        // The rate is the number of frames that the timecode counts in a second. It is 24 for
        // 24000/1001 too, where the true rate is a little lower.
        uint32_t timeScale, frameDuration, rate, iso, kelvin;
        int tint, generation;
        uint32_t width, height, layout, tileColumns, tileRows;
    } clips[] = {
        {"variant0.zelk", "Corvantine Camera 05", "01:00:00:00", "Corvantine Video", "Corvantine", 24, 1, 24, 400, 3200,
            -5, 5, 384, 216, 0, 2, 2},
        {"variant1.zelk", "Corvantine Camera 10", "10:00:00:00", "Corvantine Extended Video", "Corvantine", 25, 1, 25,
            800, 4300, 0, 5, 384, 216, 1, 2, 1},
        {"variant2.zelk", "Corvantine Camera 11", "01:00:00:00", "Corvantine Video", "Rec.709", 24000, 1001, 24, 800,
            5600, 10, 4, 384, 216, 2, 1, 2},
        {"variant3.zelk", "Corvantine Camera 07", "01:00:00:00", "Rec.709", "Rec.709", 30, 1, 30, 400, 6500, 12, 5, 576,
            162, 3, 2, 2},
    };
    for (const auto& expected : clips) {
        SCOPED_TRACE(expected.file);
        const auto reader = openReader(std::filesystem::path(ZELK_TEST_DATA) / expected.file);
        const ZelkMovieInfo& clip = reader->info();
        EXPECT_EQ(clip.cameraType, expected.camera);
        EXPECT_EQ(clip.frameCount, 8u);
        EXPECT_EQ(clip.videoTimeScale, expected.timeScale);
        EXPECT_EQ(clip.frameDuration, expected.frameDuration);
        EXPECT_TRUE(clip.hasTimecode);
        EXPECT_EQ(clip.timecode.rate, expected.rate);
        EXPECT_EQ(reader->formatTimecode(0), expected.timecode);
        EXPECT_EQ(reader->metadata(ZelkMetadataKey::ViewingGamma).data, expected.gamma);
        EXPECT_EQ(reader->metadata(ZelkMetadataKey::ViewingGamut).data, expected.gamut);
        EXPECT_EQ(reader->metadata(ZelkMetadataKey::ViewingCvngen).as<uint16_t>(), expected.generation);

        ASSERT_TRUE(clip.audio);
        EXPECT_EQ(clip.audio->info.sampleRate, 48000u);
        EXPECT_EQ(clip.audio->info.bitsPerSample, 24u);
        EXPECT_EQ(clip.audio->info.channels, 2u);
        for (const auto kind : {ZelkMotionDataKind::Gyroscope, ZelkMotionDataKind::Accelerometer}) {
            EXPECT_EQ(reader->motionDataTimeScale(kind), 200u);
            // The shortest of the clips has 8 frames at 30 a second. At 200 samples a second that
            // is 53.3, which integer division makes 53; the slower clips last longer.
            EXPECT_GE(reader->motionDataSampleCount(kind), 200u * 8 / 30);
        }

        for (uint64_t frame = 0; frame < clip.frameCount; ++frame) {
            ZelkMetadataPerFrameRecord record;
            ZelkFrameHeader header;
            // Presents the structure as bytes. As the buffer has just the size of a header, the
            // image isn't read.
            const std::span bytes(reinterpret_cast<uint8_t*>(&header), sizeof header);
            reader->readFrame(frame, &record, bytes, convertedFrameHeader);
            EXPECT_EQ(record.iso, expected.iso);
            EXPECT_EQ(record.whiteBalanceKelvin, expected.kelvin);
            EXPECT_EQ(record.whiteBalanceTint, expected.tint);
            EXPECT_EQ(header.width, expected.width);
            EXPECT_EQ(header.height, expected.height);
            EXPECT_EQ(header.layoutVariant, expected.layout);
            EXPECT_EQ(header.tileColumns, expected.tileColumns);
            EXPECT_EQ(header.tileRows, expected.tileRows);
        }
    }
}

TEST_F(ClipReader, ReadsEveryMetadataKey)
{
    const char* texts[] = {"manufacturer", "camera_id", "firmware_version", "encoder_device_manufacturer",
        "encoder_device_name", "encoder_device_version", "encoder_device_serial", "zelk_compression_ratio",
        "time_lapse_interval", "clip_number", "reel_name", "scene", "angle", "take", "shot_type", "take_type",
        "good_take", "environment", "day_night", "shutter_type", "lens_type", "filters", "production_name", "director",
        "camera_number", "camera_operator", "frameguide_aspect_ratio", "anamorphic", "aperture_type", "post_3dlut_mode",
        "post_3dlut_embedded_name", "post_3dlut_embedded_title", "post_3dlut_embedded_cvn_gamma",
        "post_3dlut_sidecar_name", "post_3dlut_sidecar_title", "viewing_gamma", "viewing_gamut", "date_recorded",
        "location", "fast_sensor_readout", "rotation", ".timeline_id"};
    const char* u16s[] = {"analog_gain_is_constant", "ois_enable", "offspeed", "anamorphic_enable",
        "tone_curve_video_black_level", "highlight_recovery", "post_3dlut_embedded_size", "post_3dlut_sidecar_size",
        "gamut_compression_enable"};
    const char* u32s[] = {"zelk_codec_bitrate", "multicard_volume_number", "multicard_volume_count",
        "format_frame_rate", ".multicard_timecode"};
    const char* floats[] = {"analog_gain", "sensor_line_time", "tone_curve_contrast", "tone_curve_saturation",
        "tone_curve_midpoint", "tone_curve_highlights", "tone_curve_shadows", "tone_curve_black_level",
        "tone_curve_white_level"};
    const char* pairs[] = {"sensor_area_captured", "crop_origin", "crop_size", "safe_area"};
    const char* blobs[] = {"post_3dlut_embedded_data", "post_3dlut_sidecar_data"};

    ClipSettings settings{.frames = 1};
    // These two entries are in a clip whether or not the settings name them, so they are expected
    // without being added.
    std::map<std::string, MetadataEntry> expected{{"camera_type", MetadataEntry(std::string("Corvantine Camera 29"))},
        {"viewing_cvngen", MetadataEntry(uint16_t(5))}};
    const auto add = [&](MetadataItem item, MetadataEntry value) {
        // The key is used before the item is moved away. In the other order it could be empty by
        // then.
        expected[item.key] = std::move(value);
        settings.metadata.push_back(std::move(item));
    };
    // Counts on across the lists, so that the numeric entries have different values and a mix-up
    // of two keys shows.
    uint16_t number = 1;
    for (const char* name : texts) add(textItem(name, name), MetadataEntry(std::string(name)));
    for (const char* name : blobs) add(blobItem(name, Bytes(20000, 0x5A)), MetadataEntry(std::string(20000, 0x5A)));
    for (const char* name : u16s) {
        ++number;
        add(u16Item(name, number), MetadataEntry(number));
    }
    for (const char* name : u32s) {
        // Multiplying by 65537 puts the number into both 16-bit halves: 11 becomes 720907, or
        // 0x000B000B. A value cut to 16 bits would be noticed.
        const uint32_t value = ++number * 65537u;
        add(u32Item(name, value), MetadataEntry(value));
    }
    for (const char* name : floats) {
        const float value = float(++number) / 7;
        add(floatItem(name, value), MetadataEntry(value));
    }
    for (const char* name : pairs) {
        const float value = float(++number) / 7;
        // The second number is negative and the first positive, so a swapped pair can't pass.
        add(floatPairItem(name, value, -1), MetadataEntry(std::array{value, -1.f}));
    }
    // The reader has to pass over a key it doesn't know. It isn't in the expected map and must not
    // appear in the walk below.
    settings.metadata.push_back(textItem("an unknown key", "value"));
    // Ties the lists above to the library: a key added there has to be added here as well, or the
    // test stops.
    ASSERT_EQ(expected.size(), clipMetadataKeyCount);

    const auto reader = makeClip(settings);
    size_t count = 0;
    for (ZelkMetadataIterator item(*reader); !item.atEnd(); item.next(), ++count) {
        // The walk has to visit the keys in the order of their numbers and without a gap, also
        // where a clip has no value.
        EXPECT_EQ(size_t(item.key()), count);
        const std::string name = clipMetadataKeyInfo(item.key()).name;
        EXPECT_TRUE(item.value() == expected[name]) << name;
    }
    EXPECT_EQ(count, clipMetadataKeyCount);
}

TEST_F(ClipReader, PassesOverValuesOfTheWrongType)
{
    // A number under a text key and a 16-bit number under a float key are treated as if they
    // weren't there, and the clip still opens. An empty text does count as a value.
    const auto reader = makeClip({.metadata = {floatItem("reel_name", 1), u16Item("sensor_line_time", 2),
                                      u16Item("offspeed", 1), textItem("scene", "")}});
    EXPECT_FALSE(reader->hasMetadata(ZelkMetadataKey::ReelName));
    EXPECT_TRUE(reader->metadata(ZelkMetadataKey::SensorLineTime).isNull);
    EXPECT_EQ(reader->metadata(ZelkMetadataKey::Offspeed).as<uint16_t>(), 1);
    EXPECT_TRUE(reader->hasMetadata(ZelkMetadataKey::Scene));
}

TEST_F(ClipReader, ReadsANumberFromTheStartOfALongerItem)
{
    // Lengthens an item with filler bytes or cuts it short.
    const auto resized = [](MetadataItem item, size_t size) {
        item.value.resize(size, 0x55);
        return item;
    };
    // The pair takes its first 8 bytes of 24 and the 16-bit number its first 2 of 3, while a float
    // of 3 bytes is too short and is dropped. The flag for constant gain says 0 but has 4 bytes
    // instead of 2, so it is passed over and the default, true, remains.
    const auto reader = makeClip(
        {.metadata = {resized(floatPairItem("crop_size", 320, 180), 24), resized(u16Item("offspeed", 1), 3),
             resized(floatItem("sensor_line_time", 2), 3), resized(u16Item("analog_gain_is_constant", 0), 4)}});
    EXPECT_TRUE(reader->metadata(ZelkMetadataKey::CropSize) == MetadataEntry(std::array{320.f, 180.f}));
    EXPECT_TRUE(reader->metadata(ZelkMetadataKey::Offspeed) == MetadataEntry(uint16_t(1)));
    EXPECT_FALSE(reader->hasMetadata(ZelkMetadataKey::SensorLineTime));

    // Values that describe the sensor must have their exact size.
    EXPECT_TRUE(reader->info().analogGainIsConstant);
    // For these two values a wrong size makes the whole clip unusable, even where its first bytes
    // would make sense.
    EXPECT_THROW(makeClip({.metadata = {resized(u16Item("viewing_cvngen", 5), 4)}}), std::invalid_argument);
    EXPECT_THROW(makeClip({.metadata = {resized(floatItem("analog_gain", 1), 8)}}), std::invalid_argument);
}

TEST_F(ClipReader, WalksTheMetadataOfAFrame)
{
    ZelkMetadataPerFrameRecord record{.sensorRate = {50, 2}, .aperture = "f/2.8", .whiteBalanceTint = -3};
    // Fills the field to its last byte, without a closing zero. The value must then end with the
    // field, after 24 characters.
    std::memset(record.focalLength, 'x', sizeof record.focalLength);
    std::vector<std::string> values;
    for (ZelkMetadataPerFrameIterator item(record); !item.atEnd(); item.next()) values.push_back(item.value().data);
    ASSERT_EQ(values.size(), frameMetadataKeyCount);
    // The data of a number is its raw bytes, so it is wrapped in an entry again to be read as one.
    EXPECT_EQ(MetadataEntry(values.front()).as<uint32_t>(), 50u);
    EXPECT_EQ(values[size_t(ZelkMetadataPerFrameKey::Aperture)], "f/2.8");
    EXPECT_EQ(values[size_t(ZelkMetadataPerFrameKey::FocalLength)], std::string(24, 'x'));
    EXPECT_EQ(MetadataEntry(values.back()).as<int16_t>(), -3);
}

// Reading a dropped frame fails unless the caller accepts the frame that is shown instead.
TEST_F(ClipReader, KnowsDroppedFrames)
{
    // Marks a dropped frame that has no earlier frame to be shown in its place.
    constexpr uint64_t nothing = ~uint64_t(0);
    const struct {
        uint32_t parts;
        std::set<uint32_t> dropped;
        // A dropped frame shows the last one kept on the same card, not simply the one before it.
        // With two cards, even frames lie on the first and odd ones on the second, so frame 2
        // shows 0, and 7 shows 3 because 5 is dropped too. With three cards, 4 shows 1.
        std::vector<uint64_t> shown; // for each of 8 frames
    } cases[] = {
        {1, {}, {0, 1, 2, 3, 4, 5, 6, 7}},
        {1, {0, 1}, {nothing, nothing, 2, 3, 4, 5, 6, 7}},
        {1, {3, 4, 6}, {0, 1, 2, 2, 2, 5, 5, 7}},
        {1, {6, 7}, {0, 1, 2, 3, 4, 5, 5, 5}},
        {2, {2, 5, 7}, {0, 1, 0, 3, 4, 3, 6, 3}},
        {3, {0, 4}, {nothing, 1, 2, 3, 1, 5, 6, 7}},
    };
    const struct {
        // The movie time scale is often not a multiple of the frame's. At 600 units a second, a
        // frame of 1001/24000 s lasts 25.025 units, so dropped frames have to be found in spite of
        // rounded times.
        uint32_t timeScale, frameDuration, movieTimeScale;
    } rates[] = {{24000, 1001, 24000}, {24000, 1001, 600}, {30000, 1001, 1000}, {24, 1, 1000}, {60, 1, 90000}};
    // Goes through each pair of a case and a rate. With 6 cases and 5 rates that makes 30 runs;
    // run 13, for example, takes case 1 with rate 2.
    for (size_t i = 0; i < std::size(cases) * std::size(rates); ++i) {
        const auto& item = cases[i % std::size(cases)];
        const auto& rate = rates[i / std::size(cases)];
        const auto reader = makeClip({.timeScale = rate.timeScale,
            .frameDuration = rate.frameDuration,
            .droppedFrames = item.dropped,
            .parts = item.parts,
            .movieTimeScale = rate.movieTimeScale});
        ASSERT_EQ(reader->info().frameCount, 8u);
        EXPECT_EQ(reader->info().partCount, item.parts);
        for (uint32_t frame = 0; frame < 8; ++frame) {
            SCOPED_TRACE(testing::Message()
                         << item.parts << " parts, movie time scale " << rate.movieTimeScale << ", frame " << frame);
            // The 1 is a marker. If no frame can be shown, the record must come back cleared and
            // not with the caller's old values.
            ZelkMetadataPerFrameRecord record{.iso = 1};
            const uint64_t shown = item.shown[frame];
            if (item.dropped.contains(frame)) {
                EXPECT_THROW(reader->readFrame(frame, &record, {}, 0), FrameDropped);
                EXPECT_THROW(reader->getFrameSampleInfo(frame, 0), FrameDropped);
            }
            const ZelkFrameRead read = reader->readFrame(frame, &record, {}, acceptDroppedFrame);
            if (shown == nothing) {
                EXPECT_EQ(read.usedSize, 0u);
                EXPECT_EQ(record.iso, 0u);
                continue;
            }
            // The result names the frame that was really read, which for a dropped one isn't the
            // frame asked for.
            EXPECT_EQ(read.sample.frame, shown);
            EXPECT_EQ(readStoredFrame(*reader, frame, acceptDroppedFrame), placeholderFrame(384, 216, uint32_t(shown)));
        }
    }
}

TEST_F(ClipReader, HasNoFramesAfterItsLast)
{
    // The time scale grows with the duration, so the rate stays 24. Multiplying 2^54 by 1024 or
    // 2^61 by 8 gives 2^64, which is 0 in 64 bits and would pass for the time of frame 0 unless
    // the reader checks the frame number first.
    for (const uint32_t frameDuration : {1, 8, 1001, 1024}) {
        const auto reader = makeClip({.timeScale = 24 * frameDuration, .frameDuration = frameDuration});
        EXPECT_NO_THROW(reader->getFrameSampleInfo(7, 0));
        // With some of these durations the times of the last two frames wrap to 0.
        for (const uint64_t frame : {uint64_t(8), ~uint64_t(0), uint64_t(1) << 54, uint64_t(1) << 61})
            EXPECT_THROW(reader->getFrameSampleInfo(frame, 0), FrameDropped) << frame;
    }
}

TEST_F(ClipReader, GivesFramesInEachWayTheyAreAskedFor)
{
    // Samples begin anywhere in a page.
    const auto reader = makeClip({.frames = 10, .alignment = 512, .framesPerChunk = 5});
    for (uint32_t frame = 0; frame < 10; ++frame) {
        const Bytes stored = placeholderFrame(384, 216, frame);
        EXPECT_EQ(readStoredFrame(*reader, frame), stored);

        // In the file the metadata stands before the frame, so the buffer needs room for both.
        const FrameBuffer buffer(stored.size() + maxFrameMetadataSize);
        const ZelkFrameRead read = reader->readFrame(frame, nullptr, buffer, convertedFrameHeader);
        const auto& header = *reinterpret_cast<const ZelkFrameHeader*>(buffer.bytes.get());
        EXPECT_EQ(header.frameSize, read.usedSize);
        // The image data needn't lie right behind the header in the buffer. The converted header
        // tells where it is, and the bytes from there to the used size must equal what was stored
        // behind the header.
        const TilePartition tile = tilePartition(header, 0, 0, 0);
        ASSERT_EQ(tile.offset + tile.size, read.usedSize);
        EXPECT_TRUE(std::equal(stored.begin() + frameHeaderSize, stored.end(), buffer.bytes.get() + tile.offset));

        ZelkFrameHeader alone;
        // With room for the header alone no image is moved, so the size and the offsets are those
        // of the frame as it was stored.
        reader->readFrame(frame, nullptr, {reinterpret_cast<uint8_t*>(&alone), sizeof alone}, convertedFrameHeader);
        EXPECT_EQ(alone.frameSize, stored.size());
        EXPECT_EQ(alone.partitionOffsets[0], frameHeaderSize);
    }

    // The file loses its end while the clip is open: first one byte of the last frame, then nearly all of it.
    const auto shrinking = makeClip({.headerFirst = true});
    // The position is taken before the file is cut. As the clip's header stands in front, the cuts
    // below take away image data only.
    const ZelkFrameSample last = shrinking->getFrameSampleInfo(7, 0);
    std::filesystem::resize_file(path, last.fileOffset + last.byteCount - 1);
    EXPECT_THROW(readStoredFrame(*shrinking, 7), std::invalid_argument);
    // 100 bytes are less than the metadata in front of the frame, so now even a read without a
    // buffer has to fail.
    std::filesystem::resize_file(path, last.fileOffset + 100);
    EXPECT_THROW(shrinking->readFrame(7, nullptr, {}, 0), std::invalid_argument);
    // The bytes of the frame before it are still there, and the failures must not have upset the
    // open reader.
    EXPECT_EQ(readStoredFrame(*shrinking, 6), placeholderFrame(384, 216, 6));
}

TEST_F(ClipReader, RefusesBuffersThatCannotHoldAFrame)
{
    const auto reader = makeClip({});
    const FrameBuffer buffer(20000);
    const std::span<uint8_t> pages = buffer;
    const size_t page = systemPageSize();
    const struct {
        // The cases are a pointer without a size, a start one byte into a page, a size one byte
        // short of two pages, and a size one byte short of a header. A buffer of exactly a
        // header's size is let off the page rules, which is why the last case gets a reason of its
        // own.
        std::span<uint8_t> buffer;
        const char* reason;
    } cases[] = {
        {{pages.data(), size_t(0)}, "buffer and buffer size must both be non-zero or neither be non-zero"},
        {pages.subspan(1, page * 2), "buffer must be page aligned"},
        {pages.first(page * 2 - 1), "buffer size must be page aligned"},
        {pages.first(frameHeaderSize - 1), "insufficient buffer for image header"},
    };
    for (const auto& item : cases) {
        try {
            reader->readFrame(0, nullptr, item.buffer, convertedFrameHeader);
            ADD_FAILURE() << item.reason;
        } catch (const std::invalid_argument& error) {
            EXPECT_STREQ(error.what(), item.reason);
        }
    }

    const auto large = makeClip({.frame = [](uint32_t number) { return placeholderFrame(384, 216, number, 8000); }});
    // This buffer keeps the page rules but is smaller than the frame, which has to be refused
    // before anything is written past its end.
    EXPECT_THROW(large->readFrame(0, nullptr, pages.first(page * 2), convertedFrameHeader), std::invalid_argument);
}

// Metadata from elsewhere may take more room than a camera's.
TEST_F(ClipReader, ReadsFramesBehindLargeMetadata)
{
    // This is 12800 bytes, where a camera's metadata takes 256.
    constexpr uint32_t metadataSize = 64 * 200;
    const Bytes stored = placeholderFrame(384, 216, 7);
    const auto frame = [&](uint32_t) {
        // The writer puts its usual metadata in front of what it is given. Filler for the other
        // 12544 bytes comes first, so the real frame begins 12800 bytes into the sample.
        Bytes bytes(metadataSize - maxFrameMetadataSize + stored.size());
        std::ranges::copy(stored, bytes.end() - ptrdiff_t(stored.size()));
        return bytes;
    };
    writeClip(path, {.frames = 1, .frame = frame});
    Bytes file = readFile(path);
    // The sample begins with the size of its metadata. Raising it makes the filler part of the
    // metadata, so the reader looks for the frame behind it.
    put32(file, openReader(path)->getFrameSampleInfo(0, 0).fileOffset, metadataSize);
    writeFile(path, file);

    const auto reader = openReader(path);
    ZelkFrameHeader header;
    reader->readFrame(0, nullptr, {reinterpret_cast<uint8_t*>(&header), sizeof header}, convertedFrameHeader);
    EXPECT_EQ(header.width, 384);
    EXPECT_EQ(readStoredFrame(*reader, 0), stored);
}

TEST_F(ClipReader, TakesTheAnalogGainOfAFrameFromWhatIsKnown)
{
    // A gain recorded with the frame is used as it is. A recorded 0 means that it isn't known, and
    // it then follows from the ISO, as for 800 and 1250. An ISO without a known gain, such as 801,
    // leaves the clip's own gain of 4.
    const struct {
        float recorded;
        uint32_t iso;
        float expected;
    } cases[] = {{2.5f, 800, 2.5f}, {0, 800, 1}, {0, 1250, 10.0793684f}, {0, 801, 4}};
    const auto reader = makeClip({.frames = 4,
        .frameMetadata =
            [&](uint32_t frame) {
                ZelkMetadataPerFrameRecord record = defaultFrameMetadata;
                record.analogGain = cases[frame].recorded;
                record.iso = cases[frame].iso;
                return record;
            },
        .metadata = {floatItem("analog_gain", 4)}});
    for (uint64_t frame = 0; frame < 4; ++frame) {
        ZelkMetadataPerFrameRecord record;
        reader->readFrame(frame, &record, {}, 0);
        EXPECT_FLOAT_EQ(record.analogGain, cases[frame].expected) << frame;
    }
}

TEST_F(ClipReader, TakesValuesFromTheSidecarFirst)
{
    ZelkMetadataPerFrameRecord recorded = defaultFrameMetadata;
    std::strcpy(recorded.aperture, "f/2.8 or so");
    // A recorded gain comes back unchanged, where a 0 would be replaced while reading. The
    // comparison of whole records below needs that.
    recorded.analogGain = 1;
    const auto reader =
        makeClip({.frameMetadata = [&](uint32_t) { return recorded; }, .metadata = {textItem("reel_name", "A001")}});

    using Key = ZelkMetadataKey;
    using FrameKey = ZelkMetadataPerFrameKey;
    ZelkSidecarFile& sidecar = reader->sidecar();
    ASSERT_TRUE(sidecar.setClipValue(Key::ReelName, MetadataEntry(std::string("B002"))));
    ASSERT_TRUE(sidecar.setClipValue(Key::Scene, MetadataEntry(std::string("12"))));
    EXPECT_EQ(reader->metadata(Key::ReelName).data, "B002");
    EXPECT_TRUE(reader->hasMetadata(Key::Scene));
    // An empty entry takes the sidecar's value away, and the one from the clip shows again.
    ASSERT_TRUE(sidecar.setClipValue(Key::ReelName, {}));
    EXPECT_EQ(reader->metadata(Key::ReelName).data, "A001");

    ASSERT_TRUE(sidecar.setPerFrameValue(3, FrameKey::Aperture, MetadataEntry(std::string("f/4"))));
    ASSERT_TRUE(sidecar.setPerFrameValue(3, FrameKey::Exposure, MetadataEntry(1.5f)));
    ASSERT_TRUE(sidecar.setPerFrameValue(3, FrameKey::Iso, MetadataEntry(uint32_t(400))));
    // The frame was recorded at the gain of ISO 800, and 1250 belongs to a different one. The
    // sidecar takes the value, but applying it must leave the recorded ISO.
    ASSERT_TRUE(sidecar.setPerFrameValue(5, FrameKey::Iso, MetadataEntry(uint32_t(1250)))); // at another gain
    const struct {
        uint64_t frame;
        const char* aperture;
        float exposure;
        uint32_t iso;
    } cases[] = {{2, "f/2.8 or so", 0, 800}, {3, "f/4", 1.5f, 400}, {5, "f/4", 1.5f, 800}};
    for (const auto& expected : cases) {
        ZelkMetadataPerFrameRecord record;
        reader->readFrame(expected.frame, &record, {}, 0);
        // Reading gives the record as the camera wrote it, byte for byte. The sidecar's values
        // come in only with the separate call below.
        EXPECT_EQ(std::memcmp(&record, &recorded, sizeof record), 0);
        record = reader->applySidecarFrameMetadata(expected.frame, record);
        EXPECT_STREQ(record.aperture, expected.aperture);
        EXPECT_EQ(record.exposure, expected.exposure);
        EXPECT_EQ(record.iso, expected.iso);
    }
}

TEST_F(ClipReader, WorksOutTheTimecode)
{
    const struct {
        ClipSettings clip;
        bool hasTimecode;
        // Frame 10 of the drop-frame clip is number 1800, the start of the first minute. There the
        // labels 00 and 01 are left out, so it reads 00:01:00;02. A clip without a timecode counts
        // from zero. The multicard timecode holds two decimal digits in a byte, so 0x01020304 is
        // 01:02:03:04, and 0xFFFFFFFF counts as none.
        const char* tenthFrame;
    } cases[] = {
        {{}, true, "01:00:00:10"},
        {{.timeScale = 30000, .frameDuration = 1001, .startFrame = 1790, .dropFrame = true}, true, "00:01:00;02"},
        {{.hasTimecode = false}, false, "00:00:00:10"},
        {{.timeScale = 24000, .frameDuration = 1001, .hasTimecode = false}, false, "00:00:00;10"},
        // Two cards take turns, so each has half the frames and half the rate.
        {{.parts = 2, .metadata = {u32Item(".multicard_timecode", 0x01020304)}}, true, "01:02:03:14"},
        {{.parts = 2, .startFrame = 100}, true, "00:00:04:18"},
        {{.parts = 2, .startFrame = 100, .metadata = {u32Item(".multicard_timecode", 0xFFFFFFFF)}}, true,
            "00:00:04:18"},
    };
    for (const auto& item : cases) {
        const auto reader = makeClip(item.clip);
        EXPECT_EQ(reader->info().hasTimecode, item.hasTimecode);
        EXPECT_EQ(reader->formatTimecode(10), item.tenthFrame);
    }
}

TEST_F(ClipReader, CountsFramesInAnyMovieTimeScale)
{
    // Seven frames of 1001/24000 s last 175.175 units at 600 a second. The movie can state its
    // duration in whole units only, and the count must still come out exact.
    for (const uint32_t movieTimeScale : {600u, 24000u, 90000u})
        for (const uint32_t frames : {1u, 7u, 100u})
            EXPECT_EQ(
                makeClip(
                    {.frames = frames, .timeScale = 24000, .frameDuration = 1001, .movieTimeScale = movieTimeScale})
                    ->info()
                    .frameCount,
                frames)
                << movieTimeScale;
}

// The working directory still leads to the old files when a disk is mounted over it, but its absolute path doesn't.
TEST_F(ClipReader, OpensTheFileThatARelativePathLeadsTo)
{
    // The two clips have different lengths, 8 frames in the folder and 3 on the disk, so the count
    // tells which file was opened.
    const std::string here = folder / "", disk = folder / "disk";
    std::filesystem::create_directory(disk);
    writeClip(path, {});
    writeClip(disk + "/clip.zelk", {.frames = 3});
    uint64_t frames = 0;
    std::thread mounting([&] { // only this thread sees the mount
        // The new mount namespace also gives this thread a working directory of its own, so the
        // change of directory doesn't reach the rest of the program. It has to come before the
        // mount, which would otherwise lie in its way.
        if (unshare(CLONE_NEWNS) != 0 || chdir(here.c_str()) != 0) return;
        // Makes the mounts private, so that the one below doesn't spread to the namespace the
        // thread came from.
        if (mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0) return;
        // Lays the disk's folder over the one the thread is working in. From here on the absolute
        // path leads to the clip with 3 frames.
        if (mount(disk.c_str(), here.c_str(), nullptr, MS_BIND, nullptr) != 0) return;
        frames = openReader("clip.zelk")->info().frameCount;
    });
    mounting.join();
    // A 0 means that one of the steps before opening failed, as happens without the right to
    // mount.
    if (frames == 0) END_WITHOUT("mounting");
    EXPECT_EQ(frames, 8u);
}

TEST_F(ClipReader, ReadsSoundOfEveryLayoutAsLittleEndian)
{
    const SoundTrack layouts[] = {
        {.bits = 16, .version = 0, .format = "sowt"},
        {.bits = 16, .version = 0, .format = "twos", .littleEndian = false},
        {.bits = 16, .format = "sowt"},
        {.channels = 1, .bits = 16, .format = "twos", .littleEndian = false},
        {.bits = 24, .format = "in24"},
        {.bits = 24, .format = "in24", .littleEndian = false},
        {.bits = 32, .format = "in32", .littleEndian = false},
        {.bits = 32, .format = "fl32", .littleEndian = false},
        {.rate = 96000, .channels = 8, .bits = 24, .version = 2, .format = "lpcm"},
        {.channels = 4, .bits = 24, .version = 2, .format = "lpcm", .littleEndian = false},
        {.channels = 4, .bits = 32, .version = 2, .format = "lpcm", .littleEndian = false, .isFloat = true},
        {.bits = 16, .version = 2, .format = "lpcm", .isSigned = false},
    };
    for (const SoundTrack& layout : layouts) {
        SCOPED_TRACE(testing::Message() << layout.format << " " << layout.bits << " bits, version " << layout.version);
        const auto reader = makeClip({.sound = {layout}});
        ASSERT_TRUE(reader->info().audio);
        const ZelkAudioTrack& audio = *reader->info().audio;
        EXPECT_EQ(audio.info.sampleRate, layout.rate);
        EXPECT_EQ(audio.info.channels, layout.channels);
        EXPECT_EQ(audio.info.bitsPerSample, layout.bits);
        EXPECT_TRUE(audio.info.littleEndian);
        // 8 frames at 24 a second last a third of a second, which is 16000 samples at 48000 Hz.
        EXPECT_EQ(audio.sampleCount, layout.rate * 8 / 24);

        // The expected bytes start out as they are stored. For big-endian tracks each sample is
        // turned round by itself, 2, 3 or 4 bytes at a time, because the reader promises
        // little-endian sound.
        Bytes expected = soundBytes(layout, 0, audio.sampleCount);
        if (!layout.littleEndian)
            for (size_t i = 0; i < expected.size(); i += layout.bits / 8)
                std::reverse(&expected[i], &expected[i] + layout.bits / 8);
        Bytes sound(expected.size());
        uint64_t samples = 0;
        size_t position = 0;
        while (
            const uint32_t count = reader->getAudioSampleInfo(samples, 700, std::span(sound).subspan(position)).count) {
            samples += count;
            position += count * size_t(layout.bytesPerFrame());
        }
        EXPECT_EQ(samples, audio.sampleCount);
        EXPECT_EQ(sound, expected);
    }
}

TEST_F(ClipReader, GivesSilenceUntilTheSoundBegins)
{
    const SoundTrack layouts[] = {{.delay = 6000}, {.bits = 16, .version = 0, .format = "raw ", .delay = 6000}};
    for (const SoundTrack& layout : layouts) {
        const auto reader = makeClip({.sound = {layout}});
        // The silence is part of the sound's length: 6000 silent samples and 10000 recorded ones.
        EXPECT_EQ(reader->info().audio->sampleCount, 16000u);
        Bytes expected = soundBytes(layout, 0, 2);
        expected.insert(expected.begin(), 2 * layout.bytesPerFrame(), 0);
        // "raw " samples are unsigned, so silence is the middle of the range, 0x8000, and not 0.
        // In little-endian order the 0x80 is the second byte of each of the four values, from two
        // samples in two channels.
        if (layout.format == "raw ") expected[1] = expected[3] = expected[5] = expected[7] = 0x80;
        Bytes sound(expected.size());
        // The request covers four samples but ends where the silence does, so a caller has to go
        // on from the count it gets. The next call brings the first recorded samples.
        EXPECT_EQ(reader->getAudioSampleInfo(5998, 4, sound).count, 2u);
        EXPECT_EQ(reader->getAudioSampleInfo(6000, 2, std::span(sound).subspan(2 * layout.bytesPerFrame())).count, 2u);
        EXPECT_EQ(sound, expected) << layout.format;
        // Five samples are asked for, and the buffer holds four.
        EXPECT_THROW(reader->getAudioSampleInfo(0, 5, sound), std::invalid_argument); // the buffer is too small
    }
}

TEST_F(ClipReader, ChoosesTheFirstSoundThatKeepsItsOwnTime)
{
    const auto reader = makeClip({.sound = {{.rate = 44100, .bits = 16, .format = "sowt"}, {.rate = 48000}}});
    EXPECT_EQ(reader->info().audio->info.sampleRate, 44100u);
    EXPECT_EQ(reader->info().audio->info.bitsPerSample, 16u);

    // A version-1 entry can't name this rate, so the track contradicts itself.
    const auto second = makeClip({.sound = {{.rate = 96000}, {.rate = 48000}}});
    // The first track is passed over and the second one is taken, so a track that can't be used
    // doesn't cost the clip its sound.
    EXPECT_EQ(second->info().audio->info.sampleRate, 48000u);
    EXPECT_FALSE(makeClip({.sound = {}})->info().audio);

    // Sound that goes on after the movie's end isn't part of the clip.
    writeClip(path, {.framesPerChunk = 3});
    Bytes file = readFile(path);
    // Four frames at 24 a second are 8000 samples at 48000 Hz, half of what the track holds.
    put32(file, findAtom(file, "moov/mvhd") + 24, 4); // the duration, in frames
    writeFile(path, file);
    const auto shorter = openReader(path);
    EXPECT_EQ(shorter->info().audio->sampleCount, 8000u);
    EXPECT_EQ(shorter->getAudioSampleInfo(7990, 100, {}).count, 10u);
}

TEST_F(ClipReader, ReadsMotionData)
{
    const MotionTrack gyroscope{.rate = 1000, .floatsPerSample = 4};
    const MotionTrack accelerometer{.stream = "accelerometer", .tellsFloats = false};
    // The accelerometer comes first in the file, so the reader has to tell the tracks apart by
    // their stream and not by their order.
    const auto reader = makeClip({.frames = 60, .motion = {accelerometer, gyroscope}});
    for (const auto& [kind, track] :
        {std::pair(ZelkMotionDataKind::Gyroscope, gyroscope), {ZelkMotionDataKind::Accelerometer, accelerometer}}) {
        // 60 frames at 24 a second last 2.5 s, which gives the gyroscope 2500 samples.
        const uint32_t axes = track.floatsPerSample, total = track.rate * 60 / 24;
        EXPECT_EQ(reader->motionDataTimeScale(kind), track.rate);
        EXPECT_EQ(reader->motionDataFloatsPerSample(kind), axes);
        ASSERT_EQ(reader->motionDataSampleCount(kind), total);

        std::vector<float> samples(total * axes);
        // Starting at sample 10 and asking for all of them runs past the end, so the count is 10
        // less. The buffer is filled from its beginning, as the comparison below shows.
        EXPECT_EQ(reader->readMotionDataSamples(kind, 10, total, samples), total - 10);
        for (uint32_t i = 0; i < (total - 10) * axes; ++i)
            ASSERT_EQ(samples[i], motionValue(track, 10 + i / axes, i % axes));
        EXPECT_EQ(reader->readMotionDataSamples(kind, total, 1, samples), 0u);
        // The buffer is one value short of two samples. Nothing is read then, not even the sample
        // that would fit.
        EXPECT_EQ(reader->readMotionDataSamples(kind, 0, 2, std::span(samples).first(2 * axes - 1)), 0u);
    }
    EXPECT_EQ(makeClip({.motion = {}})->motionDataSampleCount(ZelkMotionDataKind::Gyroscope), 0u);
}

TEST_F(ClipReader, LooksForFurtherParts)
{
    // Puts a copy of the first card's file where the reader looks for a further card, which is the
    // clip's path with the card's number behind it.
    const auto setPart = [&](const char* digit) {
        std::filesystem::copy_file(path, path.string() + digit, std::filesystem::copy_options::overwrite_existing);
    };
    const MetadataItem two = u32Item("multicard_volume_count", 2);
    writeClip(path, {.metadata = {two}});
    setPart("4"); // not reached: there is no third card
    // The clip says that it has two cards, but a first card found alone still opens as a clip of
    // its own.
    EXPECT_EQ(openReader(path)->info().partCount, 1u);
    setPart("2");
    EXPECT_EQ(openReader(path)->info().partCount, 2u);

    writeClip(folder / "other.zelk", {.timeScale = 25});
    std::filesystem::copy_file(folder / "other.zelk", path.string() + "3"); // another rate: passed over
    EXPECT_THROW(openReader(path), std::invalid_argument);                  // but now the fourth counts
    std::filesystem::remove(path.string() + "4");
    // With the fourth file gone, the third is still there but has another rate and doesn't count,
    // so the number of cards agrees again.
    EXPECT_EQ(openReader(path)->info().partCount, 2u);

    writeClip(path, {.parts = 2, .withoutMetadata = {"format_frame_rate"}});
    EXPECT_THROW(openReader(path), std::invalid_argument);

    // A second card that can't be used, and one that isn't there
    writeClip(path, {.parts = 2});
    const std::string second = path.string() + "2";
    // The second card is in turn an empty file, bytes that make no clip, and a sound clip of
    // another rate. Unlike a card that isn't there, these are refused.
    for (const Bytes& damaged : {Bytes(), Bytes(100, 0xFF), readFile(folder / "other.zelk")}) {
        writeFile(second, damaged);
        EXPECT_THROW(openReader(path), std::invalid_argument) << damaged.size();
    }
    std::filesystem::remove(second);
    // The first card has half of the 8 frames and gives just those when it is alone.
    EXPECT_EQ(openReader(path)->info().frameCount, 4u);
    writeClip(path);
    // This clip was written for a single card, so a file that happens to have the name of a second
    // one must not matter.
    writeFile(second, Bytes(100)); // nothing to do with this clip
    EXPECT_EQ(openReader(path)->info().frameCount, 8u);

    writeClip(path, {.parts = 9});
    EXPECT_EQ(openReader(path)->info().frameCount, 8u);

    // The last frame is the largest, and lies on the second card.
    const auto growing = [](uint32_t number) { return placeholderFrame(384, 216, number, 64 + 4 * number); };
    const auto reader = makeClip({.frame = growing, .parts = 2});
    // The largest size has to be looked for on all cards, and it includes the metadata in front of
    // the frame.
    EXPECT_EQ(reader->maxFrameSize(), maxFrameMetadataSize + growing(7).size());
}

} // namespace
} // namespace zelk
