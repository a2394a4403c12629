// Writes a clip: frames with their metadata, sound, timecode, motion data and the clip's metadata.

#pragma once

#include "container/frame_metadata_atom.h"
#include "container/motion_data.h"
#include "container/qtmovie/qt_movie_reader.h"
#include "container/qtmovie/qt_movie_writer.h"
#include "metadata/metadata_keys.h"

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

namespace zelk {

// Gives the writer its memory and takes sample buffers back.
class ZelkMovieWriterAllocator : public CVNQTMovie::HeaderAllocator {
public:
    // The writer calls these once for each buffer that it was given, even if it refused or failed to write it.
    virtual void releaseVideoSample(uint64_t userData) = 0;
    virtual void releaseAudioSample(uint64_t userData) = 0;
};

// Keep a buffer of frames or sound unchanged until the writer releases it. Only one thread at a time may use the
// writer. It throws when it can't write something.
class ZelkMovieWriter : private CVNQTMovie::TrackDelegate {
public:
    explicit ZelkMovieWriter(ZelkMovieWriterAllocator& allocator);

    // Creates the file. The path must not exist, nor the path with a 2 behind it: a reader would take that file for the
    // recording's second card. Without a duration, a frame lasts 1 unit of a time scale up to 1000, or 1001 units of a
    // larger one.
    void open(const std::string& path, uint32_t timeScale, std::optional<uint32_t> frameDuration = std::nullopt);

    void addVideoTrack(uint32_t format, uint32_t width, uint32_t height, uint32_t calibrationVariant);
    void addAudioTrack(const CVNQTMovie::AudioTrackInfo& sound);
    void addTimecodeTrack(uint32_t startFrame, bool dropFrame);
    void addMotionDataTrack(ZelkMotionDataKind kind, uint32_t timeScale, uint32_t floatsPerSample);

    void setMetadata(ZelkMetadataKey key, const MetadataEntry& value);

    // When frames are left out, the one before them is shown for longer.
    void writeFrame(uint64_t frameIndex, uint32_t frameCount, const ZelkMetadataPerFrameRecord& metadata,
        std::span<const uint8_t> data, uint64_t userData);
    void writeAudioSamples(uint32_t sampleCount, std::span<const uint8_t> data, uint64_t userData);
    void writeMotionDataSamples(ZelkMotionDataKind kind, std::span<const float> samples); // copied

    // Completes the file and throws if that fails. The destructor completes it, too, but can't report a failure.
    void finish() { writer.finish(); }
    void discard() { writer.discard(); } // removes the file, finished or not, unless another has taken its path

private:
    using Release = void (ZelkMovieWriterAllocator::*)(uint64_t userData);

    // Holds what has to stay in memory until it is in the file. Its end releases the client's buffer.
    struct QueuedSample {
        explicit QueuedSample(ZelkMovieWriterAllocator& allocator, Release release = nullptr, uint64_t userData = 0)
            : allocator(allocator), release(release), userData(userData)
        {
        }
        QueuedSample(QueuedSample&& other) noexcept
            : bytes(std::move(other.bytes)),
              allocator(other.allocator),
              release(std::exchange(other.release, nullptr)),
              userData(other.userData)
        {
        }
        ~QueuedSample()
        {
            if (release) (allocator.*release)(userData);
        }

        std::vector<uint8_t> bytes; // the writer's own
        ZelkMovieWriterAllocator& allocator;
        Release release;
        uint64_t userData;
    };

    struct MotionTrack {
        uint32_t id;
        uint32_t floatsPerSample;
    };

    template <class Write>
    void queue(QueuedSample sample, Write write);
    void sampleWritten(uint64_t number, uint32_t trackId) override;

    ZelkMovieWriterAllocator& allocator;
    uint32_t timeScale = 0;
    uint32_t frameDuration = 0;
    uint32_t videoTrack = 0; // ids count from 1
    uint32_t audioTrack = 0;
    std::array<std::optional<MotionTrack>, 2> motionTracks;
    std::map<uint64_t, QueuedSample> queued;
    uint64_t sampleCount = 0;
    CVNQTMovie::QTMovieWriter writer; // must be destroyed first: it still reports samples then
};

} // namespace zelk
