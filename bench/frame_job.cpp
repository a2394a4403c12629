// Frames of 3840 x 2160 through the frame job. Compare the rates of one worker and of all: the decoder's own speed is
// the same in both. Frames in flight: 1 shows how soon a single frame is there, 8 how many play in a second.

#include "decode/back_end.h"
#include "decode/decode_state.h"
#include "decode/frame_job_scheduler.h"
#include "decode/instruction_set_services.h"
#include "frame_encoder.h"
#include "frame_planes.h"
#include "platform/memory.h"

#include <benchmark/benchmark.h>
#include <map>
#include <semaphore>
#include <thread>

namespace zelk::test {
namespace {

struct Receiver : JobStepReceiver {
    std::counting_semaphore<> free{0};
    void onJobStepDone(bool, void*) override { free.release(); }
};

const Bytes& frameOf(uint32_t variant)
{
    static std::map<uint32_t, Bytes> frames;
    Bytes& frame = frames[variant];
    if (frame.empty()) {
        frame = encodeFrame({.width = 3840, .height = 2160, .layoutVariant = variant}, movingScene(0));
        if (!convertFrame(frame)) std::abort();
    }
    return frame;
}

void decodeFrames(benchmark::State& state)
{
    const uint32_t variant = uint32_t(state.range(0)), scale = uint32_t(state.range(1));
    const uint32_t workers = uint32_t(state.range(2)), inFlight = uint32_t(state.range(3));
    const Bytes& frame = frameOf(variant);
    const auto& header = *reinterpret_cast<const ZelkFrameHeader*>(frame.data());
    const auto geometry = computeScaledGeometry(header, {0, 0, header.width, header.height}, scale);
    const auto sizes = computeBufferSizes(header, 0, 0, 7, geometry.scaleIndex, 0);

    Receiver receiver;
    FrameJobScheduler scheduler;
    scheduler.setWorkerCount(workers);
    scheduler.setDispatcher(&receiver);
    scheduler.setInstructionSet(&neonInstructionSetServices());
    std::vector<AlignedBuffer<>> buffers(inFlight);
    std::vector<FrameJobRequest> requests(inFlight);
    for (uint32_t i = 0; i < inFlight; ++i) {
        buffers[i] = makeAlignedBuffer(sizes->decoded, 32);
        requests[i].frameHeader = &header;
        requests[i].scaledGeometry = &geometry.rectangle;
        requests[i].scaleIndex = geometry.scaleIndex;
        requests[i].buffers.bitstream.pointer = const_cast<uint8_t*>(frame.data());
        requests[i].buffers.decodedBuffer.pointer = buffers[i].get();
        requests[i].boundaryFilterEnabled = requests[i].ditherEnabled = 1;
    }
    for (auto _ : state) {
        for (FrameJobRequest& request : requests) scheduler.submitFrameJob(7, nullptr, &request, nullptr);
        for (uint32_t i = 0; i < inFlight; ++i) receiver.free.acquire();
    }
    state.SetItemsProcessed(state.iterations() * inFlight);
    state.SetBytesProcessed(state.iterations() * inFlight * int64_t(frame.size()));
}

void cases(benchmark::internal::Benchmark* benchmark)
{
    const int64_t all = std::thread::hardware_concurrency();
    for (int64_t variant : {0, 1, 2})
        for (int64_t scale : {0, 1, 2, 3})
            for (auto [workers, inFlight] : {std::pair{int64_t(1), 1}, {all, 1}, {all, 8}})
                benchmark->Args({variant, scale, workers, inFlight});
    benchmark->ArgNames({"variant", "scale", "workers", "frames"})->UseRealTime()->Unit(benchmark::kMillisecond);
}
BENCHMARK(decodeFrames)->Apply(cases);

} // namespace
} // namespace zelk::test

BENCHMARK_MAIN();
