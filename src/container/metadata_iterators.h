// Walk the metadata of a clip, or of one of its frames, key by key.

#pragma once

#include "metadata/frame_metadata.h"
#include "metadata/metadata_entry.h"
#include "metadata/metadata_keys.h"

namespace zelk {

class ZelkMovieReader;

// Visits the keys that have a value. The value is null when it is damaged.
class ZelkMetadataIterator {
public:
    explicit ZelkMetadataIterator(ZelkMovieReader& reader);

    bool atEnd() const { return current == ZelkMetadataKey::Count; }
    ZelkMetadataKey key() const { return current; }
    MetadataEntry value() const;
    void next();

private:
    void skipKeysWithoutValue();

    ZelkMovieReader* reader;
    ZelkMetadataKey current{};
};

// Visits every key.
class ZelkMetadataPerFrameIterator {
public:
    explicit ZelkMetadataPerFrameIterator(const ZelkMetadataPerFrameRecord& record) : record(record) {}

    bool atEnd() const { return current == ZelkMetadataPerFrameKey::Count; }
    ZelkMetadataPerFrameKey key() const { return current; }
    MetadataEntry value() const;
    void next();

private:
    ZelkMetadataPerFrameRecord record;
    ZelkMetadataPerFrameKey current{};
};

} // namespace zelk
