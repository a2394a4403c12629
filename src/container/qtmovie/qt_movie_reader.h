// Opens one QuickTime movie file, lists its tracks and metadata, and finds the samples that are shown at a time. Tables
// may be huge, so it reads only the entries that it needs. Samples go straight into the caller's buffer.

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

// Samples that follow each other in the file without a gap. Samples count from 1.
struct SampleRun {
    uint32_t firstSample = unsetField; // unset where the track shows nothing
    uint32_t count = 0;
    uint64_t time = 0;     // of the first sample, or of the edit's end where the track shows nothing
    uint32_t duration = 0; // of all samples together
    uint64_t fileOffset = 0;
    uint64_t byteCount = 0;
};

// Walks the items of the movie's metadata in file order, and skips those without a key.
class MovieMetadataIterator {
public:
    bool atEnd() const { return itemOffset == 0; }
    void next();

    // Copies the key's name with a terminator, cut to the buffer. Returns the size of the whole name with its
    // terminator.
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
    std::vector<Name> keys; // as many as we have needed
    uint64_t nextItem = 0;
    uint64_t itemsEnd = 0;
    uint32_t stepsLeft = 0; // there is at most one item for each key

    Name key{};
    uint64_t itemOffset = 0;
    uint64_t size = 0;
    WellKnownDataType type{};
};

// Only one thread at a time may use it, because every look-up moves cursors and the cache. A function that finds the
// file damaged throws std::invalid_argument, and the reader stays usable. For a track that doesn't exist, functions
// that return an optional return nothing, and the others throw std::out_of_range.
class QTMovieReader {
public:
    QTMovieReader() = default;
    QTMovieReader(const QTMovieReader&) = delete;
    QTMovieReader& operator=(const QTMovieReader&) = delete;

    // The reader can't be used after this has thrown std::invalid_argument or std::system_error.
    void open(const char* path);

    const std::vector<ReaderTrack>& tracks() const { return trackList; }
    uint32_t trackTimeScale(uint32_t track) const { return trackList.at(track).timeScale; }
    uint32_t sampleCount(uint32_t track) const { return trackList.at(track).sampleCount; }
    std::optional<AudioTrackInfo> getAudioTrackInfo(uint32_t track) const;
    std::optional<VideoTrackInfo> getVideoTrackInfo(uint32_t track) const;

    // Copies a sample-description extension and returns its size, or nothing when there is none or it doesn't fit.
    std::optional<uint64_t> findSampleDescriptionExtension(uint32_t track, uint32_t type, std::span<uint8_t> buffer);

    // Finds the sample that the track shows at a time of its own time scale, and those that follow it in the file: at
    // most maximumCount together. With a buffer it reads them.
    SampleRun lookupSamples(uint32_t track, uint64_t time, uint32_t maximumCount, std::span<uint8_t> buffer = {});

    // Does the same from a sample's number, and leaves time and duration at 0. It refuses samples outside the file, so
    // a caller can safely make a buffer of byteCount.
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

    // These return what the track claims, but no more than the file's size.
    uint64_t firstSampleSize(uint32_t track) const;
    uint64_t largestSampleSize(uint32_t track) const;

    MovieMetadataIterator movieMetadata() const; // on the first item

    uint32_t movieTimeScale() const { return movieScale; }
    uint32_t movieDuration() const { return duration; }
    uint64_t size() const { return fileSize; } // of the file when it was opened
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
