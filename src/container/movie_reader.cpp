/*
 * Opens a clip, which may be spread over several files, and reads its frames, sound, motion data
 * and metadata. The open method has to come first, as it finds the tracks, the frame duration, the
 * calibration and the places of the metadata on which the other methods rely. Frames go round the
 * parts in turn, while sound, motion data and metadata come from the first part alone. A frame's
 * number leads to a sample, whose leading atom becomes the metadata record and whose rest is the
 * compressed frame. Values from the sidecar take precedence over the clip's metadata.
 */
#include "container/movie_reader.h"

#include "colour/names.h"
#include "container/metadata_encoding.h"
#include "container/qtmovie/time_scale.h"
#include "decode/frame_header.h"
#include "metadata/timecode.h"
#include "platform/file.h"
#include "platform/memory.h"
#include "platform/numbers.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <filesystem>
#include <new>
#include <stdexcept>
#include <system_error>

namespace zelk {
namespace {

using CVNQTMovie::refuse;
using CVNQTMovie::TrackType;

constexpr const char* noCodecMetadata =
    "missing expected codec-specific metadata (stored in track extention), corrupt file?";
constexpr const char* invalidFrameHeader = "invalid zelk header, corrupt file?";
constexpr const char* sampleUnreadable = "failed to read sample data, corrupt file?";

bool isBigEndianPcm(const CVNQTMovie::AudioTrackInfo& sound)
{
    constexpr std::array formats{CVNQTMovie::signedPcm, CVNQTMovie::unsignedPcm, CVNQTMovie::floatPcm};
    return !sound.littleEndian && std::ranges::find(formats, sound.format) != formats.end();
}

// Unsigned PCM has its silence in the middle of its range, not at zero. The sound is given out as
// little-endian, so the last byte of a sample is the highest: 16 bits become 00 80, which is
// 0x8000.
void fillWithSilence(std::span<uint8_t> buffer, const CVNQTMovie::AudioTrackInfo& sound)
{
    std::ranges::fill(buffer, uint8_t(0));
    const size_t sampleSize = sound.bitsPerSample / 8;
    // A sample size of 0 would keep the loop below from advancing.
    if (sound.format != CVNQTMovie::unsignedPcm || sampleSize == 0) return;
    for (size_t end = sampleSize; end <= buffer.size(); end += sampleSize) buffer[end - 1] = 0x80; // the middle
}

// Returns the absolute path, since the working directory may change. Where only the relative path leads to the file, it
// returns that: the working directory may have been deleted, lie in a folder that we may not enter, or be covered by
// another disk.
std::string lastingPath(const std::string& path)
{
    std::error_code unreachable;
    const std::filesystem::path absolute = std::filesystem::absolute(path, unreachable);
    return isSameFile(absolute.c_str(), path.c_str()) ? absolute.string() : path;
}

} // namespace

bool hasSecondCard(const std::string& clipPath)
{
    std::error_code unreachable; // if we can't look there, we can't open the file either
    return std::filesystem::exists(clipPath + '2', unreachable);
}

// The order of the steps matters. The further parts are matched by the time scale that scanTracks
// finds, the usual frame duration depends on the number of parts, and the frame count needs that
// duration. The sensor parameters need the places of the metadata, and the sidecar needs the
// calibration.
void ZelkMovieReader::open(const std::string& path, ZelkSidecarErrorDelegate* errorDelegate, bool perFrameTimeline)
{
    clip.path = lastingPath(path);
    parts.emplace_back().movie.open(clip.path.c_str());
    scanTracks();
    openFurtherParts();
    readCodecExtensions();
    clip.partCount = uint32_t(parts.size());
    clip.frameCount = countFrames();

    // Rounds to the nearest whole rate: 24000 / 1001 becomes (24000 + 500) / 1001 = 24. A timecode
    // track that counts at another rate is dropped, and the clip then starts at frame 0.
    const auto rate = uint32_t((clip.videoTimeScale + uint64_t(clip.frameDuration / 2)) / clip.frameDuration);
    if (!clip.hasTimecode || clip.timecode.rate != rate) {
        clip.hasTimecode = false;
        clip.timecode = {0, rate, clip.videoTimeScale > 1000};
    }
    findMovieMetadata();
    readSensorParams();

    // Stored sidecars name frames by the timecode of the first part, also where the clip's own is corrected below.
    const ZelkSidecarClip sidecarClip{.calibration = clip.calibration,
        .frameCount = clip.frameCount,
        .startFrame = clip.timecode.startFrame,
        .timecodeRate = clip.timecode.rate,
        .dropFrame = clip.timecode.dropFrame,
        .perFrameTimeline = perFrameTimeline};
    sidecarFile.emplace(clip.path, sidecarClip, errorDelegate);
    // A lone part goes on to the validation only if the second card's file is there but unusable.
    // The validation then refuses the clip, as the metadata gives more parts than the one that is
    // open.
    if (parts.size() == 1 && !hasUnusableSecondCard()) return;
    sidecarFile->refresh();
    validateMulticard();
}

void ZelkMovieReader::scanTracks()
{
    for (uint32_t i = 0; i < parts.front().movie.tracks().size(); ++i) {
        try {
            examineTrack(i);
        } catch (const std::system_error&) {
            throw; // the track may be sound
        } catch (const std::bad_alloc&) {
            throw;
        } catch (const std::exception&) {
            // The clip can do without a damaged track.
        }
    }
    // The scale is also still 0 if the only video track was damaged, as scanTracks passes over its
    // exception.
    if (clip.videoTimeScale == 0) refuse("Movie does not contain a video track, file corrupt?");
}

void ZelkMovieReader::examineTrack(uint32_t index)
{
    CVNQTMovie::QTMovieReader& movie = parts.front().movie;
    const CVNQTMovie::ReaderTrack& track = movie.tracks()[index];
    switch (track.type) {
    case TrackType::Video:
        if (clip.videoTimeScale != 0) break;
        parts.front().videoTrack = index;
        clip.video = *movie.getVideoTrackInfo(index);
        // Comes last because a scale other than 0 marks the video track as found. If
        // getVideoTrackInfo throws, a later video track still gets its turn.
        clip.videoTimeScale = track.timeScale;
        break;
    case TrackType::Sound: {
        const CVNQTMovie::AudioTrackInfo sound = *movie.getAudioTrackInfo(index);
        // Takes the first sound track whose time scale is its sample rate. Only then is a sample's
        // number also its time, as getAudioSampleInfo assumes when it compares the two.
        if (clip.audio || sound.sampleRate != track.timeScale) break;
        const uint64_t movieSamples = uint64_t(movie.movieDuration()) * track.timeScale / movie.movieTimeScale();
        // Callers size buffers by this count, so it must not be larger than the file has room for.
        const uint64_t sampleSize = uint64_t(sound.channels) * sound.bitsPerSample / 8;
        // The divisor is at least 1, as a description with no channels or no bits gives a sample
        // size of 0.
        const uint64_t fileSamples = movie.size() / std::max<uint64_t>(sampleSize, 1);
        const auto countWith = [&](uint64_t silence) {
            return std::min({silence + track.sampleCount, movieSamples, fileSamples});
        };
        clip.audio = {sound, index, countWith(0)};
        // The sound is described as little-endian from here on, so getAudioSampleInfo has to
        // reverse the bytes of each sample by the size kept here.
        if (isBigEndianPcm(sound)) {
            swappedSoundSize = sound.bitsPerSample / 8;
            clip.audio->info.littleEndian = true;
        }
        if (track.edits.count() > 1) { // the first may be empty, if the sound begins after the picture
            // An empty run at time 0 tells when the sound begins. That silence counts as samples:
            // 48000 samples that begin at 24000 make 72000, unless the movie or the file is too
            // short for them.
            const CVNQTMovie::SampleRun start = movie.lookupSamples(index, 0, 1);
            if (start.count == 0) clip.audio->sampleCount = countWith(start.time);
        }
        break;
    }
    case TrackType::Timecode: {
        const auto& description = std::get<CVNQTMovie::TimecodeDescription>(track.description->media);
        uint8_t startFrame[4];
        // Samples are numbered from 1. The first one holds the number of the clip's first frame,
        // and if it can't be read, the exception leaves hasTimecode unset.
        movie.readSampleData(index, 1, 1, startFrame);
        clip.timecode = {loadBigEndian<uint32_t>(startFrame), description.framesPerSecond(), description.isDropFrame()};
        clip.hasTimecode = true;
        break;
    }
    case TrackType::TimedMetadata:
        if (track.description) examineMotionTrack(index);
        break;
    default:
        break;
    }
}

void ZelkMovieReader::examineMotionTrack(uint32_t index)
{
    CVNQTMovie::QTMovieReader& movie = parts.front().movie;
    const auto& description = *movie.tracks()[index].description;
    for (const auto& key : std::get<CVNQTMovie::TimedMetadataDescription>(description.media).keys) {
        const auto known = std::ranges::find(motionDataDescriptors(), key);
        if (known == motionDataDescriptors().end()) return;
        MotionTrack& track = motionTracks[size_t(known - motionDataDescriptors().begin())];
        // Callers size buffers by these numbers, so a damaged track must not claim more than the file can hold.
        const uint64_t fileSize = movie.size();
        const uint64_t sampleCount = movie.sampleCount(index);
        track = {index, movie.trackTimeScale(index), uint32_t(std::min(sampleCount, fileSize))};
        const uint32_t floatsPerSample = readExtension(index, code("flps")).value_or(3);
        // Three floats make a sample of 8 + 12 = 20 bytes. The number of floats is stored only if
        // the first sample has this size and the file has room for all samples, and
        // readMotionDataSamples gives nothing for a track with 0 floats.
        const uint64_t sampleSize = motionSampleSize(floatsPerSample);
        if (movie.firstSampleSize(index) == sampleSize && sampleCount <= fileSize / sampleSize)
            track.floatsPerSample = floatsPerSample;
    }
}

// A camera may spread the frames over several cards. The other cards' files have the clip's name with a digit behind
// it, from 2 on.
void ZelkMovieReader::openFurtherParts()
{
    // The search ends at the first file that can't be opened, which is no error here. A file that
    // opens but has no video track of the same time scale is left out, and the search goes on with
    // the next digit. A part's place in the list decides which frames it supplies.
    for (char digit = '2'; digit <= '9'; ++digit) {
        Part& part = parts.emplace_back();
        try {
            part.movie.open((clip.path + digit).c_str());
        } catch (const std::exception&) {
            parts.pop_back();
            return;
        }
        const auto& tracks = part.movie.tracks();
        const auto video = std::ranges::find_if(tracks, [&](const CVNQTMovie::ReaderTrack& track) {
            return track.type == TrackType::Video && track.timeScale == clip.videoTimeScale;
        });
        if (video == tracks.end())
            parts.pop_back();
        else
            part.videoTrack = uint32_t(video - tracks.begin());
    }
}

// Returns the number in an extension atom of one of the clip file's tracks.
std::optional<uint32_t> ZelkMovieReader::readExtension(uint32_t track, uint32_t type)
{
    // A payload of any size other than four bytes counts as absent, so the callers take their
    // default or refuse the clip.
    uint8_t payload[4];
    if (parts.front().movie.findSampleDescriptionExtension(track, type, payload) != sizeof payload) return std::nullopt;
    return loadBigEndian<uint32_t>(payload);
}

void ZelkMovieReader::readCodecExtensions()
{
    const uint32_t track = parts.front().videoTrack;
    const auto version = readExtension(track, code("bver"));
    if (!version) refuse(noCodecMetadata);
    if (*version > 1) refuse("Movie version too new");
    clip.calibrationVariant = readExtension(track, code("ctrn")).value_or(1);
    // A single part with time scale 24 has frames of duration 1, and one with 24000 has frames of
    // duration 1001. This holds only where the track doesn't give the duration itself.
    const uint32_t usualDuration = parts.size() * clip.videoTimeScale > 1000 ? 1001 : 1;
    clip.frameDuration = readExtension(track, code("bfdn")).value_or(usualDuration);
    // Frame counts, rates and lookups all divide by this duration.
    if (clip.frameDuration == 0) refuse(noCodecMetadata);
}

uint64_t ZelkMovieReader::countFrames() const
{
    uint64_t count = 0;
    for (size_t i = 0; i < parts.size(); ++i) {
        const uint64_t duration = parts[i].movie.tracks()[parts[i].videoTrack].duration;
        const uint32_t movieScale = parts[i].movie.movieTimeScale();
        // A movie with another time scale has rounded the duration, so take the nearest whole frame.
        const uint64_t frames =
            movieScale == clip.videoTimeScale
                ? duration / clip.frameDuration
                : (CVNQTMovie::rescaleToNearest(duration, movieScale, clip.videoTimeScale) + clip.frameDuration / 2) /
                      clip.frameDuration;
        // Part i holds the frames i, i + n, i + 2n and so on of n parts. With two parts of 5 and 4
        // frames, the first gives 1 + 4 * 2 = 9 and the second 2 + 3 * 2 = 8, so the clip has 9
        // frames.
        if (frames != 0) count = std::max(count, i + 1 + (frames - 1) * parts.size());
    }
    return count;
}

void ZelkMovieReader::findMovieMetadata()
{
    // Notes only where each value lies, and readMovieMetadata fetches it when it is wanted. If a
    // key occurs twice, the later item replaces the earlier one, even when the later one doesn't
    // fit and so leaves the key without a value.
    for (auto item = parts.front().movie.movieMetadata(); !item.atEnd(); item.next()) {
        char name[128];
        item.readKeyName(name);
        const ZelkMetadataKeyInfo* key = findClipMetadataKey(name);
        if (!key) continue;
        const bool fits = item.valueType() == wellKnownTypeOf(key->valueType) &&
                          item.valueSize() >= metadataValueSize(key->valueType);
        movieMetadata[size_t(key->key)] = fits ? MetadataItem{item.valueOffset(), item.valueSize()} : MetadataItem{};
    }
}

MetadataEntry ZelkMovieReader::readMovieMetadata(ZelkMetadataKey key)
{
    const MetadataItem& item = movieMetadata[size_t(key)];
    // Offset 0 stands for a key that has no usable item.
    if (item.fileOffset == 0) return {};
    const ZelkMetadataType type = clipMetadataKeyInfo(key).valueType;
    const size_t numberSize = metadataValueSize(type); // other atoms may follow a number in its item
    std::string value(numberSize != 0 ? numberSize : item.size, '\0');
    if (parts.front().movie.blockCache().read(item.fileOffset, value.data(), value.size()) != value.size())
        refuse("Failed reading data, corrupt file?");
    swapMetadataValue(type, value);
    return MetadataEntry(std::move(value));
}

void ZelkMovieReader::readSensorParams()
{
    // Stricter than readMovieMetadata, which ignores what follows a number in its item: here the
    // number must fill the item, or it counts as missing.
    const auto readExactly = [this](ZelkMetadataKey key) {
        const MetadataEntry number = readMovieMetadata(key);
        return number.data.size() == movieMetadata[size_t(key)].size ? number : MetadataEntry();
    };
    // Going through c_str cuts the name at its first zero byte, so that padding can't spoil the
    // search for the model.
    clip.cameraType = readMovieMetadata(ZelkMetadataKey::CameraType).data.c_str();
    const auto model = cameraModelFromName(clip.cameraType);
    const MetadataEntry generation = readExactly(ZelkMetadataKey::ViewingCvngen);
    if (model && !generation.isNull)
        clip.calibration = findCameraCalibration(*model, clip.calibrationVariant, generation.as<uint16_t>());
    if (!clip.calibration.found) refuse("failed to determine sensor-params, corrupt file?");

    const auto gains = clip.calibration.record->data->analogGains;
    const MetadataEntry gain = readExactly(ZelkMetadataKey::AnalogGain);
    // A camera with a single analog gain takes it from the calibration, whatever the file says.
    // With several, the file must tell which one was used.
    if (gains.size() != 1 && gain.isNull) refuse("failed to read analogGain, corrupt file?");
    clip.analogGain = gains.size() == 1 ? gains.front().analogGain : gain.as<float>();
    const MetadataEntry isConstant = readExactly(ZelkMetadataKey::AnalogGainIsConstant);
    // A clip that doesn't say so counts as recorded with constant gain.
    clip.analogGainIsConstant = isConstant.isNull || isConstant.as<uint16_t>() != 0;
}

// A user may open the first of several cards alone. But when the second card's file is there and can't be used, we
// would show half the frames as if they were the whole clip.
bool ZelkMovieReader::hasUnusableSecondCard()
{
    return hasSecondCard(clip.path) && readMovieMetadata(ZelkMetadataKey::MulticardVolumeCount).as<uint32_t>() > 1;
}

// Each part counts only its own frames, so the frame rate and the first timecode of them all come from the metadata.
void ZelkMovieReader::validateMulticard()
{
    const MetadataEntry frameRate = readMovieMetadata(ZelkMetadataKey::FormatFrameRate);
    const MetadataEntry partCount = readMovieMetadata(ZelkMetadataKey::MulticardVolumeCount);
    const MetadataEntry firstTimecode = readMovieMetadata(ZelkMetadataKey::MulticardTimecode);
    if (frameRate.isNull) refuse("Unable to find format_frame_rate Metadata value for multicard recording\n");
    if (partCount.isNull || partCount.as<uint32_t>() != parts.size())
        refuse("Unable to find all parts of a multicard recording\n");

    constexpr uint32_t noTimecode = 0xFFFFFFFF;
    const auto packed = firstTimecode.isNull ? noTimecode : firstTimecode.as<uint32_t>();
    // Adding half of 65536 rounds to the nearest whole rate: 23.976 is stored as 1571291 and gives
    // 24.
    const auto rate = uint32_t((frameRate.as<uint32_t>() + uint64_t(0x8000)) >> 16); // the file has 16.16
    ZelkTimecodeBase& timecode = clip.timecode;
    if (packed == noTimecode) {
        // Without a timecode in the metadata, the first part's start is scaled to the rate of the
        // whole clip: from 12 to 24 frames per second, frame 43200 becomes 86400.
        const float scale = float(rate) / float(timecode.rate);
        timecode.startFrame = truncateToInteger<uint32_t>(std::round(scale * float(timecode.startFrame)));
    } else {
        timecode.startFrame = timecodeToFrame(packed, rate);
        // The highest bit of the packed timecode is the flag for drop-frame counting.
        timecode.dropFrame = packed >> 31;
    }
    // Must follow the scaling above, which still needs the first part's own rate.
    timecode.rate = rate;
}

std::string ZelkMovieReader::formatTimecode(uint64_t frame) const
{
    return frameToTimecodeText(clip.timecode.startFrame + frame, clip.timecode.rate, clip.timecode.dropFrame);
}

uint64_t ZelkMovieReader::maxFrameSize()
{
    // The size is worked out at the first call and kept, with 0 meaning that this is still to be
    // done.
    if (largestSample == 0)
        for (const Part& part : parts)
            largestSample = std::max(largestSample, part.movie.largestSampleSize(part.videoTrack));
    return largestSample;
}

ZelkFrameSample ZelkMovieReader::getFrameSampleInfo(uint64_t frame, uint32_t flags)
{
    // In a clip of two parts, frame 7 is frame 3 of the part with index 1.
    const auto partIndex = uint32_t(frame % parts.size());
    const uint64_t frameInPart = frame / parts.size();
    Part& part = parts[partIndex];
    // Where movie and video have different time scales, a sample may begin a little before or after its frame's time.
    const uint64_t halfFrame = clip.frameDuration / 2;
    // Aims at the middle of the frame, so that small shifts don't lead to a neighbour: frame 3
    // with duration 1001 is looked up at 3503. A sample that begins at 3000 instead of 3003 still
    // counts as frame 3, since 3500 / 1001 is 3.
    const CVNQTMovie::SampleRun run =
        part.movie.lookupSamples(part.videoTrack, frameInPart * clip.frameDuration + halfFrame, 1);
    const uint64_t found = (run.time + halfFrame) / clip.frameDuration;
    // For a dropped frame the lookup may find a sample that belongs to another frame. With
    // acceptDroppedFrame the caller gets that sample, and its number tells which frame it really
    // is.
    if (!(flags & acceptDroppedFrame) && (found != frameInPart || run.count == 0)) throw FrameDropped();
    return {.frame = found * parts.size() + partIndex,
        .frameCount = run.duration / clip.frameDuration,
        .part = partIndex,
        .fileOffset = run.fileOffset,
        .byteCount = run.byteCount};
}

ZelkFrameRead ZelkMovieReader::readFrame(
    uint64_t frame, ZelkMetadataPerFrameRecord* record, std::span<uint8_t> buffer, uint32_t flags)
{
    // The buffer's size selects what is read. An empty buffer asks for sizes and metadata only,
    // one of up to frameHeaderSize bytes gets the beginning of the frame, and a larger one gets
    // the whole frame.
    const bool wholeFrame = buffer.size() > frameHeaderSize;
    if (buffer.empty() != (buffer.data() == nullptr))
        refuse("buffer and buffer size must both be non-zero or neither be non-zero");
    if (wholeFrame && uintptr_t(buffer.data()) % systemPageSize() != 0) refuse("buffer must be page aligned");
    if (wholeFrame && buffer.size() % systemPageSize() != 0) refuse("buffer size must be page aligned");

    ZelkFrameRead read{getFrameSampleInfo(frame, flags)};
    if (read.sample.byteCount == 0) {
        // A sample without bytes has no atom, so the record becomes all zero and doesn't get the
        // usual defaults.
        if (record) *record = {};
        return read;
    }
    const auto sample = wholeFrame ? readWholeSample(read.sample, buffer) : readSampleHead(read.sample);
    const size_t metadataSize = frameMetadataSize(sample, read.sample.byteCount);
    if (record) *record = parseFrameMetadata(sample.first(metadataSize));

    const auto payload = sample.subspan(metadataSize);
    // Counts from the sample's full size, because the payload is only its beginning when the
    // buffer is small.
    read.usedSize = read.sample.byteCount - metadataSize;
    if (flags & convertedFrameHeader) {
        if (buffer.size() < frameHeaderSize) refuse("insufficient buffer for image header");
        if (payload.size() < frameHeaderSize) refuse(invalidFrameHeader);
        // The converted header goes to the buffer's start, while the frame stays where it was
        // read. With 904 bytes before the sample and an atom of 256, the distance is 1160. The
        // header is told of it, and the used size grows by it.
        const uint64_t distance = wholeFrame ? uint64_t(payload.data() - buffer.data()) : 0;
        ZelkFrameHeader header;
        // Works on a copy, because the payload may lie at any alignment and may overlap the
        // buffer's start.
        std::memcpy(&header, payload.data(), frameHeaderSize);
        if (!convertFrameHeader(header, read.usedSize, uint32_t(distance))) refuse(invalidFrameHeader);
        std::memcpy(buffer.data(), &header, frameHeaderSize);
        read.usedSize += distance;
    } else {
        // For a whole frame, source and target lie in the same buffer. Copying forwards is right
        // there, as the target begins before the source.
        std::ranges::copy(payload.first(std::min(payload.size(), buffer.size())), buffer.begin());
    }
    return read;
}

// Reads all pages that the sample touches, and returns the sample in them.
std::span<uint8_t> ZelkMovieReader::readWholeSample(const ZelkFrameSample& sample, std::span<uint8_t> buffer)
{
    // With pages of 4096 bytes, a sample of 10000 bytes at offset 5000 has 904 bytes before it. It
    // needs 10904 bytes, so three pages or 12288 bytes are read from offset 4096.
    const uint64_t head = sample.fileOffset % systemPageSize();
    const uint64_t needed = head + sample.byteCount;
    const uint64_t total = inWholePages(needed);
    if (total > buffer.size()) refuse("insufficient buffer size to read aligned frame");
    // The last page may reach beyond the end of the file, so a short read is fine as long as it
    // includes the sample.
    if (parts[sample.part].movie.file().readAt(buffer.data(), total, sample.fileOffset - head) < needed)
        refuse(sampleUnreadable);
    return buffer.subspan(head, sample.byteCount);
}

// Reads the metadata and the frame header. A short sample may end before them.
std::span<uint8_t> ZelkMovieReader::readSampleHead(const ZelkFrameSample& sample)
{
    const auto read = [&](uint64_t size) {
        sampleHead.resize(std::min(size, sample.byteCount));
        File& file = parts[sample.part].movie.file();
        if (file.readAt(sampleHead.data(), sampleHead.size(), sample.fileOffset) != sampleHead.size())
            refuse(sampleUnreadable);
    };
    read(maxFrameMetadataSize + frameHeaderSize);
    const size_t metadataSize = frameMetadataSize(sampleHead, sample.byteCount);
    // An atom larger than our own pushes the frame header out of the first read, so the head is
    // read again with room for both. The returned span points into sampleHead and holds only until
    // the next call.
    if (metadataSize > maxFrameMetadataSize) read(metadataSize + frameHeaderSize);
    return sampleHead;
}

ZelkMetadataPerFrameRecord ZelkMovieReader::parseFrameMetadata(std::span<const uint8_t> atom) const
{
    ZelkMetadataPerFrameRecord record = decodeFrameMetadata(atom);
    // A gain of 0 means that the atom had none. The frame's ISO then leads to the gain, and the
    // clip's own gain serves where the camera doesn't know that ISO.
    if (record.analogGain == 0) {
        const IsoEntry* iso = findIsoEntry(*clip.calibration.table, record.iso);
        record.analogGain = iso ? analogGainOf(*clip.calibration.table, *iso) : clip.analogGain;
    }
    return record;
}

ZelkMetadataPerFrameRecord ZelkMovieReader::applySidecarFrameMetadata(
    uint64_t frame, const ZelkMetadataPerFrameRecord& record)
{
    ZelkMetadataPerFrameRecord changed = record;
    for (const ZelkMetadataPerFrameKeyInfo& key : frameMetadataKeyInfo()) {
        const MetadataEntry* value = sidecar().getPerFrameValue(frame, key.key);
        if (value) setFrameMetadataValue(changed, key.key, *value);
    }

    // The camera offers only some ISO values at the analog gain with which the frame was recorded.
    if (changed.iso != record.iso) {
        const CameraCalibrationTable& camera = *clip.calibration.table;
        const IsoEntry* iso = findIsoEntry(camera, changed.iso);
        if (!iso || iso->gainIndex != gainIndexOf(camera, changed.analogGain)) changed.iso = record.iso;
    }
    return changed;
}

CVNQTMovie::SampleRun ZelkMovieReader::getAudioSampleInfo(
    uint64_t firstSample, uint32_t maximumCount, std::span<uint8_t> buffer)
{
    if (!clip.audio || firstSample >= clip.audio->sampleCount) return {};
    const auto count = uint32_t(std::min<uint64_t>(maximumCount, clip.audio->sampleCount - firstSample));
    CVNQTMovie::QTMovieReader& movie = parts.front().movie;
    auto run = movie.lookupSamples(clip.audio->index, firstSample, count, buffer);
    if (run.count == 0 && run.time > firstSample) { // there is no sound until then
        // Silence ends where the sound begins. If that is at 24000, a request for 1024 samples
        // from 23500 gets 500, and the caller asks again for the rest.
        run.count = uint32_t(std::min<uint64_t>(count, run.time - firstSample));
        run.byteCount = run.count * movie.firstSampleSize(clip.audio->index);
        // Without a buffer the caller learns only the size that it needs.
        if (!buffer.data()) return run;
        if (run.byteCount > buffer.size()) refuse("dataOut array is too small");
        fillWithSilence(buffer.first(run.byteCount), clip.audio->info);
        return run;
    }
    if (swappedSoundSize > 1 && buffer.data()) CVNQTMovie::reverseEach(buffer.first(run.byteCount), swappedSoundSize);
    return run;
}

uint32_t ZelkMovieReader::readMotionDataSamples(
    ZelkMotionDataKind kind, uint32_t firstSample, uint32_t count, std::span<float> sampleDataOut)
{
    const MotionTrack& track = motionTrack(kind);
    if (track.floatsPerSample == 0) return 0;
    if (!sampleDataOut.data()) refuse("sampleDataOut was nullptr");
    const uint64_t floatCount = track.floatsPerSample;
    // The inner minimum keeps the subtraction from wrapping around when the first sample lies
    // beyond the end. The count is then 0.
    count = std::min(count, track.sampleCount - std::min(firstSample, track.sampleCount));
    // A buffer that is too small gets nothing at all, not a part of the samples.
    if (count * floatCount > sampleDataOut.size()) return 0;

    CVNQTMovie::QTMovieReader& movie = parts.front().movie;
    const uint64_t sampleSize = motionSampleSize(track.floatsPerSample);
    std::vector<uint8_t> buffer;
    float* out = sampleDataOut.data();
    for (uint32_t done = 0; done < count;) {
        // Callers count samples from 0, the movie from 1.
        const uint32_t first = firstSample + done + 1;
        // The first call has no buffer and only tells the size of the run. The second one reads
        // it.
        const auto run = movie.getMediaSamples(track.index, first, std::min(count - done, track.timeScale), {});
        if (run.count == 0) throw std::runtime_error("getMediaSamples() failed to read any motion data samples");
        // The loop below steps by a fixed size, so it can't go through a run with samples of
        // another size. The caller gets the number of samples copied until then.
        if (run.byteCount != run.count * sampleSize) return done;
        buffer.resize(run.byteCount + 2 * movie.blockSize());
        movie.getMediaSamples(track.index, first, run.count, buffer);
        const uint8_t* sample = buffer.data() + run.headBytes + motionSampleHeaderSize;
        for (uint32_t i = 0; i < run.count; ++i, sample += sampleSize, out += floatCount)
            std::memcpy(out, sample, floatCount * sizeof(float));
        done += run.count;
    }
    return count;
}

// Refreshes before each access, so the methods that look up values go through here and don't use
// sidecarFile directly.
ZelkSidecarFile& ZelkMovieReader::sidecar()
{
    sidecarFile->refresh();
    return *sidecarFile;
}

bool ZelkMovieReader::hasMetadata(ZelkMetadataKey key)
{
    // Looks only at whether the movie has an item, not at whether it can be read. A damaged one
    // therefore counts as present, and its value may be null.
    return sidecar().getClipValue(key) || movieMetadata.at(size_t(key)).fileOffset != 0;
}

MetadataEntry ZelkMovieReader::metadata(ZelkMetadataKey key)
{
    // The sidecar's value wins, and the movie's item isn't even read then.
    if (const MetadataEntry* changed = sidecar().getClipValue(key)) return *changed;
    try {
        return readMovieMetadata(key);
    } catch (const std::invalid_argument&) {
        return {};
    }
}

} // namespace zelk
