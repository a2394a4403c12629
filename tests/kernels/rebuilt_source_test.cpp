// Compares rebuilt colours with the plain version, on both sides of the limits between the two kinds of arithmetic.

#include "kernel_params.h"
#include "kernels/rebuilt_source.h"
#include "plain_kernel.h"

#include <gtest/gtest.h>
#include <random>

namespace zelk::test {
namespace {

// Fills planes with random or extreme samples and checks that RebuiltSource gives exactly the
// values of pixelInputs, with no tolerance. Each case runs with four floors, four site phases and
// three starting columns. For each start, one source loads the rows from top to bottom, and its
// strips are compared pixel by pixel.
constexpr int width = 300, height = 24;

struct Samples {
    const char* name;
    int guideEnd, siteEnd; // guides lie below the first, and sites between minus and plus the second
    bool extremesOnly = false;
    int outliers = 0; // this many samples of each plane may have any value
};

template <class Sample>
std::vector<Sample> makePlane(size_t size, int first, int end, const Samples& samples, std::minstd_rand& random)
{
    std::vector<Sample> plane(size);
    for (Sample& sample : plane)
        sample = Sample(samples.extremesOnly ? random() % 2 ? first : end - 1 : first + int(random() % (end - first)));
    // Places are drawn independently and may coincide, so there can be fewer outliers than asked
    // for.
    for (int i = 0; i < samples.outliers; ++i) plane[random() % size] = Sample(random());
    return plane;
}

TEST(RebuiltSource, GivesThePlainColours)
{
    // The wrapping cases lie just past a limit: a guide of 32768 becomes -32768 in 16 bits, and
    // sites of 4096 make eight times the colour 32768.
    constexpr Samples cases[]{{"flat", 4, 2048}, {"noise", 64, 100}, {"twelve bits", 4096, 2048},
        {"largest ordinary", 32768, 2048}, {"extremes", 32768, 2048, true}, {"guides that wrap", 32769, 2048, true},
        {"sums that wrap", 4096, 4097, true}, {"anything", 65536, 32768}, {"a few outliers", 4096, 2048, false, 6}};
    const Options options{false, OutputKernelFlags::FullResolution, 0};
    const auto params = makeKernelParams(options.format, options.flags, 0);
    // The default seed makes each run use the same samples.
    std::minstd_rand random;
    for (const Samples& samples : cases)
        for (const float floor : {-3.f, 0.f, 30.f, 40000.f})
            for (uint32_t phase = 0; phase < 4; ++phase) {
                // The source gets the same floor and phase through its constructor. In pixelInputs
                // a floor of 40000 wraps to -25536.
                params->gradientFloor = floor;
                params->colourSitePhase = phase;
                const auto guide = makePlane<uint16_t>(width * height, 0, samples.guideEnd, samples, random);
                const auto sites = [&] {
                    // Sites have half the width and half the height of the guide, hence a quarter
                    // of its samples.
                    return makePlane<int16_t>(guide.size() / 4, -samples.siteEnd, samples.siteEnd, samples, random);
                };
                const auto plane1 = sites(), plane2 = sites();
                const DecodedPlanes planes{guide.data(), plane1.data(), plane2.data(), width, height};
                for (const int column : {0, 77, 200}) {
                    RebuiltSource source(planes, phase, floor, column);
                    for (int row = 0; row < height; ++row) {
                        PixelStrip pixels;
                        source.load(row, pixels);
                        // A strip may reach past the right edge, where there is nothing to
                        // compare.
                        for (int i = 0; i < std::min(source.width(), width - column); ++i)
                            ASSERT_EQ((Values{pixels.values[0][i], pixels.values[1][i], pixels.values[2][i]}),
                                pixelInputs(options, *params, planes, {0, 0, width, height}, row, column + i))
                                << samples.name << ", floor " << floor << ", phase " << phase << ", row " << row
                                << ", column " << column + i;
                    }
                }
            }
}

} // namespace
} // namespace zelk::test
