/*
 * Builds atom trees with a HeaderBuilder, writes them to a file and compares the bytes with the
 * expected ones. The allocator grants exact sizes, so that a test can check each request to grow.
 * Atoms with a generator are sized and written late: the generator may change after it was added,
 * and must live until the header is written.
 */
#include "clip_maker.h"
#include "container/qtmovie/bytes.h"
#include "container/qtmovie/header_builder.h"
#include "temporary_folder.h"

#include <gtest/gtest.h>
#include <stdexcept>

namespace CVNQTMovie {
namespace {

// Gives exactly as much memory as is asked for, and remembers the sizes.
struct ExactAllocator : HeaderAllocator {
    // Only the sizes asked of reallocate() are kept; the first allocation leaves no entry.
    std::vector<uint64_t> sizes;
    void* allocate(uint64_t minimumSize, uint64_t requestedSize, uint64_t& grantedSize) override
    {
        grantedSize = requestedSize == noPreference ? minimumSize : requestedSize;
        return ::operator new(grantedSize);
    }
    void reallocate(uint64_t newSize, void*& buffer, uint64_t& size) override
    {
        // The old bytes are copied before their block is freed, so newSize must not be less than
        // size. The caller gets the new block through the two references.
        void* larger = ::operator new(newSize);
        std::memcpy(larger, buffer, size);
        ::operator delete(buffer);
        buffer = larger;
        size = newSize;
        sizes.push_back(newSize);
    }
    void deallocate(void* buffer) override { ::operator delete(buffer); }
};

struct CountingNumbers : QTAtomDataGenerator {
    uint32_t count = 0;
    uint64_t payloadSize() const override { return count * 4; }
    void writePayload(QTMovieHeaderSerialiser& serialiser) const override
    {
        for (uint32_t i = 0; i < count; ++i) {
            const uint32_t number = swapBigEndian(i);
            serialiser.commit(&number, 4);
        }
    }
};

class HeaderBuilderTest : public testing::Test {
protected:
    Bytes serialise(uint64_t sectorSize)
    {
        const std::string path = folder / "header";
        {
            zelk::File file;
            createNewFile(file, path.c_str());
            builder.serialise(file, 0, sectorSize);
        }
        const Bytes bytes = zelk::test::readFile(path);
        std::filesystem::remove(path);
        return bytes;
    }

    zelk::test::TemporaryFolder folder;
    ExactAllocator allocator;
    // Declared after the allocator that it uses, so it is destroyed first.
    HeaderBuilder builder{allocator, 64};
};

constexpr uint32_t outerType = code("outr"), innerType = code("innr"), tableType = code("tabl"),
                   lastType = code("last");

TEST_F(HeaderBuilderTest, KeepsDocumentOrderAndSizes)
{
    CountingNumbers numbers;
    AtomNode& last = builder.addAtom(builder.root(), lastType, joinBytes("abcd"));
    AtomNode& outer = builder.addAtom(builder.root(), outerType, {}, &last);
    builder.addGeneratedAtom(outer, tableType, numbers);
    AtomNode& inner = builder.addAtom(outer, innerType, joinBytes("xyz"));
    // Set after the atom was added: the three numbers must still be counted and written.
    numbers.count = 3;
    builder.appendAtomData(inner, joinBytes("!"));
    // Takes two bytes out at offset 1, so "xyz!" becomes "x!".
    builder.resizeAtom(inner, 1, -2);
    builder.writeAtomData(last, joinBytes("B"), 1);

    const Bytes table = makeAtom(tableType, uint32_t(0), uint32_t(1), uint32_t(2));
    const Bytes expected =
        makeAtom(code("moov"), makeAtom(outerType, table, makeAtom(innerType, "x!")), makeAtom(lastType, "aBcd"));
    // The table has 20 bytes and the inner atom 10, which makes the outer one 38. With 12 for the
    // last and 8 for the header of "moov" the sum is 58.
    EXPECT_EQ(builder.updateGeneratedSizes(), expected.size());
    EXPECT_EQ(serialise(1), expected);
}

TEST_F(HeaderBuilderTest, AsksForTheBytesItNeeds)
{
    builder.addAtom(builder.root(), outerType, Bytes(40)); // 8 + 48
    builder.addAtom(builder.root(), innerType, Bytes(10));
    builder.addAtom(builder.root(), lastType, Bytes(100));
    // 8 + 48 = 56 fits the 64 bytes that the builder starts with, so nothing is asked for. The
    // next atom adds 18, which makes 74, and the last adds 108, which makes 182.
    EXPECT_EQ(allocator.sizes, (std::vector<uint64_t>{74, 182}));
}

TEST_F(HeaderBuilderTest, FillsTheLastSector)
{
    CountingNumbers numbers;
    numbers.count = 5000; // more than is written at once
    builder.addGeneratedAtom(builder.root(), tableType, numbers);
    const Bytes file = serialise(512);
    // 8 + 8 + 5000 * 4 = 20016 bytes, rounded up to 40 sectors of 512. The size in the atom stays
    // 20016, and the other 464 bytes are zero.
    EXPECT_EQ(file.size(), 20480u);
    EXPECT_EQ(loadBigEndian<uint32_t>(&file[0]), 20016u);
    EXPECT_EQ(loadBigEndian<uint32_t>(&file[20012]), 4999u);
    EXPECT_EQ(Bytes(file.begin() + 20016, file.end()), Bytes(464));
}

TEST_F(HeaderBuilderTest, GeneratedAtomsHaveNoBytesToTouch)
{
    const CountingNumbers numbers;
    AtomNode& table = builder.addGeneratedAtom(builder.root(), tableType, numbers);
    // The content exists only while the generator writes it, so there is nothing in memory to read
    // or change.
    EXPECT_THROW(builder.readAtomData(table), std::logic_error);
    EXPECT_THROW(builder.writeAtomData(table, joinBytes("a"), 0), std::logic_error);
    EXPECT_THROW(builder.appendAtomData(table, joinBytes("a")), std::logic_error);
}

} // namespace
} // namespace CVNQTMovie
