/*
 * Checks each new sample or packet against those before it, then packs its place, size, duration
 * and composition offset into the block lists. Both ways of adding share addCodes for the place in
 * the file and addDuration for the runs of equal durations. The checks come before the first
 * change, so a refused sample leaves the record as it was. For single samples the duration runs
 * lag one sample behind until finish is called.
 */
#include "container/qtmovie/sample_recorder.h"

#include "container/qtmovie/atoms.h"

namespace CVNQTMovie {
namespace {

constexpr uint64_t largestValue = (uint64_t(1) << sampleCodeValueBits) - 1;

uint32_t makeCode(SampleCode kind, uint64_t value)
{
    // The mask drops the upper bits of a large gap, which addCodes has already stored in a GapHigh
    // code.
    return uint32_t(value & largestValue) << 2 | uint32_t(kind);
}

constexpr const char* mixedSamples = "Cannot mix multisample media packet with non-multisample media";
constexpr const char* noDuration = "Sample duration cannot be 0";

} // namespace

void SampleRecorder::add(uint64_t fileOffset, uint64_t size, int64_t decodeTime, int64_t compositionTime,
    uint32_t newDuration, bool isSyncSample)
{
    const bool isFirst = samples == 0;
    if (!isFirst && !packetTrack && decodeTime <= lastTime) refuse("Sample time is earler than previous sample");
    if (packetTrack) refuse(mixedSamples);
    if (newDuration == 0) refuse(noDuration);
    if (size > largestValue) refuse("Sample is too large");
    // An empty sample leaves no trace. Its time goes to the sample before, whose duration is
    // measured up to the next one that is kept.
    if (size == 0) return;

    // The distance between decode times decides how long the previous sample lasts, not the
    // duration given with it: samples at 0 and 100 make the first 100 long, even if it came with
    // 90.
    if (isFirst)
        firstTime = decodeTime;
    else
        addDuration(1, uint32_t(decodeTime - lastTime));
    lastTime = decodeTime;
    lastDuration = newDuration;
    duration = uint64_t(decodeTime - firstTime) + newDuration;

    addCodes(fileOffset, size);
    if (keepsComposition) {
        // An offset of 200 on a sync sample becomes 401. Shifting right by one gives the offset
        // back, with its sign.
        compositionCodes.push(int32_t(uint32_t(compositionTime - decodeTime) << 1 | uint32_t(isSyncSample)));
        syncSamples |= isSyncSample;
    }
    // Once sizes differ this stays 0, since no sample of size 0 gets this far.
    sampleSize = isFirst || sampleSize == size ? uint32_t(size) : 0;
    ++samples;
}

void SampleRecorder::addPacket(uint64_t fileOffset, uint64_t size, uint32_t packetSamples, uint32_t sampleDuration)
{
    if (sampleDuration == 0) refuse(noDuration);
    if (packetSamples == 0) return;
    if (samples != 0 && !packetTrack) refuse(mixedSamples);
    if (samples != 0 && size != uint64_t(sampleSize) * packetSamples)
        refuse("Inconsistent sample size in a multiplesample media track");
    // This also catches an empty packet, which the remainder below would let through.
    if (packetSamples > size) refuse("Sample size is 0 in multiplesample media track");
    if (size % packetSamples != 0) refuse("Inconsistent sample size in a multiplesample media track");
    if (size > largestValue) refuse("Sample is too large");

    packetTrack = true;
    sampleSize = uint32_t(size / packetSamples);
    addCodes(fileOffset, size);
    addDuration(packetSamples, sampleDuration);
    duration += uint64_t(packetSamples) * sampleDuration;
    samples += packetSamples;
}

bool SampleRecorder::continuesChunk(uint64_t fileOffset, uint64_t size) const
{
    return samples != 0 && fileOffset == fileEnd && chunkBytes + size <= maximumChunkBytes;
}

void SampleRecorder::addCodes(uint64_t fileOffset, uint64_t size)
{
    if (!continuesChunk(fileOffset, size)) {
        const uint64_t gap = fileOffset - fileEnd;
        // A gap of 5 * 2^30 + 7 becomes GapHigh 5 and Gap 7. The first gap counts from 0, so it is
        // the file offset itself. A full chunk can be followed by a gap of 0.
        if (gap > largestValue) sampleCodes.push(makeCode(SampleCode::GapHigh, gap >> sampleCodeValueBits));
        sampleCodes.push(makeCode(SampleCode::Gap, gap));
        chunkBytes = 0;
    }
    sampleCodes.push(makeCode(SampleCode::Size, size));
    chunkBytes += size;
    fileEnd = fileOffset + size;
}

void SampleRecorder::addDuration(uint32_t count, uint32_t sampleDuration)
{
    if (durationRuns.size() == 0 || durationRuns.back().duration != sampleDuration)
        durationRuns.push({0, sampleDuration});
    durationRuns.back().samples += count;
}

void SampleRecorder::finish(uint64_t extraDuration)
{
    // Packets have stored their durations already. For single samples this adds the one still held
    // back, so it must run once, after the last add.
    if (packetTrack || samples == 0) return;
    duration += extraDuration;
    addDuration(1, uint32_t(lastDuration + extraDuration));
}

} // namespace CVNQTMovie
