// Checks that released resources are used again for requests of their kind, and that nothing is freed while it
// is still in use.

#include "api/devices/resource_manager.h"
#include "api/factory.h"
#include "platform/memory.h"

#include <cstring>
#include <gtest/gtest.h>
#include <set>
#include <thread>
#include <vector>

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/asan_interface.h>
#endif

namespace zelk {
namespace {

// Puts the resource manager through creating, releasing, copying and flushing, and judges it by
// the handles and error codes it returns. The base fixture drives a CPU manager without a
// back-end. The derived one replaces it with a Metal manager whose requests end in a fake device,
// which keeps a set of the handles that are still allocated. Tests read this set to tell a
// resource that lies idle in the manager from one that was really freed. A release has to name the
// context and type of the request, so the helpers pass both along.
class ResourceManager : public testing::Test {
protected:
    static constexpr ZelkResourceType host = ZelkResourceTypeHost;
    static constexpr ZelkResourceUsage usage = ZelkResourceUsageHost;

    void* create(uint32_t size, void* context = nullptr)
    {
        void* resource = nullptr;
        EXPECT_EQ(manager->CreateResource(context, nullptr, size, host, usage, &resource), S_OK);
        return resource;
    }
    HRESULT release(void* resource, void* context = nullptr)
    {
        return manager->ReleaseResource(context, nullptr, resource, host);
    }

    Ref<IZelkFactory> factory = Ref<IZelkFactory>::take(ZelkFactory::acquire());
    // The manager is built from the factory, so it is declared after it and, as members go in
    // reverse order, is dropped before it.
    Ref<ZelkResourceManager> manager =
        Ref<ZelkResourceManager>::take(new ZelkResourceManager(ZelkPipelineCpu, nullptr, *factory));
    // Only the addresses matter here: they serve as two distinct contexts.
    int contexts[2];
};

TEST_F(ResourceManager, ReusesTheSameSizeFirstAndUpToATenthMore)
{
    // A tenth more than 1000 is 1100, so this is the largest size that still fits, and 1101 is the
    // smallest that doesn't.
    void* larger = create(1100);
    void* tooLarge = create(1101);
    void* exact = create(1000);
    // The exact one is released last, so getting it back first shows that the size decides and not
    // the order of release.
    for (void* resource : {tooLarge, larger, exact}) EXPECT_EQ(release(resource), S_OK);
    EXPECT_EQ(create(1000), exact);
    EXPECT_EQ(create(1000), larger);
    void* fresh = create(1000);
    EXPECT_NE(fresh, tooLarge);
    for (void* resource : {larger, exact, fresh}) release(resource);
}

#ifdef __SANITIZE_ADDRESS__
// The sanitizer must notice reads behind the end or after the release, although the memory is still there.
TEST_F(ResourceManager, LetsTheSanitizerSeeWhoMayTouchWhat)
{
    const auto page = uint32_t(systemPageSize());
    // Eleven pages are ten and a tenth, the most that a later request for ten may take over.
    auto* const block = static_cast<char*>(create(11 * page));
    EXPECT_FALSE(__asan_address_is_poisoned(block + 10 * page));
    release(block);
    EXPECT_TRUE(__asan_address_is_poisoned(block));
    EXPECT_EQ(create(10 * page), block);
    EXPECT_FALSE(__asan_address_is_poisoned(block + 10 * page - 1));
    // The eleventh page still belongs to the block, but the new owner asked for ten, so the first
    // byte behind them is off limits.
    EXPECT_TRUE(__asan_address_is_poisoned(block + 10 * page));
    release(block);
}
#endif

TEST_F(ResourceManager, KeepsContextsApart)
{
    void* first = create(5000, &contexts[0]);
    // A refused release must leave the resource in use, or the correct one after it would fail
    // too.
    EXPECT_EQ(release(first, &contexts[1]), E_INVALIDARG);
    EXPECT_EQ(release(first, &contexts[0]), S_OK);
    // The first resource is idle and has the right size, but it belongs to the other context.
    void* second = create(5000, &contexts[1]);
    EXPECT_NE(second, first);
    EXPECT_EQ(release(first, &contexts[0]), E_INVALIDARG); // it was already released
    release(second, &contexts[1]);
}

TEST_F(ResourceManager, TracksSixtyFourAndHandsOutMore)
{
    std::vector<void*> resources;
    // Six of these go beyond the 64 that are tracked. They must be served all the same, and their
    // releases must succeed.
    for (int i = 0; i < 70; ++i) resources.push_back(create(4096));
    for (void* resource : resources) EXPECT_EQ(release(resource), S_OK);
    manager->flush();
}

TEST_F(ResourceManager, RefusesWhatItCannotDo)
{
    void* resource = nullptr;
    EXPECT_EQ(manager->CreateResource(nullptr, nullptr, 10, host, usage, nullptr), E_POINTER);
    EXPECT_EQ(manager->CreateResource(nullptr, nullptr, 10, ZelkResourceTypeMetal, usage, &resource), E_INVALIDARG);
    EXPECT_EQ(manager->CreateResource(nullptr, nullptr, 0, host, usage, &resource), E_INVALIDARG);
    EXPECT_EQ(manager->CreateResource(nullptr, nullptr, 10, host, ZelkResourceUsageDevice, &resource), E_OUTOFMEMORY);
    EXPECT_EQ(resource, nullptr);

    // The target starts as zeros, so the text can only get there by the one copy that succeeds.
    // Its 8 bytes include the terminating zero.
    char source[8] = "pixels", target[8] = {};
    const auto copy = [&](ZelkResourceType targetType, uint32_t size, bool asynchronous) {
        return manager->CopyResource(nullptr, nullptr, source, host, target, targetType, size, asynchronous);
    };
    EXPECT_EQ(copy(host, 8, true), E_NOTIMPL);
    EXPECT_EQ(copy(host, 0, false), E_INVALIDARG);
    EXPECT_EQ(copy(ZelkResourceTypeMetal, 8, false), E_NOTIMPL);
    EXPECT_EQ(copy(host, 8, false), S_OK);
    EXPECT_STREQ(target, "pixels");
}

// If the manager rounded this size up to pages in 32 bits, it would allocate nothing.
TEST_F(ResourceManager, TheLargestSizeGetsAllItsBytesOrNone)
{
    void* resource = nullptr;
    const HRESULT result = manager->CreateResource(nullptr, nullptr, 0xFFFFFFFF, host, usage, &resource);
    // Refusing is a correct answer, as a machine may not have 4 GiB to spare.
    if (result != S_OK) return;
    // This is the last of 4294967295 bytes. With pages of 4096 bytes, rounding up in 32 bits would
    // wrap: 0xFFFFFFFF + 0xFFF gives 0xFFE, which is 0 in whole pages.
    static_cast<char*>(resource)[0xFFFFFFFE] = 1;
    release(resource);
}

// A device with room for a limited number of resources. The host sees their memory one page further on.
class Device : public DecoderServices {
public:
    // Reserves one page more than asked, because the bytes start a page behind the handle. The
    // number of live handles is held against the room, and a full device answers with null.
    void* allocateResource(void*, void*, uint64_t size, uint32_t) override
    {
        return resources.size() < room ? *resources.insert(alignedAlloc(size + page, page)).first : nullptr;
    }
    void releaseResource(void*, void*, void* resource) override
    {
        // Erasing yields 0 for a handle that isn't allocated, so a second release fails the test
        // here.
        EXPECT_EQ(resources.erase(resource), 1u);
        alignedFree(resource);
    }
    // Offsets count from the first byte the host sees, so they are added after the step from the
    // handle to its bytes.
    bool copyDeviceToDevice(void*, void*, void* source, uint64_t sourceOffset, void* destination,
        uint64_t destinationOffset, uint64_t size, bool) override
    {
        return copy(bytes(source) + sourceOffset, bytes(destination) + destinationOffset, size);
    }
    bool copyHostToDevice(
        void*, void*, const void* source, uint64_t size, void* destination, uint64_t offset, bool) override
    {
        return copy(source, bytes(destination) + offset, size);
    }
    bool copyDeviceToHost(void*, void*, void* source, uint64_t offset, void* destination, uint64_t size, bool) override
    {
        return copy(bytes(source) + offset, destination, size);
    }
    void* getResourceHostPointer(void* resource) override { return bytes(resource); }

    void reserved5() override {}
    DecoderDeviceList* getDeviceList(uint32_t, uint32_t) override { return nullptr; }
    void* reserved7() override { return nullptr; }
    void* reserved8() override { return nullptr; }
    void* reserved9() override { return nullptr; }
    void* reserved13() override { return nullptr; }
    void reserved14() override {}
    void* mapResource(void*, void*, void*, uint64_t, uint64_t, uint32_t) override { return nullptr; }
    void unmapResource(void*, void*, void*, void*, uint32_t) override {}
    void reserved18() override {}
    uint32_t getPreferredTextureFormat() override { return 0; }
    TextureResource* createTextureResource(void*, void*, uint32_t, uint32_t, uint32_t) override { return nullptr; }
    DecoderPipeline* createDecodePipeline() override { return nullptr; }

    size_t room = 1000;
    std::set<void*> resources;
    const uint64_t page = systemPageSize();

private:
    // As the two addresses differ, code that takes a handle for a pointer to the bytes shows up in
    // the tests.
    char* bytes(void* resource) const { return static_cast<char*>(resource) + page; }
    static bool copy(const void* source, void* destination, uint64_t size)
    {
        std::memcpy(destination, source, size);
        return true;
    }
};

class DeviceResources : public ResourceManager {
protected:
    static constexpr ZelkResourceType device = ZelkResourceTypeMetal;

    DeviceResources()
    {
        // Replaces the manager of the base fixture. The device is a member and thus complete when
        // this body runs, so its address can be handed over.
        manager = Ref<ZelkResourceManager>::take(new ZelkResourceManager(ZelkPipelineMetal, &services, *factory));
    }
    ~DeviceResources() override
    {
        // The base class owns the manager and would drop it only after the device is gone.
        // Dropping it here lets it free what it still keeps while the device exists.
        manager = nullptr;
        EXPECT_TRUE(services.resources.empty());
    }

    void* createOnDevice(uint32_t size = 4096, ZelkResourceUsage kind = ZelkResourceUsageDevice)
    {
        void* resource = nullptr;
        const HRESULT result = manager->CreateResource(nullptr, nullptr, size, device, kind, &resource);
        // A null handle has to come with E_OUTOFMEMORY and a real one with S_OK, so callers can
        // test for null alone.
        EXPECT_EQ(result, resource ? S_OK : E_OUTOFMEMORY);
        return resource;
    }
    HRESULT releaseOnDevice(void* resource) { return manager->ReleaseResource(nullptr, nullptr, resource, device); }

    Device services;
};

TEST_F(DeviceResources, TravelThroughTheBackEnd)
{
    const auto page = uint32_t(services.page);
    char* const source = static_cast<char*>(create(page));
    char* const target = static_cast<char*>(create(page));
    void* const first = createOnDevice(page);
    void* const second = createOnDevice(page);
    std::memset(source, 7, page);
    const auto copy = [&](void* from, ZelkResourceType fromType, void* to, ZelkResourceType toType, uint32_t size) {
        return manager->CopyResource(nullptr, nullptr, from, fromType, to, toType, size, false);
    };
    EXPECT_EQ(copy(source, host, first, device, page), S_OK);
    EXPECT_EQ(copy(first, device, second, device, page), S_OK);
    EXPECT_EQ(copy(second, device, target, host, page), S_OK);
    EXPECT_EQ(std::memcmp(source, target, page), 0);
    EXPECT_EQ(copy(source, host, first, device, page - 1), E_INVALIDARG); // only whole pages go to a device
    EXPECT_EQ(copy(first, ZelkResourceTypeCuda, second, ZelkResourceTypeCuda, page), E_INVALIDARG);

    const auto hostPointer = [&](void* resource, ZelkResourceType type) {
        void* pointer = nullptr;
        EXPECT_EQ(manager->GetResourceHostPointer(nullptr, nullptr, resource, type, &pointer), S_OK);
        return pointer;
    };
    EXPECT_EQ(hostPointer(first, device), static_cast<char*>(first) + page);
    EXPECT_EQ(hostPointer(source, host), source); // the back-end doesn't know this resource

    // With the wrong type, each of them would be freed in the wrong way.
    EXPECT_EQ(release(first), E_INVALIDARG);
    EXPECT_EQ(releaseOnDevice(source), E_INVALIDARG);
    // The refused releases must not have changed anything, so the right type still works.
    for (void* resource : {first, second}) EXPECT_EQ(releaseOnDevice(resource), S_OK);
    for (void* resource : {source, target}) EXPECT_EQ(release(resource), S_OK);
}

TEST_F(DeviceResources, MayHaveEqualHandlesInTwoContexts)
{
    // Gives every allocation the same handle, its own address, and counts each release in the
    // integer that the context points to.
    struct NumberingDevice final : Device {
        void* allocateResource(void*, void*, uint64_t, uint32_t) override { return this; }
        void releaseResource(void* context, void*, void*) override { ++*static_cast<int*>(context); }
    } numbering;
    const auto other = Ref<ZelkResourceManager>::take(new ZelkResourceManager(ZelkPipelineMetal, &numbering, *factory));
    // Each counter is also a context. They go out of scope before the manager does, so the flush
    // below has to free the resources while they exist.
    int freed[2] = {};
    void* handle = nullptr;
    for (int& context : freed)
        other->CreateResource(&context, nullptr, 9, ZelkResourceTypeMetal, ZelkResourceUsageDevice, &handle);
    for (int* context : {&freed[1], &freed[0]}) {
        EXPECT_EQ(other->ReleaseResource(context, nullptr, handle, ZelkResourceTypeMetal), S_OK);
        // In the first round, the equal handle of the other context is still in use, and this call
        // must not release that one.
        EXPECT_EQ(other->ReleaseResource(context, nullptr, handle, ZelkResourceTypeMetal), E_INVALIDARG);
    }
    other->flush();
    EXPECT_EQ(freed[0], 1);
    EXPECT_EQ(freed[1], 1);
}

TEST_F(DeviceResources, MakeRoomForEachOther)
{
    services.room = 3;
    std::vector<void*> resources;
    for (int i = 0; i < 3; ++i) resources.push_back(createOnDevice());
    EXPECT_EQ(createOnDevice(), nullptr);
    EXPECT_EQ(releaseOnDevice(resources[1]), S_OK);
    EXPECT_EQ(releaseOnDevice(resources[0]), S_OK);
    // The usage differs, so neither idle resource can serve this request, and the device is full
    // until one of them is freed.
    void* const other = createOnDevice(4096, ZelkResourceUsageHostToDevice);
    EXPECT_NE(other, nullptr);
    EXPECT_EQ(createOnDevice(), resources[0]); // the device had to free the one that was released first
    for (void* resource : {resources[0], resources[2], other}) EXPECT_EQ(releaseOnDevice(resource), S_OK);
}

TEST_F(DeviceResources, AreKeptForThreeSeconds)
{
    void* const old = createOnDevice();
    void* const inUse = createOnDevice();
    EXPECT_EQ(releaseOnDevice(old), S_OK);
    std::this_thread::sleep_for(std::chrono::milliseconds(3010));
    // Time alone frees nothing: the old one is past its three seconds, but stays until the manager
    // is called again.
    EXPECT_EQ(services.resources.size(), 2u);
    // A resource of 4096 bytes can't serve 100000, so the old one isn't reused here and has to
    // vanish because of its age.
    void* const large = createOnDevice(100000);
    EXPECT_EQ(services.resources, (std::set<void*>{inUse, large}));
    for (void* resource : {inUse, large}) EXPECT_EQ(releaseOnDevice(resource), S_OK);
    manager->flush();
    EXPECT_TRUE(services.resources.empty());
}

TEST_F(DeviceResources, AreThoseOfOnePictureWhenNoneIsInUse)
{
    std::vector<void*> resources;
    for (int i = 0; i < 4; ++i) resources.push_back(createOnDevice(40'000'000));
    std::vector<size_t> left;
    for (void* resource : resources) {
        EXPECT_EQ(releaseOnDevice(resource), S_OK);
        left.push_back(services.resources.size());
    }
    // Two idle resources, 80000000 bytes together, are kept. A third would make it 120000000, so
    // one is freed at the third release and another at the fourth.
    EXPECT_EQ(left, (std::vector<size_t>{4, 4, 3, 2}));
}

TEST_F(DeviceResources, BeyondTheTrackedOnesAreFreedAtOnce)
{
    std::vector<void*> resources;
    // The first 64 are tracked, which leaves numbers 64 and 65 untracked.
    for (int i = 0; i < 66; ++i) resources.push_back(createOnDevice());
    EXPECT_EQ(releaseOnDevice(resources[65]), S_OK);
    EXPECT_EQ(services.resources.size(), 65u);
    EXPECT_EQ(releaseOnDevice(resources[0]), S_OK);
    EXPECT_EQ(services.resources.size(), 65u);
    // Among these only number 64 is untracked, so the count drops by one, from 65 to 64.
    for (int i = 1; i < 65; ++i) EXPECT_EQ(releaseOnDevice(resources[i]), S_OK);
    EXPECT_EQ(services.resources.size(), 64u);
    // No idle resource is large enough, so a new one is made while all 64 places are taken. After
    // its release the count is 64 again.
    EXPECT_EQ(releaseOnDevice(createOnDevice(100000)), S_OK);
    EXPECT_EQ(services.resources.size(), 64u);
}

} // namespace
} // namespace zelk
