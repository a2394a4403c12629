// Makes processing jobs, runs their later steps and delivers their completions in the order of submission.

#pragma once

#include "api/devices/pipeline_context.h"
#include "decode/frame_job_scheduler.h"
#include "platform/thread.h"

#include <atomic>
#include <list>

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

    void onJobStepDone(bool success, void* job) override;

    // Does nothing, with S_FALSE, once the pipeline is set up.
    HRESULT initialisePipeline(ZelkConfiguration& configuration);
    bool isPipelineInitialised() const { return initialised; } // also while that goes on

    // What a job on this pipeline may ask for.
    uint8_t allowedJobFlags() const;

    // The job takes over the buffer set; a failure leaves it with the caller.
    HRESULT createJob(IZelkJob** job, IZelkFrame* frame, uint32_t jobFlags, JobProcessingMode mode,
        IZelkCallback* callback, IZelkPost3DLut* lut, JobBufferSet& buffers);

    // Takes a list of one job, whose first step has started.
    void queueForCompletion(std::list<Ref<ZelkDispatchedJob>>& job);

    PipelineContext& context() { return pipelineContext; }
    FrameJobScheduler& scheduler() { return frameJobScheduler; }
    bool isGpuCapable() const { return gpuCapable; }

private:
    HRESULT setUpPipeline(ZelkConfiguration& configuration);
    void submitQueueWorker(WorkerThread::Lock& lock);
    void completionQueueWorker(WorkerThread::Lock& lock);

    ZelkCodec& codec;

    std::mutex initialisationMutex;
    std::atomic<bool> initialised = false;
    bool gpuCapable = false;
    PipelineContext pipelineContext;
    FrameJobScheduler frameJobScheduler;

    std::mutex queueMutex;                             // guards the queues and the progress of their jobs
    std::list<ZelkDispatchedJob*> submitQueue;         // jobs whose next step is due
    std::list<Ref<ZelkDispatchedJob>> completionQueue; // every submitted job
    std::condition_variable submitCondition;
    std::condition_variable completionCondition;
    WorkerThread submitWorker;
    WorkerThread completionWorker;
};

} // namespace zelk
