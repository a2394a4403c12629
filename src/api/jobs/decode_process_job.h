// Decodes a compressed frame, develops decoded planes into a picture, or does both.

#pragma once

#include "api/jobs/dispatched_job.h"
#include "api/jobs/job_dispatcher.h"
#include "api/jobs/processed_image.h"
#include "colour/processing_parameter_cache.h"

namespace zelk {

class ZelkDecodeProcessJob final : public ZelkDispatchedJob {
public:
    // Takes over the buffer set. The image is null for a job that only decodes.
    ZelkDecodeProcessJob(ZelkCodec& codec, IZelkCallback* callback, IZelkFrame* frame, int32_t stepsTotal,
        Ref<ZelkProcessedImage> image, uint32_t jobFlags, JobProcessingMode mode, IZelkPost3DLut* lut,
        JobBufferSet& buffers);

private:
    ~ZelkDecodeProcessJob() override;
    HRESULT runNextStep() override;
    void complete() override;

    HRESULT runStaged();
    HRESULT uploadStaged();
    void endUpload();
    template <class Target>
    HRESULT submitTo(Target& target); // submits to the scheduler or to a back-end

    const DecodeState& state() const { return *static_cast<const DecodeState*>(request.buffers.state.pointer); }

    PipelineContext& context;
    const Ref<IZelkFrame> frame; // keeps the bitstream in memory
    const Ref<IZelkPost3DLut> post3DLut;
    Ref<ZelkProcessedImage> processedImage;
    const uint32_t jobFlags;
    const JobProcessingMode mode;
    std::shared_ptr<const ProcessingParameters> parameters;
    FrameJobRequest request;
};

} // namespace zelk
