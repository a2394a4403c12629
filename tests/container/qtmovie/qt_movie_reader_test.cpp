// None of these movies is made by the writer, so a mistake that reader and writer share is found.

#include "clip_maker.h"
#include "container/qtmovie/bytes.h"
#include "container/qtmovie/qt_movie_reader.h"
#include "temporary_folder.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <stdexcept>
#include <utility>

namespace CVNQTMovie {
namespace {

using zelk::test::ClipSettings;
using zelk::test::findAtom;
using zelk::test::put32;

// open() and reopen() both replace the reader, so no table or cache of an earlier movie is left.
// reopen() changes the file that is there, so the changes of several calls add up.
class QTMovieReaderTest : public testing::Test {
protected:
    void open(const ClipSettings& settings)
    {
        zelk::test::writeClip(path, settings);
        reader.emplace().open(path.c_str());
    }

    // Changes the clip and opens it again.
    template <class Change>
    void reopen(Change change)
    {
        Bytes file = zelk::test::readFile(path);
        change(file);
        zelk::test::writeFile(path, file);
        reader.emplace().open(path.c_str());
    }

    // Returns the number of the frame in a video sample.
    uint32_t frameNumber(const SampleRun& run)
    {
        uint32_t number = 0;
        // Reads from the file at the offset that the look-up gave, so that the offset itself is
        // tested. The frame begins 256 bytes into the sample, and its number stands 4608 bytes
        // further on.
        reader->file().readAt(&number, 4, int64_t(run.fileOffset + 256 + 4608));
        return swapBigEndian(number);
    }

    zelk::test::TemporaryFolder folder;
    std::string path = folder / "movie.zelk";
    std::optional<QTMovieReader> reader;
};

TEST_F(QTMovieReaderTest, FindsFramesHoweverTheFileIsLaidOut)
{
    // Each layout must pass the same checks. The hole of 5 GiB pushes the last frame to an offset
    // that 32 bits cannot hold. The drops cover the start, a single frame, several in a row and
    // the end.
    const std::pair<const char*, ClipSettings> cases[] = {
        {"as a camera does", {.frames = 20}},
        {"narrow offsets", {.frames = 20, .wideOffsets = false}},
        {"header first", {.frames = 20, .headerFirst = true}},
        {"several frames in a chunk", {.frames = 23, .alignment = 512, .framesPerChunk = 5}},
        {"beyond 4 GB", {.frames = 6, .holeBeforeLastFrame = uint64_t(5) << 30}},
        {"NTSC", {.frames = 20, .timeScale = 24000, .frameDuration = 1001}},
        {"frames dropped everywhere", {.frames = 30, .droppedFrames = {0, 1, 7, 9, 10, 11, 28, 29}}},
        {"another time scale for the movie",
            {.frames = 20, .timeScale = 24000, .frameDuration = 1000, .droppedFrames = {0, 5}, .movieTimeScale = 600}},
    };
    for (const auto& [name, settings] : cases) {
        SCOPED_TRACE(name);
        open(settings);
        // The last frame that was not dropped, which stays in view during the drops after it. With
        // 0, 1 and 7 dropped, nothing is found at 0 and 1, and at 7 the run of frame 6 comes back.
        uint64_t shown = unsetField;
        for (uint32_t frame = 0; frame < settings.frames; ++frame) {
            const bool isDropped = settings.droppedFrames.contains(frame);
            if (!isDropped) shown = frame;
            const SampleRun run = reader->lookupSamples(0, uint64_t(frame) * settings.frameDuration, 1);
            if (shown == unsetField) {
                EXPECT_EQ(run.count, 0u) << frame;
                continue;
            }
            EXPECT_EQ(run.time, shown * settings.frameDuration) << frame;
            EXPECT_EQ(frameNumber(run), shown) << frame;
        }
        // Where the last two of 30 frames are dropped, frame 27 lasts until 30, and only there
        // does the look-up find nothing.
        EXPECT_EQ(reader->lookupSamples(0, settings.frames * settings.frameDuration, 1).count, 0u) << "past the end";
    }
}

TEST_F(QTMovieReaderTest, SamplesOfEachTrackComeInRuns)
{
    open({.frames = 24, .framesPerChunk = 6});
    Bytes buffer(100000);
    // Time 2 falls in the third sample and a chunk holds six, so the run has samples 3 to 6,
    // although 100 was asked for.
    const SampleRun frames = reader->lookupSamples(0, 2, 100, buffer);
    EXPECT_EQ(frames.firstSample, 3u);
    EXPECT_EQ(frames.count, 4u) << "to the end of the chunk";
    EXPECT_EQ(frames.duration, 4u);

    const zelk::test::SoundTrack sound;
    const SampleRun heard = reader->lookupSamples(1, 5000, 1000, buffer);
    EXPECT_EQ(heard.count, 1000u);
    const Bytes expected = zelk::test::soundBytes(sound, 5000, 1000);
    EXPECT_TRUE(std::equal(expected.begin(), expected.end(), buffer.begin()));

    // Samples 50 to 200 are there to be read, 151 of them. Reading starts at a block, so the 49
    // samples before them, 980 bytes, land in front.
    const QTMovieReader::AlignedSamples motion = reader->getMediaSamples(3, 50, 1000, buffer);
    EXPECT_EQ(motion.count, 200u - 49u);
    EXPECT_EQ(motion.headBytes, 49u * 20u);
    EXPECT_GE(motion.bytesRead, motion.headBytes + motion.byteCount);
    float value;
    // In a sample, 8 bytes precede the floats, and 4 more lead to the second float. motionValue
    // counts samples from 0, so sample 50 is its 49.
    std::memcpy(&value, &buffer[motion.headBytes + 8 + 4], 4);
    EXPECT_EQ(value, zelk::test::motionValue({}, 49, 1));
    // The samples end at 980 + 3020 = 4000 bytes and would fit, but whole blocks are read, so 4095
    // bytes are too few.
    EXPECT_THROW(reader->getMediaSamples(3, 50, 1000, std::span(buffer).first(4095)), std::invalid_argument);

    const std::span exact(buffer.data(), frames.byteCount);
    EXPECT_EQ(reader->readSampleData(0, 3, 4, exact).count, 4u);
    EXPECT_THROW(reader->readSampleData(0, 3, 4, exact.first(exact.size() - 1)), std::invalid_argument);
    // A buffer of no bytes is refused as too small, and not taken for a call without a buffer.
    EXPECT_THROW(reader->readSampleData(0, 3, 4, exact.first(0)), std::invalid_argument);
    EXPECT_THROW(reader->readSampleData(9, 1, 1), std::out_of_range);

    // The tables are in the cache, but the file was cut behind the first of these samples.
    std::filesystem::resize_file(path, heard.fileOffset + sound.bytesPerFrame());
    // The open reader still knows where both samples should be, but the file now ends after the
    // first.
    EXPECT_EQ(reader->lookupSamples(1, 5000, 1, buffer).count, 1u);
    EXPECT_THROW(reader->lookupSamples(1, 5000, 2, buffer), std::invalid_argument);
}

TEST_F(QTMovieReaderTest, TellsSoundLayoutsApart)
{
    using zelk::test::SoundTrack;
    struct Case {
        SoundTrack track;
        const char* format;
    };
    // The name on the right is the one that the reader must report. Signed integers become "lpcm",
    // whether they were "sowt", "twos", "in24" or "in32". Floats become "fl32", even those of 64
    // bits, so bitsPerSample has to tell them apart. "ulaw" and "alac" stay as they are.
    const Case cases[] = {
        {{.bits = 8, .version = 0, .format = "raw "}, "raw "},
        {{.bits = 16, .version = 0, .format = "sowt"}, "lpcm"},
        {{.bits = 16, .version = 0, .format = "twos", .littleEndian = false}, "lpcm"},
        {{.bits = 16, .version = 0, .format = "ulaw", .littleEndian = false}, "ulaw"},
        {{.bits = 16, .version = 1, .format = "raw "}, "raw "},
        {{.bits = 8, .version = 1, .format = "sowt"}, "lpcm"},
        {{.bits = 16, .version = 1, .format = "sowt"}, "lpcm"},
        {{.bits = 16, .version = 1, .format = "twos", .littleEndian = false}, "lpcm"},
        {{.bits = 24, .version = 1, .format = "twos", .littleEndian = false}, "lpcm"},
        {{.bits = 24, .version = 1, .format = "in24"}, "lpcm"},
        {{.bits = 24, .version = 1, .format = "in24", .littleEndian = false}, "lpcm"},
        {{.bits = 32, .version = 1, .format = "in32"}, "lpcm"},
        {{.bits = 32, .version = 1, .format = "fl32"}, "fl32"},
        {{.bits = 64, .version = 1, .format = "fl64", .littleEndian = false}, "fl32"},
        {{.rate = 96000, .channels = 6, .version = 2, .format = "lpcm"}, "lpcm"},
        {{.version = 2, .format = "lpcm", .littleEndian = false}, "lpcm"},
        {{.bits = 32, .version = 2, .format = "lpcm", .isFloat = true}, "fl32"},
        {{.version = 2, .format = "lpcm", .isSigned = false}, "raw "},
        {{.version = 2, .format = "alac", .littleEndian = false}, "alac"},
    };
    // The empty list removes the default sound track, so that case i becomes track i + 1, behind
    // the video.
    ClipSettings settings{.sound = {}};
    for (const Case& sound : cases) settings.sound.push_back(sound.track);
    open(settings);
    for (uint32_t i = 0; i < std::size(cases); ++i) {
        const SoundTrack& track = cases[i].track;
        SCOPED_TRACE(i);
        const AudioTrackInfo info = reader->getAudioTrackInfo(i + 1).value();
        EXPECT_EQ(info.format, loadBigEndian<uint32_t>(cases[i].format));
        EXPECT_EQ(info.littleEndian, track.littleEndian);
        EXPECT_EQ(info.bitsPerSample, track.bits);
        EXPECT_EQ(info.channels, track.channels);
        EXPECT_EQ(info.sampleRate, track.rate);
        Bytes buffer(100 * track.bytesPerFrame());
        EXPECT_EQ(reader->lookupSamples(i + 1, 700, 100, buffer).count, 100u);
        EXPECT_EQ(buffer, soundBytes(track, 700, 100));
    }
    EXPECT_FALSE(reader->getAudioTrackInfo(0));
    EXPECT_FALSE(reader->getVideoTrackInfo(1));
}

TEST_F(QTMovieReaderTest, ExtensionsMustFitTheBuffer)
{
    open({.calibrationVariant = 3});
    uint8_t bytes[4];
    const std::span<uint8_t> buffer(bytes);
    EXPECT_EQ(reader->findSampleDescriptionExtension(0, code("ctrn"), buffer), 4u);
    EXPECT_EQ(loadBigEndian<uint32_t>(bytes), 3u);
    // The value of 4 bytes is not cut to fit 2: the call reports that nothing was found.
    EXPECT_FALSE(reader->findSampleDescriptionExtension(0, code("ctrn"), buffer.first(2)));
    EXPECT_FALSE(reader->findSampleDescriptionExtension(0, code("none"), buffer));
    EXPECT_FALSE(reader->findSampleDescriptionExtension(9, code("ctrn"), buffer));
}

TEST_F(QTMovieReaderTest, MetadataItemsFindTheirKeys)
{
    // Without these eight items only the three texts below remain, so their key indices are 1 to
    // 3.
    const std::set<std::string> others{"camera_type", "viewing_cvngen", "analog_gain", "multicard_volume_number",
        "multicard_volume_count", "format_frame_rate", "viewing_gamma", "viewing_gamut"};
    open({.metadata = {zelk::test::textItem("first", "1"), zelk::test::textItem("second", "22"),
              zelk::test::textItem("third", "333")},
        .withoutMetadata = others});
    using Items = std::vector<std::pair<std::string, uint64_t>>;
    const auto items = [&] { // names, cut to the buffer, and the size of the whole name
        Items found;
        char name[6];
        for (MovieMetadataIterator item = reader->movieMetadata(); !item.atEnd(); item.next()) {
            // The length includes the terminating null, so "second" gives 7, while the buffer has
            // room for five letters and a null: "secon".
            const uint64_t length = item.readKeyName(name);
            found.emplace_back(name, length);
        }
        return found;
    };
    EXPECT_EQ(items(), (Items{{"first", 6}, {"secon", 7}, {"third", 6}}));

    // An item's key index follows its size. The items have 25, 26 and 27 bytes.
    const size_t first = findAtom(zelk::test::readFile(path), "moov/meta/ilst") + 8 + 4;
    // Swaps the keys of the first and third items; 25 + 26 skips the first two.
    reopen([&](Bytes& file) { put32(file, first, 3), put32(file, first + 25 + 26, 1); });
    EXPECT_EQ(items(), (Items{{"third", 6}, {"secon", 7}, {"first", 6}}));
    // The third item still has key 1 from the change before. Keys count from 1 to 3, so 0 and 4
    // name none.
    reopen([&](Bytes& file) { put32(file, first, 0), put32(file, first + 25, 4); });
    EXPECT_EQ(items(), (Items{{"first", 6}})) << "items without a key are passed over";
}

TEST_F(QTMovieReaderTest, SamplesMadeElsewhereOpen)
{
    struct Case {
        const char* name;
        uint32_t timeScale;
        uint32_t frameDuration;
        uint32_t startFrame;
    };
    const Case cases[] = {{"variant0", 24, 1, 86400}, {"variant1", 25, 1, 900000}, {"variant2", 24000, 1001, 86400},
        {"variant3", 30, 1, 108000}};
    for (const Case& clip : cases) {
        SCOPED_TRACE(clip.name);
        reader.emplace().open((std::string(ZELK_TEST_DATA "/") + clip.name + ".zelk").c_str());
        // In these files the timecode is track 1 and the sound is track 2, unlike in the clips
        // made by writeClip.
        ASSERT_EQ(reader->tracks().size(), 5u);
        EXPECT_EQ(reader->trackTimeScale(0), clip.timeScale);
        EXPECT_EQ(reader->tracks()[0].duration, 8 * clip.frameDuration);
        EXPECT_EQ(reader->getVideoTrackInfo(0)->width, 384u);
        for (uint32_t frame = 0; frame < 8; ++frame) {
            char magic[5]{};
            const SampleRun run = reader->lookupSamples(0, frame * clip.frameDuration, 1);
            reader->file().readAt(magic, 4, int64_t(run.fileOffset + 256));
            EXPECT_STREQ(magic, "zelk");
        }
        uint8_t startFrame[4];
        reader->readSampleData(1, 1, 1, startFrame);
        // The first timecode sample holds the number of the first frame: 86400 is one hour at 24
        // frames a second, 900000 ten hours at 25, and 108000 one hour at 30.
        EXPECT_EQ(loadBigEndian<uint32_t>(startFrame), clip.startFrame);
        EXPECT_EQ(reader->getAudioTrackInfo(2)->bitsPerSample, 24u);
        EXPECT_EQ(reader->trackTimeScale(3), 200u);
    }
}

} // namespace
} // namespace CVNQTMovie
