/*
 * Opens a movie by walking its top-level atoms to the movie atom, and collects tracks, time scale
 * and the place of the metadata from there. A look-up by time goes through the track's edits to a
 * media time, from that to a sample, and from the sample to its chunk and file position, where the
 * bytes are read straight into the caller's buffer. The sample tables are reached through look-ups
 * that give a run of equal entries, so the arithmetic works on whole runs. Metadata is walked by a
 * separate iterator that reads items and keys through the reader's block cache as they are needed.
 */
#include "container/qtmovie/qt_movie_reader.h"

#include "container/qtmovie/bytes.h"
#include "container/qtmovie/time_scale.h"
#include "platform/memory.h"

#include <algorithm>
#include <limits>
#include <stdexcept>
#include <utility>

namespace CVNQTMovie {
namespace {

constexpr uint64_t cacheBlocks = 16;
constexpr const char* sampleUnreadable = "Failed reading sample data, corrupt file?";
constexpr uint64_t farAway = std::numeric_limits<int64_t>::max() / 4; // times are cut here, so that sums can't overflow

// If a run starts at sample 11 and time 1000 with a duration of 100, sample 13 starts at 1000 + 2
// * 100 = 1200.
uint64_t decodeTime(ReaderTrack& track, uint64_t sample)
{
    const Run& run = track.timeToSample.findSample(sample);
    return run.start.time + (sample - run.start.sample) * run.fields[1];
}

uint64_t endTime(ReaderTrack& track, uint64_t sample)
{
    const uint64_t start = decodeTime(track, sample);
    return start + track.timeToSample.findSample(sample).fields[1];
}

// The reverse of decodeTime(), rounded down: in a run from sample 11 and time 1000 with duration
// 100, time 1250 gives 11 + 2 = 13. The table may cover more samples than the track has, so the
// result is cut to the last one.
uint32_t sampleDecodedAt(ReaderTrack& track, uint64_t time)
{
    const Run& run = track.timeToSample.findTime(time);
    const uint64_t sample = run.start.sample + (time - run.start.time) / run.fields[1];
    return uint32_t(std::min<uint64_t>(sample, track.sampleCount));
}

// The offset is read as a signed number, so the result can lie before the decode time and even be
// negative.
int64_t presentationTime(ReaderTrack& track, uint64_t sample)
{
    const auto time = int64_t(std::min(decodeTime(track, sample), farAway));
    if (!track.compositionOffsets) return time;
    return time + int32_t(track.compositionOffsets.findSample(sample).fields[1]);
}

// Sample numbers count from 1, and end is one past the last sample.
struct SyncInterval {
    uint64_t first;
    uint64_t end;
};

// Begins with the sync sample at or before the given sample, and ends before the next one. Without a table, every
// sample is a sync sample.
SyncInterval syncInterval(const ReaderTrack& track, uint64_t sample)
{
    // Binary search in the rising table. The entry at notAfter is at or before the sample and the
    // one at after lies behind it, while 0 and count + 1 are borders that are never read. With
    // sync samples 1, 31 and 61, sample 40 gives the interval from 31 up to, but not including,
    // 61.
    if (!track.syncSamples) return {sample, sample + 1};
    uint32_t notAfter = 0;
    for (uint32_t after = track.syncSamples.count() + 1; after - notAfter > 1;) {
        const uint32_t middle = notAfter + (after - notAfter) / 2;
        (track.syncSamples.entry(middle) <= sample ? notAfter : after) = middle;
    }
    // A sample before the first table entry gets an interval that begins at 1, and no interval
    // reaches past the track's last sample.
    const uint64_t end = track.sampleCount + uint64_t(1);
    return {notAfter == 0 ? 1 : track.syncSamples.entry(notAfter),
        notAfter == track.syncSamples.count() ? end : std::min(track.syncSamples.entry(notAfter + 1), end)};
}

// Returns the sample of an interval that is presented at a time, or the last one before it. Samples of the same
// duration are looked at together, because a few bytes of table can stand for billions of them.
uint32_t samplePresentedAt(ReaderTrack& track, SyncInterval interval, int64_t time)
{
    // Stays the result if no sample of the interval starts by the given time.
    uint64_t best = interval.first;
    int64_t bestTime = std::numeric_limits<int64_t>::min();
    for (uint64_t sample = interval.first; sample < interval.end;) {
        const int64_t start = presentationTime(track, sample);
        const Run& run = track.timeToSample.findSample(sample);
        // Up to this end both the duration and the composition offset are constant, so
        // presentation times rise in equal steps.
        const uint64_t end =
            std::min({interval.end, run.end.sample, track.compositionOffsets.findSample(sample).end.sample});
        if (start <= time) {
            const int64_t duration = run.fields[1];
            // With start 100, duration 10 and 8 samples, time 135 gives 3 steps and finds 130. The
            // limit keeps the result within this piece, and a duration of 0 must not be divided
            // by.
            const int64_t steps = duration == 0 ? 0 : std::min((time - start) / duration, int64_t(end - sample) - 1);
            const int64_t found = start + steps * duration;
            // Later pieces can be presented earlier, so a candidate wins only with a later time.
            // On a tie the sample decoded first stays.
            if (found > bestTime) {
                best = sample + uint64_t(steps);
                bestTime = found;
            }
            if (found == time) break;
        }
        sample = end;
    }
    return uint32_t(best);
}

// With composition offsets, samples aren't presented in the order in which they are decoded. So we first look for the
// interval between two sync samples that covers the time, and then search only that.
uint32_t sampleShownAt(ReaderTrack& track, uint64_t mediaTime)
{
    // Without offsets the decoding order is also the order of presentation.
    if (!track.compositionOffsets) return sampleDecodedAt(track, mediaTime);

    constexpr int mostMoves = 10;
    const auto time = int64_t(std::min(mediaTime, farAway));
    // The decode time is only a first guess. The loop then moves one interval at a time until the
    // time is neither before its first sample nor at or after the start of the next interval.
    SyncInterval interval = syncInterval(track, sampleDecodedAt(track, mediaTime));
    int direction = 0;
    for (int moves = 0;; ++moves) {
        int move = 0;
        if (interval.first > 1 && time < presentationTime(track, interval.first))
            move = -1;
        else if (interval.end <= track.sampleCount && time >= presentationTime(track, interval.end))
            move = 1;
        if (move == 0) return samplePresentedAt(track, interval, time);
        // Turning back would mean that two neighbouring intervals each point to the other, and the
        // loop would swing between them. That case and too many moves both end without a sample.
        if (moves == mostMoves || move == -direction) return unsetField;
        direction = move;
        // The sample before the first belongs to the previous interval, and end is where the next
        // one starts.
        interval = syncInterval(track, move < 0 ? interval.first - 1 : interval.end);
    }
}

// Remembers the last answer, since look-ups within one edit ask for the same end. The end must not
// be 0, which lookupSamples() makes sure of.
uint32_t lastSampleBefore(ReaderTrack& track, uint64_t mediaEnd)
{
    if (track.lastEnd != mediaEnd) {
        track.lastSample = sampleDecodedAt(track, mediaEnd - 1);
        track.lastEnd = mediaEnd;
    }
    return track.lastSample;
}

// Size of one sample across all channels: version 0 with 16 bits and 2 channels gives 2 * 2 = 4
// bytes. Other versions state it in the entry itself.
uint64_t soundSampleSize(const ReaderTrack& track)
{
    const auto& sound = std::get<SoundDescription>(track.description->media);
    switch (sound.entryVersion) {
    case 0:
        return uint64_t(sound.bitsPerSample / 8) * sound.channels;
    case 1:
        return loadBigEndian<uint32_t>(&sound.entry[44]); // bytes per frame
    default:
        return loadBigEndian<uint32_t>(&sound.entry[64]); // bytes per packet
    }
}

uint64_t byteCount(const ReaderTrack& track, uint64_t firstSample, uint64_t count)
{
    // Timecode samples are counted as 4 bytes whatever the table says. A fixed size of 0 means
    // that each sample has its own entry to add up, and for sound any other value only signals
    // that the size comes from the description.
    if (track.type == TrackType::Timecode) return 4 * count;
    if (track.fixedSampleSize == 0) return track.sampleSizes.sum(firstSample, count);
    return count * (track.type == TrackType::Sound ? soundSampleSize(track) : track.fixedSampleSize);
}

} // namespace

void QTMovieReader::open(const char* path)
{
    movieFile.open(path);
    fileSize = movieFile.size();
    cache.setUp(&movieFile, cacheBlocks);
    // Jumps from atom to atom without reading their content, and parses only the first movie atom.
    // A file without one opens with no tracks.
    for (uint64_t offset = 0; offset < fileSize;) {
        const AtomHeader atom = readAtomHeader(cache, offset);
        // An end of 0 would send the loop back to the start of the file for ever.
        if (atom.end == 0) return;
        if (atom.type == code("moov")) return parseMovie({cache, atom.payload, atom.end - atom.payload});
        offset = atom.end;
    }
}

// The atoms may come in any order, since the movie's time scale isn't needed until a look-up.
// Exactly one mvhd is required, while metadata atoms after the first are ignored.
void QTMovieReader::parseMovie(AtomCursor atom)
{
    bool hasHeader = false;
    bool hasMetadata = false;
    for (; atom; atom.next()) {
        if (atom.type() == code("mvhd")) {
            if (hasHeader) refuse("Only support one mvhd atom, corrupt file?");
            hasHeader = true;
            parseMovieHeader(atom.payloadOffset());
        } else if (atom.type() == code("trak")) {
            // A track that is refused or comes back empty gets no index, so track numbers count
            // only those that were kept.
            try {
                if (auto track = parseTrack(atom)) trackList.push_back(std::move(*track));
            } catch (const std::invalid_argument&) {
                // The other tracks are still of use.
            }
        } else if (atom.type() == code("meta") && !hasMetadata) {
            hasMetadata = true;
            parseMetadata(atom.firstChild());
        }
    }
    if (!hasHeader) refuse("No mvhd atom found, corrupt file?");
}

void QTMovieReader::parseMovieHeader(uint64_t offset)
{
    uint8_t header[100];
    const bool isComplete = cache.read(offset, header, sizeof header) == sizeof header;
    movieScale = loadBigEndian<uint32_t>(&header[12]);
    duration = loadBigEndian<uint32_t>(&header[16]);
    // A scale of 0 can't be used to convert edit times, and (movieScale - 1) / 2 in
    // lookupSamples() would wrap.
    if (!isComplete || movieScale == 0) refuse("Failed reading mvhd atom, corrupt file?");
}

void QTMovieReader::parseMetadata(AtomCursor atom)
{
    // Callers make buffers of a value's size, so no value may reach past the end of the file.
    const auto endInFile = [this](const AtomCursor& atom) {
        // The outer max keeps the end from falling before the payload's start when that lies past
        // the end of the file.
        return std::max(atom.payloadOffset(), std::min(atom.payloadOffset() + atom.payloadSize(), fileSize));
    };
    for (; atom; atom.next()) {
        if (atom.type() == code("keys")) {
            metadata.keyCount = metadata.stepsLeft = atom.readNumber(4);
            metadata.nextKey = atom.payloadOffset() + 8;
            metadata.keysEnd = endInFile(atom);
        } else if (atom.type() == code("ilst")) {
            metadata.nextItem = atom.payloadOffset();
            metadata.itemsEnd = endInFile(atom);
        }
    }
    // An end that is still 0 means that the atom wasn't found.
    if (metadata.keysEnd == 0) refuse("Missing 'keys' child atom, file corrupt?");
    if (metadata.itemsEnd == 0) refuse("Missing 'ilst' child atom, file corrupt?");
    // Without a metadata atom this pointer stays null, and stepsLeft at 0 keeps next() from using
    // it.
    metadata.cache = &cache;
}

std::optional<AudioTrackInfo> QTMovieReader::getAudioTrackInfo(uint32_t track) const
{
    // The type is checked first, because std::get throws when the variant holds another kind of
    // description.
    if (track >= trackList.size() || trackList[track].type != TrackType::Sound) return std::nullopt;
    const auto& sound = std::get<SoundDescription>(trackList[track].description->media);
    return AudioTrackInfo{
        sound.channels, sound.sampleRate, sound.bitsPerSample, sound.littleEndian, trackList[track].soundFormat};
}

std::optional<VideoTrackInfo> QTMovieReader::getVideoTrackInfo(uint32_t track) const
{
    if (track >= trackList.size() || trackList[track].type != TrackType::Video) return std::nullopt;
    const auto& video = std::get<VideoDescription>(trackList[track].description->media);
    return VideoTrackInfo{video.format(), video.height, video.width};
}

std::optional<uint64_t> QTMovieReader::findSampleDescriptionExtension(
    uint32_t track, uint32_t type, std::span<uint8_t> buffer)
{
    if (track >= trackList.size()) return std::nullopt;
    AtomCursor atom(cache, trackList[track].extensionOffset, trackList[track].extensionSize);
    // An extension that is too large is turned down before anything is copied. An empty one counts
    // as found and gives 0.
    if (!atom.findChild(type) || atom.payloadSize() > buffer.size()) return std::nullopt;
    if (atom.payloadSize() != 0) atom.readPayload(buffer.data(), atom.payloadSize());
    return atom.payloadSize();
}

SampleRun QTMovieReader::lookupSamples(
    uint32_t trackIndex, uint64_t time, uint32_t maximumCount, std::span<uint8_t> buffer)
{
    // Without edits the media plays from its start, so these values stand as they are and the time
    // is already a media time.
    ReaderTrack& track = trackList.at(trackIndex);
    uint64_t editStart = 0; // on the track's time line
    uint64_t mediaStart = 0;
    uint64_t mediaTime = time;
    uint64_t mediaEnd = track.timeToSample.totalTime();
    const uint64_t mediaDuration = mediaEnd;
    if (track.edits.count() != 0) {
        const auto toMedia = [&](uint64_t movieTime) {
            return rescaleToNearest(movieTime, movieScale, track.timeScale);
        };
        const uint64_t end = toMedia(track.edits.totalTime());
        // Behind the last edit there is nothing to show. The run stays empty and carries the time
        // at which the edits end.
        if (time >= end) return {.time = end};
        // With this rounding we find the edit whose start and end enclose the time once toMedia() has converted them.
        const uint64_t movieTime = rescale(time, track.timeScale, movieScale, (movieScale - 1) / 2);
        const Run& edit = track.edits.findTime(movieTime);
        const uint64_t editEnd = toMedia(edit.end.time);
        // The time returned is the end of the empty edit, where a caller can go on looking.
        if (int32_t(edit.fields[1]) < 0) return {.time = editEnd}; // shows nothing
        // The rate is a fixed-point number in which 65536 is normal speed. With 131072, 100 ticks
        // of the track use up 200 ticks of media.
        const auto played = [&](uint64_t trackTime) { return trackTime * edit.fields[2] / 65536; };
        editStart = toMedia(edit.start.time);
        mediaStart = edit.fields[1];
        // For an edit that starts at 300 on the track and at 1000 in the media, time 350 at normal
        // speed gives 1050.
        mediaTime = mediaStart + played(time - editStart);
        mediaEnd = std::min(mediaStart + played(editEnd - editStart), mediaDuration);
    }
    // Both values have 1 subtracted below, which would wrap at 0.
    if (mediaDuration == 0 || mediaEnd == 0) refuse("Invalid entry, sample not in range");
    // Times at or past the end of the media are moved to its last tick, so they show a sample
    // there.
    const uint32_t first = sampleShownAt(track, std::min(mediaTime, mediaDuration - 1));
    if (first == unsetField) return {};
    // With composition offsets, the sample shown can come after the one that is decoded last
    // before the edit's end. Without max, last - first + 1 would then wrap.
    const uint32_t last = std::max(first, lastSampleBefore(track, mediaEnd));

    SampleRun run = readSampleData(trackIndex, first, std::min(last - first + 1, maximumCount), buffer);
    // A maximumCount of 0 gives no samples, and the line below needs at least one.
    if (run.count == 0) return run;
    const uint64_t duration = endTime(track, first + run.count - 1) - decodeTime(track, first);
    run.duration = uint32_t(std::min<uint64_t>(duration, std::numeric_limits<uint32_t>::max()));
    // An edit may begin in the middle of a sample.
    run.time = editStart + std::max(presentationTime(track, first) - int64_t(mediaStart), int64_t(0));
    return run;
}

SampleRun QTMovieReader::readSampleData(
    uint32_t trackIndex, uint32_t firstSample, uint32_t maximumCount, std::span<uint8_t> buffer)
{
    ReaderTrack& track = trackList.at(trackIndex);
    // The number must count from 1. Only the upper end is tested here.
    if (firstSample > track.sampleCount) refuse("Invalid entry, sample not in range");
    if (!track.description) refuse("Unknown track type, file unsupported");

    const Run& chunks = track.sampleToChunk.findSample(firstSample);
    const auto [firstChunk, samplesPerChunk, descriptionId] = chunks.fields;
    // If a run starts at sample 21 in chunk 5 with 10 samples per chunk, sample 34 is 13 further
    // on: chunk 6, index 3.
    const uint64_t chunk = firstChunk + (firstSample - chunks.start.sample) / samplesPerChunk;
    const auto indexInChunk = uint32_t((firstSample - chunks.start.sample) % samplesPerChunk);

    SampleRun run{.firstSample = firstSample};
    // Only samples of one chunk are known to lie side by side, so a run ends with its chunk: at
    // index 3 of 10, at most 7 samples are left.
    run.count = std::min({samplesPerChunk - indexInChunk, maximumCount, track.sampleCount - firstSample + 1});
    run.byteCount = byteCount(track, firstSample, run.count);
    if (run.byteCount == 0 && run.count != 0) refuse("unknown sample size, unsupported");
    const uint64_t chunkOffset = track.chunkOffsets.entry(chunk);
    // Adds the sizes of the samples that come earlier in the same chunk.
    run.fileOffset = chunkOffset + byteCount(track, firstSample - indexInChunk, indexInChunk);
    // The first test catches a sum that wrapped, and the second ensures that the subtraction in
    // the third can't.
    if (run.fileOffset < chunkOffset || run.fileOffset > fileSize || run.byteCount > fileSize - run.fileOffset)
        refuse(sampleUnreadable);

    // Without a buffer the samples are only located and checked, which getMediaSamples() relies
    // on.
    if (buffer.data()) {
        if (run.byteCount > buffer.size()) refuse("dataOut array is too small");
        if (movieFile.readAt(buffer.data(), run.byteCount, run.fileOffset) != run.byteCount) refuse(sampleUnreadable);
    }
    return run;
}

QTMovieReader::AlignedSamples QTMovieReader::getMediaSamples(
    uint32_t track, uint32_t firstSample, uint32_t maximumCount, std::span<uint8_t> buffer)
{
    const SampleRun run = readSampleData(track, firstSample, maximumCount);
    const uint64_t block = movieFile.blockSize();
    // For a file offset of 10000 and blocks of 4096, headBytes is 1808. With 5000 bytes of
    // samples, 6808 are needed, so 8192 are read from offset 8192.
    AlignedSamples samples{run.count, run.byteCount, run.fileOffset % block, block};
    // In this case bytesRead holds the block size, because nothing has been read.
    if (!buffer.data()) return samples;

    const uint64_t needed = samples.headBytes + samples.byteCount;
    const uint64_t total = zelk::roundUp(needed, block);
    if (total > buffer.size()) refuse("dataOut array is too small");
    samples.bytesRead = movieFile.readAt(buffer.data(), total, run.fileOffset - samples.headBytes);
    // The last block of a file may be incomplete, so a short read is accepted as long as it covers
    // the samples.
    if (samples.bytesRead < needed) refuse(sampleUnreadable);
    return samples;
}

uint64_t QTMovieReader::firstSampleSize(uint32_t trackIndex) const
{
    return std::min(byteCount(trackList.at(trackIndex), 1, 1), fileSize);
}

uint64_t QTMovieReader::largestSampleSize(uint32_t trackIndex) const
{
    const ReaderTrack& track = trackList.at(trackIndex);
    const uint32_t size = track.fixedSampleSize != 0 ? track.fixedSampleSize : track.sampleSizes.largest();
    return std::min<uint64_t>(size, fileSize);
}

// The stored iterator stays before the first item, and each call moves a fresh copy. All copies
// share the reader's cache.
MovieMetadataIterator QTMovieReader::movieMetadata() const
{
    MovieMetadataIterator items = metadata;
    items.next();
    return items;
}

void MovieMetadataIterator::next()
{
    constexpr uint64_t headerSize = 24; // of the item and the data atom in it
    // Marks the end until an item with a known key is found.
    itemOffset = 0;
    while (stepsLeft != 0 && itemsEnd - nextItem >= headerSize) {
        --stepsLeft;
        uint32_t header[headerSize / 4];
        readAtomPayload(*cache, nextItem, itemsEnd, header, headerSize);
        const uint32_t itemSize = swapBigEndian(header[0]);
        // A damaged size ends the walk, since the next item can't be found without it. This also
        // keeps nextItem from passing itemsEnd, so the subtraction can't wrap.
        if (itemSize < headerSize || itemSize > itemsEnd - nextItem) break;
        const uint64_t value = nextItem + headerSize;
        // Moves on before the key is looked up, so that an item without a key is skipped.
        nextItem += itemSize;
        if (!findKey(swapBigEndian(header[1]))) continue;
        itemOffset = value;
        size = itemSize - headerSize;
        type = WellKnownDataType(swapBigEndian(header[4]));
        return;
    }
    // Keeps the iterator at its end if next() is called again.
    stepsLeft = 0;
}

// Keys count from 1. We read them up to the one that is asked for, and remember where they are.
bool MovieMetadataIterator::findKey(uint32_t index)
{
    if (index == 0 || index > keyCount) return false;
    while (keys.size() < index && keysEnd - nextKey >= 8) {
        uint32_t keySize;
        readAtomPayload(*cache, nextKey, keysEnd, &keySize, 4);
        keySize = swapBigEndian(keySize);
        // The size includes the 8 bytes in front of the name, so a smaller one is damaged. A key
        // of 20 bytes has a name of 12.
        if (keySize < 8 || keySize > keysEnd - nextKey) break;
        keys.push_back({nextKey + 8, keySize - 8});
        nextKey += keySize;
    }
    // The table ended or broke off before the key that was asked for, so next() skips the item.
    if (keys.size() < index) return false;
    key = keys[index - 1];
    return true;
}

uint64_t MovieMetadataIterator::readKeyName(std::span<char> buffer) const
{
    // An empty buffer only asks for the size. A name of 12 characters in a buffer of 8 is cut to 7
    // and a terminator, and the result is still 13.
    if (!buffer.empty()) {
        const uint64_t length = std::min<uint64_t>(key.length, buffer.size() - 1);
        if (cache->read(key.offset, buffer.data(), length) != length) refuse("Failed reading atom data, corrupt file?");
        buffer[length] = '\0';
    }
    return key.length + uint64_t(1);
}

} // namespace CVNQTMovie
