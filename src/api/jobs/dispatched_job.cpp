/*
 * Guards a job's way to its first step with one atomic state, so that Submit and Abort can't both
 * succeed. Submit starts the step and then queues the job for completion. The dispatcher records
 * the end of each step under its mutex.
 */
#include "api/jobs/dispatched_job.h"

#include "api/jobs/job_dispatcher.h"

namespace zelk {

ZelkDispatchedJob::ZelkDispatchedJob(
    ZelkCodec& codec, JobDispatcher& dispatcher, IZelkCallback* callback, int32_t stepsTotal)
    : ZelkJob(codec, callback), dispatcher(dispatcher), stepsTotal(stepsTotal)
{
}

HRESULT ZelkDispatchedJob::Submit()
{
    State expected = State::Created;
    if (!state.compare_exchange_strong(expected, State::Submitted)) return E_FAIL;
    const HRESULT result = guarded([this] {
        // Make the dispatcher's reference before the step. Once the step has started, nothing may fail any more.
        std::list<Ref<ZelkDispatchedJob>> place{this};
        const HRESULT step = runNextStep();
        if (step >= 0) dispatcher.queueForCompletion(place);
        return step;
    });
    if (result < 0) state = State::Created;
    return result;
}

HRESULT ZelkDispatchedJob::Abort()
{
    State expected = State::Created;
    return state.compare_exchange_strong(expected, State::Aborted) ? S_OK : E_FAIL;
}

void ZelkDispatchedJob::recordStepResult(bool stepSucceeded)
{
    // One failed step marks the whole job as failed, whatever follows.
    success = success && stepSucceeded;
    ++stepsDone;
}

} // namespace zelk
