// A caller's resource manager that refuses one request and counts what is in use.

#pragma once

#include "api/values/object.h"
#include "platform/memory.h"

#include <functional>

namespace zelk::test {

// Requests are numbered from 0 in the order they arrive, so setting refused to 2 makes the third
// one fail.
class ScarceMemory : public Object<IZelkResourceManager> {
public:
    HRESULT CreateResource(void*, void*, uint32_t size, ZelkResourceType, ZelkResourceUsage, void** resource) override
    {
        // Runs before the request is counted, so the function can still choose this request as the
        // refused one.
        if (onRequest) onRequest();
        *resource = requests++ == refused ? nullptr : alignedAlloc(size, systemPageSize());
        // A refused request adds nothing, so it needs no release to balance the count.
        inUse += *resource != nullptr;
        return *resource ? S_OK : E_OUTOFMEMORY;
    }
    HRESULT ReleaseResource(void*, void*, void* resource, ZelkResourceType) override
    {
        --inUse;
        alignedFree(resource);
        return S_OK;
    }
    HRESULT CopyResource(void*, void*, void*, ZelkResourceType, void*, ZelkResourceType, uint32_t, bool) override
    {
        return E_NOTIMPL;
    }
    HRESULT GetResourceHostPointer(void*, void*, void*, ZelkResourceType, void**) override { return E_NOTIMPL; }

    // No request has the number -1, so by default none is refused on purpose.
    std::atomic<int> requests = 0, refused = -1, inUse = 0;
    std::function<void()> onRequest;
};

} // namespace zelk::test
