// Parses a "trak" atom, with a function for each level of atoms in it.

#include "container/qtmovie/reader_track.h"

#include "container/qtmovie/bytes.h"
#include "platform/numbers.h"

#include <algorithm>
#include <bit>

namespace CVNQTMovie {
namespace {

constexpr uint64_t longestKeyText = 256;
// Keep this sorted: parseMetadataKey() looks it up with a binary search.
constexpr uint32_t acceptedWellKnownTypes[] = {
    1, 2, 3, 4, 5, 13, 14, 21, 22, 23, 24, 27, 28, 65, 66, 67, 70, 71, 72, 74, 75, 76, 77, 78, 79};

// A table begins with its version, flags and entry count.
constexpr uint64_t tableHeaderSize = 8;

// Dividing avoids a product that could overflow. A payload of 28 bytes has room for (28 - 8) / 8 =
// 2 entries of 8 bytes, so a count of 3 is refused.
uint32_t readEntryCount(const AtomCursor& atom, uint64_t entrySize)
{
    const uint32_t count = atom.readNumber(4);
    if (count > (atom.payloadSize() - tableHeaderSize) / entrySize) refuse("Incomplete atom, corrupt file?");
    return count;
}

// Reads the count but none of the entries: the table keeps the buffer and their offset instead.
// The last field tells 64-bit entries, as in "co64", from 32-bit ones.
SampleTable parseTable(const AtomCursor& atom, uint64_t entrySize)
{
    return {atom.buffer(), atom.payloadOffset() + tableHeaderSize, readEntryCount(atom, entrySize), entrySize == 8};
}

RunCursor parseRuns(const AtomCursor& atom, const RunKind& kind)
{
    return {atom.buffer(), atom.payloadOffset() + tableHeaderSize, readEntryCount(atom, kind.fieldCount * 4), kind};
}

// A fixed size other than 0 holds for every sample, and no table of sizes is set up. Otherwise the
// count is checked against the payload: 32 bytes allow (32 - 12) / 4 = 5 sizes.
void parseSampleSizes(const AtomCursor& atom, ReaderTrack& track)
{
    constexpr uint64_t headerSize = 12;
    track.fixedSampleSize = atom.readNumber(4);
    track.sampleCount = atom.readNumber(8);
    if (track.fixedSampleSize != 0) return;
    // A count equal to unsetField isn't refused here; parseTrack() drops such a track later.
    if (track.sampleCount != unsetField && track.sampleCount > (atom.payloadSize() - headerSize) / 4)
        refuse("Incomplete atom, corrupt file?");
    track.sampleSizes = {atom.buffer(), atom.payloadOffset() + headerSize, track.sampleCount};
}

// Remembers where the entry's extension atoms are: they reach from this position in the entry to its end.
void setExtensions(const AtomCursor& atom, uint64_t position, ReaderTrack& track)
{
    // The entry begins with its size, right behind the table header. A timed metadata entry of 100
    // bytes, whose fixed part is 16, leaves 84 bytes of extensions from payload byte 24 on. A size
    // that is too small or leads past the atom isn't refused but gives no extensions.
    const uint32_t entrySize = atom.readNumber(tableHeaderSize);
    track.extensionOffset = atom.payloadOffset() + tableHeaderSize + position;
    const bool fits = entrySize >= position && entrySize <= atom.payloadSize() - tableHeaderSize;
    track.extensionSize = fits ? entrySize - position : 0;
}

// Positions in the entry count from its own size field, so byte 32 of the entry is byte 40 of the
// payload.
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
    // The size must be exactly that of the variable read below. Its value isn't converted from
    // big-endian, which makes no difference to a test for 0.
    if (!order.findChild(code("enda")) || order.payloadSize() != 2) return false;
    uint16_t littleEndian;
    order.readPayload(&littleEndian, 2);
    return littleEndian != 0;
}

// One way in which a sound entry can store PCM. parseSound() compares the first three fields and
// takes the format and byte order from the first row that fits.
struct SoundFormat {
    uint32_t entryVersion;
    uint32_t entryFormat;
    uint32_t bitsPerSample; // 0: any
    uint32_t format;
    enum { Big, Little, AsWaveSays } order;
};
// Version 2 has no rows because parseSound() settles it from the flags. An entry that no row fits
// keeps its own format code, for example "raw " in version 1 with 8 bits.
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

    // The entry is read twice: the version 0 form is enough to learn the version at byte 16, which
    // then gives the full size. Unknown versions are refused before they can index the table of
    // sizes.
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
        // In version 2 this one code covers every kind of PCM, and the flags tell which. Float is
        // tested first, so it wins over Signed. Any other code is kept, and the byte order stays
        // at its default.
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
    // Only the whole part of the 16.16 rate is read: 0xAC440000 gives 0xAC44, or 44100.
    sound.sampleRate = shortField(32);
    // Version 1 gives the bytes of one frame of all channels at byte 44: 6 bytes for 2 channels
    // are 6 * 8 / 2 = 24 bits, whatever the field at byte 26 says. This must come before the
    // lookup, since some rows ask for a certain number of bits. The product is taken in 64 bits so
    // that it can't overflow.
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

TimecodeDescription parseTimecode(const AtomCursor& atom)
{
    TimecodeDescription timecode;
    atom.readPayload(timecode.entry.data(), timecode.entry.size(), tableHeaderSize);
    return timecode;
}

std::string readText(const AtomCursor& atom, uint64_t position, const char* tooLong)
{
    // An atom that ends before position is refused here, too: 2 - 4 wraps to a huge unsigned
    // number. Exactly 256 bytes are still accepted.
    if (atom.payloadSize() - position > longestKeyText) refuse(tooLong);
    std::string text(atom.payloadSize() - position, '\0');
    if (!text.empty()) atom.readPayload(text.data(), text.size(), position);
    return text;
}

[[noreturn]] void refuseNumber(const char* reason, uint32_t number)
{
    refuse((std::string(reason) + " (" + std::to_string(number) + ")").c_str());
}

// The atom's type is the key's id, not a fixed code. Its children may come in any order, and
// unknown ones are skipped; a missing one leaves the defaults of the descriptor.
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
            // Namespace 1 gives the type as text, namespace 0 as a number that has to be in
            // acceptedWellKnownTypes.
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
        // The extensions are set anew so that they begin behind the keys. With the payload at 1000
        // and the keys ending at 1092, the position in the entry is 1092 - 1000 - 8 = 84, and an
        // entry of 100 bytes leaves 16.
        setExtensions(atom, keys.payloadOffset() + keys.payloadSize() - atom.payloadOffset() - tableHeaderSize, track);
    }
    return description;
}

// The "hdlr" atom has to come first, because it tells the track's type.
void parseDescription(const AtomCursor& atom, ReaderTrack& track)
{
    // A track of unknown type passes through without a description, and parseTrack() drops it.
    if (atom.readNumber(4) != 1) refuse("Only support 1 sample entry, file unsupported");
    if (track.type == TrackType::Video) track.description.emplace().media = parseVideo(atom, track);
    if (track.type == TrackType::Sound) track.description.emplace().media = parseSound(atom, track);
    if (track.type == TrackType::Timecode) track.description.emplace().media = parseTimecode(atom);
    if (track.type == TrackType::TimedMetadata) track.description.emplace().media = parseTimedMetadata(atom, track);
}

void parseSampleTables(const AtomCursor& parent, ReaderTrack& track)
{
    for (AtomCursor atom = parent.firstChild(); atom; atom.next()) {
        if (atom.type() == code("stsd")) parseDescription(atom, track);
        if (atom.type() == code("stts")) track.timeToSample = parseRuns(atom, timeToSampleRuns);
        if (atom.type() == code("stsc")) track.sampleToChunk = parseRuns(atom, sampleToChunkRuns);
        if (atom.type() == code("stsz")) parseSampleSizes(atom, track);
        // Both kinds of offset table fill the same field; the entry size passed here is what tells
        // them apart later.
        if (atom.type() == code("stco")) track.chunkOffsets = parseTable(atom, 4);
        if (atom.type() == code("co64")) track.chunkOffsets = parseTable(atom, 8);
        if (atom.type() == code("ctts")) track.compositionOffsets = parseRuns(atom, compositionOffsetRuns);
        if (atom.type() == code("stss")) track.syncSamples = parseTable(atom, 4);
    }
}

void parseMediaInformation(const AtomCursor& parent, ReaderTrack& track)
{
    for (AtomCursor atom = parent.firstChild(); atom; atom.next())
        if (atom.type() == code("stbl")) parseSampleTables(atom, track);
}

void parseHandler(const AtomCursor& atom, ReaderTrack& track)
{
    // The order must match TrackType, because the index found here is cast to it. A subtype that
    // isn't listed leaves the type as it was.
    constexpr uint32_t subtypes[] = {code("vide"), code("soun"), code("tmcd"), code("meta")};
    uint8_t handler[24];
    atom.readPayload(handler, sizeof handler);
    const auto known = std::ranges::find(subtypes, loadBigEndian<uint32_t>(&handler[8]));
    if (known != std::end(subtypes)) track.type = TrackType(known - subtypes);
}

void parseMediaHeader(const AtomCursor& atom, ReaderTrack& track)
{
    uint8_t header[24];
    atom.readPayload(header, sizeof header);
    track.timeScale = loadBigEndian<uint32_t>(&header[12]);
}

void parseMedia(const AtomCursor& parent, ReaderTrack& track)
{
    for (AtomCursor atom = parent.firstChild(); atom; atom.next()) {
        if (atom.type() == code("hdlr")) parseHandler(atom, track);
        if (atom.type() == code("mdhd")) parseMediaHeader(atom, track);
        if (atom.type() == code("minf")) parseMediaInformation(atom, track);
    }
}

void parseEdits(const AtomCursor& parent, ReaderTrack& track)
{
    for (AtomCursor atom = parent.firstChild(); atom; atom.next())
        if (atom.type() == code("elst")) track.edits = parseRuns(atom, editRuns);
}

// Returns the display width, as 16.16.
uint32_t parseTrackHeader(const AtomCursor& atom, ReaderTrack& track)
{
    uint8_t header[84];
    atom.readPayload(header, sizeof header);
    // This duration counts in units of the movie's time scale, not of track.timeScale.
    track.duration = loadBigEndian<uint32_t>(&header[20]);
    return loadBigEndian<uint32_t>(&header[76]);
}

void checkReferences(const AtomCursor& atom)
{
    // Room for one reference: an atom header of 8 bytes and a track id of 4. The bytes aren't used
    // afterwards.
    uint8_t firstReference[12];
    atom.readPayload(firstReference, sizeof firstReference);
}

} // namespace

// Gathers what the child atoms give and only then judges the track, so "tkhd" may come before or
// behind "mdia". A track that lacks something needed yields nothing, while an atom that is refused
// ends the parsing.
std::optional<ReaderTrack> parseTrack(const AtomCursor& trak)
{
    ReaderTrack track;
    uint32_t displayWidth = unsetField;
    for (AtomCursor atom = trak.firstChild(); atom; atom.next()) {
        if (atom.type() == code("tkhd")) displayWidth = parseTrackHeader(atom, track);
        if (atom.type() == code("edts")) parseEdits(atom, track);
        if (atom.type() == code("tref")) checkReferences(atom);
        if (atom.type() == code("mdia")) parseMedia(atom, track);
    }
    if (track.type == TrackType::Unknown || !track.chunkOffsets || !track.timeToSample) return std::nullopt;
    if (track.duration == unsetField || track.timeScale == unsetField || track.sampleCount == unsetField)
        return std::nullopt;
    if (track.timeScale == 0) return std::nullopt; // everything divides by it
    // Timed metadata is the only type accepted without a description. It then skips the steps
    // below, which need one.
    if (!track.description) return track.type == TrackType::TimedMetadata ? std::optional(track) : std::nullopt;

    track.description->timeScale = track.timeScale;
    if (auto* timecode = std::get_if<TimecodeDescription>(&track.description->media)) {
        if (displayWidth == unsetField) return std::nullopt;
        // The width is 16.16: 0x02800000 becomes 640.
        timecode->displayWidth = displayWidth >> 16;
    }
    // This waits until the whole track is parsed, because "ctts" may come behind "stsd".
    if (auto* video = std::get_if<VideoDescription>(&track.description->media))
        video->hasCompositionOffsets = bool(track.compositionOffsets);
    return track;
}

} // namespace CVNQTMovie
