// Checks which blocks the cache keeps, and that every thread gets the right one.

#include "colour/processing_parameter_cache.h"
#include "joining_thread.h"

#include <cmath>
#include <gtest/gtest.h>
#include <random>
#include <thread>
#include <vector>

namespace zelk {
namespace {

// Each combination of group and number needs a block of its own.
ProcessingKey makeKey(uint32_t group, int16_t number)
{
    // The group goes into the as-shot temperature and the number into the as-shot tint. Each test
    // has its own group, because they all use one cache, and a block left by another test would
    // otherwise be found.
    ProcessingKey key;
    key.cameraModelId = 29;
    key.iso = 400;
    key.gamma = 4;
    key.asShotKelvin = group;
    key.whiteBalanceKelvin = 5600;
    key.asShotTint = number;
    return key;
}

// Tells whether a look-up made a block: a new one has the next generation, and a kept one has its
// old number. 0 means that there was no block.
uint64_t generationOf(const ProcessingKey& key)
{
    const auto block = lookupProcessingParameters(key);
    return block ? block->generation : 0;
}

TEST(ProcessingParameterCache, KeepsTheBlocksUsedLast)
{
    std::vector<uint64_t> generations;
    // Fills the cache with 32 new blocks, each of which uses up one generation.
    for (int16_t i = 0; i < 32; ++i) generations.push_back(generationOf(makeKey(1, i)));
    for (int16_t i = 1; i < 32; ++i) EXPECT_EQ(generations[i], generations[i - 1] + 1);
    // All 32 must still be there. Going backwards makes number 0 the latest used and leaves 31 as
    // the oldest.
    for (int16_t i = 31; i >= 0; --i) EXPECT_EQ(generationOf(makeKey(1, i)), generations[i]);
    // Number 31 is now the one used longest ago. A failed look-up must not push it out or use up a generation.
    ProcessingKey unknown = makeKey(1, 0);
    unknown.cameraModelId = 43;
    EXPECT_EQ(lookupProcessingParameters(unknown), nullptr);
    EXPECT_EQ(lookupProcessingParameters(ProcessingKey{}), nullptr);
    // The 33rd block takes the place of number 31. Its generation follows directly on the last
    // one, so the two failed look-ups used none.
    EXPECT_EQ(generationOf(makeKey(1, 32)), generations[31] + 1);
    for (int16_t i = 0; i < 31; ++i) EXPECT_EQ(generationOf(makeKey(1, i)), generations[i]);
    // Number 31 had to be made again, which shows that it was the one replaced and that the cache
    // holds 32 blocks.
    EXPECT_EQ(generationOf(makeKey(1, 31)), generations[31] + 2);
}

TEST(ProcessingParameterCache, SharesBlocksBetweenEqualKeys)
{
    struct Case {
        const char* name;
        uint32_t gamma;
        void (*change)(ProcessingKey&);
        bool shared;
    };
    // Each row changes one field. A field that can't affect the result must not cost a second
    // block: tone curve and video black count for gamma 3 but not for gamma 2, and the reserved
    // bytes count for neither. Negative zero equals zero but has other bits, so keys can't be
    // compared as raw memory.
    const Case cases[] = {
        {"tone value, video", 2, [](ProcessingKey& key) { key.toneCurve.shadows = 2; }, true},
        {"contrast", 3, [](ProcessingKey& key) { key.toneCurve.contrast = 1; }, false},
        {"saturation", 3, [](ProcessingKey& key) { key.toneCurve.saturation = 1; }, false},
        {"midpoint", 3, [](ProcessingKey& key) { key.toneCurve.midpoint = 1; }, false},
        {"highlights", 3, [](ProcessingKey& key) { key.toneCurve.highlights = 1; }, false},
        {"shadows", 3, [](ProcessingKey& key) { key.toneCurve.shadows = 1; }, false},
        {"black level", 3, [](ProcessingKey& key) { key.toneCurve.blackLevel = 1; }, false},
        {"white level", 3, [](ProcessingKey& key) { key.toneCurve.whiteLevel = 1; }, false},
        {"video black, video", 2, [](ProcessingKey& key) { key.videoBlackLevel = 1; }, true},
        {"video black, custom", 3, [](ProcessingKey& key) { key.videoBlackLevel = 1; }, false},
        {"negative zero", 4, [](ProcessingKey& key) { key.exposure = -0.0f; }, true},
        {"exposure", 4, [](ProcessingKey& key) { key.exposure = 0.5f; }, false},
        {"gamut compression", 4, [](ProcessingKey& key) { key.gamutCompression = 0; }, false},
        {"highlight recovery", 4, [](ProcessingKey& key) { key.highlightRecovery = 1; }, false},
        {"tint", 4, [](ProcessingKey& key) { key.whiteBalanceTint = 1; }, false},
        {"camera", 4, [](ProcessingKey& key) { key.cameraModelId = 7; }, false},
        {"calibration variant", 4, [](ProcessingKey& key) { key.calibrationVariant = 2; }, false},
        {"kelvin", 4, [](ProcessingKey& key) { key.whiteBalanceKelvin = 3200; }, false},
        {"gamut", 4, [](ProcessingKey& key) { key.gamut = 1; }, false},
        {"gamma", 4, [](ProcessingKey& key) { key.gamma = 5; }, false},
        {"generation", 4, [](ProcessingKey& key) { key.colourScienceGeneration = 5; }, false},
        {"tint as shot", 4, [](ProcessingKey& key) { key.asShotTint = 1; }, false},
        {"kelvin as shot", 4, [](ProcessingKey& key) { key.asShotKelvin = 3200; }, false},
        {"ISO", 4, [](ProcessingKey& key) { key.iso = 800; }, false},
        {"analog gain", 4, [](ProcessingKey& key) { key.analogGain = 2; }, false},
        {"reserved bytes", 3, [](ProcessingKey& key) { key.reserved = 1; }, true},
    };
    for (const Case& c : cases) {
        ProcessingKey key = makeKey(2, 0);
        key.gamma = c.gamma;
        ProcessingKey changed = key;
        c.change(changed);
        // Compares which block was returned, not its contents, so two blocks with equal tables
        // count as different.
        EXPECT_EQ(lookupProcessingParameters(key) == lookupProcessingParameters(changed), c.shared) << c.name;
    }
    ProcessingKey notANumber = makeKey(2, 0);
    notANumber.exposure = NAN;
    // NaN isn't equal to itself, so such a key never matches a kept block and each look-up makes a
    // new one.
    EXPECT_NE(generationOf(notANumber), generationOf(notANumber));
}

TEST(ProcessingParameterCache, GivesEveryThreadTheRightBlock)
{
    std::vector<JoiningThread> threads;
    for (uint32_t seed = 0; seed < 4; ++seed)
        threads.emplace_back([seed] {
            // A fixed seed for each thread repeats its choice of keys in every run, though not the
            // way the threads interleave.
            std::mt19937 random(seed);
            for (int i = 0; i < 500; ++i) {
                // 40 different keys are more than the 32 blocks that the cache keeps, so blocks
                // are replaced all the time while other threads use them.
                ProcessingKey key = makeKey(3, int16_t(random() % 40));
                // Makes the exposure follow from the number, from 0 to 3.9 stops, so that a wrong
                // block also shows in its contents.
                key.exposure = float(key.asShotTint) / 10;
                const auto block = lookupProcessingParameters(key);
                // A failed assertion here leaves the lambda and so ends only this thread's work.
                ASSERT_TRUE(block);
                // Gives other threads a chance to push the block out of the cache. It must stay
                // intact for as long as this thread holds it.
                std::this_thread::yield();
                ASSERT_TRUE(processingKeysEqual(block->key, key));
                // The last entry is linear light, which doubles with each stop of exposure.
                const auto base = lookupProcessingParameters(makeKey(3, 0));
                // Number 10 has an exposure of 1, so its last entry must be twice that of number
                // 0, and dividing by 2 gives 1.
                ASSERT_NEAR(block->outputLut.back() / base->outputLut.back() / std::exp2(key.exposure), 1, 1e-5);
            }
        });
}

} // namespace
} // namespace zelk
