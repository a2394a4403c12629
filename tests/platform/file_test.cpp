// The block size of files, what the system refuses, and reads that it doesn't finish at once.

#include "clip_maker.h"
#include "platform/file.h"
#include "temporary_folder.h"

#include <algorithm>
#include <cerrno>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <system_error>
#include <unistd.h>

// Set only around the reads that are to be disturbed, so that other reads in the program go
// through unchanged.
static bool isDisturbed = false;

// Replaces the system's function. When a test says so, a signal interrupts every second call, and the others read no
// more than three bytes.
extern "C" ssize_t pread(int file, void* buffer, size_t size, off_t offset)
{
    static int calls = 0;
    // Calls the kernel directly, because the name pread now leads back to this function.
    if (!isDisturbed) return syscall(SYS_pread64, file, buffer, size, offset);
    if (++calls % 2 == 0) return syscall(SYS_pread64, file, buffer, std::min<size_t>(size, 3), offset);
    errno = EINTR;
    return -1;
}

namespace zelk::test {
namespace {

TEST(File, BlockSizeIsAPowerOfTwoWithinLimits)
{
    // Each row has the block size, the fragment size and the result. The smaller of the two
    // counts, 600 is rounded up to 1024, 256 is raised to 512, and 4097 gives no more than 4096.
    const uint64_t cases[][3] = {
        {65536, 4096, 4096}, {256, 256, 512}, {600, 600, 1024}, {2048, 65536, 2048}, {4097, 1 << 20, 4096}};
    for (const auto& [block, fragment, expected] : cases) EXPECT_EQ(preferredBlockSize(block, fragment), expected);
}

TEST(File, TellsErrorsOfTheSystem)
{
    const TemporaryFolder folder;
    const std::string path = folder / "file";
    File file;
    // Gives the system's error number, or 0 when the call throws nothing. Other exceptions pass
    // through and fail the test.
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
    // Opening a pipe for reading normally waits for a writer. There is none here, so an open that
    // waited would hang the test.
    EXPECT_EQ(codeOf([&] { file.open(pipe.c_str()); }), EINVAL);
    EXPECT_EQ(codeOf([&] { createNewFile(file, path.c_str()); }), 0);
    EXPECT_EQ(codeOf([&] { createNewFile(file, path.c_str()); }), EEXIST);
    // After the refused creation the object must not hold an open file.
    EXPECT_FALSE(file.isOpen());
    writeFile(path, Bytes(10, 1));
    file.open(path.c_str());
    uint8_t byte;
    EXPECT_EQ(file.readAt(&byte, 1, 1000), 0u) << "behind the end";
    // This offset doesn't fit the signed type that pread takes. It would arrive as a negative
    // number and be refused, but the caller is to see a plain end of file.
    EXPECT_EQ(file.readAt(&byte, 1, ~uint64_t(0)), 0u) << "behind the end of any file";
    EXPECT_EQ(codeOf([&] { file.truncate(5); }), EINVAL) << "read-only";
    file.close();
    EXPECT_EQ(codeOf([&] { file.readAt(&byte, 1, 0); }), EBADF);
}

TEST(File, ReadsOnUntilItHasAllOrTheFileEnds)
{
    const TemporaryFolder folder;
    const std::string path = folder / "file";
    const Bytes content{1, 2, 3, 4, 5, 6, 7, 8, 9, 10};
    writeFile(path, content);
    File file;
    file.open(path.c_str());
    Bytes bytes(20);
    isDisturbed = true;
    // Beginning with an interruption, the calls give 3, 3 and 2 bytes with another interruption
    // before each further one. Byte 7 of the result is byte 8 of the file, which is 9.
    EXPECT_EQ(file.readAt(bytes.data(), 8, 1), 8u);
    EXPECT_EQ(bytes[7], 9);
    // Asks for more than there is. The read has to go on through short results and stop only when
    // a call gives nothing.
    EXPECT_EQ(file.readAt(bytes.data(), 20, 0), 10u);
    isDisturbed = false;
    bytes.resize(10);
    EXPECT_EQ(bytes, content);
}

} // namespace
} // namespace zelk::test
