// Checks that the library gets over a lack of memory or threads, and how much memory it keeps afterwards.

#include "api/clip/anamorphic.h"
#include "fuzz.h"
#include "platform/memory.h"
#include "shortage.h"
#include "temporary_folder.h"
#include "test_caller.h"
#include "values.h"

#include <algorithm>
#include <cstdio>

namespace zelk::test {
namespace {

// Results during the shortage are mostly ignored, since any step may fail. What counts is that the
// process survives, that an export agrees with its reported result, and that the library works
// again afterwards.
TEST_F(CodecTest, AllocationsMayFail)
{
    const TemporaryFolder folder;
    const std::string clipPath = folder / "clip.zelk", exportPath = folder / "export.zelk";
    std::filesystem::copy(ZELK_TEST_DATA "/variant1.zelk", clipPath);
    // Made before any shortage, so that refusals don't hit the test's own texts and values.
    const Text clipText(clipPath), exportText(exportPath), key("scene");
    const Value value("7");

    std::atomic<int> pictures = 0, exports = 0;
    // Gives up when the job couldn't be made. Otherwise it drops its reference right after
    // submitting, without waiting.
    const auto run = [](auto make) {
        IZelkJob* job = nullptr;
        if (make(&job) != S_OK) return;
        job->Submit();
        job->Release();
    };
    // A failed read may come without a frame. With one, the next job is submitted from inside the
    // callback, and WaitForJobs below has to cover that job too.
    callback->onRead = [&](IZelkJob*, HRESULT, IZelkFrame* frame) {
        if (frame) run([&](IZelkJob** job) { return frame->CreateDecodeAndProcessJob(nullptr, nullptr, job); });
    };
    callback->onProcess = [&](IZelkJob*, HRESULT result, IZelkProcessedImage*) { pictures += result == S_OK; };
    callback->onTrim = [&](IZelkJob*, HRESULT result) { exports += result == S_OK; };
    // Leaves at the first object that can't be made, and the references release what exists so
    // far.
    const auto useLibrary = [&] {
        Ref<IZelkCodec> codec;
        if (factory->CreateCodec(Out(codec)) != S_OK) return;
        codec->SetCallback(callback.get());
        Ref<IZelkClip> clip;
        if (codec->OpenClip(clipText, Out(clip)) != S_OK) return;
        clip->SetMetadata(key, value);
        clip->SaveSidecarFile();
        clip->ReloadSidecarFile();
        run([&](IZelkJob** job) { return clip->CreateReadJob(0, job); });
        run([&](IZelkJob** job) { return clip->CreateTrimJob(exportText, 0, 2, nullptr, nullptr, job); });
        codec->WaitForJobs();
    };

    fuzz(150, [&](std::mt19937& random, uint32_t) {
        exports = 0;
        // Grants 0 to 999 requests and then refuses 1 to 20 in a row, so the shortage can begin in
        // any step or not be reached at all.
        const uint32_t after = random() % 1000;
        memorySupply.refuse(after, 1 + random() % 20);
        useLibrary();
        memorySupply.restore();
        // Removing the file tests whether it exists and also clears the way for the next round. An
        // export that didn't report success must leave no file behind.
        EXPECT_EQ(std::remove(exportPath.c_str()) == 0, exports == 1);
    });
    // The rounds above have counted pictures too, so the count starts anew. One read leads to one
    // picture.
    pictures = 0;
    useLibrary();
    EXPECT_EQ(pictures, 1);
}

// A clip without its sound or its 3D LUT would look like one that never had them.
TEST_F(CodecTest, OpensAClipWholeOrNotAtAll)
{
    // A table of size 2 has 2 * 2 * 2 entries of three floats, which makes 8 * 3 * 4 = 96 bytes.
    const std::vector<MetadataItem> lut{textItem("post_3dlut_mode", "Embedded"),
        textItem("post_3dlut_embedded_name", "own"), textItem("post_3dlut_embedded_title", "Own"),
        u16Item("post_3dlut_embedded_size", 2), blobItem("post_3dlut_embedded_data", Bytes(96))};
    // Sums up a clip in five numbers. Each starts at zero, so a part that is lost shows up as a
    // zero.
    const auto contentOf = [](IZelkClip& clip) {
        uint64_t frames = 0;
        uint32_t soundRate = 0, motionCount = 0, startFrame = 0;
        bool dropFrame = false;
        Ref<IZelkPost3DLut> lut;
        clip.GetFrameCount(&frames);
        query<IZelkClipAudio>(clip)->GetAudioSampleRate(&soundRate);
        query<IZelkClipAccelerometer>(clip)->GetSampleCount(&motionCount);
        query<IZelkClipEx>(clip)->GetTimecodeInfo(&startFrame, &dropFrame);
        query<IZelkClipProcessingAttributes>(clip)->GetPost3DLut(Out(lut));
        return std::vector<uint64_t>{frames, soundRate, motionCount, startFrame, bool(lut)};
    };
    for (const uint32_t parts : {1, 2}) {
        // With so many frames, each track begins in another block of the file.
        const auto whole = contentOf(*makeClip({.frames = 600, .parts = parts, .metadata = lut}));
        // Proves that the complete clip has no zero among its numbers; otherwise the loss of that
        // part would go unnoticed below.
        EXPECT_EQ(std::ranges::count(whole, 0u), 0);
        const Text path(clipPath);
        for (Supply* const supply : {&readSupply, &memorySupply}) {
            // Refuses a single request, one later in each round, until opening finishes without
            // reaching it. If opening takes n requests, that makes n + 1 rounds.
            for (uint64_t granted = 0, refused = true; refused; ++granted) {
                Ref<IZelkClip> clip;
                supply->refuse(granted);
                codec->OpenClip(path, Out(clip));
                // Ends the shortage before the content is looked at, so that only the opening
                // suffers from it.
                refused = supply->restore();
                // Having no clip is fine only if a request was refused. A clip that opens in spite
                // of a refusal must be complete, which the next check demands.
                EXPECT_TRUE(clip || refused);
                EXPECT_EQ(clip ? contentOf(*clip) : whole, whole) << parts << " parts, " << granted << " granted";
            }
        }
    }
}

// The wrapper's own request is number 0 and passes. The refused one has to come from within
// alignedAlloc, which must then give null rather than a block whose size it couldn't record.
TEST(LargeBlocks, NeedMemoryForTheirSizesToo)
{
    memorySupply.refuse(1); // grants the block itself
    EXPECT_EQ(alignedAlloc(2'000'000, 32), nullptr);
    EXPECT_TRUE(memorySupply.restore());
}

TEST_F(CodecTest, AFrameValueThatFoundNoMemoryLeavesTheSidecarReadable)
{
    const auto clip = makeClip();
    ASSERT_EQ(read(*clip, 0), S_OK);
    const Text key("exposure");
    const Value stops(1.0f);
    // Moves the refusal one allocation further each round and stops once SetMetadata gets by
    // without meeting it.
    for (uint64_t allocation = 0, refused = true; refused; ++allocation) {
        memorySupply.refuse(allocation);
        frame->SetMetadata(key, stops);
        // Saving and reloading come after this, with memory available again, so a failure there is
        // due to what SetMetadata left behind.
        refused = memorySupply.restore();
        bool attached = false;
        EXPECT_EQ(clip->SaveSidecarFile() | clip->ReloadSidecarFile() | clip->GetSidecarFileAttached(&attached), S_OK);
        EXPECT_TRUE(attached) << allocation;
    }
}

TEST_F(CodecTest, AReloadThatFoundNoMemoryLeavesTheSidecarItsValues)
{
    const auto clip = makeClip();
    const auto attributes = query<IZelkClipProcessingAttributes>(*clip);
    attributes->SetClipAttribute(ZelkClipAttributeContrast, Value(1.5f));
    attributes->SetClipAttribute(ZelkClipAttributeSidecarLutName, Value("name"));
    attributes->SetClipAttribute(ZelkClipAttributeSidecarLutTitle, Value("title"));
    attributes->SetClipAttribute(ZelkClipAttributeSidecarLutSize, Value(uint16_t(2)));
    // 24 floats are the 2 * 2 * 2 entries of three that the size of 2 calls for.
    ASSERT_EQ(attributes->SetClipAttribute(ZelkClipAttributeSidecarLutData, Value(std::vector<float>(24))), S_OK);
    ASSERT_EQ(clip->SaveSidecarFile(), S_OK);
    // The yardstick for all rounds: the file as written from the complete set of values.
    const Bytes saved = readFile(folder / "clip.sidecar");
    for (uint64_t allocation = 0, refused = true; refused; ++allocation) {
        memorySupply.refuse(allocation);
        clip->ReloadSidecarFile();
        refused = memorySupply.restore();
        // Writes what the clip holds after the reload. A value lost on the way would be missing
        // from the file and make it differ.
        clip->SaveSidecarFile();
        // ASSERT, because the next round would reload the file that this one has spoiled.
        ASSERT_EQ(readFile(folder / "clip.sidecar"), saved) << allocation;
    }
}

TEST_F(CodecTest, FailsWhileThereAreNoThreadsAndWorksAfterwards)
{
    const Text path(samplePath("variant1"));
    HRESULT prepared = S_OK;
    // The preparation may fail in its call or later on its thread, so the second step below
    // combines the call's result with this one.
    callback->onPrepare = [&](void*, HRESULT result) { prepared = result; };
    Ref<IZelkCodec> made;
    // The order matters: the last step uses the codec that the first one has made in its final,
    // successful round.
    const std::function<HRESULT()> steps[] = {[&] { return factory->CreateCodec(Out(made)); },
        [&] {
            const HRESULT result = codec->PreparePipeline(ZelkPipelineCpu, nullptr, nullptr, nullptr);
            codec->WaitForJobs();
            return result == S_OK ? prepared : result;
        },
        [&] { return made->OpenClip(path, Out<IZelkClip>()); }};
    for (const auto& step : steps) {
        for (uint64_t threads = 0, refused = true; refused; ++threads) {
            // Refuses a thousand requests rather than one, so that trying again within a step
            // doesn't get a thread either.
            threadSupply.refuse(threads, 1000);
            const HRESULT result = step();
            refused = threadSupply.restore();
            EXPECT_EQ(result, refused ? E_FAIL : S_OK) << threads;
            // With no thread granted, a step must have been refused. This shows that each step
            // really asks for one.
            EXPECT_TRUE(refused || threads > 0);
        }
    }

    // Once the pipeline is set up, no job needs another thread.
    threadSupply.refuse(0, 1000);
    IZelkJob* job = nullptr;
    EXPECT_EQ(read(*openSample("variant1"), 0), S_OK);
    EXPECT_EQ(frame->CreateDecodeAndProcessJob(nullptr, nullptr, &job), S_OK);
    EXPECT_EQ(finish(job), S_OK);
    // False means that not even one thread was requested since the refusal began.
    EXPECT_FALSE(threadSupply.restore());
}

TEST_F(CodecTest, KeepsTheRebuiltPlanesOfOneFrameAtMostWhenIdle)
{
    // Keeps the number of jobs at work small, so that the number of blocks doesn't depend on the
    // machine.
    codec->configuration().SetCpuThreadCount(1);
    const auto anamorphic = Ref<IZelkAnamorphicOverride>::take(new ZelkAnamorphicOverride(ZelkAnamorphic200));
    Ref<IZelkClip> clip;
    ASSERT_EQ(codec->OpenClipWithAnamorphicOverride(Text(samplePath("variant1")), anamorphic.get(), Out(clip)), S_OK);
    ASSERT_EQ(read(*clip, 0), S_OK);
    // The function left by the read refers to local variables of finish() that are gone. These
    // jobs don't go through finish(), so it must not be called again.
    callback->onProcess = nullptr;
    // Taken after the read, so the blocks that the frame itself holds aren't counted as new.
    const int before = alignedBlocks;

    std::vector<IZelkJob*> jobs(32);
    for (IZelkJob*& job : jobs) ASSERT_EQ(frame->CreateDecodeAndProcessJob(nullptr, nullptr, &job), S_OK);
    // The reference taken here is released at the end of the statement, which leaves the job to
    // the codec.
    for (IZelkJob* job : jobs) EXPECT_EQ(Ref<IZelkJob>::take(job)->Submit(), S_OK);
    codec->WaitForJobs();
    codec->dispatcher().context().flush(nullptr, nullptr);
    // 32 jobs have run, yet at most one block may remain on top of those from before.
    EXPECT_LE(alignedBlocks, before + 1);
}

TEST_F(CodecTest, KeepsThePicturesMemoryBesideManyReadFrames)
{
    const auto clip = openSample("variant1");
    // Keeps 70 frames alive at once. Without this, each read would drop the frame before it.
    std::vector<Ref<IZelkFrame>> frames(70);
    for (Ref<IZelkFrame>& kept : frames) {
        ASSERT_EQ(read(*clip, 0), S_OK);
        kept = frame;
    }
    const int before = alignedBlocks;
    IZelkJob* job = nullptr;
    ASSERT_EQ(frame->CreateDecodeAndProcessJob(nullptr, nullptr, &job), S_OK);
    ASSERT_EQ(finish(job), S_OK);
    // Releases the picture, so the two blocks counted next are ones that the library holds on to
    // by itself.
    image = nullptr;
    EXPECT_EQ(alignedBlocks, before + 2); // the planes and the picture
}

} // namespace
} // namespace zelk::test
