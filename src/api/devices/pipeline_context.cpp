// All buffers of jobs come from and go back to one resource manager, the caller's or the library's own.

#include "api/devices/pipeline_context.h"

#include "api/configuration.h"
#include "api/devices/pipeline_devices.h"
#include "api/devices/resource_manager.h"
#include "decode/services/plugin_manager.h"
#include "platform/memory.h"

#include <tuple>

namespace zelk {

// The order matters, as each of these may still use the ones after it.
void PipelineContext::reset()
{
    decoderPipeline = nullptr;
    resourceManager = nullptr;
    ownResourceManager = nullptr;
    device = nullptr;
}

void PipelineContext::setUp(ZelkConfiguration& configuration)
{
    // Everything of an earlier set-up goes first, while the handles it was made with are still
    // held by the old device.
    reset();
    device = configuration.pipelineDevice();

    std::tie(ownResourceManager, resourceManager) = configuration.resourceManagers();
    // The second manager of the pair is null when the caller has set none. Jobs then use the
    // library's own, so they needn't ask which of the two it is.
    ownsResourceManager = !resourceManager;
    if (ownsResourceManager) resourceManager = ownResourceManager;

    uint32_t instructionSet = 0;
    configuration.GetCpuThreadCount(&cpuThreadCount);
    configuration.GetInstructionSet(&instructionSet);
    instructionSetServices = decoderPluginManager().getInstructionSetLookup()->findInstructionSet(instructionSet);

    // The device that may own these two handles was taken above, so they stay valid even if the
    // configuration later changes its device.
    configuration.GetPipeline(&pipeline, &context, &commandQueue);
    resourceType = resourceTypeOfPipeline(pipeline);
    services = servicesOfPipeline(pipeline);
    // Without a back-end, both the services and the decoder pipeline are null.
    decoderPipeline.reset(services ? services->createDecodePipeline() : nullptr);
}

void* PipelineContext::createResource(void* resourceContext, void* queue, uint32_t size, ZelkResourceUsage usage)
{
    void* resource = nullptr;
    const HRESULT result =
        resourceManager->CreateResource(resourceContext, queue, size, resourceType, usage, &resource);
    // Callers see only null, not the reason for the failure.
    return result < 0 ? nullptr : resource;
}

void PipelineContext::releaseResource(void* resourceContext, void* queue, void* resource)
{
    if (resource) resourceManager->ReleaseResource(resourceContext, queue, resource, resourceType);
}

void PipelineContext::flush(void*, void*)
{
    // The handles play no part here. Only released resources are freed, while buffers that jobs
    // still use stay as they are.
    ownResourceManager->flush();
}

void* PipelineContext::allocateScratch(uint32_t size)
{
    void* pointer = nullptr;
    // Scratch memory is host memory for every pipeline and is made with null handles.
    // freeScratch() must pass the same handles and type, because the library's manager compares
    // them on release.
    const HRESULT result =
        resourceManager->CreateResource(nullptr, nullptr, size, ZelkResourceTypeHost, ZelkResourceUsageHost, &pointer);
    return result < 0 ? nullptr : pointer;
}

void PipelineContext::freeScratch(void* pointer)
{
    if (pointer) resourceManager->ReleaseResource(nullptr, nullptr, pointer, ZelkResourceTypeHost);
}

void PipelineContext::releaseBuffers(JobBufferSet& buffers)
{
    // Frees a buffer in the way that its kind asks for. Kinds not named below, such as borrowed
    // memory, are only forgotten. The access matters just for a pipeline resource that is still
    // mapped.
    const auto release = [&](JobBuffer& buffer, uint32_t access) {
        if (buffer.kind == JobBufferKind::PipelineResource) {
            // A host pointer means that the resource is mapped. It must be unmapped before it goes
            // back, since the manager may give it to another job at once.
            if (buffer.hostPointer) {
                services->unmapResource(
                    buffers.context, buffers.commandQueue, buffer.pointer, buffer.hostPointer, access);
            }
            releaseResource(buffers.context, buffers.commandQueue, buffer.pointer);
        } else if (buffer.kind == JobBufferKind::CpuResource) {
            freeScratch(buffer.pointer);
        } else if (buffer.kind == JobBufferKind::Heap) {
            alignedFree(buffer.pointer);
        }
        // A second call then finds no pointer to free.
        buffer = {};
    };
    release(buffers.decodedResource, mappedForAll);
    release(buffers.processedResource, mappedForReading);
    release(buffers.lutResource, mappedForAll);
    release(buffers.decodedBuffer, 0);
    release(buffers.processedBuffer, 0);
    release(buffers.lutBuffer, 0);
    release(buffers.stagingResource, mappedForAll);
    release(buffers.hostResult, mappedForReading);
    release(buffers.extraResource, mappedForAll);
}

void PipelineContext::releaseBufferSet(JobBufferSet& buffers)
{
    releaseBuffers(buffers);
    // The pointer in the buffer is untyped, so the cast is needed for the destructor of the state
    // to run. The set is emptied last, because releaseBuffers() still reads its two handles.
    if (buffers.state.kind == JobBufferKind::DecodeState) delete static_cast<DecodeState*>(buffers.state.pointer);
    buffers = {};
}

} // namespace zelk
