// A 3D look-up table that is applied after the colour processing. The object never changes. Other values need a new
// object.

#pragma once

#include "api/devices/pipeline_context.h"
#include "api/values/object.h"
#include "platform/memory.h"

#include <map>
#include <mutex>
#include <span>
#include <string>

namespace zelk {

// Holds floats on whole pages, so that devices can copy them as they are. The rest of the last page is zero.
class SharedFloatBuffer {
public:
    explicit SharedFloatBuffer(std::span<const float> floats); // throws std::runtime_error "Failed to allocate"

    uint32_t AddRef() { return ++references; }
    uint32_t Release();

    std::span<const float> floats() const { return {data.get(), count}; }
    uint64_t pagedSize() const; // in bytes

private:
    ~SharedFloatBuffer() = default;

    std::atomic<uint32_t> references{1};
    size_t count;
    AlignedBuffer<float> data;
};

class ZelkPost3DLut final : public Object<IZelkPost3DLut> {
public:
    // Returns null when the size is 0 or the data don't hold size^3 triplets of red, green and blue. The red index
    // changes slowest.
    static Ref<ZelkPost3DLut> make(
        HeldPipeline pipeline, std::string name, std::string title, uint16_t size, Ref<SharedFloatBuffer> data);

    HRESULT GetName(CFStringRef* name) override;
    HRESULT GetTitle(CFStringRef* title) override;
    HRESULT GetSize(uint32_t* size) override;
    HRESULT GetResourceGpu(void* context, void* commandQueue, ZelkResourceType* type, void** resource) override;
    HRESULT GetResourceCpu(void** resource) override;
    HRESULT GetResourceSizeBytes(uint32_t* size) override;
    HRESULT WriteCubeFile(CFStringRef path) override;

    const std::string& name() const { return lutName; }
    const std::string& title() const { return lutTitle; }
    uint16_t size() const { return edge; }
    const Ref<SharedFloatBuffer>& shareData() const { return data; }

private:
    ZelkPost3DLut(
        HeldPipeline pipeline, std::string name, std::string title, uint16_t size, Ref<SharedFloatBuffer> data);
    ~ZelkPost3DLut() override;

    const HeldPipeline held;
    const std::string lutName;
    const std::string lutTitle;
    const uint16_t edge;
    const Ref<SharedFloatBuffer> data;
    std::mutex mutex;
    std::map<std::pair<void*, void*>, void*> pipelineCopies; // by context and command queue
};

} // namespace zelk
