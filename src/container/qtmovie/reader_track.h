// One track of an open movie: what its atoms say, and where its tables lie.

#pragma once

#include "container/qtmovie/atoms.h"
#include "container/qtmovie/sample_description.h"
#include "container/qtmovie/sample_tables.h"

#include <cstdint>
#include <optional>

namespace CVNQTMovie {

constexpr uint32_t unsetField = 0xFFFFFFFF; // not found in the file

struct ReaderTrack {
    TrackType type = TrackType::Unknown;
    uint32_t duration = unsetField; // in the movie's time scale
    uint32_t timeScale = unsetField;
    uint32_t sampleCount = unsetField;
    uint32_t fixedSampleSize = unsetField;        // 0: each sample has its own
    uint32_t soundFormat = 0;                     // how to read the sound; its entry may have another code for this
    std::optional<SampleDescription> description; // only timed metadata may lack it
    uint64_t extensionOffset = 0;                 // atoms at the end of the sample-description entry
    uint64_t extensionSize = 0;

    SampleTable chunkOffsets;
    SampleTable sampleSizes;
    SampleTable syncSamples;
    RunCursor timeToSample;
    RunCursor sampleToChunk;
    RunCursor compositionOffsets;
    RunCursor edits;

    // What the last look-up found: the last sample before the end of an edit.
    uint64_t lastEnd = 0;
    uint32_t lastSample = 0;
};

// Returns nothing for a track that lacks what every look-up needs. Throws std::invalid_argument for a damaged one.
std::optional<ReaderTrack> parseTrack(const AtomCursor& trak);

} // namespace CVNQTMovie
