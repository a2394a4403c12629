// The base of jobs that the dispatcher runs: some steps, each ended by a report from whoever did its work, and a
// completion in the order of submission.

#pragma once

#include "api/jobs/job.h"

#include <list>

namespace zelk {

class JobDispatcher;

class ZelkDispatchedJob : public ZelkJob {
public:
    // Runs the first step before it returns. After a failure the job may be submitted again.
    HRESULT Submit() override;
    HRESULT Abort() override; // before Submit only

protected:
    ZelkDispatchedJob(ZelkCodec& codec, JobDispatcher& dispatcher, IZelkCallback* callback, int32_t stepsTotal);

    void* token() { return this; } // for JobStepReceiver::onJobStepDone

    JobDispatcher& dispatcher;
    int32_t stepsDone = 0; // under the dispatcher's mutex, like the next
    bool success = true;

private:
    friend class JobDispatcher;
    enum class State { Created, Submitted, Aborted };

    // Starts the next step. Unless it fails, JobDispatcher::onJobStepDone follows once, perhaps before this returns.
    virtual HRESULT runNextStep() = 0;

    // Makes the completion call.
    virtual void complete() = 0;

    void recordStepResult(bool stepSucceeded);
    bool isFinished() const { return !success || stepsDone >= stepsTotal; }

    const int32_t stepsTotal;
    std::atomic<State> state = State::Created;
    std::list<ZelkDispatchedJob*> placeInSubmitQueue{this}; // made ahead, as the end of a step must not fail
};

} // namespace zelk
