// The object that callers work through: it opens clips, holds the caller's callback, and owns the queues of all jobs.

#pragma once

#include "api/configuration.h"
#include "api/constants.h"
#include "api/jobs/job_dispatcher.h"
#include "api/jobs/job_queue.h"
#include "api/jobs/pending_job_counter.h"
#include "api/manual_decoders.h"
#include "api/tone_curve.h"

#include <memory>
#include <vector>

namespace zelk {

struct SidecarReport;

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

    // Makes a processing job. Takes over the buffer set, also when it fails.
    HRESULT createProcessingJob(IZelkJob** job, IZelkFrame* frame, uint32_t jobFlags, JobProcessingMode mode,
        IZelkPost3DLut* lut, JobBufferSet& buffers);

    // Gives the caller the job that `make(callback)` returns. Returns E_INVALIDARG when no callback is set.
    template <class Make>
    HRESULT createJob(IZelkJob** job, Make&& make);

    // Call this with no lock held, since it runs the caller's code.
    void reportSidecar(IZelkClip& clip, const SidecarReport& report);

    // Tells the queues that memory has come free, so that waiting jobs try again.
    void notifyQueues();

    // Allocates whole pages for a frame that is read. Returns null when memory runs out.
    std::shared_ptr<uint8_t> makeFrameMemory(uint32_t size);

    // A job or a preparation calls these when it begins and when it ends. In between it holds a reference to the codec,
    // and WaitForJobs waits for it. endWork ends both at once, so that after WaitForJobs only the caller's own
    // references are left.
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

    const Ref<IZelkFactory> factory;
    const Ref<ZelkResourceManager> frameMemory; // apart from that of jobs, so that kept frames take no places there

    std::mutex preparationMutex;
    std::vector<std::pair<void*, void*>> preparations; // context and command queue of each one that runs

    PendingJobCounter pendingJobs;

    // The order matters, as the last member is destroyed first: the threads and the pipeline end before the callback,
    // and the callback before the configuration.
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
