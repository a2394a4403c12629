// Writes a clip: frames with their metadata, sound, timecode, motion data and the clip's metadata.

#pragma once

#include "container/frame_metadata.h"
#include "container/metadata_keys.h"
#include "container/motion_data.h"
#include "container/qtmovie/qt_movie_reader.h"
#include "container/qtmovie/qt_movie_writer.h"
#include "sidecar/metadata_entry.h"

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace zelk {

// Gives the writer its memory and takes sample buffers back.
class ZelkMovieWriterAllocator : public CVNQTMovie::HeaderAllocator {
public:
    // Called once for each buffer given to the writer, even if it refused or failed to write it.
    virtual void releaseVideoSample(uint64_t userData) = 0;
    virtual void releaseAudioSample(uint64_t userData) = 0;
};

// Buffers of frames and sound stay in use until they are released, and are read up to the next multiple of 4 bytes.
// One thread at a time. What can't be written throws.
class ZelkMovieWriter : private CVNQTMovie::TrackDelegate {
public:
    ZelkMovieWriter(ZelkMovieWriterAllocator& allocator, uint64_t sectorSize, uint64_t chunkAlignment = 0);
    ~ZelkMovieWriter(); // releases every buffer

    // Creates the file; the path must not exist. Without a duration a frame takes 1 or 1001 units, by the time scale.
    void open(const std::string& path, uint32_t timeScale, std::optional<uint32_t> frameDuration = std::nullopt);
    void setCalibrationVariant(uint32_t variant); // before the video track is added

    void addVideoTrack(uint32_t format, uint32_t width, uint32_t height, uint64_t maximumChunkBytes = 0);
    void addAudioTrack(const CVNQTMovie::AudioTrackInfo& sound);
    void addTimecodeTrack(uint32_t startFrame, bool dropFrame);
    void addMotionDataTrack(
        ZelkMotionDataKind kind, uint32_t timeScale, uint32_t floatsPerSample, uint64_t maximumChunkBytes);

    void setMetadata(ZelkMetadataKey key, const MetadataEntry& value);

    // Frames left out lengthen the one before them.
    void writeFrame(uint64_t frameIndex, uint32_t frameCount, const ZelkMetadataPerFrameRecord& metadata,
        std::span<const uint8_t> data, uint64_t userData);
    void writeAudioSamples(uint32_t sampleCount, std::span<const uint8_t> data, uint64_t userData);
    void writeMotionDataSamples(ZelkMotionDataKind kind, std::span<const float> samples); // copied

    // Completes the file and says whether that worked; the destructor completes it too, but can't say.
    void finish();
};

} // namespace zelk
