/*
 * Steps through the keys in the order of their enum until Count. The clip's iterator asks its
 * reader for each value, so the reader must outlive it, while the frame's iterator holds its own
 * copy of the record.
 */
#include "container/metadata_iterators.h"

#include "container/movie_reader.h"

namespace zelk {

ZelkMetadataIterator::ZelkMetadataIterator(ZelkMovieReader& reader) : reader(&reader)
{
    skipKeysWithoutValue();
}

MetadataEntry ZelkMetadataIterator::value() const
{
    return reader->metadata(current);
}

void ZelkMetadataIterator::next()
{
    current = ZelkMetadataKey(uint32_t(current) + 1);
    skipKeysWithoutValue();
}

void ZelkMetadataIterator::skipKeysWithoutValue()
{
    while (!atEnd() && !reader->hasMetadata(current)) current = ZelkMetadataKey(uint32_t(current) + 1);
}

MetadataEntry ZelkMetadataPerFrameIterator::value() const
{
    return frameMetadataValue(record, current);
}

void ZelkMetadataPerFrameIterator::next()
{
    current = ZelkMetadataPerFrameKey(uint32_t(current) + 1);
}

} // namespace zelk
