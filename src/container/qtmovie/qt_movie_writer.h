// Writes one QuickTime movie file in a single pass: samples go to the file as they come, and the movie header grows in
// memory until it is written behind them.

#pragma once

#include "container/qtmovie/header_builder.h"
#include "container/qtmovie/sample_description.h"
#include "container/qtmovie/writer_track.h"
#include "platform/file.h"
#include "platform/memory.h"

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace CVNQTMovie {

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

// Returns the 16 bytes at the start of the media data. They tell readers that it ends where the movie header begins.
Bytes mediaDataHeader(uint64_t start, uint64_t headerPosition);

// Keep a buffer unchanged until the track's delegate is told that it was written. When a call that writes samples
// throws std::system_error, the delegate has been told. Any other exception refuses the samples, and the delegate is
// never told. Only one thread at a time may use the writer.
class QTMovieWriter {
public:
    // Each number is a power of two, or 0 for none.
    QTMovieWriter(HeaderAllocator& allocator, uint64_t dmaAlignment, uint64_t sectorSize, uint64_t chunkAlignment);
    QTMovieWriter(const QTMovieWriter&) = delete;
    QTMovieWriter& operator=(const QTMovieWriter&) = delete;
    ~QTMovieWriter(); // finishes an open file, but can't report a failure

    // Creates the file; the path must not exist. A failure leaves no new file.
    void open(const char* path, uint32_t movieTimeScale, uint64_t flags);

    // These return the track's id. Without a maximum, each sample or packet is a chunk of its own. A failure removes
    // the file.
    uint32_t addTrack(const SampleDescription& description, TrackDelegate* delegate);
    uint32_t addTrackWithChunking(
        const SampleDescription& description, uint64_t maximumChunkBytes, TrackDelegate* delegate);

    void writeSamples(
        uint32_t trackId, std::span<const iovec> buffers, std::span<const MediaSample> samples, uint64_t userData);
    void addSample(uint32_t trackId, const void* buffer, uint64_t size, int64_t time, uint32_t duration, uint32_t flags,
        uint64_t userData);
    void addMultiBufferSample(uint32_t trackId, std::span<const iovec> buffers, int64_t decodeTime,
        int64_t compositionTime, uint32_t duration, uint32_t flags, uint64_t userData);
    // Writes a packet of samples that all have the same size and the given duration.
    void addSamples(uint32_t trackId, const void* buffer, uint64_t size, uint32_t sampleCount, uint32_t duration,
        uint64_t userData);

    // A value for a key that was set before replaces the old one and keeps its type.
    void setMovieMetadata(std::string_view key, WellKnownDataType type, std::span<const uint8_t> value);

    // Writes the header and what is still queued. The destructor does so, too, but hides a failure. The file stays
    // open until the writer is destroyed.
    void finish();

    // Removes the file, finished or not, unless another has taken its path. Delegates are told of all queued buffers.
    void discard();

private:
    static constexpr size_t queueLength = 8;
    static constexpr uint32_t noTrack = 0xFFFFFFFF;

    struct QueueOwner {
        uint64_t userData;
        uint32_t trackId = noTrack;
    };

    template <class RecordSamples>
    void write(uint32_t trackId, std::span<const iovec> buffers, uint64_t userData, RecordSamples recordSamples);
    void queue(iovec buffer, const QueueOwner& owner);
    void padTo(uint64_t alignment);
    void flushPending();
    void notify(const QueueOwner& owner);

    void finishTracks();
    void writeFileStart(uint64_t headerPosition);
    uint64_t endOfData() const { return dataPosition + queuedBytes; }

    HeaderAllocator& allocator;
    HeaderBuilder builder;
    uint64_t dmaAlignment;
    uint64_t sectorSize;
    uint64_t chunkAlignment;
    zelk::AlignedBuffer<> zeros; // all padding is written from here

    zelk::File file;
    std::string filePath;
    bool needsHeader = false;
    uint64_t flags = 0;
    uint32_t creationTime = 0;
    uint32_t movieTimeScale = 0;
    uint64_t dataPosition = 0; // in the file, for the next byte to be written
    std::array<iovec, queueLength> pending;
    std::array<QueueOwner, queueLength> owners;
    size_t pendingCount = 0;
    uint64_t queuedBytes = 0;

    std::vector<std::unique_ptr<WriterTrack>> tracks; // ids count from 1
    uint32_t timecodeTrack = noTrack;
    uint32_t closedCaptionTrack = noTrack;
    AtomNode* movieHeader = nullptr;
    AtomNode* metadata = nullptr;
    AtomNode* metadataKeys = nullptr;
    AtomNode* metadataItems = nullptr;
    std::map<std::string, AtomNode*> itemOfKey;
};

} // namespace CVNQTMovie
