// What a track says about its samples. The reader fills these records from a file; the builders below make them for
// the writer. Entry bytes are kept as they stand in the file.

#pragma once

#include "container/qtmovie/bytes.h"

#include <array>
#include <cstdint>
#include <string>
#include <variant>
#include <vector>

namespace CVNQTMovie {

// Formats of sound without compression: signed integers, unsigned integers, floats.
constexpr uint32_t signedPcm = code("lpcm");
constexpr uint32_t unsignedPcm = code("raw ");
constexpr uint32_t floatPcm = code("fl32");

enum class TrackType : uint32_t { Video, Sound, Timecode, TimedMetadata, ClosedCaption, Unknown };

// Types of metadata values; a file may hold others.
enum class WellKnownDataType : uint32_t {
    Utf8 = 1,
    BigEndianUnsigned = 22, // of any length
    BigEndianFloat32 = 23,
    BigEndianFloat32Pair = 71,
    BigEndianU16 = 76,
    BigEndianU32 = 77
};

// An atom that follows the fixed part of a sample-description entry.
struct ExtensionAtom {
    uint32_t type;
    Bytes payload;
};

// One kind of value in a timed-metadata track.
struct MetadataKeyDescriptor {
    uint32_t localKeyId = 0;
    uint32_t keyNamespace = 0;
    std::string keyValue;
    uint32_t datatypeNamespace = 0;
    uint32_t wellKnownType = 0; // for datatype namespace 0
    std::string datatype;       // for datatype namespace 1
    bool operator==(const MetadataKeyDescriptor&) const = default;
};

struct VideoDescription {
    uint32_t width = 0;
    uint32_t height = 0;
    bool hasCompositionOffsets = false;
    std::array<uint8_t, 86> entry{};

    uint32_t format() const { return loadBigEndian<uint32_t>(&entry[4]); }
};

constexpr std::array<uint32_t, 3> soundEntrySizes{36, 52, 72}; // by the version of the entry

// Entries of version 2 tell with these flags how samples are stored.
struct SoundFlags {
    static constexpr uint32_t Float = 1, BigEndian = 2, Signed = 4, Packed = 8;
};

struct SoundDescription {
    uint32_t channels = 0;
    uint32_t sampleRate = 0;
    uint32_t bitsPerSample = 0;
    uint32_t entryVersion = 0;
    bool littleEndian = false;
    std::array<uint8_t, soundEntrySizes[2]> entry{}; // its version says how much is in use
};

struct TimecodeDescription {
    uint32_t displayWidth = 0;
    std::array<uint8_t, 34> entry{};

    bool isDropFrame() const { return loadBigEndian<uint32_t>(&entry[20]) & 1; }
    uint32_t framesPerSecond() const { return entry[32]; }
};

struct TimedMetadataDescription {
    uint16_t dataReferenceIndex = 1;
    std::vector<MetadataKeyDescriptor> keys = {};
};

// We write these tracks but don't read them. There is no builder, so the caller makes the whole entry.
struct ClosedCaptionDescription {
    Bytes entry;
};

struct SampleDescription {
    uint32_t timeScale = 0;                     // of the track's media
    std::vector<ExtensionAtom> extensions = {}; // for the writer; QTMovieReader finds those of a file
    std::variant<VideoDescription, SoundDescription, TimecodeDescription, TimedMetadataDescription,
        ClosedCaptionDescription>
        media = {};

    TrackType kind() const { return TrackType(media.index()); }
};

SampleDescription makeVideoSampleDescription(uint32_t format, uint32_t width, uint32_t height, uint32_t timeScale);

// The format is one of those above or a codec's own code.
SampleDescription makeSoundSampleDescription(
    uint32_t format, bool littleEndian, uint32_t bitsPerSample, uint32_t channels, uint32_t sampleRate);

SampleDescription makeTimecodeSampleDescription(
    uint32_t displayWidth, uint32_t timeScale, uint32_t frameDuration, bool dropFrame);

SampleDescription makeTimedMetadataSampleDescription(std::vector<MetadataKeyDescriptor> keys, uint32_t timeScale);

} // namespace CVNQTMovie
