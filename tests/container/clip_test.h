// Tests of whole clips derive from this: each has a folder of its own, and the path of a clip in it.

#pragma once

#include "clip_reader.h"
#include "temporary_folder.h"

#include <filesystem>
#include <gtest/gtest.h>

namespace zelk::test {

class ClipTest : public testing::Test {
protected:
    std::unique_ptr<ZelkMovieReader> makeClip(const ClipSettings& settings)
    {
        writeClip(path, settings);
        return openReader(path);
    }

    const TemporaryFolder folder;
    const std::filesystem::path path = folder / "clip.zelk";
};

} // namespace zelk::test
