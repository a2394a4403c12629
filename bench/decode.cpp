// Measures the tile decoders on one core with 3840 x 2160 frames of about 8 MB, in layout variants 0 to 2 and at each
// scale. The plain decoder is the baseline.

#include "frame_encoder.h"
#include "frame_planes.h"
#include "sizes.h"

#include <benchmark/benchmark.h>
#include <string>
#include <utility>

using namespace zelk::test;

namespace {

// Each layout needs another amount of grain for frames of the same size.
constexpr float grain[] = {0.32f, 0.26f, 0.4f};

Bytes makeFrame(uint32_t layoutVariant)
{
    const FrameSettings settings{.width = frameWidth, .height = frameHeight, .layoutVariant = layoutVariant};
    Bytes frame = encodeFrame(settings, movingScene(0, grain[layoutVariant]));
    convertFrame(frame);
    return frame;
}

void decode(benchmark::State& state, const Bytes& frame, uint32_t scaleIndex, zelk::TileDecoder decoder)
{
    FramePlanes planes;
    for (auto _ : state) planes = decodeFrame(frame, scaleIndex, true, decoder, std::move(planes));
    state.SetBytesProcessed(int64_t(state.iterations() * frame.size()));
    state.counters["frameBytes"] = double(frame.size());
}

} // namespace

int main(int argc, char** argv)
{
    const char* scales[] = {"full", "half", "quarter", "eighth"};
    const Bytes frames[] = {makeFrame(0), makeFrame(1), makeFrame(2)};
    for (uint32_t variant = 0; variant < 3; ++variant) {
        const std::string name = "variant" + std::to_string(variant) + "/";
        const auto add = [&](const std::string& what, uint32_t scaleIndex, zelk::TileDecoder decoder) {
            benchmark::RegisterBenchmark((name + what).c_str(), decode, frames[variant], scaleIndex, decoder)
                ->Unit(benchmark::kMillisecond);
        };
        add("plain", 0, plainTileDecoder(0));
        for (uint32_t scaleIndex = 0; scaleIndex < 4; ++scaleIndex) add(scales[scaleIndex], scaleIndex, nullptr);
    }
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
