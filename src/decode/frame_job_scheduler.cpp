/*
 * Takes frames in, limits how many are in flight and runs each as a task graph on shared workers.
 * submitFrameJob admits a job, prepares it, attaches cached output parameters if it makes a
 * picture, and starts its graph. When the graph ends, onFrameJobComplete returns the job to the
 * idle list and then tells the dispatcher. One mutex guards the job count, the idle list and the
 * parameter cache.
 */
#include "decode/frame_job_scheduler.h"

#include "decode/cpu_frame_job.h"
#include "decode/output_params_cache.h"
#include "decode/services/back_end.h"
#include "platform/cpu_info.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <optional>
#include <utility>
#include <vector>

namespace zelk {

struct FrameJobScheduler::State {
    struct Job : CpuFrameJob {
        State* scheduler;
        void* token;
    };
    // Lets submitFrameJob leave early at any point: the job then goes back to the idle list and
    // its place is freed.
    struct Dismiss {
        void operator()(Job* job) const { job->scheduler->dismiss(job); }
    };
    using AdmittedJob = std::unique_ptr<Job, Dismiss>;

    AdmittedJob admit();
    void dismiss(Job* job);
    static void onFrameJobComplete(void* finishedJob);

    JobStepReceiver* dispatcher = nullptr;
    InstructionSetServices* instructionSet = nullptr;

    std::mutex mutex; // protects the next four
    std::condition_variable jobDone;
    size_t pendingJobs = 0;
    std::vector<std::unique_ptr<Job>> idleJobs;
    OutputKernelParamsCache paramsCache;

    // Declared last, so it is destroyed before the jobs, the cache and the mutex.
    std::optional<TaskExecutor> executor;
};

// Waits while every parameter block may be in use.
FrameJobScheduler::State::AdmittedJob FrameJobScheduler::State::admit()
{
    constexpr size_t maxPendingJobs = OutputKernelParamsCache::slotCount;
    std::unique_lock lock(mutex);
    jobDone.wait(lock, [&] { return pendingJobs < maxPendingJobs; });
    if (idleJobs.empty()) {
        idleJobs.reserve(maxPendingJobs); // so that dismiss() needs no memory
        idleJobs.push_back(std::make_unique<Job>());
    }
    Job* job = idleJobs.back().release();
    idleJobs.pop_back();
    job->scheduler = this;
    ++pendingJobs;
    return AdmittedJob(job);
}

void FrameJobScheduler::State::dismiss(Job* job)
{
    const std::lock_guard lock(mutex);
    // Must happen under the mutex, since the cache reads the use counts under it to find a block
    // it may refill.
    job->releaseParams();
    idleJobs.emplace_back(job);
    // Idle jobs keep their reconstruction buffers for reuse while other frames are in flight; the
    // last one out frees them all.
    if (--pendingJobs == 0) {
        for (const auto& idle : idleJobs) idle->freeReconstructionBuffer();
    }
    jobDone.notify_all();
}

void FrameJobScheduler::State::onFrameJobComplete(void* finishedJob)
{
    Job* job = static_cast<Job*>(finishedJob);
    State& scheduler = *job->scheduler;
    // Read before dismiss(), after which another thread may admit this job and overwrite its
    // token. The dispatcher is called last, without the mutex, when the finished frame no longer
    // counts as pending.
    void* token = job->token;
    scheduler.dismiss(job);
    scheduler.dispatcher->onJobStepDone(true, token);
}

FrameJobScheduler::FrameJobScheduler() : state(std::make_unique<State>()) {}

FrameJobScheduler::~FrameJobScheduler()
{
    waitUntilIdle();
}

void FrameJobScheduler::setDispatcher(JobStepReceiver* dispatcher)
{
    state->dispatcher = dispatcher;
}

void FrameJobScheduler::setInstructionSet(InstructionSetServices* instructionSet)
{
    state->instructionSet = instructionSet;
}

void FrameJobScheduler::startWorkers(uint32_t count)
{
    const uint32_t hardwareThreads = probeCpuInfo().hardwareThreadCount;
    // Calling this again destroys the former executor before it makes the new one.
    state->executor.emplace(count == 0 ? hardwareThreads : std::min(count, hardwareThreads));
}

void FrameJobScheduler::waitUntilIdle()
{
    if (state->executor) state->executor->waitUntilIdle();
}

bool FrameJobScheduler::submitFrameJob(
    uint32_t jobFlags, const ProcessingParameters* parameters, const FrameJobRequest* request, void* jobToken)
{
    InstructionSetServices* instructionSet = state->instructionSet;
    // These checks precede admit(), so a request refused here never waits for a place.
    if (!request || !instructionSet || !state->executor || ((jobFlags & JobFlagProcess) && !parameters)) return false;

    State::AdmittedJob job = state->admit();
    job->token = jobToken;
    if (!job->prepare(jobFlags, *request, *instructionSet)) return false;
    if (job->makesPicture()) {
        std::unique_lock lock(state->mutex);
        auto params = state->paramsCache.lookup(*parameters, job->outputRequest());
        // Preparing the picture needs no shared state, so other frames can be admitted and
        // dismissed meanwhile.
        lock.unlock();
        if (!job->preparePicture(std::move(params), *instructionSet)) return false;
    }
    state->executor->run(job->buildGraph(), State::onFrameJobComplete, job.get());
    (void)job.release(); // the job now dismisses itself, or already has
    return true;
}

} // namespace zelk
