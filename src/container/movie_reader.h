// Opens a clip with all its parts, tracks and metadata, and reads its frames, its sound and its motion data.

#pragma once

#include "colour/camera_calibration.h"
#include "container/frame_metadata_atom.h"
#include "container/motion_data.h"
#include "container/qtmovie/qt_movie_reader.h"
#include "metadata/metadata_keys.h"
#include "sidecar/sidecar_file.h"

#include <array>
#include <cstdint>
#include <deque>
#include <optional>
#include <span>
#include <stdexcept>
#include <string>
#include <vector>

namespace zelk {

struct ZelkTimecodeBase {
    uint32_t startFrame = 0;
    uint32_t rate = 0; // frames a second
    bool dropFrame = false;
};

struct ZelkAudioTrack {
    CVNQTMovie::AudioTrackInfo info;
    uint32_t index;
    uint64_t sampleCount; // as far as the movie lasts
};

// What open() found.
struct ZelkMovieInfo {
    std::string path;
    uint32_t partCount = 1;
    uint64_t frameCount = 0; // of all parts together
    CVNQTMovie::VideoTrackInfo video{};
    uint32_t videoTimeScale = 0; // of each part
    uint32_t frameDuration = 0;  // in units of that scale
    uint32_t calibrationVariant = 1;
    std::optional<ZelkAudioTrack> audio;
    bool hasTimecode = false;
    ZelkTimecodeBase timecode; // holds without a timecode track too
    std::string cameraType;
    CameraCalibration calibration; // always found
    float analogGain = 1;
    bool analogGainIsConstant = true;
};

// For looking frames up and reading them.
enum FrameReadFlags : uint32_t {
    acceptDroppedFrame = 1, // take the frame that is shown in its place
    convertedFrameHeader = 2,
    applySidecarValues = 8
};

struct ZelkFrameSample {
    uint64_t frame = 0;      // the one that was found; with nothing to show yet, the next one of its part
    uint32_t frameCount = 0; // how many frames of its part it is shown for
    uint32_t part = 0;
    uint64_t fileOffset = 0;
    uint64_t byteCount = 0; // 0 before the first frame that was recorded
};

struct ZelkFrameRead {
    ZelkFrameSample sample;
    uint64_t usedSize = 0; // from the buffer's start to the end of the frame's data
};

// A frame that was dropped from the recording, or that the clip doesn't have.
struct FrameDropped : std::out_of_range {
    FrameDropped() : std::out_of_range("Frame was dropped") {}
};

// One thread at a time, and only after open() has succeeded. A damaged file throws std::invalid_argument, a dropped
// frame FrameDropped, a failure of the file system std::system_error.
class ZelkMovieReader {
public:
    // The delegate may be null. Without perFrameTimeline a frame's new value in the sidecar holds for all frames.
    void open(const std::string& path, ZelkSidecarErrorDelegate* errorDelegate, bool perFrameTimeline = true);

    const ZelkMovieInfo& info() const { return clip; }
    std::string formatTimecode(uint64_t frame) const;
    uint64_t maxFrameSize(); // bytes of the largest frame's sample

    ZelkFrameSample getFrameSampleInfo(uint64_t frame, uint32_t flags);

    // Reads a frame's metadata and, with a buffer, the compressed frame that follows it. A buffer of more than
    // frameHeaderSize bytes begins and ends on a page, and has room for the sample and the rest of its first and last
    // page. With convertedFrameHeader the frame's data stays where it was read, and the header at the buffer's start
    // says where; without, the frame begins at the buffer's start.
    ZelkFrameRead readFrame(
        uint64_t frame, ZelkMetadataPerFrameRecord* record, std::span<uint8_t> buffer, uint32_t flags);

    // The record with the sidecar's values for the frame.
    ZelkMetadataPerFrameRecord applySidecarFrameMetadata(uint64_t frame, const ZelkMetadataPerFrameRecord& record);

    // Samples that lie together in the file, at most maximumCount; none after the end of the sound. Numbers are read in
    // little-endian order, whatever the file has.
    CVNQTMovie::SampleRun getAudioSampleInfo(uint64_t firstSample, uint32_t maximumCount, std::span<uint8_t> buffer);

    // All 0 when the clip has no such track.
    uint32_t motionDataFloatsPerSample(ZelkMotionDataKind kind) const;
    uint32_t motionDataSampleCount(ZelkMotionDataKind kind) const;
    uint32_t motionDataTimeScale(ZelkMotionDataKind kind) const;

    // The samples read, each of motionDataFloatsPerSample; none when they don't all fit.
    uint32_t readMotionDataSamples(
        ZelkMotionDataKind kind, uint32_t firstSample, uint32_t count, std::span<float> sampleDataOut);

    // The sidecar with the file's values read.
    ZelkSidecarFile& sidecar();
    ZelkSidecarFile& sidecarAsItIs() { return *sidecarFile; } // perhaps not read yet

    // A key's value, from the sidecar if that has one, else from the clip; null when neither has.
    bool hasMetadata(ZelkMetadataKey key);
    MetadataEntry metadata(ZelkMetadataKey key);

private:
    struct Part {
        CVNQTMovie::QTMovieReader movie;
        uint32_t videoTrack = 0;
    };

    struct MetadataItem {
        uint64_t fileOffset = 0; // 0: the clip has no such value
        uint64_t size = 0;
    };

    struct MotionTrack {
        uint32_t index;
        uint32_t floatsPerSample; // 0: the samples can't be read
        uint32_t sampleCount;
    };

    void scanTracks();
    void examineTrack(uint32_t index);
    void examineMotionTrack(uint32_t index);
    void openFurtherParts();
    std::optional<uint32_t> readExtension(uint32_t track, uint32_t type);
    void readCodecExtensions();
    uint64_t countFrames() const;
    void findMovieMetadata();
    MetadataEntry readMovieMetadata(ZelkMetadataKey key);
    void readSensorParams();
    bool hasUnusableSecondCard();
    void validateMulticard();

    std::span<uint8_t> readWholeSample(const ZelkFrameSample& sample, std::span<uint8_t> buffer);
    std::span<uint8_t> readSampleHead(const ZelkFrameSample& sample);
    ZelkMetadataPerFrameRecord parseFrameMetadata(uint64_t frame, std::span<const uint8_t> atom, uint32_t flags);

    ZelkMovieInfo clip;
    std::deque<Part> parts; // the clip file first; frames alternate between them
    std::array<MetadataItem, clipMetadataKeyCount> movieMetadata;
    size_t swappedSoundSize = 0; // bytes of a number where the file has them in the other order
    std::array<std::optional<MotionTrack>, 2> motionTracks;
    std::optional<ZelkSidecarFile> sidecarFile;
    std::vector<uint8_t> sampleHead; // for reads that don't want the whole frame
    uint64_t largestSample = 0;
};

} // namespace zelk
