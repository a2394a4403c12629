// A thread that works through jobs one step at a time. A codec has one for reads and one for exports.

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

    // Does the next step. The queue's thread calls this without a lock. S_FALSE means that more steps follow, after
    // those of other jobs. E_OUTOFMEMORY means that the step did nothing; the queue tries it again when memory may have
    // come free. Any other result ends the job.
    virtual HRESULT runStep() = 0;

    // Reports the result to the caller's callback. The queue calls this once, and never after a successful Abort.
    virtual void complete(HRESULT result) = 0;

    // The queue calls this in place of complete() when it lets go of an aborted job. The caller may still hold that
    // job.
    virtual void drop() {}

    JobQueue& queue;
    const Abortable abortable;
    bool submitted = false; // the queue's mutex guards this and `state`
    State state = State::Idle;
};

class JobQueue {
public:
    JobQueue(const ZelkCodec& codec, const char* threadName); // its destructor waits until no job is left

    // Tells the queue that memory may have come free, so that it tries a waiting step again.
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
