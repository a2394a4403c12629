// Sidecars and .cube files store 3D LUTs as text, with a line for each triplet.

#pragma once

#include <cstdint>
#include <streambuf>
#include <string>

namespace zelk {

// In memory, the triplet for the indices red, green, blue is at (red * size + green) * size + blue. In the text, red
// changes fastest. This calls visit with the positions in memory, in the order of the lines.
template <class Visit>
void visitLutLines(uint64_t size, Visit visit)
{
    for (uint64_t blue = 0; blue < size; ++blue)
        for (uint64_t green = 0; green < size; ++green)
            for (uint64_t red = 0; red < size; ++red) visit((red * size + green) * size + blue);
}

// These write a decimal point and no exponent, whatever the program's locale.
void appendNumber(std::string& text, float number, int decimals);
void appendTriplet(std::string& text, const float* triplet, int decimals);

// Reads lines up to a quote or the end of the input, and returns the bytes of the triplets in memory. Returns an empty
// string unless there are size^3 lines of three numbers. Lets exceptions of the input through.
std::string readLutTripletLines(std::streambuf& input, uint64_t size);

} // namespace zelk
