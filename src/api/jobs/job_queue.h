// A thread that works through jobs one step at a time. Reads and exports have one each.

#pragma once

#include "api/jobs/job.h"
#include "platform/thread.h"

#include <list>

namespace zelk {

class JobQueue;

class ZelkQueuedJob : public ZelkJob {
public:
    HRESULT Submit() override;
    HRESULT Abort() override;

protected:
    enum class Abortable { BetweenSteps, Always };
    ZelkQueuedJob(ZelkCodec& codec, IZelkCallback* callback, JobQueue& queue, Abortable abortable);

    bool isAborted() const;

private:
    friend class JobQueue;
    enum class State { Idle, Running, Aborted, Completed };

    // The next step, on the queue's thread without a lock. S_FALSE: more steps follow, after those of other jobs.
    // E_OUTOFMEMORY: nothing was done, and the step is tried again when memory may have come free. Anything else ends
    // the job.
    virtual HRESULT runStep() = 0;

    // Makes the completion call. Comes once, and never after an abort that succeeded.
    virtual void complete(HRESULT result) = 0;

    // Comes in place of the completion when the queue lets go of an aborted job, which its caller may still hold.
    virtual void drop() {}

    JobQueue& queue;
    const Abortable abortable;
    bool submitted = false; // under the queue's mutex, like the state
    State state = State::Idle;
};

class JobQueue {
public:
    JobQueue(const ZelkCodec& codec, const char* threadName); // it ends when no job is left

    // Memory may have come free.
    void notify();

private:
    friend class ZelkQueuedJob;
    void serveFirstJob(WorkerThread::Lock& lock);
    HRESULT runStep(ZelkQueuedJob& job, WorkerThread::Lock& lock);

    std::mutex mutex;
    std::condition_variable changed;
    std::list<Ref<ZelkQueuedJob>> jobs;
    bool memoryFreed = false;
    WorkerThread thread;
};

} // namespace zelk
