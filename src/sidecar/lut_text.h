// 3D LUTs as text, one line for each triplet, in sidecars and .cube files.

#pragma once

#include <cstdint>
#include <streambuf>
#include <string>

namespace zelk {

// In memory the triplet of the indices red, green, blue stands at (red * size + green) * size + blue. This calls
// visit with these positions in the order of the lines, in which red changes fastest.
template <class Visit>
void visitLutLines(uint64_t size, Visit visit)
{
    for (uint64_t blue = 0; blue < size; ++blue)
        for (uint64_t green = 0; green < size; ++green)
            for (uint64_t red = 0; red < size; ++red) visit((red * size + green) * size + blue);
}

// Fixed notation, whatever the locale of the program.
void appendNumber(std::string& text, float number, int decimals);
void appendTriplet(std::string& text, const float* triplet, int decimals);

// The bytes of the triplets in memory, from lines that end at a quote or with the input. Empty unless there are
// size^3 lines of three numbers. What the input throws passes through.
std::string readLutTripletLines(std::streambuf& input, uint64_t size);

} // namespace zelk
