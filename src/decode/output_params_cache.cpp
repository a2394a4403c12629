#include "decode/output_params_cache.h"

#include "colour/processing_parameters.h"

#include <algorithm>
#include <cstring>
#include <type_traits>
#include <utility>

namespace zelk {
namespace {

bool isSame(const OutputRequest& a, const OutputRequest& b)
{
    static_assert(std::has_unique_object_representations_v<OutputRequest>);
    return std::memcmp(&a, &b, sizeof a) == 0;
}

} // namespace

const OutputKernelParams* OutputKernelParamsCache::acquire(
    const ProcessingParameters& processing, const OutputRequest& request)
{
    auto slot = std::find_if(slots.begin(), slots.end(), [&](const OutputKernelParamsSlot& candidate) {
        return candidate.generation == processing.generation && isSame(candidate.request, request);
    });
    if (slot == slots.end()) {
        slot = std::min_element(
            slots.begin(), slots.end(), [](const OutputKernelParamsSlot& a, const OutputKernelParamsSlot& b) {
                return std::pair(a.users != 0, a.lastUse) < std::pair(b.users != 0, b.lastUse);
            });
        slot->generation = 0; // matches no request until it is filled
        if (!slot->params) slot->params = std::make_unique<OutputKernelParams>();
        fillOutputKernelParams(*slot->params, processing, request);
        slot->generation = processing.generation;
        slot->request = request;
    }
    slot->lastUse = ++uses;
    ++slot->users;
    return slot->params.get();
}

void OutputKernelParamsCache::release(const OutputKernelParams* params)
{
    const auto slot = std::find_if(slots.begin(), slots.end(),
        [&](const OutputKernelParamsSlot& candidate) { return candidate.params.get() == params; });
    if (slot != slots.end()) --slot->users;
}

} // namespace zelk
