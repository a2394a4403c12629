// The base of the jobs that the dispatcher runs. Such a job has one or more steps. The scheduler or a back-end works on
// a step and reports its end. Jobs complete in the order of submission.

#pragma once

#include "api/jobs/job.h"

#include <list>

namespace zelk {

class JobDispatcher;

class ZelkDispatchedJob : public ZelkJob {
public:
    // Starts the first step before it returns. When that fails, the caller may submit the job again.
    HRESULT Submit() override;
    HRESULT Abort() override; // fails after Submit

protected:
    ZelkDispatchedJob(ZelkCodec& codec, JobDispatcher& dispatcher, IZelkCallback* callback, int32_t stepsTotal);

    void* token() { return this; } // for JobStepReceiver::onJobStepDone

    JobDispatcher& dispatcher;
    int32_t stepsDone = 0; // the dispatcher's mutex guards this and `success`
    bool success = true;

private:
    friend class JobDispatcher;
    enum class State { Created, Submitted, Aborted };

    // Starts the next step. When that succeeds, JobDispatcher::onJobStepDone is called once, perhaps before this
    // returns.
    virtual HRESULT runNextStep() = 0;

    // Reports the result to the caller's callback.
    virtual void complete() = 0;

    void recordStepResult(bool stepSucceeded);
    bool isFinished() const { return !success || stepsDone >= stepsTotal; }

    const int32_t stepsTotal;
    std::atomic<State> state = State::Created;
    std::list<ZelkDispatchedJob*> placeInSubmitQueue{this}; // allocated now, as the end of a step must not fail
};

} // namespace zelk
