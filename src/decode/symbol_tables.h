// Look-up tables for the codes of the tile bitstream. A coefficient is coded as a run of zeros and a size, followed by
// as many bits as the size says; most windows of the stream hold one or two whole coefficients, which a single look-up
// in symbolPairs resolves. The size-0 symbols are the end of a block (run 0) and sixteen zeros (run 15).

#pragma once

#include <array>
#include <cstdint>

namespace zelk {

struct Symbol {
    uint8_t run;
    uint8_t size;
    uint8_t length; // of the code without the level bits; 0 when no code begins so
};

// The first table covers codes of up to 10 bits. Longer ones begin with seven ones, and none has more than 18 bits.
extern const std::array<Symbol, 1 << 10> shortSymbols;
extern const std::array<Symbol, 1 << 11> longSymbols;

constexpr int pairWindow = 12;
constexpr uint8_t endAdvance = 200; // beyond every block; as the first advance it means that the window says too little

struct SymbolPair {
    int16_t level;
    int16_t secondLevel;
    uint8_t length;
    uint8_t totalLength;
    uint8_t advance;       // run + 1
    uint8_t secondAdvance; // 0 when the window holds one coefficient only
};
extern const std::array<SymbolPair, 1 << pairWindow> symbolPairs;

// The category of a DC difference is the number of extra bits that follow its code of up to 13 bits.
struct DcCode {
    uint8_t category;
    uint8_t length; // 0 when no code begins so
};
extern const std::array<DcCode, 1 << 13> dcCodes;

// The value that `size` bits stand for: those that begin with a zero are the negative ones.
constexpr int extendLevel(uint32_t bits, uint32_t size)
{
    return int(bits) - (size != 0 && bits >> (size - 1) == 0 ? (1 << size) - 1 : 0);
}

} // namespace zelk
