// Gives tests a codec with clips and a callback. Each test sets the functions of the callback that it needs.

#pragma once

#include "api/codec.h"
#include "clip_maker.h"
#include "temporary_folder.h"
#include "values.h"

#include <functional>
#include <gtest/gtest.h>
#include <string>

namespace zelk::test {

// Passes each notification to the function of the same purpose and ignores it when none is set.
// The calls may come from the codec's threads, so set the functions before submitting a job, and
// keep whatever they refer to alive until the jobs are done.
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
    void SidecarParseWarning(IZelkClip* clip, CFStringRef path, uint64_t line, CFStringRef message) override
    {
        if (onSidecarWarning) onSidecarWarning(clip, path, line, message);
    }
    void SidecarParseError(IZelkClip* clip, CFStringRef path, uint64_t line, CFStringRef message) override
    {
        if (onSidecarError) onSidecarError(clip, path, line, message);
    }
    void PreparePipelineComplete(void* userData, HRESULT result) override
    {
        if (onPrepare) onPrepare(userData, result);
    }

    // Looks at the count without changing it.
    uint32_t referenceCount() const { return references; }

    std::function<void(IZelkJob*, HRESULT, IZelkFrame*)> onRead;
    std::function<void(IZelkJob*, HRESULT)> onDecode;
    std::function<void(IZelkJob*, HRESULT, IZelkProcessedImage*)> onProcess;
    std::function<void(IZelkJob*, float)> onTrimProgress;
    std::function<void(IZelkJob*, HRESULT)> onTrim;
    std::function<void(IZelkClip*, CFStringRef, uint64_t, CFStringRef)> onSidecarWarning;
    std::function<void(IZelkClip*, CFStringRef, uint64_t, CFStringRef)> onSidecarError;
    std::function<void(void*, HRESULT)> onPrepare;
};

// Doesn't work for interfaces without an identifier of their own, since they inherit that of IUnknown.
template <class Interface>
requires(Interface::id != IUnknown::id) Ref<Interface> query(IUnknown& object)
{
    // Stays null when the interface isn't found, so the caller gets an empty reference besides the
    // failed check. take() adopts the reference that QueryInterface has added and doesn't add
    // another.
    void* found = nullptr;
    EXPECT_EQ(object.QueryInterface(Interface::id, &found), S_OK);
    return Ref<Interface>::take(static_cast<Interface*>(found));
}

// Takes the object that an operation gives to its caller. It releases the object at the end of the statement, or passes
// it to a keeper.
template <class Interface>
struct Out {
    Out() = default;
    // The keeper is filled by the destructor, at the end of the full expression. It must not be
    // read within the same expression as the call.
    explicit Out(Ref<Interface>& keeper) : keeper(&keeper) {}
    ~Out()
    {
        // Adopts the object even without a keeper, which is how Out<IZelkClip>() discards one.
        const auto owned = Ref<Interface>::take(object);
        // After a failed call the object is still null, so the keeper is emptied and doesn't hold
        // on to an older object.
        if (keeper) *keeper = owned;
    }
    // Lets the temporary stand where a function expects the address of a pointer to fill in.
    operator Interface**() { return &object; }

    Interface* object = nullptr;
    Ref<Interface>* keeper = nullptr;
};

// The interface is named by the caller, while the source may be a clip or a frame.
template <class Interface, class Source>
Ref<Interface> cloneAttributes(Source& source)
{
    Ref<Interface> attributes;
    EXPECT_EQ(source.CloneProcessingAttributes(Out(attributes)), S_OK);
    return attributes;
}

// A failure is recorded together with the path, but the test goes on with an empty reference.
inline Ref<IZelkClip> openClip(IZelkCodec& codec, const std::string& path)
{
    Ref<IZelkClip> clip;
    EXPECT_EQ(codec.OpenClip(Text(path), Out(clip)), S_OK) << path;
    return clip;
}

inline std::string samplePath(const std::string& name)
{
    return ZELK_TEST_DATA "/" + name + ".zelk";
}

class CodecTest : public testing::Test {
protected:
    // The members below are initialized before this body runs, so the codec and the callback
    // already exist.
    CodecTest() { codec->SetCallback(callback.get()); }

    // Writes to the same path every time, so a second call replaces the file of the first clip.
    Ref<IZelkClip> makeClip(const ClipSettings& settings = {})
    {
        writeClip(clipPath, settings);
        return openClip(*codec, clipPath);
    }
    Ref<IZelkClip> openSample(const std::string& name) { return openClip(*codec, samplePath(name)); }

    // Submits and releases the job, waits for it, and returns the result that the callback got.
    HRESULT finish(IZelkJob* job)
    {
        // Remains if no callback comes, so a job that never reports can't pass for a success.
        HRESULT reported = E_NOTIMPL;
        // Clears what the last job left. A test that still needs that frame must keep a reference
        // of its own.
        frame = nullptr;
        image = nullptr;
        // Replaces the functions that a test has set for reading, decoding, processing and
        // trimming. They refer to the local result, so they must not be called after this function
        // has returned.
        callback->onRead = [&](IZelkJob*, HRESULT result, IZelkFrame* read) {
            reported = result;
            frame = read;
        };
        callback->onDecode = callback->onTrim = [&](IZelkJob*, HRESULT result) { reported = result; };
        callback->onProcess = [&](IZelkJob*, HRESULT result, IZelkProcessedImage* processed) {
            reported = result;
            image = processed;
        };
        const HRESULT submitted = job->Submit();
        // Gives up the caller's reference even if submitting failed, so the job's pointer is of no
        // use afterwards.
        job->Release();
        // Has to come before the return, since the callbacks write to a local variable.
        codec->WaitForJobs();
        return submitted == S_OK ? reported : submitted;
    }

    // On success the frame is in the fixture's member. If the job can't be made, the frame of an
    // earlier job stays there.
    HRESULT read(IZelkClip& clip, uint64_t index)
    {
        IZelkJob* job = nullptr;
        const HRESULT result = clip.CreateReadJob(index, &job);
        return result == S_OK ? finish(job) : result;
    }

    // The order of the members matters. The path needs the folder and the codec needs the factory,
    // and destruction in reverse lets go of image, frame and codec before the folder.
    const TemporaryFolder folder;
    const std::string clipPath = folder / "clip.zelk";
    const Ref<IZelkFactory> factory = Ref<IZelkFactory>::take(CreateCorvantineRawFactoryInstance());
    const Ref<TestCallback> callback = Ref<TestCallback>::take(new TestCallback);
    Ref<ZelkCodec> codec = Ref<ZelkCodec>::take(new ZelkCodec(*factory));
    Ref<IZelkFrame> frame; // from the last job, like the image
    Ref<IZelkProcessedImage> image;
};

} // namespace zelk::test
