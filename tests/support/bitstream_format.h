// The tile bitstream as the format describes it, for those that write frames or read them the slow way.

#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

namespace zelk::test {

// Codes as texts of zeros and ones. A category is followed by so many extra bits, a coefficient after `run` zeros by
// `size` level bits. Size 0 stands for the end of a block (run 0) and for sixteen zeros (run 15).
std::string_view dcCode(int category);
std::string_view coefficientCode(int run, int size);

// The blocks of the full-size plane or of the half-size planes.
struct BlockFormat {
    int columns;
    int rows;
    std::vector<int> order; // position rows x u + v of each coefficient, as they follow one another

    // A symbol lies in the partition of the coefficient before it; these are the last coefficients of each.
    std::vector<int> partitionEnds;
};
const BlockFormat& blockFormat(uint32_t layoutVariant, bool half);

} // namespace zelk::test
