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

// The .cube format doesn't know the two keywords. This says whether to leave them out, or how to write them.
enum class CubeKeywordMode { Omit, Keyword, Comment };

// The triplets are red, green, blue. The one for the indices r, g, b is at (r * size + g) * size + b. Returns false
// when writing fails. It also returns false, and touches no file, when the description or the number of triplets is
// wrong.
bool writeCubeFile(const std::string& path, const CubeLutDescription& description, std::span<const float> triplets,
    CubeKeywordMode mode, int decimals);

bool writeCubeLut(const std::string& path, const std::string& title, std::span<const float> triplets, uint32_t size,
    int decimals = 10);

} // namespace zelk
