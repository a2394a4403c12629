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
    ~JobDispatcher() override;                // call it only when no job is left

    void onJobStepDone(bool success, void* job) override;

    // Returns S_FALSE and does nothing when the pipeline is already set up.
    HRESULT initialisePipeline(ZelkConfiguration& configuration);
    bool isPipelineInitialised() const { return initialised; } // also true during the set-up

    // Returns the flags that a job on this pipeline may have.
    uint8_t allowedJobFlags() const;

    // The job takes over the buffer set. After a failure the set still belongs to the caller.
    HRESULT createJob(IZelkJob** job, IZelkFrame* frame, uint32_t jobFlags, JobProcessingMode mode,
        IZelkCallback* callback, IZelkPost3DLut* lut, JobBufferSet& buffers);

    // Adds a job whose first step has started. It comes in a list of its own, so that this needs no memory.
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
    std::list<ZelkDispatchedJob*> submitQueue;         // jobs whose next step can start
    std::list<Ref<ZelkDispatchedJob>> completionQueue; // all submitted jobs, until they complete
    std::condition_variable submitCondition;
    std::condition_variable completionCondition;
    WorkerThread submitWorker;
    WorkerThread completionWorker;
};

} // namespace zelk
