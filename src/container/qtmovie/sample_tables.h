// The tables of a track, read entry by entry through the reader's cache.

#pragma once

#include "container/qtmovie/read_buffer.h"

#include <array>
#include <cstdint>
#include <vector>

namespace CVNQTMovie {

// Entries of 4 or 8 bytes that stand alone: chunk offsets, sample sizes, sync samples. They count from 1.
class SampleTable {
public:
    SampleTable() = default;
    SampleTable(QTMovieReaderBuffer& cache, uint64_t offset, uint32_t count, bool wide = false)
        : cache(&cache), offset(offset), entryCount(count), wide(wide)
    {
    }

    explicit operator bool() const { return cache != nullptr; }
    uint32_t count() const { return entryCount; }
    uint64_t entry(uint64_t index) const;
    uint64_t sum(uint64_t firstIndex, uint64_t count) const;
    uint32_t largest() const;

private:
    template <class Visit>
    void forEach(uint64_t firstIndex, uint64_t count, Visit visit) const;

    QTMovieReaderBuffer* cache = nullptr;
    uint64_t offset = 0;
    uint32_t entryCount = 0;
    bool wide = false;
};

using RunFields = std::array<uint32_t, 3>;

// What one entry covers. The last entry's successor has all bits set.
struct RunExtent {
    uint64_t samples;
    uint64_t time;
};

struct RunKind {
    uint32_t fieldCount;
    RunExtent (*measure)(const RunFields& entry, const RunFields& next);
    const char* notInRange; // the reason when a look-up leaves the table
};
extern const RunKind timeToSampleRuns;      // sample count, duration
extern const RunKind sampleToChunkRuns;     // first chunk, samples in a chunk, description
extern const RunKind compositionOffsetRuns; // sample count, offset
extern const RunKind editRuns;              // duration, media time, rate

// A table whose entries stand for runs of samples or stretches of time, so that the place of one follows from all
// before it. Each entry is visited once; later look-ups start at the nearest place noted on the way.
class RunCursor {
public:
    struct Run {
        uint64_t firstSample = 1;
        uint64_t sampleEnd = 1;
        uint64_t time = 0;
        uint64_t timeEnd = 0;
        RunFields fields{};
    };

    RunCursor() = default;
    RunCursor(QTMovieReaderBuffer& cache, uint64_t offset, uint32_t count, const RunKind& kind)
        : cache(&cache), offset(offset), entryCount(count), kind(&kind)
    {
    }

    explicit operator bool() const { return cache != nullptr; }
    const Run& findSample(uint64_t sample) { return find(sample, &Run::firstSample, &Run::sampleEnd); }
    const Run& findTime(uint64_t time) { return find(time, &Run::time, &Run::timeEnd); }
    uint64_t totalTime();

private:
    struct Landmark {
        uint64_t firstSample;
        uint64_t time;
    };

    const Run& find(uint64_t value, uint64_t Run::*start, uint64_t Run::*end);
    void moveTo(uint32_t index, Landmark start);
    void step();

    QTMovieReaderBuffer* cache = nullptr;
    uint64_t offset = 0;
    uint32_t entryCount = 0;
    const RunKind* kind = nullptr;

    uint32_t index = 0;
    Run run; // covers nothing until the first look-up
    std::vector<Landmark> landmarks;
    uint64_t total = 0;
};

} // namespace CVNQTMovie
