// Parses a "trak" atom. For each level of atoms, a table of rules says how to parse those that matter.

#include "container/qtmovie/reader_track.h"

#include "container/qtmovie/bytes.h"
#include "platform/numbers.h"

#include <algorithm>
#include <bit>

namespace CVNQTMovie {
namespace {

constexpr uint64_t longestKeyText = 256;
constexpr uint32_t acceptedWellKnownTypes[] = {
    1, 2, 3, 4, 5, 13, 14, 21, 22, 23, 24, 27, 28, 65, 66, 67, 70, 71, 72, 74, 75, 76, 77, 78, 79};

struct UnfinishedTrack {
    ReaderTrack track;
    uint32_t displayWidth = unsetField; // 16.16
};

struct Rule {
    uint32_t type;
    void (*parse)(const AtomCursor& atom, UnfinishedTrack& unfinished);
};

template <const auto& rules>
void parseLevel(const AtomCursor& parent, UnfinishedTrack& unfinished)
{
    for (AtomCursor atom = parent.firstChild(); atom; atom.next()) {
        const auto rule = std::ranges::find(rules, atom.type(), &Rule::type);
        if (rule != std::end(rules)) rule->parse(atom, unfinished);
    }
}

// A table begins with its version, flags and entry count.
constexpr uint64_t tableHeaderSize = 8;

uint32_t readEntryCount(const AtomCursor& atom, uint64_t entrySize)
{
    const uint32_t count = atom.readNumber(4);
    if (count > (atom.payloadSize() - tableHeaderSize) / entrySize) refuse("Incomplete atom, corrupt file?");
    return count;
}

template <SampleTable ReaderTrack::*table, bool wide>
void parseTable(const AtomCursor& atom, UnfinishedTrack& unfinished)
{
    const uint32_t count = readEntryCount(atom, wide ? 8 : 4);
    unfinished.track.*table = {atom.buffer(), atom.payloadOffset() + tableHeaderSize, count, wide};
}

template <RunCursor ReaderTrack::*cursor, const RunKind& kind>
void parseRuns(const AtomCursor& atom, UnfinishedTrack& unfinished)
{
    const uint32_t count = readEntryCount(atom, kind.fieldCount * 4);
    unfinished.track.*cursor = {atom.buffer(), atom.payloadOffset() + tableHeaderSize, count, kind};
}

void parseSampleSizes(const AtomCursor& atom, UnfinishedTrack& unfinished)
{
    constexpr uint64_t headerSize = 12;
    ReaderTrack& track = unfinished.track;
    track.fixedSampleSize = atom.readNumber(4);
    track.sampleCount = atom.readNumber(8);
    if (track.fixedSampleSize != 0) return;
    if (track.sampleCount != unsetField && track.sampleCount > (atom.payloadSize() - headerSize) / 4)
        refuse("Incomplete atom, corrupt file?");
    track.sampleSizes = {atom.buffer(), atom.payloadOffset() + headerSize, track.sampleCount};
}

// Remembers where the entry's extension atoms are: they reach from this position in the entry to its end.
void setExtensions(const AtomCursor& atom, uint64_t position, ReaderTrack& track)
{
    const uint32_t entrySize = atom.readNumber(tableHeaderSize);
    track.extensionOffset = atom.payloadOffset() + tableHeaderSize + position;
    const bool fits = entrySize >= position && entrySize <= atom.payloadSize() - tableHeaderSize;
    track.extensionSize = fits ? entrySize - position : 0;
}

VideoDescription parseVideo(const AtomCursor& atom, ReaderTrack& track)
{
    VideoDescription video;
    atom.readPayload(video.entry.data(), video.entry.size(), tableHeaderSize);
    video.width = loadBigEndian<uint16_t>(&video.entry[32]);
    video.height = loadBigEndian<uint16_t>(&video.entry[34]);
    setExtensions(atom, video.entry.size(), track);
    return video;
}

// Samples are big-endian unless an atom in the extensions says otherwise.
bool isWaveLittleEndian(const AtomCursor& atom, const ReaderTrack& track)
{
    AtomCursor wave(atom.buffer(), track.extensionOffset, track.extensionSize);
    if (!wave.findChild(code("wave"))) return false;
    AtomCursor order = wave.firstChild();
    if (!order.findChild(code("enda")) || order.payloadSize() != 2) return false;
    uint16_t littleEndian;
    order.readPayload(&littleEndian, 2);
    return littleEndian != 0;
}

struct SoundFormat {
    uint32_t entryVersion;
    uint32_t entryFormat;
    uint32_t bitsPerSample; // 0: any
    uint32_t format;
    enum { Big, Little, AsWaveSays } order;
};
constexpr SoundFormat soundFormats[] = {
    {0, code("raw "), 0, unsignedPcm, SoundFormat::Little},
    {0, code("sowt"), 0, signedPcm, SoundFormat::Little},
    {0, code("twos"), 0, signedPcm, SoundFormat::Big},
    {1, code("raw "), 16, unsignedPcm, SoundFormat::Little},
    {1, code("sowt"), 0, signedPcm, SoundFormat::Little},
    {1, code("twos"), 0, signedPcm, SoundFormat::Big},
    {1, code("in24"), 24, signedPcm, SoundFormat::AsWaveSays},
    {1, code("in32"), 32, signedPcm, SoundFormat::AsWaveSays},
    {1, code("fl32"), 0, floatPcm, SoundFormat::AsWaveSays},
    {1, code("fl64"), 0, floatPcm, SoundFormat::AsWaveSays},
};

SoundDescription parseSound(const AtomCursor& atom, ReaderTrack& track)
{
    SoundDescription sound;
    const auto field = [&](uint64_t position) { return loadBigEndian<uint32_t>(&sound.entry[position]); };
    const auto shortField = [&](uint64_t position) { return loadBigEndian<uint16_t>(&sound.entry[position]); };

    atom.readPayload(sound.entry.data(), soundEntrySizes[0], tableHeaderSize);
    sound.entryVersion = shortField(16);
    if (sound.entryVersion >= soundEntrySizes.size()) refuse("Unsupported sound desc, file unsupported");
    const uint64_t entrySize = soundEntrySizes[sound.entryVersion];
    atom.readPayload(sound.entry.data(), entrySize, tableHeaderSize);
    setExtensions(atom, entrySize, track);
    track.soundFormat = field(4);

    if (sound.entryVersion == 2) {
        const uint32_t flags = field(60);
        sound.channels = field(48);
        sound.sampleRate =
            zelk::truncateToInteger<uint32_t>(std::bit_cast<double>(loadBigEndian<uint64_t>(&sound.entry[40])));
        sound.bitsPerSample = field(56);
        if (track.soundFormat == signedPcm) {
            track.soundFormat = flags & SoundFlags::Float    ? floatPcm
                                : flags & SoundFlags::Signed ? signedPcm
                                                             : unsignedPcm;
            sound.littleEndian = !(flags & SoundFlags::BigEndian);
        }
        return sound;
    }

    sound.channels = shortField(24);
    sound.bitsPerSample = shortField(26);
    sound.sampleRate = shortField(32);
    if (sound.entryVersion == 1 && sound.channels != 0 && field(44) != 0)
        sound.bitsPerSample = uint32_t(uint64_t(field(44)) * 8 / sound.channels);
    const auto known = std::ranges::find_if(soundFormats, [&](const SoundFormat& row) {
        return row.entryVersion == sound.entryVersion && row.entryFormat == track.soundFormat &&
               (row.bitsPerSample == 0 || row.bitsPerSample == sound.bitsPerSample);
    });
    if (known != std::end(soundFormats)) {
        track.soundFormat = known->format;
        sound.littleEndian = known->order == SoundFormat::AsWaveSays ? isWaveLittleEndian(atom, track)
                                                                     : known->order == SoundFormat::Little;
    }
    return sound;
}

TimecodeDescription parseTimecode(const AtomCursor& atom, ReaderTrack&)
{
    TimecodeDescription timecode;
    atom.readPayload(timecode.entry.data(), timecode.entry.size(), tableHeaderSize);
    return timecode;
}

std::string readText(const AtomCursor& atom, uint64_t position, const char* tooLong)
{
    if (atom.payloadSize() - position > longestKeyText) refuse(tooLong);
    std::string text(atom.payloadSize() - position, '\0');
    if (!text.empty()) atom.readPayload(text.data(), text.size(), position);
    return text;
}

[[noreturn]] void refuseNumber(const char* reason, uint32_t number)
{
    refuse((std::string(reason) + " (" + std::to_string(number) + ")").c_str());
}

MetadataKeyDescriptor parseMetadataKey(const AtomCursor& keyAtom)
{
    MetadataKeyDescriptor key;
    key.localKeyId = keyAtom.type();
    for (AtomCursor atom = keyAtom.firstChild(); atom; atom.next()) {
        if (atom.type() == code("keyd")) {
            key.keyNamespace = atom.readNumber(0);
            if (key.keyNamespace != code("fiel") && key.keyNamespace != code("mdat"))
                refuseNumber("Unsupported timed metadata key namespace", key.keyNamespace);
            key.keyValue = readText(atom, 4, "Maximum key value array size exceeded - the file may be corrupt");
        } else if (atom.type() == code("dtyp")) {
            key.datatypeNamespace = atom.readNumber(0);
            if (key.datatypeNamespace > 1)
                refuseNumber("Unsupported timed metadata datatype namespace", key.datatypeNamespace);
            if (key.datatypeNamespace == 1) {
                key.datatype = readText(atom, 4, "Maximum datatype array size exceeded - the file may be corrupt");
            } else {
                key.wellKnownType = atom.readNumber(4);
                if (!std::ranges::binary_search(acceptedWellKnownTypes, key.wellKnownType))
                    refuseNumber("Unsupported timed metadata well-known type", key.wellKnownType);
            }
        }
    }
    return key;
}

TimedMetadataDescription parseTimedMetadata(const AtomCursor& atom, ReaderTrack& track)
{
    constexpr uint64_t entryHeaderSize = 16;
    uint8_t header[entryHeaderSize];
    atom.readPayload(header, entryHeaderSize, tableHeaderSize);
    TimedMetadataDescription description;
    description.dataReferenceIndex = loadBigEndian<uint16_t>(&header[14]);
    setExtensions(atom, entryHeaderSize, track);
    AtomCursor keys(atom.buffer(), track.extensionOffset, track.extensionSize);
    if (keys.findChild(code("keys"))) {
        for (AtomCursor key = keys.firstChild(); key; key.next()) description.keys.push_back(parseMetadataKey(key));
        setExtensions(atom, keys.payloadOffset() + keys.payloadSize() - atom.payloadOffset() - tableHeaderSize, track);
    }
    return description;
}

template <auto parse>
void describe(const AtomCursor& atom, UnfinishedTrack& unfinished)
{
    unfinished.track.description.emplace().media = parse(atom, unfinished.track);
}

// Indexed by the track type, which the "hdlr" atom has to tell first.
constexpr decltype(Rule::parse) descriptionParsers[] = {
    describe<parseVideo>, describe<parseSound>, describe<parseTimecode>, describe<parseTimedMetadata>};

void parseDescription(const AtomCursor& atom, UnfinishedTrack& unfinished)
{
    if (atom.readNumber(4) != 1) refuse("Only support 1 sample entry, file unsupported");
    const auto type = size_t(unfinished.track.type);
    if (type < std::size(descriptionParsers)) descriptionParsers[type](atom, unfinished);
}

constexpr Rule sampleTableRules[] = {
    {code("stsd"), parseDescription},
    {code("stts"), parseRuns<&ReaderTrack::timeToSample, timeToSampleRuns>},
    {code("stsc"), parseRuns<&ReaderTrack::sampleToChunk, sampleToChunkRuns>},
    {code("stsz"), parseSampleSizes},
    {code("stco"), parseTable<&ReaderTrack::chunkOffsets, false>},
    {code("co64"), parseTable<&ReaderTrack::chunkOffsets, true>},
    {code("ctts"), parseRuns<&ReaderTrack::compositionOffsets, compositionOffsetRuns>},
    {code("stss"), parseTable<&ReaderTrack::syncSamples, false>},
};

constexpr Rule mediaInformationRules[] = {
    {code("stbl"), parseLevel<sampleTableRules>},
};

void parseHandler(const AtomCursor& atom, UnfinishedTrack& unfinished)
{
    constexpr uint32_t subtypes[] = {code("vide"), code("soun"), code("tmcd"), code("meta")};
    uint8_t handler[24];
    atom.readPayload(handler, sizeof handler);
    const auto known = std::ranges::find(subtypes, loadBigEndian<uint32_t>(&handler[8]));
    if (known != std::end(subtypes)) unfinished.track.type = TrackType(known - subtypes);
}

void parseMediaHeader(const AtomCursor& atom, UnfinishedTrack& unfinished)
{
    uint8_t header[24];
    atom.readPayload(header, sizeof header);
    unfinished.track.timeScale = loadBigEndian<uint32_t>(&header[12]);
}

constexpr Rule mediaRules[] = {
    {code("hdlr"), parseHandler},
    {code("mdhd"), parseMediaHeader},
    {code("minf"), parseLevel<mediaInformationRules>},
};

constexpr Rule editRules[] = {
    {code("elst"), parseRuns<&ReaderTrack::edits, editRuns>},
};

void parseTrackHeader(const AtomCursor& atom, UnfinishedTrack& unfinished)
{
    uint8_t header[84];
    atom.readPayload(header, sizeof header);
    unfinished.track.duration = loadBigEndian<uint32_t>(&header[20]);
    unfinished.displayWidth = loadBigEndian<uint32_t>(&header[76]);
}

void parseReferences(const AtomCursor& atom, UnfinishedTrack&)
{
    uint8_t firstReference[12];
    atom.readPayload(firstReference, sizeof firstReference);
}

constexpr Rule trackRules[] = {
    {code("tkhd"), parseTrackHeader},
    {code("edts"), parseLevel<editRules>},
    {code("tref"), parseReferences},
    {code("mdia"), parseLevel<mediaRules>},
};

} // namespace

std::optional<ReaderTrack> parseTrack(const AtomCursor& trak)
{
    UnfinishedTrack unfinished;
    parseLevel<trackRules>(trak, unfinished);

    ReaderTrack& track = unfinished.track;
    if (track.type == TrackType::Unknown || !track.chunkOffsets || !track.timeToSample) return std::nullopt;
    if (track.duration == unsetField || track.timeScale == unsetField || track.sampleCount == unsetField)
        return std::nullopt;
    if (track.timeScale == 0) return std::nullopt; // everything divides by it
    if (!track.description) return track.type == TrackType::TimedMetadata ? std::optional(track) : std::nullopt;

    track.description->timeScale = track.timeScale;
    if (auto* timecode = std::get_if<TimecodeDescription>(&track.description->media)) {
        if (unfinished.displayWidth == unsetField) return std::nullopt;
        timecode->displayWidth = unfinished.displayWidth >> 16;
    }
    if (auto* video = std::get_if<VideoDescription>(&track.description->media))
        video->hasCompositionOffsets = bool(track.compositionOffsets);
    return track;
}

} // namespace CVNQTMovie
