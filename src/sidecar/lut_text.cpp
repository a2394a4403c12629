#include "sidecar/lut_text.h"

#include <array>
#include <charconv>
#include <cstring>
#include <fast_float/fast_float.h>
#include <istream>
#include <string_view>
#include <vector>

namespace zelk {
namespace {

using Triplet = std::array<float, 3>;

bool isLetter(char c)
{
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}

// Skips characters that can't begin a number, and whatever follows a number up to the next blank. Words for infinity
// and NaN count as numbers, but not inside other words.
bool readNumberLine(std::string_view line, Triplet& triplet)
{
    size_t count = 0;
    for (size_t start = 0; (start = line.find_first_of("0123456789-.einIN", start)) != line.npos;) {
        float number = 0;
        const auto [last, error] = fast_float::from_chars(line.data() + start, line.data() + line.size(), number);
        const size_t end = size_t(last - line.data());
        const bool isWord = isLetter(line[start]) && line[start] != 'e';
        const bool touchesLetter =
            (start > 0 && isLetter(line[start - 1])) || (end < line.size() && isLetter(line[end]));
        if (isWord && (error != std::errc() || touchesLetter)) {
            ++start;
            continue;
        }
        if (error != std::errc() || count == triplet.size()) return false;
        triplet[count++] = number;
        start = line.find_first_of(" \t", end);
    }
    return count == triplet.size();
}

} // namespace

void appendNumber(std::string& text, float number, int decimals)
{
    std::array<char, 64> digits; // the largest number has 39 before the point
    const auto end =
        std::to_chars(digits.begin(), digits.end(), double(number), std::chars_format::fixed, decimals).ptr;
    text.append(digits.begin(), end);
}

void appendTriplet(std::string& text, const float* triplet, int decimals)
{
    for (int channel = 0; channel < 3; ++channel) {
        if (channel > 0) text += ' ';
        appendNumber(text, triplet[channel], decimals);
    }
}

std::string readLutTripletLines(std::streambuf& input, uint64_t size)
{
    std::istream stream(&input);
    stream.exceptions(std::ios::badbit);
    // A damaged file may claim any size, so we take memory only for lines that are there.
    std::vector<Triplet> lines;
    std::string line;
    for (bool isLast = false; lines.size() < size * size * size;) {
        if (isLast || !std::getline(stream, line)) return {};
        const size_t quote = line.find('"');
        isLast = quote != line.npos;
        if (!readNumberLine(std::string_view(line).substr(0, quote), lines.emplace_back())) return {};
    }

    std::string bytes(lines.size() * sizeof(Triplet), '\0');
    auto next = lines.cbegin();
    visitLutLines(
        size, [&](uint64_t position) { std::memcpy(&bytes[position * sizeof(Triplet)], &*next++, sizeof(Triplet)); });
    return bytes;
}

} // namespace zelk
