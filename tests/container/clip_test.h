// For tests of whole clips: a place for them, and frames read as callers read them.

#pragma once

#include "clip_maker.h"
#include "container/movie_reader.h"
#include "platform/memory.h"
#include "temporary_folder.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <memory>

namespace zelk::test {

class ClipTest : public testing::Test {
protected:
    static std::unique_ptr<ZelkMovieReader> openClip(const std::filesystem::path& path)
    {
        auto reader = std::make_unique<ZelkMovieReader>();
        reader->open(path, nullptr);
        return reader;
    }
    std::unique_ptr<ZelkMovieReader> makeClip(const ClipSettings& settings)
    {
        writeClip(path, settings);
        return openClip(path);
    }

    const TemporaryFolder folder;
    const std::filesystem::path path = folder / "clip.zelk";
};

// Room for a sample wherever it begins in a page.
struct FrameBuffer {
    explicit FrameBuffer(uint64_t sampleSize)
        : size((sampleSize + 2 * systemPageSize() - 1) / systemPageSize() * systemPageSize()),
          bytes(makeAlignedBuffer<uint8_t>(size, systemPageSize()))
    {
    }
    operator std::span<uint8_t>() const { return {bytes.get(), size}; }

    uint64_t size;
    AlignedBuffer<uint8_t> bytes;
};

// The compressed frame as it stands in the file.
inline Bytes readStoredFrame(ZelkMovieReader& reader, uint64_t frame, uint32_t flags = 0)
{
    const FrameBuffer buffer(reader.getFrameSampleInfo(frame, flags).byteCount);
    const uint64_t size = reader.readFrame(frame, nullptr, buffer, flags).usedSize;
    return {buffer.bytes.get(), buffer.bytes.get() + size};
}

} // namespace zelk::test
