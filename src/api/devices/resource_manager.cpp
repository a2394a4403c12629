/*
 * Hands out memory of the host or of a back-end, and keeps released resources for a while so that
 * later requests of the same kind can take them. CreateResource() searches the released list first
 * and then allocates, giving up cached entries one by one while memory is short. ReleaseResource()
 * moves an entry to the end of the released list, which is therefore sorted by age, and then trims
 * that list from its front. One mutex guards both lists.
 */
#include "api/devices/resource_manager.h"

#include "api/devices/pipeline_devices.h"
#include "platform/memory.h"

#include <algorithm>
#include <cstring>
#include <numeric>

namespace zelk {
namespace {

// The limit is for both lists together. A resource that finds the in-use list full is handed out
// untracked and is freed on release instead of being cached.
constexpr size_t trackedResources = 64;
// No timer watches this. Entries that are too old go during a later search of the cache.
constexpr std::chrono::seconds reuseTime{3};

// Developing a picture takes this many buffers, so we always keep as many for the next one.
constexpr size_t buffersOfPicture = 2;

// Beyond those, we keep more than this only while as much is in use.
constexpr uint64_t idleBytes = 48'000'000;

} // namespace

ZelkResourceManager::ZelkResourceManager(
    ZelkPipeline pipeline, DecoderServices* services, IZelkFactory& factory, IZelkPipelineDevice* device)
    : pipelineType(resourceTypeOfPipeline(pipeline)), services(services), factory(&factory), device(device)
{
    // Each list can hold the full limit, so adding an entry never has to allocate memory under the
    // lock.
    inUse.reserve(trackedResources);
    released.reserve(trackedResources);
}

ZelkResourceManager::~ZelkResourceManager()
{
    flush();
}

HRESULT ZelkResourceManager::CreateResource(
    void* context, void* commandQueue, uint32_t size, ZelkResourceType type, ZelkResourceUsage usage, void** resource)
{
    if (!resource) return E_POINTER;
    if (!accepts(type) || size == 0) return E_INVALIDARG;
    const Kind kind{context, commandQueue, type, usage};
    // The mutex is held inside the helpers but not during allocate(), so a slow allocation doesn't
    // block other threads. The lists may change in between, which is why trackInUse() checks the
    // limits afresh.
    void* made = takeCached(kind, size);
    if (!made) {
        do {
            // Each failure costs the oldest cached resource and leads to another try, until the
            // released list is empty.
            made = allocate(kind, size);
        } while (!made && evictOldest());
        if (!made) return E_OUTOFMEMORY;
        trackInUse({kind, made, size, std::chrono::steady_clock::now()});
    }
    *resource = made;
    return S_OK;
}

void* ZelkResourceManager::allocate(const Kind& kind, uint32_t size)
{
    if (kind.type != ZelkResourceTypeHost) {
        return services ? services->allocateResource(kind.context, kind.commandQueue, size, kind.usage) : nullptr;
    }
    if (kind.usage != ZelkResourceUsageHost) return nullptr;
    // Host blocks start on a page and fill whole pages, since limitAccess() is later given their
    // sizes in whole pages.
    return alignedAlloc(inWholePages(size), systemPageSize());
}

// Returns a resource of the same size, or else the oldest one that is at most a tenth larger.
void* ZelkResourceManager::takeCached(const Kind& kind, uint32_t size)
{
    const std::lock_guard lock(mutex);
    // The two lists never hold more than the limit together, so the released one is empty here and
    // there is nothing to find.
    if (inUse.size() == trackedResources) return nullptr;
    // A request for 1000 bytes accepts up to 1100. An entry of 1080 will do, one of 1150 won't,
    // and one of exactly 1000 wins even if it comes later.
    const float largest = float(size) * 1.1f;
    auto found = released.end();
    for (auto entry = released.begin(); entry != released.end(); ++entry) {
        if (entry->kind != kind) continue;
        if (entry->size == size) {
            found = entry;
            break;
        }
        // Only the first larger entry is kept, which is the oldest. The loop still goes on, in
        // case an exact one follows.
        if (found == released.end() && entry->size > size && entry->size <= uint64_t(largest)) {
            found = entry;
        }
    }
    // The clean-up comes after the search, so a fitting entry is reused even when its time is
    // over. It can stop at the first young entry because the list is sorted by age.
    const auto now = std::chrono::steady_clock::now();
    void* resource = nullptr;
    if (found != released.end()) {
        resource = found->resource;
        // The entry keeps its full size although less was asked for, so that the release can pass
        // the whole length again.
        if (kind.type == ZelkResourceTypeHost) limitAccess(resource, inWholePages(size), inWholePages(found->size));
        found->moved = now;
        inUse.push_back(*found);
        released.erase(found);
    }
    while (!released.empty() && now - released.front().moved >= reuseTime) freeOldest();
    return resource;
}

void ZelkResourceManager::trackInUse(const ResourceCacheEntry& entry)
{
    const std::lock_guard lock(mutex);
    if (inUse.size() == trackedResources) return;
    // The in-use list isn't full here, so the released one has at least one entry to free.
    if (inUse.size() + released.size() == trackedResources) freeOldest();
    inUse.push_back(entry);
}

bool ZelkResourceManager::evictOldest()
{
    const std::lock_guard lock(mutex);
    // False ends the retries in CreateResource().
    if (released.empty()) return false;
    freeOldest();
    return true;
}

void ZelkResourceManager::freeOldest()
{
    // Call this with the mutex locked and the list not empty. The entry is copied because erasing
    // destroys it before its resource is freed.
    const ResourceCacheEntry entry = released.front();
    released.erase(released.begin());
    freeResource(entry.kind, entry.resource);
}

bool ZelkResourceManager::freeResource(const Kind& kind, void* resource)
{
    if (kind.type == ZelkResourceTypeHost) {
        alignedFree(resource);
    } else if (services) {
        services->releaseResource(kind.context, kind.commandQueue, resource);
    } else {
        // A back-end resource can't be freed without services, which ReleaseResource() reports as
        // E_UNEXPECTED.
        return false;
    }
    return true;
}

HRESULT ZelkResourceManager::ReleaseResource(void* context, void* commandQueue, void* resource, ZelkResourceType type)
{
    if (!resource) return S_OK;
    if (!accepts(type)) return E_INVALIDARG;
    {
        const std::lock_guard lock(mutex);
        const auto found = std::ranges::find_if(inUse, [&](const ResourceCacheEntry& entry) {
            // The caller doesn't name the usage on release, so the entry's own is filled in and
            // only the handles and the type are compared.
            return entry.resource == resource && entry.kind == Kind{context, commandQueue, type, entry.kind.usage};
        });
        if (found != inUse.end()) {
            if (type == ZelkResourceTypeHost) limitAccess(resource, 0, inWholePages(found->size));
            // From here on, this is the time of release, from which the reuse time counts.
            found->moved = std::chrono::steady_clock::now();
            released.push_back(*found);
            inUse.erase(found);
            // With 10 MB in use, three released buffers of 20 MB exceed the 48 MB, so the oldest
            // goes and the last two stay. With 70 MB in use, all three would stay.
            while (released.size() > buffersOfPicture && totalSize(released) > std::max(totalSize(inUse), idleBytes))
                freeOldest();
            return S_OK;
        }
        // The caller has released it twice, or with other handles than it was made with.
        for (const auto* list : {&inUse, &released}) {
            if (std::ranges::count(*list, resource, &ResourceCacheEntry::resource)) return E_INVALIDARG;
        }
    }
    // Only a resource in neither list gets here, such as one made while the in-use list was full.
    // The usage is left empty because freeResource() doesn't read it.
    return freeResource({context, commandQueue, type, {}}, resource) ? S_OK : E_UNEXPECTED;
}

uint64_t ZelkResourceManager::totalSize(const std::vector<ResourceCacheEntry>& entries)
{
    // The sum starts as 64 bits, since a few 32-bit sizes together could overflow 32 bits.
    return std::accumulate(entries.begin(), entries.end(), uint64_t{0},
        [](uint64_t sum, const ResourceCacheEntry& entry) { return sum + entry.size; });
}

HRESULT ZelkResourceManager::CopyResource(void* context, void* commandQueue, void* source, ZelkResourceType sourceType,
    void* destination, ZelkResourceType destinationType, uint32_t size, bool asynchronous)
{
    if (!source || !destination) return E_POINTER;
    if (size == 0 || !accepts(sourceType)) return E_INVALIDARG;
    const bool fromHost = sourceType == ZelkResourceTypeHost;
    const bool wait = !asynchronous;
    bool copied = false;
    if (sourceType == destinationType) {
        if (fromHost) {
            // Between two host blocks the copy is done on the spot, so an asynchronous one is
            // refused rather than silently made to wait.
            if (asynchronous) return E_NOTIMPL;
            std::memcpy(destination, source, size);
            return S_OK;
        }
        copied = services && services->copyDeviceToDevice(context, commandQueue, source, 0, destination, 0, size, wait);
    } else {
        if (pipelineType == ZelkResourceTypeHost) return E_NOTIMPL;
        // Copies between host and device take whole pages only. With pages of 4096 bytes, 8192
        // passes and 6000 is refused.
        if (size % systemPageSize() != 0) return E_INVALIDARG;
        copied = services &&
                 (fromHost ? services->copyHostToDevice(context, commandQueue, source, size, destination, 0, wait)
                           : services->copyDeviceToHost(context, commandQueue, source, 0, destination, size, wait));
    }
    return copied ? S_OK : E_FAIL;
}

HRESULT ZelkResourceManager::GetResourceHostPointer(void*, void*, void* resource, ZelkResourceType type, void** pointer)
{
    if (!resource || !pointer) return E_POINTER;
    if (!accepts(type)) return E_INVALIDARG;
    if (type == ZelkResourceTypeHost) {
        *pointer = resource;
    } else if (services) {
        *pointer = services->getResourceHostPointer(resource);
    } else {
        return E_FAIL;
    }
    return S_OK;
}

void ZelkResourceManager::flush()
{
    // Resources in use aren't touched. They can still be released afterwards and are then cached
    // as usual.
    const std::lock_guard lock(mutex);
    while (!released.empty()) freeOldest();
}

} // namespace zelk
