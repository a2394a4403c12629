// Reads frames of real clips, asks for their values, and turns them into pictures.

#include "api/clip/frame.h"
#include "api/devices/resource_manager.h"
#include "api/values/variant.h"
#include "clip_maker.h"
#include "decode/services/plugin_manager.h"
#include "frame_encoder.h"
#include "joining_thread.h"
#include "scarce_memory.h"
#include "test_caller.h"

#include <cstddef>
#include <fstream>
#include <iterator>
#include <sys/mman.h>

namespace zelk::test {
namespace {

// An object of the caller's own, which doesn't know the library's private identifiers.
struct ForeignFrameAttributes final : Object<IZelkFrameProcessingAttributes> {
    // All five methods report success and leave their outputs untouched, so when a job refuses
    // this object, the refusal can't be an error passed on from one of them.
    HRESULT GetFrameAttribute(ZelkFrameAttribute, VARIANT*) override { return S_OK; }
    HRESULT SetFrameAttribute(ZelkFrameAttribute, const VARIANT*) override { return S_OK; }
    HRESULT GetFrameAttributeRange(ZelkFrameAttribute, VARIANT*, VARIANT*, bool*) override { return S_OK; }
    HRESULT GetFrameAttributeList(ZelkFrameAttribute, VARIANT*, uint32_t*, bool*) override { return S_OK; }
    HRESULT GetIsoList(uint32_t*, uint32_t*, bool*) override { return S_OK; }
};

// The tests work on two results that finish() leaves behind: a read job's frame in `frame` and a
// processing job's picture in `image`. A later finish() replaces them, so a test that still needs
// the earlier one must hold it in a Ref of its own.
class FrameTest : public CodecTest {
protected:
    // The manual decoders can use the buffer too. It must outlast the work on the frame.
    AlignedBuffer<uint8_t> readIntoBuffer(IZelkClip& clip, uint64_t index)
    {
        uint32_t size = 0;
        const auto clipEx = query<IZelkClipEx>(clip);
        // A fatal ASSERT can't be used in a function that returns a value, so the steps here only
        // record their failures and go on.
        EXPECT_EQ(clipEx->GetRawFrameBufferSize(index, &size), S_OK);
        auto buffer = makeAlignedBuffer<uint8_t>(size, systemPageSize());
        IZelkJob* job = nullptr;
        EXPECT_EQ(clipEx->CreateReadJobIntoBuffer(index, buffer.get(), size, &job), S_OK);
        // The read also leaves its frame in `frame`, so a caller gets the frame and the bytes
        // behind it from one call.
        EXPECT_EQ(finish(job), S_OK);
        return buffer;
    }

    // Gives the error of creating the job if there is one, and otherwise the result with which the
    // job completed. A test that expects a failure here doesn't tell the two apart.
    HRESULT develop(
        IZelkClipProcessingAttributes* clipAttributes = nullptr, IZelkFrameProcessingAttributes* attributes = nullptr)
    {
        IZelkJob* job = nullptr;
        const HRESULT result = Ref(frame)->CreateDecodeAndProcessJob(clipAttributes, attributes, &job);
        // The job pointer must be set exactly when creation succeeds, which is checked on every
        // call.
        EXPECT_EQ(job != nullptr, result == S_OK);
        // finish() doesn't preserve `frame`, while many tests develop the same frame several
        // times. The copy is put back afterwards.
        const Ref<IZelkFrame> kept = frame;
        const HRESULT finished = result == S_OK ? finish(job) : result;
        frame = kept;
        return finished;
    }

    // Copies the picture out, so that it can be compared after the next job has replaced `image`.
    // It reads the resource as host memory; a back-end's resource has to be mapped with
    // GetResourceHostPointer instead.
    std::vector<uint8_t> pixels()
    {
        void* resource = nullptr;
        uint32_t width = 0, height = 0;
        ZelkResourceFormat format{};
        image->GetResource(&resource);
        image->GetWidth(&width);
        image->GetHeight(&height);
        image->GetResourceFormat(&format);
        const auto* const bytes = static_cast<const uint8_t*>(resource);
        // The length comes from the dimensions, not from GetResourceSizeBytes, which counts whole
        // pages. A picture of 352x184 at 4 bytes per pixel gives 259072 bytes here, but takes
        // 262144 in pages of 4096, and the padding must not enter a comparison. Widening `width`
        // first keeps the product out of 32 bits.
        return {bytes, bytes + size_t{width} * height * bytesPerPixel(format)};
    }
};

TEST_F(FrameTest, EveryScaleAndFormatGivesAPictureOfItsSize)
{
    // Formats and scales are paired by index, so both lists need the same length. Nine pairs for
    // each of four clips make 36 pictures, not every combination.
    constexpr ZelkResourceFormat formats[] = {ZelkResourceFormatRgba8, ZelkResourceFormatBgra8, ZelkResourceFormatRgb16,
        ZelkResourceFormatRgba16, ZelkResourceFormatBgra16, ZelkResourceFormatPlanar16, ZelkResourceFormatRgbFloat,
        ZelkResourceFormatPlanarFloat, ZelkResourceFormatBgraFloat};
    // The last entry is none of the named scales. The setter takes it all the same, and a picture
    // must still come out of it.
    constexpr ZelkResolutionScale scales[] = {ZelkResolutionScaleFull, ZelkResolutionScaleHalf,
        ZelkResolutionScaleQuarter, ZelkResolutionScaleEighth, ZelkResolutionScaleFullFlipped,
        ZelkResolutionScaleHalfFlipped, ZelkResolutionScaleQuarterFlipped, ZelkResolutionScaleEighthFlipped,
        ZelkResolutionScale(code("abcd"))};
    for (const char* name : {"variant0", "variant1", "variant2", "variant3"}) {
        const auto clip = openSample(name);
        ASSERT_EQ(read(*clip, 0), S_OK);
        for (size_t i = 0; i < std::size(scales); ++i) {
            EXPECT_EQ(frame->SetResolutionScale(scales[i]), S_OK);
            EXPECT_EQ(frame->SetResourceFormat(formats[i]), S_OK);
            ASSERT_EQ(develop(), S_OK) << name << ' ' << i;
            uint32_t width = 0, height = 0, imageWidth = 0, imageHeight = 0, size = 0;
            ZelkResourceFormat format{};
            EXPECT_EQ(query<IZelkFrameSizes>(*frame)->GetProcessedResolution(&width, &height), S_OK);
            image->GetWidth(&imageWidth);
            image->GetHeight(&imageHeight);
            image->GetResourceFormat(&format);
            image->GetResourceSizeBytes(&size);
            // Without this, a frame and a picture that both claim a width of 0 would agree with
            // each other and pass.
            EXPECT_GT(width, 0u);
            EXPECT_EQ(width, imageWidth);
            EXPECT_EQ(height, imageHeight);
            EXPECT_EQ(format, formats[i]);
            EXPECT_EQ(size, inWholePages(width * height * bytesPerPixel(format)));
        }
    }
}

// Decoding and developing in two separate jobs gives the planes that we know for the frame, and the same picture as one
// job.
TEST_F(FrameTest, ManualDecodersDoTheSameInTwoJobs)
{
    // `planes` is the name, without its extension, of the file that holds the expected decoded
    // bytes for this clip at this scale.
    struct Case {
        const char* clip;
        ZelkResolutionScale scale;
        const char* planes;
    };
    const Case cases[] = {
        {"variant0", ZelkResolutionScaleFull, "variant0-full-384x216-192x108"},
        {"variant1", ZelkResolutionScaleFull, "variant1-full-384x216-192x108"},
        {"variant2", ZelkResolutionScaleHalf, "variant2-half-256x144-128x72"},
        {"variant3", ZelkResolutionScaleHalf, "variant3-half-192x108-96x54"},
    };
    const auto decoder = query<IZelkManualDecoderCpu>(*codec);
    for (const Case& row : cases) {
        const auto clip = openSample(row.clip);
        ASSERT_EQ(read(*clip, 0), S_OK);
        // readIntoBuffer() below replaces `frame`, but the decode state has to be filled from the
        // frame whose scale is set here.
        const Ref<IZelkFrame> source = frame;
        source->SetResolutionScale(row.scale);
        ASSERT_EQ(develop(), S_OK);
        const std::vector<uint8_t> expected = pixels();

        uint32_t stateSize = 0, decodedSize = 0, processedSize = 0;
        EXPECT_EQ(decoder->GetDecodeStateSize(&stateSize), S_OK);
        // Elements of uint64_t give the state an alignment of 8 bytes. The division must leave no
        // remainder, or the vector would be shorter than the size passed on: 4760 bytes, for
        // example, make exactly 595 elements.
        std::vector<uint64_t> state(stateSize / sizeof(uint64_t));
        ASSERT_EQ(decoder->FillDecodeState(source.get(), nullptr, nullptr, state.data(), stateSize), S_OK);
        // Both sizes are read from the state, so it must be filled first. The state has already
        // taken over the frame's scale and format.
        EXPECT_EQ(decoder->GetDecodedBufferSize(state.data(), &decodedSize), S_OK);
        EXPECT_EQ(decoder->GetProcessedBufferSize(state.data(), &processedSize), S_OK);
        const auto decoded = makeAlignedBuffer<uint8_t>(decodedSize, systemPageSize());
        const auto processed = makeAlignedBuffer<uint8_t>(processedSize, systemPageSize());

        // The frame that this read delivers has no scale set, which does no harm: the two jobs
        // take the scale from the state.
        const auto bitstream = readIntoBuffer(*clip, 0);
        IZelkJob* job = nullptr;
        ASSERT_EQ(decoder->CreateDecodeJob(state.data(), bitstream.get(), decoded.get(), &job), S_OK);
        ASSERT_EQ(finish(job), S_OK);
        // A job that only decodes delivers no picture, and the one from develop() must be gone by
        // now.
        EXPECT_FALSE(image);
        std::ifstream file(std::string(ZELK_TEST_DATA "/") + row.planes + ".planes", std::ios::binary);
        const std::vector<char> planes{std::istreambuf_iterator<char>(file), {}};
        // A missing file reads as an empty one, and then the comparison below would find 0
        // differences in 0 bytes and pass.
        ASSERT_FALSE(planes.empty());
        size_t different = 0;
        // The cast matters where char is signed: a byte of 0xFF would otherwise be -1 and differ
        // from the 255 in `decoded`.
        for (size_t i = 0; i < planes.size(); ++i) different += uint8_t(planes[i]) != decoded[i];
        // Up to 2 per cent of the bytes may differ, for instance 1000 of 50000. The finished
        // pictures below must match exactly, since both come from the same decoder.
        EXPECT_LE(different, planes.size() / 50) << row.clip;

        ASSERT_EQ(decoder->CreateProcessJob(state.data(), decoded.get(), processed.get(), nullptr, &job), S_OK);
        ASSERT_EQ(finish(job), S_OK);
        void* resource = nullptr;
        image->GetResource(&resource);
        // The picture is the caller's own buffer, not a copy, so `processed` must live until
        // pixels() has read it.
        EXPECT_EQ(resource, processed.get());
        EXPECT_EQ(pixels(), expected) << row.clip;
    }
}

TEST_F(FrameTest, ManualDecodersRefuseWhatDoesNotFit)
{
    const auto cpu = query<IZelkManualDecoderCpu>(*codec);
    const auto gpu = query<IZelkManualDecoderGpu>(*codec);
    const auto clip = openSample("variant1");
    ASSERT_EQ(read(*clip, 0), S_OK);

    DecodeState state;
    // The calls that must fail come before the one that fills the state, because the checks
    // further down need a valid state.
    EXPECT_EQ(cpu->FillDecodeState(nullptr, nullptr, nullptr, &state, sizeof state), E_INVALIDARG);
    EXPECT_EQ(cpu->FillDecodeState(frame.get(), nullptr, nullptr, nullptr, sizeof state), E_POINTER);
    // One byte less than the smallest size that is accepted.
    EXPECT_EQ(cpu->FillDecodeState(frame.get(), nullptr, nullptr, &state, 4759), E_INVALIDARG);
    ASSERT_EQ(cpu->FillDecodeState(frame.get(), nullptr, nullptr, &state, 4760), S_OK);

    const auto buffer = makeAlignedBuffer<uint8_t>(state.decodedBufferSize, systemPageSize());
    // The same memory stands in for bitstream, planes and picture. That is enough because each job
    // below must be refused at creation, before anything could use the buffer.
    uint8_t* const aligned = buffer.get();
    IZelkJob* job = reinterpret_cast<IZelkJob*>(aligned); // a failure must set this to null
    // Everything is null here, so the code shows that a missing job pointer is reported ahead of
    // the other arguments.
    EXPECT_EQ(cpu->CreateProcessJob(nullptr, nullptr, nullptr, nullptr, nullptr), E_POINTER);
    EXPECT_EQ(cpu->CreateProcessJob(&state, aligned, nullptr, nullptr, &job), E_INVALIDARG);
    EXPECT_EQ(cpu->CreateProcessJob(&state, aligned, aligned, aligned, &job), E_INVALIDARG); // the state has no 3D LUT
    // An address 16 bytes past the start of a page is refused, so alignment to 16 bytes is not
    // enough for the decoded planes.
    EXPECT_EQ(cpu->CreateProcessJob(&state, aligned + 16, aligned, nullptr, &job), E_INVALIDARG);
    EXPECT_EQ(cpu->CreateDecodeJob(&state, aligned, nullptr, &job), E_INVALIDARG);
    // This test sets no pipeline. The same pattern of arguments does give a job in
    // ABackEndWorksOnResourcesOfTheCaller, where the codec was set to one first.
    EXPECT_EQ(gpu->CreateProcessJob(nullptr, nullptr, &state, aligned, nullptr, aligned, nullptr, &job), E_INVALIDARG);
    // Starts at 1 so that the 0 expected below must have been written by the call.
    uint32_t size = 1;
    EXPECT_EQ(gpu->GetWorkingBufferSize(&state, &size), S_OK);
    EXPECT_EQ(size, 0u);
    // This spoils the state for every later call, so it comes last. The other arguments of the
    // next call are aligned and not null, which leaves the magic as the reason for its failure.
    state.magic = 0;
    EXPECT_EQ(cpu->CreateDecodeJob(&state, aligned, aligned, &job), E_INVALIDARG);
    EXPECT_EQ(job, nullptr);
}

TEST_F(FrameTest, ABufferForTheHeaderAloneIsNeverReadBeyond)
{
    const auto clip = openSample("variant1");
    const auto clipEx = query<IZelkClipEx>(*clip);
    IZelkJob* job = nullptr;
    const auto buffer = makeAlignedBuffer<uint8_t>(65536, systemPageSize());
    EXPECT_EQ(clipEx->CreateReadJobIntoBuffer(0, buffer.get(), 0, &job), E_INVALIDARG);
    // The range ends at 64 + 61440 = 61504, inside the buffer. Creating the job succeeds, and the
    // failure arrives only as the job's result.
    ASSERT_EQ(clipEx->CreateReadJobIntoBuffer(0, buffer.get() + 64, 65536 - 4096, &job), S_OK);
    EXPECT_EQ(finish(job), E_FAIL);

    uint32_t width = 0, height = 0; // a buffer for only the header may be unaligned
    ASSERT_EQ(clipEx->CreateReadJobIntoBuffer(0, buffer.get() + 1, frameHeaderSize, &job), S_OK);
    ASSERT_EQ(finish(job), S_OK);
    // The header is enough for the frame to state its picture size, although none of its image
    // data was read.
    EXPECT_EQ(query<IZelkFrameSizes>(*frame)->GetProcessedResolution(&width, &height), S_OK);
    EXPECT_EQ(std::pair(width, height), std::pair(352u, 184u));

    // This buffer is page aligned, so bad alignment can't be the reason why developing and both
    // manual decoders refuse it below.
    const auto header = makeAlignedBuffer<uint8_t>(frameHeaderSize, systemPageSize());
    ASSERT_EQ(clipEx->CreateReadJobIntoBuffer(0, header.get(), frameHeaderSize, &job), S_OK);
    ASSERT_EQ(finish(job), S_OK);
    EXPECT_EQ(develop(), E_FAIL);

    const auto decoder = query<IZelkManualDecoderCpu>(*codec);
    DecodeState state;
    // Filling a state works with the header alone. It is the decode job, which would need the rest
    // of the frame, that must be refused.
    ASSERT_EQ(decoder->FillDecodeState(frame.get(), nullptr, nullptr, &state, sizeof state), S_OK);
    const auto decoded = makeAlignedBuffer<uint8_t>(state.decodedBufferSize, systemPageSize());
    EXPECT_EQ(decoder->CreateDecodeJob(&state, header.get(), decoded.get(), &job), E_INVALIDARG);
    EXPECT_EQ(
        query<IZelkManualDecoderGpu>(*codec)->CreateDecodeJob(&state, header.get(), decoded.get(), &job), E_INVALIDARG);
}

// The callback makes the buffer unreadable, so that any later use ends the program.
TEST_F(FrameTest, ACallersBufferIsFreeInProcessComplete)
{
    const auto clip = openSample("variant1");
    const auto clipEx = query<IZelkClipEx>(*clip);
    uint32_t size = 0;
    ASSERT_EQ(clipEx->GetRawFrameBufferSize(0, &size), S_OK);
    // mprotect works on whole pages from a page boundary. A mapping of its own gives that, and no
    // other object shares its pages.
    void* const buffer = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    IZelkJob* job = nullptr;
    ASSERT_EQ(clipEx->CreateReadJobIntoBuffer(0, buffer, size, &job), S_OK);
    ASSERT_EQ(finish(job), S_OK);

    // Both jobs use the same frame and buffer. One runs, and the other is released unsubmitted
    // after the buffer has become unreadable, so that giving up a job is covered too.
    IZelkJob *submitted = nullptr, *dropped = nullptr;
    ASSERT_EQ(frame->CreateDecodeAndProcessJob(nullptr, nullptr, &submitted), S_OK);
    ASSERT_EQ(frame->CreateDecodeAndProcessJob(nullptr, nullptr, &dropped), S_OK);
    uint32_t width = 0, height = 0;
    callback->onProcess = [&](IZelkJob*, HRESULT result, IZelkProcessedImage*) {
        // Comes first, so that releasing the other job and asking the frame for its size both
        // happen without the buffer.
        mprotect(buffer, size, PROT_NONE);
        EXPECT_EQ(result, S_OK);
        dropped->Release();
        EXPECT_EQ(query<IZelkFrameSizes>(*frame)->GetProcessedResolution(&width, &height), S_OK);
    };
    EXPECT_EQ(submitted->Submit(), S_OK);
    // The caller's reference may go right after Submit; the job must stay alive by itself until
    // its callback has run.
    submitted->Release();
    // The callback writes to locals of this test, so they may be read, and the mapping removed,
    // only after this wait.
    codec->WaitForJobs();
    EXPECT_EQ(std::pair(width, height), std::pair(352u, 184u));
    // `frame` outlives the mapping, so its end must not touch the buffer either.
    munmap(buffer, size);
}

TEST_F(FrameTest, SettingsOfOneJobDoNotTouchTheNext)
{
    const auto clip = openSample("variant1");
    ASSERT_EQ(read(*clip, 0), S_OK);
    ASSERT_EQ(develop(), S_OK);
    const std::vector<uint8_t> before = pixels();

    // A clone is separate from the frame, so the exposure set on it must show only in the job that
    // is given the clone.
    const auto attributes = cloneAttributes<IZelkFrameProcessingAttributes>(*frame);
    VARIANT value;
    setVariant(value, 1.5f);
    EXPECT_EQ(attributes->SetFrameAttribute(ZelkFrameAttributeExposure, &value), S_OK);
    ASSERT_EQ(develop(nullptr, attributes.get()), S_OK);
    EXPECT_NE(pixels(), before);
    // Developing without attributes must give the first picture again, which it wouldn't if the
    // previous job had left its exposure in the frame or the codec.
    ASSERT_EQ(develop(), S_OK);
    EXPECT_EQ(pixels(), before);

    const auto foreign = Ref<ForeignFrameAttributes>::take(new ForeignFrameAttributes);
    EXPECT_EQ(develop(nullptr, foreign.get()), E_INVALIDARG);
}

TEST_F(FrameTest, AClipAndAFrameServeAsSettings)
{
    // Opening the sample twice gives two separate clips, so that changes to one leave the other as
    // the unchanged reference.
    const auto clip = openSample("variant1"), changedClip = openSample("variant1");
    ASSERT_EQ(read(*changedClip, 0), S_OK);
    const Ref<IZelkFrame> changedFrame = frame;
    // The clip and the frame are passed to the jobs themselves here, not clones of their
    // attributes.
    const auto clipSettings = query<IZelkClipProcessingAttributes>(*changedClip);
    const auto frameSettings = query<IZelkFrameProcessingAttributes>(*changedFrame);
    EXPECT_EQ(clipSettings->SetClipAttribute(ZelkClipAttributeGamma, Value("Rec.709")), S_OK);
    EXPECT_EQ(frameSettings->SetFrameAttribute(ZelkFrameAttributeExposure, Value(1.5f)), S_OK);
    const auto picture = [&](IZelkClipProcessingAttributes* ofClip, IZelkFrameProcessingAttributes* ofFrame) {
        EXPECT_EQ(develop(ofClip, ofFrame), S_OK);
        return pixels();
    };

    ASSERT_EQ(read(*clip, 0), S_OK);
    const std::vector<uint8_t> unchanged = picture(nullptr, nullptr);
    // Each setting must change the picture on its own. Otherwise one of the two could be ignored
    // and the comparisons below would still hold.
    EXPECT_NE(picture(clipSettings.get(), nullptr), unchanged);
    EXPECT_NE(picture(nullptr, frameSettings.get()), unchanged);
    const std::vector<uint8_t> changed = picture(clipSettings.get(), frameSettings.get());
    frame = changedFrame;
    EXPECT_EQ(picture(clipSettings.get(), frameSettings.get()), changed);
    // Null stands for the frame's own settings and those of its clip, so this matches the picture
    // for which both were given explicitly.
    EXPECT_EQ(picture(nullptr, nullptr), changed);
}

TEST_F(FrameTest, AJobWithoutMemoryCanBeSubmittedLater)
{
    const auto memory = Ref<ScarceMemory>::take(new ScarceMemory);
    ASSERT_EQ(codec->configuration().SetResourceManager(memory.get()), S_OK);
    const auto clip = openSample("variant1");
    ASSERT_EQ(read(*clip, 0), S_OK);
    // The count of requests starts again for each attempt, so this number picks the first or the
    // second request of a job. When the second is refused, the first has been granted already and
    // must be given back, which the checks of `inUse` show.
    for (const int refusedRequest : {0, 1}) {
        IZelkJob* job = nullptr;
        const auto submitInVain = [&] {
            memory->requests = 0;
            memory->refused = refusedRequest;
            // Creating the job succeeds in spite of the shortage, which shows only in what Submit
            // returns.
            ASSERT_EQ(frame->CreateDecodeAndProcessJob(nullptr, nullptr, &job), S_OK);
            EXPECT_EQ(job->Submit(), E_OUTOFMEMORY);
            EXPECT_EQ(memory->inUse, 0);
        };
        submitInVain();
        // In the first round the job is dropped after its failure. In the second, the same job is
        // kept and submitted again.
        job->Release();
        EXPECT_EQ(memory->inUse, 0);
        submitInVain();
        const Ref<IZelkFrame> kept = frame;
        // `requests` isn't reset this time, so the count is already past the refused number and
        // the job gets its memory.
        EXPECT_EQ(finish(job), S_OK);
        frame = kept;
        EXPECT_EQ(memory->inUse, 1); // the picture
        // `image` holds the last reference to the picture, so clearing it must return the memory
        // to the manager.
        image = nullptr;
        EXPECT_EQ(memory->inUse, 0);
    }
}

// The size comes from the given attributes. Otherwise those of another clip could need a larger picture than the buffer
// holds.
TEST_F(FrameTest, TakesTheOutputSizeFromTheGivenAttributes)
{
    const auto clip = openSample("variant1");
    ASSERT_EQ(read(*clip, 0), S_OK);
    Ref<IZelkAnamorphicOverride> anamorphic;
    factory->CreateAnamorphicOverride(Out(anamorphic));
    anamorphic->SetOverride(ZelkAnamorphic200);
    Ref<IZelkClip> squeezed;
    // The clone carries the override, while `clip` and the frame read from it keep their own
    // proportions.
    ASSERT_EQ(clip->CloneWithAnamorphicOverride(anamorphic.get(), Out(squeezed)), S_OK);
    const auto attributes = cloneAttributes<IZelkClipProcessingAttributes>(*squeezed);
    uint32_t height = 0, squeezedHeight = 0;
    ASSERT_EQ(develop(), S_OK);
    image->GetHeight(&height);
    ASSERT_EQ(develop(attributes.get()), S_OK);
    image->GetHeight(&squeezedHeight);
    // The frame is still that of the clip without the override. Its 184 rows must become 92
    // because the given attributes ask for it.
    EXPECT_EQ(squeezedHeight, height / 2);
}

TEST_F(FrameTest, MetadataHasItsTypes)
{
    const auto clip = openSample("variant1");
    ASSERT_EQ(read(*clip, 2), S_OK);
    const auto set = [&](const char* name, const VARIANT* value) { return frame->SetMetadata(Text(name), value); };
    VARIANT value;
    // `value` is both what get() writes and what set() is given, so text in it has to be cleared
    // before the next get() overwrites it.
    const auto get = [&](const char* name) { return frame->GetMetadata(Text(name), &value); };
    EXPECT_EQ(get("no_such_key"), E_FAIL);
    ASSERT_EQ(get("iso"), S_OK);
    // A plain copy is enough, because this value is a number and owns no storage.
    const VARIANT original = value;

    // The key holds a 32-bit number. A wrong type gives E_INVALIDARG, whereas a value outside the
    // limits gives E_FAIL.
    setVariant(value, uint16_t{800});
    EXPECT_EQ(set("iso", &value), E_INVALIDARG);
    setVariant(value, 12.0f);
    EXPECT_EQ(set("exposure", &value), E_FAIL); // outside the sidecar's limits
    setVariant(value, 0.5f);
    EXPECT_EQ(set("exposure", &value), S_OK);
    setVariantText(value, "85mm");
    EXPECT_EQ(set("focal_length", &value), S_OK);
    EXPECT_EQ(set("sensor_rate", &value), E_FAIL);
    VariantClear(&value);
    ASSERT_EQ(get("focal_length"), S_OK);
    EXPECT_EQ(cfStringToString(value.value.string), "85mm");
    VariantClear(&value);
    ASSERT_EQ(get("exposure"), S_OK);
    EXPECT_EQ(value.value.f32, 0.5f);
    EXPECT_EQ(set("exposure", nullptr), S_OK);
    ASSERT_EQ(get("iso"), S_OK);
    // The refused 16-bit value must have left the old one in place.
    EXPECT_EQ(value.value.u32, original.value.u32);
    EXPECT_EQ(frame->SetMetadata(nullptr, &value), E_INVALIDARG);
    EXPECT_EQ(frame->GetMetadata(nullptr, &value), E_INVALIDARG);

    float rate = 0;
    // The rate is stored as a fraction: 24000 / 1001 = 23.976024.
    const auto slower = makeClip({.frameMetadata = [](uint32_t) {
        return ZelkMetadataPerFrameRecord{.sensorRate = {24000, 1001}};
    }});
    ASSERT_EQ(read(*slower, 0), S_OK);
    EXPECT_EQ(frame->GetSensorRate(&rate), S_OK);
    EXPECT_FLOAT_EQ(rate, 23.976024f);
}

TEST_F(FrameTest, ReadJobsHaveTheirCodes)
{
    // The second frame of each chunk begins inside a page and ends 8 bytes before one.
    const auto clip = makeClip({.frames = 6,
        .frame = [](uint32_t number) { return placeholderFrame(384, 216, number, 3324); },
        .droppedFrames = {3},
        .framesPerChunk = 2});
    IZelkJob* job = nullptr;
    // With six frames the last index is 5. Here both arguments are wrong, and the index is
    // reported first; the next call has a valid index and so gets E_POINTER.
    EXPECT_EQ(clip->CreateReadJob(6, nullptr), E_INVALIDARG);
    EXPECT_EQ(clip->CreateReadJob(0, nullptr), E_POINTER);
    // This frame was dropped when the clip was made, so its read gives an error of its own and
    // delivers no frame.
    EXPECT_EQ(read(*clip, 3), E_UNEXPECTED);
    EXPECT_FALSE(frame);
    const auto tooSmall = makeAlignedBuffer<uint8_t>(12288, systemPageSize()); // decoders load bytes beyond the end
    ASSERT_EQ(query<IZelkClipEx>(*clip)->CreateReadJobIntoBuffer(4, tooSmall.get(), 12288, &job), S_OK);
    EXPECT_EQ(finish(job), E_FAIL);
    // The same frame can be read without the caller's buffer, so the failure above was due to the
    // buffer and not to the frame.
    ASSERT_EQ(read(*clip, 4), S_OK);
    uint64_t index = 0;
    frame->GetFrameIndex(&index);
    EXPECT_EQ(index, 4u);
    codec->SetCallback(nullptr);
    EXPECT_EQ(clip->CreateReadJob(0, &job), E_INVALIDARG);
    // `frame` is still the one read above. Without a callback no job can be made from it, so
    // develop() returns before it reaches finish().
    EXPECT_EQ(develop(), E_INVALIDARG);
}

TEST_F(FrameTest, AFrameTooLargeForAnyBufferIsAFailure)
{
    writeClip(clipPath, {.frames = 1});
    Bytes file = readFile(clipPath);
    // Buffer sizes are 32-bit numbers in this interface. Rounding 0xFFFFFFFF up to a whole page
    // would no longer fit into one.
    put32(file, findAtom(file, "moov/trak/mdia/minf/stbl/stsz") + 12, 0xFFFFFFFF);
    writeFile(clipPath, file);
    // 5368709120 bytes are more than the 4294967295 that the frame claims, so the read can't fail
    // merely because the file is too short.
    std::filesystem::resize_file(clipPath, uint64_t(5) << 30); // takes no room on the disk
    EXPECT_EQ(read(*openClip(*codec, clipPath), 0), E_FAIL);
}

TEST_F(FrameTest, AnEmptyPictureIsNoJob)
{
    // The reads in this test succeed, and only developing fails: once because of the clip's
    // metadata and once because of the frame's own header.
    const auto withoutSize = makeClip({.metadata = {floatPairItem("crop_size", 0, 0)}});
    ASSERT_EQ(read(*withoutSize, 0), S_OK);
    EXPECT_EQ(develop(), E_FAIL);

    const auto withoutRows = makeClip({.frame = [](uint32_t) {
        Bytes damaged = encodeFrame({}, movingScene(0));
        // Only the height in the header changes; the encoded data behind it stays as it was.
        put16(damaged, offsetof(ZelkFrameHeader, height), 1);
        return damaged;
    }});
    ASSERT_EQ(read(*withoutRows, 0), S_OK);
    EXPECT_EQ(develop(), E_FAIL);
}

TEST_F(FrameTest, ChoicesAreKeptAsTheyWereMade)
{
    const auto clip = openSample("variant0");
    ASSERT_EQ(read(*clip, 0), S_OK);
    ZelkResolutionScale chosen{};
    frame->GetResolutionScale(&chosen);
    EXPECT_EQ(chosen, ZelkResolutionScaleFull);
    // An unknown scale is kept and given back unchanged, whereas an unknown format is refused and
    // leaves the previous one in force.
    EXPECT_EQ(frame->SetResolutionScale(ZelkResolutionScale(code("abcd"))), S_OK);
    frame->GetResolutionScale(&chosen);
    EXPECT_EQ(chosen, ZelkResolutionScale(code("abcd")));
    EXPECT_EQ(frame->SetResourceFormat(ZelkResourceFormat(code("abgr"))), E_INVALIDARG);
    ZelkResourceFormat format{};
    frame->GetResourceFormat(&format);
    EXPECT_EQ(format, ZelkResourceFormatRgba8);
    EXPECT_EQ(frame->GetResourceFormat(nullptr), E_POINTER);
    EXPECT_EQ(query<IZelkClip>(*frame).get(), clip.get());
}

// Another thread may change scale and format while a job is made. The job's buffers and its picture must still fit each
// other.
TEST_F(FrameTest, JobsTakeEachChoiceAsAWhole)
{
    const auto clip = openSample("variant0");
    ASSERT_EQ(read(*clip, 0), S_OK);
    const auto sizes = query<IZelkClipResolutions>(*clip);
    const auto decoder = query<IZelkManualDecoderCpu>(*codec);
    std::atomic<bool> done = false;
    // The thread is joined when this object ends, so `done` must be set on every way out of the
    // test.
    const JoiningThread chooser([&] {
        // The loop moves between a small picture with small pixels and a large one with large
        // pixels. A buffer sized for one and used with the other would then be too small.
        while (!done) {
            frame->SetResolutionScale(ZelkResolutionScaleEighth);
            frame->SetResourceFormat(ZelkResourceFormatRgba8);
            frame->SetResolutionScale(ZelkResolutionScaleFull);
            frame->SetResourceFormat(ZelkResourceFormatBgraFloat);
        }
    });
    // The checks inside are EXPECT on purpose: an ASSERT would return with `done` still false, and
    // joining the thread would wait forever. HasFailure() ends the loop instead.
    for (int i = 0; i < 10000 && !HasFailure(); ++i) {
        DecodeState state{};
        uint32_t width = 0, height = 0;
        EXPECT_EQ(decoder->FillDecodeState(frame.get(), nullptr, nullptr, &state, sizeof state), S_OK);
        // Any mixture of the thread's scales and formats is allowed. What must agree is the state
        // with itself, so its size is compared with the scale that it recorded.
        sizes->GetResolution(state.scaleIndex, &width, &height);
        EXPECT_EQ(state.outputWidth, width);
        EXPECT_EQ(state.outputHeight, height);
        EXPECT_GE(state.processedBufferSize, width * height * bytesPerPixel(state.resourceFormat));
    }
    done = true;
}

// The processor decodes into memory that it shares with the device, or else into memory that the back-end copies from.
// The tests' back-end returns what the device received as the picture.
TEST_F(FrameTest, ABackEndDevelopsWhatTheProcessorDecoded)
{
    ASSERT_EQ(decoderPluginManager().setPluginDirectory(std::string(ZELK_BACK_END_FOLDER)), 1);
    for (const auto& [pipeline, type] :
        {std::pair(ZelkPipelineMetal, ZelkResourceTypeMetal), {ZelkPipelineOpenCL, ZelkResourceTypeOpenCL}}) {
        // Each pipeline gets a fresh codec, which needs the callback again before it can make
        // jobs.
        codec = Ref<ZelkCodec>::take(new ZelkCodec(*factory));
        codec->SetCallback(callback.get());
        ASSERT_EQ(codec->configuration().SetPipeline(pipeline, nullptr, nullptr), S_OK);
        Ref<IZelkResourceManager> manager;
        codec->configuration().GetResourceManager(Out(manager));
        const auto decoder = query<IZelkManualDecoderGpu>(*codec);
        const auto clip = openSample("variant1");
        for (uint64_t i = 0; i < 3; ++i) {
            const auto bitstream = readIntoBuffer(*clip, i);
            frame->SetResourceFormat(ZelkResourceFormatBgraFloat); // a picture with room for all that was decoded
            DecodeState state;
            ASSERT_EQ(decoder->FillDecodeState(frame.get(), nullptr, nullptr, &state, sizeof state), S_OK);
            ASSERT_EQ(develop(), S_OK);
            // The decode job below replaces `image`, and this picture is needed after it.
            const Ref<IZelkProcessedImage> picture = image;

            const auto decoded = makeAlignedBuffer<uint8_t>(state.decodedBufferSize, systemPageSize());
            // The comparison covers the whole buffer, including bytes that the decoder may leave
            // alone, so they need a known value.
            std::fill_n(decoded.get(), state.decodedBufferSize, 0);
            IZelkJob* job = nullptr;
            ASSERT_EQ(decoder->CreateDecodeJob(&state, bitstream.get(), decoded.get(), &job), S_OK);
            ASSERT_EQ(finish(job), S_OK);

            ZelkResourceType pictureType{};
            void *resource = nullptr, *received = nullptr;
            picture->GetResourceType(&pictureType);
            picture->GetResource(&resource);
            EXPECT_EQ(pictureType, type);
            // The picture is a resource of the back-end and has to be mapped before the processor
            // can read it.
            ASSERT_EQ(manager->GetResourceHostPointer(nullptr, nullptr, resource, type, &received), S_OK);
            EXPECT_EQ(std::memcmp(received, decoded.get(), state.decodedBufferSize), 0) << "frame " << i;
        }
        // Starts as a failure, so that a callback that never comes is noticed.
        HRESULT prepared = E_FAIL;
        callback->onPrepare = [&](void*, HRESULT result) { prepared = result; };
        EXPECT_EQ(codec->PreparePipeline(pipeline, nullptr, nullptr, nullptr), S_OK);
        codec->WaitForJobs();
        EXPECT_EQ(prepared, S_OK);
    }
}

// The caller provides the back-end's resources itself.
TEST_F(FrameTest, ABackEndWorksOnResourcesOfTheCaller)
{
    ASSERT_EQ(decoderPluginManager().setPluginDirectory(std::string(ZELK_BACK_END_FOLDER)), 1);
    ASSERT_EQ(codec->configuration().SetPipeline(ZelkPipelineMetal, nullptr, nullptr), S_OK);
    const auto clip = openSample("variant1");
    ASSERT_EQ(read(*clip, 0), S_OK);
    const auto decoder = query<IZelkManualDecoderGpu>(*codec);
    DecodeState state;
    ASSERT_EQ(decoder->FillDecodeState(frame.get(), nullptr, nullptr, &state, sizeof state), S_OK);

    Ref<IZelkResourceManager> manager;
    codec->configuration().GetResourceManager(Out(manager));
    void *decoded = nullptr, *processed = nullptr, *mapped = nullptr;
    // The test writes into this resource through a host pointer, hence the usage from host to
    // device. The picture's resource is for the device alone.
    manager->CreateResource(
        nullptr, nullptr, state.decodedBufferSize, ZelkResourceTypeMetal, ZelkResourceUsageHostToDevice, &decoded);
    manager->CreateResource(
        nullptr, nullptr, state.processedBufferSize, ZelkResourceTypeMetal, ZelkResourceUsageDevice, &processed);
    manager->GetResourceHostPointer(nullptr, nullptr, decoded, ZelkResourceTypeMetal, &mapped);
    const uint32_t last = state.decodedBufferSize - 1;
    // Marking the very last byte shows that the whole length reaches the device, not just its
    // beginning.
    static_cast<uint8_t*>(mapped)[last] = 77;

    IZelkJob* job = nullptr;
    EXPECT_EQ(
        decoder->CreateProcessJob(nullptr, nullptr, &state, decoded, nullptr, nullptr, nullptr, &job), E_INVALIDARG);
    ASSERT_EQ(decoder->CreateProcessJob(nullptr, nullptr, &state, decoded, nullptr, processed, nullptr, &job), S_OK);
    ASSERT_EQ(finish(job), S_OK);
    void* resource = nullptr;
    image->GetResource(&resource);
    EXPECT_EQ(resource, processed);
    manager->GetResourceHostPointer(nullptr, nullptr, resource, ZelkResourceTypeMetal, &mapped);
    EXPECT_EQ(static_cast<uint8_t*>(mapped)[last], 77);
    // The picture refers to `processed`, so it goes before the resource does. The test created
    // both resources and must release them itself.
    image = nullptr;
    for (void* owned : {decoded, processed}) manager->ReleaseResource(nullptr, nullptr, owned, ZelkResourceTypeMetal);
}

// Two codecs share a callback that submits the next job, while eight threads read and abort. We release everything as
// early as possible, so that codecs end on any thread.
TEST_F(FrameTest, EveryFrameArrivesOnceAndNothingIsLeftBehind)
{
    constexpr int threadCount = 8, framesEach = 50;
    // These are atomic because the callbacks and the reading threads change them concurrently.
    std::atomic<int> reads = 0, expectedReads = 0, pictures = 0, expectedPictures = 0, failures = 0;
    std::mutex mutex;
    std::vector<Ref<IZelkProcessedImage>> kept;
    callback->onRead = [&](IZelkJob*, HRESULT result, IZelkFrame* arrived) {
        IZelkJob* job = nullptr;
        // The conditions stop at the first failure, so `job` can still be null when it is released
        // below.
        if (result != S_OK || arrived->SetResolutionScale(ZelkResolutionScaleQuarter) != S_OK ||
            arrived->CreateDecodeAndProcessJob(nullptr, nullptr, &job) != S_OK) {
            ++failures;
        } else if (reads % 8 == 7) {
            failures += job->Abort() != S_OK;
        } else {
            // Counted before Submit, because the picture may arrive before Submit returns.
            ++expectedPictures;
            failures += job->Submit() != S_OK;
        }
        if (job) job->Release();
        // Must come last. Once `reads` has caught up, each expected picture has been counted, so
        // the wait at the end of the test can't stop too early.
        ++reads;
    };
    callback->onProcess = [&](IZelkJob*, HRESULT result, IZelkProcessedImage* picture) {
        failures += result != S_OK;
        Ref<IZelkProcessedImage> replaced(picture);
        {
            const std::lock_guard lock(mutex);
            if (kept.size() < 20) kept.emplace_back();
            // Puts the new picture into a slot and takes the old one out. With 20 slots and 5
            // pictures counted, 5 * 7 % 20 gives slot 15; since 7 and 20 have no common factor,
            // successive counts reach all slots.
            std::swap(kept[pictures * 7 % kept.size()], replaced);
        }
        // The old picture is released outside the lock, since that may end a whole codec, and
        // before it is counted, so that the test doesn't go on while it is still held.
        replaced = nullptr;
        ++pictures;
    };
    {
        // The fixture gives up its codec here, so that it can end during the test. `threads` is
        // declared later and therefore ends first: all threads are joined before the array drops
        // its codecs.
        Ref<ZelkCodec> codecs[] = {std::exchange(codec, nullptr), Ref<ZelkCodec>::take(new ZelkCodec(*factory))};
        codecs[1]->SetCallback(callback.get());
        std::vector<JoiningThread> threads;
        for (int thread = 0; thread < threadCount; ++thread) {
            // Each thread gets its own reference to one of the two codecs, and `mutable` lets it
            // drop that reference.
            threads.emplace_back([&, thread, codec = codecs[thread % 2]]() mutable {
                // Threads 0, 1, 4 and 5 take the first sample and the others the second, so each
                // codec serves both.
                const auto clip = openClip(*codec, samplePath(thread % 4 < 2 ? "variant1" : "variant2"));
                // From here on the clip and its jobs must keep the codec alive.
                codec = nullptr;
                for (int i = 0; i < framesEach; ++i) {
                    IZelkJob* job = nullptr;
                    failures += clip->CreateReadJob(i % 8, &job) != S_OK;
                    ++expectedReads;
                    // A job aborted before Submit delivers no frame, yet submitting it must still
                    // succeed.
                    if (i % 5 == 0 && job->Abort() == S_OK) --expectedReads;
                    failures += job->Submit() != S_OK;
                    // After Submit the abort may come too late. Only when it succeeds is the frame
                    // no longer expected.
                    if (i % 5 == 1 && job->Abort() == S_OK) --expectedReads;
                    job->Release();
                }
            });
        }
    }
    while (reads < expectedReads || pictures < expectedPictures) std::this_thread::yield();
    // The pictures kept here may still hold on to a codec, so they go before the wait for the
    // codecs to end.
    kept.clear();
    // AddRef returns the new count: 2 means the test's own reference and the one just added.
    // Anything more belongs to a codec that hasn't ended, so the probe is undone and repeated.
    while (factory->AddRef() > 2) { // each codec keeps the factory
        factory->Release();
        std::this_thread::yield();
    }
    // The loop ends with its last probing reference still held.
    factory->Release();
    EXPECT_EQ(reads, expectedReads);
    EXPECT_EQ(pictures, expectedPictures);
    EXPECT_EQ(failures, 0);
    // Only the test's own reference is left, so both codecs have let go of the callback.
    EXPECT_EQ(callback->referenceCount(), 1u);
}

} // namespace
} // namespace zelk::test
