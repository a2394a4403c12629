// Decodes and develops frames on the processor: each frame is a graph of tasks on one set of worker threads.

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

    // All three come before the first frame, or while idle.
    void setDispatcher(JobStepReceiver* dispatcher);
    void setInstructionSet(InstructionSetServices* instructionSet);
    // At most one for each hardware thread, which 0 stands for. Throws without threads.
    void startWorkers(uint32_t count);

    // Hands a frame to the workers and returns; blocks while 32 frames are in flight. The parameters may be null when
    // the flags ask for no image. True: JobStepReceiver::onJobStepDone follows exactly once, from a worker thread and
    // perhaps before this call returns; until then the request and its buffers must stay. False: refused, and nothing
    // follows.
    bool submitFrameJob(
        uint32_t jobFlags, const ProcessingParameters* parameters, const FrameJobRequest* request, void* jobToken);

    // Returns when no frame is in flight and no worker touches this object any more.
    void waitUntilIdle();

private:
    struct State;
    std::unique_ptr<State> state;
};

} // namespace zelk
