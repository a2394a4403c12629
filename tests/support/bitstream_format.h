// The tile bitstream as the format describes it. The frame encoder and the plain decoders use it.

#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

namespace zelk::test {

// Codes are texts of zeros and ones. The code of a category is followed by that many bits. The code of a coefficient
// stands for `run` zeros and is followed by `size` bits of level. Two codes have size 0: run 0 ends the block, run 15
// stands for sixteen zeros.
std::string_view dcCode(int category);
std::string_view coefficientCode(int run, int size);

// How the blocks of the full-size plane, or those of the half-size planes, are coded.
struct BlockFormat {
    int columns;
    int rows;
    std::vector<int> order; // the position rows x u + v of each coefficient in coding order

    // A symbol lies in the same partition as the coefficient before it. These are the last coefficients of each
    // partition.
    std::vector<int> partitionEnds;
};
const BlockFormat& blockFormat(uint32_t layoutVariant, bool half);

} // namespace zelk::test
