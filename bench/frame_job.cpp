// Measures frames of 3840 x 2160 in the frame job, with one worker and with all. The decoder itself is as fast in both
// cases, so the two rates show how well the workers share the work. With one frame in flight we see how long a frame
// takes, with eight how many frames play in a second.

#include "colour/processing_parameter_cache.h"
#include "corvantine_raw_api.h"
#include "decode/decode_state.h"
#include "decode/frame_job_scheduler.h"
#include "decode/services/back_end.h"
#include "decode/services/instruction_set_services.h"
#include "frame_encoder.h"
#include "frame_planes.h"
#include "platform/memory.h"
#include "sizes.h"

#include <benchmark/benchmark.h>
#include <map>
#include <semaphore>
#include <thread>

namespace zelk::test {
namespace {

// Counts ended job steps for the thread that submits. Each call adds a permit, whatever its
// arguments say, and runFrames takes one permit for each frame it has submitted.
struct Receiver : JobStepReceiver {
    std::counting_semaphore<> ended{0};
    void onJobStepDone(bool, void*) override { ended.release(); }
};

const Bytes& frameOf(uint32_t variant)
{
    static std::map<uint32_t, Bytes> frames;
    // Looking up a new variant inserts an empty frame, which marks it as still to be encoded. A
    // map never moves its elements, so references handed out earlier stay valid when other
    // variants are added.
    Bytes& frame = frames[variant];
    if (frame.empty()) {
        frame = encodeFrame({.width = frameWidth, .height = frameHeight, .layoutVariant = variant}, movingScene(0));
        if (!convertFrame(frame)) std::abort();
    }
    return frame;
}

// Decodes into planes, and makes pictures of 8 bits when `pictures` is true.
void runFrames(benchmark::State& state, bool pictures)
{
    const uint32_t variant = uint32_t(state.range(0)), scale = uint32_t(state.range(1));
    const uint32_t workers = uint32_t(state.range(2)), inFlight = uint32_t(state.range(3));
    const uint32_t jobFlags = pictures ? JobFlagsCpuStages : JobFlagsCpuStages & ~JobFlagProcess;
    const Bytes& frame = frameOf(variant);
    // The header is read in place, so it depends on the frame's bytes, which live in a static map.
    const auto& header = *reinterpret_cast<const ZelkFrameHeader*>(frame.data());
    const auto geometry = computeScaledGeometry(header, {0, 0, header.width, header.height}, scale);
    const auto sizes =
        computeBufferSizes(header, header.width, header.height, jobFlags, geometry.scaleIndex, ZelkResourceFormatRgba8);
    ProcessingKey key;
    key.cameraModelId = 5;
    key.iso = 400;
    key.whiteBalanceKelvin = key.asShotKelvin = 5600;
    const auto parameters = lookupProcessingParameters(key);

    // Declared before the scheduler, and so destroyed after it, because the scheduler is given a
    // pointer to the receiver.
    Receiver receiver;
    FrameJobScheduler scheduler;
    scheduler.startWorkers(workers);
    scheduler.setDispatcher(&receiver);
    scheduler.setInstructionSet(&neonInstructionSetServices());
    // Owns the memory to which the requests hold raw pointers. Each request has output buffers of
    // its own, while all of them share one bitstream.
    std::vector<AlignedBuffer<>> buffers;
    std::vector<FrameJobRequest> requests(inFlight);
    for (FrameJobRequest& request : requests) {
        request = {};
        request.frameHeader = &header;
        request.scaledGeometry = &geometry.rectangle;
        request.scaleIndex = geometry.scaleIndex;
        request.resourceFormat = ZelkResourceFormatRgba8;
        request.boundaryFilterEnabled = request.ditherEnabled = 1;
        request.buffers.bitstream.pointer = const_cast<uint8_t*>(frame.data());
        request.buffers.decodedBuffer.pointer = buffers.emplace_back(makeAlignedBuffer(sizes->decoded, 32)).get();
        if (pictures)
            request.buffers.processedBuffer.pointer =
                buffers.emplace_back(makeAlignedBuffer(sizes->processed, 32)).get();
    }
    // A round submits all requests and then waits for as many endings, so that a request and its
    // buffers are free again before the next round uses them. With eight in flight, the time of a
    // round is that of eight frames.
    for (auto _ : state) {
        for (FrameJobRequest& request : requests)
            if (!scheduler.submitFrameJob(jobFlags, parameters.get(), &request, nullptr)) std::abort();
        for (uint32_t i = 0; i < inFlight; ++i) receiver.ended.acquire();
    }
    state.SetItemsProcessed(state.iterations() * inFlight);
    state.SetBytesProcessed(state.iterations() * inFlight * int64_t(frame.size()));
}

// Three variants, four scales and three pairs of workers and frames give 36 runs for each
// benchmark. The order of the arguments must match state.range in runFrames. Real time is used
// because the workers do the decoding, which the processor time of the submitting thread would
// leave out.
void sharing(benchmark::internal::Benchmark* benchmark)
{
    const int64_t all = std::thread::hardware_concurrency();
    for (int64_t variant : {0, 1, 2})
        for (int64_t scale : {0, 1, 2, 3})
            for (auto [workers, frames] : {std::pair<int64_t, int64_t>(1, 1), {all, 1}, {all, 8}})
                benchmark->Args({variant, scale, workers, frames});
    benchmark->ArgNames({"variant", "scale", "workers", "frames"})->UseRealTime()->Unit(benchmark::kMillisecond);
}
BENCHMARK_CAPTURE(runFrames, planes, false)->Apply(sharing);
BENCHMARK_CAPTURE(runFrames, pictures, true)->Apply(sharing);

} // namespace
} // namespace zelk::test

BENCHMARK_MAIN();
