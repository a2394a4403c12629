/*
 * Offers the built-in kernels through both interfaces for instruction sets. For a frame,
 * prepareTileDecoding() fills the dequantisation block, and the select methods then pick functions
 * by flags, layout variant and scale. The object has no fields of its own, so one instance can
 * serve the whole process. The whole-plane operations adapt their arguments and pass them on to
 * free functions of the same names.
 */
#include "decode/services/instruction_set_services.h"

#include "corvantine_raw_api.h"
#include "decode/decode_state.h"
#include "decode/tiles/dequantisation.h"
#include "decode/tiles/tile_decoders.h"
#include "kernels/plane_operations.h"
#include "kernels/reconstruction.h"
#include "platform/process_wide.h"

namespace zelk {
namespace {

class NeonInstructionSetServices final : public InstructionSetServices, public InstructionSetKernels {
public:
    uint32_t getId() override { return code("neon"); }
    const char* getName() override { return "NEON"; }
    // The set is its own kernel object, so this pointer is valid for as long as the set is.
    InstructionSetKernels* getKernels() override { return this; }

    void prepareTileDecoding(DequantisationBlock& factors, uint32_t scaleIndex, const ZelkFrameHeader& header,
        const FrameJobRequest& request) override
    {
        buildDequantTables(factors, scaleIndex, header);
        fillDitherAmplitudes(factors, header, request.ditherEnabled);
    }

    TileDecoder selectTileDecoder(uint32_t jobFlags, uint32_t scaleIndex, const ZelkFrameHeader& header) override
    {
        // This flag takes precedence: when it is set, neither JobFlagAuxPlane nor auxBytes() is
        // looked at.
        if (jobFlags & JobFlagCoefficientPlanes) return PlanarTileDecoders[header.layoutVariant][scaleIndex];
        if (!(jobFlags & JobFlagAuxPlane)) return InterleavedTileDecoders[header.layoutVariant][scaleIndex];
        // A frame that needs more than maxAuxBytes gets null, which the caller must check for;
        // exactly maxAuxBytes is still accepted.
        return auxBytes(header) <= maxAuxBytes ? AuxPlaneTileDecoders[header.layoutVariant][scaleIndex] : nullptr;
    }

    OutputKernel selectOutputKernel(uint32_t layoutVariant, ZelkResourceFormat resourceFormat, uint32_t scaleIndex,
        const OutputKernelParams& params, bool flip, uint32_t lutSize) override
    {
        // The qualification is needed. Without it the name would find this method, which would
        // then call itself without end.
        return zelk::selectOutputKernel(layoutVariant, resourceFormat, scaleIndex, params, flip, lutSize);
    }

    BlockBoundaryFilter getBlockBoundaryFilter() override { return blockBoundaryFilter; }

    ReconstructionDriver selectReconstructionDriver(uint32_t layoutVariant, uint32_t scaleIndex) override
    {
        // Layout variant 0 has one driver for every scale. The others have a separate one for
        // scale index 0.
        if (layoutVariant == 0) return reconstructThreePlaneBand;
        return scaleIndex == 0 ? reconstructCellBandFullScale : reconstructCellBand;
    }

    // These three serve both interfaces.
    void reconstructPlanes(const OutputKernelParams* params, const int32_t rectangle[4], uint32_t phase, uint32_t width,
        const int16_t* plane0, const int16_t* plane1, const int16_t* plane2, int16_t* output0, int16_t* output1,
        int16_t* output2) override
    {
        zelk::reconstructPlanes(*params, rectangle, phase, width, plane0, plane1, plane2, output0, output1, output2);
    }
    void convertPlanesToRgb(const OutputKernelParams* params, const uint32_t rectangle[4], const uint16_t* plane0,
        const int16_t* plane1, const int16_t* plane2, float* red, float* green, float* blue) override
    {
        float* const outputs[] = {red, green, blue};
        // Only the width and height are passed on, so x and y have no effect here or in
        // applyColourMatrix(). For {16, 8, 640, 480} the kernel gets 640 and 480 and starts where
        // the plane pointers point.
        zelk::convertPlanesToRgb(*params, rectangle[2], rectangle[3], plane0, plane1, plane2, outputs);
    }
    void applyColourMatrix(const OutputKernelParams* params, const uint32_t rectangle[4], const float* input0,
        const float* input1, const float* input2, float* output0, float* output1, float* output2) override
    {
        const float* const inputs[] = {input0, input1, input2};
        float* const outputs[] = {output0, output1, output2};
        zelk::applyColourMatrix(*params, rectangle[2], rectangle[3], inputs, outputs);
    }
};

} // namespace

InstructionSetServices& neonInstructionSetServices()
{
    // A function-local static is initialised at the first call. A registry that is built during
    // static initialisation therefore doesn't depend on the order in which source files are
    // initialised.
    static ProcessWide<NeonInstructionSetServices> services;
    return *services;
}

} // namespace zelk
