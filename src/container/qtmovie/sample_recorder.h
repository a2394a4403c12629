// While a track is being written, this remembers a few bytes for each sample. The sample tables are generated from them
// when the header is written.

#pragma once

#include "container/qtmovie/header_builder.h"

#include <cstdint>
#include <new>

namespace CVNQTMovie {

// A list that grows in blocks from the caller's allocator.
template <class Entry>
class BlockList {
public:
    explicit BlockList(HeaderAllocator& allocator) : allocator(allocator) {}
    BlockList(const BlockList&) = delete;
    BlockList& operator=(const BlockList&) = delete;
    ~BlockList()
    {
        while (Block* block = first) {
            first = block->next;
            allocator.deallocate(block);
        }
    }

    uint64_t size() const { return count; }
    Entry& back() { return last->entries[(count - 1) % entriesPerBlock]; }

    void push(const Entry& entry)
    {
        if (count % entriesPerBlock == 0) {
            uint64_t granted = 0;
            Block* block = new (allocator.allocate(sizeof(Block), sizeof(Block), granted)) Block;
            (last ? last->next : first) = block;
            last = block;
        }
        last->entries[count % entriesPerBlock] = entry;
        ++count;
    }

    template <class Visit>
    void forEach(Visit visit) const
    {
        uint64_t left = count;
        for (const Block* block = first; block; block = block->next)
            for (uint64_t i = 0; i < entriesPerBlock && left != 0; ++i, --left) visit(block->entries[i]);
    }

private:
    static constexpr uint64_t entriesPerBlock = (16384 - sizeof(void*)) / sizeof(Entry);
    struct Block {
        Block* next = nullptr;
        Entry entries[entriesPerBlock];
    };

    HeaderAllocator& allocator;
    Block* first = nullptr;
    Block* last = nullptr;
    uint64_t count = 0;
};

struct DurationRun {
    uint32_t samples;
    uint32_t duration;
};

// Each sample or packet has a code of 32 bits. Where a chunk starts, one or two more codes come before it. The lowest
// two bits are one of these kinds, the others hold the value.
enum class SampleCode : uint32_t {
    GapHigh, // the upper bits, from 30 on, of the Gap that follows
    Size,    // of a sample or packet
    Gap      // a chunk starts this many bytes after the end of the sample before
};
constexpr uint32_t sampleCodeValueBits = 30;

// A track gets all its samples either one by one or in packets of equal ones. Times and durations are in the track's
// time scale. A sample that can't follow those before it throws std::invalid_argument.
class SampleRecorder {
public:
    SampleRecorder(HeaderAllocator& allocator, uint64_t maximumChunkBytes, bool keepsComposition)
        : durationRuns(allocator),
          sampleCodes(allocator),
          compositionCodes(allocator),
          maximumChunkBytes(maximumChunkBytes),
          keepsComposition(keepsComposition)
    {
    }

    void add(uint64_t fileOffset, uint64_t size, int64_t decodeTime, int64_t compositionTime, uint32_t duration,
        bool isSyncSample);
    void addPacket(uint64_t fileOffset, uint64_t size, uint32_t packetSamples, uint32_t duration);

    // Tells whether bytes at this place in the file would continue the last chunk.
    bool continuesChunk(uint64_t fileOffset, uint64_t size) const;

    // Ends the track, and makes its last sample longer by this much.
    void finish(uint64_t extraDuration);

    bool hasPackets() const { return packetTrack; }
    bool recordsComposition() const { return keepsComposition; }
    bool hasSyncSamples() const { return syncSamples; }
    uint32_t sampleCount() const { return samples; }
    uint32_t commonSampleSize() const { return sampleSize; } // 0 when they differ
    uint64_t mediaDuration() const { return duration; }
    int64_t firstDecodeTime() const { return firstTime; }

    const BlockList<DurationRun>& durations() const { return durationRuns; }
    template <class Visit> // kind, value
    void forEachCode(Visit visit) const
    {
        sampleCodes.forEach([&](uint32_t code) { visit(SampleCode(code & 3), code >> 2); });
    }
    // Each is the composition time minus the decode time, doubled, plus 1 for a sync sample.
    const BlockList<int32_t>& compositions() const { return compositionCodes; }

private:
    void addDuration(uint32_t count, uint32_t sampleDuration);
    void addCodes(uint64_t fileOffset, uint64_t size);

    BlockList<DurationRun> durationRuns; // without the last single sample, whose duration may still change
    BlockList<uint32_t> sampleCodes;
    BlockList<int32_t> compositionCodes;
    uint64_t maximumChunkBytes;
    bool keepsComposition;

    bool packetTrack = false;
    bool syncSamples = false;
    uint32_t samples = 0;
    uint32_t sampleSize = 0;
    uint64_t duration = 0;
    int64_t firstTime = 0;
    int64_t lastTime = 0;
    uint32_t lastDuration = 0;
    uint64_t chunkBytes = 0;
    uint64_t fileEnd = 0; // of the last sample
};

} // namespace CVNQTMovie
