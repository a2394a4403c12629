// Two threads serve all processing jobs of a codec: one starts their later steps, the other reports their results.

#include "api/jobs/job_dispatcher.h"

#include "api/jobs/decode_process_job.h"
#include "api/jobs/processed_image.h"
#include "platform/memory.h"

namespace zelk {
namespace {

// Returns whether the set has the buffers that the mode needs from the creator of a job. A staged job must have none,
// since it gets them itself.
bool hasBuffersOf(JobProcessingMode mode, const JobBufferSet& buffers, bool wantsImage, bool needsLut)
{
    // Look-up tables count only when the job needs one, and a processed buffer in CallerBuffers
    // mode only when it makes an image. A value outside the enumeration falls through to false.
    switch (mode) {
    case JobProcessingMode::Staged:
        return !buffers.decodedBuffer.pointer && !buffers.processedBuffer.pointer && !buffers.lutBuffer.pointer &&
               !buffers.decodedResource.pointer && !buffers.processedResource.pointer && !buffers.lutResource.pointer;
    case JobProcessingMode::CallerBuffers:
        return buffers.decodedBuffer.pointer && (!wantsImage || buffers.processedBuffer.pointer) &&
               (!needsLut || buffers.lutBuffer.pointer);
    case JobProcessingMode::BackEnd:
        return buffers.decodedResource.pointer && buffers.processedResource.pointer &&
               (!needsLut || buffers.lutResource.pointer);
    }
    return false;
}

} // namespace

// Both threads share one mutex but wait for different things. The completion thread looks only at
// the front of its queue, which keeps the order: if jobs A and B are submitted and B finishes
// first, B waits until A has been reported.
JobDispatcher::JobDispatcher(ZelkCodec& codec)
    : codec(codec),
      submitWorker(
          &codec, "zelk-steps", queueMutex, submitCondition, [this] { return !submitQueue.empty(); },
          [this](WorkerThread::Lock& lock) { submitQueueWorker(lock); }),
      completionWorker(
          &codec, "zelk-complete", queueMutex, completionCondition,
          [this] { return !completionQueue.empty() && completionQueue.front()->isFinished(); },
          [this](WorkerThread::Lock& lock) { completionQueueWorker(lock); })
{
}

// Stop everything that reports steps before the thread that handles the reports.
JobDispatcher::~JobDispatcher()
{
    submitWorker.stop();
    // With the step thread stopped, no new later step can reach the scheduler, so waiting for it
    // comes to an end.
    frameJobScheduler.waitUntilIdle();
    // gpuCapable is true only when a pipeline exists and its initialise() succeeded, so the
    // pointer needs no check.
    if (gpuCapable) pipelineContext.decoderPipeline->shutdown();
    completionWorker.stop();
}

// Sets `initialised` before the set-up, so that the configuration can't change while the set-up reads it.
HRESULT JobDispatcher::initialisePipeline(ZelkConfiguration& configuration)
{
    // A second caller waits here until the first set-up has ended. It then gets S_FALSE, or tries
    // again itself if that set-up failed.
    const std::lock_guard lock(initialisationMutex);
    if (initialised) return S_FALSE;
    initialised = true;
    const HRESULT result = guarded([&] { return setUpPipeline(configuration); });
    if (result < 0) initialised = false;
    return result;
}

HRESULT JobDispatcher::setUpPipeline(ZelkConfiguration& configuration)
{
    // The order matters: setUp() comes before the reads of the context below, and the scheduler
    // knows its dispatcher before its workers start.
    pipelineContext.setUp(configuration);
    frameJobScheduler.setDispatcher(this);
    frameJobScheduler.setInstructionSet(pipelineContext.instructionSetServices);
    frameJobScheduler.startWorkers(pipelineContext.cpuThreadCount);

    gpuCapable = false;
    if (DecoderPipeline* const pipeline = pipelineContext.decoderPipeline.get()) {
        pipeline->setDispatcher(this);
        gpuCapable = pipeline->initialise(&pipelineContext);
    }
    // A pipeline other than the processor's fails without a working back-end; there is no silent
    // fallback.
    return gpuCapable || pipelineContext.pipeline == ZelkPipelineCpu ? S_OK : E_FAIL;
}

uint8_t JobDispatcher::allowedJobFlags() const
{
    if (pipelineContext.pipeline == ZelkPipelineHalide)
        return JobFlagCoefficientPlanes | JobFlagsBackEndStages | JobFlagDecode;
    return gpuCapable ? JobFlagsBackEndStages | JobFlagDecode : JobFlagsCpuStages;
}

HRESULT JobDispatcher::createJob(IZelkJob** job, IZelkFrame* frame, uint32_t jobFlags, JobProcessingMode mode,
    IZelkCallback* callback, IZelkPost3DLut* lut, JobBufferSet& buffers)
{
    if (!job) return E_POINTER;
    *job = nullptr;
    const auto* state = static_cast<const DecodeState*>(buffers.state.pointer);
    // Refuses each flag that the state doesn't allow. With 0x03 allowed and 0x05 asked for, 0x04
    // remains and the call fails.
    if (!state || state->magic != DecodeStateMagic || jobFlags & ~uint32_t{state->allowedJobFlags}) return E_INVALIDARG;

    const bool onCpu = jobFlags & JobFlagsCpuStages;
    const bool inBackEnd = jobFlags & JobFlagsBackEndStages;
    const bool wantsImage = jobFlags & JobFlagsImage;
    if (inBackEnd && !gpuCapable) return E_INVALIDARG;
    if (onCpu && mode == JobProcessingMode::BackEnd) return E_INVALIDARG;
    if (jobFlags & JobFlagDecode && !buffers.bitstream.pointer) return E_INVALIDARG;
    if (!hasBuffersOf(mode, buffers, wantsImage, wantsImage && state->lutSize > 0)) return E_INVALIDARG;
    if (!isAligned(buffers.decodedBuffer, cpuBufferAlignment)) return E_INVALIDARG;
    if (!isAligned(buffers.processedBuffer, inBackEnd ? systemPageSize() : cpuBufferAlignment)) return E_INVALIDARG;
    // The pipeline's own context and queue step in only when the caller gave neither. A single one
    // is left as it is.
    if (inBackEnd && !buffers.context && !buffers.commandQueue) {
        buffers.context = pipelineContext.context;
        buffers.commandQueue = pipelineContext.commandQueue;
    }

    return guarded([&] {
        Ref<ZelkProcessedImage> image;
        if (wantsImage) image = Ref<ZelkProcessedImage>::take(new ZelkProcessedImage(codec, *state));
        // Two steps need all three conditions. In the other modes the job has one step, whatever
        // its flags.
        const int32_t steps = mode == JobProcessingMode::Staged && onCpu && inBackEnd ? 2 : 1;
        *job = new ZelkDecodeProcessJob(codec, callback, frame, steps, std::move(image), jobFlags, mode, lut, buffers);
        return S_OK;
    });
}

void JobDispatcher::queueForCompletion(std::list<Ref<ZelkDispatchedJob>>& job)
{
    const std::lock_guard lock(queueMutex);
    // Splicing moves the existing node, so nothing is allocated and the caller's list ends up
    // empty.
    completionQueue.splice(completionQueue.end(), job);
    // The job may have finished before it got here. Its own notification then found it missing
    // from the queue, so without this one the thread could sleep on.
    completionCondition.notify_one();
}

void JobDispatcher::onJobStepDone(bool success, void* token)
{
    // The cast must name the same type that token() had when it turned `this` into a void pointer.
    auto* const job = static_cast<ZelkDispatchedJob*>(token);
    const std::lock_guard lock(queueMutex);
    job->recordStepResult(success);
    // With two steps, a first success gives stepsDone = 1 and the job goes to the step thread. A
    // first failure finishes it at once, and the second step never starts.
    if (job->isFinished()) {
        completionCondition.notify_one();
    } else {
        submitQueue.splice(submitQueue.end(), job->placeInSubmitQueue);
        submitCondition.notify_one();
    }
}

void JobDispatcher::submitQueueWorker(WorkerThread::Lock& lock)
{
    // Keep a reference: the step, and with it the job, may end before runNextStep returns.
    Ref<ZelkDispatchedJob> job = submitQueue.front();
    // Gives the node back to the job for its next use. This must happen before the unlock, since
    // onJobStepDone may want the node as soon as the step runs.
    job->placeInSubmitQueue.splice(job->placeInSubmitQueue.end(), submitQueue, submitQueue.begin());
    lock.unlock();
    // A step that didn't start will not be reported by anyone else, so this thread reports it as
    // failed.
    if (guarded([&] { return job->runNextStep(); }) < 0) onJobStepDone(false, job.get());
    // Still without the lock: if the completion thread is done with the job, this destroys it,
    // which also releases the caller's callback.
    job = nullptr;
    lock.lock();
}

void JobDispatcher::completionQueueWorker(WorkerThread::Lock& lock)
{
    Ref<ZelkDispatchedJob> job = std::move(completionQueue.front());
    completionQueue.pop_front();
    lock.unlock();
    // Runs unlocked because it calls the caller's callback, which may submit another job and so
    // need the same mutex.
    job->complete();
    job = nullptr; // this may end the job and its codec
    lock.lock();
}

} // namespace zelk
