// Reads the compressed blocks of a tile. Include it only in sources that src/CMakeLists.txt compiles as hot loops.

#pragma once

#include "decode/tiles/block_coding.h"
#include "decode/tiles/symbol_tables.h"
#include "platform/byte_order.h"

#include <array>

namespace zelk {

// Reads a big-endian bit stream. Past the end it reads ones, which are no code, so it touches no memory outside and
// damaged data soon stops the decoder. overran() tells afterwards whether that happened.
class TileBitReader {
public:
    TileBitReader() = default;
    TileBitReader(const uint8_t* frame, uint64_t begin, uint64_t end) : frame(frame), next(begin), end(end)
    {
        refill();
        lookAhead();
    }

    // Makes at least 56 bits ready.
    [[gnu::always_inline]] void refill()
    {
        cache |= (next + 8 <= end ? loadBigEndian<uint64_t>(frame + next) : loadLast(frame, next, end)) >> bits;
        next += (63 - bits) >> 3;
        bits |= 56;
    }
    uint32_t peek(uint32_t count) const { return uint32_t(cache >> 1 >> (63 - count)); }
    void skip(uint32_t count)
    {
        cache <<= count;
        bits -= count;
    }
    uint32_t take(uint32_t count)
    {
        const uint32_t value = peek(count);
        skip(count);
        return value;
    }

    // Reads a signed number of this size. Numbers that begin with a zero bit are negative.
    int32_t takeLevel(uint32_t size)
    {
        const int32_t negative = ~int32_t(int64_t(cache) >> 63);
        return int32_t(take(size)) + (negative & (1 - (1 << size)));
    }

    void skipFar(uint32_t count)
    {
        const uint64_t position = next * 8 - bits + count;
        next = position / 8;
        cache = bits = 0;
        refill();
        skip(position % 8);
    }
    void fail() { next = end + 64; }
    bool overran() const { return next * 8 - bits > end * 8; }

    // Looks up the next symbol pairs without skipping them. Each look-up waits for the length that the one before it
    // found, so call this early, and the processor does other work meanwhile. The first look-up needn't wait for the
    // refill too: it takes 13 bits, and three pairs leave 17 of the 56 from the refill before. A DC or a long symbol
    // leaves more.
    [[gnu::always_inline]] void lookAhead()
    {
        ahead[0] = symbolPairs[peek(pairWindow)];
        refill();
        uint64_t rest = cache;
        for (size_t i = 1; i < ahead.size(); ++i) {
            rest <<= ahead[i - 1].length();
            ahead[i] = symbolPairs[rest >> (64 - pairWindow)];
        }
    }
    std::array<SymbolPair, 3> ahead;

private:
    [[gnu::noinline, gnu::cold]] static uint64_t loadLast(const uint8_t* frame, uint64_t next, uint64_t end)
    {
        uint64_t word = 0;
        for (uint64_t i = next; i < next + 8; ++i) word = word << 8 | (i < end ? frame[i] : 0xFF);
        return word;
    }

    const uint8_t* frame = nullptr;
    uint64_t next = 0; // the first byte that is not wholly in the cache
    uint64_t end = 0;
    uint64_t cache = 0; // the next bit is the highest one
    uint64_t bits = 0;  // how many bits of the cache are valid
};

constexpr uint32_t blockEnd = 1 << 10;      // beyond every index in a block
constexpr uint32_t unknownCodeLength = 255; // bits that the reader skips for a code without a symbol

// Reads symbols from one partition until the block ends or continues in another partition. Returns the last index.
template <const BlockCoding& coding>
[[gnu::always_inline]] inline uint32_t readCoefficients(
    TileBitReader& reader, uint32_t index, uint32_t partitionEnd, int16_t* levels)
{
    for (;; reader.lookAhead()) {
        SymbolPair pair;
        uint32_t first, second;
        size_t used = 0;
        for (; used < reader.ahead.size(); ++used) {
            pair = reader.ahead[used];
            second = index + pair.advance();
            first = second - pair.secondAdvance();
            if (second > partitionEnd) break;
            levels[coding.positions[second]] = pair.secondLevel();
            levels[coding.positions[first]] = pair.level(); // overwrites the other where the pair has only one
            reader.skip(pair.length());
            index = second;
        }
        if (used == reader.ahead.size()) continue;

        if (pair.isResolved()) {
            // One of the two coefficients leaves the partition. A branch on which one would often be mispredicted.
            const bool firstLeaves = first > partitionEnd;
            index = firstLeaves ? first : second;
            levels[coding.positions[index]] = pair.secondLevel();
            levels[coding.positions[first]] = pair.level();
            reader.skip(firstLeaves ? pair.firstLength() : pair.length());
        } else if (pair.isBlockEnd()) {
            reader.skip(pair.length());
            return blockEnd;
        } else {
            reader.refill();
            const Symbol shortSymbol = shortSymbols[reader.peek(10)];
            const Symbol symbol =
                shortSymbol.length() ? shortSymbol : longSymbols[reader.peek(18) % longSymbols.size()];
            if (symbol.length() == 0) {
                coding.endsByCodeOnly ? reader.fail() : reader.skipFar(unknownCodeLength);
                return blockEnd;
            }
            reader.skip(symbol.length());
            index += symbol.run() + 1;
            const int32_t level = reader.takeLevel(symbol.size());
            if (level != 0) levels[coding.positions[index]] = int16_t(level);
        }
        if (index > partitionEnd) {
            if (!coding.endsByCodeOnly) return index;
            index %= coding.last + 1;
        }
    }
}

template <const BlockCoding& coding, size_t partition = 0>
[[gnu::always_inline]] inline void readPartitions(
    std::array<TileBitReader, 4>& partitions, uint32_t index, int16_t* levels)
{
    if constexpr (partition < coding.partitions) {
        constexpr uint32_t end = coding.partitionEnds[partition];
        if (index <= end) {
            index = readCoefficients<coding>(partitions[partition], index, end, levels);
            // The next block goes on here. In the first partition it begins with a DC and looks ahead after that.
            if (partition != 0) partitions[partition].lookAhead();
        }
        readPartitions<coding, partition + 1>(partitions, index, levels);
    }
}

// Reads a block's levels and returns its DC level. Before using them, check the partitions for an overrun.
template <const BlockCoding& coding>
[[gnu::always_inline]] inline int32_t decodeCoefficientBlock(
    std::array<TileBitReader, 4>& partitions, int32_t predictor, int16_t* levels)
{
    TileBitReader& reader = partitions[0];
    reader.refill();
    DcCode code = shortDcCodes[reader.peek(6)];
    if (code.length == 0) code = DcCodeTable[reader.peek(13)];
    if (code.length == 0) reader.fail();
    reader.skip(code.length);
    const int32_t difference = reader.takeLevel(code.category);

    reader.lookAhead();
    readPartitions<coding>(partitions, 0, levels);
    return int32_t(uint32_t(predictor) + uint32_t(difference));
}

} // namespace zelk
