// Checks the names of the built-in instruction-set services, and their operations on whole planes.

#include "corvantine_raw_api.h"
#include "decode/services/instruction_set_services.h"

#include <cstring>
#include <gtest/gtest.h>
#include <memory>
#include <vector>

namespace zelk {
namespace {

InstructionSetServices& services = neonInstructionSetServices();

TEST(InstructionSetServices, KeepTheirNames)
{
    EXPECT_EQ(services.getId(), 0x6E656F6Eu);
    EXPECT_STREQ(services.getName(), "NEON");
    EXPECT_NE(services.getKernels(), nullptr);
}

class PlaneOperations : public testing::Test {
protected:
    PlaneOperations()
    {
        params->curveSlope = 4;
        params->curveOffset = 512;
        params->curveQuadratic = 1.0f / 256;
        params->curveConstant = 960;
        params->curveKnee = 128;
        params->gradientFloor = 20;
        params->lutScale = 0.5f;
        params->colourMatrix = {1, 0, 0, 1, 0, 0};
        params->channelGain = {1, 1, 1};
        std::vector<float> squares(32768);
        for (size_t i = 0; i < squares.size(); ++i) squares[i] = float(i) * float(i);
        std::memcpy(params->outputLut.data(), squares.data(), squares.size() * sizeof(float));
    }

    std::unique_ptr<OutputKernelParams> params = std::make_unique<OutputKernelParams>();
    InstructionSetKernels& kernels = *services.getKernels();
};

TEST_F(PlaneOperations, ReconstructPlanesPacksWholeGroups)
{
    // With flat brightness, a colour plane is interpolated evenly. Plane 1 rises to the right, plane 2 downwards.
    constexpr uint32_t width = 40, height = 8;
    const std::vector<int16_t> plane0(width * height, 1000);
    std::vector<int16_t> plane1(width * height / 4), plane2(plane1.size());
    for (uint32_t i = 0; i < plane1.size(); ++i) {
        plane1[i] = int16_t(i % (width / 2) * 20);
        plane2[i] = int16_t(i / (width / 2) * 20);
    }
    constexpr int32_t rectangle[]{4, 2, 20, 3};
    std::vector<int16_t> output[3];
    for (auto& plane : output) plane.resize(32 * 3 + 1, -7);
    kernels.reconstructPlanes(params.get(), rectangle, 3, width, plane0.data(), plane1.data(), plane2.data(),
        output[0].data(), output[1].data(), output[2].data());
    for (int32_t row = 0; row < 3; ++row) {
        for (int32_t column = 0; column < 20; ++column) {
            EXPECT_EQ(output[0][row * 32 + column], 1000);
            EXPECT_EQ(output[1][row * 32 + column], (4 + column) * 10);  // its sites are in the even columns
            EXPECT_EQ(output[2][row * 32 + column], (2 + row - 1) * 10); // its sites are in the odd rows
        }
    }
    for (const auto& plane : output) EXPECT_EQ(plane.back(), -7);
}

TEST_F(PlaneOperations, ConvertPlanesToRgbTakesGroupsOfEight)
{
    // Brightness and the two differences, with the channels that they stand for.
    struct Case {
        uint16_t y;
        int16_t a, b;
        float channels[3];
    };
    const Case cases[] = {
        {100, 0, 0, {912, 912, 912}},    // below the knee: 4 v + 512
        {128, 0, 0, {1024, 1024, 1024}}, // from the knee on: v x v / 256 + 960
        {1000, 200, -100, {3157.265625f, 4485.390625f, 8079.140625f}},
        {4095, 0, 0, {65535, 65535, 65535}}, // the highest value of a channel
    };
    for (const Case& test : cases) {
        const std::vector<uint16_t> y(9, test.y);
        const std::vector<int16_t> a(9, test.a), b(9, test.b);
        std::vector<float> output[3];
        for (auto& plane : output) plane.resize(9, -1);
        constexpr uint32_t rectangle[]{5, 5, 3, 3};
        kernels.convertPlanesToRgb(params.get(), rectangle, y.data(), a.data(), b.data(), output[0].data(),
            output[1].data(), output[2].data());
        for (int i = 0; i < 3; ++i) {
            EXPECT_EQ(output[i][7], test.channels[i]) << test.y;
            EXPECT_EQ(output[i][8], -1);
        }
    }
}

TEST_F(PlaneOperations, ApplyColourMatrixEndsInTheOutputTable)
{
    params->channelGain = {2, 1, 1};
    params->channelOffset = {-10, 0, 0};
    params->colourMatrix = {0.5f, 0.5f, 0, 1, 0, 0};
    const std::vector<float> red(16, 15), green(16, 30), blue(16, 10);
    std::vector<float> output[3];
    for (auto& plane : output) plane.resize(17, -1);
    constexpr uint32_t rectangle[]{0, 0, 3, 2}; // two rows of one group
    services.applyColourMatrix(params.get(), rectangle, red.data(), green.data(), blue.data(), output[0].data(),
        output[1].data(), output[2].data());
    // The channels 20, 30 and 10 become 25, 30 and 10. The table holds squares, and we read it at half of these values,
    // between its entries.
    EXPECT_EQ(output[0][15], 156.5f);
    EXPECT_EQ(output[1][15], 225);
    EXPECT_EQ(output[2][0], 25);
    EXPECT_EQ(output[0][16], -1);
}

TEST_F(PlaneOperations, BlockBoundaryFilterScalesTheMiddleOfEachGroup)
{
    const std::array<uint8_t, 8> weights{0, 1, 4, 8, 0, 1, 0, 1};
    std::vector<uint16_t> plane(32 * 16, 100);
    const std::vector<uint8_t> auxPlane{0, 0, 0, 1 << 6}; // left half of the lower right block
    uint16_t* end = services.getBlockBoundaryFilter()(plane.data(), 8, 16, 16, 32, 32, auxPlane.data(), weights.data());
    EXPECT_EQ(end, &plane[9 * 32 + 16]);
    EXPECT_EQ(plane[8 * 32 + 15], 100);
    EXPECT_EQ(plane[8 * 32 + 16], 1600);
    EXPECT_EQ(plane[7 * 32 + 18], 100);
    EXPECT_EQ(plane[8 * 32 + 24], 100);
    EXPECT_EQ(plane[8 * 32 + 26], 100 >> 4);
}

} // namespace
} // namespace zelk
