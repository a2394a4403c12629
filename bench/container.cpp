// How fast clips open, frames are found and their bytes are read, beside plain reads of the same file.

#include "clip_maker.h"
#include "container/movie_reader.h"
#include "container/qtmovie/qt_movie_reader.h"
#include "decode/frame_header.h"
#include "platform/memory.h"
#include "sizes.h"
#include "temporary_folder.h"

#include <benchmark/benchmark.h>
#include <random>

namespace {

using CVNQTMovie::QTMovieReader;
using zelk::test::Bytes;

const zelk::test::TemporaryFolder folder;

// The settings come by value, so filling them in leaves the caller's alone. Each frame of the clip
// gets the same bytes, which the lambda holds as a copy of its own, while sound and motion are
// emptied.
std::string makeClip(const char* name, zelk::test::ClipSettings settings, const Bytes& frame)
{
    settings.frame = [frame](uint32_t) { return frame; };
    settings.sound = {};
    settings.motion = {};
    const std::string path = folder / name;
    writeClip(path, settings);
    return path;
}

const uint32_t longClipFrames = smallRun ? 100 : 100000;

// The clip is written at the first call and its path is kept for later ones. The benchmarks call
// this before their timed loop, so the writing is not measured.
const std::string& longClip()
{
    static const std::string path = makeClip("long.zelk", {.frames = longClipFrames, .alignment = 64}, Bytes(64));
    return path;
}

// Every third frame is missing, so that the table of durations has an entry for nearly each sample.
const std::string& clipWithGaps()
{
    static const std::string path = [] {
        zelk::test::ClipSettings settings{.frames = longClipFrames, .alignment = 64};
        // Frames 2, 5, 8 and so on are dropped. The last frame is 99 or 99999, a multiple of
        // three, so the clip still ends with a frame that is present.
        for (uint32_t frame = 2; frame < longClipFrames; frame += 3) settings.droppedFrames.insert(frame);
        return makeClip("gaps.zelk", settings, Bytes(64));
    }();
    return path;
}

const uint32_t readFrames = smallRun ? 2 : 256;
constexpr size_t frameBytes = 1 << 20;

const std::string& largeFrames()
{
    // The largest metadata and the frame header come off 1 MiB, so that tiles, header and metadata
    // together make up frameBytes, the size on which the buffers and byte rates below are based.
    constexpr size_t tileBytes = frameBytes - zelk::maxFrameMetadataSize - zelk::frameHeaderSize;
    static const std::string path =
        makeClip("large.zelk", {.frames = readFrames}, zelk::test::placeholderFrame(384, 216, 0, tileBytes));
    return path;
}

void openAndFindLastFrame(benchmark::State& state, const std::string& (*clip)())
{
    const std::string& path = clip();
    for (auto _ : state) {
        // The reader is made anew in each round, so the time covers opening, look-up and the
        // reader's destruction.
        QTMovieReader reader;
        reader.open(path.c_str());
        benchmark::DoNotOptimize(reader.lookupSamples(0, longClipFrames - 1, 1));
    }
}
BENCHMARK_CAPTURE(openAndFindLastFrame, even, longClip)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(openAndFindLastFrame, withGaps, clipWithGaps)->Unit(benchmark::kMicrosecond);

void openClip(benchmark::State& state, const std::string& (*clip)())
{
    const std::string& path = clip();
    for (auto _ : state) {
        zelk::ZelkMovieReader reader;
        reader.open(path, nullptr);
        uint64_t frames = reader.info().frameCount;
        benchmark::DoNotOptimize(frames);
    }
}
BENCHMARK_CAPTURE(openClip, even, longClip)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(openClip, withGaps, clipWithGaps)->Unit(benchmark::kMicrosecond);

void findRandomFrame(benchmark::State& state, const std::string& (*clip)())
{
    QTMovieReader reader;
    reader.open(clip().c_str());
    // The generator starts from its default seed, so each run asks for the same sequence of
    // frames.
    std::minstd_rand random;
    for (auto _ : state) benchmark::DoNotOptimize(reader.lookupSamples(0, random() % longClipFrames, 1));
}
BENCHMARK_CAPTURE(findRandomFrame, even, longClip);
BENCHMARK_CAPTURE(findRandomFrame, withGaps, clipWithGaps);

void readEveryFrame(benchmark::State& state)
{
    QTMovieReader reader;
    reader.open(largeFrames().c_str());
    Bytes buffer(frameBytes);
    // One round reads the whole clip: 256 frames of 1 MiB, or 2 in a small run. The byte count
    // below must therefore multiply the rounds by readFrames too.
    for (auto _ : state)
        for (uint32_t frame = 0; frame < readFrames; ++frame) reader.lookupSamples(0, frame, 1, buffer);
    state.SetBytesProcessed(int64_t(state.iterations() * readFrames * frameBytes));
}
BENCHMARK(readEveryFrame)->Unit(benchmark::kMillisecond);

// Reads frames as they are read for decoding.
void readEveryClipFrame(benchmark::State& state)
{
    zelk::ZelkMovieReader reader;
    reader.open(largeFrames(), nullptr);
    const uint64_t size = frameBytes + zelk::systemPageSize();
    const auto buffer = zelk::makeAlignedBuffer<uint8_t>(size, zelk::systemPageSize());
    zelk::ZelkMetadataPerFrameRecord record;
    for (auto _ : state)
        for (uint32_t frame = 0; frame < readFrames; ++frame)
            reader.readFrame(frame, &record, {buffer.get(), size}, zelk::convertedFrameHeader);
    state.SetBytesProcessed(int64_t(state.iterations() * readFrames * frameBytes));
}
BENCHMARK(readEveryClipFrame)->Unit(benchmark::kMillisecond);

void readPlainly(benchmark::State& state)
{
    zelk::File file;
    file.open(largeFrames().c_str());
    Bytes buffer(frameBytes);
    // The reads take consecutive pieces of 1 MiB from the start of the file, wherever its frames
    // lie, so as many bytes are asked for as in the two benchmarks above.
    for (auto _ : state)
        for (uint32_t frame = 0; frame < readFrames; ++frame)
            file.readAt(buffer.data(), buffer.size(), int64_t(frame * frameBytes));
    state.SetBytesProcessed(int64_t(state.iterations() * readFrames * frameBytes));
}
BENCHMARK(readPlainly)->Unit(benchmark::kMillisecond);

} // namespace

BENCHMARK_MAIN();
