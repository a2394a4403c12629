// The common end of all jobs.

#include "api/jobs/job.h"

#include "api/codec.h"
#include "platform/thread.h"

namespace zelk {

ZelkJob::ZelkJob(ZelkCodec& codec, IZelkCallback* callback) : codec(codec), callback(callback)
{
    codec.beginWork();
}

// The callback goes first, so that after WaitForJobs no job calls the caller's code any more. If it calls WaitForJobs
// as it goes, it must not wait for this job.
ZelkJob::~ZelkJob()
{
    {
        const WorkFor mark(&codec);
        callback = nullptr;
    }
    codec.notifyQueues();
    codec.endWork();
}

HRESULT ZelkJob::SetUserData(void* newUserData)
{
    userData = newUserData;
    return S_OK;
}

HRESULT ZelkJob::GetUserData(void** out)
{
    if (!out) return E_POINTER;
    *out = userData;
    return S_OK;
}

} // namespace zelk
