// Loads the shared library at run time, as a host does. This program links neither the library nor anything that the
// library needs, so all of that must be gone when the library is closed.

#include "helpers.h"
#include "temporary_folder.h"
#include "thread_count.h"

#include <dlfcn.h>
#include <filesystem>
#include <functional>
#include <future>
#include <gtest/gtest.h>
#include <sched.h>
#include <thread>

// This host exports a function with the name of one of the library's.
SAFEARRAY* SafeArrayCreate(uint32_t, uint32_t, const SafeArrayBound*)
{
    // A call of the library that landed here would get no array, so
    // CallsItsOwnFunctionsWhateverTheHostExports would miss the two elements it expects.
    return nullptr;
}

namespace {

size_t fileCount()
{
    // The iterator's own descriptor for the folder is counted too. That adds the same to each
    // count, so only differences between counts mean something.
    return size_t(std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {}));
}

// Forwards the results that a test cares about to functions the test sets. The callbacks may come
// on threads of the library, so tests wait for the jobs or use promises before they look at what
// was written.
struct Caller final : Callback {
    void ReadComplete(IZelkJob*, HRESULT result, IZelkFrame* frame) override
    {
        // A failed read is dropped here, so onRead may rely on its frame. It has no default and
        // must be set before a read succeeds.
        if (result == S_OK) onRead(frame);
    }
    void ProcessComplete(IZelkJob*, HRESULT result, IZelkProcessedImage*) override { images += result == S_OK; }
    void PreparePipelineComplete(void*, HRESULT) override { onPrepare(); }

    std::function<void(IZelkFrame*)> onRead;
    std::function<void()> onPrepare = [] {};
    int images = 0;
};

// Holds the library handle and the objects made from it. Their code lies in the library, so a test
// must reset them before it calls dlclose. A test that ends early leaves the library open, and the
// members can still be released.
class LoadingTest : public testing::Test {
protected:
    // RTLD_NOW makes an unresolved symbol fail here and not at some later call. RTLD_LOCAL keeps
    // the library's symbols from serving other libraries that are loaded later.
    void load(const char* path = ZELK_LIBRARY) { library = dlopen(path, RTLD_NOW | RTLD_LOCAL); }

    template <class Function>
    Function* find(const char* name)
    {
        return reinterpret_cast<Function*>(dlsym(library, name));
    }
// decltype doesn't evaluate its operand, so this takes the type from the header without making the
// linker look for the function.
#define FIND(function) find<decltype(function)>(#function)

    void makeCodec()
    {
        factory.reset(FIND(CreateCorvantineRawFactoryInstance)());
        check(factory->CreateCodec(into(codec)), "CreateCodec");
        check(codec->SetCallback(&caller), "SetCallback");
    }

    Owned<IZelkClip> openClip()
    {
        const CFStringRef path =
            FIND(CFStringCreateWithCString)(nullptr, ZELK_TEST_DATA "/variant0.zelk", kCFStringEncodingUTF8);
        Owned<IZelkClip> clip;
        check(codec->OpenClip(path, into(clip)), "OpenClip");
        // The string was made by the library's own function, so it also goes back through the
        // library.
        FIND(CFRelease)(path);
        return clip;
    }

    // RTLD_NOLOAD gives a handle only when the library is already loaded. That handle counts as a
    // further reference, so without the dlclose the check itself would keep the library mapped.
    static bool isMapped()
    {
        void* const found = dlopen(ZELK_LIBRARY, RTLD_NOW | RTLD_NOLOAD);
        if (found) dlclose(found);
        return found;
    }

    void* library = nullptr;
    Caller caller;
    Owned<IZelkFactory> factory;
    Owned<IZelkCodec> codec;
};

// Fits onRead, so it can submit from inside the read callback. The job's handle goes when this
// returns, perhaps before the job has run.
void develop(IZelkFrame* frame)
{
    Owned<IZelkJob> job;
    check(frame->CreateDecodeAndProcessJob(nullptr, nullptr, into(job)), "CreateDecodeAndProcessJob");
    check(job->Submit(), "Submit");
}

void read(IZelkClip& clip)
{
    Owned<IZelkJob> job;
    check(clip.CreateReadJob(0, into(job)), "CreateReadJob");
    check(job->Submit(), "Submit");
}

TEST_F(LoadingTest, StartsAndOpensNothingByItself)
{
    const size_t threads = threadCountAtRest(), files = fileCount();
    load();
    // Without this, a library that failed to load would pass the checks below, because it would
    // start and open nothing.
    ASSERT_TRUE(isMapped());
    EXPECT_EQ(threadCount(), threads);
    EXPECT_EQ(fileCount(), files);
    dlclose(library);
    EXPECT_FALSE(isMapped());
}

// Each round loads, uses and unloads the library while one thread that has called into it lives
// on. Whatever the library left for that thread's end would show as a library that stays mapped.
TEST_F(LoadingTest, LeavesNoThreadBehindHoweverOftenItIsUsed)
{
    const size_t threads = threadCountAtRest(), files = fileCount();
    for (int i = 1; i <= 5; ++i) {
        load();
        makeCodec();
        Owned<IZelkClip> clip = openClip();
        Owned<IZelkFrame> kept;
        caller.onRead = [&](IZelkFrame* frame) {
            develop(frame);
            // The frame must outlive its callback because another thread develops it below.
            kept = keep(frame);
        };
        read(*clip);
        // Waits for the read and for the job submitted in its callback, so kept is set before the
        // other thread uses it.
        codec->WaitForJobs();

        // A thread of the host submits a job and lives on.
        std::promise<void> submitted, closed;
        std::thread other([&] {
            develop(kept.get());
            submitted.set_value();
            closed.get_future().wait();
        });
        submitted.get_future().wait();
        codec->WaitForJobs();
        kept.reset();
        clip.reset();
        codec.reset();
        factory.reset();
        // The caller lives through all rounds, and each round develops twice, once in the callback
        // and once on the other thread. After round 3 there are 6 images.
        EXPECT_EQ(caller.images, 2 * i);
        // The one extra thread is the host's own, which still waits for closed.
        EXPECT_EQ(threadCountOnce(threads + 1), threads + 1);
        EXPECT_EQ(fileCount(), files);
        dlclose(library);
        EXPECT_FALSE(isMapped());
        // Only now may the thread end, since the point was to unload the library during its life.
        closed.set_value();
        other.join();
    }
}

TEST_F(LoadingTest, CallsItsOwnFunctionsWhateverTheHostExports)
{
    load();
    makeCodec();
    Owned<IZelkClip> clip = openClip();
    VARIANT sensorRate{};
    caller.onRead = [&](IZelkFrame* frame) {
        const CFStringRef key = FIND(CFStringCreateWithCString)(nullptr, "sensor_rate", kCFStringEncodingUTF8);
        EXPECT_EQ(frame->GetMetadata(key, &sensorRate), S_OK);
        FIND(CFRelease)(key);
    };
    read(*clip);
    codec->WaitForJobs();
    // Stops here if the value is no array, because the next line reads the array member of the
    // union.
    ASSERT_EQ(sensorRate.vt, VariantTypeSafeArray);
    EXPECT_EQ(sensorRate.value.array->elementCount, 2u);
    // The array belongs to the library's allocator, so it must be cleared before dlclose.
    EXPECT_EQ(FIND(VariantClear)(&sensorRate), S_OK);
    clip.reset();
    codec.reset();
    factory.reset();
    dlclose(library);
}

// The working directory may be a camera card, so nothing from there may run. The loader knows the library by a relative
// path, which no longer leads to it from here.
TEST_F(LoadingTest, RunsNoCodeFromTheWorkingDirectory)
{
    namespace fs = std::filesystem;
    const zelk::test::TemporaryFolder card;
    // Puts a back end that could be loaded into each folder where a search relative to the working
    // directory might look.
    for (const char* folder : {".", "CorvantineRawAPI", "CorvantineRawAPI.framework/Libraries"}) {
        fs::create_directories(card / folder);
        fs::copy(ZELK_BACK_END_FOLDER "/DecoderMetal", card / folder);
    }
    const fs::path start = fs::current_path(), path = ZELK_LIBRARY;
    // Only from the library's own folder does the path with "./" lead to it. The move to the card
    // comes after loading.
    fs::current_path(path.parent_path());
    load(("./" + path.filename().string()).c_str());
    fs::current_path(card / ".");
    factory.reset(FIND(CreateCorvantineRawFactoryInstance)());
    Owned<IZelkPipelineIterator> pipelines;
    check(factory->CreatePipelineIterator(0, into(pipelines)), "CreatePipelineIterator");
    EXPECT_EQ(pipelines->Next(), S_FALSE); // there is only the processor
    pipelines.reset();
    factory.reset();
    dlclose(library);
    // The working directory belongs to the whole process, so later tests need the old one, and the
    // card's folder is removed after this.
    fs::current_path(start);
}

TEST_F(LoadingTest, GoesOnceAPreparationHasEnded)
{
    load();
    makeCodec();
    EXPECT_EQ(codec->PreparePipeline(ZelkPipelineCpu, nullptr, nullptr, nullptr), S_OK);
    codec->WaitForJobs();
    // A count of zero shows that the ended preparation holds no reference to the codec any more.
    // The codec goes first, as it holds the factory.
    EXPECT_EQ(codec.release()->Release(), 0u);
    EXPECT_EQ(factory.release()->Release(), 0u);
    dlclose(library);
    while (isMapped()) std::this_thread::yield(); // the thread of the preparation may still be ending
}

// The first round blocks a thread in the callback of a preparation, the second in that of a read.
// Both times the host gives up everything meanwhile, and the code that the callback returns to
// must still be there.
TEST_F(LoadingTest, StaysAsLongAsAThreadNeedsIt)
{
    for (const bool prepares : {true, false}) {
        std::promise<void> called, closed;
        caller.onPrepare = [&] {
            called.set_value();
            closed.get_future().wait();
        };
        caller.onRead = [&](IZelkFrame*) { caller.onPrepare(); };
        load();
        makeCodec();
        if (prepares) {
            EXPECT_EQ(codec->PreparePipeline(ZelkPipelineCpu, nullptr, nullptr, nullptr), S_OK);
        } else {
            read(*openClip());
        }
        // From here on a thread is known to be inside the callback, so the releases below can't
        // come too early.
        called.get_future().wait();
        codec.reset(); // the preparation or the job keeps the codec, which keeps the factory
        factory.reset();
        dlclose(library);
        EXPECT_TRUE(isMapped());
        // Lets the callback return. The loop that follows then shows that the library goes after
        // all, and keeps the promises alive until then.
        closed.set_value();
        while (isMapped()) std::this_thread::yield();
    }
}

TEST_F(LoadingTest, NeedsNoSecondProcessor)
{
    cpu_set_t all, one;
    ASSERT_EQ(sched_getaffinity(0, sizeof all, &all), 0);
    CPU_ZERO(&one);
    CPU_SET(sched_getcpu(), &one);
    // Has to come before the library is loaded, because threads inherit the mask when they start.
    ASSERT_EQ(sched_setaffinity(0, sizeof one, &one), 0); // also applies to all threads that this one starts
    caller.onRead = develop;
    load();
    makeCodec();
    read(*openClip());
    codec->WaitForJobs();
    EXPECT_EQ(caller.images, 1);
    EXPECT_EQ(codec.release()->Release(), 0u);
    factory.reset();
    dlclose(library);
    sched_setaffinity(0, sizeof all, &all);
}

// When a host links the library, its globals are made after the library's. When it loads the library, they are made
// before.
TEST_F(LoadingTest, ServesAGlobalOfTheHostAtExit)
{
    struct Global {
        // Runs during exit and uses the codec once more. Afterwards the members go in reverse
        // order, the clip before the codec and the caller last, so callbacks have a receiver to
        // the end.
        ~Global()
        {
            read(*clip);
            codec->WaitForJobs();
            // One image comes from the host's read and one from this destructor. Exit is already
            // under way, so _Exit is what can still report a failure.
            if (caller.images != 2) std::_Exit(1);
        }
        Caller caller;
        Owned<IZelkCodec> codec;
        Owned<IZelkClip> clip;
    };
    const auto host = [&](bool isLinked, ZelkPipeline pipeline) {
        constexpr const char* besideBackEnd = ZELK_BACK_END_FOLDER "/../library";
        if (isLinked) load(besideBackEnd);
        // Static objects are destroyed in the reverse order of their making. Loading before this
        // line lets the global go before the library's own, and loading after it lets the global
        // go later, when those are already gone.
        static Global global;
        if (!isLinked) load(besideBackEnd);
        makeCodec();
        Owned<IZelkConfiguration> configuration;
        check(codec->QueryInterface(IZelkConfiguration::id, into(configuration)), "QueryInterface");
        check(configuration->SetPipeline(pipeline, nullptr, nullptr), "SetPipeline");
        global.caller.onRead = develop;
        // Replaces the fixture's caller, so that the receiver is part of the global that uses it
        // at exit.
        codec->SetCallback(&global.caller);
        global.clip = openClip();
        read(*global.clip);
        codec->WaitForJobs();
        global.codec = std::move(codec);
        factory.reset();
    };
    for (const bool isLinked : {true, false}) {
        for (const ZelkPipeline pipeline : {ZelkPipelineCpu, ZelkPipelineMetal}) {
            // Each combination runs in a child process and so gets a fresh global and a fresh
            // library. std::exit is needed because it runs the destructors of static objects.
            EXPECT_EXIT((host(isLinked, pipeline), std::exit(0)), testing::ExitedWithCode(0), "") << isLinked;
        }
    }
}

} // namespace
