/*
 * Tests the cache that reads a file in blocks, using small files whose content is known. Each test
 * writes a file, opens it, gives it to the cache with a number of blocks and then reads; a read
 * before that set-up is refused. The cache keeps using the same file object, so closing the file
 * makes reads of new blocks fail.
 */
#include "clip_maker.h"
#include "container/qtmovie/read_buffer.h"
#include "platform/file.h"
#include "temporary_folder.h"

#include <gtest/gtest.h>
#include <stdexcept>
#include <system_error>

namespace CVNQTMovie {
namespace {

using zelk::test::Bytes;

class ReadBufferTest : public testing::Test {
protected:
    void write(size_t size, uint8_t value) { zelk::test::writeFile(path, Bytes(size, value)); }

    zelk::test::TemporaryFolder folder;
    std::string path = folder / "file";
    zelk::File file;
    QTMovieReaderBuffer cache;
};

TEST_F(ReadBufferTest, CacheReadsAcrossBlocksAndStopsAtTheEnd)
{
    Bytes content(10000);
    for (size_t i = 0; i < content.size(); ++i) content[i] = uint8_t(i * 7 + i / 256);
    zelk::test::writeFile(path, content);
    file.open(path.c_str());
    cache.setUp(&file, 4);
    Bytes all(content.size() + 10);
    EXPECT_EQ(cache.read(0, all.data(), all.size()), content.size());
    all.resize(content.size());
    EXPECT_EQ(all, content);
    EXPECT_EQ(cache.read(content.size() - 4, all.data(), 10), 4u);
    EXPECT_EQ(cache.read(1 << 20, all.data(), 10), 0u);
}

TEST_F(ReadBufferTest, CacheForgetsTheBlockThatWasUnusedLongest)
{
    write(4 * 4096, 1);
    file.open(path.c_str());
    cache.setUp(&file, 3);
    const auto valueIn = [&](uint64_t block) {
        uint8_t value = 0;
        cache.read(block * file.blockSize(), &value, 1);
        return value;
    };
    // Leaves block 1 as the one unused longest. Rewriting the file with 2 then shows where a value
    // comes from: 1 is cached, 2 was read again.
    for (uint64_t block : {0, 1, 2, 0}) EXPECT_EQ(valueIn(block), 1);
    write(4 * 4096, 2);
    EXPECT_EQ(valueIn(3), 2); // takes the place of block 1
    EXPECT_EQ(valueIn(0), 1);
    EXPECT_EQ(valueIn(2), 1);
    EXPECT_EQ(valueIn(1), 2);
}

TEST_F(ReadBufferTest, CacheKeepsNothingOfAReadThatFailed)
{
    write(3 * 4096, 1);
    file.open(path.c_str());
    cache.setUp(&file, 1);
    uint8_t value = 0;
    EXPECT_EQ(cache.read(0, &value, 1), 1u);
    file.close();
    // Tried twice, because a block kept from the failed first read would make the second one
    // succeed.
    for (int i = 0; i < 2; ++i) EXPECT_THROW(cache.read(2 * 4096, &value, 1), std::system_error);
}

TEST_F(ReadBufferTest, CacheRefusesMisuse)
{
    uint8_t byte;
    EXPECT_THROW(cache.read(0, &byte, 1), std::invalid_argument);
    EXPECT_THROW(cache.setUp(nullptr, 16), std::invalid_argument);
    write(10, 1);
    file.open(path.c_str());
    EXPECT_THROW(cache.setUp(&file, uint64_t(1) << 51), std::invalid_argument) << "no such memory";
    cache.setUp(&file, 16);
    EXPECT_THROW(cache.read(0, nullptr, 0), std::invalid_argument);
    EXPECT_EQ(cache.read(0, &byte, 0), 0u);
}

} // namespace
} // namespace CVNQTMovie
