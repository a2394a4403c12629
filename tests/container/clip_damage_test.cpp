// Most of these clips are broken in one place, and the tests know how much of each can still be read. Others are broken
// at random: they must not crash the reader.

#include "clip_test.h"
#include "container/metadata_iterators.h"
#include "container/movie_reader.h"
#include "corvantine_raw_api.h"
#include "decode/frame_header.h"
#include "fuzz.h"

#include <algorithm>
#include <functional>

namespace zelk {
namespace {

using namespace test;

class DamagedClip : public ClipTest {};

// Finds an atom of a track. The tracks are 0 video, 1 sound, 2 timecode, 3 gyroscope, 4 accelerometer.
size_t inTrack(const Bytes& clip, int track, const char* atom)
{
    // The result is the position of the atom's size field. Its type follows at 4, and in the atoms
    // changed here the version and flags at 8, so the fields that the tests overwrite begin at 12
    // or later.
    return findAtom(clip, "moov/trak:" + std::to_string(track) + "/" + atom);
}

size_t findText(const Bytes& clip, std::string_view text, size_t from = 0)
{
    // Finds the first occurrence. When the text isn't there it throws, so that a test fails
    // instead of damaging some other place.
    const auto found = std::search(clip.begin() + ptrdiff_t(from), clip.end(), text.begin(), text.end());
    if (found == clip.end()) throw std::out_of_range(std::string(text));
    return size_t(found - clip.begin());
}

// The tests compare these texts with the thrown ones letter for letter, so a change of wording in
// the reader has to be made here too.
constexpr const char* noVideo = "Movie does not contain a video track, file corrupt?";
constexpr const char* noExtension =
    "missing expected codec-specific metadata (stored in track extention), corrupt file?";
constexpr const char* noSensor = "failed to determine sensor-params, corrupt file?";

TEST_F(DamagedClip, IsRefusedWithAReason)
{
    const struct {
        const char* reason;
        // Changes the bytes of the finished file. Examples are the handler type at 16 of "hdlr",
        // the time scale at 20 of "mdhd" and the number of entries at 12 of "stsd". In the codec's
        // own atoms the value follows the four letters, and the size stands 4 bytes before them.
        std::function<void(Bytes&)> damage;
        // Some clips need no damage, as they are written wrong from the start. The generation, for
        // instance, is refused as a 32-bit number even when its value is 5, and as a 16-bit number
        // when its value is 6.
        ClipSettings settings = {};
    } cases[] = {
        {noVideo, [](Bytes& clip) { put32(clip, inTrack(clip, 0, "mdia/hdlr") + 16, code("what")); }},
        {noVideo, [](Bytes& clip) { put32(clip, inTrack(clip, 0, "mdia/mdhd") + 20, 0); }},
        {noVideo, [](Bytes& clip) { put32(clip, inTrack(clip, 0, "mdia/minf/stbl/stsz") + 4, code("free")); }},
        {noVideo, [](Bytes& clip) { put32(clip, inTrack(clip, 0, "mdia/minf/stbl/stsd") + 12, 2); }},
        {noVideo, [](Bytes& clip) { put32(clip, findAtom(clip, "moov") + 4, code("free")); }},
        {noVideo, [](Bytes& clip) { clip.resize(findAtom(clip, "moov")); }},
        {noExtension, [](Bytes& clip) { put32(clip, findText(clip, "bver"), code("free")); }},
        {noExtension, [](Bytes& clip) { put32(clip, findText(clip, "bver") - 4, 10); }},
        {noExtension, [](Bytes& clip) { put32(clip, findText(clip, "bfdn") + 4, 0); }},
        {"Movie version too new", [](Bytes& clip) { put32(clip, findText(clip, "bver") + 4, 2); }},
        {noSensor, [](Bytes& clip) { put32(clip, findText(clip, "ctrn") + 4, 0); }},
        {noSensor, [](Bytes& clip) { clip[findText(clip, "Camera 29")] = 'c'; }},
        {noSensor, [](Bytes& clip) { clip[findText(clip, "camera_type")] = 'C'; }},
        {noSensor, {}, {.withoutMetadata = {"viewing_cvngen"}}},
        {noSensor, {}, {.metadata = {u32Item("viewing_cvngen", 5)}}},
        {noSensor, {}, {.metadata = {u16Item("viewing_cvngen", 6)}}},
        {noSensor, {}, {.metadata = {textItem("camera_type", std::string(100000, 'x'))}}},
        {"failed to read analogGain, corrupt file?", {}, {.withoutMetadata = {"analog_gain"}}},
        {"Unable to find all parts of a multicard recording\n", {},
            {.parts = 3, .metadata = {u32Item("multicard_volume_count", 4)}}},
        {"Unable to find format_frame_rate Metadata value for multicard recording\n", {},
            {.parts = 2, .withoutMetadata = {"format_frame_rate"}}},
    };
    // Each case gets a freshly written clip, so damage doesn't add up.
    for (const auto& item : cases) {
        SCOPED_TRACE(testing::Message() << "case " << &item - cases << ": " << item.reason);
        writeClip(path, item.settings);
        Bytes clip = readFile(path);
        if (item.damage) item.damage(clip);
        writeFile(path, clip);
        try {
            // Only std::invalid_argument counts as a refusal here. Another exception leaves the
            // test and fails it.
            openReader(path);
            ADD_FAILURE() << "it opened";
        } catch (const std::invalid_argument& error) {
            EXPECT_STREQ(error.what(), item.reason);
        }
    }
    // A file that can't be opened is told apart from a corrupt one by the type of the exception.
    EXPECT_THROW(openReader(folder / "missing.zelk"), std::system_error);
}

// One frame can't be read; the clip and its other frames can.
TEST_F(DamagedClip, LosesNoMoreThanOneFrame)
{
    // Frame 2 has its offset at 16 + 2 * 8 = 32 of "co64" and its size at 20 + 2 * 4 = 28 of
    // "stsz". Indexing the offsets by frame relies on a chunk for each frame.
    constexpr size_t firstOffset = 16, thirdSize = 20 + 2 * 4; // in "co64" and "stsz"
    // The last argument differs from frame to frame, 72 for frame 2, so the frames differ in size
    // and a mix-up would show.
    const auto frame = [](uint32_t number) { return placeholderFrame(384, 216, number, 64 + 4 * number); };
    constexpr uint32_t damaged = 2;
    const struct {
        const char* reason;
        // A sample is 256 bytes of metadata, beginning with their size, and then the frame, whose
        // own size is at 4 in its header. A sample size of 100 thus ends within the metadata, and
        // one of 256 leaves no room for a header. With a metadata size of 128 the header is looked
        // for in the wrong place.
        std::function<void(Bytes&, size_t sample)> damage;
    } cases[] = {
        {"Failed reading sample data, corrupt file?",
            [](Bytes& clip, size_t) {
                // The chunk now begins where the file ends, so there is nothing to read.
                put64(clip, inTrack(clip, 0, "mdia/minf/stbl/co64") + firstOffset + damaged * 8, clip.size());
            }},
        {"Failed reading sample data, corrupt file?",
            [](Bytes& clip, size_t) { put32(clip, inTrack(clip, 0, "mdia/minf/stbl/stsz") + thirdSize, 0xFFFFFFFF); }},
        {"unknown sample size, unsupported",
            [](Bytes& clip, size_t) { put32(clip, inTrack(clip, 0, "mdia/minf/stbl/stsz") + thirdSize, 0); }},
        {"invalid zelk header, corrupt file?",
            [](Bytes& clip, size_t) { put32(clip, inTrack(clip, 0, "mdia/minf/stbl/stsz") + thirdSize, 4000); }},
        {"invalid zelk header, corrupt file?",
            [](Bytes& clip, size_t) { put32(clip, inTrack(clip, 0, "mdia/minf/stbl/stsz") + thirdSize, 256); }},
        {"per-frame metadata size too large! corrupt file?",
            [](Bytes& clip, size_t) { put32(clip, inTrack(clip, 0, "mdia/minf/stbl/stsz") + thirdSize, 100); }},
        {"per-frame metadata size too large! corrupt file?",
            [](Bytes& clip, size_t sample) { put32(clip, sample, 0xFFFFFFC0); }},
        {"failed to read per-frame metadata, corrupt file?",
            [](Bytes& clip, size_t sample) { put32(clip, sample + 4, code("free")); }},
        {"invalid zelk header, corrupt file?", [](Bytes& clip, size_t sample) { put32(clip, sample + 256, 0); }},
        {"invalid zelk header, corrupt file?",
            [](Bytes& clip, size_t sample) { put32(clip, sample + 256 + 4, 100); }}, // the frame's size
        {"invalid zelk header, corrupt file?", [](Bytes& clip, size_t sample) { put32(clip, sample, 128); }},
    };
    for (const auto& item : cases) {
        SCOPED_TRACE(testing::Message() << "case " << &item - cases << ": " << item.reason);
        writeClip(path, {.frame = frame});
        Bytes clip = readFile(path);
        // The position comes from the clip on disk, which is still whole. The damage goes into the
        // copy in memory and is written afterwards.
        item.damage(clip, openReader(path)->getFrameSampleInfo(damaged, 0).fileOffset);
        writeFile(path, clip);

        // Opening must succeed, as the damage concerns one frame and shows when that frame is
        // read.
        const auto reader = openReader(path);
        const FrameBuffer large(20000);
        std::vector<uint8_t> small(frameHeaderSize);
        // The large buffer asks for the whole frame and the small one for its header alone. Both
        // ways have to find the damage and name the same reason.
        for (const std::span<uint8_t> buffer : {std::span<uint8_t>(large), std::span<uint8_t>(small)}) {
            try {
                reader->readFrame(damaged, nullptr, buffer, convertedFrameHeader);
                ADD_FAILURE() << "it was read";
            } catch (const std::invalid_argument& error) {
                EXPECT_STREQ(error.what(), item.reason);
            }
        }
        // These are the neighbours of the damaged frame and the two ends of the clip.
        for (uint32_t number : {0u, 1u, 3u, 7u}) EXPECT_EQ(readStoredFrame(*reader, number), frame(number));
    }
}

// A clip can be used without these tracks.
TEST_F(DamagedClip, LosesNoMoreThanOneTrack)
{
    const auto motionCount = [](ZelkMovieReader& reader) {
        const uint32_t axes = reader.motionDataFloatsPerSample(ZelkMotionDataKind::Gyroscope);
        // A damaged file may claim 0xFFFFFFFF axes, so the buffer is sized for 100 at most. The
        // extra value keeps it from being empty when there are no axes.
        std::vector<float> samples(std::min(axes, 100u) * size_t(100) + 1);
        return reader.readMotionDataSamples(ZelkMotionDataKind::Gyroscope, 0, 50, samples);
    };
    const struct {
        const char* what;
        // In the sound entry the version is at 32 of "stsd", and 3 isn't a known one. A "mdhd"
        // rate of 44100 contradicts the rate in the entry. In the timecode entry, which begins at
        // 16, the byte at 32 is the number of frames in a second.
        std::function<void(Bytes&)> damage;
        bool hasSound, hasTimecode, hasMotion;
    } cases[] = {
        {"nothing", [](Bytes&) {}, true, true, true},
        {"sound description", [](Bytes& clip) { put16(clip, inTrack(clip, 1, "mdia/minf/stbl/stsd") + 32, 3); }, false,
            true, true},
        {"sound rate", [](Bytes& clip) { put32(clip, inTrack(clip, 1, "mdia/mdhd") + 20, 44100); }, false, true, true},
        {"many sound samples",
            [](Bytes& clip) {
                // The movie's duration is raised along with the sample count because sound is cut
                // off at the movie's end. Without that the duration would hide the false count.
                put32(clip, inTrack(clip, 1, "mdia/minf/stbl/stsz") + 16, 0xFFFFFFFE);
                put32(clip, findAtom(clip, "moov/mvhd") + 24, 0xFFFFFFFE); // the movie's duration
            },
            true, true, true},
        {"timecode sample",
            [](Bytes& clip) { put64(clip, inTrack(clip, 2, "mdia/minf/stbl/co64") + 16, ~uint64_t(0) / 2); }, true,
            false, true},
        {"timecode rate", [](Bytes& clip) { clip[inTrack(clip, 2, "mdia/minf/stbl/stsd") + 16 + 32] = 25; }, true,
            false, true},
        {"motion key", [](Bytes& clip) { clip[findText(clip, "motiondata.gyr")] = 'M'; }, true, true, false},
        {"motion axes", [](Bytes& clip) { put32(clip, findText(clip, "flps") + 4, 4); }, true, true, false},
        {"no motion axes", [](Bytes& clip) { put32(clip, findText(clip, "flps") + 4, 0); }, true, true, false},
        {"many motion axes", [](Bytes& clip) { put32(clip, findText(clip, "flps") + 4, 0xFFFFFFFF); }, true, true,
            false},
        {"many motion samples",
            [](Bytes& clip) { put32(clip, inTrack(clip, 3, "mdia/minf/stbl/stsz") + 16, 200'000'000); }, true, true,
            false},
    };
    for (const auto& item : cases) {
        SCOPED_TRACE(item.what);
        writeClip(path);
        Bytes clip = readFile(path);
        item.damage(clip);
        writeFile(path, clip);
        const auto reader = openReader(path);
        const std::optional<ZelkAudioTrack>& sound = reader->info().audio;
        EXPECT_EQ(sound.has_value(), item.hasSound);
        // A sample takes at least a byte, so a believable count can't be greater than the file's
        // size.
        EXPECT_LE(sound ? sound->sampleCount : 0, clip.size());
        EXPECT_EQ(reader->info().hasTimecode, item.hasTimecode);
        // Motion data counts as present when samples can really be read, whatever the track
        // claims.
        EXPECT_EQ(motionCount(*reader) != 0, item.hasMotion);
        EXPECT_LE(reader->motionDataSampleCount(ZelkMotionDataKind::Gyroscope), clip.size());
        EXPECT_EQ(readStoredFrame(*reader, 7), placeholderFrame(384, 216, 7));
    }
}

// Calls all that the reader offers. With a damaged file, any of it may throw.
void callEverything(ZelkMovieReader& reader)
{
    // Guards the calls one by one, so that the first to throw doesn't keep the later ones from
    // being tried.
    const auto attempt = [](auto call) {
        try {
            call();
        } catch (const std::exception&) {
            // The file is damaged.
        }
    };
    const ZelkMovieInfo& clip = reader.info();
    attempt([&] { reader.maxFrameSize(); });
    attempt([&] { reader.formatTimecode(clip.frameCount); });
    for (ZelkMetadataIterator item(reader); !item.atEnd(); item.next()) item.value();

    // Taking the greater of the count and 1 keeps a clip without frames from wrapping round to the
    // largest number. The list below also asks for the frame after the last.
    const uint64_t last = std::max<uint64_t>(clip.frameCount, 1) - 1;
    for (const uint64_t frame : {uint64_t(0), uint64_t(1), uint64_t(2), uint64_t(7), last / 2, last, last + 1}) {
        ZelkMetadataPerFrameRecord record;
        ZelkFrameHeader header;
        // A buffer of just this size asks for the header without the image.
        const std::span small(reinterpret_cast<uint8_t*>(&header), sizeof header);
        attempt([&] { reader.readFrame(frame, &record, {}, acceptDroppedFrame); });
        attempt([&] { reader.applySidecarFrameMetadata(frame, record); });
        attempt([&] { reader.readFrame(frame, nullptr, small, convertedFrameHeader); });
        attempt([&] {
            // The buffer follows the size that the file claims. If the sample can't be found, this
            // throws and both reads below are passed over.
            const FrameBuffer buffer(reader.getFrameSampleInfo(frame, acceptDroppedFrame).byteCount);
            reader.readFrame(frame, &record, buffer, convertedFrameHeader | acceptDroppedFrame);
            reader.readFrame(frame, &record, buffer, acceptDroppedFrame);
        });
    }
    std::vector<uint8_t> sound(100000);
    // An empty buffer asks where the samples are and how many there are, without reading them.
    attempt([&] { reader.getAudioSampleInfo(0, 0xFFFFFFFF, {}); });
    attempt([&] { reader.getAudioSampleInfo(5000, 1000, sound); });
    for (const auto kind : {ZelkMotionDataKind::Gyroscope, ZelkMotionDataKind::Accelerometer}) {
        std::vector<float> samples(std::min(reader.motionDataFloatsPerSample(kind), 1000u) * size_t(100));
        attempt([&] { reader.readMotionDataSamples(kind, 0, 100, samples); });
        // Begins three samples before the end and asks for 100, so the request runs past the last
        // one.
        attempt([&] { reader.readMotionDataSamples(kind, reader.motionDataSampleCount(kind) - 3, 100, samples); });
    }
}

TEST_F(DamagedClip, ReturnsOrThrowsWhereverItIsCut)
{
    // With the header in front, cuts behind it leave a clip that may still open but lacks image
    // data. With the header at the end, nearly every cut would just lose it.
    writeClip(path, {.frames = 2, .headerFirst = true, .alignment = 64});
    const Bytes whole = readFile(path);
    // 97 is one more than a multiple of 8, so the cut moves by one byte against 4-byte and 8-byte
    // fields and falls at each place within them.
    for (size_t size = 0; size < whole.size(); size += 97) {
        writeFile(path, Bytes(whole.begin(), whole.begin() + ptrdiff_t(size)));
        try {
            callEverything(*openReader(path));
        } catch (const std::exception&) {
            // Refused.
        }
    }
}

// A clip that crashes the reader stays in the temporary directory.
TEST_F(DamagedClip, ReturnsOrThrowsWhateverIsBroken)
{
    // The four kinds differ in what the reader has to follow: chunks of several frames, a clip on
    // two cards with dropped frames, sound with a version 2 entry, and 32-bit offsets with
    // composition offsets and sync samples.
    const ClipSettings settings[] = {
        {.frames = 6, .alignment = 64, .framesPerChunk = 4},
        {.frames = 6, .timeScale = 24000, .frameDuration = 1001, .droppedFrames = {0, 3}, .parts = 2, .alignment = 64},
        {.frames = 6,
            .sound = {{.channels = 4, .version = 2, .format = "lpcm"}},
            .headerFirst = true,
            .alignment = 64,
            .movieTimeScale = 600},
        {.frames = 6,
            .wideOffsets = false,
            .alignment = 64,
            .compositionOffsets = {0, 2, -1, 1, 0, 0},
            .syncSamples = {1, 4}},
    };
    // Each kind keeps a name of its own. For the clip on two cards only the first card's file is
    // overwritten with damaged bytes, and the second stays as it was written.
    const auto pathOf = [&](size_t kind) { return folder / (std::to_string(kind) + ".zelk"); };
    std::vector<Bytes> clips;
    for (const ClipSettings& clip : settings) {
        // The number of clips kept so far is the index of this one, so the name agrees with its
        // place in the list.
        const auto clipPath = pathOf(clips.size());
        writeClip(clipPath, clip);
        clips.push_back(readFile(clipPath));
    }

    fuzz(4000, [&](std::mt19937& random, uint32_t) {
        const size_t kind = random() % clips.size();
        // The damage is worked out from the whole clip again, so it doesn't pile up from run to
        // run.
        writeFile(pathOf(kind), damageFile(clips[kind], random()));
        try {
            callEverything(*openReader(pathOf(kind)));
        } catch (const std::exception&) {
            // Refused.
        }
    });
}

} // namespace
} // namespace zelk
