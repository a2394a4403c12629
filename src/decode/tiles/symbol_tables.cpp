/*
 * Builds the look-up tables for AC and DC codes at compile time. The AC codes are handed out in
 * ascending order by a running counter, so the order in which they are added is part of their
 * definition. From the finished AC table, every 13-bit window is decoded in advance into up to two
 * coefficients with their levels. The DC codes are listed with their bits and spread over a 13-bit
 * table, from which the 6-bit one is sampled. Errors in the counts or field widths stop the build.
 */
#include "decode/tiles/symbol_tables.h"

namespace zelk {
namespace {

// The codes ascend, so their lengths alone determine their bits.
struct ShortCode {
    uint8_t run, size, length;
};
// The order is that of the bit patterns, not of the lengths: 00, 01, 100, 1010 and so on. Sorting
// or moving entries would change the codes.
constexpr ShortCode shortCodes[] = {{0, 1, 2}, {0, 2, 2}, {0, 3, 3}, {0, 0, 4}, {0, 4, 4}, {1, 1, 4}, {0, 5, 5},
    {1, 2, 5}, {2, 1, 5}, {3, 1, 6}, {4, 1, 6}, {0, 6, 7}, {1, 3, 7}, {5, 1, 7}, {6, 1, 7}, {0, 7, 8}, {2, 2, 8},
    {7, 1, 8}, {1, 4, 9}, {3, 2, 9}, {8, 1, 9}, {9, 1, 9}, {10, 1, 9}, {0, 8, 10}, {2, 3, 10}, {4, 2, 10}, {11, 1, 10},
    {12, 1, 10}, {1, 5, 12}, {0, 12, 12}, {2, 4, 13}, {3, 3, 13}, {5, 2, 13}, {7, 2, 13}, {13, 1, 11}, {15, 0, 11},
    {0, 9, 12}, {0, 10, 12}, {6, 2, 12}, {0, 11, 12}, {8, 2, 15}};

constexpr int longest = 18;

struct AcCodes {
    std::array<Symbol, 1 << 10> shortOnes{};
    std::array<Symbol, 1 << 11> longOnes{};
    uint32_t next = 0; // the next free code, as 18 bits

    // Fills all windows that begin with the code. For run 0, size 3 and length 3, `next` is 131072
    // and `end` 163840, which gives entries 512 to 639 of shortOnes.
    constexpr void add(int run, int size, int length)
    {
        const Symbol symbol{uint16_t(run | size << 4 | length << 8)};
        const uint32_t end = next + (1u << (longest - length));
        if (length <= 10)
            for (uint32_t window = next >> 8; window < end >> 8; ++window) shortOnes[window] = symbol;
        else
            for (uint32_t window = next; window < end; ++window) longOnes[window % longOnes.size()] = symbol;
        next = end;
    }

    constexpr Symbol find(uint32_t window) const
    {
        // Length 0 in the short table means a longer code or none. If the long table has no entry
        // either, the result has length 0 too.
        const Symbol symbol = shortOnes[window >> 8];
        return symbol.length() ? symbol : longOnes[window % longOnes.size()];
    }
};

constexpr bool hasShortCode(int run, int size)
{
    for (const ShortCode& code : shortCodes)
        if (code.run == run && code.size == size) return true;
    return false;
}

constexpr AcCodes makeAcCodeTable()
{
    AcCodes codes;
    for (const ShortCode& code : shortCodes) codes.add(code.run, code.size, code.length);
    codes.next += 2u << (longest - 16); // these two patterns are no code

    // All other codes have 16 bits and are sorted by run. From run 6 on, size 10 shares its code with three of the
    // sizes 11 and 12, and two more bits tell them apart.
    int extraRun = 1, extraSize = 11;
    for (int run = 1; run <= 15; ++run) {
        for (int size = 1; size <= 10; ++size) {
            if (hasShortCode(run, size)) continue;
            const bool shared = size == 10 && run >= 6;
            codes.add(run, size, shared ? 18 : 16);
            // Run 6 thus takes in (1, 11), (1, 12) and (2, 11), run 7 goes on with (2, 12). Ten
            // runs with three places each hold exactly the sizes 11 and 12 of runs 1 to 15.
            for (int i = 0; shared && i < 3; ++i) {
                codes.add(extraRun, extraSize, 18);
                // Must precede the change of extraSize, which it tests.
                extraRun += extraSize == 12;
                extraSize = extraSize == 12 ? 11 : 12;
            }
        }
    }
    return codes;
}

constexpr AcCodes AcCodeTable = makeAcCodeTable();
static_assert(AcCodeTable.next == (1u << longest) - 4); // sixteen ones are no code either

// Must match the code that {0, 0, 4} receives in shortCodes, the fourth in order.
constexpr struct {
    uint32_t bits, length;
} endOfBlock{0b1010, 4};

struct Coefficient {
    uint32_t length = 0; // 0 when the window doesn't hold the whole coefficient
    uint32_t advance = 0;
    int level = 0;
};

// Finds the coefficient at the front of the low `bits` bits of a window.
constexpr Coefficient findCoefficient(uint32_t window, uint32_t bits)
{
    // Pads the window with zeros to 18 bits. A code found with the help of the padding is longer
    // than `bits` and is rejected below.
    const Symbol symbol = AcCodeTable.find(window << (longest - bits) & ((1u << longest) - 1));
    const uint32_t length = symbol.length() + symbol.size();
    // Size 0 covers the end of a block, the skip of sixteen zeros and windows without a code.
    if (symbol.size() == 0 || length > bits) return {};
    // With size 3, the bits 101 mean 5, and 010 mean 2 - 7 = -5.
    int level = int(window >> (bits - length) & ((1u << symbol.size()) - 1));
    if (level >> (symbol.size() - 1) == 0)
        level -= (1 << symbol.size()) - 1; // a number that begins with a zero bit is negative
    return {length, symbol.run() + 1u, level};
}

constexpr std::array<SymbolPair, 1 << pairWindow> makeSymbolPairs()
{
    std::array<SymbolPair, 1 << pairWindow> pairs{};
    for (uint32_t window = 0; window < pairs.size(); ++window) {
        SymbolPair& pair = pairs[window];
        // Only the length is added. The entry stays unresolved, since findCoefficient returns
        // nothing for this code.
        if (window >> (pairWindow - endOfBlock.length) == endOfBlock.bits) pair.bits |= endOfBlock.length;
        const Coefficient first = findCoefficient(window, pairWindow);
        if (first.length == 0) continue;
        const uint32_t left = pairWindow - first.length;
        const Coefficient second = findCoefficient(window & ((1u << left) - 1), left);
        // Overwrites the unresolved mark. If there is no second coefficient, its fields are zero.
        // For 00 1 01 10 the levels are 1 and 2, the length is 7 and the advance 2.
        pair.bits = (first.length + second.length) | second.advance << 6 | (first.advance + second.advance) << 10 |
                    first.length << 14 | (uint32_t(second.level) & 63) << 19 | uint32_t(first.level) << 25;
        // Reads the fields back. In a constant expression a throw is a compile error, so a value
        // that doesn't fit can't get into the table.
        if (pair.level() != first.level || pair.secondLevel() != second.level || pair.firstLength() != first.length ||
            pair.secondAdvance() != second.advance || pair.advance() != first.advance + second.advance)
            throw "a field is too small";
    }
    return pairs;
}

constexpr std::array<DcCode, 1 << 13> makeDcCodeTable()
{
    struct Code {
        uint32_t bits;
        uint8_t category, length;
    };
    constexpr Code codes[] = {{0b00, 0, 2}, {0b010, 1, 3}, {0b011, 2, 3}, {0b100, 3, 3}, {0b101, 4, 3}, {0b110, 5, 3},
        {0b11100, 6, 5}, {0b11101, 7, 5}, {0b111110, 8, 6}, {0b111111110100, 9, 12}, {0b111111110101, 10, 12},
        {0b111111110111, 11, 12}, {0b111111101101, 12, 12}, {0b11110, 13, 5}, {0b111111111110, 14, 12},
        {0b1111111111110, 15, 13}};
    std::array<DcCode, 1 << 13> table{};
    for (const Code& code : codes) {
        // Code 100 has a span of 1024 and fills entries 4096 to 5119. Entries that no code reaches
        // keep length 0.
        const uint32_t span = 1u << (13 - code.length);
        for (uint32_t i = 0; i < span; ++i) table[code.bits * span + i] = {code.category, code.length};
    }
    return table;
}

} // namespace

// The extern declarations in the header give these constants external linkage; without them they
// would be local to this file.
constexpr std::array<Symbol, 1 << 10> shortSymbols = AcCodeTable.shortOnes;
constexpr std::array<Symbol, 1 << 11> longSymbols = AcCodeTable.longOnes;
constexpr std::array<SymbolPair, 1 << pairWindow> symbolPairs = makeSymbolPairs();
constexpr std::array<DcCode, 1 << 13> DcCodeTable = makeDcCodeTable();
constexpr std::array<DcCode, 1 << 6> shortDcCodes = [] {
    std::array<DcCode, 1 << 6> codes{};
    // The last entry, six ones, keeps length 0, which points to the large table.
    for (uint32_t i = 0; i + 1 < codes.size(); ++i) codes[i] = DcCodeTable[i << 7];
    return codes;
}();

} // namespace zelk
