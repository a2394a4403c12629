// One step of an export writes the head, one frame with its sound, or the motion data and the end.

#include "api/trim_job.h"

#include "api/attributes.h"
#include "api/codec.h"
#include "api/frame_processing.h"
#include "container/metadata_iterators.h"

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <stdexcept>
#include <system_error>

namespace zelk {

namespace {

using Key = ZelkMetadataKey;

using Metadata = std::map<Key, MetadataEntry>;

// The new clip carries the 3D LUT as its embedded one, also when it was not switched on.
Metadata lutMetadata(const ClipProcessingBlock& block)
{
    // The embedded LUT is taken if there is no sidecar LUT, or if it is the one selected. With
    // both present and the LUT switched off, the sidecar one is carried over.
    const bool takesEmbedded = !block.sidecarLut || (block.lutMode == embeddedLutMode && block.embeddedLut);
    const Ref<ZelkPost3DLut>& lut = takesEmbedded ? block.embeddedLut : block.sidecarLut;
    uint32_t mode = block.lutMode;
    // A LUT from a sidecar becomes the new clip's embedded one, so the old mode would point to the
    // wrong place. Without any LUT the mode stays as it was.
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

// Every setting of a block. An automatic gamut compression has no value.
Metadata settingsMetadata(const ClipProcessingBlock& block)
{
    Metadata metadata;
    // Each visited attribute must have a metadata key, as the result of the lookup is dereferenced
    // without a check.
    visitNumbers(block,
        [&](uint32_t attribute, auto number) { metadata[*keyOfClipAttribute(attribute)] = MetadataEntry(number); });
    visitNames(block, [&](uint32_t attribute, uint32_t, const char* name, auto&&) {
        metadata[*keyOfClipAttribute(attribute)] = MetadataEntry(std::string(name));
    });
    // The entry is created even when it gets no value. In copyMetadata the empty entry then keeps
    // the source clip's value from being copied, and is itself not written.
    MetadataEntry& gamutCompression = metadata[Key::GamutCompressionEnable];
    if (block.gamutCompression >= 0) gamutCompression = MetadataEntry(static_cast<uint16_t>(block.gamutCompression));
    return metadata;
}

} // namespace

HRESULT createTrimJob(ZelkClip& clip, std::string path, uint64_t firstFrame, uint64_t frameCount,
    IZelkClipProcessingAttributes* clipAttributes, IZelkFrameProcessingAttributes* frameAttributes, IZelkJob** job)
{
    ClipProcessingBlock block;
    ZelkMetadataPerFrameRecord record;
    const uint64_t frames = clip.frameCount();
    // The subtraction can't wrap, because `firstFrame > frames` is tested before it, and unlike a
    // sum it can't overflow. With 100 frames and a first frame of 90, a count of 10 passes and 11
    // does not. The attributes are read here only to refuse bad ones early; the steps read them
    // again.
    if (path.empty() || frameCount == 0 || firstFrame > frames || frameCount > frames - firstFrame ||
        (clipAttributes && !readProcessingBlock(*clipAttributes, block)) ||
        (frameAttributes && !readFrameRecord(*frameAttributes, record))) {
        return E_INVALIDARG;
    }
    return clip.codec().createJob(job, [&](IZelkCallback* callback) {
        return new ZelkTrimJob(
            clip, callback, std::move(path), {firstFrame, firstFrame + frameCount}, clipAttributes, frameAttributes);
    });
}

// With Abortable::Always an abort can arrive in the middle of a step, which is why runStep checks
// for one before it reports progress. The writer gets this job as its allocator, so it must not
// outlive the job.
ZelkTrimJob::ZelkTrimJob(ZelkClip& clip, IZelkCallback* callback, std::string path, Range range,
    IZelkClipProcessingAttributes* clipAttributes, IZelkFrameProcessingAttributes* frameAttributes)
    : ZelkQueuedJob(clip.codec(), callback, clip.codec().trimQueue(), Abortable::Always),
      clip(&clip),
      clipAttributes(clipAttributes),
      frameAttributes(frameAttributes),
      path(std::move(path)),
      range(range),
      source(clip.info()),
      copiesAudio(source.audio && audioSampleAt(range.first) < source.audio->sampleCount),
      writer(std::make_unique<ZelkMovieWriter>(static_cast<ZelkMovieWriterAllocator&>(*this)))
{
}

ZelkTrimJob::~ZelkTrimJob()
{
    // Removes the unfinished file of a job that never got to complete(), and ends the writer while
    // the job can still take back its buffers.
    discardOutput();
}

// The file goes before the writer, which would complete it.
void ZelkTrimJob::discardOutput()
{
    std::error_code ignored;
    // The exchange makes a second call harmless: complete() may have removed the file already, and
    // another file may have taken its path since. A failed removal is not reported.
    if (std::exchange(ownsFile, false)) std::filesystem::remove(path, ignored);
    writer.reset();
}

// `currentFrame` tells which step is due: empty for the head, below the range's end for a frame,
// and at the end for the motion data. A range of three separately recorded frames therefore takes
// five steps.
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
        // Worked out before copyFrame, which moves `currentFrame` on. For the range 10 to 14 and
        // frame 12 it is 0.5.
        const float progress =
            static_cast<float>(*currentFrame - range.first) / static_cast<float>(range.end - range.first);
        const HRESULT result = copyFrame();
        if (result == S_FALSE && !isAborted()) callback->TrimProgress(this, progress);
        return result;
    }
    copyMotionData();
    writer->finish();
    return S_OK;
}

void ZelkTrimJob::complete(HRESULT result)
{
    if (result == S_OK) {
        // From here on the file belongs to the caller, and the destructor must leave it in place.
        ownsFile = false;
    } else {
        // The file is gone before the callback hears of the failure, so the caller can use the
        // path again at once.
        discardOutput();
    }
    callback->TrimComplete(this, result == S_OK ? S_OK : E_FAIL);
}

void ZelkTrimJob::openOutput()
{
    // Set before the file is opened, so that an open() that fails halfway still has its file
    // removed.
    ownsFile = true;
    try {
        writer->open(path, source.partCount * source.videoTimeScale, source.frameDuration);
    } catch (const std::system_error& error) {
        // A file that existed before is not this job's and must survive the failure.
        ownsFile = error.code() != std::errc::file_exists;
        throw;
    }
    writer->addVideoTrack(source.video.format, source.video.width, source.video.height, source.calibrationVariant);
    if (source.hasTimecode) {
        // The timecode starts at the first exported frame: a clip that starts at 1000 and is cut
        // from frame 24 gets 1024.
        writer->addTimecodeTrack(
            source.timecode.startFrame + static_cast<uint32_t>(range.first), source.timecode.dropFrame);
    }
    if (copiesAudio) writer->addAudioTrack(source.audio->info);
}

void ZelkTrimJob::copyMetadata()
{
    ClipProcessingBlock block = clip->processingBlock();
    const bool hasSettings = clipAttributes && readProcessingBlock(*clipAttributes, block);
    // The first entry for a key wins, as neither merge() nor try_emplace() replaces one. So the
    // LUT's entries go before the caller's settings, and those before the source clip's values.
    Metadata metadata = lutMetadata(block);
    if (hasSettings) metadata.merge(settingsMetadata(block));
    {
        const ZelkClip::Session reader(*clip);
        for (ZelkMetadataIterator item(*reader); !item.atEnd(); item.next()) {
            const ZelkMetadataKeyInfo& key = clipMetadataKeyInfo(item.key());
            // The LUT's keys come from lutMetadata alone. Copying the source's could leave parts
            // of a LUT that was not chosen.
            if (key.internal || std::string_view(key.name).starts_with("post_3dlut")) continue;
            const auto [entry, isNew] = metadata.try_emplace(item.key(), item.value());
            // Only a null that was just read from the source is an error. A null that was there
            // before is the automatic gamut compression.
            if (isNew && entry->second.isNull) throw std::runtime_error("Variant read failed");
        }
    }
    for (const auto& [key, value] : metadata) {
        if (!value.isNull) writer->setMetadata(key, value);
    }
}

// Gives the first sound sample of a frame, from the frame rate in 16.16 fixed point. At 24 frames
// a second, one part and 48000 Hz, frame 10 starts at sample 20000. Each position is worked out
// from the frame number and not from a running sum, so that one frame's sound ends just where the
// next begins. The frame duration must not be 0.
uint64_t ZelkTrimJob::audioSampleAt(uint64_t frame) const
{
    const uint64_t partRate =
        ((uint64_t(source.videoTimeScale) << 16) + source.frameDuration / 2) / source.frameDuration;
    const uint64_t rate = source.partCount * partRate; // frames a second, 16.16
    return rate ? ((uint64_t(source.audio->info.sampleRate) << 16) * frame + 32768) / rate : 0;
}

// What the clip shows at a frame, and until when. Each of its parts knows only of its own frames.
ZelkTrimJob::ShownFrame ZelkTrimJob::frameShownAt(ZelkMovieReader& reader, uint64_t frame) const
{
    ShownFrame shown{{}, range.end};
    const uint64_t parts = source.partCount;
    for (uint64_t distance = 0; distance < parts; ++distance) {
        // Finds the last frame number up to `frame` that belongs to each part. With two parts,
        // frame 5 asks for 5 and 4. Near the start there may be none, so frame 0 asks for 0 and 1,
        // and the latter only limits how long the picture is shown.
        const uint64_t inPart = frame >= distance ? frame - distance : frame + parts - distance;
        const ZelkFrameSample sample = reader.getFrameSampleInfo(inPart, acceptDroppedFrame);
        uint64_t next = sample.frame;
        if (sample.byteCount != 0 && sample.frame <= frame) {
            // The time at which this part can show something new. With two parts and single frames
            // at 5 and 4, this gives 7 and 6, so frame 5 is shown until 6.
            next = std::max(sample.frame + sample.frameCount * parts, inPart + parts);
            // Of the parts' pictures the one that started last is shown.
            if (shown.sample.byteCount == 0 || sample.frame > shown.sample.frame) shown.sample = sample;
        }
        // An end at or before `frame` is ignored. So the result is always later than `frame`,
        // without which copyFrame would not move on.
        if (next > frame) shown.end = std::min(shown.end, next);
    }
    return shown;
}

// Writes the current frame and moves on to the next that was recorded. E_OUTOFMEMORY when there is no buffer now.
HRESULT ZelkTrimJob::copyFrame()
{
    const uint64_t frame = *currentFrame;
    ZelkMetadataPerFrameRecord record = defaultFrameMetadata;
    ScratchBuffer image;
    uint64_t imageSize = 0;
    ShownFrame shown;
    {
        const ZelkClip::Session reader(*clip);
        shown = frameShownAt(*reader, frame);
        if (shown.sample.byteCount != 0) {
            const uint64_t size = frameBufferSize(shown.sample.byteCount);
            image = allocateBuffer(size);
            // Nothing has been written and `currentFrame` is unchanged, so the queue can repeat
            // the step from its start. The same holds for the sound buffer below, where the image
            // buffer frees itself.
            if (!image) return E_OUTOFMEMORY;
            imageSize = reader->readFrame(shown.sample.frame, &record, {image.get(), size}, 0).usedSize;
            record = reader->applySidecarFrameMetadata(frame, record);
        }
    }

    ScratchBuffer sound;
    uint64_t soundSize = 0;
    uint32_t soundSamples = 0;
    if (copiesAudio) {
        const uint64_t first = audioSampleAt(frame);
        const uint64_t end = std::min(audioSampleAt(shown.end), source.audio->sampleCount);
        // When the frame lies beyond the end of the sound, the plain difference would wrap to a
        // huge number.
        const uint64_t wanted = end > first ? end - first : 0;
        // For example, 2000 samples of 2 channels with 24 bits need 12000 bytes.
        const uint64_t size = wanted * source.audio->info.channels * source.audio->info.bitsPerSample / 8;
        if (size != 0) {
            sound = allocateBuffer(size + 3); // the writer reads whole groups of 4 bytes
            if (!sound) return E_OUTOFMEMORY;
        }
        while (soundSamples < wanted) {
            const auto run = ZelkClip::Session(*clip)->getAudioSampleInfo(first + soundSamples,
                static_cast<uint32_t>(wanted - soundSamples), {sound.get() + soundSize, size - soundSize});
            // A read may give fewer samples than asked for, so the loop goes on until it has them
            // all or gets none. What was read until then is still written.
            if (run.count == 0) break;
            soundSamples += run.count;
            soundSize += run.byteCount;
        }
        // The padding follows the bytes that were really read, which may be fewer than `size`; the
        // 3 extra bytes leave room in either case.
        if (sound) std::memset(sound.get() + soundSize, 0, 3);
    }

    if (image) {
        // Keeps the first usable rate, taken from a frame recorded at just this number, for
        // copyMotionData. A pair of 24000 and 1001 gives about 23.976.
        if (sensorRate == 0 && shown.sample.frame == frame && record.sensorRate[1] != 0) {
            sensorRate = static_cast<float>(record.sensorRate[0]) / static_cast<float>(record.sensorRate[1]);
        }
        // Comes after the sensor rate was taken, so that the caller's attributes change the
        // written record but not the position of the motion data.
        if (frameAttributes) readFrameRecord(*frameAttributes, record);
        // The writer takes over the buffer. Its address also serves as the user data, with which
        // releaseVideoSample frees it later.
        uint8_t* const data = image.release();
        writer->writeFrame(frame - range.first, static_cast<uint32_t>(shown.end - frame), record, {data, imageSize},
            reinterpret_cast<uint64_t>(data));
    }
    if (soundSamples != 0) {
        uint8_t* const data = sound.release();
        writer->writeAudioSamples(soundSamples, {data, soundSize}, reinterpret_cast<uint64_t>(data));
    }
    // Skips the frames in which the same picture stays on, as its duration already covers them.
    // This also happens when there was no picture to write.
    currentFrame = shown.end;
    return S_FALSE;
}

void ZelkTrimJob::copyMotionData()
{
    const double rate = sensorRate > 0 ? sensorRate : clip->sensorRateForFrame(range.first);
    // Written this way round, the test also refuses a rate that is not a number.
    if (!(rate > 0)) throw std::runtime_error("No sensor rate");
    for (const ZelkMotionDataKind kind : {ZelkMotionDataKind::Gyroscope, ZelkMotionDataKind::Accelerometer}) {
        const ZelkClip::Session reader(*clip);
        const double timeScale = reader->motionDataTimeScale(kind);
        const uint32_t sampleCount = reader->motionDataSampleCount(kind);
        // Turns a frame into a motion sample: at 1000 samples and 24 frames a second, frame 48
        // gives 2000. The limit is applied before the conversion, because a double too large for
        // the integer type has no defined result.
        const auto sampleAt = [&](uint64_t frame) {
            return static_cast<uint32_t>(
                std::min(timeScale * static_cast<double>(frame) / rate, static_cast<double>(sampleCount)));
        };
        // Must come before the subtraction below, which would wrap for a count of 0.
        if (timeScale == 0 || sampleCount == 0) continue;
        const uint32_t first = std::min(sampleAt(range.first), sampleCount - 1);
        // At least one sample is read, even if the range lies past the data. With 500 samples and
        // a range that maps beyond them, `first` is 499 and the count 1.
        const uint32_t count = std::max(sampleAt(range.end) - first, 1u);
        const uint32_t floatCount = reader->motionDataFloatsPerSample(kind);
        std::vector<float> samples(size_t(floatCount) * count);
        const uint32_t read = reader->readMotionDataSamples(kind, first, count, samples);
        if (read == 0) throw std::runtime_error("Failed to read motion data");
        writer->addMotionDataTrack(kind, static_cast<uint32_t>(timeScale), floatCount);
        // Fewer samples may have been read than asked for, and the rest of the vector holds only
        // zeros.
        writer->writeMotionDataSamples(kind, std::span(samples).first(size_t(floatCount) * read));
    }
}

void ZelkTrimJob::FreeScratch::operator()(uint8_t* buffer) const
{
    context->freeScratch(buffer);
}

// The caller's resource manager may refuse; no buffer is larger than its sizes can say.
ZelkTrimJob::ScratchBuffer ZelkTrimJob::allocateBuffer(uint64_t size)
{
    PipelineContext& context = codec.dispatcher().context();
    const bool fits = size <= std::numeric_limits<uint32_t>::max();
    // A size that does not fit 32 bits gives the same null as a refusal, and is never cut down to
    // a smaller buffer. The deleter carries the context that has to free the memory.
    return {static_cast<uint8_t*>(fits ? context.allocateScratch(static_cast<uint32_t>(size)) : nullptr), {&context}};
}

void* ZelkTrimJob::allocate(uint64_t minimumSize, uint64_t requestedSize, uint64_t& grantedSize)
{
    // The writer learns the size that it really got, which is the minimum if it had no preference.
    grantedSize = requestedSize == noPreference ? minimumSize : requestedSize;
    void* const buffer = allocateBuffer(grantedSize).release();
    if (!buffer) throw std::runtime_error("Failed to allocate");
    return buffer;
}

void ZelkTrimJob::reallocate(uint64_t newSize, void*& buffer, uint64_t& size)
{
    // The new buffer is made before the old one is freed, so that after a refusal the writer's
    // pointer and size are still valid.
    void* const larger = allocateBuffer(newSize).release();
    if (!larger) throw std::runtime_error("Failed to allocate");
    // The smaller of the two sizes is copied, so the buffer may also shrink.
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
    // The user data is the address that copyFrame released to the writer.
    deallocate(reinterpret_cast<void*>(userData));
}

void ZelkTrimJob::releaseAudioSample(uint64_t userData)
{
    deallocate(reinterpret_cast<void*>(userData));
}

} // namespace zelk
