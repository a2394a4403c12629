// Tests the queue of reads and exports with jobs that only count.

#include "api/jobs/job_queue.h"
#include "test_caller.h"

#include <future>
#include <semaphore>

namespace zelk::test {
namespace {

// Puts small jobs into the codec's read queue and checks when their steps run, repeat or get
// dropped. The result of a step steers the queue: S_FALSE asks for another turn, E_OUTOFMEMORY for
// another try, and S_OK or E_UNEXPECTED ends the job and reaches the callback. The fixture gathers
// these results, and the tests read them after WaitForJobs.
class TestJob final : public ZelkQueuedJob {
public:
    using Step = std::function<HRESULT(TestJob&)>;
    // With BetweenSteps, Abort fails while a step runs; with Always it succeeds even then.
    TestJob(ZelkCodec& codec, IZelkCallback* callback, Step step, bool alwaysAbortable = false)
        : ZelkQueuedJob(
              codec, callback, codec.readQueue(), alwaysAbortable ? Abortable::Always : Abortable::BetweenSteps),
          step(std::move(step))
    {
    }
    using ZelkQueuedJob::isAborted;

private:
    HRESULT runStep() override { return step(*this); }
    void complete(HRESULT result) override { callback->TrimComplete(this, result); }

    const Step step;
};

class JobQueueTest : public CodecTest {
protected:
    JobQueueTest()
    {
        callback->onTrim = [this](IZelkJob*, HRESULT result) { results.push_back(result); };
    }

    Ref<TestJob> makeJob(TestJob::Step step, bool alwaysAbortable = false)
    {
        return Ref<TestJob>::take(new TestJob(*codec, callback.get(), std::move(step), alwaysAbortable));
    }

    std::vector<HRESULT> results;
};

TEST_F(JobQueueTest, JobsTakeTurnsStepByStep)
{
    std::string steps;
    std::binary_semaphore bothSubmitted(0);
    const auto threeSteps = [&](char name) {
        // The first step waits until both jobs are queued, or 'a' might take several turns before
        // 'b' arrives. The text is empty just that once, so one release is enough. Each job counts
        // its own left: 2 and 1 give S_FALSE, 0 gives S_OK.
        return [&, name, left = 3](TestJob&) mutable {
            if (steps.empty()) bothSubmitted.acquire();
            steps += name;
            return --left ? S_FALSE : S_OK;
        };
    };
    makeJob(threeSteps('a'))->Submit();
    makeJob(threeSteps('b'))->Submit();
    bothSubmitted.release();
    codec->WaitForJobs();
    EXPECT_EQ(steps, "ababab");
    EXPECT_EQ(results, std::vector<HRESULT>({S_OK, S_OK}));
}

TEST_F(JobQueueTest, AJobIsSubmittedOnce)
{
    auto job = makeJob([](TestJob&) { return E_UNEXPECTED; });
    // Submit only queues the job, so it succeeds although the step will fail. The failure arrives
    // through the callback.
    EXPECT_EQ(job->Submit(), S_OK);
    EXPECT_EQ(job->Submit(), E_FAIL);
    job = nullptr;
    codec->WaitForJobs();
    EXPECT_EQ(results, std::vector<HRESULT>({E_UNEXPECTED}));
}

TEST_F(JobQueueTest, AnAbortedJobIsTakenAndDropped)
{
    auto job = makeJob([](TestJob&) -> HRESULT { throw std::logic_error("runs"); });
    EXPECT_EQ(job->Abort(), S_OK);
    EXPECT_EQ(job->Abort(), E_FAIL);
    // An aborted job can still be submitted once. The queue accepts it and drops it without a
    // step, which would throw, and without a callback.
    EXPECT_EQ(job->Submit(), S_OK);
    EXPECT_EQ(job->Submit(), E_FAIL);
    job = nullptr;
    codec->WaitForJobs();
    EXPECT_TRUE(results.empty());
}

TEST_F(JobQueueTest, OnlySomeJobsCanBeAbortedInAStep)
{
    for (const bool alwaysAbortable : {false, true}) {
        HRESULT abort = E_UNEXPECTED;
        makeJob(
            [&](TestJob& job) {
                // The job aborts itself in the middle of its step. If that is refused, the step's
                // S_OK is reported as usual; if it works, the result is dropped and the callback
                // stays silent.
                abort = job.Abort();
                EXPECT_EQ(job.isAborted(), alwaysAbortable);
                return S_OK;
            },
            alwaysAbortable)
            ->Submit();
        codec->WaitForJobs();
        EXPECT_EQ(abort, alwaysAbortable ? S_OK : E_FAIL);
        EXPECT_EQ(results.size(), alwaysAbortable ? 0u : 1u);
        results.clear();
    }
}

TEST_F(JobQueueTest, AStepWithoutMemoryIsTriedAgainForAWhile)
{
    int tries = 0;
    makeJob([&](TestJob&) {
        // Five tries take at least 1.5 seconds in the steps alone, and the queue must not give up
        // before the fifth.
        std::this_thread::sleep_for(std::chrono::milliseconds(300)); // a resource manager may itself wait
        return ++tries < 5 ? E_OUTOFMEMORY : S_OK;
    })->Submit();
    codec->WaitForJobs();
    EXPECT_EQ(tries, 5);
    EXPECT_EQ(results, std::vector<HRESULT>({S_OK}));

    const auto start = std::chrono::steady_clock::now();
    makeJob([&](TestJob&) {
        // Waking the queues in each try can make the tries follow quickly. The queue must still go
        // on for at least a second before it reports E_OUTOFMEMORY, so a small fixed number of
        // tries would not do.
        codec->notifyQueues(); // memory comes free, but another job takes it first
        return E_OUTOFMEMORY;
    })->Submit();
    codec->WaitForJobs();
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::seconds(1));
    EXPECT_EQ(results, std::vector<HRESULT>({S_OK, E_OUTOFMEMORY}));
}

TEST_F(JobQueueTest, AJobThatWaitsForMemoryCanBeAborted)
{
    std::promise<void> tried;
    bool first = true;
    auto job = makeJob([&](TestJob&) {
        // The step runs again after each failure, and setting the promise twice would throw.
        if (std::exchange(first, false)) tried.set_value();
        return E_OUTOFMEMORY;
    });
    job->Submit();
    // Makes sure that Abort meets a job that has already run short of memory, not one that has yet
    // to start.
    tried.get_future().wait();
    while (job->Abort() != S_OK) std::this_thread::yield(); // Abort fails while the step runs
    job = nullptr;
    codec->WaitForJobs();
    EXPECT_TRUE(results.empty());
}

} // namespace
} // namespace zelk::test
