/*
 * Writes clips with ZelkMovieWriter, opens them again with a reader and checks that what comes out
 * matches what went in. The round trips call open, add the video and sound tracks, set metadata,
 * write samples and then finish, and read the copy only after that. Frame and sound buffers go to
 * the writer with a number as user data, and the allocator counts how often that number comes
 * back. The last two tests cover refused calls and a file that may not grow large enough.
 */
#include "clip_test.h"
#include "container/metadata_iterators.h"
#include "container/movie_writer.h"
#include "counting_allocator.h"
#include "file_size_limit.h"

#include <cstring>
#include <map>
#include <system_error>

namespace zelk {
namespace {

using namespace test;

// The writer reports here when it no longer needs a buffer. A missing map entry starts at zero, so
// the first release of a number makes its count 1, and a double release shows up as 2.
class Allocator final : public CountingAllocator<ZelkMovieWriterAllocator> {
public:
    void releaseVideoSample(uint64_t userData) override { ++releasedFrames[userData]; }
    void releaseAudioSample(uint64_t userData) override { ++releasedSound[userData]; }

    // The size of a map tells how many different buffers came back, its values how many times each
    // one did.
    std::map<uint64_t, int> releasedFrames, releasedSound;
};

class ClipWriter : public ClipTest {
protected:
    std::filesystem::path copyPath = folder / "copy.zelk";
    Allocator allocator;
};

// The ISO value carries the frame number, 407 for frame 7, so a record read back reveals which
// frame it was written with. The source clip and the copy both take their records from here.
ZelkMetadataPerFrameRecord metadataOf(uint32_t frame)
{
    ZelkMetadataPerFrameRecord record = defaultFrameMetadata;
    record.analogGain = 1;
    record.iso = 400 + frame;
    std::strcpy(record.aperture, "f/2.8");
    return record;
}

TEST_F(ClipWriter, WritesClipsThatReadBackTheSame)
{
    // The dropped frames cover the first, two neighbours in the middle and the last, which leaves
    // 1 to 4 and 7 to 10, eight of twelve, to be written.
    const ClipSettings settings{.frames = 12,
        .timeScale = 24000,
        .frameDuration = 1001,
        .frame = [](uint32_t number) { return placeholderFrame(384, 216, number, 64 + 4 * number); },
        .frameMetadata = metadataOf,
        .droppedFrames = {0, 5, 6, 11},
        .metadata = {textItem("reel_name", "A001"), floatPairItem("safe_area", 90, 80), u16Item("offspeed", 1),
            blobItem("post_3dlut_embedded_data", Bytes(5000, 7))}};
    const auto source = makeClip(settings);
    const ZelkMovieInfo& clip = source->info();
    const uint64_t soundSize = clip.audio->sampleCount * 6;
    // The writer may hold on to a buffer until it releases it. Adding to the end of a deque leaves
    // references to its elements valid, and declaring it outside the block lets it outlive the
    // writer.
    std::deque<Bytes> buffers;
    {
        ZelkMovieWriter writer(allocator);
        writer.open(copyPath, clip.videoTimeScale, clip.frameDuration);
        writer.addVideoTrack(clip.video.format, clip.video.width, clip.video.height, clip.calibrationVariant);
        writer.addTimecodeTrack(clip.timecode.startFrame, clip.timecode.dropFrame);
        writer.addAudioTrack(clip.audio->info);
        for (ZelkMetadataIterator item(*source); !item.atEnd(); item.next())
            writer.setMetadata(item.key(), item.value());

        for (uint32_t frame = 0; frame < clip.frameCount; ++frame) {
            if (settings.droppedFrames.contains(frame)) continue;
            buffers.push_back(readStoredFrame(*source, frame));
            writer.writeFrame(frame, 1, metadataOf(frame), buffers.back(), frame);
        }
        // A sound sample takes 6 bytes over all channels, so soundSize / 12 is half the sample
        // count. That count must be even: with 101 samples only 2 × 50 would be written, and the
        // comparison of counts below would fail.
        for (uint32_t half = 0; half < 2; ++half) {
            buffers.push_back(soundBytes(settings.sound[0], half * soundSize / 12, soundSize / 12));
            writer.writeAudioSamples(uint32_t(soundSize / 12), buffers.back(), half);
        }
        // The vector lives for one pass only and has no user data, so the writer must be done with
        // the values when the call returns.
        for (const auto kind : {ZelkMotionDataKind::Gyroscope, ZelkMotionDataKind::Accelerometer}) {
            std::vector<float> samples(source->motionDataSampleCount(kind) * 3);
            source->readMotionDataSamples(kind, 0, source->motionDataSampleCount(kind), samples);
            writer.addMotionDataTrack(kind, source->motionDataTimeScale(kind), 3);
            writer.writeMotionDataSamples(kind, samples);
        }
        writer.finish();
    }
    // The block above has destroyed the writer by now, so memory it still held would show as a
    // nonzero count.
    EXPECT_EQ(allocator.blocks, 0);
    EXPECT_EQ(allocator.releasedFrames.size(), 8u);
    EXPECT_EQ(allocator.releasedSound.size(), 2u);
    for (const auto& [userData, count] : allocator.releasedFrames) EXPECT_EQ(count, 1) << userData;

    const auto copy = openReader(copyPath);
    EXPECT_EQ(copy->info().frameCount, clip.frameCount);
    EXPECT_EQ(copy->info().videoTimeScale, clip.videoTimeScale);
    EXPECT_EQ(copy->info().frameDuration, clip.frameDuration);
    EXPECT_EQ(copy->info().video.width, 384u);
    EXPECT_EQ(copy->formatTimecode(0), source->formatTimecode(0));
    // The loop visits dropped frames too. For those the reader may answer with another frame, so
    // the ISO is compared with found.frame instead of the number asked for; a sample without bytes
    // has nothing more to compare.
    for (uint32_t frame = 0; frame < clip.frameCount; ++frame) {
        SCOPED_TRACE(frame);
        const ZelkFrameSample expected = source->getFrameSampleInfo(frame, acceptDroppedFrame);
        const ZelkFrameSample found = copy->getFrameSampleInfo(frame, acceptDroppedFrame);
        EXPECT_EQ(found.byteCount, expected.byteCount);
        if (expected.byteCount == 0) continue;
        EXPECT_EQ(found.frame, expected.frame);
        EXPECT_EQ(
            readStoredFrame(*copy, frame, acceptDroppedFrame), readStoredFrame(*source, frame, acceptDroppedFrame));
        ZelkMetadataPerFrameRecord record;
        copy->readFrame(frame, &record, {}, acceptDroppedFrame);
        EXPECT_EQ(record.iso, 400 + found.frame);
    }

    // Both iterators advance together, so the order of the items counts as well. The check after
    // the loop catches extra items in the copy.
    ZelkMetadataIterator expected(*source), found(*copy);
    for (; !expected.atEnd(); expected.next(), found.next()) {
        ASSERT_EQ(found.key(), expected.key());
        EXPECT_TRUE(found.value() == expected.value());
    }
    EXPECT_TRUE(found.atEnd());

    ASSERT_TRUE(copy->info().audio);
    EXPECT_EQ(copy->info().audio->sampleCount, clip.audio->sampleCount);
    Bytes sound(soundSize);
    uint64_t samples = 0;
    // The reader may deliver the sound in several pieces. Each count moves the write position on
    // by 6 bytes per sample, and a count of zero ends the loop.
    while (
        const uint32_t count = copy->getAudioSampleInfo(samples, 100000, std::span(sound).subspan(samples * 6)).count)
        samples += count;
    EXPECT_EQ(sound, soundBytes(settings.sound[0], 0, clip.audio->sampleCount));

    for (const auto kind : {ZelkMotionDataKind::Gyroscope, ZelkMotionDataKind::Accelerometer}) {
        const uint32_t count = source->motionDataSampleCount(kind);
        ASSERT_EQ(copy->motionDataSampleCount(kind), count);
        std::vector<float> values(count * 3);
        EXPECT_EQ(copy->readMotionDataSamples(kind, 0, count, values), count);
        // Comparing the third value of the last sample is enough to notice a shift in the data.
        // The kind serves as the index into settings.motion.
        EXPECT_EQ(values.back(), motionValue(settings.motion[size_t(kind)], count - 1, 2));
    }
}

TEST_F(ClipWriter, KeepsEverySoundLayout)
{
    const struct {
        // A reference to the array keeps the literal's length, four characters and the terminator,
        // which a pointer would lose before code receives it.
        const char (&format)[5];
        uint32_t bits, channels, rate;
    } layouts[] = {{"lpcm", 16, 2, 48000}, {"lpcm", 24, 1, 44100}, {"lpcm", 32, 2, 48000}, {"lpcm", 24, 2, 96000},
        {"lpcm", 24, 8, 48000}, {"fl32", 32, 2, 48000}, {"fl32", 32, 4, 192000}};
    for (const auto& layout : layouts) {
        SCOPED_TRACE(
            testing::Message() << layout.format << layout.bits << " " << layout.channels << " " << layout.rate);
        // Bytes for one sample over all channels: 24 bits and 8 channels give 3 × 8 = 24, so 100
        // samples take 2,400 bytes.
        const uint32_t frameSize = layout.bits / 8 * layout.channels;
        const Bytes frame = placeholderFrame(384, 216, 0);
        const Bytes sound = Bytes(100 * frameSize, 0x42);
        // The writer refuses to open a path that exists, so the file of the previous pass has to
        // go first.
        std::filesystem::remove(copyPath);
        ZelkMovieWriter writer(allocator);
        writer.open(copyPath, 1);
        writer.addVideoTrack(code("zelk"), 384, 216, 1);
        writer.addAudioTrack({.channels = layout.channels,
            .sampleRate = layout.rate,
            .bitsPerSample = layout.bits,
            .littleEndian = true,
            .format = code(layout.format)});
        writer.setMetadata(ZelkMetadataKey::CameraType, MetadataEntry(std::string("Corvantine Camera 02")));
        writer.setMetadata(ZelkMetadataKey::ViewingCvngen, MetadataEntry(uint16_t(5)));
        writer.writeFrame(0, 1, defaultFrameMetadata, frame, 0);
        writer.writeAudioSamples(100, sound, 0);
        writer.finish();

        // The writer still exists here, so finish alone must have left a complete file.
        const auto copy = openReader(copyPath);
        ASSERT_TRUE(copy->info().audio);
        EXPECT_EQ(copy->info().audio->info.format, code(layout.format));
        EXPECT_EQ(copy->info().audio->info.bitsPerSample, layout.bits);
        EXPECT_EQ(copy->info().audio->info.channels, layout.channels);
        Bytes read(sound.size());
        // Asks for more samples than there are; the count must stop at the 100 written.
        EXPECT_EQ(copy->getAudioSampleInfo(0, 1000, read).count, 100u);
        EXPECT_EQ(read, sound);
    }
}

TEST_F(ClipWriter, ChoosesTheUsualFrameDuration)
{
    // Opening without a duration lets the writer choose it. The choice changes between 1000 and
    // 1001: 24 with 1 gives 24 frames per second, 24000 with 1001 gives about 23.976.
    for (const auto& [timeScale, duration] : {std::pair(24u, 1u), {1000u, 1u}, {1001u, 1001u}, {24000u, 1001u}}) {
        std::filesystem::remove(copyPath);
        const Bytes frame = placeholderFrame(384, 216, 0);
        ZelkMovieWriter writer(allocator);
        writer.open(copyPath, timeScale);
        writer.addVideoTrack(code("zelk"), 384, 216, 1);
        writer.setMetadata(ZelkMetadataKey::CameraType, MetadataEntry(std::string("Corvantine Camera 02")));
        writer.setMetadata(ZelkMetadataKey::ViewingCvngen, MetadataEntry(uint16_t(5)));
        writer.writeFrame(0, 1, defaultFrameMetadata, frame, 0);
        writer.finish();
        EXPECT_EQ(openReader(copyPath)->info().frameDuration, duration);
    }
}

TEST_F(ClipWriter, RefusesWhatDoesNotFit)
{
    const Bytes frame = placeholderFrame(384, 216, 0);
    ZelkMovieWriter writer(allocator);
    writer.open(copyPath, 24);
    EXPECT_THROW(writer.setMetadata(ZelkMetadataKey::Offspeed, MetadataEntry(1.5f)), std::invalid_argument);
    EXPECT_THROW(writer.setMetadata(ZelkMetadataKey::Offspeed, {}), std::invalid_argument);

    writer.addMotionDataTrack(ZelkMotionDataKind::Accelerometer, 200, 3);
    // EXPECT_THROW cannot look at the message, hence the explicit try. ADD_FAILURE is reached only
    // if the second track is accepted.
    try {
        writer.addMotionDataTrack(ZelkMotionDataKind::Accelerometer, 200, 3);
        ADD_FAILURE();
    } catch (const std::runtime_error& error) {
        EXPECT_STREQ(error.what(), "A motion data track already exists for track index 1.");
    }

    // The writer refuses a second frame at the same time, but still releases its buffer.
    writer.addVideoTrack(code("zelk"), 384, 216, 1);
    writer.writeFrame(1, 1, defaultFrameMetadata, frame, 1);
    // User data 2 keeps this release apart from that of the accepted frame, and it is checked
    // without waiting for finish.
    EXPECT_THROW(writer.writeFrame(1, 1, defaultFrameMetadata, frame, 2), std::invalid_argument);
    EXPECT_EQ(allocator.releasedFrames[2], 1);

    std::filesystem::path taken = folder / "taken.zelk";
    writeFile(taken, {1, 2, 3});
    EXPECT_THROW(ZelkMovieWriter(allocator).open(taken, 24), std::system_error);
    // Refusing is not enough: open must not have truncated or changed the file that was there.
    EXPECT_EQ(readFile(taken), Bytes({1, 2, 3}));
}

TEST_F(ClipWriter, SaysWhenTheDiskIsFull)
{
    // Room for nothing, for some frames, and for all of them but not for the header.
    for (const uint64_t room : {2000u, 60000u, 165000u}) {
        SCOPED_TRACE(room);
        std::filesystem::remove(copyPath);
        // The allocator is shared by all passes and the numbers start at 1 again, so old counts
        // would add up.
        allocator.releasedFrames.clear();
        const Bytes frame = placeholderFrame(384, 216, 0, 3584); // 8,192 bytes and the metadata
        uint32_t written = 0;
        {
            // Declared before the writer, so the limit is lifted only after the writer's
            // destructor has run.
            const FileSizeLimit limit(room);
            ZelkMovieWriter writer(allocator);
            // The throw may come from any call in the block, depending on the room: 60,000 bytes
            // hold at most seven frames of 8,192, while 165,000 let all 13 through and leave the
            // failure to finish.
            EXPECT_THROW(
                {
                    writer.open(copyPath, 24);
                    writer.addVideoTrack(code("zelk"), 384, 216, 1);
                    while (written < 13) {
                        // Counted before the call, so a frame whose write throws is expected back
                        // too: a failure in the third call leaves written at 3, and numbers 1 to 3
                        // must each be released once.
                        ++written;
                        writer.writeFrame(written, 1, defaultFrameMetadata, frame, written);
                    }
                    writer.finish();
                },
                std::system_error);
        }
        EXPECT_EQ(allocator.releasedFrames.size(), written);
        for (const auto& [userData, count] : allocator.releasedFrames) EXPECT_EQ(count, 1) << userData;
    }
}

} // namespace
} // namespace zelk
