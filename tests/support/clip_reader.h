// Opens clips and reads their frames through the library's reader.

#pragma once

#include "clip_maker.h"
#include "container/movie_reader.h"
#include "platform/memory.h"

#include <memory>
#include <span>
#include <string>

namespace zelk::test {

inline std::unique_ptr<ZelkMovieReader> openReader(const std::string& path)
{
    auto reader = std::make_unique<ZelkMovieReader>();
    reader->open(path, nullptr);
    return reader;
}

// Has room for a sample wherever it begins in a page.
struct FrameBuffer {
    explicit FrameBuffer(uint64_t sampleSize)
        : size(inWholePages(sampleSize + systemPageSize())), bytes(makeAlignedBuffer<uint8_t>(size, systemPageSize()))
    {
    }
    operator std::span<uint8_t>() const { return {bytes.get(), size}; }

    uint64_t size;
    AlignedBuffer<uint8_t> bytes;
};

// Returns the compressed frame as the file holds it.
inline Bytes readStoredFrame(ZelkMovieReader& reader, uint64_t frame, uint32_t flags = 0)
{
    const FrameBuffer buffer(reader.getFrameSampleInfo(frame, flags).byteCount);
    const uint64_t size = reader.readFrame(frame, nullptr, buffer, flags).usedSize;
    return {buffer.bytes.get(), buffer.bytes.get() + size};
}

} // namespace zelk::test
