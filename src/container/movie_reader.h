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
    uint64_t sampleCount; // with the silence before the sound begins, and without sound after the movie's end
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
    ZelkTimecodeBase timecode; // valid without a timecode track, too
    std::string cameraType;
    CameraCalibration calibration; // open() fails without it
    float analogGain = 1;
    bool analogGainIsConstant = true;
};

// For getFrameSampleInfo and readFrame.
enum FrameReadFlags : uint32_t {
    acceptDroppedFrame = 1, // return the frame that is shown instead
    convertedFrameHeader = 2
};

struct ZelkFrameSample {
    uint64_t frame = 0;      // the one that was found; where its part shows nothing, the next one
    uint32_t frameCount = 0; // how many frames of its part it is shown for
    uint32_t part = 0;
    uint64_t fileOffset = 0;
    uint64_t byteCount = 0; // 0 where its part shows nothing
};

struct ZelkFrameRead {
    ZelkFrameSample sample;
    uint64_t usedSize = 0; // from the buffer's start to the end of the frame's data
};

// Thrown for a frame that was dropped from the recording, or that the clip doesn't have.
struct FrameDropped : std::out_of_range {
    FrameDropped() : std::out_of_range("Frame was dropped") {}
};

// Returns whether a file stands where the reader looks for the second card of this clip.
bool hasSecondCard(const std::string& clipPath);

// Only one thread at a time may use it, and only after open() has succeeded. Others may call const functions meanwhile.
// It throws std::invalid_argument when the file is damaged, FrameDropped for a dropped frame, and std::system_error
// when the file system fails.
class ZelkMovieReader {
public:
    // The delegate may be null. Without perFrameTimeline, a value that is set for one frame applies to all frames.
    void open(const std::string& path, ZelkSidecarErrorDelegate* errorDelegate, bool perFrameTimeline = true);

    const ZelkMovieInfo& info() const { return clip; }
    std::string formatTimecode(uint64_t frame) const;
    uint64_t maxFrameSize(); // bytes of the largest frame's sample

    ZelkFrameSample getFrameSampleInfo(uint64_t frame, uint32_t flags);

    // Reads a frame's metadata and, with a buffer, the compressed frame that follows it. A buffer of more than
    // frameHeaderSize bytes must begin and end on a page, and have room for all pages that the sample touches in the
    // file. With convertedFrameHeader, the frame's data stays where it was read, and the header at the buffer's start
    // tells where. Without it, the frame is moved to the buffer's start.
    ZelkFrameRead readFrame(
        uint64_t frame, ZelkMetadataPerFrameRecord* record, std::span<uint8_t> buffer, uint32_t flags);

    // Returns the record with the sidecar's values for the frame in it.
    ZelkMetadataPerFrameRecord applySidecarFrameMetadata(uint64_t frame, const ZelkMetadataPerFrameRecord& record);

    // Finds samples that lie together in the file: at most maximumCount, and none after the end of the sound. With a
    // buffer it reads them, and makes their numbers little-endian. Where the track has no sound yet, it gives silence.
    CVNQTMovie::SampleRun getAudioSampleInfo(uint64_t firstSample, uint32_t maximumCount, std::span<uint8_t> buffer);

    // These are 0 when the clip has no such track.
    uint32_t motionDataFloatsPerSample(ZelkMotionDataKind kind) const { return motionTrack(kind).floatsPerSample; }
    uint32_t motionDataSampleCount(ZelkMotionDataKind kind) const { return motionTrack(kind).sampleCount; }
    uint32_t motionDataTimeScale(ZelkMotionDataKind kind) const { return motionTrack(kind).timeScale; }

    // Returns how many samples it read, each of motionDataFloatsPerSample. Reads none when they don't all fit.
    uint32_t readMotionDataSamples(
        ZelkMotionDataKind kind, uint32_t firstSample, uint32_t count, std::span<float> sampleDataOut);

    // Reads the sidecar's file first, unless that has been tried.
    ZelkSidecarFile& sidecar();
    ZelkSidecarFile& sidecarAsItIs() { return *sidecarFile; } // its file may not have been read yet

    // A value in the sidecar replaces the clip's own. metadata() returns null when neither has one.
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
        uint32_t index = 0;
        uint32_t timeScale = 0;
        uint32_t sampleCount = 0;
        uint32_t floatsPerSample = 0; // 0: the samples can't be read
    };
    const MotionTrack& motionTrack(ZelkMotionDataKind kind) const { return motionTracks.at(size_t(kind)); }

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
    ZelkMetadataPerFrameRecord parseFrameMetadata(std::span<const uint8_t> atom) const;

    ZelkMovieInfo clip;
    std::deque<Part> parts; // the clip file first; frames alternate between them
    std::array<MetadataItem, clipMetadataKeyCount> movieMetadata;
    size_t swappedSoundSize = 0; // bytes of each number that has to be turned from big-endian; else 0
    std::array<MotionTrack, 2> motionTracks;
    std::optional<ZelkSidecarFile> sidecarFile;
    std::vector<uint8_t> sampleHead; // for reads that don't want the whole frame
    uint64_t largestSample = 0;
};

} // namespace zelk
