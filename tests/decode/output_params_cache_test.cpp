// Checks when frames share parameter blocks, and that no block changes while a frame uses it.

#include "colour/processing_parameters.h"
#include "decode/output_params_cache.h"

#include <gtest/gtest.h>

namespace zelk {
namespace {

class OutputParamsCache : public testing::Test {
protected:
    // Returns the block for another set of processing parameters.
    std::shared_ptr<const OutputKernelParams> lookup(uint64_t generation)
    {
        parameters->generation = generation;
        parameters->inputBlackLevel = int32_t(generation);
        return cache.lookup(*parameters, request);
    }

    std::unique_ptr<ProcessingParameters> parameters = std::make_unique<ProcessingParameters>();
    OutputRequest request{1, 0, outputFormats[0].code, 0, 0, {16, 8, 64, 32}, {8, 4, 32, 16}, 64};
    OutputKernelParamsCache cache;
};

TEST_F(OutputParamsCache, SharesABlockAmongEqualFrames)
{
    const auto first = lookup(1);
    EXPECT_EQ(lookup(1), first);
    EXPECT_NE(lookup(2), first);
    const OutputRequest before = request;
    for (uint32_t OutputRequest::*field : {&OutputRequest::scaleIndex, &OutputRequest::lutSize,
             &OutputRequest::anamorphicMode, &OutputRequest::planeRows}) {
        request = before;
        ++(request.*field);
        EXPECT_NE(lookup(1), first);
    }
    request = before;
    request.resourceFormat = ZelkResourceFormatBgra8;
    EXPECT_NE(lookup(1), first);
}

TEST_F(OutputParamsCache, NeverRefillsABlockInUse)
{
    constexpr uint64_t slots = OutputKernelParamsCache::slotCount;
    const auto held = lookup(1);
    for (uint64_t generation = 2; generation < 3 * slots; ++generation) lookup(generation);
    EXPECT_EQ(held->inputLevel0, 1);
    EXPECT_EQ(lookup(1), held);

    // The blocks used last are still there. They come back without being filled again.
    parameters->inputBlackLevel = 0;
    for (uint64_t generation = 3 * slots - 1; generation > 2 * slots; --generation) {
        parameters->generation = generation;
        EXPECT_EQ(cache.lookup(*parameters, request)->inputLevel0, float(generation));
    }
}

} // namespace
} // namespace zelk
