// What all jobs share: their codec, the callback they report to, and the caller's own pointer.

#pragma once

#include "api/values/object.h"

namespace zelk {

class ZelkCodec;

class ZelkJob : public Object<IZelkJob> {
public:
    HRESULT SetUserData(void* newUserData) override;
    HRESULT GetUserData(void** out) override;

protected:
    ZelkJob(ZelkCodec& codec, IZelkCallback* callback);
    ~ZelkJob() override;

    ZelkCodec& codec; // alive as long as the job
    Ref<IZelkCallback> callback;

private:
    std::atomic<void*> userData = nullptr;
};

} // namespace zelk
