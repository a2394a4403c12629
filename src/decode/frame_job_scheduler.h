// Decodes and develops frames on the processor. Each frame is a graph of tasks, and one set of worker threads runs them
// all.

#pragma once

#include <cstdint>
#include <memory>

namespace zelk {

class InstructionSetServices;
class JobStepReceiver;
struct FrameJobRequest;
struct ProcessingParameters;

class FrameJobScheduler {
public:
    FrameJobScheduler();
    ~FrameJobScheduler(); // waits until idle
    FrameJobScheduler(const FrameJobScheduler&) = delete;
    FrameJobScheduler& operator=(const FrameJobScheduler&) = delete;

    // Call these three before the first frame, or while idle.
    void setDispatcher(JobStepReceiver* dispatcher);
    void setInstructionSet(InstructionSetServices* instructionSet);
    // Starts at most one worker for each hardware thread; 0 starts them all. Throws when a thread can't be started.
    void startWorkers(uint32_t count);

    // Hands a frame to the workers and returns. Blocks while 32 frames are in flight. The parameters may be null when
    // the flags ask for no image. After it returns true, JobStepReceiver::onJobStepDone follows exactly once, from a
    // worker thread and perhaps before this call returns; the request and its buffers must stay until then. After
    // false, nothing follows.
    bool submitFrameJob(
        uint32_t jobFlags, const ProcessingParameters* parameters, const FrameJobRequest* request, void* jobToken);

    // Returns when no frame is in flight and no worker touches this object any more.
    void waitUntilIdle();

private:
    struct State;
    std::unique_ptr<State> state;
};

} // namespace zelk
