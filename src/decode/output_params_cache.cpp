/*
 * Finds the parameter block for a pair of settings generation and output request, or refills one
 * that no frame holds. The backward search has no end check: it relies on the caller to keep a
 * slot free.
 */
#include "decode/output_params_cache.h"

#include "colour/processing_parameters.h"

#include <algorithm>

namespace zelk {

std::shared_ptr<const OutputKernelParams> OutputKernelParamsCache::lookup(
    const ProcessingParameters& processing, const OutputRequest& request)
{
    auto slot = std::ranges::find_if(slots, [&](const Slot& candidate) {
        return candidate.generation == processing.generation && candidate.request == request;
    });
    if (slot == slots.end()) {
        // The least recently used block that no frame holds is filled again.
        do --slot;
        while (slot->params.use_count() > 1);
        if (!slot->params) slot->params = std::make_shared<OutputKernelParams>();
        fillOutputKernelParams(*slot->params, processing, request);
        slot->generation = processing.generation;
        slot->request = request;
    }
    // Moves the slot to the front and keeps the others in order: a hit at 2 turns 0, 1, 2, 3 into
    // 2, 0, 1, 3.
    std::rotate(slots.begin(), slot, slot + 1);
    return slots.front().params;
}

} // namespace zelk
