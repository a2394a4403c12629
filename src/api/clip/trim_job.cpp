// The first step of an export opens the new file and writes its metadata. Then each step writes a frame with its sound,
// and the last one writes the motion data and finishes the file.

#include "api/clip/trim_job.h"

#include "api/clip/clip_attributes.h"
#include "api/clip/frame_processing.h"
#include "api/codec.h"
#include "container/metadata_iterators.h"

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <limits>
#include <map>
#include <stdexcept>
#include <vector>

namespace zelk {
namespace {

using Key = ZelkMetadataKey;
using Metadata = std::map<Key, MetadataEntry>;

// The new clip gets the 3D LUT as its embedded one, also when it was switched off.
Metadata lutMetadata(const ClipProcessingBlock& block)
{
    // The sidecar LUT wins whenever there is one, unless the mode selects an embedded LUT that
    // exists. It therefore also wins when the LUT is switched off.
    const bool takesEmbedded = !block.sidecarLut || (block.lutMode == embeddedLutMode && block.embeddedLut);
    const Ref<ZelkPost3DLut>& lut = takesEmbedded ? block.embeddedLut : block.sidecarLut;
    uint32_t mode = block.lutMode;
    // The chosen LUT becomes the embedded one, so the mode must follow it. An active sidecar LUT
    // is written with the embedded mode. If the mode says embedded but only a sidecar LUT exists,
    // none was active, and the mode becomes disabled.
    if (lut) mode = block.activePost3DLut() ? embeddedLutMode : lutDisabled;
    Metadata metadata{{Key::Post3DLutMode, MetadataEntry(std::string(post3dLutModeNames[mode]))}};
    if (!lut) return metadata;
    const auto bytes = std::as_bytes(lut->shareData()->floats());
    metadata[Key::Post3DLutEmbeddedName] = MetadataEntry(lut->name());
    metadata[Key::Post3DLutEmbeddedTitle] = MetadataEntry(lut->title());
    metadata[Key::Post3DLutEmbeddedSize] = MetadataEntry(lut->size());
    metadata[Key::Post3DLutEmbeddedData] =
        MetadataEntry(std::string(reinterpret_cast<const char*>(bytes.data()), bytes.size()));
    return metadata;
}

// Returns every setting of a block. An automatic gamut compression gives a null value.
Metadata settingsMetadata(const ClipProcessingBlock& block)
{
    Metadata metadata;
    for (const ClipAttributeInfo& attribute : clipAttributeInfo()) {
        // Null values stay in the map on purpose: copyMetadata needs their keys to keep out the
        // old values of the clip.
        if (attribute.isSetting()) metadata[attribute.key] = attribute.toMetadata(block);
    }
    return metadata;
}

// Takes over the values on which a picture depends. The others, such as those of the lens, belong to the frame.
void applyFrameSettings(const ZelkMetadataPerFrameRecord& settings, ZelkMetadataPerFrameRecord& record)
{
    record.exposure = settings.exposure;
    record.iso = settings.iso;
    record.whiteBalanceKelvin = settings.whiteBalanceKelvin;
    record.whiteBalanceTint = settings.whiteBalanceTint;
    record.asShotKelvin = settings.asShotKelvin;
    record.asShotTint = settings.asShotTint;
    record.analogGain = settings.analogGain;
}

} // namespace

HRESULT createTrimJob(ZelkClip& clip, const std::string& path, uint64_t firstFrame, uint64_t frameCount,
    IZelkClipProcessingAttributes* clipAttributes, IZelkFrameProcessingAttributes* frameAttributes, IZelkJob** job)
{
    std::optional<ClipProcessingBlock> clipSettings;
    std::optional<ZelkMetadataPerFrameRecord> frameSettings;
    const uint64_t frames = clip.frameCount();
    // The order of these tests keeps the subtraction from wrapping, and no sum of the two
    // arguments can overflow. In a clip of 100 frames, a start of 90 allows 10 frames but not 11,
    // and a start of 100 allows none.
    if (path.empty() || frameCount == 0 || firstFrame > frames || frameCount > frames - firstFrame ||
        (clipAttributes && !readProcessingBlock(*clipAttributes, clipSettings.emplace())) ||
        (frameAttributes && !readFrameRecord(*frameAttributes, frameSettings.emplace()))) {
        return E_INVALIDARG;
    }
    return clip.codec().createJob(job, [&](IZelkCallback* callback) {
        return new ZelkTrimJob(
            clip, callback, path, {firstFrame, firstFrame + frameCount}, std::move(clipSettings), frameSettings);
    });
}

// The initialiser of copiesAudio calls audioSampleAt, which reads source, so range and source must
// stay declared before it in the class. The writer gets the job itself as its allocator.
ZelkTrimJob::ZelkTrimJob(ZelkClip& clip, IZelkCallback* callback, const std::string& path, Range range,
    std::optional<ClipProcessingBlock> clipSettings, const std::optional<ZelkMetadataPerFrameRecord>& frameSettings)
    : ZelkQueuedJob(clip.codec(), callback, clip.codec().trimQueue(), Abortable::Always),
      clip(&clip),
      clipSettings(std::move(clipSettings)),
      frameSettings(frameSettings),
      path(std::filesystem::absolute(path)),
      range(range),
      source(clip.info()),
      copiesAudio(source.audio && audioSampleAt(range.first) < source.audio->sampleCount),
      writer(std::make_unique<ZelkMovieWriter>(static_cast<ZelkMovieWriterAllocator&>(*this)))
{
}

// S_FALSE means that more steps follow, and S_OK that the file is finished. An empty currentFrame
// marks the first step.
HRESULT ZelkTrimJob::runStep()
{
    if (!currentFrame) {
        openOutput();
        copyMetadata();
        currentFrame = range.first;
        if (!isAborted()) callback->TrimProgress(this, 0);
        return S_FALSE;
    }
    if (*currentFrame < range.end) {
        // This comes before copyFrame, which moves currentFrame on. Four recorded frames report 0,
        // 0.25, 0.5 and 0.75, so the progress never reaches 1.
        const float progress = float(*currentFrame - range.first) / float(range.end - range.first);
        const HRESULT result = copyFrame();
        if (result == S_FALSE && !isAborted()) callback->TrimProgress(this, progress);
        return result;
    }
    // A range without a single recorded picture fails here instead of leaving a file without
    // video.
    if (!hasFrame) return E_FAIL;
    copyMotionData();
    writer->finish();
    return S_OK;
}

void ZelkTrimJob::complete(HRESULT result)
{
    // The writer is gone before the callback runs, and the output is discarded for any result but
    // S_OK. The caller sees each failure as E_FAIL.
    if (result != S_OK) writer->discard();
    writer.reset();
    callback->TrimComplete(this, result == S_OK ? S_OK : E_FAIL);
}

void ZelkTrimJob::drop()
{
    writer->discard();
    writer.reset();
}

void ZelkTrimJob::openOutput()
{
    writer->open(path, source.partCount * source.videoTimeScale, source.frameDuration);
    writer->addVideoTrack(source.video.format, source.video.width, source.video.height, source.calibrationVariant);
    if (source.hasTimecode) {
        // The start moves along with the range, so that the frames keep their timecode. A source
        // that starts at 100 and is cut from frame 24 gives 124.
        writer->addTimecodeTrack(source.timecode.startFrame + uint32_t(range.first), source.timecode.dropFrame);
    }
    if (copiesAudio) writer->addAudioTrack(source.audio->info);
}

void ZelkTrimJob::copyMetadata()
{
    // The map is filled in order of precedence: first the LUT, then the settings, then the
    // metadata of the source clip. Neither merge nor try_emplace replaces a key that is already
    // there, so changing the order would change which value wins.
    const ClipProcessingBlock block = clipSettings ? *clipSettings : clip->processingBlock();
    Metadata metadata = lutMetadata(block);
    if (clipSettings || block.isInherited) metadata.merge(settingsMetadata(block));
    {
        const ZelkClip::Session reader(*clip);
        for (ZelkMetadataIterator item(*reader); !item.atEnd(); item.next()) {
            const ZelkMetadataKeyInfo& key = clipMetadataKeyInfo(item.key());
            // The LUT keys come from lutMetadata alone. Copying them from the source could bring
            // back a LUT that the settings no longer have.
            if (key.internal || std::string_view(key.name).starts_with("post_3dlut")) continue;
            const auto [entry, isNew] = metadata.try_emplace(item.key(), item.value());
            // A null value is an error only when it comes from the source clip. If a setting
            // already holds the key, the value of the source doesn't matter.
            if (isNew && entry->second.isNull) throw std::runtime_error("Variant read failed");
        }
    }
    for (const auto& [key, value] : metadata) {
        // A setting that is null is left out of the new file, and the value of the source doesn't
        // take its place.
        if (!value.isNull) writer->setMetadata(key, value);
    }
}

uint64_t ZelkTrimJob::audioSampleAt(uint64_t frame) const
{
    // The position is calculated from the frame number and not added up, so rounding errors don't
    // grow. At 30000/1001 frames per second and 48000 Hz, frame 1 starts at sample 1601 and frame
    // 5 at exactly 8008. The source must have audio.
    return uint64_t(clipRate().sampleAt(frame, source.audio->info.sampleRate));
}

// Returns the sample that the clip shows at a frame, and the frame at which it shows the next one. This asks every
// part, since a part knows only its own frames.
ZelkTrimJob::ShownFrame ZelkTrimJob::frameShownAt(ZelkMovieReader& reader, uint64_t frame) const
{
    // The end starts at the end of the range and is only lowered to values above the frame. It
    // therefore stays above the frame, and the export moves on with each copied frame.
    ShownFrame shown{{}, range.end};
    const uint64_t parts = source.partCount;
    for (uint64_t distance = 0; distance < parts; ++distance) {
        // This asks about the latest frame of each part that isn't after the wanted one, or the
        // first frame of a part that hasn't started yet. With 4 parts, frame 1 leads to the frames
        // 1, 0, 3 and 2.
        const uint64_t inPart = frame >= distance ? frame - distance : frame + parts - distance;
        const ZelkFrameSample sample = reader.getFrameSampleInfo(inPart, acceptDroppedFrame);
        uint64_t next = sample.frame;
        if (sample.byteCount != 0 && sample.frame <= frame) {
            // A part shows its sample until its own next frame, which is as many frames away as
            // there are parts. With 2 parts, a sample at 10 that counts once lasts until 12, and
            // one that counts three times until 16. The second value covers a sample that ended
            // before the frame asked for: one at 8, asked for at 10, also gives 12.
            next = std::max(sample.frame + sample.frameCount * parts, inPart + parts);
            if (shown.sample.byteCount == 0 || sample.frame > shown.sample.frame) shown.sample = sample;
        }
        if (next > frame) shown.end = std::min(shown.end, next);
    }
    return shown;
}

// Writes the current frame and moves on to the next one that was recorded. Returns E_OUTOFMEMORY when there is no
// buffer at the moment.
HRESULT ZelkTrimJob::copyFrame()
{
    const uint64_t frame = *currentFrame;
    // This session ends with the statement, since the buffers below must be allocated outside one.
    // The read then opens a new session.
    const ShownFrame shown = frameShownAt(*ZelkClip::Session(*clip), frame);
    ZelkMetadataPerFrameRecord record = defaultFrameMetadata;
    SampleBuffer image, sound;
    if (shown.sample.byteCount != 0) {
        const uint64_t size = frameBufferSize(shown.sample.byteCount);
        image.bytes = allocateBuffer(size);
        if (!image.bytes) return E_OUTOFMEMORY;
        const ZelkClip::Session reader(*clip);
        image.size = reader->readFrame(shown.sample.frame, &record, {image.bytes.get(), size}, 0).usedSize;
        // The sidecar values are those of the exported position, which can be later than the frame
        // whose picture is repeated there.
        record = reader->applySidecarFrameMetadata(frame, record);
    }
    // Both buffers are obtained before anything is written. When one is refused, the output and
    // currentFrame are unchanged, and the same frame can be tried again.
    if (copiesAudio && !readSound(audioSampleAt(frame), audioSampleAt(shown.end), sound)) return E_OUTOFMEMORY;

    if (image.size != 0) {
        hasFrame = true;
        const FrameRate rate{record.sensorRate[0], record.sensorRate[1]};
        // A repeated picture doesn't count, because its record belongs to an earlier frame.
        // Neither part of the rate may be zero, since sampleAt divides by one and multiplies by
        // the other.
        if (!sensorRate && shown.sample.frame == frame && rate.frames != 0 && rate.seconds != 0) sensorRate = rate;
        if (frameSettings) applyFrameSettings(*frameSettings, record);
        uint8_t* const data = image.bytes.release();
        // Positions count from the start of the range, and the duration covers the gap up to the
        // next picture. In a range from 10, frame 14 with the next picture at 17 is written at 4
        // for 3 frames. The address travels along as user data and comes back in
        // releaseVideoSample, which frees the buffer.
        writer->writeFrame(frame - range.first, uint32_t(shown.end - frame), record, {data, image.size},
            reinterpret_cast<uint64_t>(data));
    }
    if (sound.sampleCount != 0) {
        uint8_t* const data = sound.bytes.release();
        writer->writeAudioSamples(sound.sampleCount, {data, sound.size}, reinterpret_cast<uint64_t>(data));
    }
    currentFrame = shown.end;
    return S_FALSE;
}

// Returns false when there is no buffer at the moment.
bool ZelkTrimJob::readSound(uint64_t first, uint64_t end, SampleBuffer& sound)
{
    const ZelkAudioTrack& track = *source.audio;
    // The end is limited to the track and then raised to at least the first sample, so the
    // difference can't wrap. In a track of 1000 samples, 900 to 1100 gives 100, and 1200 to 1300
    // gives 0.
    const uint64_t wanted = std::max(std::min(end, track.sampleCount), first) - first;
    const uint64_t size = wanted * track.info.channels * track.info.bitsPerSample / 8;
    if (size == 0) return true;
    sound.bytes = allocateBuffer(size);
    if (!sound.bytes) return false;
    while (sound.sampleCount < wanted) {
        // A call may return fewer samples than wanted, so the loop goes on behind those it has. A
        // run of 0 ends it early, and the counts then cover only what was read.
        const auto run = ZelkClip::Session(*clip)->getAudioSampleInfo(first + sound.sampleCount,
            uint32_t(wanted - sound.sampleCount), {sound.bytes.get() + sound.size, size - sound.size});
        if (run.count == 0) break;
        sound.sampleCount += run.count;
        sound.size += run.byteCount;
    }
    return true;
}

void ZelkTrimJob::copyMotionData()
{
    // The rate of the sensor can differ from that of playback, and it decides which motion samples
    // belong to a frame. Without one, the playback rate stands in.
    const FrameRate frameRate = sensorRate.value_or(clipRate());
    for (const ZelkMotionDataKind kind : {ZelkMotionDataKind::Gyroscope, ZelkMotionDataKind::Accelerometer}) {
        const auto [rate, sampleCount] = clip->motionStreamInfo(kind);
        if (rate == 0 || sampleCount == 0) continue;
        const auto sampleAt = [&, rate = rate, end = sampleCount](uint64_t frame) {
            return uint32_t(std::min<__uint128_t>(frameRate.sampleAt(frame, rate), end));
        };
        // At least one sample is taken, even when the range lies after the motion data. At 24
        // frames and 200 samples per second, the frames 48 to 72 give the samples 400 to 600. If
        // the stream has only 500 samples, the frames 72 to 96 give just sample 499.
        const uint32_t first = std::min(sampleAt(range.first), sampleCount - 1);
        const uint32_t count = std::max(sampleAt(range.end) - first, 1u);

        uint32_t floatCount = 0;
        std::vector<float> samples;
        {
            // The session ends before the writer is called, since the writer may allocate through
            // this job, and that must not happen within a session.
            const ZelkClip::Session reader(*clip);
            floatCount = reader->motionDataFloatsPerSample(kind);
            samples.resize(size_t{floatCount} * count);
            if (samples.empty() || reader->readMotionDataSamples(kind, first, count, samples) != count)
                throw std::runtime_error("Failed to read motion data");
        }
        writer->addMotionDataTrack(kind, rate, floatCount);
        writer->writeMotionDataSamples(kind, samples);
    }
}

void ZelkTrimJob::FreeScratch::operator()(uint8_t* buffer) const
{
    context->freeScratch(buffer);
}

// Don't call this within a session, since the caller's resource manager may call the clip. Returns null when the
// manager refuses, or when the size doesn't fit into its 32 bits.
ZelkTrimJob::ScratchBuffer ZelkTrimJob::allocateBuffer(uint64_t size)
{
    PipelineContext& context = codec.dispatcher().context();
    const bool fits = size <= std::numeric_limits<uint32_t>::max();
    return {static_cast<uint8_t*>(fits ? context.allocateScratch(uint32_t(size)) : nullptr), {&context}};
}

void* ZelkTrimJob::allocate(uint64_t minimumSize, uint64_t requestedSize, uint64_t& grantedSize)
{
    // This serves the writer's own buffers. Unlike the buffers in copyFrame, a refusal here throws
    // and isn't reported as a temporary shortage.
    grantedSize = requestedSize == noPreference ? minimumSize : requestedSize;
    void* const buffer = allocateBuffer(grantedSize).release();
    if (!buffer) throw std::runtime_error("Failed to allocate");
    return buffer;
}

void ZelkTrimJob::reallocate(uint64_t newSize, void*& buffer, uint64_t& size)
{
    // The new buffer is obtained before the old one is freed, so a failure leaves the caller's
    // pointer and size as they were. Copying the smaller of both sizes also allows a buffer to
    // shrink.
    void* const larger = allocate(newSize, newSize, newSize);
    std::memcpy(larger, buffer, std::min(size, newSize));
    deallocate(buffer);
    buffer = larger;
    size = newSize;
}

void ZelkTrimJob::deallocate(void* buffer)
{
    codec.dispatcher().context().freeScratch(buffer);
}

void ZelkTrimJob::releaseVideoSample(uint64_t userData)
{
    deallocate(reinterpret_cast<void*>(userData));
}

void ZelkTrimJob::releaseAudioSample(uint64_t userData)
{
    deallocate(reinterpret_cast<void*>(userData));
}

} // namespace zelk
