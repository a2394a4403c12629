// Checks how often and in which order jobs complete. The tests themselves end the steps of their jobs.

#include "api/jobs/dispatched_job.h"
#include "joining_thread.h"
#include "test_caller.h"

#include <future>
#include <mutex>
#include <random>
#include <thread>
#include <vector>

namespace zelk::test {
namespace {

// Each step returns what the test's function returns. It ends when the test calls end().
class TestJob final : public ZelkDispatchedJob {
public:
    using Step = std::function<HRESULT(TestJob&)>;
    // The number of steps is how often the step function has to start and end before the job
    // completes.
    TestJob(ZelkCodec& codec, IZelkCallback* callback, int32_t steps, Step step)
        : ZelkDispatchedJob(codec, codec.dispatcher(), callback, steps), step(std::move(step))
    {
    }
    // Tells the dispatcher that the current step is over. Tests call it from inside the step,
    // later, or from another thread.
    void end(bool succeeded = true) { codec.dispatcher().onJobStepDone(succeeded, token()); }

private:
    HRESULT runNextStep() override { return step(*this); }
    // A callback sees S_OK or E_FAIL here; the code that a step returned does not get through.
    void complete() override { callback->DecodeComplete(this, success ? S_OK : E_FAIL); }

    const Step step;
};

class JobDispatcherTest : public CodecTest {
protected:
    JobDispatcherTest()
    {
        // The number given to makeJob travels as user data, so a completion can be matched after
        // the test has dropped its job. The vector is filled without a lock, so this relies on
        // callbacks coming one at a time.
        callback->onDecode = [this](IZelkJob* job, HRESULT result) {
            void* userData = nullptr;
            job->GetUserData(&userData);
            completions.emplace_back(reinterpret_cast<size_t>(userData), result);
        };
    }

    // The default step starts well but does not end by itself. A test that submits such a job must
    // call end(), or WaitForJobs has a job that does not finish.
    Ref<TestJob> makeJob(
        size_t number, int32_t steps = 1, TestJob::Step step = [](TestJob&) { return S_OK; })
    {
        auto job = Ref<TestJob>::take(new TestJob(*codec, callback.get(), steps, std::move(step)));
        job->SetUserData(reinterpret_cast<void*>(number));
        return job;
    }

    using Completions = std::vector<std::pair<size_t, HRESULT>>;
    Completions completions;
};

TEST_F(JobDispatcherTest, CompletionsFollowTheOrderOfSubmission)
{
    std::vector<Ref<TestJob>> jobs;
    for (size_t i = 0; i < 4; ++i) jobs.push_back(makeJob(i));
    for (const auto& job : jobs) EXPECT_EQ(job->Submit(), S_OK);
    // Jobs 3, 1 and 2 end while job 0 still runs, and job 2 ends as failed. Their completions must
    // be held back, so the list is still empty after 20 ms. Ending job 0 lets all four through in
    // the order 0, 1, 2, 3.
    for (const size_t i : {3, 1, 2}) jobs[i]->end(i != 2);
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    EXPECT_TRUE(completions.empty());
    jobs[0]->end();
    jobs.clear();
    EXPECT_EQ(codec->WaitForJobs(), S_OK);
    EXPECT_EQ(completions, (Completions{{0, S_OK}, {1, S_OK}, {2, E_FAIL}, {3, S_OK}}));
}

TEST_F(JobDispatcherTest, AStepMayEndBeforeItsCallReturns)
{
    // The dispatcher hears of the end before runNextStep has returned S_OK, three times in a row.
    // The three steps must still give one completion.
    makeJob(7, 3, [](TestJob& job) {
        job.end();
        return S_OK;
    })->Submit();
    codec->WaitForJobs();
    EXPECT_EQ(completions, (Completions{{7, S_OK}}));
}

TEST_F(JobDispatcherTest, AFailedStepEndsTheJob)
{
    int steps = 0;
    makeJob(7, 3, [&](TestJob& job) {
        // The second step fails without calling end(), so its return value alone must finish the
        // job. The third step does not run, and the callback gets E_FAIL in place of
        // E_OUTOFMEMORY.
        if (++steps == 2) return E_OUTOFMEMORY;
        job.end();
        return S_OK;
    })->Submit();
    codec->WaitForJobs();
    EXPECT_EQ(steps, 2);
    EXPECT_EQ(completions, (Completions{{7, E_FAIL}}));
}

TEST_F(JobDispatcherTest, AJobWhoseFirstStepFailsCanBeSubmittedAgain)
{
    HRESULT outcome = E_OUTOFMEMORY;
    auto job = makeJob(7, 1, [&](TestJob& started) {
        if (outcome == S_OK) started.end();
        return outcome;
    });
    // A failure of the first step comes back from Submit with its own code and without a
    // completion. That leaves the job free for another Submit; once one has succeeded, both Submit
    // and Abort are refused.
    EXPECT_EQ(job->Submit(), E_OUTOFMEMORY);
    outcome = S_OK;
    EXPECT_EQ(job->Submit(), S_OK);
    EXPECT_EQ(job->Submit(), E_FAIL);
    EXPECT_EQ(job->Abort(), E_FAIL);
    job = nullptr;
    codec->WaitForJobs();
    EXPECT_EQ(completions, (Completions{{7, S_OK}}));
}

TEST_F(JobDispatcherTest, AnAbortedJobNeverRuns)
{
    auto job = makeJob(7);
    // An abort before submission is final: a second Abort and a later Submit both fail, and no
    // callback comes.
    EXPECT_EQ(job->Abort(), S_OK);
    EXPECT_EQ(job->Abort(), E_FAIL);
    EXPECT_EQ(job->Submit(), E_FAIL);
    job = nullptr;
    codec->WaitForJobs();
    EXPECT_TRUE(completions.empty());
}

// Several threads submit while others abort the same jobs, and the steps end in any order.
TEST_F(JobDispatcherTest, EveryJobEndsOnceWhoeverIsFaster)
{
    constexpr size_t submitters = 4, jobsEach = 1000;
    std::mutex mutex;
    std::vector<Ref<TestJob>> running;
    // Each job raises one of these: expected if Submit succeeded, aborted if only Abort did,
    // refused if neither did because the first step failed.
    std::atomic<size_t> expected = 0, aborted = 0, refused = 0;

    std::atomic<bool> allDone = false;
    // Ends steps picked at random until the list is empty and allDone is set. An empty list alone
    // is no reason to stop, since submitters or second steps may still add to it.
    const auto endAnyStep = [&] {
        std::minstd_rand random(unsigned(std::hash<std::thread::id>()(std::this_thread::get_id())));
        while (true) {
            Ref<TestJob> job;
            {
                const std::lock_guard lock(mutex);
                if (running.empty() && allDone) return;
                if (!running.empty()) {
                    std::swap(running[random() % running.size()], running.back());
                    job = std::move(running.back());
                    running.pop_back();
                }
            }
            // The mutex is free by now. A following step that runs inside end() locks it to enter
            // the list, and would deadlock if it were still held here. One end in eight, on
            // average, reports a failure.
            if (job) {
                job->end(random() % 8 != 0);
            } else {
                std::this_thread::yield();
            }
        }
    };
    const auto submitMany = [&](size_t submitter) {
        for (size_t i = 0; i < jobsEach; ++i) {
            // Job 5 of submitter 2 gets the number 2005, from which the check at the end gets the
            // submitter back by division. Jobs with odd i have two steps; those with i divisible
            // by 16 fail in their only one.
            auto job = makeJob(submitter * jobsEach + i, 1 + i % 2, [&, i](TestJob& started) {
                if (i % 16 == 0) return E_FAIL;
                const std::lock_guard lock(mutex);
                running.emplace_back(&started);
                return S_OK;
            });
            std::future<HRESULT> abort;
            // Each fourth job is aborted from another thread while this one submits it. The lambda
            // holds its own Ref, and get() below waits for the outcome before the job is counted.
            if (i % 4 == 0) abort = std::async(std::launch::async, [job] { return job->Abort(); });
            const HRESULT submitted = job->Submit();
            const bool wasAborted = abort.valid() && abort.get() == S_OK;
            submitted == S_OK ? ++expected : wasAborted ? ++aborted : ++refused;
            EXPECT_FALSE(submitted == S_OK && wasAborted);
        }
    };
    {
        JoiningThread enders[] = {JoiningThread(endAnyStep), JoiningThread(endAnyStep)};
        std::vector<std::thread> threads;
        for (size_t i = 0; i < submitters; ++i) threads.emplace_back(submitMany, i);
        // The submitters must be finished before WaitForJobs, so that no job comes after it. Only
        // then may allDone let the enders go.
        for (std::thread& thread : threads) thread.join();
        codec->WaitForJobs();
        allDone = true;
    }
    EXPECT_EQ(completions.size(), expected);
    EXPECT_EQ(expected + aborted + refused, submitters * jobsEach);
    // Holds, for each submitter, one more than the last number seen. After 2005 the entry for
    // submitter 2 is 2006, so a repeated 2005 or a late 2004 fails. Gaps are fine, as aborted and
    // refused jobs do not complete, and the order between submitters is left open.
    std::array<size_t, submitters> next{};
    for (const auto& [number, result] : completions) {
        EXPECT_LE(next[number / jobsEach], number);
        next[number / jobsEach] = number + 1;
    }
}

} // namespace
} // namespace zelk::test
