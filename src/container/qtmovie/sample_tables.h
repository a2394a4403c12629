// The tables of a track, read entry by entry through the reader's cache.

#pragma once

#include "container/qtmovie/read_buffer.h"

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

namespace CVNQTMovie {

// A table of single numbers of 4 or 8 bytes: chunk offsets, sample sizes or sync samples. Entries count from 1.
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

    // Only for tables of sample sizes. These read many entries at once.
    uint64_t sum(uint64_t firstIndex, uint64_t count) const;
    uint32_t largest() const;

private:
    template <class Visit>
    void forEachSize(uint64_t firstIndex, uint64_t count, Visit visit) const;

    QTMovieReaderBuffer* cache = nullptr;
    uint64_t offset = 0;
    uint32_t entryCount = 0;
    bool wide = false;
};

using RunFields = std::array<uint32_t, 3>;

// How many samples and how much time one entry covers.
struct RunExtent {
    uint64_t samples;
    uint64_t time;
};

struct RunKind {
    uint32_t fieldCount;
    // After the last entry, next has all bits set.
    RunExtent (*measure)(const RunFields& entry, const RunFields& next);
    const char* notInRange; // the reason when a look-up leaves the table
};
extern const RunKind timeToSampleRuns;      // sample count, duration
extern const RunKind sampleToChunkRuns;     // first chunk, samples in a chunk, description
extern const RunKind compositionOffsetRuns; // sample count, offset
extern const RunKind editRuns;              // duration, media time, rate

struct RunPosition {
    uint64_t sample = 1;
    uint64_t time = 0;
};

struct Run {
    RunPosition start;
    RunPosition end;
    RunFields fields{};
};

// A table in which each entry covers some samples or some time, so where one begins depends on all entries before it.
// We walk the table once and remember landmarks, from which later look-ups start.
class RunCursor {
public:
    RunCursor() = default;
    RunCursor(QTMovieReaderBuffer& cache, uint64_t offset, uint32_t count, const RunKind& kind)
        : cache(&cache), offset(offset), entryCount(count), kind(&kind)
    {
    }

    uint32_t count() const { return entryCount; }
    explicit operator bool() const { return cache != nullptr; }

    // The reference is valid until the next look-up.
    const Run& findSample(uint64_t sample) { return find(sample, &RunPosition::sample); }
    const Run& findTime(uint64_t time) { return find(time, &RunPosition::time); }
    uint64_t totalTime();

private:
    const Run& find(uint64_t value, uint64_t RunPosition::*axis);
    void enter(int64_t newIndex, const RunPosition& start);

    QTMovieReaderBuffer* cache = nullptr;
    uint64_t offset = 0;
    uint32_t entryCount = 0;
    const RunKind* kind = &timeToSampleRuns; // a missing table counts as an empty one

    int64_t index = -1;
    Run run;
    std::vector<RunPosition> landmarks;
    std::optional<uint64_t> total;
};

} // namespace CVNQTMovie
