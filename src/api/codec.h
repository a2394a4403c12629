// The object that a caller works through: it opens clips, holds his callback, and owns the queues of all jobs.

#pragma once

#include "api/configuration.h"
#include "api/constants.h"
#include "api/jobs/job_dispatcher.h"
#include "api/jobs/job_queue.h"
#include "api/jobs/pending_job_counter.h"
#include "api/manual_decoders.h"
#include "api/tone_curve.h"

#include <string_view>
#include <vector>

namespace zelk {

class ZelkCodec final : public Object<IZelkCodec> {
public:
    explicit ZelkCodec(IZelkFactory& factory); // starts its threads

    HRESULT OpenClip(CFStringRef path, IZelkClip** clip) override;
    HRESULT OpenClipWithAnamorphicOverride(
        CFStringRef path, IZelkAnamorphicOverride* anamorphic, IZelkClip** clip) override;
    HRESULT SetCallback(IZelkCallback* callback) override;
    HRESULT PreparePipeline(ZelkPipeline pipeline, void* context, void* commandQueue, void* userData) override;
    HRESULT PreparePipelineForDevice(IZelkPipelineDevice* device, void* userData) override;
    HRESULT WaitForJobs() override;

    // For processing jobs; takes over the buffer set, also on failure.
    HRESULT createProcessingJob(IZelkJob** job, IZelkFrame* frame, uint32_t jobFlags, JobProcessingMode mode,
        IZelkPost3DLut* lut, JobBufferSet& buffers);

    // Makes a job for the callback that is set now: `make(callback)` returns it. E_INVALIDARG without a callback.
    template <class Make>
    HRESULT createJob(IZelkJob** job, Make&& make);

    // Call them with no lock held.
    void reportSidecarWarning(IZelkClip* clip, std::string_view path, uint64_t line, std::string_view message);
    void reportSidecarError(IZelkClip* clip, std::string_view path, uint64_t line, std::string_view message);

    // Memory has come free: whoever waits for some tries again.
    void notifyQueues();

    // Work in progress holds the codec and keeps WaitForJobs waiting. The two end together, so that after WaitForJobs
    // the caller's own references are the only ones.
    void beginWork();
    void endWork();

    ZelkConfiguration& configuration() { return codecConfiguration; }
    JobDispatcher& dispatcher() { return jobDispatcher; }
    HeldPipeline heldPipeline() { return {this, jobDispatcher.context()}; }
    JobQueue& readQueue() { return readJobQueue; }
    JobQueue& trimQueue() { return trimJobQueue; }

private:
    ~ZelkCodec() override;
    HRESULT queryFurther(REFIID id, void** out) override;
    void destroy() override;

    Ref<IZelkCallback> currentCallback();
    HRESULT startPreparation(
        ZelkPipeline pipeline, void* context, void* commandQueue, void* userData, Ref<IZelkPipelineDevice> device);
    HRESULT prepare(ZelkPipeline pipeline, void* context, void* commandQueue);
    using SidecarReport = void (IZelkCallback::*)(IZelkClip*, CFStringRef, uint64_t, CFStringRef);
    void report(SidecarReport report, IZelkClip* clip, std::string_view path, uint64_t line, std::string_view message);

    const Ref<IZelkFactory> factory;

    std::mutex preparationMutex;
    std::vector<std::pair<void*, void*>> preparations; // context and command queue of those that run

    PendingJobCounter pendingJobs;

    // They end from the bottom up: the threads and the pipeline, then the callback, then the configuration.
    ZelkConfiguration codecConfiguration;
    std::mutex callbackMutex;
    Ref<IZelkCallback> callback;
    JobQueue readJobQueue;
    JobDispatcher jobDispatcher;
    JobQueue trimJobQueue;

    ZelkConstants constants;
    ZelkManualDecoderCpu manualDecoderCpu;
    ZelkManualDecoderGpu manualDecoderGpu;
    ZelkToneCurve toneCurve;
};

template <class Make>
HRESULT ZelkCodec::createJob(IZelkJob** job, Make&& make)
{
    if (job) *job = nullptr;
    const Ref<IZelkCallback> current = currentCallback();
    if (!current) return E_INVALIDARG;
    if (!job) return E_POINTER;
    return guarded([&] {
        *job = make(current.get());
        return S_OK;
    });
}

} // namespace zelk
