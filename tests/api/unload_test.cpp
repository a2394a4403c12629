// The shared library, closed while its threads are on their way out.

#include "test_caller.h"

#include <dlfcn.h>
#include <future>

namespace zelk::test {
namespace {

// Loads the library at run time, since one that the program is linked to would stay mapped after
// dlclose.
class UnloadTest : public testing::Test {
protected:
    void SetUp() override
    {
#ifdef __SANITIZE_THREAD__
        GTEST_SKIP() << "the sanitizer doesn't see how the system takes back the memory of threads that have ended";
#endif
        library = dlopen(ZELK_LIBRARY, RTLD_NOW | RTLD_LOCAL);
        // Looked up by name, so that the factory comes from the library loaded here.
        const auto make = reinterpret_cast<IZelkFactory* (*)()>(dlsym(library, "CreateCorvantineRawFactoryInstance"));
        factory = make();
        EXPECT_EQ(factory->CreateCodec(&codec), S_OK);
        codec->SetCallback(callback.get());
    }

    static bool isMapped()
    {
        // RTLD_NOLOAD finds the library only if it is already loaded, but counts as another
        // opening, which dlclose has to undo.
        void* const found = dlopen(ZELK_LIBRARY, RTLD_NOW | RTLD_NOLOAD);
        if (found) dlclose(found);
        return found;
    }

    const Ref<TestCallback> callback = Ref<TestCallback>::take(new TestCallback);
    void* library = nullptr;
    IZelkFactory* factory = nullptr;
    IZelkCodec* codec = nullptr;
};

TEST_F(UnloadTest, GoesOnceItsThreadsHaveGone)
{
    EXPECT_EQ(codec->PreparePipeline(code("cpub"), nullptr, nullptr, nullptr), S_OK);
    codec->WaitForJobs();
    // Counts of zero show that nothing else holds the codec or the factory before the library is
    // closed.
    EXPECT_EQ(codec->Release(), 0u);
    EXPECT_EQ(factory->Release(), 0u);
    dlclose(library);
    while (isMapped()) std::this_thread::yield(); // the preparation's thread may take a moment longer
}

TEST_F(UnloadTest, StaysAsLongAsAThreadNeedsIt)
{
    // The first promise tells the test that the callback is running, and the second keeps it there
    // until the library has been closed.
    std::promise<void> called, closed;
    callback->onPrepare = [&](void*, HRESULT) {
        called.set_value();
        closed.get_future().wait();
    };
    EXPECT_EQ(codec->PreparePipeline(code("cpub"), nullptr, nullptr, nullptr), S_OK);
    // Without this wait, everything might be released before the thread gets to the callback.
    called.get_future().wait();
    codec->Release(); // the preparation holds the codec, and that the factory
    factory->Release();
    dlclose(library);
    EXPECT_TRUE(isMapped());
    // Lets the callback return, after which the thread can end and the library can go.
    closed.set_value();
    while (isMapped()) std::this_thread::yield();
}

} // namespace
} // namespace zelk::test
