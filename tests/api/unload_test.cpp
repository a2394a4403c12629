// The shared library, loaded and closed while its threads are on their way out.

#include "test_caller.h"

#include <dlfcn.h>
#include <filesystem>
#include <future>

namespace zelk::test {
namespace {

class UnloadTest : public testing::Test {
protected:
    UnloadTest()
    {
        const auto make = reinterpret_cast<IZelkFactory* (*)()>(dlsym(library, "CreateCorvantineRawFactoryInstance"));
        factory = make();
        EXPECT_EQ(factory->CreateCodec(&codec), S_OK);
        codec->SetCallback(callback.get());
    }

    static bool isMapped()
    {
        void* const found = dlopen(ZELK_LIBRARY, RTLD_NOW | RTLD_NOLOAD);
        if (found) dlclose(found);
        return found;
    }
    static ptrdiff_t threadCount() { return std::distance(std::filesystem::directory_iterator("/proc/self/task"), {}); }

    const ptrdiff_t threadsBefore = threadCount();
    void* const library = dlopen(ZELK_LIBRARY, RTLD_NOW | RTLD_LOCAL);
    const Ref<TestCallback> callback = Ref<TestCallback>::take(new TestCallback);
    IZelkFactory* factory = nullptr;
    IZelkCodec* codec = nullptr;
};

TEST_F(UnloadTest, LeavesNoThreadBehind)
{
    EXPECT_EQ(codec->PreparePipeline(code("cpub"), nullptr, nullptr, nullptr), S_OK);
    codec->WaitForJobs();
    EXPECT_EQ(codec->Release(), 0u);
    EXPECT_EQ(factory->Release(), 0u);
    while (threadCount() > threadsBefore) std::this_thread::yield(); // the preparation's may take a moment longer
    dlclose(library);
    EXPECT_FALSE(isMapped());
}

TEST_F(UnloadTest, StaysAsLongAsAThreadNeedsIt)
{
    std::promise<void> called, closed;
    callback->onPrepare = [&](void*, HRESULT) {
        called.set_value();
        closed.get_future().wait();
    };
    EXPECT_EQ(codec->PreparePipeline(code("cpub"), nullptr, nullptr, nullptr), S_OK);
    called.get_future().wait();
    codec->Release(); // the preparation holds the codec, and that the factory
    factory->Release();
    dlclose(library);
    EXPECT_TRUE(isMapped());
    closed.set_value();
    while (threadCount() > threadsBefore) std::this_thread::yield();
}

} // namespace
} // namespace zelk::test
