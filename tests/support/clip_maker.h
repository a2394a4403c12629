// Makes clips for tests, benchmarks and examples. It is written from the file format alone. The default settings give a
// short clip with everything that a camera records:
//
//     writeClip(path, {.frames = 24, .droppedFrames = {3}});

#pragma once

#include "metadata/frame_metadata.h"

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

namespace zelk::test {

using Bytes = std::vector<uint8_t>;

// A value in the movie's metadata.
struct MetadataItem {
    std::string key = {};
    uint32_t type = 1; // well-known type
    Bytes value = {};
};
MetadataItem textItem(std::string key, std::string_view value);
MetadataItem u16Item(std::string key, uint16_t value);
MetadataItem u32Item(std::string key, uint32_t value);
MetadataItem floatItem(std::string key, float value);
MetadataItem floatPairItem(std::string key, float first, float second);
MetadataItem blobItem(std::string key, Bytes value);

// Describes sound as the file labels it. Only version 2 has flags for floats and for signed integers.
struct SoundTrack {
    uint32_t rate = 48000;
    uint32_t channels = 2;
    uint32_t bits = 24;
    uint32_t version = 1;
    std::string format = "in24";
    bool littleEndian = true;
    bool isFloat = false;
    bool isSigned = true;
    uint32_t delay = 0; // sound frames from the start of the picture to that of the sound; whole pictures

    uint32_t bytesPerFrame() const { return channels * bits / 8; }
};
// Returns the sound of the track: a pattern that depends only on the place and repeats only after a while.
Bytes soundBytes(const SoundTrack& track, uint64_t firstFrame, uint64_t frameCount);

struct MotionTrack {
    std::string stream = "gyroscope"; // or "accelerometer"
    uint32_t rate = 200;
    uint32_t floatsPerSample = 3;
    bool tellsFloats = true; // when false, readers take 3
};
float motionValue(const MotionTrack& track, uint32_t sample, uint32_t axis);

struct ClipSettings {
    uint32_t frames = 8;
    uint32_t width = 384;
    uint32_t height = 216;
    uint32_t timeScale = 24; // of each part; the clip's frame rate is parts x timeScale / frameDuration
    uint32_t frameDuration = 1;

    // Returns a frame of the clip, beginning with its header. Without this function, frames have a valid header and
    // nothing worth decoding.
    std::function<Bytes(uint32_t frame)> frame = {};
    std::function<ZelkMetadataPerFrameRecord(uint32_t frame)> frameMetadata = {};
    std::set<uint32_t> droppedFrames = {};
    uint32_t parts = 1; // the files after the first have the digits 2 to 9 at the end of their names

    bool hasTimecode = true;
    uint32_t startFrame = 86400;
    bool dropFrame = false;
    std::vector<SoundTrack> sound = {SoundTrack{}};
    std::vector<MotionTrack> motion = {MotionTrack{}, MotionTrack{.stream = "accelerometer"}};

    // These are added to the metadata that every clip needs, or replace them.
    std::vector<MetadataItem> metadata = {};
    std::set<std::string> withoutMetadata = {};

    // How the file is laid out.
    bool wideOffsets = true; // 64 bits for each chunk
    bool headerFirst = false;
    uint64_t alignment = 4096; // of chunks
    uint32_t framesPerChunk = 1;
    uint64_t holeBeforeLastFrame = 0; // bytes that take no room on the disk
    uint32_t movieTimeScale = 0;      // 0: that of the video
    std::string videoFormat = "zelk";
    uint32_t codecVersion = 1;
    uint32_t calibrationVariant = 1;
    std::vector<int32_t> compositionOffsets = {}; // of each frame
    std::vector<uint32_t> syncSamples = {};       // from 1
};

// Also removes the other parts of an earlier clip with the same name.
void writeClip(const std::filesystem::path& path, const ClipSettings& settings = {});

// Returns a frame with a valid header and one tile, which repeats the frame's number.
Bytes placeholderFrame(uint32_t width, uint32_t height, uint32_t number, uint32_t tileBytes = 64);

// Returns the 256 bytes of metadata that come before a frame.
Bytes frameMetadataBlock(const ZelkMetadataPerFrameRecord& record);

// Tests use these to damage a clip in one place.
Bytes readFile(const std::filesystem::path& path);
void writeFile(const std::filesystem::path& path, const Bytes& bytes);
// Returns where an atom begins. The path "moov/trak:2/mdia/hdlr" finds the handler of the third track. Throws when
// there is no such atom.
size_t findAtom(const Bytes& file, std::string_view path);
void put16(Bytes& file, size_t offset, uint16_t value);
void put32(Bytes& file, size_t offset, uint32_t value);
void put64(Bytes& file, size_t offset, uint64_t value);
// Changes a few values, mostly in the movie header, or cuts the file. The same seed always gives the same damage.
Bytes damageFile(Bytes file, uint32_t seed);

} // namespace zelk::test
