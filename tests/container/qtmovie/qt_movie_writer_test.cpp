// The tests read the writer's movies back, look at their bytes, and let another program read them.

#include "clip_maker.h"
#include "container/qtmovie/bytes.h"
#include "container/qtmovie/qt_movie_reader.h"
#include "container/qtmovie/qt_movie_writer.h"
#include "counting_allocator.h"
#include "file_size_limit.h"
#include "needed.h"
#include "temporary_folder.h"

#include <algorithm>
#include <cstdio>
#include <gtest/gtest.h>
#include <map>
#include <numeric>
#include <sstream>
#include <sys/mman.h>
#include <system_error>

namespace CVNQTMovie {
namespace {

using zelk::test::FileSizeLimit;
using zelk::test::findAtom;
using zelk::test::readFile;

// Keeps the user data of each sample in the order the writer reports it, so a test can tell which
// buffers came back and how often.
struct WrittenSamples : TrackDelegate {
    std::vector<uint64_t> userData;
    void sampleWritten(uint64_t data, uint32_t) override { userData.push_back(data); }
};

// Byte i is 31 * i + 32 * seed modulo 256, so neighbouring bytes differ and the seed shifts the
// run. With seed 1 the bytes start 32, 63, 94. Data read from an offset that is wrong by one byte
// therefore compares unequal.
Bytes pattern(size_t size, uint32_t seed)
{
    Bytes bytes(size);
    for (size_t i = 0; i < size; ++i) bytes[i] = uint8_t((i + seed) * 31 + seed);
    return bytes;
}

// Gives the text of the exception that the call throws. An exception of another type passes
// through and fails the test, and a call that returns normally yields a sentence that matches none
// of the expected texts.
template <class Exception, class Call>
std::string reasonOf(Call call)
{
    try {
        call();
    } catch (const Exception& error) {
        return error.what();
    }
    return "nothing was thrown";
}

// The writers are locals of the test bodies, so they are destroyed before the allocator and the
// delegate here and can use both until their own destructors are done.
class QTMovieWriterTest : public testing::Test {
protected:
    // Runs after the test body has destroyed its writers, so a block still counted here was not
    // given back.
    ~QTMovieWriterTest() override { EXPECT_EQ(allocator.blocks, 0); }

    // Has to stand before path, whose initializer uses it.
    zelk::test::TemporaryFolder folder;
    std::string path = folder / "movie.zelk";
    zelk::test::CountingAllocator<> allocator;
    WrittenSamples written;
};

// The time scale sets the unit of the sample times. Tests with frames of 1001 units pass 24000;
// with the default of 24 a frame lasts one unit.
SampleDescription videoDescription(uint32_t timeScale = 24)
{
    return makeVideoSampleDescription(code("zelk"), 640, 360, timeScale);
}

// Writes one track of each of four kinds and compares what the reader finds with the bytes and
// times that went in. The inner block destroys the writer before the reader opens the file.
TEST_F(QTMovieWriterTest, EveryTrackReadsBackAsItWasWritten)
{
    // 48000 / 24 = 2000 audio frames last as long as one picture, so each turn of the writing loop
    // adds the same time to both tracks.
    constexpr uint32_t frameCount = 10, audioFrames = 2000;
    const MetadataKeyDescriptor key{.localKeyId = code("mogy"),
        .keyNamespace = code("fiel"),
        .keyValue = "com.example.motion",
        .datatypeNamespace = 1,
        .datatype = "com.example.motion"};
    std::vector<Bytes> frames, sound;
    // 400 samples of 20 bytes are 8000 bytes, exactly the chunk limit that the motion track is
    // given below.
    const Bytes motion = pattern(400 * 20, 5);
    {
        QTMovieWriter writer(allocator, 4, 4096, 4096);
        writer.open(path.c_str(), 24, noFileType);
        SampleDescription video = videoDescription();
        video.extensions.push_back({code("bver"), {0, 0, 0, 1}});
        const uint32_t videoTrack = writer.addTrack(video, &written);
        const uint32_t soundTrack =
            writer.addTrack(makeSoundSampleDescription(code("lpcm"), true, 24, 2, 48000), &written);
        const uint32_t timecodeTrack = writer.addTrack(makeTimecodeSampleDescription(0, 24, 1, true), nullptr);
        const uint32_t motionTrack =
            writer.addTrackWithChunking(makeTimedMetadataSampleDescription({key}, 200), 8000, &written);

        // The big-endian number 0x15180 is 86400, which is one hour of frames at 24 per second.
        const Bytes timecode{0, 1, 0x51, 0x80};
        writer.addSample(timecodeTrack, timecode.data(), timecode.size(), 0, 1, 0, 0);
        // The sizes run 1000, 1011, 1022, 1033, 1040 and so on, so all remainders by the alignment
        // of 4 occur.
        for (uint32_t i = 0; i < frameCount; ++i) frames.push_back(pattern(1000 + 10 * i + i % 4, i));
        for (uint32_t i = 0; i < frameCount; ++i) sound.push_back(pattern(audioFrames * 6, i));
        for (uint32_t i = 0; i < frameCount; ++i) {
            // Each picture is handed over in two pieces, 256 bytes and the rest, and must come
            // back as one sample.
            const iovec parts[]{{frames[i].data(), 256}, {frames[i].data() + 256, frames[i].size() - 256}};
            writer.addMultiBufferSample(videoTrack, parts, i, i, 1, 0, i);
            // The user data keeps the tracks apart: 0 to 9 for pictures, 100 to 109 for sound and
            // 200 for motion.
            writer.addSamples(soundTrack, sound[i].data(), sound[i].size(), audioFrames, 1, 100 + i);
        }
        writer.addSamples(motionTrack, motion.data(), motion.size(), 400, 1, 200);
        writer.setMovieMetadata("camera_type", WellKnownDataType::Utf8, Bytes{'o', 'l', 'd'});
        writer.setMovieMetadata("iso", WellKnownDataType::BigEndianU16, Bytes{1, 2});
        // Sets a key for the second time. The expectation at the end of the test has the new,
        // longer value but still type 1, which is UTF-8, so the type of the first call stays.
        writer.setMovieMetadata("camera_type", WellKnownDataType::BigEndianU32, Bytes{'n', 'e', 'w', 'e', 'r'});
        writer.finish();
    }
    // A packet of many samples is reported once, not once per sample: 10 pictures, 10 sound
    // packets and 1 motion packet make 21. The timecode has no delegate.
    EXPECT_EQ(written.userData.size(), 2 * frameCount + 1);

    QTMovieReader reader;
    reader.open(path.c_str());
    ASSERT_EQ(reader.tracks().size(), 4u);
    const auto* types = "vstm";
    // The enumerators of the track type are numbered in the order in which the tracks were added
    // here. The letter names the kind when a comparison fails.
    for (size_t i = 0; i < 4; ++i) EXPECT_EQ(size_t(reader.tracks()[i].type), i) << types[i];
    EXPECT_EQ(reader.movieTimeScale(), 24u);

    Bytes buffer(20000);
    for (uint32_t i = 0; i < frameCount; ++i) {
        // The lookup takes a time, here in units of 1/24 second, and answers with a sample number
        // that counts from 1. Time 0 therefore gives sample 1.
        const SampleRun run = reader.lookupSamples(0, i, 1, buffer);
        EXPECT_EQ(run.firstSample, i + 1);
        EXPECT_EQ(run.time, i);
        EXPECT_EQ(run.duration, 1u);
        // Each picture starts on a multiple of the chunk alignment given to the writer.
        EXPECT_EQ(run.fileOffset % 4096, 0u);
        EXPECT_TRUE(std::equal(frames[i].begin(), frames[i].end(), buffer.begin(), buffer.begin() + run.byteCount));

        // Asks for more than one packet holds. The run ends after 2000 frames, and not for lack of
        // room: 20000 bytes would hold 3333 frames of 6 bytes.
        const SampleRun heard = reader.lookupSamples(1, i * audioFrames, 5000, buffer);
        EXPECT_EQ(heard.count, audioFrames);
        EXPECT_TRUE(std::equal(sound[i].begin(), sound[i].end(), buffer.begin(), buffer.begin() + heard.byteCount));
    }
    uint8_t extension[4];
    EXPECT_EQ(reader.findSampleDescriptionExtension(0, code("bver"), extension), 4u);
    EXPECT_EQ(extension[3], 1);

    const AudioTrackInfo audio = reader.getAudioTrackInfo(1).value();
    EXPECT_EQ(audio.format, code("lpcm"));
    EXPECT_TRUE(audio.littleEndian);
    EXPECT_EQ(audio.bitsPerSample, 24u);

    // The timecode lasts as long as the longest track, which is the motion data. The picture does not.
    EXPECT_EQ(reader.tracks()[0].duration, frameCount);
    // The sample was added with a duration of 1. The motion lasts 400 / 200 = 2 seconds, which is
    // 48 units at 24 per second.
    EXPECT_EQ(reader.tracks()[2].duration, 48u);
    const auto& timecode = std::get<TimecodeDescription>(reader.tracks()[2].description->media);
    EXPECT_EQ(timecode.framesPerSecond(), 24u);
    EXPECT_TRUE(timecode.isDropFrame());

    EXPECT_EQ(std::get<TimedMetadataDescription>(reader.tracks()[3].description->media).keys, std::vector{key});
    // All 400 samples come back in a single run because they share one chunk.
    const SampleRun moved = reader.readSampleData(3, 1, 400, buffer);
    EXPECT_TRUE(std::equal(motion.begin(), motion.end(), buffer.begin(), buffer.begin() + moved.byteCount));

    std::map<std::string, Bytes> metadata;
    for (MovieMetadataIterator item = reader.movieMetadata(); !item.atEnd(); item.next()) {
        char name[32];
        item.readKeyName(name);
        Bytes value(item.valueSize());
        reader.blockCache().read(item.valueOffset(), value.data(), value.size());
        // The type goes in front of the value as four bytes, so one comparison of the maps checks
        // names, types and values together.
        metadata[name] = joinBytes(uint32_t(item.valueType()), value);
    }
    const std::map<std::string, Bytes> expected{
        {"camera_type", joinBytes(uint32_t(1), "newer")}, {"iso", joinBytes(uint32_t(76), uint16_t(0x102))}};
    EXPECT_EQ(metadata, expected);
}

// With 512 for all three sizes the layout can be computed by hand: one sector for the start of the
// file, two for the 1000 bytes of the sample, then the movie header at 1536.
TEST_F(QTMovieWriterTest, LaysTheFileOutInSectors)
{
    const Bytes sample = pattern(1000, 1);
    QTMovieWriter writer(allocator, 512, 512, 512);
    writer.open(path.c_str(), 24, noFileType);
    // Opening the file already takes up its first sector with zeros. The atoms at the start are
    // filled in once the size of the media data is known.
    EXPECT_EQ(readFile(path), Bytes(512));
    writer.addSample(writer.addTrack(videoDescription(), nullptr), sample.data(), sample.size(), 0, 1, 0, 0);
    writer.finish();

    const Bytes file = readFile(path);
    // The media data atom starts at 8, behind the empty one, and its size 0x5F8 is 1528. 8 + 1528
    // = 1536, so it covers the padding after the sample and ends where the movie header begins.
    const Bytes start{0, 0, 0, 8, 'w', 'i', 'd', 'e', 0, 0, 5, 0xF8, 'm', 'd', 'a', 't'};
    EXPECT_TRUE(std::equal(start.begin(), start.end(), file.begin()));
    EXPECT_TRUE(std::equal(sample.begin(), sample.end(), file.begin() + 512));
    EXPECT_EQ(findAtom(file, "moov"), 1536u);
    // The movie header reaches to the end of the file, with nothing behind it.
    EXPECT_EQ(loadBigEndian<uint32_t>(&file[1536]), file.size() - 1536);
    EXPECT_THROW(QTMovieWriter(allocator, 0, 0, 0).open(path.c_str(), 24, 0), std::system_error) << "the file exists";
}

// The arguments are where the media data atom's room starts and where its data ends. Up to
// 0x100000007 the size without the 8 bytes of the empty atom is 0xFFFFFFFF, the largest a 32-bit
// field holds. One byte more and the empty atom gives way to a 64-bit size, announced by a 1 in
// the short field. The last case counts from 24: 0x100000020 - 24 = 0x100000008.
TEST(QTMovieWriter, MediaDataHeaderGrowsBeyondFourGigabytes)
{
    EXPECT_EQ(mediaDataHeader(0, 0x100000007), joinBytes(uint32_t(8), "wide", uint32_t(0xFFFFFFFF), "mdat"));
    EXPECT_EQ(mediaDataHeader(0, 0x100000008), joinBytes(uint32_t(1), "mdat", uint64_t(0x100000008)));
    EXPECT_EQ(mediaDataHeader(24, 0x100000020), joinBytes(uint32_t(1), "mdat", uint64_t(0x100000008)));
}

TEST_F(QTMovieWriterTest, FileTypeFollowsTheFlags)
{
    const std::pair<uint64_t, Bytes> cases[] = {
        {0, joinBytes(uint32_t(24), "ftypqt  ", uint32_t(0x20050300), "qt  ", uint32_t(0))},
        {isoForm, joinBytes(uint32_t(28), "ftypisom", uint32_t(1), "iso4isomisom")},
        {isoForm | avc1Brand, joinBytes(uint32_t(28), "ftypisom", uint32_t(1), "iso4avc1isom")},
        {noFileType, joinBytes(uint32_t(8), "wide")},
    };
    for (const auto& [flags, start] : cases) {
        // The writer refuses a file that exists, so each case gets a name of its own, made from
        // its flags.
        const std::string name = folder / std::to_string(flags);
        QTMovieWriter writer(allocator, 0, 0, 0);
        writer.open(name.c_str(), 24, flags);
        // The track stays without samples, and the reader must still accept the movie and find it.
        writer.addTrack(videoDescription(), nullptr);
        writer.finish();
        const Bytes file = readFile(name);
        EXPECT_TRUE(std::equal(start.begin(), start.end(), file.begin())) << flags;
        // Skips the atom's header (8), version and flags (4), entry count (4) and the size of the
        // first entry (4), and so lands on that entry's type.
        const size_t reference = findAtom(file, "moov/trak/mdia/minf/dinf/dref") + 20;
        EXPECT_EQ(std::string(&file[reference], &file[reference + 4]), flags & isoForm ? "url " : "alis");
        QTMovieReader reader;
        reader.open(name.c_str());
        EXPECT_EQ(reader.tracks().size(), 1u);
    }
}

// Pictures are added for frames 2, 3, 6 and 7. Frames 4 and 5 are missing, so sample 2 must last
// from 3003 to 6006 instead of its own 1001 units.
TEST_F(QTMovieWriterTest, DroppedFramesLengthenTheSampleBefore)
{
    const Bytes sample(100);
    QTMovieWriter writer(allocator, 4, 512, 512);
    writer.open(path.c_str(), 24000, noFileType);
    const uint32_t video = writer.addTrack(videoDescription(24000), nullptr);
    const uint32_t sound = writer.addTrack(makeSoundSampleDescription(code("lpcm"), true, 16, 2, 48000), nullptr);
    for (int64_t frame : {2, 3, 6, 7}) writer.addSample(video, sample.data(), 100, frame * 1001, 1001, 0, 0);
    // 20020 audio frames at 48000 per second last as long as 10010 units at 24000, which is ten
    // pictures. Each audio frame takes 4 bytes, two channels of 16 bits.
    const Bytes silence(2002 * 10 * 4);
    writer.addSamples(sound, silence.data(), silence.size(), 2002 * 10, 1, 0);
    writer.finish();

    QTMovieReader reader;
    reader.open(path.c_str());
    // What a lookup gives for a time. Where no sample is shown, sample is unsetField, duration is
    // 0, and time is the start of the first sample or, past the last one, the end of the track.
    struct Shown {
        uint32_t sample;
        uint64_t time;
        uint32_t duration;
    };
    // Nothing is shown before the first sample. The last one lasts as long as the sound.
    const Shown expected[] = {{unsetField, 2002, 0}, {unsetField, 2002, 0}, {1, 2002, 1001}, {2, 3003, 3003},
        {2, 3003, 3003}, {2, 3003, 3003}, {3, 6006, 1001}, {4, 7007, 3003}, {4, 7007, 3003}, {4, 7007, 3003},
        {unsetField, 10010, 0}};
    for (uint64_t frame = 0; frame < std::size(expected); ++frame) {
        // Without a buffer the lookup tells where and when a sample is, and no sample data is
        // asked for.
        const SampleRun run = reader.lookupSamples(0, frame * 1001, 1);
        EXPECT_EQ(run.firstSample, expected[frame].sample) << frame;
        EXPECT_EQ(run.time, expected[frame].time) << frame;
        EXPECT_EQ(run.duration, expected[frame].duration) << frame;
    }
}

// Three samples of 64 bytes make 192 and fit the limit of 200; a fourth would make 256. Seven
// samples therefore become chunks of 3, 3 and 1.
TEST_F(QTMovieWriterTest, SamplesShareChunksUpToTheLimit)
{
    const Bytes sample(64);
    QTMovieWriter writer(allocator, 4, 512, 512);
    writer.open(path.c_str(), 24, noFileType);
    const uint32_t track = writer.addTrackWithChunking(videoDescription(), 200, nullptr);
    const uint32_t unaligned = writer.addTrackWithChunking(videoDescription(), 200, nullptr);
    for (int i = 0; i < 7; ++i) writer.addSample(track, sample.data(), 64, i, 1, 0, 0);
    // 63 bytes are padded to 64 by the alignment of 4. Samples in a chunk must touch each other,
    // so here each one needs its own chunk although three would fit the limit.
    for (int i = 0; i < 3; ++i) writer.addSample(unaligned, sample.data(), 63, i, 1, 0, 0);
    writer.finish();

    const Bytes file = readFile(path);
    // Gives the content of a table from its entry count to its end, leaving out size, type,
    // version and flags, which are 12 bytes.
    const auto table = [&](const char* track, const char* type) {
        const size_t offset = findAtom(file, "moov/" + std::string(track) + "/mdia/minf/stbl/" + type);
        return Bytes(file.begin() + offset + 12, file.begin() + offset + loadBigEndian<uint32_t>(&file[offset]));
    };
    const auto chunks = [](auto... numbers) { return joinBytes(uint32_t(numbers)...); };
    // Two entries: from chunk 1 on there are 3 samples per chunk, from chunk 3 on there is 1. The
    // last number of each entry is the sample description.
    EXPECT_EQ(table("trak", "stsc"), chunks(2, 1, 3, 1, 3, 1, 1));
    // The offsets have 64 bits, so each appears as a high half of 0 and a low half.
    EXPECT_EQ(table("trak", "co64"), chunks(3, 0, 512, 0, 1024, 0, 1536));
    EXPECT_EQ(table("trak:1", "stsc"), chunks(1, 1, 1, 1)) << "the padding between them ends the chunk";
    EXPECT_EQ(table("trak:1", "co64"), chunks(3, 0, 2048, 0, 2560, 0, 3072));
}

TEST_F(QTMovieWriterTest, ReorderedFramesAreFoundByTheTimeTheyAreShown)
{
    // Each group of four frames is decoded as I P B B and shown as I B B P.
    constexpr int64_t shownAt[] = {0, 3, 1, 2, 4, 7, 5, 6, 8, 11, 9, 10};
    const Bytes sample(32);
    QTMovieWriter writer(allocator, 0, 0, 0);
    writer.open(path.c_str(), 25, 0);
    SampleDescription description = videoDescription(25);
    // Has to be set before the track is added, because addTrack receives the description as it is
    // then.
    std::get<VideoDescription>(description.media).hasCompositionOffsets = true;
    const uint32_t track = writer.addTrack(description, nullptr);
    for (int64_t i = 0; i < 12; ++i) {
        const iovec whole{const_cast<uint8_t*>(sample.data()), sample.size()};
        // The first time is when the picture is decoded, the second when it is shown. Sample 2 is
        // decoded at 10 and shown at 30.
        writer.addMultiBufferSample(track, {&whole, 1}, i * 10, shownAt[i] * 10, 10, i % 4 == 0 ? syncSample : 0, 0);
    }
    writer.finish();

    QTMovieReader reader;
    reader.open(path.c_str());
    const auto shownSample = [&](int64_t time) { return reader.lookupSamples(0, uint64_t(time), 1).firstSample; };
    // Tries the first and the last unit of each picture's 10 units, so that an error of one unit
    // at either edge is noticed.
    for (uint32_t i = 0; i < 12; ++i) {
        EXPECT_EQ(shownSample(shownAt[i] * 10), i + 1);
        EXPECT_EQ(shownSample(shownAt[i] * 10 + 9), i + 1) << "still on the screen";
    }
    const Bytes file = readFile(path);
    const size_t shift = findAtom(file, "moov/trak/mdia/minf/stbl/cslg") + 8;
    // After version and flags and a shift of 0 come the extremes of shown minus decoded time: -10
    // for a B (10 - 20) and 20 for a P (30 - 10). The pictures are shown from 0 to 120, which is
    // 110 plus the last duration.
    EXPECT_EQ(Bytes(&file[shift], &file[shift + 24]),
        joinBytes(uint32_t(0), int32_t(0), int32_t(-10), int32_t(20), uint32_t(0), uint32_t(120)));
}

TEST_F(QTMovieWriterTest, SoundIsLabelledAsItIs)
{
    // entryVersion is not passed to the writer. It is the version of the sound entry that the
    // writer is expected to choose for the other values.
    struct Case {
        const char* format;
        bool littleEndian;
        uint32_t bits;
        uint32_t channels;
        uint32_t rate;
        uint32_t entryVersion;
    };
    // Version 1 is expected for one or two channels of 16 bits or more at the usual rates. More
    // channels, 8 bits, the format "raw " or a rate of 96000 lead to version 2.
    const Case cases[] = {
        {"lpcm", true, 16, 2, 48000, 1}, {"lpcm", false, 16, 1, 44100, 1}, {"lpcm", true, 24, 2, 48000, 1},
        {"lpcm", false, 24, 2, 48000, 1}, {"lpcm", true, 32, 2, 48000, 1}, {"lpcm", false, 32, 2, 48000, 1},
        {"fl32", true, 32, 2, 48000, 1}, {"fl32", false, 32, 2, 48000, 1}, {"fl32", true, 64, 2, 48000, 1},
        {"lpcm", true, 24, 4, 48000, 2}, {"fl32", false, 32, 6, 48000, 2}, {"raw ", true, 16, 2, 48000, 2},
        {"lpcm", true, 8, 1, 48000, 2}, {"lpcm", true, 24, 2, 96000, 2}, // a rate that 16.16 can't hold
    };
    // Large enough for all cases: the biggest packet is 10 frames of 6 channels with 4 bytes each,
    // 240 bytes.
    const Bytes packet(1000);
    QTMovieWriter writer(allocator, 0, 0, 0);
    writer.open(path.c_str(), 24, 0);
    for (const Case& sound : cases) {
        const uint32_t format = loadBigEndian<uint32_t>(sound.format);
        const uint32_t track = writer.addTrack(
            makeSoundSampleDescription(format, sound.littleEndian, sound.bits, sound.channels, sound.rate), nullptr);
        writer.addSamples(track, packet.data(), sound.bits / 8 * sound.channels * 10, 10, 1, 0);
    }
    writer.finish();

    QTMovieReader reader;
    reader.open(path.c_str());
    ASSERT_EQ(reader.tracks().size(), std::size(cases));
    for (uint32_t i = 0; i < std::size(cases); ++i) {
        const Case& sound = cases[i];
        SCOPED_TRACE(i);
        const AudioTrackInfo info = reader.getAudioTrackInfo(i).value();
        EXPECT_EQ(info.format, loadBigEndian<uint32_t>(sound.format));
        EXPECT_EQ(info.littleEndian, sound.littleEndian);
        EXPECT_EQ(info.bitsPerSample, sound.bits);
        EXPECT_EQ(info.channels, sound.channels);
        EXPECT_EQ(info.sampleRate, sound.rate);
        EXPECT_EQ(reader.trackTimeScale(i), sound.rate);
        EXPECT_EQ(std::get<SoundDescription>(reader.tracks()[i].description->media).entryVersion, sound.entryVersion);
        // Asks for 100 samples of a track that has 10 and must get the bytes of those 10, for
        // instance 40 for two channels of 16 bits.
        EXPECT_EQ(reader.readSampleData(i, 1, 100).byteCount, sound.bits / 8 * sound.channels * 10);
    }
}

// Each bad call breaks one rule that the checks before it leave alone, so the text shows which
// check refused it. The writer stays usable in between.
TEST_F(QTMovieWriterTest, RefusesSamplesThatDoNotFit)
{
    // All three sizes are wrong here, and the first one is reported. The next two calls repair one
    // size at a time to reach the check behind it.
    EXPECT_EQ(reasonOf<std::invalid_argument>([&] { QTMovieWriter(allocator, 3, 5, 7); }),
        "Minimum disk DMA alignment must be a power of 2");
    EXPECT_EQ(reasonOf<std::invalid_argument>([&] { QTMovieWriter(allocator, 4, 5, 7); }),
        "Disk sector size must be a power of 2");
    EXPECT_EQ(reasonOf<std::invalid_argument>([&] { QTMovieWriter(allocator, 4, 8, 7); }),
        "Chunk alignment must be a power of 2");

    const Bytes bytes(4096);
    QTMovieWriter writer(allocator, 0, 0, 0);
    writer.open(path.c_str(), 24, 0);
    const uint32_t video = writer.addTrack(videoDescription(), &written);
    const uint32_t sound = writer.addTrack(makeSoundSampleDescription(code("lpcm"), true, 16, 2, 48000), &written);
    // Ends at time 6, so below a sample at 5 comes too early, while one at 6 passes that check and
    // reaches the one for the duration.
    writer.addSample(video, bytes.data(), 10, 5, 1, 0, 0);
    // 4096 / 1024 = 4 bytes per sample, as two channels of 16 bits need. The packets refused below
    // have 2048 / 1024 = 2 bytes, or 4095, which 1024 does not divide.
    writer.addSamples(sound, bytes.data(), 4096, 1024, 1, 0);

    const auto single = [&](uint32_t track, int64_t time, uint32_t duration) {
        return reasonOf<std::invalid_argument>(
            [&] { writer.addSample(track, bytes.data(), 10, time, duration, 0, 0); });
    };
    const auto packet = [&](uint32_t track, uint64_t size, uint32_t count, uint32_t duration) {
        return reasonOf<std::invalid_argument>(
            [&] { writer.addSamples(track, bytes.data(), size, count, duration, 0); });
    };
    const char* mixed = "Cannot mix multisample media packet with non-multisample media";
    const char* inconsistent = "Inconsistent sample size in a multiplesample media track";
    EXPECT_EQ(single(video, 5, 1), "Sample time is earler than previous sample");
    EXPECT_EQ(single(video, 6, 0), "Sample duration cannot be 0");
    EXPECT_EQ(single(sound, 6, 1), mixed);
    EXPECT_EQ(packet(video, 100, 10, 1), mixed);
    EXPECT_EQ(packet(sound, 100, 10, 0), "Sample duration cannot be 0");
    EXPECT_EQ(packet(sound, 2048, 1024, 1), inconsistent);
    EXPECT_EQ(packet(sound, 4095, 1024, 1), inconsistent);
    EXPECT_THROW(writer.addSample(3, bytes.data(), 10, 0, 1, 0, 0), std::out_of_range);
    writer.finish();
    EXPECT_EQ(written.userData.size(), 2u) << "only for the samples that were taken";
}

// However the writing fails, the caller must get each buffer back exactly once, or it would leak
// the buffer or use it twice.
TEST_F(QTMovieWriterTest, AFullDiskIsAnErrorAndBuffersComeBack)
{
    const Bytes sample(5000);
    QTMovieWriter writer(allocator, 4, 4096, 4096);
    writer.open(path.c_str(), 24, noFileType);
    const uint32_t track = writer.addTrack(videoDescription(), &written);
    uint64_t given = 0;
    {
        const FileSizeLimit limit(64 * 1024);
        EXPECT_THROW(
            while (given < 100) {
                // Counted before the call, so the sample whose call throws is among those that
                // must come back. The bound of 100 ends the loop if no error is ever reported;
                // 500000 bytes are far more than the limit.
                ++given;
                writer.addSample(track, sample.data(), sample.size(), int64_t(given), 1, 0, given);
            },
            std::system_error);
        // The error is not used up by the first report. Finishing a file with lost samples has to
        // fail too.
        EXPECT_THROW(writer.finish(), std::system_error);
    }
    // The order in which the buffers come back is not part of what is tested.
    std::ranges::sort(written.userData);
    std::vector<uint64_t> all(given);
    std::iota(all.begin(), all.end(), 1);
    EXPECT_EQ(written.userData, all) << "each buffer once";
}

TEST_F(QTMovieWriterTest, AHeaderThatDoesNotFitTheDiskIsAnError)
{
    const Bytes sample(5000);
    QTMovieWriter writer(allocator, 4, 4096, 4096);
    writer.open(path.c_str(), 24, noFileType);
    writer.addSample(writer.addTrack(videoDescription(), nullptr), sample.data(), sample.size(), 0, 1, 0, 0);
    // The first sector (4096) and the sample padded to 8192 make exactly 12288 bytes, so the
    // failure can come only from the header. The limit is declared after the writer and is
    // therefore gone before the writer's destructor runs.
    const FileSizeLimit limit(12 * 1024); // the media data ends here
    EXPECT_THROW(writer.finish(), std::system_error);
}

// The header of a track with composition times grows once more after its tables were added.
TEST_F(QTMovieWriterTest, ATrackThatFindsNoMemoryDiscardsTheFile)
{
    // Refuses the growth with the number in refused, counted from 0, and leaves buffer and size
    // untouched then. With -1 it refuses none and just counts.
    struct NoMoreMemory : zelk::test::CountingAllocator<> {
        void reallocate(uint64_t newSize, void*& buffer, uint64_t& size) override
        {
            if (growths++ == refused) throw std::bad_alloc();
            CountingAllocator::reallocate(newSize, buffer, size);
        }
        int growths = 0, refused = -1;
    };
    SampleDescription description = videoDescription();
    std::get<VideoDescription>(description.media).hasCompositionOffsets = true;
    const Bytes text(9000), sample(10);
    int growths = 1;
    // The first pass, with -1, finds out how often the header grows, and the passes after it
    // refuse one growth each. If it grows 3 times, refused runs through -1, 0, 1, 2.
    for (int refused = -1; refused < growths; ++refused) {
        NoMoreMemory memory;
        memory.refused = refused;
        {
            QTMovieWriter writer(memory, 0, 0, 0);
            writer.open(path.c_str(), 24, 0);
            written.userData.clear();
            // Stands outside the try block, so the test would fail if memory ran out this early.
            writer.addSample(writer.addTrack(videoDescription(), &written), sample.data(), 10, 0, 1, 0, 7);
            try {
                writer.setMovieMetadata("text", WellKnownDataType::Utf8, text); // fills the header's first buffer
                writer.addTrack(description, nullptr);
            } catch (const std::bad_alloc&) {
                EXPECT_GE(refused, 0);
            }
        }
        // Read after the writer is destroyed, so growths during the finishing of the file count as
        // well.
        if (refused < 0) growths = memory.growths;
        EXPECT_EQ(written.userData, std::vector<uint64_t>{7});
        EXPECT_EQ(memory.blocks, 0);
        // The next pass creates the same path again, which would fail if the file were still
        // there. It may be gone already, so the result doesn't matter.
        std::remove(path.c_str());
    }
}

TEST_F(QTMovieWriterTest, FilesBeyondFourGigabytes)
{
    // Writing this memory fails, because it can't be read. Later samples must still go behind the room for it.
    constexpr uint64_t holeSize = 600 << 20;
    void* unreadable = mmap(nullptr, holeSize, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    ASSERT_NE(unreadable, MAP_FAILED);
    const Bytes last = pattern(5000, 9);
    {
        QTMovieWriter writer(allocator, 0, 0, 0);
        writer.open(path.c_str(), 24, noFileType);
        const uint32_t track = writer.addTrack(videoDescription(), nullptr);
        const uint32_t trackBehind = writer.addTrack(videoDescription(), nullptr);
        EXPECT_THROW(
            for (int i = 0; i < 8; ++i) writer.addSample(track, unreadable, holeSize, i, 1, 0, 0), std::system_error);
        // The holes took the times 0 to 7 on the first track, so 8 is the next free time. The
        // second track checks that its data goes behind the room of the first as well.
        for (const uint32_t id : {track, trackBehind}) writer.addSample(id, last.data(), last.size(), 8, 1, 0, 0);
    } // the destructor finishes the file
    // Not before the writer is gone, which could still hold pointers into this memory.
    munmap(unreadable, holeSize);

    QTMovieReader reader;
    reader.open(path.c_str());
    ASSERT_EQ(reader.tracks().size(), 2u);
    for (const uint32_t track : {0, 1}) {
        Bytes buffer(last.size());
        const SampleRun run = reader.lookupSamples(track, 8, 1, buffer);
        EXPECT_GT(run.fileOffset, uint64_t(1) << 32);
        EXPECT_EQ(buffer, last);
    }
}

// Runs the command in a shell and splits what it prints into lines. Empty lines are kept as empty
// strings, which the ffprobe test relies on, and a command that prints nothing gives an empty
// list.
std::vector<std::string> outputLines(const std::string& command)
{
    FILE* pipe = popen(command.c_str(), "r");
    std::string output;
    // An int, because a char could not tell EOF from a byte of 0xFF.
    for (int byte; (byte = std::fgetc(pipe)) != EOF;) output += char(byte);
    pclose(pipe);
    std::istringstream stream(output);
    std::vector<std::string> lines;
    for (std::string line; std::getline(stream, line);) lines.push_back(line);
    return lines;
}

TEST_F(QTMovieWriterTest, OtherProgramsReadWhatIsWritten)
{
    // The shell prints where it finds a program, and prints nothing if there is none.
    if (outputLines("command -v ffprobe").empty()) END_WITHOUT("ffmpeg");
    const Bytes bytes(100000);
    QTMovieWriter writer(allocator, 4, 4096, 4096);
    writer.open(path.c_str(), 24000, noFileType);
    const uint32_t video = writer.addTrack(videoDescription(24000), nullptr);
    const uint32_t sound = writer.addTrack(makeSoundSampleDescription(code("lpcm"), true, 24, 2, 48000), nullptr);
    const uint32_t timecode = writer.addTrack(makeTimecodeSampleDescription(0, 24000, 1001, false), nullptr);
    writer.addSample(timecode, bytes.data(), 4, 0, 1, 0, 0);
    for (int i = 0; i < 3; ++i) {
        writer.addSample(video, bytes.data(), 5000 + uint64_t(i), i * 1001, 1001, 0, 0);
        // 2002 audio frames at 48000 per second last as long as one picture of 1001 units at
        // 24000.
        writer.addSamples(sound, bytes.data(), 2002 * 6, 2002, 1, 0);
    }
    writer.finish();

    const std::string probe = "ffprobe -v quiet -of csv=p=0 '" + path + "' ";
    std::vector<std::string> streams = outputLines(
        probe + "-show_entries stream=codec_name,codec_type,codec_tag_string,time_base,duration_ts,nb_frames");
    // Newer releases first list the streams of each group, and end the groups with an empty line.
    streams.erase(streams.begin(), std::find(streams.rbegin(), streams.rend(), "").base());
    // The timecode was added with a duration of 1 and appears with 3003, the length of the three
    // pictures.
    const std::vector<std::string> expected{"unknown,video,zelk,1/24000,3003,3",
        "pcm_s24le,audio,in24,1/48000,6006,6006", "unknown,data,tmcd,1/24000,3003,1"};
    EXPECT_EQ(streams, expected);
    const std::vector<std::string> packets{"0,1001,5000", "1001,1001,5001", "2002,1001,5002"};
    EXPECT_EQ(outputLines(probe + "-select_streams v -show_entries packet=pts,duration,size"), packets);
}

} // namespace
} // namespace CVNQTMovie
