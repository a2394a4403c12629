/*
 * Holds the output of one job and answers questions about it. The constructor copies sizes and
 * format from the decode state, so the getters don't need that state later. GetResource gives null
 * until takeJobResult has moved the pixels' memory here; the destructor releases it through the
 * codec's pipeline context.
 */
#include "api/jobs/processed_image.h"

#include "api/codec.h"

#include <cstring>

namespace zelk {

ZelkProcessedImage::ZelkProcessedImage(ZelkCodec& codec, const DecodeState& state)
    : codec(&codec),
      width(state.outputWidth),
      height(state.outputHeight),
      resourceFormat(state.resourceFormat),
      resourceSize(state.processedBufferSize),
      resourceType(codec.dispatcher().context().resourceType)
{
}

ZelkProcessedImage::~ZelkProcessedImage()
{
    // Release comes before the notification, because a queue that tries a waiting step again needs
    // the memory to be free by then.
    codec->dispatcher().context().releaseBufferSet(buffers);
    codec->notifyQueues();
}

HRESULT ZelkProcessedImage::queryFurther(REFIID id, void** out)
{
    return id == IZelkCodec::id ? codec->QueryInterface(id, out) : E_NOINTERFACE;
}

HRESULT ZelkProcessedImage::GetWidth(uint32_t* out)
{
    return give(width, out);
}

HRESULT ZelkProcessedImage::GetHeight(uint32_t* out)
{
    return give(height, out);
}

HRESULT ZelkProcessedImage::GetResource(void** out)
{
    return give(resource, out);
}

HRESULT ZelkProcessedImage::GetResourceType(ZelkResourceType* out)
{
    return give(resourceType, out);
}

HRESULT ZelkProcessedImage::GetResourceFormat(ZelkResourceFormat* out)
{
    return give(resourceFormat, out);
}

HRESULT ZelkProcessedImage::GetResourceSizeBytes(uint32_t* out)
{
    return give(resourceSize, out);
}

HRESULT ZelkProcessedImage::GetResourceContextAndCommandQueue(void** context, void** commandQueue)
{
    if (!context || !commandQueue) return E_POINTER;
    *context = buffers.context;
    *commandQueue = buffers.commandQueue;
    return S_OK;
}

void ZelkProcessedImage::takeJobResult(JobBufferSet& jobBuffers, bool onDevice)
{
    // The context and the command queue are copied, but the three results are exchanged for empty
    // entries, so that the job's set no longer holds what this image will release.
    buffers.context = jobBuffers.context;
    buffers.commandQueue = jobBuffers.commandQueue;
    buffers.processedResource = std::exchange(jobBuffers.processedResource, {});
    buffers.processedBuffer = std::exchange(jobBuffers.processedBuffer, {});
    buffers.hostResult = std::exchange(jobBuffers.hostResult, {});

    if (onDevice && buffers.processedResource.pointer) {
        resource = buffers.processedResource.pointer;
        return;
    }
    const JobBuffer& result = buffers.hostResult;
    if (result.pointer && buffers.processedBuffer.pointer) {
        std::memcpy(buffers.processedBuffer.pointer, result.pointer, result.size);
    } else if (result.pointer) {
        // This entry only points into `hostResult`, which stays in the same set and remains the
        // owner.
        buffers.processedBuffer = borrowed(result.pointer, result.size);
    }
    resource = buffers.processedBuffer.pointer;
    // Replaces the pipeline's type from the constructor, as the pixels are in host memory after
    // all.
    resourceType = ZelkResourceTypeHost;
}

} // namespace zelk
