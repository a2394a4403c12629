/*
 * Turns the parts of a recording into samples of a QTMovieWriter and keeps the memory behind each
 * sample alive until that writer has finished with it. open() has to come first, because the time
 * scale and frame duration it sets go into the track descriptions and the frame times. Each kind
 * of track must be added before its samples are written, since the writing methods use the track
 * ids stored then. Every sample goes through queue(), which files it under a running number;
 * sampleWritten() gets that number back and drops the entry.
 */
#include "container/movie_writer.h"

#include "container/metadata_encoding.h"
#include "container/movie_reader.h"
#include "metadata/metadata_entry.h"

#include <cerrno>
#include <cstring>
#include <stdexcept>
#include <system_error>

namespace zelk {
namespace {

using CVNQTMovie::joinBytes;

constexpr uint64_t dmaAlignment = 4;
constexpr uint64_t diskSectorSize = 4096;
constexpr uint32_t codecVersion = 1;

} // namespace

ZelkMovieWriter::ZelkMovieWriter(ZelkMovieWriterAllocator& allocator)
    : allocator(allocator), writer(allocator, dmaAlignment, diskSectorSize, diskSectorSize)
{
}

void ZelkMovieWriter::open(const std::string& path, uint32_t movieTimeScale, std::optional<uint32_t> duration)
{
    timeScale = movieTimeScale;
    // Up to 1000, the scale itself serves as the frame rate: 24 gives 1 unit a frame. A scale of
    // 24000 gives 1001, which is 23.976 frames a second.
    frameDuration = duration.value_or(timeScale < 1001 ? 1 : 1001);
    // Checked before the file is created, so a refusal leaves nothing behind.
    if (hasSecondCard(path)) throw std::system_error(EEXIST, std::system_category());
    writer.open(path.c_str(), timeScale, CVNQTMovie::noFileType);
}

void ZelkMovieWriter::addVideoTrack(uint32_t format, uint32_t width, uint32_t height, uint32_t calibrationVariant)
{
    auto description = CVNQTMovie::makeVideoSampleDescription(format, width, height, timeScale);
    description.extensions = {{code("bver"), joinBytes(codecVersion)}, {code("ctrn"), joinBytes(calibrationVariant)},
        {code("bfdn"), joinBytes(frameDuration)}};
    videoTrack = writer.addTrack(description, this);
}

void ZelkMovieWriter::addAudioTrack(const CVNQTMovie::AudioTrackInfo& sound)
{
    const auto description = CVNQTMovie::makeSoundSampleDescription(
        sound.format, sound.littleEndian, sound.bitsPerSample, sound.channels, sound.sampleRate);
    audioTrack = writer.addTrack(description, this);
}

void ZelkMovieWriter::addTimecodeTrack(uint32_t startFrame, bool dropFrame)
{
    const auto description = CVNQTMovie::makeTimecodeSampleDescription(0, timeScale, frameDuration, dropFrame);
    const uint32_t track = writer.addTrack(description, this);
    QueuedSample sample(allocator);
    // The track's only sample is the start frame as four big-endian bytes.
    sample.bytes = joinBytes(startFrame);
    queue(std::move(sample), [&](const std::vector<uint8_t>& bytes, uint64_t number) {
        writer.addSample(track, bytes.data(), bytes.size(), 0, 1, 0, number);
    });
}

void ZelkMovieWriter::addMotionDataTrack(ZelkMotionDataKind kind, uint32_t motionTimeScale, uint32_t floatsPerSample)
{
    auto& track = motionTracks.at(size_t(kind));
    if (track)
        throw std::runtime_error(
            "A motion data track already exists for track index " + std::to_string(uint32_t(kind)) + ".");
    auto description =
        CVNQTMovie::makeTimedMetadataSampleDescription({motionDataDescriptors()[size_t(kind)]}, motionTimeScale);
    description.extensions = {{code("flps"), joinBytes(floatsPerSample)}};
    // A chunk size in bytes: each sample lasts one unit, so a second holds motionTimeScale of
    // them. At 20 bytes a sample and a scale of 200, that makes 4000.
    const uint64_t oneSecond = motionSampleSize(floatsPerSample) * motionTimeScale;
    track = {writer.addTrackWithChunking(description, oneSecond, this), floatsPerSample};
}

void ZelkMovieWriter::setMetadata(ZelkMetadataKey key, const MetadataEntry& value)
{
    const ZelkMetadataKeyInfo& info = clipMetadataKeyInfo(key);
    const size_t size = metadataValueSize(info.valueType);
    // A size of 0 stands for a type without a fixed length, which takes data of any size.
    if (value.isNull || (size != 0 && size != value.data.size()))
        throw std::invalid_argument("Invalid metadate type provided");
    // The swap works in place, so it needs a copy to leave the caller's value alone.
    std::string bytes = value.data;
    swapMetadataValue(info.valueType, bytes);
    writer.setMovieMetadata(
        info.name, wellKnownTypeOf(info.valueType), {reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()});
}

void ZelkMovieWriter::writeFrame(uint64_t frameIndex, uint32_t frameCount, const ZelkMetadataPerFrameRecord& metadata,
    std::span<const uint8_t> data, uint64_t userData)
{
    // Made before anything that can throw, so that its destructor releases the client's buffer
    // even if encoding fails.
    QueuedSample sample(allocator, &ZelkMovieWriterAllocator::releaseVideoSample, userData);
    sample.bytes.resize(maxFrameMetadataSize);
    encodeFrameMetadata(std::span(sample.bytes).first<maxFrameMetadataSize>(), metadata);
    queue(std::move(sample), [&](std::vector<uint8_t>& bytes, uint64_t number) {
        // The metadata fills a block of fixed size and the frame's data follows it in the same
        // sample. The data isn't copied; the cast is there only because iovec has no const
        // pointer.
        const iovec buffers[] = {{bytes.data(), bytes.size()}, {const_cast<uint8_t*>(data.data()), data.size()}};
        // With 1001 units a frame, frame 10 begins at 10010, and a frameCount of 2 makes it last
        // 2002.
        const auto time = int64_t(frameIndex * frameDuration);
        writer.addMultiBufferSample(videoTrack, buffers, time, time, frameCount * frameDuration, 0, number);
    });
}

void ZelkMovieWriter::writeAudioSamples(uint32_t count, std::span<const uint8_t> data, uint64_t userData)
{
    // The entry holds no bytes of its own, only the duty to release the client's buffer.
    queue(QueuedSample(allocator, &ZelkMovieWriterAllocator::releaseAudioSample, userData),
        [&](auto&, uint64_t number) { writer.addSamples(audioTrack, data.data(), data.size(), count, 1, number); });
}

void ZelkMovieWriter::writeMotionDataSamples(ZelkMotionDataKind kind, std::span<const float> samples)
{
    // Throws if no track of this kind was added.
    const MotionTrack& track = motionTracks.at(size_t(kind)).value();
    const size_t floatBytes = track.floatsPerSample * sizeof(float);
    // Rounds down, so an incomplete last sample is left out: 7 floats at 3 a sample are 28 / 12 =
    // 2 samples.
    const auto count = uint32_t(samples.size_bytes() / floatBytes);
    const uint64_t sampleSize = motionSampleSize(track.floatsPerSample);
    QueuedSample packet(allocator);
    packet.bytes.resize(count * sampleSize);
    uint8_t* sample = packet.bytes.data();
    for (uint32_t i = 0; i < count; ++i, sample += sampleSize) {
        // Each sample is an atom of its own. Its type is the key id from the descriptor that
        // addMotionDataTrack() put into the track's description, so the two must stay the same.
        CVNQTMovie::storeAtomHeader(sample, sampleSize, motionDataDescriptors()[size_t(kind)].localKeyId);
        std::memcpy(sample + motionSampleHeaderSize, &samples[i * track.floatsPerSample], floatBytes);
    }
    queue(std::move(packet), [&](const std::vector<uint8_t>& bytes, uint64_t number) {
        writer.addSamples(track.id, bytes.data(), bytes.size(), count, 1, number);
    });
}

// The movie writer calls sampleWritten when it is done with a sample, but not when it refuses one. We have to release
// that one here.
template <class Write>
void ZelkMovieWriter::queue(QueuedSample sample, Write write)
{
    const uint64_t number = sampleCount++;
    // Entered before the write, so that the number can already be found if it is reported during
    // the call. A map never moves its entries, so pointers to the bytes stay valid while others
    // come and go.
    QueuedSample& entry = queued.emplace(number, std::move(sample)).first->second;
    try {
        write(entry.bytes, number);
    } catch (...) {
        // Erasing by number does no harm if the entry is already gone.
        queued.erase(number);
        throw;
    }
}

void ZelkMovieWriter::sampleWritten(uint64_t number, uint32_t)
{
    // Destroys the entry, which hands a client's buffer back through its release function.
    queued.erase(number);
}

} // namespace zelk
