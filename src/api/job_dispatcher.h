// Makes processing jobs, runs their later steps and delivers their completions in the order of submission.

#pragma once

#include "api/pipeline_context.h"
#include "decode/frame_job_scheduler.h"

#include <atomic>
#include <condition_variable>
#include <deque>
#include <list>
#include <mutex>
#include <thread>

namespace zelk {

class ZelkCodec;
class ZelkDispatchedJob;

enum class JobProcessingMode {
    Staged,        // the job gets its buffers itself
    CallerBuffers, // on the processor, in buffers of the caller
    BackEnd,       // in a back-end, on resources of the caller
};

class JobDispatcher final : public JobStepReceiver {
public:
    explicit JobDispatcher(ZelkCodec& codec); // starts its two threads
    ~JobDispatcher() override;                // when no job is left

    // From any thread, once for each step that was accepted.
    void onJobStepDone(bool success, void* job) override;

    // Does nothing, with S_FALSE, once the pipeline is set up.
    HRESULT initialisePipeline(ZelkConfiguration& configuration);
    bool isPipelineInitialised() const { return initialised; }

    // What a job on this pipeline may ask for.
    uint8_t allowedJobFlags() const;

    // The job takes over the buffer set; a failure leaves it with the caller.
    HRESULT createJob(IZelkJob** job, IZelkFrame* frame, uint32_t jobFlags, JobProcessingMode mode,
        IZelkCallback* callback, IZelkPost3DLut* lut, JobBufferSet& buffers);

    // Takes a job whose first step has started. The list holds it alone, so that nothing can fail here.
    void queueForCompletion(std::list<ZelkDispatchedJob*>& job);

    PipelineContext& context() { return pipelineContext; }
    FrameJobScheduler& scheduler() { return frameJobScheduler; }
    bool isGpuCapable() const { return gpuCapable; }

private:
    void submitQueueWorker();
    void completionQueueWorker();

    ZelkCodec& codec;
    PipelineContext pipelineContext;
    FrameJobScheduler frameJobScheduler;

    std::mutex initialisationMutex;
    std::atomic<bool> initialised = false;
    bool gpuCapable = false;

    std::mutex queueMutex;                         // guards all below but the threads
    std::deque<ZelkDispatchedJob*> submitQueue;    // jobs whose next step is due
    std::list<ZelkDispatchedJob*> completionQueue; // every submitted job
    bool stopSubmitWorker = false;
    bool stopCompletionWorker = false;
    std::condition_variable submitCondition;
    std::condition_variable completionCondition;
    std::thread submitWorker;
    std::thread completionWorker;
};

} // namespace zelk
