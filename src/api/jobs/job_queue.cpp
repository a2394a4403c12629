// Jobs move between lists without an allocation, so that a shortage of memory can't lose one.

#include "api/jobs/job_queue.h"

#include <chrono>
#include <optional>

namespace zelk {
namespace {

using Clock = std::chrono::steady_clock;

// When a step finds no memory, the queue tries it again after each pause, or sooner when memory may have come free. It
// gives up after a second, but not before this many tries, as a caller's resource manager may itself wait before it
// refuses.
constexpr std::chrono::seconds patience{1};
constexpr int leastTries = 100;
constexpr std::chrono::milliseconds pause{10};

} // namespace

ZelkQueuedJob::ZelkQueuedJob(ZelkCodec& codec, IZelkCallback* callback, JobQueue& queue, Abortable abortable)
    : ZelkJob(codec, callback), queue(queue), abortable(abortable)
{
}

HRESULT ZelkQueuedJob::Submit()
{
    return guarded([this] {
        const std::lock_guard lock(queue.mutex);
        if (submitted) return E_FAIL;
        if (state != State::Aborted) queue.jobs.emplace_back(this);
        submitted = true;
        queue.changed.notify_one();
        return S_OK;
    });
}

HRESULT ZelkQueuedJob::Abort()
{
    const std::lock_guard lock(queue.mutex);
    if (state != State::Idle && !(state == State::Running && abortable == Abortable::Always)) return E_FAIL;
    state = State::Aborted;
    return S_OK;
}

bool ZelkQueuedJob::isAborted() const
{
    const std::lock_guard lock(queue.mutex);
    return state == State::Aborted;
}

JobQueue::JobQueue(const ZelkCodec& codec, const char* threadName)
    : thread(
          &codec, threadName, mutex, changed, [this] { return !jobs.empty(); },
          [this](WorkerThread::Lock& lock) { serveFirstJob(lock); })
{
}

void JobQueue::notify()
{
    const std::lock_guard lock(mutex);
    memoryFreed = true;
    changed.notify_one();
}

void JobQueue::serveFirstJob(WorkerThread::Lock& lock)
{
    using State = ZelkQueuedJob::State;
    std::list<Ref<ZelkQueuedJob>> current;
    current.splice(current.end(), jobs, jobs.begin());
    ZelkQueuedJob& job = *current.front();

    const HRESULT result = runStep(job, lock);
    if (result == S_FALSE && job.state != State::Aborted) {
        jobs.splice(jobs.end(), current);
        return;
    }
    const bool completes = job.state != State::Aborted;
    if (completes) job.state = State::Completed;
    lock.unlock();
    completes ? job.complete(result) : job.drop();
    current.clear(); // this may end the job and its codec
    lock.lock();
}

// The mutex is locked when this starts and when it returns.
HRESULT JobQueue::runStep(ZelkQueuedJob& job, WorkerThread::Lock& lock)
{
    using State = ZelkQueuedJob::State;
    std::optional<Clock::time_point> end;
    for (int tries = 1; job.state != State::Aborted; ++tries) {
        job.state = State::Running;
        memoryFreed = false;
        lock.unlock();
        const HRESULT result = guarded([&] { return job.runStep(); });
        lock.lock();
        if (job.state == State::Running) job.state = State::Idle;
        if (result != E_OUTOFMEMORY) return result;
        const Clock::time_point now = Clock::now();
        if (!end) end = now + patience;
        if (now >= *end && tries > leastTries) return result;
        changed.wait_for(lock, pause, [this] { return memoryFreed; });
    }
    return S_OK;
}

} // namespace zelk
