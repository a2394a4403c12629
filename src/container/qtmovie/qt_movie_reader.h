// Opens one QuickTime movie file and answers which tracks and metadata it has and where the samples of a time lie.
// Nothing is loaded whole: tables are read entry by entry, samples straight into the caller's buffer.

#pragma once

#include "container/qtmovie/atoms.h"
#include "container/qtmovie/read_buffer.h"
#include "container/qtmovie/reader_track.h"
#include "platform/file.h"

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace CVNQTMovie {

struct AudioTrackInfo {
    uint32_t channels;
    uint32_t sampleRate;
    uint32_t bitsPerSample;
    bool littleEndian;
    uint32_t format;
};

struct VideoTrackInfo {
    uint32_t format;
    uint32_t height;
    uint32_t width;
};

// Neighbouring samples that lie in the file without a gap. Samples count from 1.
struct SampleRun {
    uint32_t firstSample = unsetField; // unset where the track shows nothing
    uint32_t count = 0;
    uint64_t time = 0;     // of the first sample; of the edit's end where the track shows nothing
    uint32_t duration = 0; // of all of them
    uint64_t fileOffset = 0;
    uint64_t byteCount = 0;
};

// The items of the movie's metadata, in file order. Items without a key are passed over.
class MovieMetadataIterator {
public:
    bool atEnd() const { return itemOffset == 0; }
    void next();

    // Copies the key's name, cut to the buffer and with a terminator; answers the name's whole length + 1.
    uint64_t readKeyName(std::span<char> buffer) const;

    WellKnownDataType valueType() const { return type; }
    uint64_t valueOffset() const { return itemOffset; } // in the file
    uint64_t valueSize() const { return size; }

private:
    friend class QTMovieReader;

    struct Name {
        uint64_t offset;
        uint32_t length;
    };

    bool findKey(uint32_t index);

    QTMovieReaderBuffer* cache = nullptr;
    uint64_t nextKey = 0;
    uint64_t keysEnd = 0;
    uint32_t keyCount = 0;
    std::vector<Name> keys; // as far as they were needed
    uint64_t nextItem = 0;
    uint64_t itemsEnd = 0;
    uint32_t stepsLeft = 0; // an item for each key

    Name key{};
    uint64_t itemOffset = 0;
    uint64_t size = 0;
    WellKnownDataType type{};
};

// One thread at a time: every look-up moves cursors and the cache. What a damaged file can't answer throws
// std::invalid_argument and leaves the reader usable. For a track that doesn't exist, the operations that answer
// an optional answer nothing and the others throw std::out_of_range.
class QTMovieReader {
public:
    QTMovieReader() = default;
    QTMovieReader(const QTMovieReader&) = delete;
    QTMovieReader& operator=(const QTMovieReader&) = delete;

    // Throws std::invalid_argument, std::runtime_error or std::system_error; the reader is then of no use.
    void open(const char* path);

    const std::vector<ReaderTrack>& tracks() const { return trackList; }
    uint32_t trackTimeScale(uint32_t track) const { return trackList.at(track).timeScale; }
    uint32_t sampleCount(uint32_t track) const { return trackList.at(track).sampleCount; }
    std::optional<AudioTrackInfo> getAudioTrackInfo(uint32_t track) const;
    std::optional<VideoTrackInfo> getVideoTrackInfo(uint32_t track) const;

    // The bytes of a sample-description extension, or nothing when there is none or it doesn't fit the buffer.
    std::optional<uint64_t> findSampleDescriptionExtension(uint32_t track, uint32_t type, std::span<uint8_t> buffer);

    // What the track shows at a time (in its own time scale) and what follows it in the file, at most maximumCount
    // samples. With a buffer they are read.
    SampleRun lookupSamples(uint32_t track, uint64_t time, uint32_t maximumCount, std::span<uint8_t> buffer = {});

    // The same from a sample's number; time and duration stay 0. Samples outside the file are refused, so that a caller
    // may make a buffer of byteCount.
    SampleRun readSampleData(
        uint32_t track, uint32_t firstSample, uint32_t maximumCount, std::span<uint8_t> buffer = {});

    // Reads whole blocks of the file. The first sample begins at headBytes in the buffer.
    struct AlignedSamples {
        uint32_t count;
        uint64_t byteCount;
        uint64_t headBytes;
        uint64_t bytesRead;
    };
    AlignedSamples getMediaSamples(
        uint32_t track, uint32_t firstSample, uint32_t maximumCount, std::span<uint8_t> buffer);

    // As the track says, wherever the samples lie, but no more than the file's size.
    uint64_t firstSampleSize(uint32_t track) const;
    uint64_t largestSampleSize(uint32_t track) const;

    MovieMetadataIterator movieMetadata() const; // on the first item

    uint32_t movieTimeScale() const { return movieScale; }
    uint32_t movieDuration() const { return duration; }
    uint64_t blockSize() { return movieFile.blockSize(); }
    zelk::File& file() { return movieFile; }
    QTMovieReaderBuffer& blockCache() { return cache; } // for metadata values

private:
    void parseMovie(AtomCursor atom);
    void parseMovieHeader(uint64_t offset);
    void parseMetadata(AtomCursor atom);

    zelk::File movieFile;
    QTMovieReaderBuffer cache;
    uint64_t fileSize = 0;
    uint32_t movieScale = 0;
    uint32_t duration = 0;
    std::vector<ReaderTrack> trackList;
    MovieMetadataIterator metadata; // before the first item
};

} // namespace CVNQTMovie
