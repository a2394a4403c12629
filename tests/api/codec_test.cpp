// Tests the codec without a clip: its interfaces, its callback, preparations, and how it ends on any thread.

#include "api/jobs/job_queue.h"
#include "shortage.h"
#include "test_caller.h"
#include "thread_count.h"

#include <future>

namespace zelk::test {
namespace {

// Drives a codec with no clip open and checks the results and the reference counts that it gives
// back. TestJob does no work of its own: its step succeeds at once and its end passes the result
// to TrimComplete, so the tests see just the handling of jobs. Jobs and preparations report to the
// fixture's callback, whose onPrepare and onTrim hooks can hold the codec's thread at a chosen
// point. Tests that read what a hook wrote wait for the jobs or for a promise first. Where a codec
// or callback ends, the order of the releases decides which thread runs the destructor.
class TestJob final : public ZelkQueuedJob {
public:
    TestJob(ZelkCodec& codec, IZelkCallback* callback)
        : ZelkQueuedJob(codec, callback, codec.readQueue(), Abortable::BetweenSteps)
    {
    }

private:
    HRESULT runStep() override { return S_OK; }
    void complete(HRESULT result) override { callback->TrimComplete(this, result); }
};

TEST_F(CodecTest, LeadsToItsCompanions)
{
    const REFIID companions[] = {IZelkConfiguration::id, IZelkConfigurationAdvanced::id, IZelkConstants::id,
        IZelkManualDecoderCpu::id, IZelkManualDecoderGpu::id, IZelkToneCurve::id};
    EXPECT_EQ(codec->QueryInterface(IZelkCodec::id, nullptr), E_POINTER);
    // Starts as a pointer that isn't null, so the check below proves that a failed query clears
    // it.
    void* out = &out;
    EXPECT_EQ(codec->QueryInterface(IZelkClip::id, &out), E_NOINTERFACE);
    EXPECT_EQ(out, nullptr);
    for (const REFIID id : companions) {
        ASSERT_EQ(codec->QueryInterface(id, &out), S_OK);
        const auto companion = Ref<IUnknown>::take(static_cast<IUnknown*>(out));
        // Companions share the codec's reference count: the fixture's reference, the one from the
        // query and this one make 3.
        EXPECT_EQ(companion->AddRef(), 3u);
        EXPECT_EQ(companion->Release(), 2u);
        // The two configuration interfaces don't lead back to the codec, while the others must
        // return the very same codec pointer.
        const bool isConfiguration = id == IZelkConfiguration::id || id == IZelkConfigurationAdvanced::id;
        const HRESULT result = companion->QueryInterface(IZelkCodec::id, &out);
        EXPECT_EQ(result, isConfiguration ? E_NOINTERFACE : S_OK);
        EXPECT_EQ(out, isConfiguration ? nullptr : static_cast<IZelkCodec*>(codec.get()));
        // The successful query added a reference to the codec. If it stayed, the next companion
        // would count 4 instead of 3.
        if (out) codec->Release();
    }
}

TEST_F(CodecTest, RefusesToOpenWhatIsNoClip)
{
    IZelkClip* clip = nullptr;
    const Text path("/nowhere/clip.zelk");
    EXPECT_EQ(codec->OpenClip(nullptr, nullptr), E_POINTER);
    EXPECT_EQ(codec->OpenClip(nullptr, &clip), E_INVALIDARG);
    // The two refused calls above must not have set up the pipeline, since it can still be chosen
    // here.
    EXPECT_EQ(codec->configuration().SetPipeline(ZelkPipelineCpu, nullptr, nullptr), S_OK);
    EXPECT_EQ(codec->OpenClip(path, &clip), E_FAIL);
    EXPECT_EQ(clip, nullptr);
    // This attempt got as far as setting up the pipeline. That fixes the choice, even though no
    // clip was opened.
    EXPECT_EQ(codec->configuration().SetPipeline(ZelkPipelineCpu, nullptr, nullptr), E_FAIL);
}

TEST_F(CodecTest, APipelineWithoutBackEndFailsWhenItIsNeeded)
{
    IZelkClip* clip = nullptr;
    const Text path("/nowhere/clip.zelk");
    // Choosing a pipeline doesn't look for its back-end, so the failure shows only when a clip is
    // opened.
    EXPECT_EQ(codec->configuration().SetPipeline(ZelkPipelineCuda, nullptr, nullptr), S_OK);
    EXPECT_EQ(codec->OpenClip(path, &clip), E_FAIL);
    EXPECT_EQ(codec->configuration().SetPipeline(ZelkPipelineCpu, nullptr, nullptr), S_OK); // nothing was set up
}

// The old callback calls the codec from its destructor. If the codec released it with its mutex locked, this test would
// hang.
TEST_F(CodecTest, ReleasesAReplacedCallbackWithoutALock)
{
    struct AskingCallback final : TestCallback {
        explicit AskingCallback(ZelkCodec& codec) : codec(codec) {}
        ~AskingCallback() override { codec.SetCallback(nullptr); }
        ZelkCodec& codec;
    };
    // The temporary Ref ends with this statement. The codec then holds the last reference, so
    // replacing the callback runs its destructor inside SetCallback.
    codec->SetCallback(Ref<IZelkCallback>::take(new AskingCallback(*codec)).get());
    EXPECT_EQ(codec->SetCallback(callback.get()), S_OK);
    EXPECT_EQ(callback->referenceCount(), 1u); // the old callback's destructor has removed this one again
}

// The job releases its callback while it is still counted, so waiting for it would never end.
TEST_F(CodecTest, RefusesToWaitInTheEndOfAJobsCallback)
{
    struct WaitingCallback final : TestCallback {
        WaitingCallback(ZelkCodec& codec, HRESULT& waited) : codec(codec), waited(waited) {}
        ~WaitingCallback() override { waited = codec.WaitForJobs(); }
        ZelkCodec& codec;
        HRESULT& waited;
    };
    HRESULT waited = S_OK;
    auto waiting = Ref<IZelkCallback>::take(new WaitingCallback(*codec, waited));
    auto job = Ref<TestJob>::take(new TestJob(*codec, waiting.get()));
    // The test's reference must go first. Then the job holds the last one, and the callback's
    // destructor runs while the job ends.
    waiting = nullptr;
    job = nullptr;
    EXPECT_EQ(waited, E_FAIL);
    EXPECT_EQ(codec->WaitForJobs(), S_OK);
}

TEST_F(CodecTest, PreparesEachQueueOnceAtATime)
{
    std::promise<void> called, checked;
    std::vector<std::pair<void*, HRESULT>> reports;
    callback->onPrepare = [&](void* userData, HRESULT result) {
        reports.emplace_back(userData, result);
        // Only the first report stops here. A promise can be set once, so a second set_value would
        // throw.
        if (reports.size() > 1) return;
        called.set_value();
        // The preparation still counts as running during its own report. Another one is therefore
        // not started, and waiting is refused because it would wait for this very call.
        EXPECT_EQ(codec->PreparePipeline(ZelkPipelineCpu, nullptr, nullptr, nullptr), S_FALSE);
        EXPECT_EQ(codec->WaitForJobs(), E_FAIL);
        checked.get_future().wait();
    };
    const size_t threads = threadCount();
    codec->configuration().SetCpuThreadCount(1);
    int data = 0;
    // The refused call must not report anything: the list at the end has no entry for it.
    EXPECT_EQ(codec->PreparePipeline(ZelkPipelineMetal, nullptr, nullptr, &data), E_INVALIDARG);
    EXPECT_EQ(codec->PreparePipeline(ZelkPipelineCpu, nullptr, nullptr, &data), S_OK);
    called.get_future().wait();
    EXPECT_EQ(codec->PreparePipeline(ZelkPipelineCpu, nullptr, nullptr, &data), S_FALSE);
    checked.set_value();
    codec->WaitForJobs();
    // Once the first preparation has ended, the same call starts a new one and returns S_OK
    // instead of S_FALSE.
    EXPECT_EQ(codec->PreparePipeline(ZelkPipelineCpu, nullptr, nullptr, nullptr), S_OK);
    codec->WaitForJobs();
    EXPECT_EQ(reports, (std::vector<std::pair<void*, HRESULT>>{{&data, S_OK}, {nullptr, S_OK}}));
    EXPECT_EQ(threadCountOnce(threads + 1), threads + 1); // one worker
    EXPECT_EQ(codec->PreparePipelineForDevice(nullptr, nullptr), E_POINTER);
}

TEST_F(CodecTest, ReportsAPreparationThatFails)
{
    // Starts with the opposite of the expected result, so a report that never comes fails the
    // test.
    HRESULT reported = S_OK;
    callback->onPrepare = [&](void*, HRESULT result) { reported = result; };
    codec->configuration().SetPipeline(ZelkPipelineCuda, nullptr, nullptr);
    EXPECT_EQ(codec->PreparePipeline(ZelkPipelineCuda, nullptr, nullptr, nullptr), S_OK);
    codec->WaitForJobs();
    EXPECT_EQ(reported, E_FAIL);
}

// After WaitForJobs, nothing that the library did may still hold the codec or the callback.
TEST_F(CodecTest, LeavesNoReferencesBehindAfterWaiting)
{
    for (int i = 0; i < 200; ++i) {
        for (int job = 0; job < 4; ++job) Ref<TestJob>::take(new TestJob(*codec, callback.get()))->Submit();
        codec->PreparePipeline(ZelkPipelineCpu, nullptr, nullptr, nullptr);
        codec->WaitForJobs();
        // One reference is the fixture's and the other is the codec's. A job that still held the
        // callback would make it 3.
        EXPECT_EQ(callback->referenceCount(), 2u);
        // release() gives up the pointer without lowering the count, so the explicit Release can
        // return what is left. Zero means that the codec has ended.
        EXPECT_EQ(codec.release()->Release(), 0u);
        EXPECT_EQ(callback->referenceCount(), 1u);
        codec = Ref<ZelkCodec>::take(new ZelkCodec(*factory));
        codec->SetCallback(callback.get());
    }
}

// The caller releases everything while a job runs, so one of the codec's own threads has to end the codec. It must not
// need another thread for that.
TEST_F(CodecTest, EndsWhenItsOwnThreadReleasesItLast)
{
    // The fixture's codec holds the callback too. It has to go, or the count below would never
    // fall to 1.
    codec = nullptr;
    for (int i = 0; i < 50; ++i) {
        std::promise<void> released;
        std::promise<HRESULT> waited;
        ZelkCodec* abandoned = new ZelkCodec(*factory);
        callback->onTrim = [&](IZelkJob*, HRESULT) {
            released.get_future().wait();
            waited.set_value(abandoned->WaitForJobs());
        };
        abandoned->SetCallback(callback.get()); // the codec keeps it until it ends
        threadSupply.refuse(0, 100);
        Ref<TestJob>::take(new TestJob(*abandoned, callback.get()))->Submit();
        // The job still waits for the promise, so this isn't the last reference. If the promise
        // were set first, the job could finish early and the test's thread would end the codec.
        abandoned->Release();
        released.set_value();
        EXPECT_EQ(waited.get_future().get(), E_FAIL);
        while (callback->referenceCount() > 1) std::this_thread::yield();
        ASSERT_FALSE(threadSupply.restore());
    }
    // Wait until the codecs have released the factory.
    while (factory->AddRef() > 2) {
        // Takes back the reference that the loop's condition added to read the count.
        factory->Release();
        std::this_thread::yield();
    }
    // The AddRef that ended the loop needs its Release as well.
    factory->Release();
}

TEST_F(CodecTest, MakesNoJobsWithoutCallback)
{
    codec->SetCallback(nullptr);
    IZelkJob* job = reinterpret_cast<IZelkJob*>(&job);
    EXPECT_EQ(codec->createJob(&job, [](IZelkCallback*) { return nullptr; }), E_INVALIDARG);
    EXPECT_EQ(job, nullptr);
    JobBufferSet buffers;
    EXPECT_EQ(codec->createProcessingJob(&job, nullptr, 0, JobProcessingMode::Staged, nullptr, buffers), E_INVALIDARG);
}

} // namespace
} // namespace zelk::test
