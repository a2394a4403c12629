// The tables of a track, read entry by entry through the reader's cache.

#pragma once

#include "container/qtmovie/read_buffer.h"

#include <array>
#include <cstdint>
#include <optional>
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

    // Of sample sizes, which are read in larger pieces.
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

// How many samples and how much time one entry covers. The last entry's successor has all bits set.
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

struct RunPosition {
    uint64_t sample = 1;
    uint64_t time = 0;
};

struct Run {
    RunPosition start;
    RunPosition end;
    RunFields fields{};
};

// A table whose entries cover samples or time one after another, so that the place of one follows from all before it.
// They are walked once; later look-ups start from landmarks left on the way.
class RunCursor {
public:
    RunCursor() = default;
    RunCursor(QTMovieReaderBuffer& cache, uint64_t offset, uint32_t count, const RunKind& kind)
        : cache(&cache), offset(offset), entryCount(count), kind(&kind)
    {
    }

    uint32_t count() const { return entryCount; }
    explicit operator bool() const { return cache != nullptr; }

    // The reference holds until the next look-up.
    const Run& findSample(uint64_t sample) { return find(sample, &RunPosition::sample); }
    const Run& findTime(uint64_t time) { return find(time, &RunPosition::time); }
    uint64_t totalTime();

private:
    const Run& find(uint64_t value, uint64_t RunPosition::*axis);
    void enter(int64_t newIndex, const RunPosition& start);

    QTMovieReaderBuffer* cache = nullptr;
    uint64_t offset = 0;
    uint32_t entryCount = 0;
    const RunKind* kind = &timeToSampleRuns; // a table that is missing is an empty one

    int64_t index = -1;
    Run run;
    std::vector<RunPosition> landmarks;
    std::optional<uint64_t> total;
};

} // namespace CVNQTMovie
