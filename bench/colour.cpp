// Measures how long it takes to build a block of processing parameters for each gamma, and to find one in the cache.

#include "colour/names.h"
#include "colour/processing_parameter_cache.h"

#include <benchmark/benchmark.h>
#include <cmath>
#include <memory>
#include <vector>

namespace {

using namespace zelk;

ProcessingKey keyForGamma(uint32_t gamma)
{
    ProcessingKey key;
    key.cameraModelId = 5;
    key.whiteBalanceKelvin = 5600;
    key.iso = 400;
    key.gamma = gamma;
    key.toneCurve = {1.4f, 1.1f, 0.5f, 0.8f, 1.2f, 0, 1};
    return key;
}

// The baseline computes one power for each entry of the output curve. Simple code needs four powers for the slowest
// gamma.
void onePowerEach(benchmark::State& state)
{
    std::vector<float> values(outputLutSize);
    for (auto _ : state) {
        for (size_t i = 0; i < values.size(); ++i) values[i] = std::pow(float(i), 0.45f);
        benchmark::DoNotOptimize(values.data());
        benchmark::ClobberMemory();
    }
}
BENCHMARK(onePowerEach)->Unit(benchmark::kMicrosecond);

void build(benchmark::State& state)
{
    ProcessingKey key = keyForGamma(uint32_t(state.range(0)));
    state.SetLabel(gammaNames[key.gamma]);
    const auto parameters = std::make_unique<ProcessingParameters>();
    for (auto _ : state) {
        key.exposure = key.exposure < 2 ? key.exposure + 0.01f : -2;
        benchmark::DoNotOptimize(buildProcessingParameters(*parameters, key));
    }
}
BENCHMARK(build)->DenseRange(0, gammaNames.size() - 1)->Unit(benchmark::kMicrosecond);

// Each look-up asks for the key that was used longest ago, which the search reaches last.
void findInFullCache(benchmark::State& state)
{
    ProcessingKey key = keyForGamma(filmGamma);
    for (auto _ : state) {
        key.asShotTint = int16_t((key.asShotTint + 1) % state.range(0));
        benchmark::DoNotOptimize(lookupProcessingParameters(key));
    }
}
BENCHMARK(findInFullCache)->Arg(1)->Arg(32);

} // namespace

BENCHMARK_MAIN();
