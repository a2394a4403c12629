// Generate the sample tables of a track that is being written from what SampleRecorder remembers.

#pragma once

#include "container/qtmovie/header_builder.h"
#include "container/qtmovie/sample_recorder.h"

#include <cstdint>
#include <functional>
#include <initializer_list>

namespace CVNQTMovie {

// Generators hand an atom's payload to this function, a few numbers at a time.
using EmitNumbers = std::function<void(std::initializer_list<uint32_t>)>;
using GenerateTable = void (*)(const SampleRecorder& recorder, const EmitNumbers& emit);

void generateTimeToSample(const SampleRecorder& recorder, const EmitNumbers& emit);       // "stts"
void generateSampleToChunk(const SampleRecorder& recorder, const EmitNumbers& emit);      // "stsc"
void generateSampleSizes(const SampleRecorder& recorder, const EmitNumbers& emit);        // "stsz"
void generateUnitSampleSizes(const SampleRecorder& recorder, const EmitNumbers& emit);    // "stsz" that only counts
void generateChunkOffsets(const SampleRecorder& recorder, const EmitNumbers& emit);       // "co64"
void generateSyncSamples(const SampleRecorder& recorder, const EmitNumbers& emit);        // "stss"
void generateCompositionOffsets(const SampleRecorder& recorder, const EmitNumbers& emit); // "ctts"

class SampleTableGenerator final : public QTAtomDataGenerator {
public:
    SampleTableGenerator(const SampleRecorder& recorder, GenerateTable generate)
        : recorder(recorder), generate(generate)
    {
    }

    uint64_t payloadSize() const override;
    void writePayload(QTMovieHeaderSerialiser& serialiser) const override;

private:
    const SampleRecorder& recorder;
    GenerateTable generate;
};

} // namespace CVNQTMovie
