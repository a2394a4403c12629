// One track of a movie that is being written: its atoms in the header and the record of its samples.

#pragma once

#include "container/qtmovie/header_builder.h"
#include "container/qtmovie/sample_description.h"
#include "container/qtmovie/sample_recorder.h"
#include "container/qtmovie/sample_table_generators.h"

#include <cstdint>
#include <deque>

namespace CVNQTMovie {

class TrackDelegate {
public:
    virtual ~TrackDelegate() = default;
    // The buffers that came with this user data may be used again: they are in the file, or writing them failed.
    virtual void sampleWritten(uint64_t userData, uint32_t trackId) = 0;
};

Bytes unityMatrix(); // of the movie's and the track's header

class WriterTrack {
public:
    struct Settings {
        uint32_t id;
        uint32_t creationTime;
        uint32_t movieTimeScale;
        uint32_t dataReference; // "alis" or "url "
        uint64_t maximumChunkBytes;
        const AtomNode* nextAtom; // the track goes before this atom; null: behind all others
    };

    WriterTrack(HeaderBuilder& builder, HeaderAllocator& allocator, const SampleDescription& description,
        const Settings& settings, TrackDelegate* delegate);

    void addReference(uint32_t referenceType, uint32_t trackId);

    uint32_t duration() const; // in the movie's time scale
    // Completes the atoms. Makes the last sample of a video or timecode track last until pictureEnd.
    void finish(uint32_t pictureEnd, uint32_t movieDuration);

    const TrackType type;
    TrackDelegate* const delegate;
    SampleRecorder recorder;

private:
    // Which part of the media is shown, and how long nothing is shown before it.
    struct Edit {
        uint32_t start; // in the movie's time scale
        uint64_t mediaStart;
        uint64_t mediaDuration;
    };
    Edit edit() const;

    void addSampleTables(const SampleDescription& description);
    void addTable(uint32_t tableType, GenerateTable generate);
    void writeEdits(uint32_t movieDuration);
    void finishComposition();

    HeaderBuilder& builder;
    const uint32_t movieTimeScale;
    const uint32_t mediaTimeScale;
    std::deque<SampleTableGenerator> generators;

    AtomNode* trackAtom;
    AtomNode* trackHeader;
    AtomNode* editList;
    AtomNode* references = nullptr;
    AtomNode* media;
    AtomNode* mediaHeader;
    AtomNode* sampleTables;
    AtomNode* rollGroups = nullptr;
    AtomNode* compositionShift = nullptr;
};

} // namespace CVNQTMovie
