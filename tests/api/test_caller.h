// A caller of the library for tests: a codec with a callback whose answers each test sets as it needs them.

#pragma once

#include "api/codec.h"

#include <functional>
#include <gtest/gtest.h>

namespace zelk::test {

class TestCallback : public Object<IZelkCallback> {
public:
    ~TestCallback() override = default;

    void ReadComplete(IZelkJob* job, HRESULT result, IZelkFrame* frame) override
    {
        if (onRead) onRead(job, result, frame);
    }
    void DecodeComplete(IZelkJob* job, HRESULT result) override
    {
        if (onDecode) onDecode(job, result);
    }
    void ProcessComplete(IZelkJob* job, HRESULT result, IZelkProcessedImage* image) override
    {
        if (onProcess) onProcess(job, result, image);
    }
    void TrimProgress(IZelkJob* job, float progress) override
    {
        if (onTrimProgress) onTrimProgress(job, progress);
    }
    void TrimComplete(IZelkJob* job, HRESULT result) override
    {
        if (onTrim) onTrim(job, result);
    }
    void SidecarParseWarning(IZelkClip*, CFStringRef, uint64_t, CFStringRef) override {}
    void SidecarParseError(IZelkClip*, CFStringRef, uint64_t, CFStringRef) override {}
    void PreparePipelineComplete(void* userData, HRESULT result) override
    {
        if (onPrepare) onPrepare(userData, result);
    }

    uint32_t referenceCount() const { return references; }

    std::function<void(IZelkJob*, HRESULT, IZelkFrame*)> onRead;
    std::function<void(IZelkJob*, HRESULT)> onDecode;
    std::function<void(IZelkJob*, HRESULT, IZelkProcessedImage*)> onProcess;
    std::function<void(IZelkJob*, float)> onTrimProgress;
    std::function<void(IZelkJob*, HRESULT)> onTrim;
    std::function<void(void*, HRESULT)> onPrepare;
};

class CodecTest : public testing::Test {
protected:
    CodecTest() { codec->SetCallback(callback.get()); }

    const Ref<IZelkFactory> factory = Ref<IZelkFactory>::take(CreateCorvantineRawFactoryInstance());
    const Ref<TestCallback> callback = Ref<TestCallback>::take(new TestCallback);
    Ref<ZelkCodec> codec = Ref<ZelkCodec>::take(new ZelkCodec(*factory));
};

} // namespace zelk::test
