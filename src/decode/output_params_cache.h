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

    // The caller releases the block when its frame is done. Until then it doesn't change.
    const OutputKernelParams* acquire(const ProcessingParameters& processing, const OutputRequest& request);
    void release(const OutputKernelParams* params);

private:
    struct OutputKernelParamsSlot {
        uint64_t generation = 0; // of the processing parameters; 0 while the slot is empty
        OutputRequest request{};
        uint64_t lastUse = 0;
        uint32_t users = 0;
        std::unique_ptr<OutputKernelParams> params;
    };
    std::array<OutputKernelParamsSlot, slotCount> slots;
    uint64_t uses = 0;
};

} // namespace zelk
