// What comes back is reused for requests of its kind, and nothing is freed that somebody still holds.

#include "api/factory.h"
#include "api/resource_manager.h"
#include "platform/memory.h"

#include <gtest/gtest.h>
#include <thread>
#include <vector>

namespace zelk {
namespace {

// Gets host memory from a ZelkResourceManager, gives it back, and compares addresses to see which
// blocks are reused. The helper create expects success, while release returns the result for the
// test to judge. Each test has a manager of its own, so no blocks are left over from another test.
class ResourceManager : public testing::Test {
protected:
    static constexpr uint32_t host = code("cpub"), usage = code("rcwc");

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
    // Declared after the factory it is built with, so it is destroyed first.
    Ref<ZelkResourceManager> manager =
        Ref<ZelkResourceManager>::take(new ZelkResourceManager(code("cpub"), nullptr, *factory));
    // Only the addresses are used, as two contexts that differ.
    int contexts[2];
};

TEST_F(ResourceManager, ReusesTheSameSizeFirstAndUpToATenthMore)
{
    // For a request of 1000 bytes the limit is 1100, so one block just fits and the other is a
    // byte too large. The exact block is returned last but must be reused first.
    void* larger = create(1100);
    void* tooLarge = create(1101);
    void* exact = create(1000);
    for (void* resource : {tooLarge, larger, exact}) EXPECT_EQ(release(resource), S_OK);
    EXPECT_EQ(create(1000), exact);
    EXPECT_EQ(create(1000), larger);
    void* fresh = create(1000);
    EXPECT_NE(fresh, tooLarge);
    // The block of 1101 bytes is left out, because it was already given back and not handed out
    // again.
    for (void* resource : {larger, exact, fresh}) release(resource);
}

TEST_F(ResourceManager, KeepsContextsApart)
{
    void* first = create(5000, &contexts[0]);
    // A release with the wrong context must leave the block in use, so the correct one still
    // succeeds afterwards.
    EXPECT_EQ(release(first, &contexts[1]), E_INVALIDARG);
    EXPECT_EQ(release(first, &contexts[0]), S_OK);
    void* second = create(5000, &contexts[1]);
    EXPECT_NE(second, first);
    EXPECT_EQ(release(first, &contexts[0]), E_INVALIDARG); // a second time
    release(second, &contexts[1]);
}

TEST_F(ResourceManager, TracksSixtyFourAndHandsOutMore)
{
    std::vector<void*> resources;
    // Six more than the 64 of the test's name; these too must be handed out and accepted back.
    for (int i = 0; i < 70; ++i) resources.push_back(create(4096));
    for (void* resource : resources) EXPECT_EQ(release(resource), S_OK);
    manager->flush();
}

TEST_F(ResourceManager, RefusesWhatItCannotDo)
{
    void* resource = nullptr;
    EXPECT_EQ(manager->CreateResource(nullptr, nullptr, 10, host, usage, nullptr), E_POINTER);
    EXPECT_EQ(manager->CreateResource(nullptr, nullptr, 10, code("metb"), usage, &resource), E_INVALIDARG);
    EXPECT_EQ(manager->CreateResource(nullptr, nullptr, 0, host, usage, &resource), E_INVALIDARG);
    // An unsuitable usage gives E_OUTOFMEMORY, unlike the wrong type above.
    EXPECT_EQ(manager->CreateResource(nullptr, nullptr, 10, host, code("rgwg"), &resource), E_OUTOFMEMORY);
    EXPECT_EQ(resource, nullptr);

    char source[8] = "pixels", target[8] = {};
    const auto copy = [&](uint32_t targetType, uint32_t size, bool asynchronous) {
        return manager->CopyResource(nullptr, nullptr, source, host, target, targetType, size, asynchronous);
    };
    EXPECT_EQ(copy(host, 8, true), E_NOTIMPL);
    EXPECT_EQ(copy(host, 0, false), E_INVALIDARG);
    EXPECT_EQ(copy(code("metb"), 8, false), E_NOTIMPL);
    EXPECT_EQ(copy(host, 8, false), S_OK);
    EXPECT_STREQ(target, "pixels");
}

// Rounding up to pages in 32 bits would give a block of no size.
TEST_F(ResourceManager, TheLargestSizeGetsAllItsBytesOrNone)
{
    void* resource = nullptr;
    const HRESULT result = manager->CreateResource(nullptr, nullptr, 0xFFFFFFFF, host, usage, &resource);
    // A refusal is a valid outcome. Otherwise the write to the last byte, at size minus one, shows
    // that the block has its full length.
    if (result != S_OK) return;
    static_cast<char*>(resource)[0xFFFFFFFE] = 1;
    release(resource);
}

} // namespace
} // namespace zelk
