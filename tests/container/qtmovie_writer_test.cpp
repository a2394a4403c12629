// Movies as the writer makes them: read back, looked at byte by byte, and shown to another program.

#include "clip_maker.h"
#include "container/qtmovie/byte_order.h"
#include "container/qtmovie/qt_movie_reader.h"
#include "container/qtmovie/qt_movie_writer.h"
#include "temporary_folder.h"

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <gtest/gtest.h>
#include <map>
#include <numeric>
#include <sstream>
#include <sys/mman.h>
#include <sys/resource.h>
#include <system_error>

namespace CVNQTMovie {
namespace {

using zelk::test::findAtom;
using zelk::test::readFile;

// Counts what it gives, so that a test sees whether all of it comes back.
class CountingAllocator : public HeaderAllocator {
public:
    // The fixture owns the allocator, so this runs after the writer of the test body is gone and
    // has had its chance to give back its buffers.
    ~CountingAllocator() override { EXPECT_EQ(buffers, 0); }
    void* allocate(uint64_t minimumSize, uint64_t requestedSize, uint64_t& grantedSize) override
    {
        ++buffers;
        // Grants the requested size, or the minimum if the caller has no preference, and reports
        // it so that the caller knows how much room it has.
        grantedSize = requestedSize == noPreference ? minimumSize : requestedSize;
        return std::malloc(grantedSize);
    }
    // The count stays as it is, because one buffer remains one buffer even when it moves. Its
    // content is kept, as realloc does.
    void reallocate(uint64_t newSize, void*& buffer, uint64_t& size) override
    {
        buffer = std::realloc(buffer, newSize);
        size = newSize;
    }
    void deallocate(void* buffer) override
    {
        --buffers;
        std::free(buffer);
    }

private:
    int buffers = 0;
};

// Collects the user data that the writer hands back; the number of entries is the number of
// reports.
struct WrittenSamples : TrackDelegate {
    std::vector<uint64_t> userData;
    void sampleWritten(uint64_t data, uint32_t) override { userData.push_back(data); }
};

// Makes content that can be checked after reading: byte i is 31 * i + 32 * seed modulo 256, so
// seed 2 starts 64, 95, 126.
Bytes pattern(size_t size, uint32_t seed)
{
    Bytes bytes(size);
    for (size_t i = 0; i < size; ++i) bytes[i] = uint8_t((i + seed) * 31 + seed);
    return bytes;
}

// Lets a test compare the reason for a refusal. Exceptions of other types are not caught and end
// the test.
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

class QTMovieWriterTest : public testing::Test {
protected:
    zelk::test::TemporaryFolder folder;
    std::string path = folder / "movie.zelk";
    CountingAllocator allocator;
    WrittenSamples written;
};

SampleDescription videoDescription(uint32_t timeScale = 24)
{
    return makeVideoSampleDescription(fourCharacterCode("zelk"), 640, 360, timeScale);
}

// Takes a picture, a sound, a timecode and a motion track through the writer and back through the
// reader, together with metadata of the movie. The writer lives in an inner block, so it is gone
// when reading starts.
TEST_F(QTMovieWriterTest, EveryTrackReadsBackAsItWasWritten)
{
    // One picture at 24 per second lasts as long as 2000 audio frames at 48000.
    constexpr uint32_t frameCount = 10, audioFrames = 2000;
    const MetadataKeyDescriptor key{.localKeyId = fourCharacterCode("mogy"),
        .keyNamespace = fourCharacterCode("fiel"),
        .keyValue = "com.example.motion",
        .datatypeNamespace = 1,
        .datatype = "com.example.motion"};
    std::vector<Bytes> frames, sound;
    const Bytes motion = pattern(400 * 20, 5);
    {
        QTMovieWriter writer(allocator, 4, 4096, 4096);
        writer.open(path.c_str(), 24, noFileType);
        SampleDescription video = videoDescription();
        video.extensions.push_back({fourCharacterCode("bver"), {0, 0, 0, 1}});
        const uint32_t videoTrack = writer.addTrack(video, &written);
        const uint32_t soundTrack =
            writer.addTrack(makeSoundSampleDescription(fourCharacterCode("lpcm"), true, 24, 2, 48000), &written);
        const uint32_t timecodeTrack = writer.addTrack(makeTimecodeSampleDescription(0, 24, 1, true), nullptr);
        // 8000 is the chunk limit in bytes, just enough for the 400 samples of 20 bytes added
        // below.
        const uint32_t motionTrack =
            writer.addTrackWithChunking(makeTimedMetadataSampleDescription({key}, 200), 8000, &written);

        const Bytes timecode{0, 1, 0x51, 0x80};
        writer.addSample(timecodeTrack, timecode.data(), timecode.size(), 0, 1, 0, 0);
        // The term i % 4 yields sizes such as 1011, 1022 and 1033, which are not multiples of the
        // alignment of 4.
        for (uint32_t i = 0; i < frameCount; ++i) frames.push_back(pattern(1000 + 10 * i + i % 4, i));
        for (uint32_t i = 0; i < frameCount; ++i) sound.push_back(pattern(audioFrames * 6, i));
        for (uint32_t i = 0; i < frameCount; ++i) {
            // The two parts belong to one sample and must lie next to each other in the file.
            const iovec parts[]{{frames[i].data(), 256}, {frames[i].data() + 256, frames[i].size() - 256}};
            writer.addMultiBufferSample(videoTrack, parts, i, i, 1, 0, i);
            writer.addSamples(soundTrack, sound[i].data(), sound[i].size(), audioFrames, 1, 100 + i);
        }
        writer.addSamples(motionTrack, motion.data(), motion.size(), 400, 1, 200);
        writer.setMovieMetadata("camera_type", WellKnownDataType::Utf8, Bytes{'o', 'l', 'd'});
        writer.setMovieMetadata("iso", WellKnownDataType::BigEndianU16, Bytes{1, 2});
        // Replaces the value set two lines above. As expected below, the entry keeps type 1 from
        // the first call and takes the five new bytes.
        writer.setMovieMetadata("camera_type", WellKnownDataType::BigEndianU32, Bytes{'n', 'e', 'w', 'e', 'r'});
        writer.finish();
    }
    // 21 reports: one for each of the 10 pictures and 10 sound packets, and one for the whole
    // motion packet.
    EXPECT_EQ(written.userData.size(), 2 * frameCount + 1);

    QTMovieReader reader;
    reader.open(path.c_str());
    ASSERT_EQ(reader.tracks().size(), 4u);
    const auto* types = "vstm";
    for (size_t i = 0; i < 4; ++i) EXPECT_EQ(size_t(reader.tracks()[i].type), i) << types[i];
    EXPECT_EQ(reader.movieTimeScale(), 24u);

    Bytes buffer(20000);
    for (uint32_t i = 0; i < frameCount; ++i) {
        // Times count from 0 and sample numbers from 1, hence i + 1 below.
        const SampleRun run = reader.lookupSamples(0, i, 1, buffer);
        EXPECT_EQ(run.firstSample, i + 1);
        EXPECT_EQ(run.time, i);
        EXPECT_EQ(run.duration, 1u);
        EXPECT_EQ(run.fileOffset % 4096, 0u);
        EXPECT_TRUE(std::equal(frames[i].begin(), frames[i].end(), buffer.begin(), buffer.begin() + run.byteCount));

        // A run stops at the end of its packet, so 2000 frames come back although 5000 are asked
        // for and the buffer has room for 3333.
        const SampleRun heard = reader.lookupSamples(1, i * audioFrames, 5000, buffer);
        EXPECT_EQ(heard.count, audioFrames);
        EXPECT_TRUE(std::equal(sound[i].begin(), sound[i].end(), buffer.begin(), buffer.begin() + heard.byteCount));
    }
    uint8_t extension[4];
    // The return value is the size of the extension, which fills the array exactly.
    EXPECT_EQ(reader.findSampleDescriptionExtension(0, fourCharacterCode("bver"), extension), 4u);
    EXPECT_EQ(extension[3], 1);

    const AudioTrackInfo audio = reader.getAudioTrackInfo(1).value();
    EXPECT_EQ(audio.format, fourCharacterCode("lpcm"));
    EXPECT_TRUE(audio.littleEndian);
    EXPECT_EQ(audio.bitsPerSample, 24u);

    // The timecode lasts as long as the longest track, the motion; the picture does not.
    EXPECT_EQ(reader.tracks()[0].duration, frameCount);
    // The motion's 400 samples at 200 per second last 2 seconds, or 48 units at 24 per second, and
    // the single timecode sample is stretched to that.
    EXPECT_EQ(reader.tracks()[2].duration, 48u);
    const auto& timecode = std::get<TimecodeDescription>(reader.tracks()[2].description->media);
    EXPECT_EQ(timecode.framesPerSecond(), 24u);
    EXPECT_TRUE(timecode.isDropFrame());

    EXPECT_EQ(std::get<TimedMetadataDescription>(reader.tracks()[3].description->media).keys, std::vector{key});
    const SampleRun moved = reader.readSampleData(3, 1, 400, buffer);
    EXPECT_TRUE(std::equal(motion.begin(), motion.end(), buffer.begin(), buffer.begin() + moved.byteCount));

    std::map<std::string, Bytes> metadata;
    // Reads each name and value through the reader's block cache and keeps them by name, so the
    // order of the entries in the file doesn't matter to the comparison.
    for (MovieMetadataIterator item = reader.movieMetadata(); !item.atEnd(); item.next()) {
        char name[32];
        item.readKeyName(name);
        Bytes value(item.valueSize());
        reader.blockCache().read(item.valueOffset(), value.data(), value.size());
        metadata[name] = joinBytes(uint32_t(item.valueType()), value);
    }
    const std::map<std::string, Bytes> expected{
        {"camera_type", joinBytes(uint32_t(1), "newer")}, {"iso", joinBytes(uint32_t(76), uint16_t(0x102))}};
    EXPECT_EQ(metadata, expected);
}

} // namespace
} // namespace CVNQTMovie
