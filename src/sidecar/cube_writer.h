// Writes a 3D LUT as a .cube text file.

#pragma once

#include <cstdint>
#include <span>
#include <string>

namespace zelk {

// The triplets are red, green, blue; that of the indices r, g, b stands at (r * size + g) * size + b. Answers false,
// without a file, unless there are size^3 of them, and when the file can't be written whole.
bool writeCubeLut(const std::string& path, const std::string& title, std::span<const float> triplets, uint32_t size,
    int decimals = 10);

} // namespace zelk
