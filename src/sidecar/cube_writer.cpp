#include "sidecar/cube_writer.h"

#include "sidecar/lut_text.h"

#include <algorithm>
#include <array>
#include <fstream>

namespace zelk {
namespace {

std::string onOneLine(std::string text)
{
    std::ranges::replace_if(
        text, [](char c) { return c == '\n' || c == '\r'; }, ' ');
    return text;
}

} // namespace

bool writeCubeFile(const std::string& path, const CubeLutDescription& description, std::span<const float> triplets,
    CubeKeywordMode mode, int decimals)
{
    const uint64_t size = description.size;
    if (size == 0 || triplets.size() != size * size * size * 3 || !(description.domainMin <= description.domainMax) ||
        description.title.find('"') != std::string::npos)
        return false;

    std::ofstream file(path, std::ios::binary);
    std::string line;
    const auto writeTriplet = [&](const float* triplet) {
        appendTriplet(line, triplet, decimals);
        file << line << '\n';
        line.clear();
    };
    const auto writeBound = [&](const char* keyword, float bound) {
        line = keyword;
        writeTriplet(std::array{bound, bound, bound}.data());
    };
    const auto writeKeyword = [&](const char* keyword, const std::string& value) {
        if (mode != CubeKeywordMode::Omit)
            file << (mode == CubeKeywordMode::Comment ? "# " : "") << keyword << ' ' << onOneLine(value) << '\n';
    };

    if (!description.title.empty()) file << "TITLE \"" << onOneLine(description.title) << "\"\n";
    if (description.domainMin != 0) writeBound("DOMAIN_MIN ", description.domainMin);
    if (description.domainMax != 1) writeBound("DOMAIN_MAX ", description.domainMax);
    file << "LUT_3D_SIZE " << std::to_string(size) << '\n'; // a stream would follow the program's locale
    if (!description.keywordTitle.empty()) writeKeyword("CVN_TITLE", '"' + description.keywordTitle + '"');
    if (!description.keywordGammaType.empty()) writeKeyword("CVN_GAMMA_TYPE", description.keywordGammaType);
    file << '\n';
    visitLutLines(size, [&](uint64_t position) { writeTriplet(&triplets[position * 3]); });
    file.close();
    return file.good();
}

bool writeCubeLut(
    const std::string& path, const std::string& title, std::span<const float> triplets, uint32_t size, int decimals)
{
    return writeCubeFile(path, {.title = title, .size = size}, triplets, CubeKeywordMode::Omit, decimals);
}

} // namespace zelk
