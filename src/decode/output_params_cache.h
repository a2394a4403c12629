// Keeps the parameter blocks of the output kernels: one serves every frame with the same settings and geometry.

#pragma once

#include "kernels/output_kernel.h"

#include <array>
#include <memory>

namespace zelk {

class OutputKernelParamsCache {
public:
    // With one frame for each slot at most, there is always a slot that no frame uses.
    static constexpr size_t slotCount = 32;

    // The block stays as it is until it is released.
    const OutputKernelParams* acquire(const ProcessingParameters& processing, const OutputRequest& request);
    void release(const OutputKernelParams* params);

private:
    struct OutputKernelParamsSlot {
        uint64_t generation = 0; // of the processing parameters; 0 for a slot without contents
        OutputRequest request{};
        uint64_t lastUse = 0;
        uint32_t users = 0;
        std::unique_ptr<OutputKernelParams> params;
    };
    std::array<OutputKernelParamsSlot, slotCount> slots;
    uint64_t uses = 0;
};

} // namespace zelk
