// The block size of files, and what the system refuses.

#include "clip_maker.h"
#include "platform/file.h"
#include "temporary_folder.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <system_error>

namespace zelk::test {
namespace {

TEST(File, BlockSizeIsAPowerOfTwoWithinLimits)
{
    const uint64_t cases[][3] = {
        {65536, 4096, 4096}, {256, 256, 512}, {600, 600, 1024}, {2048, 65536, 2048}, {4097, 1 << 20, 4096}};
    for (const auto& [block, fragment, expected] : cases) EXPECT_EQ(preferredBlockSize(block, fragment), expected);
}

TEST(File, TellsErrorsOfTheSystem)
{
    const TemporaryFolder folder;
    const std::string path = folder / "file";
    File file;
    const auto codeOf = [](auto call) {
        try {
            call();
        } catch (const std::system_error& error) {
            return error.code().value();
        }
        return 0;
    };
    EXPECT_EQ(codeOf([&] { file.open(path.c_str()); }), ENOENT);
    const std::string pipe = folder / "pipe";
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    EXPECT_EQ(codeOf([&] { file.open(pipe.c_str()); }), EINVAL);
    EXPECT_EQ(codeOf([&] { createNewFile(file, path.c_str()); }), 0);
    EXPECT_EQ(codeOf([&] { createNewFile(file, path.c_str()); }), EEXIST);
    EXPECT_FALSE(file.isOpen());
    writeFile(path, Bytes(10, 1));
    file.open(path.c_str());
    uint8_t byte;
    EXPECT_EQ(file.readAt(&byte, 1, 1000), 0) << "behind the end";
    EXPECT_EQ(file.readAt(&byte, 1, -1), -1);
    EXPECT_EQ(codeOf([&] { file.truncate(5); }), EINVAL) << "read-only";
}

} // namespace
} // namespace zelk::test
