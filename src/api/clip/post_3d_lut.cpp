/*
 * Keeps the values of a 3D LUT in whole memory pages and gives them out as a CPU pointer, a device
 * resource or a cube file. The factory checks the number of values against the edge length before
 * an object exists. The first device request for a pair of context and command queue uploads the
 * values through a staging resource and stores the result, and later requests for that pair get
 * the same resource. The destructor gives these copies back, so the pipeline is held for as long
 * as the object lives.
 */
#include "api/clip/post_3d_lut.h"

#include "api/values/variant.h"
#include "sidecar/cube_writer.h"

#include <algorithm>
#include <stdexcept>

namespace zelk {

SharedFloatBuffer::SharedFloatBuffer(std::span<const float> floats) : count(floats.size())
{
    const uint64_t size = pagedSize();
    data = makeAlignedBuffer<float>(size / sizeof(float), systemPageSize());
    if (!data) throw std::runtime_error("Failed to allocate");
    // The copy returns the position after the last float, and the fill starts there. With
    // 4096-byte pages, an edge of 17 gives 14739 floats or 58956 bytes, so 15 pages are taken and
    // the last 621 floats are zero.
    std::fill(std::copy(floats.begin(), floats.end(), data.get()), data.get() + size / sizeof(float), 0.0f);
}

uint64_t SharedFloatBuffer::pagedSize() const
{
    return inWholePages(count * sizeof(float));
}

uint32_t SharedFloatBuffer::Release()
{
    const uint32_t left = --references;
    if (left == 0) delete this;
    return left;
}

ZelkPost3DLut::ZelkPost3DLut(
    HeldPipeline pipeline, std::string name, std::string title, uint16_t size, Ref<SharedFloatBuffer> data)
    : held(std::move(pipeline)), lutName(std::move(name)), lutTitle(std::move(title)), edge(size), data(std::move(data))
{
}

Ref<ZelkPost3DLut> ZelkPost3DLut::make(
    HeldPipeline pipeline, std::string name, std::string title, uint16_t size, Ref<SharedFloatBuffer> data)
{
    // The product is calculated in 64 bits, so even an edge of 65535 can't overflow. An edge of 33
    // needs exactly 107811 floats.
    if (size == 0 || data->floats().size() != 3 * uint64_t(size) * size * size) return nullptr;
    return Ref<ZelkPost3DLut>::take(
        new ZelkPost3DLut(std::move(pipeline), std::move(name), std::move(title), size, std::move(data)));
}

ZelkPost3DLut::~ZelkPost3DLut()
{
    for (const auto& [queue, resource] : pipelineCopies) {
        held.context.releaseResource(queue.first, queue.second, resource);
    }
}

HRESULT ZelkPost3DLut::GetName(CFStringRef* name)
{
    return giveString(lutName, name);
}

HRESULT ZelkPost3DLut::GetTitle(CFStringRef* title)
{
    return giveString(lutTitle, title);
}

HRESULT ZelkPost3DLut::GetSize(uint32_t* size)
{
    return give(uint32_t(edge), size);
}

HRESULT ZelkPost3DLut::GetResourceCpu(void** resource)
{
    return give<void*>(const_cast<float*>(data->floats().data()), resource);
}

HRESULT ZelkPost3DLut::GetResourceSizeBytes(uint32_t* size)
{
    // This counts the zeros at the end of the last page too, so it can be larger than the floats
    // alone.
    return give(uint32_t(data->pagedSize()), size);
}

HRESULT ZelkPost3DLut::GetResourceGpu(void* context, void* commandQueue, ZelkResourceType* type, void** resource)
{
    if (!type || !resource) return E_POINTER;
    PipelineContext& pipeline = held.context;
    if (pipeline.pipeline == ZelkPipelineCpu) return E_UNEXPECTED;
    return guarded([&] {
        // The lock stays until the upload ends, so two threads that ask for the same queue can't
        // both create a copy.
        const std::lock_guard lock(mutex);
        *type = pipeline.resourceType;
        *resource = nullptr;
        const std::pair queue(context, commandQueue);
        if (const auto copy = pipelineCopies.find(queue); copy != pipelineCopies.end()) {
            *resource = copy->second;
            return S_OK;
        }
        const uint32_t size = uint32_t(data->pagedSize());
        const auto release = [&](void* made) { pipeline.releaseResource(context, commandQueue, made); };
        using Resource = std::unique_ptr<void, decltype(release)>;
        const Resource staging(
            pipeline.createResource(context, commandQueue, size, ZelkResourceUsageHostToDevice), release);
        Resource made(pipeline.createResource(context, commandQueue, size, ZelkResourceUsageDevice), release);
        if (!staging || !made) return E_OUTOFMEMORY;
        DecoderServices& services = *pipeline.services;
        if (!services.copyHostToDevice(context, commandQueue, data->floats().data(), size, staging.get(), 0, true) ||
            !services.copyDeviceToDevice(context, commandQueue, staging.get(), 0, made.get(), 0, size, true)) {
            return E_FAIL;
        }
        // The map takes the pointer while the local owner still has it. If the insertion throws,
        // the resource is released and not lost.
        pipelineCopies.emplace(queue, made.get());
        *resource = made.release();
        return S_OK;
    });
}

HRESULT ZelkPost3DLut::WriteCubeFile(CFStringRef path)
{
    if (!path) return E_INVALIDARG;
    return guarded(
        [&] { return writeCubeLut(cfStringToString(path), lutTitle, data->floats(), edge) ? S_OK : E_FAIL; });
}

} // namespace zelk
