// How fast a sidecar with a 3D LUT of 65 points is loaded and saved. The baseline only reads the file.

#include "sidecar/sidecar_file.h"
#include "sizes.h"
#include "temporary_folder.h"

#include <benchmark/benchmark.h>
#include <filesystem>
#include <fstream>
#include <vector>

using namespace zelk;

namespace {

// Writes one sample sidecar into a temporary folder, then times reading it as plain bytes, loading
// it and saving it. The benchmarks share that file but no object: load and save each open a
// sidecar of their own. The folder comes first because the paths are built from it.
const zelk::test::TemporaryFolder folder;
const std::string clipPath = folder / "clip.zelk", path = folder / "clip.sidecar";

ZelkSidecarFile openSidecar()
{
    return {clipPath, {.calibration = findCameraCalibration(5, 1, 5), .timecodeRate = 24}, nullptr};
}

void writeSample()
{
    // Cubed and times three channels, 65 points make 823,875 numbers and 5 make 375. The type
    // matters: the size key holds a U16.
    const uint16_t size = smallRun ? 5 : 65;
    std::string triplets;
    for (int i = 0; i < size * size * size * 3; ++i) triplets += MetadataEntry(float(i % 99991) / 99991).data;
    ZelkSidecarFile sidecar = openSidecar();
    sidecar.refresh();
    sidecar.setClipValue(ZelkMetadataKey::Post3DLutSidecarSize, MetadataEntry(size));
    sidecar.setClipValue(ZelkMetadataKey::Post3DLutSidecarData, MetadataEntry(triplets));
    sidecar.save();
}

void countBytes(benchmark::State& state)
{
    state.SetBytesProcessed(int64_t(std::filesystem::file_size(path)) * state.iterations());
}

void readOnly(benchmark::State& state)
{
    std::vector<char> buffer(std::filesystem::file_size(path));
    for (auto _ : state) std::ifstream(path).read(buffer.data(), buffer.size());
    countBytes(state);
}
BENCHMARK(readOnly)->Unit(benchmark::kMillisecond);

void load(benchmark::State& state)
{
    ZelkSidecarFile sidecar = openSidecar();
    // The data is asked for as well, since a load that returned true without the LUT would look
    // too fast.
    for (auto _ : state)
        if (!sidecar.load() || !sidecar.getClipValue(ZelkMetadataKey::Post3DLutSidecarData))
            state.SkipWithError("the LUT was not read");
    countBytes(state);
}
BENCHMARK(load)->Unit(benchmark::kMillisecond);

void save(benchmark::State& state)
{
    ZelkSidecarFile sidecar = openSidecar();
    // Fills the object before the clock starts, so that the loop has the LUT to write.
    sidecar.load();
    for (auto _ : state)
        if (!sidecar.save()) state.SkipWithError("the sidecar was not written");
    countBytes(state);
}
BENCHMARK(save)->Unit(benchmark::kMillisecond);

} // namespace

int main(int argc, char** argv)
{
    benchmark::Initialize(&argc, argv);
    // Must come before the benchmarks run, because file_size throws if there is no file.
    writeSample();
    benchmark::RunSpecifiedBenchmarks();
}
