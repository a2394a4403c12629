// Keeps the parameter blocks of the output kernels. Frames with the same settings and geometry share one.

#pragma once

#include "kernels/params.h"

#include <array>
#include <memory>

namespace zelk {

class OutputKernelParamsCache {
public:
    // The scheduler admits no more frames than this at once, so one slot is always free for the next frame.
    static constexpr size_t slotCount = 32;

    // The block doesn't change while the caller holds it. Afterwards it may be filled again, so one mutex must guard
    // this call and every release of a block.
    std::shared_ptr<const OutputKernelParams> lookup(
        const ProcessingParameters& processing, const OutputRequest& request);

private:
    struct Slot {
        uint64_t generation = 0; // of the processing parameters; 0 while the slot is empty
        OutputRequest request{};
        std::shared_ptr<OutputKernelParams> params;
    };
    std::array<Slot, slotCount> slots; // most recently used first
};

} // namespace zelk
