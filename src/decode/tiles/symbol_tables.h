// Look-up tables for the codes of the tile bitstream. A coefficient is coded as a run of zeros and a size, followed by
// as many bits as the size says. Most windows of the stream hold one or two whole coefficients, and a single look-up in
// symbolPairs finds them. Two symbols have size 0: run 0 ends the block, run 15 skips sixteen zeros.

#pragma once

#include <array>
#include <cstdint>

namespace zelk {

struct Symbol {
    uint16_t bits = 0;

    constexpr uint32_t run() const { return bits & 15; }
    constexpr uint32_t size() const { return bits >> 4 & 15; }
    constexpr uint32_t length() const { return bits >> 8; } // of the code alone; 0 when the window begins with no code
};

// The first table covers codes of up to 10 bits. Longer codes begin with seven ones and have up to 18 bits.
extern const std::array<Symbol, 1 << 10> shortSymbols;
extern const std::array<Symbol, 1 << 11> longSymbols;

// What a window of the stream begins with. An entry has only four bytes, so that the table leaves room in the
// processor's first cache.
constexpr int pairWindow = 13;
struct SymbolPair {
    // Larger than any advance, so that the index passes the end of every partition.
    static constexpr uint32_t unresolved = 256;

    uint32_t bits = unresolved << 10;

    constexpr uint32_t length() const { return bits & 63; }
    constexpr uint32_t secondAdvance() const { return bits >> 6 & 15; } // 0 when there is only one coefficient
    // From the index before the first coefficient to that of the last.
    constexpr uint32_t advance() const { return bits >> 10 & (unresolved | 15); }
    constexpr uint32_t firstLength() const { return bits >> 14 & 15; }
    constexpr int16_t secondLevel() const { return int16_t(int32_t(bits << 7) >> 26); }
    constexpr int16_t level() const { return int16_t(int32_t(bits) >> 25); }

    // Two kinds of window are not resolved: the end of a block, which has a length, and a coefficient that doesn't fit
    // the window.
    constexpr bool isResolved() const { return (bits >> 10 & unresolved) == 0; }
    constexpr bool isBlockEnd() const { return length() != 0; }
};
extern const std::array<SymbolPair, 1 << pairWindow> symbolPairs;

// The category of a DC difference is the number of bits that follow its code.
struct DcCode {
    uint8_t category;
    uint8_t length; // 0 when the window begins with no code
};
// Nearly all codes have up to 6 bits, and a small table stays in the processor's first cache. The others begin with six
// ones and have up to 13 bits.
extern const std::array<DcCode, 1 << 6> shortDcCodes;
extern const std::array<DcCode, 1 << 13> DcCodeTable;

} // namespace zelk
