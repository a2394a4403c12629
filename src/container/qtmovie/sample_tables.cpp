/*
 * Looks up samples and times in the tables of an open file, reading through the cache instead of
 * loading whole tables. SampleTable reads plain lists by index. RunCursor handles tables of runs,
 * where an entry's start is known only by adding up the ones before it. It keeps the current run
 * and a landmark at every 64th entry it has passed, so find can jump to a known start and walk on
 * from there through enter.
 */
#include "container/qtmovie/sample_tables.h"

#include "container/qtmovie/atoms.h"
#include "container/qtmovie/bytes.h"

#include <algorithm>
#include <limits>

namespace CVNQTMovie {
namespace {

constexpr const char* tableTooSmall = "Chunk table too small, corrupt file?";
constexpr const char* sampleNotInRange = "Invalid entry, sample not in range";
constexpr int64_t landmarkDistance = 64; // entries

uint64_t addUpToLimit(uint64_t a, uint64_t b)
{
    // A sum that wrapped round would put the end of a run before its start and break the search in
    // find.
    return a + std::min(b, std::numeric_limits<uint64_t>::max() - a);
}

RunExtent measureTimeToSample(const RunFields& entry, const RunFields&)
{
    return {entry[0], uint64_t(entry[0]) * entry[1]};
}

RunExtent measureSampleToChunk(const RunFields& entry, const RunFields& next)
{
    // Chunk numbers must rise from entry to entry, or the subtraction below would wrap.
    if (entry[1] == 0 || next[0] <= entry[0]) refuse(sampleNotInRange);
    // Entry (1, 2, 1) before one that starts at chunk 3 covers 2 chunks of 2, so 4 samples. The
    // last entry is measured against a next one of all ones, so it reaches far past the real
    // chunks.
    return {uint64_t(next[0] - entry[0]) * entry[1], 0};
}

RunExtent measureCompositionOffsets(const RunFields& entry, const RunFields&)
{
    return {entry[0], 0};
}

RunExtent measureEdit(const RunFields& entry, const RunFields&)
{
    return {0, entry[0]};
}

} // namespace

const RunKind timeToSampleRuns{2, measureTimeToSample, sampleNotInRange};
const RunKind sampleToChunkRuns{3, measureSampleToChunk, sampleNotInRange};
const RunKind compositionOffsetRuns{2, measureCompositionOffsets, sampleNotInRange};
const RunKind editRuns{3, measureEdit, "Invalid entry, not in range"};

uint64_t SampleTable::entry(uint64_t index) const
{
    // Indexes start at 1. An index of 0 wraps to the largest number and is refused too.
    if (index - 1 >= entryCount) refuse("Invalid chunk index");
    uint8_t bytes[8];
    const uint64_t width = wide ? 8 : 4;
    if (cache->read(offset + (index - 1) * width, bytes, width) != width) refuse(tableTooSmall);
    return wide ? loadBigEndian<uint64_t>(bytes) : loadBigEndian<uint32_t>(bytes);
}

template <class Visit>
void SampleTable::forEachSize(uint64_t firstIndex, uint64_t count, Visit visit) const
{
    if (count == 0) return;
    // Written as a subtraction, because firstIndex + count could overflow.
    if (firstIndex - 1 >= entryCount || count > entryCount - (firstIndex - 1)) refuse("Invalid chunk index");
    std::array<uint32_t, 1024> piece;
    uint64_t position = offset + (firstIndex - 1) * 4;
    while (count != 0) {
        const uint64_t length = std::min<uint64_t>(count, piece.size());
        if (cache->read(position, piece.data(), length * 4) != length * 4) refuse(tableTooSmall);
        // A sparse file can claim billions of empty samples. Adding them up would take minutes.
        if (length == piece.size() && piece == decltype(piece){}) refuse("unknown sample size, unsupported");
        for (uint64_t i = 0; i < length; ++i) visit(swapBigEndian(piece[i]));
        position += length * 4;
        count -= length;
    }
}

uint64_t SampleTable::sum(uint64_t firstIndex, uint64_t count) const
{
    uint64_t total = 0;
    forEachSize(firstIndex, count, [&](uint32_t size) { total += size; });
    return total;
}

uint32_t SampleTable::largest() const
{
    uint32_t result = 0;
    forEachSize(1, entryCount, [&](uint32_t size) { result = std::max(result, size); });
    return result;
}

uint64_t RunCursor::totalTime()
{
    // Walks from the current entry to the last and remembers the sum. This leaves the cursor at
    // the end of the table; a later find goes back by a landmark.
    if (!total) {
        while (index + 1 < entryCount) enter(index + 1, run.end);
        total = run.end.time;
    }
    return *total;
}

const Run& RunCursor::find(uint64_t value, uint64_t RunPosition::*axis)
{
    // Neighbouring look-ups mostly end here, without reading anything.
    if (value < run.start.*axis || value >= run.end.*axis) {
        const auto after = std::upper_bound(landmarks.begin(), landmarks.end(), value,
            [axis](uint64_t place, const RunPosition& landmark) { return place < landmark.*axis; });
        const int64_t nearest = (after - landmarks.begin() - 1) * landmarkDistance;
        // Jumps back if the value lies before the run, or ahead if a landmark is closer than the
        // current entry. From entry 10, a value in entry 130 starts at landmark 128 if the cursor
        // has been there before.
        if (value < run.start.*axis || nearest > index) {
            if (after == landmarks.begin()) refuse(kind->notInRange);
            enter(nearest, after[-1]);
        }
        while (value >= run.end.*axis) enter(index + 1, run.end);
    }
    return run;
}

// The start must be the true end of the entry before, as nothing here can check it. The run and
// index change only after the checks, so a refused entry leaves the cursor where it was.
void RunCursor::enter(int64_t newIndex, const RunPosition& start)
{
    if (newIndex >= entryCount) refuse(kind->notInRange);
    RunFields fields[2]{};
    // Stands in for the next entry when this is the last one.
    fields[1].fill(~uint32_t(0));
    uint32_t raw[6];
    const uint32_t entries = newIndex + 1 < entryCount ? 2 : 1;
    const uint64_t length = entries * kind->fieldCount * 4;
    if (cache->read(offset + uint64_t(newIndex) * kind->fieldCount * 4, raw, length) != length)
        refuse("Failed reading atom data, corrupt file?");
    for (uint32_t i = 0; i < entries * kind->fieldCount; ++i)
        fields[i / kind->fieldCount][i % kind->fieldCount] = swapBigEndian(raw[i]);
    // No writer makes an entry of zeros, but a sparse file can claim billions of them.
    if (fields[0] == RunFields{}) refuse(kind->notInRange);

    const RunExtent extent = kind->measure(fields[0], fields[1]);
    const RunPosition begin = start; // a copy, because start may belong to the run that we replace
    run = {begin, {addUpToLimit(begin.sample, extent.samples), addUpToLimit(begin.time, extent.time)}, fields[0]};
    index = newIndex;
    // Landmarks are added strictly in order, so a landmark's place in the list times 64 is its
    // entry, and entering one again adds no duplicate.
    if (index == int64_t(landmarks.size()) * landmarkDistance) landmarks.push_back(begin);
}

} // namespace CVNQTMovie
