/*
 * Writes LUTs into a temporary folder and checks the text and the return value that come out. The
 * triplets are passed with blue running fastest, while the file lists them with red running
 * fastest, so the first and the last test use data in which the two orders differ. Refused input
 * must leave an old file as it is, and a failed write must be reported. At the end ffmpeg applies
 * a written file to a picture.
 */
#include "german_locale.h"
#include "needed.h"
#include "sidecar/cube_writer.h"
#include "temporary_folder.h"
#include "test_clip.h"

#include <array>
#include <cstdlib>
#include <fstream>
#include <gtest/gtest.h>
#include <vector>

namespace zelk::test {
namespace {

class CubeWriter : public testing::Test {
protected:
    std::string written() const { return textOf(path); }

    // Must stand before path, which is built from it: members are initialized in the order of
    // their declaration.
    const TemporaryFolder folder;
    const std::string path = folder / "look.cube";
};

TEST_F(CubeWriter, WritesRedFastest)
{
    std::vector<float> triplets;
    // Triplet 4 is 1 0 0, as red takes the highest bit of the index, yet it must become the second
    // line of numbers.
    for (int i = 0; i < 8; ++i) triplets.insert(triplets.end(), {float(i >> 2), float(i >> 1 & 1), float(i & 1)});
    ASSERT_TRUE(writeCubeLut(path, "Look", triplets, 2, 1));
    EXPECT_EQ(written(), "TITLE \"Look\"\nLUT_3D_SIZE 2\n\n0.0 0.0 0.0\n1.0 0.0 0.0\n0.0 1.0 0.0\n1.0 1.0 0.0\n"
                         "0.0 0.0 1.0\n1.0 0.0 1.0\n0.0 1.0 1.0\n1.0 1.0 1.0\n");

    // Both line break characters turn into spaces, so a title can't add a line of its own. Without
    // the last argument the numbers get ten decimals, which keeps 1e-7 from becoming zero.
    ASSERT_TRUE(writeCubeLut(path, "Look\r\nLUT_3D_SIZE 9", std::vector<float>{1e-7f, -2.5f, 1e6f}, 1));
    EXPECT_EQ(
        written(), "TITLE \"Look  LUT_3D_SIZE 9\"\nLUT_3D_SIZE 1\n\n0.0000001000 -2.5000000000 1000000.0000000000\n");
}

TEST_F(CubeWriter, IgnoresTheLocale)
{
    const GermanLocale locale;
    ASSERT_TRUE(writeCubeLut(path, "", std::vector<float>(3000, 1234.5f), 10, 1));
    EXPECT_TRUE(written().starts_with("LUT_3D_SIZE 10\n\n1234.5 1234.5 1234.5\n"));
}

TEST_F(CubeWriter, WritesDomainAndKeywords)
{
    const CubeLutDescription description{
        .title = "", .keywordTitle = "A\nB", .keywordGammaType = "log", .size = 1, .domainMin = -1, .domainMax = 2};
    const std::vector<float> triplet{0, 0, 0};
    const std::string start = "DOMAIN_MIN -1.0 -1.0 -1.0\nDOMAIN_MAX 2.0 2.0 2.0\nLUT_3D_SIZE 1\n";
    const std::string end = "\n0.0 0.0 0.0\n";
    for (const auto& [mode, keywords] : std::initializer_list<std::pair<CubeKeywordMode, const char*>>{
             {CubeKeywordMode::Omit, ""}, {CubeKeywordMode::Keyword, "CVN_TITLE \"A B\"\nCVN_GAMMA_TYPE log\n"},
             {CubeKeywordMode::Comment, "# CVN_TITLE \"A B\"\n# CVN_GAMMA_TYPE log\n"}}) {
        ASSERT_TRUE(writeCubeFile(path, description, triplet, mode, 1));
        EXPECT_EQ(written(), start + keywords + end);
    }
}

TEST_F(CubeWriter, RefusesWithoutTouchingTheFile)
{
    std::ofstream(path) << "old";
    const std::vector<float> triplet{0, 0, 0};
    EXPECT_FALSE(writeCubeLut(path, "a \"title\"", triplet, 1));
    EXPECT_FALSE(writeCubeLut(path, "", {}, 0));
    EXPECT_FALSE(writeCubeLut(path, "", triplet, 2));
    EXPECT_FALSE(writeCubeFile(path, {.size = 1, .domainMin = 2}, triplet, CubeKeywordMode::Omit, 6));
    EXPECT_EQ(written(), "old");
}

TEST_F(CubeWriter, ReportsAFailedWrite)
{
    // The first two paths can't be opened. /dev/full can, but it refuses the data, so there the
    // writing itself fails.
    const std::vector<float> triplets(33 * 33 * 33 * 3);
    EXPECT_FALSE(writeCubeLut("", "", triplets, 33));
    EXPECT_FALSE(writeCubeLut(folder / "missing/look.cube", "", triplets, 33));
    EXPECT_FALSE(writeCubeLut("/dev/full", "", triplets, 33));
    EXPECT_FALSE(writeCubeLut("/dev/full", "", std::vector<float>(3), 1)); // shows only when the file is closed
}

// The LUT exchanges red and blue, so that a wrong order of the lines shows.
TEST_F(CubeWriter, IsReadByFfmpeg)
{
    if (std::system("ffmpeg -version > /dev/null 2>&1") != 0) END_WITHOUT("ffmpeg");
    constexpr int size = 17;
    std::vector<float> triplets;
    // At red 16, green 0, blue 0 the triplet is 0 0 1, so full red becomes full blue.
    for (int red = 0; red < size; ++red)
        for (int green = 0; green < size; ++green)
            for (int blue = 0; blue < size; ++blue)
                for (int value : {blue, green, red}) triplets.push_back(float(value) / (size - 1));
    ASSERT_TRUE(writeCubeLut(path, "Swap", triplets, size));

    const std::string picture = folder / "picture.rgb";
    // Runs inside the folder, so that the filter gets a plain file name without characters that
    // its syntax treats specially.
    const std::string command = "cd '" + (folder / "").string() +
                                "' && ffmpeg -v error -f lavfi -i color=0xF08010:s=16x16 -frames:v 1"
                                " -vf format=gbrp,lut3d=look.cube,format=rgb24 -f rawvideo picture.rgb";
    ASSERT_EQ(std::system(command.c_str()), 0);
    std::array<unsigned char, 3> pixel;
    std::ifstream(picture, std::ios::binary).read(reinterpret_cast<char*>(pixel.data()), pixel.size());
    // 0xF08010 becomes 0x1080F0; the tolerance leaves room for rounding.
    EXPECT_NEAR(pixel[0], 0x10, 2);
    EXPECT_NEAR(pixel[1], 0x80, 2);
    EXPECT_NEAR(pixel[2], 0xF0, 2);
}

} // namespace
} // namespace zelk::test
