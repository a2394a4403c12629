// For tests of whole clips: a directory that goes away with the test, and frames read as callers read them.

#pragma once

#include "clip_maker.h"
#include "container/movie_reader.h"
#include "platform/memory.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <memory>
#include <unistd.h>

namespace zelk::test {

class ClipTest : public testing::Test {
protected:
    ClipTest()
    {
        const std::string name = testing::UnitTest::GetInstance()->current_test_info()->name();
        directory = std::filesystem::temp_directory_path() / ("zelk-" + name + "-" + std::to_string(getpid()));
        std::filesystem::create_directories(directory);
        path = directory / "clip.zelk";
    }
    ~ClipTest() override { std::filesystem::remove_all(directory); }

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

    std::filesystem::path directory;
    std::filesystem::path path;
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
