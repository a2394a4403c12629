// Runs whole frames through the frame job. Checks their planes and pictures, also while the workers are busy with
// others, and which frames are refused.

#include "colour/processing_parameters.h"
#include "corvantine_raw_api.h"
#include "decode/decode_state.h"
#include "decode/frame_job_scheduler.h"
#include "decode/services/back_end.h"
#include "decode/services/instruction_set_services.h"
#include "decode/tile_geometry.h"
#include "decoder_frames.h"
#include "frame_planes.h"
#include "fuzz.h"
#include "platform/memory.h"

#include <condition_variable>
#include <cstring>
#include <filesystem>
#include <functional>
#include <future>
#include <gtest/gtest.h>
#include <mutex>
#include <random>
#include <utility>

namespace zelk::test {
namespace {

// Runs frames through FrameJobScheduler and compares the raw bytes that it leaves in its buffers.
// makeFrame pairs the stored bytes with a converted header, Job turns the pair into a request with
// buffers of its own, and Scheduler submits it and counts the reports that come back from the
// workers. A job must stay alive and in place until finish returns, because the request points
// into it. The tests compare results with stored planes, with a reference decoder, or with a
// second run under other conditions, such as other tiles, worker counts or old buffer contents.
struct Frame {
    Bytes bytes;
    ZelkFrameHeader header;
};

// The frame has no bytes when its header is refused.
Frame makeFrame(Bytes bytes)
{
    Frame frame{std::move(bytes), {}};
    std::memcpy(&frame.header, frame.bytes.data(), sizeof frame.header);
    if (!convertFrameHeader(frame.header, frame.bytes.size(), 0)) frame.bytes.clear();
    return frame;
}

Frame sampleFrame(int variant)
{
    return makeFrame(readSampleFrame("variant" + std::to_string(variant)));
}

// Built once and shared by all jobs, so the parameters are the same object with the same
// generation in each submission.
const ProcessingParameters& plainParameters()
{
    static const auto parameters = [] {
        auto plain = std::make_unique<ProcessingParameters>();
        plain->curveLinearSlope = 16;
        // The quadratic part meets the linear one at the threshold: 256 * 256 / 256 + 14 * 256 +
        // 256 = 4096, which is also 16 * 256. The slopes agree there too, 2 + 14 = 16. Change
        // these values together, or the curve gets a step.
        plain->curveQuadratic2 = 1.0f / 256;
        plain->curveQuadratic1 = 14;
        plain->curveQuadratic0 = 256;
        plain->curveThreshold = 256;
        plain->curveValueAtThreshold = 4096;
        plain->inputBlackLevel = 256;
        plain->whiteBalanceGains = {1.5f, 1, 1.25f};
        plain->reconstructionLevel = 16;
        // Each row of three adds up to 1, so equal channels stay equal.
        plain->colourMatrix = {1.5f, -0.25f, -0.25f, 0, 1, 0, 0, -0.5f, 1.5f};
        for (size_t i = 0; i < outputLutSize; ++i) plain->outputLut[i] = float(i) / (outputLutSize - 1);
        plain->saturation = 1;
        plain->headroomScale = 0.5f;
        plain->generation = 1;
        return plain;
    }();
    return *parameters;
}

struct Settings {
    uint32_t jobFlags = 7;
    uint32_t scale = 0; // counted from the finest that the frame holds
    uint32_t anamorphicMode = 0;
    bool dither = true;
    // Any value will do as long as it is known. expectSameResults runs a frame with two of them to
    // find bytes that the job didn't write.
    uint8_t oldContents = 0xA5; // what the buffers hold before the job
};

struct Result {
    Bytes planes, picture;
    bool operator==(const Result&) const = default;
};

// A request with its own buffers, which have exactly the bytes that the frame needs.
struct Job {
    // Works out the buffer sizes from the block tables and not through computeBufferSizes. The
    // request then points to the job's own header and crop, so a test can change those after
    // construction and the change reaches the scheduler.
    Job(const Frame& frame, const Settings& settings) : settings(settings), header(frame.header)
    {
        // Asks for the whole frame. The geometry takes the border off and turns the requested
        // scale into an index that the frame holds, which is why the index is read back from it
        // below.
        const auto geometry = computeScaledGeometry(header, {0, 0, header.width, header.height}, settings.scale);
        crop = geometry.rectangle;
        const ScaledBlock& block = MacroblockScaleTable[header.layoutVariant][geometry.scaleIndex];
        const BlockSize& stored = blockSizePair(header);
        // The divisions drop a macroblock that would be incomplete.
        const uint32_t blocks = (header.width / stored.columns) * (header.height / stored.rows);
        samples = blocks * (block.plane0.rows * block.plane0.columns + 2 * block.chroma.rows * block.chroma.columns);
        // What is stored depends on how far the job goes: coefficient planes at full size, rebuilt
        // planes, or interleaved records when neither the aux plane nor a picture is wanted.
        if (settings.jobFlags & JobFlagCoefficientPlanes)
            samples = uint32_t(header.width) * header.height + blocks * 64;
        else if (!(settings.jobFlags & (JobFlagAuxPlane | JobFlagProcess)))
            samples = blocks * InterleavedBlockSamples[header.layoutVariant][geometry.scaleIndex];
        const uint32_t auxSize = hasAuxPlane(header, geometry.scaleIndex) ? blocks * auxBytes(header) : 0;
        // Samples take two bytes each, and the aux values follow after the last plane.
        allocate(request.buffers.decodedBuffer, decoded, samples * sizeof(uint16_t) + auxSize);
        if (settings.jobFlags & JobFlagProcess) {
            // Scales the crop by the ratio of the rebuilt block to the stored one. If blocks
            // stored 16 wide are rebuilt 8 wide, a crop of 464 gives 232 pixels. The picture takes
            // 4 bytes for each pixel.
            width = crop.width * block.plane0.columns / stored.columns;
            allocate(
                request.buffers.processedBuffer, picture, width * (crop.height * block.plane0.rows / stored.rows) * 4);
        }
        // The job owns a copy, so the frame may go away while the job is still running.
        bitstream = frame.bytes;
        request.frameHeader = &header;
        request.scaledGeometry = &crop;
        request.buffers.bitstream.pointer = bitstream.data();
        request.resourceFormat = ZelkResourceFormatRgba8;
        request.scaleIndex = geometry.scaleIndex;
        request.anamorphicMode = settings.anamorphicMode;
        request.boundaryFilterEnabled = 1;
        request.ditherEnabled = settings.dither;
    }

    // Fills the whole buffer before the job, so that contents are known even where nothing is
    // written. The job lends the memory and frees it itself.
    void allocate(JobBuffer& buffer, AlignedBuffer<uint8_t>& memory, uint32_t size) const
    {
        memory = makeAlignedBuffer<uint8_t>(size, 32);
        std::memset(memory.get(), settings.oldContents, size);
        buffer = {memory.get(), nullptr, size, JobBufferKind::Borrowed};
    }

    // Without a picture, the pointer is null and the size 0, so the second range is empty.
    Result result() const
    {
        return {{decoded.get(), decoded.get() + request.buffers.decodedBuffer.size},
            {picture.get(), picture.get() + request.buffers.processedBuffer.size}};
    }

    Settings settings;
    ZelkFrameHeader header;
    FrameRectangle crop;
    Bytes bitstream;
    AlignedBuffer<uint8_t> decoded, picture;
    uint32_t samples; // in all three planes
    uint32_t width;   // of the picture
    FrameJobRequest request{};
};

// Counts submitted jobs and finished ones, so a test can wait until the workers have reported them
// all. The counts are never reset. One scheduler can therefore serve many rounds, as long as each
// accepted job reports exactly once.
class Scheduler : JobStepReceiver {
public:
    explicit Scheduler(uint32_t workers = 0)
    {
        scheduler.startWorkers(workers);
        scheduler.setDispatcher(this);
        scheduler.setInstructionSet(&neonInstructionSetServices());
    }

    // A refused job isn't counted, since finish would wait for its report forever. The count isn't
    // guarded by the mutex, so submit and finish must not overlap on different threads.
    bool submit(Job& job)
    {
        const bool accepted = scheduler.submitFrameJob(job.settings.jobFlags, &plainParameters(), &job.request, &job);
        submitted += accepted;
        return accepted;
    }
    // Returns once the reports have caught up. Results may be read only after this.
    void finish()
    {
        std::unique_lock lock(mutex);
        changed.wait(lock, [&] { return done == submitted; });
    }
    Result run(const Frame& frame, const Settings& settings)
    {
        Job job(frame, settings);
        EXPECT_TRUE(submit(job));
        finish();
        return job.result();
    }

    // Runs on the reporting thread before the job is counted. Set it before the first submission.
    std::function<void()> beforeReport = [] {};

private:
    void onJobStepDone(bool success, void*) override
    {
        // Called before the mutex is taken, so a hook that blocks doesn't hold the lock as well.
        beforeReport();
        const std::lock_guard lock(mutex);
        EXPECT_TRUE(success);
        ++done;
        changed.notify_all();
    }

    std::mutex mutex;
    std::condition_variable changed;
    size_t submitted = 0, done = 0;
    // Declared last and so destroyed first, while the mutex, the condition and the hook that
    // reports use still exist.
    FrameJobScheduler scheduler;
};

// The bits can be used apart: 1 alone stops at the coefficients, 7 goes on to the planes, and 8
// alone makes a picture from planes that are already in the buffer.
constexpr uint32_t decode = 7, process = 8;

// Returns how many scales the sample's clip has, from its finest on.
uint32_t scaleCount(const Frame& frame)
{
    // The header's own scaleCount won't do here, because it is 1 for a frame of three planes,
    // which can still be decoded at four scales.
    return 4 - frame.header.scaleOffset();
}

TEST(FrameJob, DecodesTheSampleFrames)
{
    const std::array<std::string, 4> scales{"full", "half", "quarter", "eighth"};
    Scheduler scheduler;
    int files = 0;
    for (const auto& entry : std::filesystem::directory_iterator(ZELK_TEST_DATA)) {
        if (entry.path().extension() != ".planes") continue;
        ++files;
        const std::string name = entry.path().stem();
        // The names have the variant's digit at place 7 and the scale from place 9 up to the next
        // hyphen, so "variant2-half" gives variant 2 and scale 1.
        const int variant = name[7] - '0';
        const std::string scaleName = name.substr(9, name.find('-', 9) - 9);
        const uint32_t scale = uint32_t(std::find(scales.begin(), scales.end(), scaleName) - scales.begin());
        const Frame frame = sampleFrame(variant);
        const Bytes planes = scheduler.run(frame, {.scale = scale}).planes, expected = readFile(entry.path());
        ASSERT_EQ(planes.size(), expected.size()) << name;

        // Where a transform may round a half either way, a few samples are one unit apart.
        const bool exact = variant != 0 && (scale == 0 || (variant == 2 && scale == 1));
        // This job is never submitted. It is built for its sample count, which tells where the aux
        // bytes begin.
        const uint32_t samples = Job(frame, {.scale = scale}).samples;
        uint32_t unequal = 0, largest = 0;
        for (uint32_t i = 0; i < samples; ++i) {
            int16_t pair[2];
            std::memcpy(&pair[0], &planes[2 * i], 2);
            std::memcpy(&pair[1], &expected[2 * i], 2);
            const uint32_t difference = uint32_t(std::abs(pair[0] - pair[1]));
            unequal += difference != 0;
            largest = std::max(largest, difference);
        }
        // Inexact cases may differ in at most 2% of the samples, and then by no more than 1.
        EXPECT_LE(unequal, exact ? 0 : samples / 50) << name;
        EXPECT_LE(largest, 1u) << name;
        // The aux values after the samples must match exactly in all cases.
        EXPECT_TRUE(std::equal(planes.begin() + 2 * samples, planes.end(), expected.begin() + 2 * samples)) << name;
    }
    // Without this count the test would pass on a folder that has lost its files.
    EXPECT_EQ(files, 15);
}

Frame encode(const FrameSettings& settings, float grain = 0.3f)
{
    const Frame frame = makeFrame(encodeFrame(settings, movingScene(0, grain)));
    EXPECT_FALSE(frame.bytes.empty());
    return frame;
}

// Compares the job with decodeFrame, the reference. The columns of 144, 288 and 48 fill the width
// of 480, and the third tile row has 244 - 192 = 52 lines left of its 96.
TEST(FrameJob, JoinsTheTilesOfEveryLayout)
{
    Scheduler scheduler;
    for (uint32_t variant = 0; variant < 4; ++variant) {
        // Variant 2 is tried with the aux codes 0 to 2, the others with 0 to 3.
        for (uint8_t auxDepthCode = 0; auxDepthCode < (variant == 2 ? 3 : 4); ++auxDepthCode) {
            FrameSettings encoding = unevenTiles(variant, auxDepthCode);
            encoding.ditherLevel = 300;
            const Frame frame = encode(encoding);
            // convertFrame changes the bytes in place, so the reference gets a copy and the job
            // keeps the stored form.
            Bytes converted = frame.bytes;
            ASSERT_TRUE(convertFrame(converted));
            for (uint32_t scale = 0; scale < scaleCount(frame); ++scale) {
                for (bool dither : {false, true}) {
                    const Settings settings{.scale = scale, .dither = dither};
                    const uint32_t scaleIndex = effectiveScaleIndex(scale, frame.header);
                    FramePlanes planes = decodeFrame(converted, scaleIndex, dither);
                    // Jobs run with the boundary filter on, so the reference must smooth too. This
                    // applies where the scale has aux values of whole bytes; values of 4 bits are
                    // left out.
                    if (hasAuxPlane(frame.header, scaleIndex) && auxBits(frame.header) % 8 == 0)
                        smoothTileBoundaries(planes, converted, scaleIndex);
                    Bytes expected;
                    // The planes are joined in the order of the decoded buffer, with the aux plane
                    // last.
                    const auto append = [&](const auto& plane) {
                        const auto* bytes = reinterpret_cast<const uint8_t*>(plane.data());
                        expected.insert(expected.end(), bytes, bytes + plane.size() * sizeof plane[0]);
                    };
                    append(planes.plane0);
                    append(planes.plane1);
                    append(planes.plane2);
                    append(planes.auxPlane);
                    EXPECT_EQ(scheduler.run(frame, settings).planes, expected)
                        << "variant " << variant << ", code " << int(auxDepthCode) << ", scale " << scale;
                }
            }
        }
    }
}

// Back-ends get coefficients. These must not depend on how the frame was cut into tiles.
TEST(FrameJob, PlacesCoefficientsByMacroblock)
{
    Scheduler scheduler;
    for (uint32_t variant = 0; variant < 4; ++variant) {
        FrameSettings encoding = unevenTiles(variant, 2);
        const Frame tiled = encode(encoding);
        // The same scene and settings again, but as a single tile.
        encoding.columnWidths = {480};
        encoding.tileRows = 1;
        const Frame whole = encode(encoding);
        for (uint32_t scale = 0; scale < scaleCount(whole); ++scale) {
            const Settings records{.jobFlags = 1, .scale = scale, .dither = false};
            const Bytes expected = scheduler.run(whole, records).planes;
            EXPECT_EQ(scheduler.run(tiled, records).planes, expected) << "variant " << variant << ", scale " << scale;
            if (variant != 0) continue;
            // Adds the bit that asks for coefficient planes to the one for coefficients. This is
            // compared for variant 0 alone.
            const Settings planes{.jobFlags = 0x81, .scale = scale, .dither = false};
            EXPECT_EQ(scheduler.run(tiled, planes).planes, scheduler.run(whole, planes).planes) << "scale " << scale;
        }
    }
}

// A frame that holds all four scales gives 4 * 6 = 24 settings.
std::vector<Settings> allSettings(const Frame& frame)
{
    std::vector<Settings> all;
    for (uint32_t scale = 0; scale < scaleCount(frame); ++scale)
        for (uint32_t mode = 0; mode < 6; ++mode)
            all.push_back({.jobFlags = decode | process, .scale = scale, .anamorphicMode = mode});
    return all;
}

// If a band started before the rows that it reads are finished, the picture would show it.
TEST(FrameJob, WholeJobsMakeThePictureOfFinishedPlanes)
{
    Scheduler scheduler;
    for (int variant = 0; variant < 4; ++variant) {
        const Frame frame = sampleFrame(variant);
        for (Settings settings : allSettings(frame)) {
            const Result whole = scheduler.run(frame, settings);
            Job later(frame, settings);
            // The second job gets the finished planes and makes just the picture. Its flags are
            // changed after construction, so its buffers have the same sizes as those of the whole
            // job. As the planes are compared as well, making the picture must leave them
            // untouched.
            std::copy(whole.planes.begin(), whole.planes.end(), later.decoded.get());
            later.settings.jobFlags = process;
            ASSERT_TRUE(scheduler.submit(later));
            scheduler.finish();
            EXPECT_EQ(later.result(), whole)
                << variant << ", scale " << settings.scale << ", mode " << settings.anamorphicMode;
        }
    }
}

// Resampled pictures are made from rebuilt planes. They must show the same as other pictures.
TEST(FrameJob, SqueezesPicturesToHalfTheirRows)
{
    Scheduler scheduler;
    for (uint32_t variant = 0; variant < 4; ++variant) {
        // Encoded without grain, which would differ from row to row and blur the comparison.
        Frame frame = encode({.width = 480, .height = 240, .layoutVariant = variant}, 0);
        for (uint32_t scale = 0; scale < scaleCount(frame); ++scale) {
            Settings settings{.jobFlags = decode | process, .scale = scale};
            const Bytes full = scheduler.run(frame, settings).picture;
            settings.anamorphicMode = 5;
            const Bytes squeezed = scheduler.run(frame, settings).picture;
            // Built for its width alone and not submitted.
            const Job job(frame, settings);
            const uint32_t rowBytes = job.width * 4, rows = uint32_t(full.size()) / rowBytes / 2;
            double difference = 0;
            for (uint32_t i = 0; i < rows * rowBytes; ++i) {
                // Finds the upper of the two full rows that belong to a squeezed row. With 1856
                // bytes in a row, byte 2000 is byte 144 of row 1. It is compared with the mean of
                // the bytes 2 * 1856 + 144 = 3856 and 5712.
                const uint32_t place = i / rowBytes * 2 * rowBytes + i % rowBytes;
                difference += std::abs((full[place] + full[place + rowBytes]) / 2 - squeezed[i]);
            }
            // The mean difference must stay below 3 steps of 255. Resampling doesn't give an exact
            // average of two rows.
            EXPECT_LT(difference / (rows * rowBytes), 3) << "variant " << variant << ", scale " << scale;
        }
    }
}

TEST(FrameJob, GivesTheSameBytesWithAnyNumberOfWorkersAndFrames)
{
    Scheduler single(1), all;
    // Jobs are held by pointer because their requests point into them, and a growing vector would
    // move them.
    std::vector<std::unique_ptr<Job>> jobs;
    std::vector<Result> expected;
    for (int variant = 0; variant < 4; ++variant) {
        const Frame frame = sampleFrame(variant);
        for (const Settings& settings : allSettings(frame)) {
            expected.push_back(single.run(frame, settings));
            jobs.push_back(std::make_unique<Job>(frame, settings));
        }
    }
    // The same jobs run again, since the order in which workers take up their steps can differ
    // from round to round.
    for (int round = 0; round < 3; ++round) {
        for (const auto& job : jobs) ASSERT_TRUE(all.submit(*job)); // more than are admitted at once
        all.finish();
        for (size_t i = 0; i < jobs.size(); ++i) EXPECT_EQ(jobs[i]->result(), expected[i]) << i;
    }
}

// Each change is made to a finished job that would otherwise be accepted. In the case of the crop
// that wraps, y plus height comes to 0, so a check of the sum alone would let it pass. The LUT
// pointers just need to be something other than null.
TEST(FrameJob, RefusesWhatCannotBeDecoded)
{
    const Frame frames[] = {sampleFrame(0), sampleFrame(1)};
    struct Case {
        const char* name;
        void (*change)(Job& job);
        // An index into frames. Cases that change the tile grid of a frame of variant 0 set it to
        // 0.
        int variant = 1;
    };
    const Case cases[] = {
        {"no stage", [](Job& job) { job.settings.jobFlags = 0x40; }},
        {"no buffer", [](Job& job) { job.request.buffers.decodedBuffer.pointer = nullptr; }},
        {"3D LUT without data", [](Job& job) { job.request.lutSize = 33; }},
        {"3D LUT too large",
            [](Job& job) {
                job.request.lutSize = 256;
                job.request.buffers.lutBuffer.pointer = &job;
            }},
        {"3D LUT data without a size", [](Job& job) { job.request.buffers.lutBuffer.pointer = &job; }},
        {"unknown format", [](Job& job) { job.request.resourceFormat = ZelkResourceFormat(code("abcd")); }},
        {"crop at the left", [](Job& job) { job.crop.x = 0; }},
        {"crop at the top", [](Job& job) { job.crop.y = 0; }},
        {"crop at the right", [](Job& job) { job.crop.width = job.header.width - job.crop.x; }},
        {"crop at the bottom", [](Job& job) { job.crop.height = job.header.height - job.crop.y; }},
        {"crop that wraps", [](Job& job) { job.crop.height = -job.crop.y; }},
        {"no tile columns", [](Job& job) { job.header.tileColumns = 0; }},
        {"no tile rows", [](Job& job) { job.header.tileRows = 0; }},
        {"widths that don't add up", [](Job& job) { job.header.tileColumnWidths[0] -= 16; }},
        {"more tile columns than widths", [](Job& job) { job.header.tileColumns = 33; }, 0},
        {"more tile rows than the grid holds",
            [](Job& job) {
                job.header.tileRows = 33;
                job.header.tileRowHeight = 1;
            },
            0},
        {"tile rows higher than the frame", [](Job& job) { job.header.tileRowHeight = job.header.height; }, 0},
        {"tile rows without height", [](Job& job) { job.header.tileRowHeight = 0; }, 0},
        {"aux values of three bytes", [](Job& job) { job.header.flags = 3 << 1 | 1 << 3; }},
        {"planes beyond 4 GiB",
            [](Job& job) {
                job.header.width = job.header.height = 0xFFFF;
                job.header.tileColumns = job.header.tileRows = 1;
                job.header.tileColumnWidths[0] = 0xFFFF;
            }},
    };
    Scheduler scheduler;
    for (const Case& test : cases) {
        Job job(frames[test.variant], {.jobFlags = decode | process});
        test.change(job);
        for (int i = 0; i < 40; ++i) EXPECT_FALSE(scheduler.submit(job)) << test.name; // none may keep its place
    }
    // With 40 refusals for each case, places that weren't given back would have used up the 32
    // that exist, and this job would never get in.
    Job job(frames[1], {});
    EXPECT_TRUE(scheduler.submit(job));
    scheduler.finish();
}

// Both runs must be refused, or give the same planes whatever the buffers held before.
void expectSameResults(Scheduler& scheduler, const Frame& frame, Settings settings, const std::string& name)
{
    Job first(frame, settings);
    settings.oldContents = 0;
    Job second(frame, settings);
    const bool accepted = scheduler.submit(first);
    // The contents of the buffers must not decide whether a job is accepted either.
    EXPECT_EQ(accepted, scheduler.submit(second)) << name;
    scheduler.finish();
    if (!accepted) return;
    EXPECT_EQ(first.result().planes, second.result().planes) << name;
}

TEST(FrameJob, KeepsTheRestOfADamagedFrame)
{
    Scheduler scheduler;
    for (int variant = 0; variant < 4; ++variant) {
        const Frame frame = sampleFrame(variant);
        const ZelkFrameHeader& header = frame.header;
        Frame damaged = frame;
        const uint32_t column = header.tileColumns - 1, row = header.tileRows - 1; // the last tile
        for (uint32_t i = 0; i < header.scaleCount; ++i) {
            const TilePartition range = tilePartition(header, i, column, row);
            // Overwrites the bytes from one third to five sixths of the partition, so the damage
            // stays inside it. In a partition of 600 bytes these are 200 to 499.
            std::fill_n(&damaged.bytes[range.offset + range.size / 3], range.size / 2, 0xFF);
        }
        for (uint32_t scale = 0; scale < scaleCount(frame); ++scale) {
            const std::string name = "variant " + std::to_string(variant) + ", scale " + std::to_string(scale);
            expectSameResults(scheduler, damaged, {.scale = scale}, name);

            Job good(frame, {.scale = scale}), bad(damaged, {.scale = scale});
            // The boundary filter would carry the damage over the edge into good tiles.
            good.request.boundaryFilterEnabled = bad.request.boundaryFilterEnabled = 0;
            ASSERT_TRUE(scheduler.submit(good) && scheduler.submit(bad));
            scheduler.finish();
            // Makes sure that the damage has an effect, or the comparison below would prove
            // nothing.
            EXPECT_NE(good.result(), bad.result()) << name;
            const auto geometry = computeTileGeometry(header, good.request.scaleIndex, good.crop);
            const uint32_t stride = geometry->planeWidth;
            // The tile's first macroblock times the size of a rebuilt block gives its first sample
            // in the first plane.
            const uint32_t left = geometry->columns[column].first * geometry->block.plane0.columns;
            const uint32_t top = geometry->rows[row].first * geometry->block.plane0.rows;
            const auto *goodSamples = reinterpret_cast<const uint16_t*>(good.decoded.get()),
                       *badSamples = reinterpret_cast<const uint16_t*>(bad.decoded.get());
            uint32_t unequal = 0;
            for (uint32_t y = 0; y < geometry->planeHeight; ++y)
                for (uint32_t x = 0; x < (y < top ? stride : left); ++x)
                    unequal += goodSamples[y * stride + x] != badSamples[y * stride + x];
            EXPECT_EQ(unequal, 0u) << name;
        }
    }
}

TEST(FrameJob, ClearsWhatNoTileDecodes)
{
    Scheduler scheduler;
    for (int variant = 0; variant < 4; ++variant) {
        Frame frame = sampleFrame(variant);
        ZelkFrameHeader& header = frame.header;
        if (header.tileColumns > 1) { // let two tiles meet inside a macroblock
            // The widths still add up to the frame's width, since a frame whose widths don't is
            // refused.
            header.tileColumnWidths[0] += 5;
            header.tileColumnWidths[1] -= 5;
        }
        header.tileRowHeight += 3;
        // Tried for planes and for coefficients, as the two are stored in different ways.
        for (uint32_t flags : {decode, 1u}) expectSameResults(scheduler, frame, {.jobFlags = flags}, "uneven tiles");
        // One partition begins after the frame's end, and the offsets fall.
        header.partitionOffsets[1] = header.frameSize + 8;
        expectSameResults(scheduler, frame, {}, "partition outside the frame");
    }
}

TEST(FrameJob, SurvivesRandomDamage)
{
    Scheduler scheduler;
    fuzz(200, [&](std::mt19937& random, uint32_t round) {
        Bytes bytes = readSampleFrame("variant" + std::to_string(round % 4));
        const uint32_t headerBytes = random() % 3;
        // Starts at byte 8, so the magic and the frame size stay intact and more of the frames get
        // past the header check.
        for (uint32_t n = 0; n < headerBytes; ++n) bytes[8 + random() % 200] = uint8_t(random());
        for (uint32_t n = random() % 20; n > 0; --n)
            bytes[frameHeaderSize + random() % (bytes.size() - frameHeaderSize)] = uint8_t(random());
        const Frame frame = makeFrame(std::move(bytes));
        // Refused frames are skipped, and so are those whose changed size exceeds 1,048,576
        // pixels, to keep the buffers small.
        if (frame.bytes.empty() || frame.header.width * frame.header.height > 1 << 20) return;
        const uint32_t scale = random() % scaleCount(frame);
        expectSameResults(scheduler, frame, {.jobFlags = decode | process, .scale = scale}, std::to_string(round));
    });
}

TEST(FrameJob, AdmitsOnly32FramesAtOnce)
{
    std::promise<void> gate;
    const std::shared_future<void> open = gate.get_future().share();
    Scheduler scheduler(1);
    // Holds back each report until the gate opens, and with it the one worker that there is.
    scheduler.beforeReport = [&] { open.wait(); };
    const Frame frame = sampleFrame(1);
    const Settings settings{.scale = 3};
    std::vector<std::unique_ptr<Job>> jobs;
    // One job for the blocked report, 32 for the places and one that finds no place.
    for (int i = 0; i < 34; ++i) jobs.push_back(std::make_unique<Job>(frame, settings));
    // The first job is done, but its report blocks the only worker. 32 more wait behind it.
    for (int i = 0; i < 33; ++i) ASSERT_TRUE(scheduler.submit(*jobs[i]));
    // Submitted from another thread, because submit is expected to wait here instead of refusing.
    auto last = std::async(std::launch::async, [&] { return scheduler.submit(*jobs[33]); });
    EXPECT_EQ(last.wait_for(std::chrono::milliseconds(50)), std::future_status::timeout);
    // The future is shared, so this one call releases all the reports.
    gate.set_value();
    // Must come before finish, which reads the count that the other thread changes in submit.
    EXPECT_TRUE(last.get());
    scheduler.finish();
}

} // namespace
} // namespace zelk::test
