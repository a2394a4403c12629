/*
 * Shares blocks of processing parameters between threads through one process-wide list behind a
 * mutex. A lookup compares the key with the stored ones, builds a block on a miss, and moves the
 * block it found or built to the front, so the last slot holds the one unused for longest.
 */
#include "colour/processing_parameter_cache.h"

#include "colour/names.h"
#include "platform/process_wide.h"

#include <algorithm>
#include <array>
#include <mutex>
#include <tuple>

namespace zelk {
namespace {

struct ProcessingParameterCache {
    std::mutex mutex;
    std::array<std::shared_ptr<const ProcessingParameters>, 32> entries; // most recently used first
    uint64_t nextGeneration = 1;
};

constinit ProcessWide<ProcessingParameterCache> cache;

} // namespace

std::shared_ptr<const ProcessingParameters> lookupProcessingParameters(const ProcessingKey& key)
{
    // Held during the build too, so threads that ask for one new key at the same time get the same
    // block.
    const std::lock_guard lock(cache->mutex);
    auto entry = std::ranges::find_if(
        cache->entries, [&](const auto& block) { return block && processingKeysEqual(block->key, key); });
    if (entry == cache->entries.end()) {
        // The empty parentheses zero the block. The reserved table relies on that, because the
        // build doesn't fill it.
        auto block = std::make_shared<ProcessingParameters>();
        if (!buildProcessingParameters(*block, key)) return nullptr;
        block->key = key;
        // A failed build has returned by now and uses up no number. The iterator stands at the
        // end, so the decrement below picks the last slot.
        block->generation = cache->nextGeneration++;
        *--entry = std::move(block);
    }
    std::rotate(cache->entries.begin(), entry, entry + 1);
    return cache->entries.front();
}

bool processingKeysEqual(const ProcessingKey& a, const ProcessingKey& b)
{
    const auto shared = [](const ProcessingKey& key) {
        return std::tie(key.cameraModelId, key.calibrationVariant, key.whiteBalanceKelvin, key.highlightRecovery,
            key.whiteBalanceTint, key.gamut, key.gamma, key.exposure, key.colourScienceGeneration, key.asShotTint,
            key.asShotKelvin, key.iso, key.analogGain, key.gamutCompression);
    };
    if (shared(a) != shared(b)) return false;
    return a.gamma != customGamma || (a.toneCurve == b.toneCurve && a.videoBlackLevel == b.videoBlackLevel);
}

} // namespace zelk
