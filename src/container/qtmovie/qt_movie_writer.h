// Writes one QuickTime movie file in a single pass: samples go to the file as they come, the movie header grows in
// memory and follows them at the end.

#pragma once

#include "container/qtmovie/sample_description.h"

#include <cstdint>
#include <memory>
#include <span>
#include <string_view>
#include <sys/uio.h>

namespace CVNQTMovie {

// Gives all memory for the header and the sample tables. Failures throw.
class HeaderAllocator {
public:
    static constexpr uint64_t noPreference = ~uint64_t(0);

    virtual ~HeaderAllocator() = default;
    virtual void* allocate(uint64_t minimumSize, uint64_t requestedSize, uint64_t& grantedSize) = 0;
    virtual void reallocate(uint64_t newSize, void*& buffer, uint64_t& size) = 0;
    virtual void deallocate(void* buffer) = 0;
};

class TrackDelegate {
public:
    virtual ~TrackDelegate() = default;
    // The buffers given with this user data are in the file, or writing them failed: they may be used again.
    virtual void sampleWritten(uint64_t userData, uint32_t trackId) = 0;
};

// For open().
constexpr uint64_t isoForm = 1;
constexpr uint64_t avc1Brand = 2; // with isoForm
constexpr uint64_t noFileType = 4;

// For a sample.
constexpr uint32_t syncSample = 1;

struct MediaSample {
    uint64_t size;
    int64_t decodeTime;
    int64_t compositionTime;
    uint32_t duration;
    uint32_t flags = 0;
};

// Buffers must stay as they are until the track's delegate hears of them. One thread at a time.
class QTMovieWriter {
public:
    // Each a power of two, or 0 for none.
    QTMovieWriter(HeaderAllocator& allocator, uint64_t dmaAlignment, uint64_t sectorSize, uint64_t chunkAlignment);
    QTMovieWriter(const QTMovieWriter&) = delete;
    QTMovieWriter& operator=(const QTMovieWriter&) = delete;
    ~QTMovieWriter(); // finishes an open file, but can't tell of a failure

    // Creates the file; the path must not exist.
    void open(const char* path, uint32_t movieTimeScale, uint64_t flags);

    // The track's id. Without a chunk size each sample or packet is a chunk of its own.
    uint32_t addTrack(const SampleDescription& description, TrackDelegate* delegate);
    uint32_t addTrackWithChunking(
        const SampleDescription& description, uint64_t maximumChunkBytes, TrackDelegate* delegate);

    void writeSamples(
        uint32_t trackId, std::span<const iovec> buffers, std::span<const MediaSample> samples, uint64_t userData);
    void addSample(uint32_t trackId, const void* buffer, uint64_t size, int64_t time, uint32_t duration, uint32_t flags,
        uint64_t userData);
    void addMultiBufferSample(uint32_t trackId, std::span<const iovec> buffers, int64_t decodeTime,
        int64_t compositionTime, uint32_t duration, uint32_t flags, uint64_t userData);
    // A packet of samples of one size, each of the given duration.
    void addSamples(uint32_t trackId, const void* buffer, uint64_t size, uint32_t sampleCount, uint32_t duration,
        uint64_t userData);

    void setMovieMetadata(std::string_view key, WellKnownDataType type, std::span<const uint8_t> value);

    // Writes what is still queued and the header, and closes the file. Without it a failure goes unnoticed.
    void finish();

private:
    struct State;
    std::unique_ptr<State> state;
};

} // namespace CVNQTMovie
