// A job takes two steps when the processor decodes and a back-end develops the picture: the processor decodes into
// memory that the device can reach, and the back-end goes on from there. All other jobs take one step.

#include "api/jobs/decode_process_job.h"

#include "api/codec.h"

namespace zelk {

ZelkDecodeProcessJob::ZelkDecodeProcessJob(ZelkCodec& codec, IZelkCallback* callback, IZelkFrame* frame,
    int32_t stepsTotal, Ref<ZelkProcessedImage> image, uint32_t jobFlags, JobProcessingMode mode, IZelkPost3DLut* lut,
    JobBufferSet& buffers)
    : ZelkDispatchedJob(codec, codec.dispatcher(), callback, stepsTotal),
      context(dispatcher.context()),
      frame(frame),
      post3DLut(lut),
      processedImage(std::move(image)),
      jobFlags(jobFlags),
      mode(mode)
{
    // Must come first, since state() reads from request.buffers. As it stands in the body, the
    // members are already made: if making one of them throws, the set is still the caller's.
    request.buffers = std::exchange(buffers, {});
    request.frameHeader = &state().frameHeader;
    request.scaledGeometry = &state().scaledGeometry;
    request.resourceFormat = state().resourceFormat;
    request.scaleIndex = state().scaleIndex;
    request.flipVertical = state().flipVertical;
    request.anamorphicMode = state().anamorphicMode;
    request.lutSize = state().lutSize;
    // Decides whether a staged job goes through uploadStaged() or runStaged(), and later tells the
    // image which kind of result it takes.
    request.gpuProcessing = dispatcher.isGpuCapable() && jobFlags & JobFlagsBackEndStages;
    request.boundaryFilterEnabled = true;
    request.ditherEnabled = true;
}

ZelkDecodeProcessJob::~ZelkDecodeProcessJob()
{
    // Covers jobs that were aborted or never submitted. For a completed job, this call meets the
    // set as complete() left it.
    context.releaseBufferSet(request.buffers);
}

HRESULT ZelkDecodeProcessJob::runNextStep()
{
    if (mode == JobProcessingMode::CallerBuffers) return submitTo(dispatcher.scheduler());
    if (mode == JobProcessingMode::BackEnd) return submitTo(*context.decoderPipeline);
    // Only a staged job of two steps gets here, after the processor has decoded. A failure needs
    // no clean-up at this point, because the dispatcher records it and complete() then releases
    // the set.
    if (stepsDone > 0) {
        endUpload();
        return submitTo(*context.decoderPipeline);
    }
    // After a failure, free what this step has allocated, so that the job can be submitted again.
    const HRESULT result = guarded([this] { return request.gpuProcessing ? uploadStaged() : runStaged(); });
    // A negative result means that the step was not accepted, so nobody is working on these
    // buffers.
    if (result < 0) context.releaseBuffers(request.buffers);
    return result;
}

HRESULT ZelkDecodeProcessJob::runStaged()
{
    JobBufferSet& buffers = request.buffers;
    const auto allocate = [this](uint32_t size) {
        return makeJobBuffer(context.allocateScratch(size), size, JobBufferKind::CpuResource);
    };
    buffers.decodedBuffer = allocate(state().decodedBufferSize);
    buffers.processedBuffer = allocate(state().processedBufferSize);
    // The allocations are wrapped before they are checked, so a null pointer shows only here.
    if (!buffers.decodedBuffer.pointer || !buffers.processedBuffer.pointer) return E_OUTOFMEMORY;
    if (!isAligned(buffers.decodedBuffer, cpuBufferAlignment)) return E_FAIL;
    if (!isAligned(buffers.processedBuffer, cpuBufferAlignment)) return E_FAIL;

    if (post3DLut) {
        void* table = nullptr;
        const HRESULT result = post3DLut->GetResourceCpu(&table);
        if (result < 0) return result;
        // The table belongs to the look-up object, which post3DLut keeps alive as long as the job.
        buffers.lutBuffer = borrowed(table, state().lutByteSize);
    }
    return submitTo(dispatcher.scheduler());
}

HRESULT ZelkDecodeProcessJob::uploadStaged()
{
    JobBufferSet& buffers = request.buffers;
    const auto create = [&](uint32_t size, ZelkResourceUsage usage) {
        void* const resource = context.createResource(buffers.context, buffers.commandQueue, size, usage);
        return makeJobBuffer(resource, size, JobBufferKind::PipelineResource);
    };

    // Where the processor and the device share memory, we decode straight into the device's resource.
    const bool shared = context.pipeline == ZelkPipelineMetal;
    const uint32_t size = state().decodedBufferSize;
    // On Metal one resource serves both sides, and `target` is that resource. Elsewhere there are
    // two of the same size: the processor writes to the staging resource, and the decoded resource
    // is for the device alone.
    buffers.decodedResource = create(size, shared ? ZelkResourceUsageHostToDevice : ZelkResourceUsageDevice);
    if (!shared) buffers.stagingResource = create(size, ZelkResourceUsageHost);
    JobBuffer& target = shared ? buffers.decodedResource : buffers.stagingResource;
    if (!buffers.decodedResource.pointer || !target.pointer) return E_OUTOFMEMORY;
    // A non-null hostPointer also marks the resource as mapped, which is how endUpload() finds
    // what to unmap. The result is checked further down, together with the processed resource.
    target.hostPointer =
        context.services->mapResource(buffers.context, buffers.commandQueue, target.pointer, size, 0, mappedForAll);
    // The scheduler's decoder writes to decodedBuffer, which is just another view of the mapped
    // memory.
    buffers.decodedBuffer = borrowed(target.hostPointer, size);

    buffers.processedResource = create(state().processedBufferSize, ZelkResourceUsageDevice);
    if (!target.hostPointer || !buffers.processedResource.pointer) return E_OUTOFMEMORY;

    if (post3DLut) {
        uint32_t lutBytes = 0;
        ZelkResourceType type{};
        void* lut = nullptr;
        HRESULT result = post3DLut->GetResourceSizeBytes(&lutBytes);
        if (result >= 0) result = post3DLut->GetResourceGpu(buffers.context, buffers.commandQueue, &type, &lut);
        if (result < 0) return result;
        // A call that succeeds without giving a resource is treated as lack of memory.
        if (!lut) return E_OUTOFMEMORY;
        buffers.lutResource = borrowed(lut, lutBytes);
    }
    return submitTo(dispatcher.scheduler());
}

// Ends the processor's access before the back-end gets the request. Either resource may be the
// mapped one, depending on the pipeline. Clearing hostPointer keeps a second call from unmapping
// again, and decodedBuffer is cleared because it pointed into the mapping.
void ZelkDecodeProcessJob::endUpload()
{
    JobBufferSet& buffers = request.buffers;
    for (JobBuffer* mapped : {&buffers.decodedResource, &buffers.stagingResource}) {
        if (!mapped->hostPointer) continue;
        context.services->unmapResource(
            buffers.context, buffers.commandQueue, mapped->pointer, mapped->hostPointer, mappedForAll);
        mapped->hostPointer = nullptr;
    }
    buffers.decodedBuffer = {};
}

// The target gets plain pointers to the parameters and the request and works on after this
// returns. Both are therefore members of the job: a local shared pointer could let the parameters
// go while the step still runs. Each step looks the parameters up again by their key.
template <class Target>
HRESULT ZelkDecodeProcessJob::submitTo(Target& target)
{
    parameters = lookupProcessingParameters(state().processingKey);
    if (!parameters) return E_INVALIDARG;
    return target.submitFrameJob(jobFlags, parameters.get(), &request, token()) ? S_OK : E_FAIL;
}

void ZelkDecodeProcessJob::complete()
{
    const HRESULT result = success ? S_OK : E_FAIL;
    if (!success) processedImage = nullptr;
    // The image has to take its result before the set is released, or the picture would go with
    // the other buffers. After a failure there is no image, and the callback gets null with
    // E_FAIL.
    if (processedImage) processedImage->takeJobResult(request.buffers, request.gpuProcessing);
    context.releaseBufferSet(request.buffers);
    codec.notifyQueues();
    if (jobFlags & JobFlagsImage) {
        callback->ProcessComplete(this, result, processedImage.get());
    } else {
        callback->DecodeComplete(this, result);
    }
}

} // namespace zelk
