// Writes the atoms of a "trak". Most are final when the track is added; finish() completes the others.

#include "container/qtmovie/writer_track.h"

#include "container/qtmovie/bytes.h"
#include "container/qtmovie/time_scale.h"

#include <algorithm>
#include <array>
#include <cstddef>

namespace CVNQTMovie {
namespace {

constexpr uint32_t manufacturer = code("appl");
constexpr uint32_t timecodeHeight = 20;

struct MediaHandler {
    uint32_t subtype;
    uint32_t flags;
    uint32_t flagsMask;
    std::string_view name;
};
// The constructor indexes this table with size_t(type), so the rows must stay in the order of the
// TrackType values.
constexpr MediaHandler mediaHandlers[] = { // by track type
    {code("vide"), 0x10000000, 0x0001021E, "Apple Video Media Handler"},
    {code("soun"), 0, 0, "Apple Sound Media Handler"}, {code("tmcd"), 0, 0, "Time Code Media Handler"},
    {code("meta"), 0, 0, "Timed Metadata Media Handler"}, {code("clcp"), 0, 0, "Closed Caption Media Handler"}};
constexpr MediaHandler dataHandler{code("alis"), 0x10000001, 0x00010236, "Apple Alias Data Handler"};

Bytes handlerPayload(uint32_t componentType, const MediaHandler& handler)
{
    // The name goes in as one length byte and then its characters: "Apple Sound Media Handler" is
    // stored as 25 and its 25 characters. The length byte limits a name to 255.
    return joinBytes(uint32_t(0), componentType, handler.subtype, manufacturer, handler.flags, handler.flagsMask,
        uint8_t(handler.name.size()), handler.name);
}

// Closed captions fall to the default and get no bytes, so their minf begins with the data
// handler.
Bytes mediaInformationHeader(TrackType type)
{
    constexpr uint16_t ditherCopy = 0x40, grey = 0x8000, white = 0xFFFF;
    const Bytes graphics = joinBytes(ditherCopy, grey, grey, grey);
    const Bytes general = makeAtom(code("gmin"), uint32_t(0), graphics, uint32_t(0));
    switch (type) {
    case TrackType::Video:
        return makeAtom(code("vmhd"), uint32_t(1), graphics);
    case TrackType::Sound:
        return makeAtom(code("smhd"), uint64_t(0));
    case TrackType::TimedMetadata:
        return makeAtom(code("gmhd"), general);
    case TrackType::Timecode: {
        constexpr std::string_view font = "Lucida Grande";
        const Bytes look = makeAtom(
            code("tcmi"), uint64_t(0), uint16_t(12), Bytes(8), white, white, white, uint8_t(font.size()), font);
        return makeAtom(code("gmhd"), general, makeAtom(code("tmcd"), look));
    }
    default:
        return {};
    }
}

template <size_t size>
Bytes toBytes(const std::array<uint8_t, size>& entry, size_t used = size)
{
    return {entry.begin(), entry.begin() + ptrdiff_t(used)};
}

Bytes entryBytes(const VideoDescription& video)
{
    return toBytes(video.entry);
}
Bytes entryBytes(const SoundDescription& sound)
{
    // The length of a sound entry depends on its version, so only the bytes in use are copied.
    // entryVersion must be a valid index of soundEntrySizes.
    return toBytes(sound.entry, soundEntrySizes[sound.entryVersion]);
}
Bytes entryBytes(const TimecodeDescription& timecode)
{
    return toBytes(timecode.entry);
}
Bytes entryBytes(const ClosedCaptionDescription& captions)
{
    return captions.entry;
}
Bytes entryBytes(const TimedMetadataDescription& metadata)
{
    Bytes keys;
    for (const MetadataKeyDescriptor& key : metadata.keys) {
        // Namespace 0 is followed by the number of a well-known type, other namespaces by the
        // bytes of datatype.
        const Bytes type = key.datatypeNamespace == 0 ? joinBytes(key.wellKnownType) : joinBytes(key.datatype);
        append(keys, makeAtom(key.localKeyId, makeAtom(code("keyd"), key.keyNamespace, key.keyValue),
                         makeAtom(code("dtyp"), key.datatypeNamespace, type)));
    }
    return makeAtom(code("mebx"), uint32_t(0), uint16_t(0), metadata.dataReferenceIndex, makeAtom(code("keys"), keys));
}

struct Size {
    uint32_t width;
    uint32_t height;
};

Size displaySize(const SampleDescription& description)
{
    if (const auto* video = std::get_if<VideoDescription>(&description.media)) return {video->width, video->height};
    if (const auto* timecode = std::get_if<TimecodeDescription>(&description.media))
        return {timecode->displayWidth, timecodeHeight};
    return {};
}

} // namespace

Bytes unityMatrix()
{
    // The nine numbers take 36 bytes, row by row. Each 64-bit zero stands for two neighbouring
    // entries.
    constexpr uint32_t one = 0x10000;
    constexpr uint32_t lastOne = 0x40000000; // 2.30, unlike the others
    return joinBytes(one, uint32_t(0), uint64_t(0), one, uint32_t(0), uint64_t(0), lastOne);
}

// Adds the atoms and keeps pointers to those that finish() must patch or extend. type is declared
// before recorder in the class and so is initialised first, which matters because the recorder's
// arguments read it. The && keeps std::get from throwing when the description isn't video.
WriterTrack::WriterTrack(HeaderBuilder& builder, HeaderAllocator& allocator, const SampleDescription& description,
    const Settings& settings, TrackDelegate* delegate)
    : type(description.kind()),
      delegate(delegate),
      recorder(allocator, settings.maximumChunkBytes,
          type == TrackType::Video && std::get<VideoDescription>(description.media).hasCompositionOffsets),
      builder(builder),
      movieTimeScale(settings.movieTimeScale),
      mediaTimeScale(description.timeScale)
{
    constexpr uint32_t shownEverywhere = 0xF;
    const Size size = displaySize(description);
    const uint32_t created = settings.creationTime;

    trackAtom = &builder.addAtom(builder.root(), code("trak"), {}, settings.nextAtom);
    // The duration is zero for now and lies 20 bytes into the payload, where finish() writes it,
    // so the fields before it must keep their sizes. Width and height are 16.16 numbers: 1920
    // becomes 0x07800000.
    trackHeader = &builder.addAtom(*trackAtom, code("tkhd"),
        joinBytes(shownEverywhere, created, created, settings.id, uint32_t(0), uint32_t(0), uint64_t(0), uint32_t(0),
            uint16_t(type == TrackType::Sound ? 0x100 : 0), uint16_t(0), unityMatrix(), size.width << 16,
            size.height << 16));
    editList = &builder.addAtom(builder.addAtom(*trackAtom, code("edts")), code("elst"), joinBytes(uint64_t(0)));

    media = &builder.addAtom(*trackAtom, code("mdia"));
    // Four 32-bit fields come before the duration, so finish() writes it at offset 16.
    mediaHeader = &builder.addAtom(
        *media, code("mdhd"), joinBytes(uint32_t(0), created, created, mediaTimeScale, uint32_t(0), uint32_t(0)));
    builder.addAtom(*media, code("hdlr"), handlerPayload(code("mhlr"), mediaHandlers[size_t(type)]));
    const Bytes reference = makeAtom(settings.dataReference, uint32_t(1)); // the data is in this file
    // The first children of minf are final and go in as plain bytes. stbl gets a node because
    // tables are added to it, the last of them in finish().
    AtomNode& information = builder.addAtom(*media, code("minf"),
        joinBytes(mediaInformationHeader(type), makeAtom(code("hdlr"), handlerPayload(code("dhlr"), dataHandler)),
            makeAtom(code("dinf"), makeAtom(code("dref"), uint32_t(0), uint32_t(1), reference))));
    sampleTables = &builder.addAtom(information, code("stbl"));
    addSampleTables(description);
}

void WriterTrack::addSampleTables(const SampleDescription& description)
{
    constexpr uint32_t roll = code("roll");
    Bytes entry = std::visit([](const auto& kind) { return entryBytes(kind); }, description.media);
    for (const ExtensionAtom& extension : description.extensions)
        append(entry, makeAtom(extension.type, extension.payload));
    // The entry is itself an atom that starts with its size. The extensions now lie inside it, so
    // the size must count them: 86 bytes and an extension atom of 20 bytes give 106.
    storeBigEndian(entry.data(), uint32_t(entry.size()));
    builder.addAtom(*sampleTables, code("stsd"), joinBytes(uint32_t(0), uint32_t(1), entry));

    const auto* sound = std::get_if<SoundDescription>(&description.media);
    // Bytes 4 to 7 of the entry hold its format. For mp4a, one roll group with distance -1 says
    // that decoding has to begin one sample early. The 2 is the size of that int16_t.
    if (sound && loadBigEndian<uint32_t>(&sound->entry[4]) == code("mp4a")) {
        builder.addAtom(
            *sampleTables, code("sgpd"), joinBytes(uint32_t(1) << 24, roll, uint32_t(2), uint32_t(1), int16_t(-1)));
        // A single run puts all samples into group 1. Its sample count, at offset 12, stays zero
        // until finish().
        rollGroups = &builder.addAtom(
            *sampleTables, code("sbgp"), joinBytes(uint32_t(0), roll, uint32_t(1), uint32_t(0), uint32_t(1)));
    }
    addTable(code("stts"), generateTimeToSample);
    addTable(code("stsc"), generateSampleToChunk);
    addTable(code("stsz"), sound && sound->entryVersion == 1 ? generateUnitSampleSizes : generateSampleSizes);
    addTable(code("co64"), generateChunkOffsets);
    if (recorder.recordsComposition()) {
        addTable(code("ctts"), generateCompositionOffsets);
        // Room for the six 32-bit fields that finishComposition() writes over these bytes.
        compositionShift = &builder.addAtom(*sampleTables, code("cslg"), Bytes(24));
    }
}

void WriterTrack::addTable(uint32_t tableType, GenerateTable generate)
{
    // A deque leaves its elements where they are when it grows at the end, so references to
    // earlier generators stay valid.
    builder.addGeneratedAtom(*sampleTables, tableType, generators.emplace_back(recorder, generate));
}

void WriterTrack::addReference(uint32_t referenceType, uint32_t trackId)
{
    // The first reference creates the tref atom, in front of mdia. Each call then adds a child
    // atom with a single track id.
    if (!references) references = &builder.addAtom(*trackAtom, code("tref"), {}, media);
    builder.appendAtomData(*references, makeAtom(referenceType, trackId));
}

WriterTrack::Edit WriterTrack::edit() const
{
    // A positive first time delays the track, a negative one hides the start of the media. With
    // 30000 media and 600 movie units a second, 1001 gives a start of 21 (20.02 rounded up) and
    // mediaStart 0; -1001 gives start 0 and mediaStart 1001.
    const int64_t first = recorder.firstDecodeTime();
    const uint64_t mediaStart = first < 0 ? uint64_t(-first) : 0;
    // If the media ends before mediaStart, the max makes the shown duration zero instead of
    // letting the unsigned subtraction wrap.
    return {uint32_t(rescaleUp(uint64_t(std::max<int64_t>(first, 0)), mediaTimeScale, movieTimeScale)), mediaStart,
        std::max(recorder.mediaDuration(), mediaStart) - mediaStart};
}

uint32_t WriterTrack::duration() const
{
    const Edit shown = edit();
    return uint32_t(shown.start + rescaleDown(shown.mediaDuration, mediaTimeScale, movieTimeScale));
}

void WriterTrack::finish(uint32_t pictureEnd, uint32_t movieDuration)
{
    uint64_t extraDuration = 0;
    // Since pictureEnd is greater than duration(), which includes the start, the subtraction below
    // can't wrap. With scales of 600 and 30000, start 0 and 29029 units of media, duration() is
    // 580. A pictureEnd of 600 asks for 30000 units, so the last sample gets 971 more.
    if ((type == TrackType::Video || type == TrackType::Timecode) && pictureEnd > duration()) {
        const Edit shown = edit();
        const uint64_t wanted = rescaleDown(pictureEnd - shown.start, movieTimeScale, mediaTimeScale);
        extraDuration = std::max(wanted, shown.mediaDuration) - shown.mediaDuration;
    }
    // This has to come before the writes below, which read the durations and the sample count from
    // the recorder.
    recorder.finish(extraDuration);

    builder.writeNumber(*trackHeader, std::min(duration(), movieDuration), 20);
    builder.writeNumber(*mediaHeader, recorder.mediaDuration(), 16);
    if (rollGroups) builder.writeNumber(*rollGroups, recorder.sampleCount(), 12);
    // Without samples there is nothing to show, and the edit list keeps its count of zero.
    if (recorder.sampleCount() != 0) writeEdits(movieDuration);
    if (compositionShift && recorder.sampleCount() != 0) finishComposition();
}

void WriterTrack::writeEdits(uint32_t movieDuration)
{
    constexpr uint32_t normalRate = 0x10000;
    constexpr int32_t nothing = -1;
    const Edit shown = edit();
    // An edit with media time -1 shows nothing for its duration. It delays the media, so it must
    // come first.
    if (shown.start != 0) builder.appendAtomData(*editList, joinBytes(shown.start, nothing, normalRate));
    const uint64_t length = rescaleUp(shown.mediaDuration, mediaTimeScale, movieTimeScale);
    // The length is rounded up, then cut so that both edits together don't outlast the movie. For
    // start 21, 29029 media units and a movie of 600, the length 581 becomes 579. movieDuration
    // must not be less than the start.
    builder.appendAtomData(*editList, joinBytes(uint32_t(std::min<uint64_t>(length, movieDuration - shown.start)),
                                          uint32_t(shown.mediaStart), normalRate));
    builder.writeNumber(*editList, shown.start != 0 ? 2 : 1, 4);
}

void WriterTrack::finishComposition()
{
    int32_t first = 0, least = 0, greatest = 0;
    bool isFirst = true;
    recorder.compositions().forEach([&](int32_t code) {
        // The offset lies above the lowest bit of the recorded number, so 2002 stands for 1001.
        // Within the lambda this number hides the function code().
        const int32_t offset = code >> 1;
        // The first offset seeds all three values. Offsets 2002, 1001 and 4004 give 2002, 1001 and
        // 4004; a least value that began at zero would stay there.
        if (isFirst) first = least = greatest = offset;
        isFirst = false;
        least = std::min(least, offset);
        greatest = std::max(greatest, offset);
    });
    builder.writeAtomData(*compositionShift,
        joinBytes(uint32_t(0), first, least, greatest, uint32_t(0), uint32_t(recorder.mediaDuration())), 0);
    // Added this late because the recorded samples decide whether the table is needed.
    if (recorder.hasSyncSamples()) addTable(code("stss"), generateSyncSamples);
}

} // namespace CVNQTMovie
