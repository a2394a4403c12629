/*
 * Streams samples into a new file through a short queue of buffers, and builds the header that
 * describes them in memory at the same time. Call open() first, then add tracks, write samples and
 * end with finish(). Sample offsets are recorded before the bytes are queued, so dataPosition plus
 * queuedBytes must stay exact; padding passes through the same queue. The space before the first
 * sample is filled last, once the end of the media data is known.
 */
#include "container/qtmovie/qt_movie_writer.h"

#include "container/qtmovie/atoms.h"
#include "container/qtmovie/bytes.h"

#include <algorithm>
#include <bit>
#include <cerrno>
#include <cstring>
#include <ctime>
#include <system_error>

namespace CVNQTMovie {
namespace {

constexpr uint64_t firstHeaderBuffer = 8192;

uint64_t checkAlignment(uint64_t alignment, uint64_t usual, const char* reason)
{
    if (alignment == 0) return usual;
    if (!std::has_single_bit(alignment)) refuse(reason);
    return alignment;
}

// Returns seconds since 1904, or 0 when the clock is before the year 2000: then it was never set.
uint32_t currentMovieTime()
{
    constexpr std::time_t year2000 = 946684800;
    constexpr std::time_t from1904To1970 = 2082844800;
    const std::time_t now = std::time(nullptr);
    return now < year2000 ? 0 : uint32_t(now + from1904To1970);
}

uint64_t sizeOf(std::span<const iovec> buffers)
{
    uint64_t size = 0;
    for (const iovec& buffer : buffers) size += buffer.iov_len;
    return size;
}

// The sizes matter to open(), which reserves room for them: 8 + 16 = 24 bytes in the QuickTime
// form and 8 + 20 = 28 in the ISO form, plus 16 for the media data header.
Bytes fileType(uint64_t flags)
{
    constexpr uint32_t type = code("ftyp");
    if (flags & noFileType) return {};
    if (!(flags & isoForm)) return makeAtom(type, "qt  ", uint32_t(0x20050300), "qt  ", uint32_t(0));
    return makeAtom(type, "isom", uint32_t(1), "iso4", flags & avc1Brand ? "avc1" : "isom", "isom");
}

} // namespace

// Both forms take 16 bytes, so the choice can wait until the size is known. With a start of 24 and
// the header at 1024, the size is 1000: a "wide" atom of 8 bytes and an "mdat" of 992, which ends
// at 24 + 8 + 992 = 1024. When 32 bits are too few, "mdat" also takes the place of "wide", and a
// size of 1 announces the 64-bit one.
Bytes mediaDataHeader(uint64_t start, uint64_t headerPosition)
{
    constexpr uint32_t type = code("mdat");
    constexpr uint64_t narrowLimit = 0xFFFFFFFF;
    const uint64_t size = headerPosition - start;
    if (size - 8 > narrowLimit) return joinBytes(uint32_t(1), type, size);
    return joinBytes(makeAtom(code("wide")), uint32_t(size - 8), type);
}

// chunkAlignment falls back to the member dmaAlignment, which must therefore stay declared before
// it in the class: members are initialised in order of declaration.
QTMovieWriter::QTMovieWriter(
    HeaderAllocator& allocator, uint64_t dmaAlignment, uint64_t sectorSize, uint64_t chunkAlignment)
    : allocator(allocator),
      builder(allocator, firstHeaderBuffer),
      dmaAlignment(checkAlignment(dmaAlignment, 1, "Minimum disk DMA alignment must be a power of 2")),
      sectorSize(checkAlignment(sectorSize, 1, "Disk sector size must be a power of 2")),
      chunkAlignment(checkAlignment(chunkAlignment, this->dmaAlignment, "Chunk alignment must be a power of 2"))
{
    const uint64_t longestPadding = std::max({this->dmaAlignment, this->sectorSize, this->chunkAlignment});
    zeros = zelk::makeAlignedBuffer(longestPadding, zelk::systemPageSize());
    if (!zeros) throw std::bad_alloc();
    std::memset(zeros.get(), 0, longestPadding);
}

QTMovieWriter::~QTMovieWriter()
{
    try {
        finish();
    } catch (...) {
        // Callers that want to know call finish() first.
    }
}

void QTMovieWriter::open(const char* path, uint32_t timeScale, uint64_t openFlags)
{
    flags = openFlags;
    movieTimeScale = timeScale;
    creationTime = currentMovieTime();
    // Samples begin behind the file type atom and the media data header, 24 + 16 or 28 + 16 bytes,
    // rounded up to a sector: 40 becomes 512 with sectors of 512 bytes. What writeFileStart()
    // writes may not grow past this.
    dataPosition = zelk::roundUp(flags & isoForm ? 44 : 40, sectorSize);

    constexpr uint32_t normalRate = 0x10000;
    constexpr uint16_t normalVolume = 0x100;
    constexpr uint32_t nextTrackId = 1;
    // Later code patches this payload by position: the duration is at byte 16 and the next track
    // id at byte 96. Moving or resizing a field means changing finishTracks() and
    // addTrackWithChunking(), too.
    movieHeader = &builder.addAtom(builder.root(), code("mvhd"),
        joinBytes(uint32_t(0), creationTime, creationTime, movieTimeScale, uint32_t(0), normalRate, normalVolume,
            Bytes(10), unityMatrix(), Bytes(24), nextTrackId));
    filePath = path;
    createNewFile(file, path);
    needsHeader = true;
    try {
        file.truncate(int64_t(dataPosition));
    } catch (...) {
        discard();
        throw;
    }
}

uint32_t QTMovieWriter::addTrack(const SampleDescription& description, TrackDelegate* delegate)
{
    return addTrackWithChunking(description, 0, delegate);
}

uint32_t QTMovieWriter::addTrackWithChunking(
    const SampleDescription& description, uint64_t maximumChunkBytes, TrackDelegate* delegate)
try {
    constexpr uint32_t timecodeReference = code("tmcd");
    constexpr uint32_t captionReference = code("clcp");
    const auto id = uint32_t(tracks.size() + 1);
    const uint32_t dataReference = flags & isoForm ? code("url ") : code("alis");
    WriterTrack& track = *tracks.emplace_back(std::make_unique<WriterTrack>(builder, allocator, description,
        WriterTrack::Settings{id, creationTime, movieTimeScale, dataReference, maximumChunkBytes, metadata}, delegate));

    // References are made whichever track comes first. With video 1 and sound 2, adding timecode 3
    // makes both refer to 3; a video track 4 added later gets its own reference, and the older
    // ones aren't touched again.
    const auto showsTimecode = [](TrackType type) { return type == TrackType::Video || type == TrackType::Sound; };
    if (track.type == TrackType::Timecode) timecodeTrack = id;
    if (track.type == TrackType::ClosedCaption) closedCaptionTrack = id;
    for (const auto& other : tracks) {
        const bool isNew = other.get() == &track;
        if (showsTimecode(other->type) && timecodeTrack != noTrack && (isNew || timecodeTrack == id))
            other->addReference(timecodeReference, timecodeTrack);
        if (other->type == TrackType::Video && closedCaptionTrack != noTrack && (isNew || closedCaptionTrack == id))
            other->addReference(captionReference, closedCaptionTrack);
    }
    builder.writeNumber(*movieHeader, id + 1, 96);
    return id;
} catch (...) {
    discard(); // the header has kept atoms of the track that failed
    throw;
}

void QTMovieWriter::writeSamples(
    uint32_t trackId, std::span<const iovec> buffers, std::span<const MediaSample> samples, uint64_t userData)
{
    write(trackId, buffers, userData, [samples](SampleRecorder& recorder, uint64_t offset) {
        for (const MediaSample& sample : samples) {
            recorder.add(offset, sample.size, sample.decodeTime, sample.compositionTime, sample.duration,
                sample.flags & syncSample);
            offset += sample.size;
        }
    });
}

void QTMovieWriter::addSample(uint32_t trackId, const void* buffer, uint64_t size, int64_t time, uint32_t duration,
    uint32_t sampleFlags, uint64_t userData)
{
    const iovec whole{const_cast<void*>(buffer), size};
    addMultiBufferSample(trackId, {&whole, 1}, time, time, duration, sampleFlags, userData);
}

void QTMovieWriter::addMultiBufferSample(uint32_t trackId, std::span<const iovec> buffers, int64_t decodeTime,
    int64_t compositionTime, uint32_t duration, uint32_t sampleFlags, uint64_t userData)
{
    const MediaSample whole{sizeOf(buffers), decodeTime, compositionTime, duration, sampleFlags};
    writeSamples(trackId, buffers, {&whole, 1}, userData);
}

void QTMovieWriter::addSamples(
    uint32_t trackId, const void* buffer, uint64_t size, uint32_t sampleCount, uint32_t duration, uint64_t userData)
{
    const iovec whole{const_cast<void*>(buffer), size};
    write(trackId, {&whole, 1}, userData,
        [&](SampleRecorder& recorder, uint64_t offset) { recorder.addPacket(offset, size, sampleCount, duration); });
}

template <class RecordSamples>
void QTMovieWriter::write(
    uint32_t trackId, std::span<const iovec> buffers, uint64_t userData, RecordSamples recordSamples)
{
    // at() also rejects id 0, which wraps to the largest index.
    SampleRecorder& recorder = tracks.at(trackId - 1)->recorder;
    const QueueOwner owner{userData, trackId};

    bool isOwnerQueued = false;
    try {
        // Padding would part the new samples from the chunk before them, so it is added only when
        // the recorder doesn't continue that chunk.
        if (!recorder.continuesChunk(endOfData(), sizeOf(buffers))) padTo(chunkAlignment);
        // Recording comes before queueing: if the recorder refuses the samples, none of their
        // buffers is in the queue yet, and endOfData() is still the offset of the first one.
        recordSamples(recorder, endOfData());
        for (const iovec& buffer : buffers) {
            // The last buffer alone carries the owner, so the delegate is told once for the whole
            // call. The flag is set before queue() because that call can flush and throw, and
            // flushPending() has then told the delegate already.
            isOwnerQueued = &buffer == &buffers.back();
            queue(buffer, isOwnerQueued ? owner : QueueOwner());
        }
        padTo(dmaAlignment);
    } catch (const std::system_error&) {
        if (!isOwnerQueued) notify(owner);
        throw;
    }
    if (buffers.empty()) notify(owner);
}

void QTMovieWriter::padTo(uint64_t alignment)
{
    // An end at 1000 and an alignment of 512 give 1024 - 1000 = 24 zeros.
    const uint64_t missing = zelk::roundUp(endOfData(), alignment) - endOfData();
    if (missing != 0) queue({zeros.get(), missing}, QueueOwner());
}

void QTMovieWriter::queue(iovec buffer, const QueueOwner& owner)
{
    pending[pendingCount] = buffer;
    owners[pendingCount] = owner;
    ++pendingCount;
    queuedBytes += buffer.iov_len;
    if (pendingCount == queueLength) flushPending();
}

void QTMovieWriter::flushPending()
{
    if (pendingCount == 0) return;
    const uint64_t position = dataPosition;
    const uint64_t byteCount = queuedBytes;
    const size_t count = pendingCount;
    // dataPosition grows by what queuedBytes loses, so endOfData() is the same before and after,
    // and offsets already recorded stay right.
    dataPosition += byteCount;
    queuedBytes = 0;
    pendingCount = 0;

    const bool isWritten = file.writeAt({pending.data(), count}, int64_t(position)) == int64_t(byteCount);
    // Owners are told before a short write is reported, because write() relies on that and doesn't
    // tell them again.
    for (size_t i = 0; i < count; ++i) notify(owners[i]);
    if (!isWritten) throw std::system_error(EIO, std::system_category());
}

void QTMovieWriter::notify(const QueueOwner& owner)
{
    if (owner.trackId == noTrack) return;
    if (TrackDelegate* delegate = tracks[owner.trackId - 1]->delegate)
        delegate->sampleWritten(owner.userData, owner.trackId);
}

void QTMovieWriter::setMovieMetadata(std::string_view key, WellKnownDataType type, std::span<const uint8_t> value)
{
    if (!metadata) {
        const Bytes handler = joinBytes(uint64_t(0), code("mdta"), Bytes(12));
        metadata = &builder.addAtom(builder.root(), code("meta"));
        builder.addAtom(*metadata, code("hdlr"), handler);
        metadataKeys = &builder.addAtom(*metadata, code("keys"), Bytes(8));
        metadataItems = &builder.addAtom(*metadata, code("ilst"));
    }
    AtomNode*& item = itemOfKey[std::string(key)];
    if (item) {
        constexpr uint64_t valueOffset = 16; // behind the header of the "data" atom, the type and the locale
        const uint64_t newSize = valueOffset + value.size();
        // The difference is negative for a shorter value: from 5 to 3 bytes, the data shrinks from
        // 21 to 19.
        builder.resizeAtom(*item, valueOffset, int64_t(newSize - builder.readAtomData(*item).size()));
        builder.writeNumber(*item, newSize, 0);
        builder.writeAtomData(*item, value, valueOffset);
    } else {
        // The entry count is at byte 4 of the "keys" data. An item's atom type is the number of
        // its key, counted from 1, so keys and items must be added together.
        const uint32_t index = loadBigEndian<uint32_t>(&builder.readAtomData(*metadataKeys)[4]) + 1;
        builder.appendAtomData(*metadataKeys, makeAtom(code("mdta"), key));
        builder.writeNumber(*metadataKeys, index, 4);
        const Bytes data = makeAtom(code("data"), uint32_t(type), uint32_t(0), Bytes(value.begin(), value.end()));
        item = &builder.addAtom(*metadataItems, index, data);
    }
}

void QTMovieWriter::finish()
{
    if (!file.isOpen() || !needsHeader) return;
    needsHeader = false; // we try only once, even if it fails
    // After padding and flushing, dataPosition is the start of the sector where the header begins.
    // finishTracks() has to fill in the durations before the sizes are computed and the header is
    // written.
    padTo(sectorSize);
    flushPending();
    finishTracks();
    const uint64_t headerSize = builder.updateGeneratedSizes();
    builder.serialise(file, dataPosition, sectorSize);
    writeFileStart(dataPosition);
    file.truncate(int64_t(dataPosition + headerSize));
    file.sync();
}

// Queued buffers are dropped, not written. Clearing the count keeps their delegates from being
// told twice.
void QTMovieWriter::discard()
{
    file.closeAndRemove(filePath.c_str());
    for (const QueueOwner& owner : std::span(owners).first(pendingCount)) notify(owner);
    pendingCount = 0;
}

void QTMovieWriter::finishTracks()
{
    uint32_t movieDuration = 0;
    uint32_t longestPicture = 0; // without motion data, which may last much longer when the sensor is slow
    for (const auto& track : tracks) {
        movieDuration = std::max(movieDuration, track->duration());
        if (track->type != TrackType::TimedMetadata) longestPicture = std::max(longestPicture, track->duration());
    }
    // With video of 600, sound of 590 and motion data of 900, a timecode track is given 900 and
    // the others 600, while the movie lasts 900.
    for (const auto& track : tracks)
        track->finish(track->type == TrackType::Timecode ? movieDuration : longestPicture, movieDuration);
    builder.writeNumber(*movieHeader, movieDuration, 16);
}

void QTMovieWriter::writeFileStart(uint64_t headerPosition)
{
    const Bytes type = fileType(flags);
    Bytes start = joinBytes(type, mediaDataHeader(type.size(), headerPosition));
    // Zeros fill the rest of the sector. The result is no longer than the space that open()
    // reserved, so no sample is overwritten.
    start.resize(zelk::roundUp(start.size(), sectorSize));
    if (file.writeAt(start.data(), start.size(), 0) != int64_t(start.size()))
        throw std::system_error(EIO, std::system_category());
}

} // namespace CVNQTMovie
