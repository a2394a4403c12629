/*
 * Checks how paths are split into folder and file, and how a loaded image is found from an address
 * inside it.
 */
#include "platform/dynamic_library.h"

#include <gtest/gtest.h>

namespace zelk {
namespace {

TEST(DynamicLibrary, SplitsPaths)
{
    using Parts = std::pair<std::string, std::string>;
    EXPECT_EQ(splitPath(""), Parts("./", ""));
    EXPECT_EQ(splitPath("c.txt"), Parts("./", "c.txt"));
    // Backslashes count as separators and come out as slashes.
    EXPECT_EQ(splitPath("a\\b/c.txt"), Parts("a/b/", "c.txt"));
    EXPECT_EQ(splitPath("a/b/"), Parts("a/b/", ""));
    EXPECT_EQ(directoryWithTrailingSlash(""), "./");
    EXPECT_EQ(directoryWithTrailingSlash("x\\y"), "x/y/");
}

TEST(DynamicLibrary, FindsTheImageOfAnAddress)
{
    // The function is linked into this test program, so the image found is the program's own file.
    EXPECT_TRUE(imagePathOf(reinterpret_cast<const void*>(&splitPath)).ends_with("test-platform"));
    EXPECT_EQ(moduleDirectoryOf(nullptr), "./");
    EXPECT_EQ(findDynamicSymbol(nullptr, "main"), nullptr);
}

} // namespace
} // namespace zelk
