/*
 * Turns the codes and runs of a SampleRecorder into the payloads of the sample tables. Tables
 * whose entry count isn't stored go through emitTable, and those about chunks also go through
 * forEachChunk, which replays the codes to find where each chunk starts. SampleTableGenerator runs
 * the same function once to measure and again to write, so the recorder must not change in
 * between.
 */
#include "container/qtmovie/sample_table_generators.h"

#include "container/qtmovie/bytes.h"

namespace CVNQTMovie {
namespace {

// Visits the entries twice, because their count comes before them.
template <class ForEachEntry>
void emitTable(uint8_t version, ForEachEntry forEachEntry, const EmitNumbers& emit)
{
    uint32_t count = 0;
    // Both passes must visit the same entries, or the count won't match what follows it.
    forEachEntry([&](auto...) { ++count; });
    emit({uint32_t(version) << 24, count});
    forEachEntry([&](auto... numbers) { emit({uint32_t(numbers)...}); });
}

template <class Visit> // file offset, sample count
void forEachChunk(const SampleRecorder& recorder, Visit visit)
{
    uint64_t position = 0;
    uint64_t gapHigh = 0;
    uint64_t start = 0;
    uint32_t samples = 0;
    const auto endChunk = [&] {
        // A packet has one Size code for many samples, so the count comes from the bytes: 4096
        // bytes of 4-byte samples are 1024.
        if (recorder.hasPackets()) samples = uint32_t((position - start) / recorder.commonSampleSize());
        // The first Gap ends a chunk that never began, and this skips it.
        if (samples != 0) visit(start, samples);
        samples = 0;
    };
    recorder.forEachCode([&](SampleCode kind, uint64_t value) {
        switch (kind) {
        case SampleCode::GapHigh:
            gapHigh = value;
            break;
        case SampleCode::Gap:
            // The old chunk must end before the gap moves the position, because its length is
            // measured up to there. Gap 40, Size 100, Size 50, Gap 10, Size 20 gives chunks at 40
            // with 2 samples and at 200 with 1.
            endChunk();
            position += gapHigh << sampleCodeValueBits | value;
            start = position;
            // Without this, the next short gap would reuse the upper bits.
            gapHigh = 0;
            break;
        case SampleCode::Size:
            position += value;
            ++samples;
            break;
        }
    });
    endChunk();
}

} // namespace

void generateTimeToSample(const SampleRecorder& recorder, const EmitNumbers& emit)
{
    // The runs are stored ready-made, so their count is known without a first pass. The recorder
    // must be finished, or the last single sample is left out.
    emit({0, uint32_t(recorder.durations().size())});
    recorder.durations().forEach([&](const DurationRun& run) { emit({run.samples, run.duration}); });
}

void generateSampleToChunk(const SampleRecorder& recorder, const EmitNumbers& emit)
{
    constexpr uint32_t descriptionId = 1;
    const auto forEachRun = [&](auto visit) {
        uint32_t chunk = 0;
        uint32_t samplesPerChunk = 0;
        forEachChunk(recorder, [&](uint64_t, uint32_t samples) {
            ++chunk;
            // An entry is needed only where the number changes. Chunks of 2, 2 and 1 samples give
            // (1, 2, 1) and (3, 1, 1).
            if (samples != samplesPerChunk) visit(chunk, samples, descriptionId);
            samplesPerChunk = samples;
        });
    };
    emitTable(0, forEachRun, emit);
}

void generateSampleSizes(const SampleRecorder& recorder, const EmitNumbers& emit)
{
    emit({0, recorder.commonSampleSize(), recorder.sampleCount()});
    // A common size replaces the list. Packet tracks always stop here, so their packet sizes never
    // pass for sample sizes.
    if (recorder.commonSampleSize() != 0) return;
    recorder.forEachCode([&](SampleCode kind, uint32_t value) {
        if (kind == SampleCode::Size) emit({value});
    });
}

void generateUnitSampleSizes(const SampleRecorder& recorder, const EmitNumbers& emit)
{
    emit({0, 1, recorder.sampleCount()});
}

void generateChunkOffsets(const SampleRecorder& recorder, const EmitNumbers& emit)
{
    const auto forEachOffset = [&](auto visit) {
        // Each offset goes out as two numbers, upper half first; emitTable cuts the second to its
        // lower 32 bits.
        forEachChunk(recorder, [&](uint64_t offset, uint32_t) { visit(offset >> 32, offset); });
    };
    emitTable(0, forEachOffset, emit);
}

void generateSyncSamples(const SampleRecorder& recorder, const EmitNumbers& emit)
{
    const auto forEachSync = [&](auto visit) {
        uint32_t sample = 0;
        recorder.compositions().forEach([&](int32_t code) {
            ++sample;
            if (code & 1) visit(sample);
        });
    };
    emitTable(0, forEachSync, emit);
}

void generateCompositionOffsets(const SampleRecorder& recorder, const EmitNumbers& emit)
{
    const auto forEachRun = [&](auto visit) {
        uint32_t samples = 0;
        int32_t offset = 0;
        recorder.compositions().forEach([&](int32_t code) {
            // The shift drops the sync bit. Offsets 0, 0, 200 give the runs (2, 0) and (1, 200),
            // the last one after the loop.
            if (samples != 0 && code >> 1 != offset) {
                visit(samples, offset);
                samples = 0;
            }
            offset = code >> 1;
            ++samples;
        });
        if (samples != 0) visit(samples, offset);
    };
    // Version 1 of this table allows negative offsets.
    emitTable(1, forEachRun, emit);
}

uint64_t SampleTableGenerator::payloadSize() const
{
    uint64_t count = 0;
    generate(recorder, [&](std::initializer_list<uint32_t> numbers) { count += numbers.size(); });
    return count * 4;
}

void SampleTableGenerator::writePayload(QTMovieHeaderSerialiser& serialiser) const
{
    generate(recorder, [&](std::initializer_list<uint32_t> numbers) {
        for (uint32_t number : numbers) {
            number = swapBigEndian(number);
            serialiser.commit(&number, sizeof number);
        }
    });
}

} // namespace CVNQTMovie
