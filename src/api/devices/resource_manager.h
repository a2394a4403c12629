// Hands out the buffers of one pipeline and keeps those that come back for the next request of their kind.

#pragma once

#include "api/values/object.h"
#include "decode/services/back_end.h"

#include <chrono>
#include <mutex>
#include <vector>

namespace zelk {

class ZelkResourceManager final : public Object<IZelkResourceManager> {
public:
    // Without services, the manager has only host memory. It keeps the device alive, since it keeps resources in the
    // device's context.
    ZelkResourceManager(
        ZelkPipeline pipeline, DecoderServices* services, IZelkFactory& factory, IZelkPipelineDevice* device = nullptr);

    HRESULT CreateResource(void* context, void* commandQueue, uint32_t size, ZelkResourceType type,
        ZelkResourceUsage usage, void** resource) override;
    HRESULT ReleaseResource(void* context, void* commandQueue, void* resource, ZelkResourceType type) override;
    HRESULT CopyResource(void* context, void* commandQueue, void* source, ZelkResourceType sourceType,
        void* destination, ZelkResourceType destinationType, uint32_t size, bool asynchronous) override;
    HRESULT GetResourceHostPointer(
        void* context, void* commandQueue, void* resource, ZelkResourceType type, void** pointer) override;

    // Frees every resource that is kept for reuse.
    void flush();

private:
    struct Kind {
        void* context;
        void* commandQueue;
        ZelkResourceType type;
        ZelkResourceUsage usage;
        bool operator==(const Kind&) const = default;
    };
    struct ResourceCacheEntry {
        Kind kind;
        void* resource;
        uint32_t size; // that the caller asked for
        std::chrono::steady_clock::time_point moved;
    };

    ~ZelkResourceManager() override;
    void* allocate(const Kind& kind, uint32_t size);
    void* takeCached(const Kind& kind, uint32_t size);
    void trackInUse(const ResourceCacheEntry& entry);
    bool evictOldest();
    void freeOldest();                                   // call it with the mutex locked
    bool freeResource(const Kind& kind, void* resource); // returns false when there is no back-end for it
    static uint64_t totalSize(const std::vector<ResourceCacheEntry>& entries);
    bool accepts(ZelkResourceType type) const { return type == ZelkResourceTypeHost || type == pipelineType; }

    const ZelkResourceType pipelineType;
    DecoderServices* const services;
    const Ref<IZelkFactory> factory;
    const Ref<IZelkPipelineDevice> device;
    std::mutex mutex;
    // In both lists, the resource that was moved first comes first. Together they never have more than trackedResources
    // entries.
    std::vector<ResourceCacheEntry> inUse, released;
};

} // namespace zelk
