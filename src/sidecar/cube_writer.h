// Writes 3D LUTs as .cube text files.

#pragma once

#include <cstdint>
#include <span>
#include <string>

namespace zelk {

struct CubeLutDescription {
    std::string title{}; // an empty text has no line in the file
    std::string keywordTitle{};
    std::string keywordGammaType{};
    uint32_t size = 0;
    float domainMin = 0;
    float domainMax = 1;
};

// What becomes of the two keyword texts, which the format itself doesn't know.
enum class CubeKeywordMode { Omit, Keyword, Comment };

// The triplets are red, green, blue; that of the indices r, g, b stands at (r * size + g) * size + b. False when the
// description or the count of triplets can't be right, and then no file is touched, or when writing fails.
bool writeCubeFile(const std::string& path, const CubeLutDescription& description, std::span<const float> triplets,
    CubeKeywordMode mode, int decimals);

bool writeCubeLut(const std::string& path, const std::string& title, std::span<const float> triplets, uint32_t size,
    int decimals = 10);

} // namespace zelk
