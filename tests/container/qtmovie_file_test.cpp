// The file under every movie and the cache of its blocks.

#include "clip_maker.h"
#include "container/qtmovie/movie_file.h"
#include "container/qtmovie/read_buffer.h"
#include "temporary_folder.h"

#include <gtest/gtest.h>
#include <stdexcept>
#include <system_error>

namespace CVNQTMovie {
namespace {

using zelk::test::Bytes;

class MovieFileTest : public testing::Test {
protected:
    void write(size_t size, uint8_t value) { zelk::test::writeFile(path, Bytes(size, value)); }

    zelk::test::TemporaryFolder folder;
    std::string path = folder / "file";
    MovieFile file;
    QTMovieReaderBuffer cache;
};

TEST(MovieFile, BlockSizeIsAPowerOfTwoWithinLimits)
{
    // The expected values fit the smaller of the two sizes, rounded up to a power of two and held
    // between 512 and 4096. 600 becomes 1024, and 4097 would become 8192 but stops at 4096.
    const uint64_t cases[][3] = {
        {65536, 4096, 4096}, {256, 256, 512}, {600, 600, 1024}, {2048, 65536, 2048}, {4097, 1 << 20, 4096}};
    for (const auto& [block, fragment, expected] : cases) EXPECT_EQ(preferredBlockSize(block, fragment), expected);
}

TEST_F(MovieFileTest, TellsErrorsOfTheSystem)
{
    // Turns a system error into its number and gives 0 if the call succeeds, so both outcomes can
    // be compared the same way.
    const auto codeOf = [](auto call) {
        try {
            call();
        } catch (const std::system_error& error) {
            return error.code().value();
        }
        return 0;
    };
    EXPECT_EQ(codeOf([&] { file.open(path.c_str()); }), ENOENT);
    EXPECT_EQ(codeOf([&] { createNewFile(file, path.c_str()); }), 0);
    // The file exists since the line before. The failed attempt also leaves the object closed,
    // although it was open until then.
    EXPECT_EQ(codeOf([&] { createNewFile(file, path.c_str()); }), EEXIST);
    EXPECT_FALSE(file.isOpen());
    write(10, 1);
    file.open(path.c_str());
    uint8_t byte;
    EXPECT_EQ(file.readAt(&byte, 1, 1000), 0) << "behind the end";
    EXPECT_EQ(codeOf([&] { file.readAt(&byte, 1, -1); }), EIO);
    EXPECT_EQ(codeOf([&] { file.truncate(5); }), EINVAL) << "read-only";
}

TEST_F(MovieFileTest, CacheReadsAcrossBlocksAndStopsAtTheEnd)
{
    Bytes content(10000);
    // The term i / 256 makes blocks differ: byte 0 is 0, byte 4096 is 16. A block in the wrong
    // place is noticed.
    for (size_t i = 0; i < content.size(); ++i) content[i] = uint8_t(i * 7 + i / 256);
    zelk::test::writeFile(path, content);
    file.open(path.c_str());
    cache.setUp(&file, 4);
    // Ten bytes more than the file has, so the count must stop at 10000.
    Bytes all(content.size() + 10);
    EXPECT_EQ(cache.read(0, all.data(), all.size()), content.size());
    all.resize(content.size());
    EXPECT_EQ(all, content);
    EXPECT_EQ(cache.read(content.size() - 4, all.data(), 10), 4u);
    EXPECT_EQ(cache.read(1 << 20, all.data(), 10), 0u);
}

TEST_F(MovieFileTest, CacheForgetsTheBlockThatWasUnusedLongest)
{
    write(4 * 4096, 1);
    file.open(path.c_str());
    cache.setUp(&file, 3);
    const auto valueIn = [&](uint64_t block) {
        uint8_t value = 0;
        cache.read(block * file.blockSize(), &value, 1);
        return value;
    };
    for (uint64_t block : {0, 1, 2, 0}) EXPECT_EQ(valueIn(block), 1);
    // Changes the file behind the cache: from now on 1 means a cached block and 2 a fresh read.
    write(4 * 4096, 2);
    EXPECT_EQ(valueIn(3), 2); // takes the place of block 1
    EXPECT_EQ(valueIn(0), 1);
    EXPECT_EQ(valueIn(2), 1);
    // Has to come last, since bringing block 1 back pushes out another block.
    EXPECT_EQ(valueIn(1), 2);
}

TEST_F(MovieFileTest, CacheRefusesMisuse)
{
    uint8_t byte;
    EXPECT_THROW(cache.read(0, &byte, 1), std::invalid_argument);
    EXPECT_THROW(cache.setUp(nullptr, 16), std::invalid_argument);
    write(10, 1);
    file.open(path.c_str());
    EXPECT_THROW(cache.setUp(&file, uint64_t(1) << 51), std::invalid_argument) << "no such memory";
    cache.setUp(&file, 16);
    // A null buffer is refused even for a length of 0, while a real one with that length reads
    // nothing.
    EXPECT_THROW(cache.read(0, nullptr, 0), std::invalid_argument);
    EXPECT_EQ(cache.read(0, &byte, 0), 0u);
}

} // namespace
} // namespace CVNQTMovie
