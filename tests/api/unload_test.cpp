// The shared library, loaded and closed while its threads are on their way out.

#include "test_caller.h"

#include <dlfcn.h>
#include <filesystem>
#include <fstream>
#include <future>

namespace zelk::test {
namespace {

class UnloadTest : public testing::Test {
protected:
    void SetUp() override
    {
#ifdef __SANITIZE_THREAD__
        GTEST_SKIP() << "the sanitizer doesn't see how the system takes back the memory of threads that have ended";
#endif
        load();
        EXPECT_EQ(factory->CreateCodec(&codec), S_OK);
        codec->SetCallback(callback.get());
    }

    void load()
    {
        library = dlopen(ZELK_LIBRARY, RTLD_NOW | RTLD_LOCAL);
        const auto make = reinterpret_cast<IZelkFactory* (*)()>(dlsym(library, "CreateCorvantineRawFactoryInstance"));
        factory = make();
    }

    static bool isMapped()
    {
        void* const found = dlopen(ZELK_LIBRARY, RTLD_NOW | RTLD_NOLOAD);
        if (found) dlclose(found);
        return found;
    }
    // By the names that the library gives to its threads.
    static bool hasThreads()
    {
        for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
            std::string name;
            std::ifstream(thread.path() / "comm") >> name;
            if (name.starts_with("zelk-")) return true;
        }
        return false;
    }

    void* library = nullptr;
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
    while (hasThreads()) std::this_thread::yield(); // the preparation's may take a moment longer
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
    while (hasThreads()) std::this_thread::yield();
    load();
    EXPECT_EQ(factory->Release(), 0u);
    dlclose(library);
    EXPECT_FALSE(isMapped());
}

} // namespace
} // namespace zelk::test
