/*
 * Builds QuickTime movies for tests out of byte strings and changes bytes in finished ones. Small
 * helpers turn numbers and texts into bytes, and atom() nests them. writeClip spreads a clip's
 * frames over its parts; for each part, writePart first puts the media into the file through a
 * MediaWriter, which notes offsets and sample counts in the Track records. Only then can movieAtom
 * turn these records into the header, since it has to contain the final offsets. findAtom, the put
 * functions and damageFile work on a whole file in memory.
 */
#include "clip_maker.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <fstream>
#include <iterator>
#include <random>
#include <stdexcept>
#include <utility>

namespace zelk::test {
namespace {

// Gives the bytes with the highest first, as QuickTime stores numbers. The shift is 8 times the
// distance from the last byte: for a 16-bit 0x1234, the first byte is shifted by 8 and gets 0x12,
// the last by 0 and gets 0x34.
template <class Integer>
Bytes number(Integer value)
{
    Bytes bytes(sizeof value);
    for (uint8_t& byte : bytes) byte = uint8_t(value >> 8 * (&bytes.back() - &byte));
    return bytes;
}

Bytes u8(uint32_t value)
{
    return number(uint8_t(value));
}
Bytes u16(uint32_t value)
{
    return number(uint16_t(value));
}
// Takes 64 bits so that sizes and offsets can be passed as they are, but keeps only the lower 32.
// An offset from 4 GiB on therefore needs `wideOffsets`.
Bytes u32(uint64_t value)
{
    return number(uint32_t(value));
}
Bytes u64(uint64_t value)
{
    return number(value);
}
Bytes f32(float value)
{
    return u32(std::bit_cast<uint32_t>(value));
}
Bytes f64(double value)
{
    return u64(std::bit_cast<uint64_t>(value));
}
Bytes zeros(size_t count)
{
    return Bytes(count);
}
Bytes text(std::string_view value)
{
    return {value.begin(), value.end()};
}
Bytes join(const std::vector<Bytes>& parts)
{
    Bytes whole;
    for (const Bytes& part : parts) whole.insert(whole.end(), part.begin(), part.end());
    return whole;
}

// The length goes into a single byte, so the text may have at most 255.
Bytes pascalText(std::string_view value)
{
    return join({u8(uint32_t(value.size())), text(value)});
}

// The size counts its own four bytes and the type's four, so an atom without parts has size 8.
// Empty parts add nothing, and callers use this to leave out optional atoms. `type` has to have
// four bytes.
Bytes atom(const Bytes& type, const std::vector<Bytes>& parts)
{
    const Bytes payload = join(parts);
    return join({u32(payload.size() + 8), type, payload});
}

Bytes atom(std::string_view type, const std::vector<Bytes>& parts)
{
    return atom(text(type), parts);
}

// A multiple of `unit` stays as it is: with unit 512, 1024 stays 1024 and 1025 becomes 1536. The
// unit need not be a power of two, but it must not be 0.
uint64_t roundUp(uint64_t value, uint64_t unit)
{
    return (value + unit - 1) / unit * unit;
}

uint64_t divideUp(uint64_t value, uint64_t divisor)
{
    return (value + divisor - 1) / divisor;
}

struct Run {
    uint32_t count;
    uint32_t value;
};

// Joins equal neighbours only: 5, 5, 7, 5 becomes two 5s, one 7 and one 5. No values give no runs.
std::vector<Run> toRuns(const std::vector<uint32_t>& values)
{
    std::vector<Run> runs;
    for (uint32_t value : values) {
        if (runs.empty() || runs.back().value != value) runs.push_back({0, value});
        ++runs.back().count;
    }
    return runs;
}

// Both tables written this way, "stts" and "ctts", start with a version, three bytes of flags and
// the number of runs, and then give each run's count before its value.
Bytes runTable(std::string_view type, uint32_t version, const std::vector<Run>& runs)
{
    std::vector<Bytes> parts{u8(version), zeros(3), u32(runs.size())};
    for (const Run& run : runs) parts.insert(parts.end(), {u32(run.count), u32(run.value)});
    return atom(type, parts);
}

// Describes a track, and its samples as we have laid them out in the file.
struct Track {
    std::string handler = {}; // "vide", "soun", "tmcd" or "meta"
    Bytes description = {};   // the entry of the sample description
    uint32_t timeScale = 1;
    uint32_t width = 0;
    uint32_t height = 0;

    uint32_t emptyDuration = 0; // before the first sample, in the media's time scale
    // Has one entry for each chunk, side by side with `chunkSamples`. The offsets count from the
    // start of the file.
    std::vector<uint64_t> chunkOffsets = {};
    std::vector<uint32_t> chunkSamples = {};
    std::vector<uint32_t> sampleSizes = {}; // one for all when sampleCount is set
    // When 0, the samples are counted by `sampleSizes`.
    uint32_t sampleCount = 0;
    std::vector<Run> durations = {};
    // When empty, the track gets no table of these, and the same holds for `syncSamples`.
    std::vector<int32_t> compositionOffsets = {};
    std::vector<uint32_t> syncSamples = {};

    // Leaves out `emptyDuration`, which callers add or treat on their own.
    uint64_t mediaDuration() const
    {
        uint64_t sum = 0;
        for (const Run& run : durations) sum += uint64_t(run.count) * run.value;
        return sum;
    }
};

// Converts a track's length, with the empty time in front, to the movie's time scale. With 3003
// units at 24000 a second and a movie scale of 600, the exact length is 75.075, so the result is
// 75, or 76 with `up`.
struct MovieTime {
    uint32_t scale;
    uint64_t of(const Track& track, bool up) const
    {
        const uint64_t product = (track.emptyDuration + track.mediaDuration()) * scale;
        return up ? divideUp(product, track.timeScale) : product / track.timeScale;
    }
};

// Counts seconds from the start of 1904, as QuickTime does. Being fixed, it keeps the files
// independent of the day on which the tests run.
const Bytes creationTime = u32(3786912000); // 2024-01-01
// A 3 x 3 matrix, row by row. Its last column has 30 bits after the point instead of 16, so the 1
// in the corner is 0x40000000 and not 0x10000.
const Bytes unityMatrix = join({u32(0x10000), zeros(12), u32(0x10000), zeros(12), u32(0x40000000)});

Bytes handler(std::string_view type, std::string_view subtype, uint32_t flags, uint32_t mask, std::string_view name)
{
    return atom("hdlr", {zeros(4), text(type), text(subtype), text("appl"), u32(flags), u32(mask), pascalText(name)});
}

Bytes mediaHandler(const std::string& subtype)
{
    if (subtype == "vide") return handler("mhlr", subtype, 0x10000000, 0x1021E, "Apple Video Media Handler");
    if (subtype == "soun") return handler("mhlr", subtype, 0, 0, "Apple Sound Media Handler");
    if (subtype == "tmcd") return handler("mhlr", subtype, 0, 0, "Time Code Media Handler");
    return handler("mhlr", subtype, 0, 0, "Timed Metadata Media Handler");
}

// Video and sound have header atoms of their own. The other kinds share the general one, to which
// timecode adds the look of its text.
Bytes mediaInformationHeader(const std::string& subtype)
{
    const Bytes modeAndColour = join({u16(0x40), u16(0x8000), u16(0x8000), u16(0x8000)});
    if (subtype == "vide") return atom("vmhd", {u32(1), modeAndColour});
    if (subtype == "soun") return atom("smhd", {zeros(8)});
    const Bytes general = atom("gmin", {zeros(4), modeAndColour, zeros(4)});
    if (subtype != "tmcd") return atom("gmhd", {general});
    const Bytes look =
        atom("tcmi", {zeros(8), u16(12), zeros(8), u16(0xFFFF), u16(0xFFFF), u16(0xFFFF), pascalText("Lucida Grande")});
    return atom("gmhd", {general, atom("tmcd", {look})});
}

Bytes sampleTable(const Track& track, bool wideOffsets)
{
    // The second part is a placeholder for the number of runs, which is known only after the loop.
    std::vector<Bytes> chunks{zeros(4), zeros(4)};
    uint32_t chunkRuns = 0;
    uint32_t firstChunk = 1;
    for (const Run& run : toRuns(track.chunkSamples)) {
        // An entry holds for all chunks up to the next entry's first chunk, and chunks count from
        // 1. Chunks with 8, 8 and 3 samples give two entries: from chunk 1 on 8 samples, from
        // chunk 3 on 3.
        chunks.insert(chunks.end(), {u32(firstChunk), u32(run.value), u32(1)});
        firstChunk += run.count;
        ++chunkRuns;
    }
    chunks[1] = u32(chunkRuns);

    // If all samples have one size, the table states it once and has no list. This is also how
    // tracks with a `sampleCount` get by with a single entry in `sampleSizes`. A 0 in place of the
    // size announces the list.
    const bool sameSize = toRuns(track.sampleSizes).size() == 1;
    const size_t count = track.sampleCount != 0 ? track.sampleCount : track.sampleSizes.size();
    std::vector<Bytes> sizes{zeros(4), u32(sameSize ? track.sampleSizes[0] : 0), u32(count)};
    if (!sameSize)
        for (uint32_t size : track.sampleSizes) sizes.push_back(u32(size));

    std::vector<Bytes> offsets{zeros(4), u32(track.chunkOffsets.size())};
    for (uint64_t offset : track.chunkOffsets) offsets.push_back(wideOffsets ? u64(offset) : u32(offset));

    std::vector<Bytes> tables{atom("stsd", {zeros(4), u32(1), track.description}), runTable("stts", 0, track.durations),
        atom("stsc", chunks), atom("stsz", sizes), atom(wideOffsets ? "co64" : "stco", offsets)};
    // Negative offsets keep their bits when they become unsigned, so -1001 is written as
    // 0xFFFFFC17. Version 1 of the table tells readers to take them as signed.
    if (!track.compositionOffsets.empty())
        tables.push_back(
            runTable("ctts", 1, toRuns({track.compositionOffsets.begin(), track.compositionOffsets.end()})));
    if (!track.syncSamples.empty()) {
        std::vector<Bytes> numbers{zeros(4), u32(track.syncSamples.size())};
        for (uint32_t sample : track.syncSamples) numbers.push_back(u32(sample));
        tables.push_back(atom("stss", numbers));
    }
    return atom("stbl", tables);
}

Bytes trackAtom(const Track& track, uint32_t id, uint32_t timecodeId, MovieTime time, bool wideOffsets)
{
    // The length in the header is rounded down and contains the empty time. Width and height have
    // 16 bits after the point, hence the shifts.
    const Bytes header =
        atom("tkhd", {u32(15), creationTime, creationTime, u32(id), zeros(4), u32(time.of(track, false)), zeros(12),
                         u16(track.handler == "soun" ? 0x100 : 0), zeros(2), unityMatrix, u32(track.width << 16),
                         u32(track.height << 16)});

    // A late track starts with an empty edit, which has -1 as its media time. Both the empty time
    // and the whole are rounded up, and the second edit gets the difference, so the edits add up
    // to the rounded whole. With 1001 empty and 2002 filled units at 24000 a second and a movie
    // scale of 600, they last 26 and 50, together 76.
    std::vector<Bytes> edits;
    const uint64_t empty = divideUp(uint64_t(track.emptyDuration) * time.scale, track.timeScale);
    if (empty != 0) edits.push_back(join({u32(empty), u32(0xFFFFFFFF), u32(0x10000)}));
    edits.push_back(join({u32(time.of(track, true) - empty), u32(0), u32(0x10000)}));

    // The timecode track must not refer to itself, and motion tracks get no reference either. An
    // id of 0 means that the file has no timecode.
    const bool hasReference = timecodeId != 0 && (track.handler == "vide" || track.handler == "soun");
    // The flag 1 in the "alis" entry says that the media lies in this same file.
    const Bytes data = atom("dinf", {atom("dref", {zeros(4), u32(1), atom("alis", {u32(1)})})});
    const Bytes dataHandler = handler("dhlr", "alis", 0x10000001, 0x10236, "Apple Alias Data Handler");
    return atom("trak", {header, atom("edts", {atom("elst", {zeros(4), u32(edits.size()), join(edits)})}),
                            hasReference ? atom("tref", {atom("tmcd", {u32(timecodeId)})}) : Bytes(),
                            atom("mdia", {atom("mdhd", {zeros(4), creationTime, creationTime, u32(track.timeScale),
                                                           u32(track.mediaDuration()), zeros(4)}),
                                             mediaHandler(track.handler),
                                             atom("minf", {mediaInformationHeader(track.handler), dataHandler, data,
                                                              sampleTable(track, wideOffsets)})})});
}

// Follows the fixed layout of a video description, where 0x480000 is 72 dots per inch with 16 bits
// after the point. Three small atoms at its end carry the codec version, the calibration variant
// and the frame duration.
Bytes videoEntry(const ClipSettings& clip)
{
    return atom(
        clip.videoFormat, {zeros(6), u16(1), zeros(16), u16(clip.width), u16(clip.height), u32(0x480000), u32(0x480000),
                              zeros(4), u16(1), zeros(34), u16(0xFFFF), atom("bver", {u32(clip.codecVersion)}),
                              atom("ctrn", {u32(clip.calibrationVariant)}), atom("bfdn", {u32(clip.frameDuration)})});
}

// Versions 0 and 1 share their first fields and store the rate with 16 bits before the point,
// which is enough up to 65535 Hz. Version 2 has a layout of its own and stores the rate as a
// double.
Bytes soundEntry(const SoundTrack& sound)
{
    const Bytes start = join({zeros(6), u16(1), u16(sound.version), zeros(6)});
    if (sound.version == 2) {
        // The bits mean float (1), big-endian (2), signed integer (4) and packed (8). Signed
        // little-endian integers thus give 12, the same in big-endian 14, and little-endian floats
        // 9. The bit for signed stays off for floats, even if `isSigned` is set.
        const uint32_t flags =
            8 + (sound.isFloat ? 1 : 0) + (sound.littleEndian ? 0 : 2) + (sound.isSigned && !sound.isFloat ? 4 : 0);
        return atom(sound.format,
            {start, u16(3), u16(16), u16(0xFFFE), u16(0), u32(0x10000), u32(72), f64(sound.rate), u32(sound.channels),
                u32(0x7F000000), u32(sound.bits), u32(flags), u32(sound.bytesPerFrame()), u32(1)});
    }
    const Bytes common = join({start, u16(sound.channels), u16(sound.version == 0 ? sound.bits : 16),
        u16(sound.version == 0 ? 0 : 0xFFFF), u16(0), u32(sound.rate << 16)});
    if (sound.version == 0) return atom(sound.format, {common});
    const Bytes wave =
        atom("wave", {atom("frma", {text(sound.format)}), atom("enda", {u16(sound.littleEndian)}), atom(zeros(4), {})});
    // "sowt" and "twos" tell the byte order by their names, and "raw " has single bytes. Other
    // formats need the "enda" atom inside "wave" for it.
    const bool hasWave = sound.format != "sowt" && sound.format != "twos" && sound.format != "raw ";
    return atom(sound.format,
        {common, u32(1), u32(sound.bits / 8), u32(sound.bytesPerFrame()), u32(2), hasWave ? wave : Bytes()});
}

Bytes motionTag(const MotionTrack& motion)
{
    return text(motion.stream == "gyroscope" ? "mogy" : "moac");
}

// The tag serves as the type of the key atom here and again in front of each sample's numbers in
// motionSamples. Readers match the two, so both have to come from motionTag.
Bytes motionEntry(const MotionTrack& motion)
{
    const Bytes name = text("com.corvantine.motiondata." + motion.stream);
    const Bytes key = atom(motionTag(motion), {atom("keyd", {text("fiel"), name}), atom("dtyp", {u32(1), name})});
    return atom("mebx", {zeros(6), u16(1), atom("keys", {key}),
                            motion.tellsFloats ? atom("flps", {u32(motion.floatsPerSample)}) : Bytes()});
}

// Each sample is a small atom of its own: with three floats it has 8 + 4 * 3 = 20 bytes. addMotion
// states the same size in the sample table, so the two have to change together.
Bytes motionSamples(const MotionTrack& motion, uint32_t count)
{
    Bytes samples;
    for (uint32_t sample = 0; sample < count; ++sample) {
        const Bytes header = join({u32(8 + 4 * motion.floatsPerSample), motionTag(motion)});
        samples.insert(samples.end(), header.begin(), header.end());
        for (uint32_t axis = 0; axis < motion.floatsPerSample; ++axis) {
            const Bytes value = f32(motionValue(motion, sample, axis));
            samples.insert(samples.end(), value.rbegin(), value.rend()); // little-endian, unlike the header
        }
    }
    return samples;
}

// Puts chunks into the file, each at the next aligned place.
class MediaWriter {
public:
    MediaWriter(std::ofstream& file, uint64_t start, uint64_t alignment) : file(file), end(start), alignment(alignment)
    {
    }

    // Has to come before the first add() for a track, which counts its samples in the newest
    // chunk. The bytes skipped for the alignment are never written and read as zeros.
    void startChunk(Track& track)
    {
        end = roundUp(end, alignment);
        track.chunkOffsets.push_back(end);
        track.chunkSamples.push_back(0);
    }

    // Writes anywhere and leaves `end` alone, so that headers can be filled in after the media.
    void write(uint64_t offset, const Bytes& bytes)
    {
        file.seekp(std::streamoff(offset));
        file.write(reinterpret_cast<const char*>(bytes.data()), std::streamsize(bytes.size()));
    }

    void add(Track& track, const Bytes& samples, uint32_t count)
    {
        write(end, samples);
        end += samples.size();
        track.chunkSamples.back() += count;
    }

    std::ofstream& file;
    // The place after the last sample. It may be moved forward from outside to leave a hole.
    uint64_t end;
    uint64_t alignment;
};

struct PartFrames {
    std::vector<uint32_t> numbers;   // in the clip
    std::vector<uint32_t> durations; // in frames of the part
    uint32_t firstTime = 0;
    uint32_t count = 0; // with the dropped ones
};

// Deals the frames out in turn: with two parts, the second gets 1, 3, 5 and so on. With one part,
// six frames and 0 and 3 dropped, the numbers are 1, 2, 4, 5, the durations 1, 2, 1, 1,
// `firstTime` is 1 and `count` is 6. Frames dropped before the first kept one have nothing to
// lengthen, so they go into `firstTime`.
PartFrames framesOfPart(const ClipSettings& clip, uint32_t part)
{
    PartFrames frames;
    for (uint32_t number = part; number < clip.frames; number += clip.parts, ++frames.count) {
        if (!clip.droppedFrames.contains(number)) {
            if (frames.numbers.empty()) frames.firstTime = frames.count;
            frames.numbers.push_back(number);
            frames.durations.push_back(0);
        }
        if (!frames.numbers.empty()) ++frames.durations.back(); // a dropped frame lengthens the one before it
    }
    return frames;
}

Bytes clipMetadata(const ClipSettings& clip, uint32_t part)
{
    // The rate of the whole clip, not of one part, with 16 bits after the point. One part with
    // 24000 / 1001 frames a second gives 1571293 after rounding.
    const auto frameRate = uint32_t(clip.parts * clip.timeScale * 65536.0 / clip.frameDuration + 0.5);
    std::vector<MetadataItem> items{textItem("camera_type", "Corvantine Camera 29"), u16Item("viewing_cvngen", 5),
        floatItem("analog_gain", 1), u32Item("multicard_volume_number", part + 1),
        u32Item("multicard_volume_count", clip.parts), u32Item("format_frame_rate", frameRate),
        textItem("viewing_gamma", "Corvantine Video"), textItem("viewing_gamut", "Corvantine")};
    for (const MetadataItem& item : clip.metadata) {
        // An item with a known key takes the old one's place, so the order stays and no key comes
        // twice.
        const auto known = std::ranges::find(items, item.key, &MetadataItem::key);
        if (known != items.end())
            *known = item;
        else
            items.push_back(item);
    }
    // Comes after the merge, so a key in `withoutMetadata` is missing even if `metadata` sets it.
    std::erase_if(items, [&](const MetadataItem& item) { return clip.withoutMetadata.contains(item.key); });

    std::vector<Bytes> keys{zeros(4), u32(items.size())};
    std::vector<Bytes> values;
    for (size_t i = 0; i < items.size(); ++i) {
        keys.push_back(atom("mdta", {text(items[i].key)}));
        // The type of a value's atom is not a text but the number of its key, counted from 1. Keys
        // and values must therefore stay in the same order.
        values.push_back(atom(u32(i + 1), {atom("data", {u32(items[i].type), zeros(4), items[i].value})}));
    }
    return atom("meta", {atom("hdlr", {zeros(8), text("mdta"), zeros(12)}), atom("keys", keys), atom("ilst", values)});
}

Bytes movieAtom(const ClipSettings& clip, const std::vector<Track>& tracks, const Bytes& metadata)
{
    const MovieTime time{clip.movieTimeScale != 0 ? clip.movieTimeScale : clip.timeScale};
    uint64_t duration = 0;
    uint32_t timecodeId = 0;
    // Looks for the timecode before any track is written, because the video comes first and has to
    // refer to an id further back. Track ids are positions counted from 1.
    for (size_t i = 0; i < tracks.size(); ++i) {
        duration = std::max(duration, time.of(tracks[i], false));
        if (tracks[i].handler == "tmcd") timecodeId = uint32_t(i + 1);
    }
    std::vector<Bytes> atoms{
        atom("mvhd", {zeros(4), creationTime, creationTime, u32(time.scale), u32(duration), u32(0x10000), u16(0x100),
                         zeros(10), unityMatrix, zeros(24), u32(tracks.size() + 1)})};
    for (size_t i = 0; i < tracks.size(); ++i)
        atoms.push_back(trackAtom(tracks[i], uint32_t(i + 1), timecodeId, time, clip.wideOffsets));
    atoms.push_back(metadata);
    return atom("moov", atoms);
}

// Takes 16 bytes in both forms, so the media can be written before its size is known. Up to 32
// bits, an empty "wide" atom fills the first eight and the size counts from behind it: 0 to 4096
// gives 4088. Beyond that, the size 1 announces a 64-bit size after the type.
Bytes mediaHeader(uint64_t start, uint64_t end)
{
    if (end - start - 8 <= 0xFFFFFFFF) return join({atom("wide", {}), u32(end - start - 8), text("mdat")});
    return join({u32(1), text("mdat"), u64(end - start)});
}

// The track has a single sample, the number of the first frame, which lasts for the whole part.
// The frames per second are rounded up to a whole number, so 24000 / 1001 gives 24. Flag 2 lets
// the count wrap after 24 hours, and flag 1 stands for drop frame.
Track addTimecode(const ClipSettings& clip, uint32_t frameCount, MediaWriter& media)
{
    Track track{.handler = "tmcd", .timeScale = clip.timeScale, .height = 20, .sampleSizes = {4}};
    const auto framesPerSecond = uint32_t(divideUp(clip.timeScale, clip.frameDuration));
    track.description = atom("tmcd", {zeros(6), u16(1), zeros(4), u32(clip.dropFrame ? 3 : 2), u32(clip.timeScale),
                                         u32(clip.frameDuration), u8(framesPerSecond), u8(0)});
    track.durations = {{1, frameCount * clip.frameDuration}};
    media.startChunk(track);
    media.add(track, u32(clip.startFrame), 1);
    return track;
}

// Adds the sound that is still missing up to the end of a frame.
void addSound(const ClipSettings& clip, const SoundTrack& sound, Track& track, uint32_t frameEnd, MediaWriter& media)
{
    // Counts from the start of the clip each time, so rounding errors don't add up. At 48000 Hz
    // and 1001 / 24000 seconds a frame, the sound for 8 frames ends at 16016.
    const uint64_t end = uint64_t(sound.rate) * clip.frameDuration * frameEnd / clip.timeScale;
    // The delay counts as present because the track shows it as empty time. If it reaches beyond
    // `frameEnd`, nothing is added yet, not even an empty chunk.
    const uint64_t present = sound.delay + track.sampleCount;
    if (end <= present) return;
    const auto count = uint32_t(end - present);
    media.startChunk(track);
    media.add(track, soundBytes(sound, track.sampleCount, count), count);
    track.sampleCount += count;
    track.durations = {{track.sampleCount, 1}};
}

// Returns the video track, followed by the sound tracks. In the file, the sound of a chunk of frames comes right after
// it.
std::vector<Track> addFrames(
    const ClipSettings& clip, const PartFrames& frames, const std::vector<SoundTrack>& sound, MediaWriter& media)
{
    std::vector<Track> tracks{{.handler = "vide",
        .description = videoEntry(clip),
        .timeScale = clip.timeScale,
        .width = clip.width,
        .height = clip.height,
        .emptyDuration = frames.firstTime * clip.frameDuration,
        .compositionOffsets = clip.compositionOffsets,
        .syncSamples = clip.syncSamples}};
    // In versions 0 and 1, the table gives each sample size 1, and the true size follows from the
    // description. Version 2 states the real bytes of a frame.
    for (const SoundTrack& settings : sound)
        tracks.push_back({.handler = "soun",
            .description = soundEntry(settings),
            .timeScale = settings.rate,
            .emptyDuration = settings.delay,
            .sampleSizes = {settings.version == 2 ? settings.bytesPerFrame() : 1}});

    std::vector<uint32_t> durations;
    // Starts behind the frames dropped at the beginning, so the sound also covers their time.
    uint32_t frameEnd = frames.firstTime;
    for (size_t i = 0; i < frames.numbers.size(); ++i) {
        const uint32_t number = frames.numbers[i];
        const bool isLast = i + 1 == frames.numbers.size();
        // A chunk has to lie in one piece, so the frame behind the hole begins a new one even in
        // the middle of a chunk's usual count.
        const bool followsHole = isLast && clip.holeBeforeLastFrame != 0;
        if (followsHole) media.end += clip.holeBeforeLastFrame;
        if (i % clip.framesPerChunk == 0 || followsHole) media.startChunk(tracks[0]);

        const Bytes sample =
            join({frameMetadataBlock(clip.frameMetadata ? clip.frameMetadata(number) : defaultFrameMetadata),
                clip.frame ? clip.frame(number) : placeholderFrame(clip.width, clip.height, number)});
        media.add(tracks[0], sample, 1);
        tracks[0].sampleSizes.push_back(uint32_t(sample.size()));
        durations.push_back(frames.durations[i] * clip.frameDuration);

        frameEnd += frames.durations[i];
        // With 8 frames to a chunk and 10 frames in all, sound is added after the eighth and the
        // tenth. The index is one higher on the track side because the video comes first.
        if (isLast || (i + 1) % clip.framesPerChunk == 0)
            for (size_t j = 0; j < sound.size(); ++j) addSound(clip, sound[j], tracks[j + 1], frameEnd, media);
    }
    tracks[0].durations = toRuns(durations);
    return tracks;
}

Track addMotion(const ClipSettings& clip, const MotionTrack& motion, uint32_t frameCount, MediaWriter& media)
{
    // Rounds down, so no sample begins after the video's end: 48 frames of 1001 / 24000 seconds at
    // 200 samples a second last for 400.4 samples and get 400.
    const auto count = uint32_t(uint64_t(frameCount) * clip.frameDuration * motion.rate / clip.timeScale);
    Track track{.handler = "meta",
        .description = motionEntry(motion),
        .timeScale = motion.rate,
        .sampleSizes = {8 + 4 * motion.floatsPerSample},
        .sampleCount = count,
        .durations = {{count, 1}}};
    media.startChunk(track);
    media.add(track, motionSamples(motion, count), count);
    return track;
}

void writePart(const std::filesystem::path& path, const ClipSettings& clip, uint32_t part)
{
    std::ofstream file(path, std::ios::binary | std::ios::trunc);
    // Also throws if the file could not be opened, since the stream checks its present state when
    // the exceptions are turned on.
    file.exceptions(std::ios::failbit | std::ios::badbit);

    const PartFrames frames = framesOfPart(clip, part);
    const Bytes metadata = clipMetadata(clip, part);
    // When the header comes first, we leave enough room for it and turn the rest into a free atom.
    const uint64_t mediaStart = clip.headerFirst ? 16384 + metadata.size() + frames.numbers.size() * 100 : 0;
    // Leaves space before the first chunk for the 16 bytes of the media header, which is written
    // last.
    MediaWriter media(file, mediaStart + 40, clip.alignment);

    // Only the first part has sound, timecode and motion data.
    std::vector<Track> tracks = addFrames(clip, frames, part == 0 ? clip.sound : std::vector<SoundTrack>(), media);
    if (part == 0) {
        if (clip.hasTimecode) tracks.push_back(addTimecode(clip, frames.count, media));
        for (const MotionTrack& motion : clip.motion) tracks.push_back(addMotion(clip, motion, frames.count, media));
    }

    // Must wait until all media is written, as the offsets and sizes in the tracks are complete
    // only now.
    const Bytes movie = movieAtom(clip, tracks, metadata);
    if (clip.headerFirst) {
        // The 8 bytes are the free atom's own header, which has to fit in as well. A larger movie
        // atom would run into the media header.
        if (movie.size() + 8 > mediaStart) throw std::length_error("no room for the header");
        // Only the free atom's header is written. Its size reaches up to `mediaStart`, where the
        // next atom has to begin.
        media.write(0, join({movie, u32(mediaStart - movie.size()), text("free")}));
        media.write(mediaStart, mediaHeader(mediaStart, media.end));
    } else {
        // The media atom is stretched to this aligned place, so no gap is left between the two
        // atoms.
        const uint64_t movieStart = roundUp(media.end, clip.alignment);
        media.write(movieStart, movie);
        media.write(0, mediaHeader(0, movieStart));
    }
}

} // namespace

// The number in this and the following items is the type code that clipMetadata writes in front of
// the value. It has to fit the form of the bytes, and 1 means UTF-8 text.
MetadataItem textItem(std::string key, std::string_view value)
{
    return {std::move(key), 1, text(value)};
}

MetadataItem u16Item(std::string key, uint16_t value)
{
    return {std::move(key), 76, u16(value)};
}

MetadataItem u32Item(std::string key, uint32_t value)
{
    return {std::move(key), 77, u32(value)};
}

MetadataItem floatItem(std::string key, float value)
{
    return {std::move(key), 23, f32(value)};
}

MetadataItem floatPairItem(std::string key, float first, float second)
{
    return {std::move(key), 71, join({f32(first), f32(second)})};
}

MetadataItem blobItem(std::string key, Bytes value)
{
    return {std::move(key), 22, std::move(value)};
}

// A byte depends only on its place in the whole sound, so any range can be computed without the
// rest and compared with what was read. The second term keeps the pattern from repeating every 256
// bytes: byte 0 is 0, while byte 256 is 1792 + 1, which leaves 1.
Bytes soundBytes(const SoundTrack& track, uint64_t firstFrame, uint64_t frameCount)
{
    Bytes bytes(frameCount * track.bytesPerFrame());
    const uint64_t start = firstFrame * track.bytesPerFrame();
    for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = uint8_t((start + i) * 7 + (start + i) / 251);
    return bytes;
}

float motionValue(const MotionTrack& track, uint32_t sample, uint32_t axis)
{
    return (track.stream == "gyroscope" ? 1.0f : -1.0f) * (float(sample) + 0.25f * float(axis));
}

// Makes a frame with a filled-in header but no real picture: the tile merely repeats the frame's
// number. Readers can thus tell which frame they got, but there is nothing to decode. If
// `tileBytes` is no multiple of 4, the last bytes stay 0.
Bytes placeholderFrame(uint32_t width, uint32_t height, uint32_t number, uint32_t tileBytes)
{
    constexpr size_t headerSize = 4608;
    Bytes frame(headerSize + tileBytes);
    const auto put = [&](size_t offset, const Bytes& bytes) {
        std::ranges::copy(bytes, frame.begin() + ptrdiff_t(offset));
    };
    put(0, text("zelk"));
    put(4, u32(frame.size()));
    put(8, join({u8(2), u8(28), u8(1), u8(1), u16(width), u16(height), u16(height)})); // one tile
    put(64, u16(width));
    put(128, u32(headerSize));
    for (size_t i = 0; i < 96; ++i) put(4224 + 2 * i, u16(32)); // quantisation
    for (size_t i = headerSize; i + 4 <= frame.size(); i += 4) put(i, u32(number));
    return frame;
}

Bytes frameMetadataBlock(const ZelkMetadataPerFrameRecord& record)
{
    // Writes all 24 bytes of the field, including those behind the end of the text, so each such
    // atom has the same size.
    const auto string = [](const char(&value)[24]) { return Bytes(value, value + 24); };
    // Keeps the bits of a negative number, so a tint of -15 is written as 0xFFF1.
    const auto s16 = [](int16_t value) { return u16(uint16_t(value)); };
    const Bytes items = join({
        atom("srte", {u32(record.sensorRate[0]), u32(record.sensorRate[1])}),
        atom("shtv", {string(record.shutterValue)}),
        atom("innd", {f32(record.internalNd)}),
        atom("agpf", {f32(record.analogGain)}),
        atom("asct", {u32(record.asShotKelvin)}),
        atom("asti", {s16(record.asShotTint)}),
        atom("aptr", {string(record.aperture)}),
        atom("expo", {f32(record.exposure)}),
        atom("fcln", {string(record.focalLength)}),
        atom("dsnc", {string(record.distance)}),
        atom("isoe", {u32(record.iso)}),
        atom("wkel", {u32(record.whiteBalanceKelvin)}),
        atom("wtin", {s16(record.whiteBalanceTint)}),
        atom("skip", {zeros(4)}),
    });
    return atom("cvnf", {items});
}

void writeClip(const std::filesystem::path& path, const ClipSettings& settings)
{
    // Goes through nine names even for fewer parts and removes the rest, so no part of an earlier,
    // longer clip stays beside the new one. Parts beyond the ninth are not written.
    for (uint32_t part = 0; part < 9; ++part) {
        std::filesystem::path partPath = path;
        // The number goes behind the whole name, extension included: after clip.mov comes
        // clip.mov2.
        if (part != 0) partPath += std::to_string(part + 1);
        if (part < settings.parts)
            writePart(partPath, settings, part);
        else
            std::filesystem::remove(partPath);
    }
}

Bytes readFile(const std::filesystem::path& path)
{
    std::ifstream file(path, std::ios::binary);
    if (!file) throw std::runtime_error("cannot read " + path.string());
    return {std::istreambuf_iterator<char>(file), {}};
}

void writeFile(const std::filesystem::path& path, const Bytes& bytes)
{
    // Overwrite an old file without emptying it first, since that would wait for the disk.
    std::ofstream file(path, std::ios::binary | (std::filesystem::exists(path) ? std::ios::in : std::ios::trunc));
    file.write(reinterpret_cast<const char*>(bytes.data()), std::streamsize(bytes.size()));
    // The flush must come before the file is cut to size. The cut is needed because an old file
    // keeps its content, and a longer one would leave its tail behind the new bytes.
    if (!file.flush()) throw std::runtime_error("cannot write " + path.string());
    std::filesystem::resize_file(path, bytes.size());
}

// Returns where the atom's size field lies, not its content. A step is a four-letter type, which
// may be followed by any one character and the number of equal atoms to skip, so moov/trak:1 leads
// to the second track.
size_t findAtom(const Bytes& file, std::string_view path)
{
    const std::string wholePath(path);
    const auto read32 = [&](size_t offset) {
        return size_t(file.at(offset)) << 24 | file.at(offset + 1) << 16 | file.at(offset + 2) << 8 |
               file.at(offset + 3);
    };
    size_t offset = 0;
    size_t end = file.size();
    for (;;) {
        const std::string_view step = path.substr(0, path.find('/'));
        size_t toSkip = step.size() > 5 ? size_t(std::stoul(std::string(step.substr(5)))) : 0;
        for (;; offset += read32(offset)) {
            // A size below 8 can't be stepped over, and 0 would keep the loop in place for ever.
            // The search also ends at a media atom with a 64-bit size, as that has a 1 here.
            if (offset >= end || read32(offset) < 8) throw std::out_of_range("no atom " + wholePath);
            // Only atoms of the right type lower the count, since the comparison comes first.
            if (std::equal(step.begin(), step.begin() + 4, file.begin() + ptrdiff_t(offset) + 4) && toSkip-- == 0)
                break;
        }
        if (step.size() == path.size()) return offset;
        path.remove_prefix(step.size() + 1);
        end = offset + read32(offset);
        // Enters the atom right behind its 8-byte header, so a step can only lead into atoms whose
        // children begin there.
        offset += 8;
    }
}

namespace {

// Only replaces bytes and never lengthens the file. A range that reaches beyond the end throws and
// changes nothing.
void put(Bytes& file, size_t offset, const Bytes& bytes)
{
    if (offset + bytes.size() > file.size()) throw std::out_of_range("beyond the file");
    std::ranges::copy(bytes, file.begin() + ptrdiff_t(offset));
}

} // namespace

void put16(Bytes& file, size_t offset, uint16_t value)
{
    put(file, offset, u16(value));
}

void put32(Bytes& file, size_t offset, uint32_t value)
{
    put(file, offset, u32(value));
}

void put64(Bytes& file, size_t offset, uint64_t value)
{
    put(file, offset, u64(value));
}

// The same file and seed give the same damage, so a failure can be repeated. Nine of ten places
// lie in the movie atom, where the structure is, and the rest anywhere. The file needs a "moov"
// atom that findAtom can reach.
Bytes damageFile(Bytes file, uint32_t seed)
{
    constexpr uint32_t extremes[] = {0, 1, 2, 7, 8, 9, 16, 255, 0x7FFFFFFF, 0x80000000, 0xFFFFFFF8, 0xFFFFFFFF};
    std::mt19937 random(seed);
    // Gives 0 for an empty range instead of dividing by zero.
    const auto below = [&](size_t end) { return size_t(random() % std::max<size_t>(end, 1)); };
    const size_t movie = findAtom(file, "moov");
    // Uses only the lower two bytes of the size, so a movie atom below 64 KiB is covered whole.
    const size_t movieEnd = std::min(file.size(), movie + size_t(file[movie + 2]) * 256 + file[movie + 3]);
    if (below(20) == 0) file.resize(below(file.size()));
    for (size_t count = 1 + below(6); count != 0; --count) {
        const size_t place = below(10) == 0 ? below(file.size()) : movie + below(movieEnd - movie);
        const size_t from = movie + below(movieEnd - movie);
        // Every change below touches fewer than 64 bytes, and the copy reads 64. The check is
        // needed because the file may just have been cut inside the movie atom or before it. A
        // skipped change is not made up for, so the file can also come back as it was.
        if (std::max(place, from) + 64 > file.size()) continue;
        switch (below(5)) {
        case 0:
            file[place] = uint8_t(random());
            break;
        case 1:
            put32(file, place, extremes[below(std::size(extremes))]);
            break;
        case 2:
            // Writes a number between 0 and twice the file's size to an aligned place, so that it
            // can pass for an offset within the file or just beyond it.
            put32(file, place / 4 * 4, uint32_t(below(2 * file.size())));
            break;
        case 3:
            // Copies by way of a temporary, since the two ranges may overlap. Between 4 and 63
            // bytes are moved.
            std::copy_n(Bytes(&file[from], &file[from] + 64).begin(), 4 + below(60), &file[place]);
            break;
        case 4:
            file[place] = uint8_t(file[place] + (below(2) ? 1 : -1));
            break;
        }
    }
    return file;
}

} // namespace zelk::test
