#include "api/jobs/job.h"

#include "api/codec.h"
#include "platform/thread.h"

namespace zelk {

ZelkJob::ZelkJob(ZelkCodec& codec, IZelkCallback* callback) : codec(codec), callback(callback)
{
    codec.beginWork();
}

// Release the callback before the codec's count goes down, so that no job calls the caller's code after WaitForJobs.
// The callback may itself call WaitForJobs from its destructor. The mark makes that call fail, since it would wait for
// this job.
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
    return give(userData.load(), out);
}

} // namespace zelk
