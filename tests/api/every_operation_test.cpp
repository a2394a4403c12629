// Calls every operation of the header and lets each of its allocations fail in turn. The operation must not throw, and
// must work afterwards.

#include "api/clip/anamorphic.h"
#include "decode/services/plugin_manager.h"
#include "platform/memory.h"
#include "shortage.h"
#include "test_caller.h"
#include "values.h"

#include <algorithm>
#include <fstream>

namespace zelk::test {
namespace {

// Runs each row of a table of API calls repeatedly, with a different one of its allocations
// refused each time, until a run no longer reaches the refused one. Each run gets a World of its
// own, a set of objects made from a small clip before any allocation is refused. A call that fails
// because of the refusal is repeated in the same World and must succeed then. Results of jobs come
// back through the callback that World installs. Separate tests spread the rows over parallel
// parts, repeat some of them with back-ends, and compare the table with the header.
struct OutText {
    ~OutText() { releaseCFString(string); }
    // Lets a temporary serve as an output parameter. It lives until the end of the whole
    // expression, so the text is released after the call has returned, also in rows that join two
    // calls.
    operator CFStringRef*() { return &string; }
    CFStringRef string = nullptr;
};

// 262144 bytes. The manual decoder calls divide them among their buffers at a quarter, 65536, and
// at the half, 131072, so a larger clip may need more here.
constexpr uint32_t bufferSize = 1 << 18;

// Has one object of each kind. We call only what it takes to make them, so that the operations under test still have
// all their work to do.
struct World {
    World(const TemporaryFolder& folder, ZelkPipeline pipeline)
        : pipeline(pipeline), clipPath((folder / "clip.zelk").string()), outputPath((folder / "output").string())
    {
        // The worlds of one operation share the folder, and an earlier run may have exported to
        // this path. Without the removal, a run would depend on the one before it.
        std::filesystem::remove(folder / "output");
        // Written anew for each world, since an operation may have saved over it. The stream is a
        // temporary, so the file is complete and closed before the clip is opened below. The scene
        // is too long for the space that common strings have inside themselves, so keeping it
        // takes an allocation that can be refused.
        std::ofstream(folder / "clip.sidecar") << R"({"scene": "the one that is kept on the heap", "unknown": 1})";
        std::fill_n(buffer.get(), bufferSize, 0);
        // Has to come before the iterators, as the devices of a back-end are only found once its
        // folder is known.
        decoderPluginManager().setPluginDirectory(ZELK_BACK_END_FOLDER);
        // Keeps the first frame only. A read under test reports its result here as well, but the
        // frame from the set-up stays the one that the rows work on. The image below is kept in
        // the same way.
        callback->onRead = [this](IZelkJob*, HRESULT result, IZelkFrame* read) {
            reported = result;
            if (!frame) frame = read;
        };
        callback->onProcess = [this](IZelkJob*, HRESULT result, IZelkProcessedImage* processed) {
            reported = result;
            if (!image) image = processed;
        };
        callback->onDecode = callback->onTrim = [this](IZelkJob*, HRESULT result) { reported = result; };
        callback->onPrepare = [this](void*, HRESULT result) { reported = result; };

        // From here on the order matters, because each object is made from an earlier one: the
        // device from its iterator, the clip from the codec, the frame from the clip and the image
        // from the frame.
        factory->CreatePipelineIterator(0, Out(pipelines));
        factory->CreatePipelineDeviceIterator(pipeline, 0, Out(devices));
        devices->CreateDevice(Out(device));
        device->SetBestInstructionSet();
        device->GetOpenGLInteropHelper(Out(helper));
        // Both codecs report to the same callback, so it makes no difference to finish which of
        // them did the work.
        for (Ref<IZelkCodec>* made : {&codec, &newCodec}) {
            factory->CreateCodec(Out(*made));
            (*made)->SetCallback(callback.get());
            // Allocations are refused by their number, which only means the same one in every run
            // if their order is repeatable. A single thread helps to keep it so.
            query<IZelkConfiguration>(**made)->SetCpuThreadCount(1);
        }
        // Only this codec gets the device. The other one stays unconfigured, for the rows that
        // choose a pipeline themselves.
        query<IZelkConfiguration>(*codec)->SetFromPipelineDevice(device.get());
        query<IZelkConfigurationAdvanced>(*codec)->GetResourceManager(Out(manager));
        codec->OpenClip(clipPath, Out(clip));
        clip->CloneProcessingAttributes(Out(clipCopy));
        clipCopy->GetPost3DLut(Out(lut));
        clip->GetMetadataIterator(Out(clipMetadata));
        // Creating the job is the argument, so it is stored before finish looks at it. By the time
        // finish returns, the callback has stored the frame that the next lines use.
        finish(clip->CreateReadJob(0, &job));
        frame->SetResolutionScale(ZelkResolutionScaleEighth);
        frame->CloneProcessingAttributes(Out(frameCopy));
        frame->GetMetadataIterator(Out(frameMetadata));
        // Rows that take a decode state without filling it rely on this one.
        query<IZelkManualDecoderCpu>(*codec)->FillDecodeState(frame.get(), nullptr, nullptr, &state, sizeof state);
        // This run provides the image, through onProcess.
        finish(frame->CreateDecodeAndProcessJob(nullptr, nullptr, &job));
        clip->SetMetadata(scene, text); // makes the clip gather its settings anew
    }

    // Runs the job that was just made, if there is one. Returns the result of the work.
    HRESULT finish(HRESULT started)
    {
        // Operations such as PreparePipeline start their work without handing out a job. For them
        // the result passed in is kept, and there is only the waiting to do.
        if (job) {
            started = job->Submit();
            // Clears the member as it drops the reference, so that a later call doesn't submit the
            // same job again.
            std::exchange(job, nullptr)->Release();
        }
        // Either codec may have been given the work. Only after both waits is the reported result
        // final.
        codec->WaitForJobs();
        newCodec->WaitForJobs();
        // Work that was started is judged by what the callback reported. Reading the result puts
        // E_NOTIMPL back, so if the next callback never comes, that counts as a failure and not as
        // the success before it.
        return started == S_OK ? std::exchange(reported, E_NOTIMPL) : started;
    }

    const ZelkPipeline pipeline;
    const Text clipPath, outputPath;
    const Text camera{"Corvantine Camera 29"}, gamma{"Corvantine Custom"}, scene{"scene"}, iso{"iso"};
    const Value text{"a text that is kept on the heap"}, gammaName{"Corvantine Custom"}, isoValue{800u}, stops{1.0f};
    // A cube with 2 steps per axis and 3 colors takes 2 * 2 * 2 * 3 = 24 numbers, as many as the
    // table embedded in the test clip.
    const Value lutData{std::vector<float>(24)};
    DecodeState state;
    const AlignedBuffer<uint8_t> buffer = makeAlignedBuffer<uint8_t>(bufferSize, systemPageSize());

    // Members are destroyed in reverse order. The factory, the callback and the buffer above are
    // therefore let go after the codecs, clips and frames declared below.
    const Ref<IZelkFactory> factory = Ref<IZelkFactory>::take(CreateCorvantineRawFactoryInstance());
    const Ref<TestCallback> callback = Ref<TestCallback>::take(new TestCallback);
    const Ref<IZelkAnamorphicOverride> anamorphic =
        Ref<IZelkAnamorphicOverride>::take(new ZelkAnamorphicOverride(ZelkAnamorphic200));
    Ref<IZelkPipelineIterator> pipelines;
    Ref<IZelkPipelineDeviceIterator> devices;
    Ref<IZelkPipelineDevice> device;
    Ref<IZelkOpenGLInteropHelper> helper;
    Ref<IZelkCodec> codec, newCodec; // newCodec has no pipeline yet
    Ref<IZelkResourceManager> manager;
    Ref<IZelkClip> clip;
    Ref<IZelkClipProcessingAttributes> clipCopy;
    Ref<IZelkPost3DLut> lut;
    Ref<IZelkMetadataIterator> clipMetadata, frameMetadata;
    Ref<IZelkFrame> frame;
    Ref<IZelkFrameProcessingAttributes> frameCopy;
    Ref<IZelkProcessedImage> image;

    // The operations write their results here.
    IZelkJob* job = nullptr;
    // Means that no callback has come yet.
    HRESULT reported = E_NOTIMPL;
    Value values[32];
    uint32_t numbers[64], count = 64;
    float floats[64];
    uint64_t u64;
    int32_t s32;
    uint16_t u16;
    bool flag;
    void* pointer;
    ZelkPipeline somePipeline;
    ZelkResourceType type;
    ZelkResourceFormat format;
    ZelkResolutionScale scale;
    ZelkAnamorphic ratio;
};

// Takes the pointer by reference because the call that fills it stands in the same argument list,
// and the order in which arguments are evaluated isn't fixed. The body reads it when both are
// done.
HRESULT releaseObject(HRESULT result, void*& object)
{
    // After a failure there is no reference to give back.
    if (result == S_OK) static_cast<IUnknown*>(object)->Release();
    return result;
}

struct Operation {
    // The source text of the row. It names the row in failure messages, selects rows for the tests
    // below and is searched for the names in the header, so rewording a row can change which tests
    // run it.
    const char* call;
    // A plain function pointer, so the lambdas can't capture anything and get all their objects
    // from the World. As the macro returns its whole argument, a row may hold several expressions
    // joined by commas, of which the last one gives the result.
    HRESULT (*run)(World&);
};

// clang-format off
#define CALL(...) {#__VA_ARGS__, []([[maybe_unused]] World& w) -> HRESULT { return __VA_ARGS__; }}
// The object is the name of a member of World, and the prefix is added here. The query is part of
// the row, so any allocation it makes can be refused as well.
#define AS(Interface, object) query<IZelk##Interface>(*w.object)

// Used for the clip itself and for a copy of its attributes, which offer the same calls. The
// argument is a whole expression, unlike the bare member name that AS takes.
#define CLIP_ATTRIBUTE_CALLS(object) \
    CALL(object->GetClipAttribute(ZelkClipAttributeGamma, w.values)), \
    CALL(object->GetClipAttribute(ZelkClipAttributeEmbeddedLutData, w.values)), \
    CALL(object->SetClipAttribute(ZelkClipAttributeGamma, w.gammaName)), \
    CALL(object->SetClipAttribute(ZelkClipAttributeContrast, w.stops)), \
    CALL(object->SetClipAttribute(ZelkClipAttributeSidecarLutData, w.lutData)), \
    CALL(object->GetClipAttributeRange(ZelkClipAttributeContrast, w.values, w.values + 1, &w.flag)), \
    CALL(object->GetClipAttributeList(ZelkClipAttributeGamma, w.values, &w.count, &w.flag)), \
    CALL(object->GetIsoList(w.numbers, &w.count, &w.flag)), \
    CALL(object->GetPost3DLut(Out<IZelkPost3DLut>()))
// Does for the frame and its copy what the rows above do for the clip.
#define FRAME_ATTRIBUTE_CALLS(object) \
    CALL(object->GetFrameAttribute(ZelkFrameAttributeIso, w.values)), \
    CALL(object->SetFrameAttribute(ZelkFrameAttributeIso, w.isoValue)), \
    CALL(object->GetFrameAttributeRange(ZelkFrameAttributeTint, w.values, w.values + 1, &w.flag)), \
    CALL(object->GetFrameAttributeList(ZelkFrameAttributeIso, w.values, &w.count, &w.flag)), \
    CALL(object->GetIsoList(w.numbers, &w.count, &w.flag))
// Each row runs in a new World, so the later rows work with the state that the constructor filled
// in and not with that of the first row. The decode job reads from the first half of the buffer
// and writes to the second.
#define MANUAL_DECODER_CALLS(object) \
    CALL(object->FillDecodeState(w.frame.get(), w.clipCopy.get(), w.frameCopy.get(), &w.state, sizeof w.state)), \
    CALL(object->GetDecodeStateSize(w.numbers) | object->GetDecodedBufferSize(&w.state, w.numbers) | \
        object->GetProcessedBufferSize(&w.state, w.numbers) | object->GetPost3DLutBufferSize(&w.state, w.numbers)), \
    CALL(w.finish(object->CreateDecodeJob(&w.state, w.buffer.get(), w.buffer.get() + bufferSize / 2, &w.job)))
// Success is 0 and a failure has the top bit set, so one failing call makes the combined value
// negative. The language doesn't fix the order in which the operands of | run, so calls that need
// a certain order don't belong in one row.
#define MOTION_CALLS(object) \
    CALL(object->GetSampleRate(w.floats) | object->GetSampleCount(w.numbers) | object->GetAxisCount(w.numbers))

// Calls that only copy a number share a row. All of them succeed, so the combined result shows any failure.
const Operation operations[] = {
    CALL(Ref<IZelkFactory>::take(CreateCorvantineRawFactoryInstance()) ? S_OK : E_FAIL),
    CALL(CFRelease(CFStringCreateWithCString(nullptr, "a text that is kept on the heap", kCFStringEncodingUTF8)), S_OK),
    CALL(SafeArrayDestroy(SafeArrayCreate(VariantTypeU8, 1, std::array{SafeArrayBound{0, 9}}.data()))),
    CALL(w.factory->CreateCodec(Out<IZelkCodec>())),
    CALL(w.factory->CreatePipelineIterator(0, Out<IZelkPipelineIterator>())),
    CALL(w.factory->CreatePipelineDeviceIterator(ZelkPipelineCuda, 0, Out<IZelkPipelineDeviceIterator>())),
    CALL(w.factory->CreateAnamorphicOverride(Out<IZelkAnamorphicOverride>())),
    CALL(w.anamorphic->GetOverride(&w.ratio) | w.anamorphic->SetOverride(ZelkAnamorphic133)),

    CALL(w.pipelines->GetName(OutText())),
    CALL(w.pipelines->GetInterop(w.numbers) | w.pipelines->GetPipeline(&w.somePipeline) | w.pipelines->Next()),
    CALL(w.devices->CreateDevice(Out<IZelkPipelineDevice>())),
    CALL(w.devices->GetInterop(w.numbers) | w.devices->GetPipeline(&w.somePipeline) | w.devices->Next()),
    CALL(w.device->SetBestInstructionSet() | w.device->GetInstructionSet(w.numbers) | w.device->GetIndex(w.numbers) |
        w.device->SetInstructionSet(code("neon")) | w.device->GetInterop(w.numbers) |
        w.device->GetPipeline(&w.somePipeline, &w.pointer, &w.pointer)),
    CALL(w.device->GetName(OutText()) | w.device->GetPipelineName(OutText())),
    CALL(w.device->GetOpenGLInteropHelper(Out<IZelkOpenGLInteropHelper>())),
    CALL(w.helper->GetPreferredResourceFormat(&w.format)),
    CALL(w.helper->SetImage(w.image.get(), w.numbers, w.numbers) == E_FAIL ? S_OK : E_FAIL), // no context is current

    CALL(w.newCodec->OpenClip(w.clipPath, Out<IZelkClip>())),
    CALL(w.codec->OpenClipWithAnamorphicOverride(w.clipPath, w.anamorphic.get(), Out<IZelkClip>())),
    CALL(w.codec->SetCallback(nullptr) | w.codec->WaitForJobs()),
    CALL(w.finish(w.newCodec->PreparePipeline(ZelkPipelineCpu, nullptr, nullptr, nullptr))),
    CALL(w.finish(w.codec->PreparePipelineForDevice(w.device.get(), nullptr))),

    CALL(AS(Configuration, newCodec)->SetPipeline(ZelkPipelineCuda, nullptr, nullptr)),
    CALL(AS(Configuration, newCodec)->SetFromPipelineDevice(w.device.get())),
    CALL(AS(Configuration, newCodec)->IsPipelineSupported(ZelkPipelineCuda, &w.flag)),
    CALL(AS(Configuration, newCodec)->SetCpuThreadCount(0)),
    CALL(AS(Configuration, newCodec)->GetMaxCpuThreadCount(w.numbers)),
    CALL(AS(Configuration, codec)->GetPipeline(&w.somePipeline, nullptr, nullptr) |
        AS(Configuration, codec)->GetCpuThreadCount(w.numbers) | AS(Configuration, codec)->SetPerFrameTimeline(false) |
        AS(Configuration, codec)->GetPerFrameTimeline(&w.flag) | AS(Configuration, codec)->SetAnamorphicFromMetadata(true) |
        AS(Configuration, codec)->GetAnamorphicFromMetadata(&w.flag)),
    CALL(AS(ConfigurationAdvanced, codec)->SetResourceManager(nullptr)),
    CALL(AS(ConfigurationAdvanced, codec)->GetResourceManager(Out<IZelkResourceManager>()) |
        AS(ConfigurationAdvanced, codec)->GetInstructionSet(w.numbers) |
        AS(ConfigurationAdvanced, codec)->SetInstructionSet(code("neon"))),
    CALL(w.manager->CreateResource(nullptr, nullptr, 9, ZelkResourceTypeHost, ZelkResourceUsageHost, &w.pointer) == S_OK
        ? w.manager->ReleaseResource(nullptr, nullptr, w.pointer, ZelkResourceTypeHost) : E_FAIL),
    CALL(w.manager->CopyResource(nullptr, nullptr, &w.count, ZelkResourceTypeHost, w.numbers, ZelkResourceTypeHost, 4, false) |
        w.manager->GetResourceHostPointer(nullptr, nullptr, w.numbers, ZelkResourceTypeHost, &w.pointer)),

    CALL(AS(Constants, codec)->GetClipAttributeRange(w.camera, ZelkClipAttributeContrast, w.values, w.values + 1, &w.flag)),
    CALL(AS(Constants, codec)->GetClipAttributeList(w.camera, ZelkClipAttributeGamut, w.values, &w.count, &w.flag)),
    CALL(AS(Constants, codec)->GetFrameAttributeRange(w.camera, ZelkFrameAttributeTint, w.values, w.values + 1, &w.flag)),
    CALL(AS(Constants, codec)->GetFrameAttributeList(w.camera, ZelkFrameAttributeIso, w.values, &w.count, &w.flag)),
    CALL(AS(Constants, codec)->GetIsoList(w.camera, 1, w.numbers, &w.count, &w.flag, 1)),
    CALL(AS(ToneCurve, codec)->GetToneCurve(w.camera, w.gamma, 5, w.floats, w.floats, w.floats, w.floats, w.floats,
        w.floats, w.floats, &w.u16)),
    CALL(AS(ToneCurve, codec)->EvaluateToneCurve(w.camera, 5, 0, w.floats, 64, 1.2f, 1, 0.4f, 1, 1, 0, 1)),
    MANUAL_DECODER_CALLS(AS(ManualDecoderCpu, codec)),
    MANUAL_DECODER_CALLS(AS(ManualDecoderGpu, codec)),
    CALL(w.finish(AS(ManualDecoderCpu, codec)->CreateProcessJob(
        &w.state, w.buffer.get(), w.buffer.get() + bufferSize / 4, w.buffer.get() + bufferSize / 2, &w.job))),
    CALL(AS(ManualDecoderGpu, codec)->GetWorkingBufferSize(&w.state, w.numbers)),
    CALL([&] { // the fake back-end takes zeros for a resource without bytes
        // Without a back-end there is nothing to process on, so the row counts as passed.
        if (w.pipeline == ZelkPipelineCpu) return S_OK;
        const auto decoder = AS(ManualDecoderGpu, codec);
        void* const zeros = w.buffer.get();
        // Fills the state again through this interface, as the one from the constructor came from
        // the CPU decoder. A failure here is returned as negative, which makes the caller repeat
        // the whole row.
        if (decoder->FillDecodeState(w.frame.get(), nullptr, nullptr, &w.state, sizeof w.state) != S_OK) return E_FAIL;
        // The buffer was cleared by the constructor, so one address can be passed for all four
        // resources.
        return w.finish(decoder->CreateProcessJob(nullptr, nullptr, &w.state, zeros, zeros, zeros, zeros, &w.job));
    }()),

    CALL(w.clip->GetWidth(w.numbers)),
    CALL(w.clip->GetHeight(w.numbers)),
    CALL(w.clip->GetFrameRate(w.floats) | w.clip->GetFrameCount(&w.u64) | AS(ClipEx, clip)->GetTimecodeInfo(w.numbers, &w.flag)),
    CALL(w.clip->UnsupportedOperation1() == w.clip->UnsupportedOperation2() ? S_OK : E_FAIL),
    CALL(w.clip->GetTimecodeForFrame(1, OutText())),
    CALL(w.clip->GetMetadataIterator(Out<IZelkMetadataIterator>())),
    CALL(AS(MetadataAccess, clip)->GetMetadataIterator(2, Out<IZelkMetadataIterator>())),
    CALL(w.clip->GetMetadata(w.scene, w.values)),
    CALL(w.clip->SetMetadata(w.scene, w.text)),
    CALL(w.clip->GetCameraType(OutText())),
    CALL(w.clip->CloneProcessingAttributes(Out<IZelkClipProcessingAttributes>())),
    CALL(w.clip->GetSidecarFileAttached(&w.flag)),
    CALL(w.clip->SaveSidecarFile()),
    CALL(w.clip->ReloadSidecarFile()),
    CALL(w.finish(w.clip->CreateReadJob(1, &w.job))),
    CALL(w.finish(w.clip->CreateTrimJob(w.outputPath, 0, 1, w.clipCopy.get(), w.frameCopy.get(), &w.job))),
    CALL(w.clip->GetAnamorphicOverride(Out<IZelkAnamorphicOverride>())),
    CALL(w.clip->CloneWithAnamorphicOverride(w.anamorphic.get(), Out<IZelkClip>())),
    CALL(releaseObject(w.clip->QueryInterface(IZelkClipScaleInfo::id, &w.pointer), w.pointer)),
    CALL(AS(ClipEx, clip)->GetMaxRawFrameBufferSize(w.numbers)),
    CALL(AS(ClipEx, clip)->GetRawFrameBufferSize(1, w.numbers)),
    CALL(w.finish(AS(ClipEx, clip)->CreateReadJobIntoBuffer(1, w.buffer.get(), bufferSize, &w.job))),
    CALL(AS(ClipResolutions, clip)->GetResolutionCount(w.numbers)),
    CALL(AS(ClipResolutions, clip)->GetResolution(1, w.numbers, w.numbers)),
    CALL(AS(ClipResolutions, clip)->GetResolutionForScale(ZelkResolutionScaleHalf, w.numbers, w.numbers)),
    CALL(AS(ClipResolutions, clip)->GetClosestScaleForResolution(99, 99, 0, &w.scale)),
    CALL(AS(ClipAudio, clip)->GetAudioFormat(w.numbers) | AS(ClipAudio, clip)->GetAudioBitDepth(w.numbers) |
        AS(ClipAudio, clip)->GetAudioChannelCount(w.numbers) | AS(ClipAudio, clip)->GetAudioSampleRate(w.numbers) |
        AS(ClipAudio, clip)->GetAudioSampleCount(&w.u64)),
    CALL(AS(ClipAudio, clip)->ReadAudioSamples(0, w.buffer.get(), bufferSize, 99, w.numbers, w.numbers)),
    MOTION_CALLS(AS(ClipGyroscope, clip)),
    MOTION_CALLS(AS(ClipMotionCombined, clip)),
    CALL(AS(ClipAccelerometer, clip)->ReadSamples(0, 4, w.floats, w.numbers)),
    CALL([&] {
        if (w.clip->QueryInterface(IZelkClipScaleInfo::id, &w.pointer) != S_OK) return E_FAIL;
        // QueryInterface has already added a reference. It is taken over without adding another,
        // and is released at the end of the row, whatever the two calls return.
        const auto info = Ref<IZelkClipScaleInfo>::take(static_cast<IZelkClipScaleInfo*>(w.pointer));
        return info->GetBlockHeight(ZelkResolutionScaleHalf, &w.s32) | info->GetEffectiveScale(ZelkResolutionScaleHalf, &w.scale);
    }()),
    CLIP_ATTRIBUTE_CALLS(AS(ClipProcessingAttributes, clip)),
    CLIP_ATTRIBUTE_CALLS(w.clipCopy),
    CALL(w.clipMetadata->Next()),
    CALL(w.clipMetadata->GetKey(OutText())),
    CALL(w.clipMetadata->GetData(w.values)),
    CALL(w.lut->GetName(OutText()) | w.lut->GetTitle(OutText())),
    CALL(w.lut->GetSize(w.numbers) | w.lut->GetResourceCpu(&w.pointer) | w.lut->GetResourceSizeBytes(w.numbers)),
    CALL(w.pipeline == ZelkPipelineCpu ? S_OK : w.lut->GetResourceGpu(&w, &w, &w.type, &w.pointer)),
    CALL(w.lut->WriteCubeFile(w.outputPath)),

    CALL(w.frame->GetFrameIndex(&w.u64) | w.frame->SetResolutionScale(ZelkResolutionScaleHalf) |
        w.frame->GetResolutionScale(&w.scale) | w.frame->SetResourceFormat(ZelkResourceFormatRgb16) |
        w.frame->GetResourceFormat(&w.format) | w.frame->GetSensorRate(w.floats) |
        AS(FrameSizes, frame)->GetBitstreamSize(w.numbers)),
    CALL(w.frame->GetTimecode(OutText())),
    CALL(w.frame->GetMetadataIterator(Out<IZelkMetadataIterator>())),
    CALL(w.frame->GetMetadata(w.iso, w.values)),
    CALL(w.frame->SetMetadata(w.iso, w.isoValue)),
    CALL(w.frame->CloneProcessingAttributes(Out<IZelkFrameProcessingAttributes>())),
    CALL(AS(FrameSizes, frame)->GetProcessedResolution(w.numbers, w.numbers)),
    CALL(w.frame->SetResolutionScale(ZelkResolutionScaleFull),
        w.finish(w.frame->CreateDecodeAndProcessJob(w.clipCopy.get(), w.frameCopy.get(), &w.job))),
    FRAME_ATTRIBUTE_CALLS(AS(FrameProcessingAttributes, frame)),
    FRAME_ATTRIBUTE_CALLS(w.frameCopy),
    CALL(w.frameMetadata->Next()),
    CALL(w.frameMetadata->GetKey(OutText())),
    CALL(w.frameMetadata->GetData(w.values)),
    CALL([&] {
        // A local Ref instead of the member of World, as this row submits the job itself and
        // doesn't go through finish, which would release it.
        Ref<IZelkJob> job;
        // The frame number is valid, so only a refused allocation should make this fail. The row
        // then ends before it uses the missing job.
        if (w.clip->CreateReadJob(0, Out(job)) != S_OK) return E_FAIL;
        return job->SetUserData(&w) | job->GetUserData(&w.pointer) | job->Abort() | job->Submit();
    }()),
    CALL(w.image->GetWidth(w.numbers) | w.image->GetHeight(w.numbers) | w.image->GetResource(&w.pointer) |
        w.image->GetResourceType(&w.type) | w.image->GetResourceFormat(&w.format) |
        w.image->GetResourceSizeBytes(w.numbers) | w.image->GetResourceContextAndCommandQueue(&w.pointer, &w.pointer)),
};
// clang-format on

void failAllocations(const Operation& operation, ZelkPipeline pipeline, uint64_t first = 0, uint64_t step = 1)
{
    // One folder and one clip serve all runs of the operation, while World puts the sidecar and
    // the output back to their starting state.
    const TemporaryFolder folder;
    // Two frames are needed, as rows ask for frame 1 and the export covers both. The embedded
    // table gives World a 3D LUT to fetch: size 2 stands for 2 * 2 * 2 * 3 = 24 numbers, or 96
    // bytes. The picture is small because the clip is opened and decoded again for every single
    // allocation.
    writeClip(folder / "clip.zelk",
        {.frames = 2,
            .width = 96,
            .height = 64,
            .metadata = {textItem("post_3dlut_mode", "Embedded"), textItem("post_3dlut_embedded_name", "name"),
                textItem("post_3dlut_embedded_title", "title"), u16Item("post_3dlut_embedded_size", 2),
                blobItem("post_3dlut_embedded_data", Bytes(24 * sizeof(float)))}});
    // Goes on as long as the chosen allocation was reached. With first 3 and step 8, an operation
    // that makes 20 allocations has 3, 11 and 19 refused. Number 27 is never reached, so that run
    // goes through undisturbed and is the last.
    for (uint64_t allocation = first, refused = true; refused; allocation += step) {
        SCOPED_TRACE(std::string(operation.call) + ", allocation " + std::to_string(allocation));
        // Built before the refusal is armed, so its own allocations neither count nor fail.
        World world(folder, pipeline);
        HRESULT result = S_OK;
        // Between this and the restore there should be nothing but the operation, since any other
        // allocation would be counted too and could be the one refused.
        memorySupply.refuse(allocation);
        EXPECT_NO_THROW(result = operation.run(world));
        // Tells whether the allocation was reached, and ends the refusal before the second
        // attempt.
        refused = memorySupply.restore();
        // An operation may also get over the refusal by itself, and then nothing is repeated. A
        // failure without any refusal isn't repeated either, so the check below reports it.
        if (refused && result < 0) result = operation.run(world);
        // Not a comparison with S_OK, because positive codes such as S_FALSE are successes too.
        EXPECT_GE(result, 0);
    }
}

// Each test takes a part of the table, so that they can run side by side. An export allocates more often than all the
// rest together, so each test takes a part of its allocations.
constexpr uint64_t testCount = 8;
class EveryOperation : public testing::TestWithParam<uint64_t> {};
// The range excludes its end, so the parts are 0 to 7, which are just the remainders that a
// division by 8 can leave.
INSTANTIATE_TEST_SUITE_P(Part, EveryOperation, testing::Range(uint64_t{0}, testCount));

TEST_P(EveryOperation, GetsOverAFailedAllocation)
{
    for (size_t i = 0; i < std::size(operations); ++i) {
        // All parts run the export, each with its own allocations: part 2 refuses 2, 10, 18 and so
        // on. Every other row goes to one part as a whole, for example row 10 to part 2, since 10
        // % 8 is 2.
        if (std::string_view(operations[i].call).find("CreateTrimJob") != std::string_view::npos)
            failAllocations(operations[i], ZelkPipelineCpu, GetParam(), testCount);
        else if (i % testCount == GetParam())
            failAllocations(operations[i], ZelkPipelineCpu);
    }
}

TEST(EveryOperation, GetsOverAFailedAllocationWithABackEnd)
{
    for (const Operation& operation : operations) {
        const std::string_view call = operation.call;
        // Leaving out the first letter finds both "Device" and "device". "ProcessJob" finds the
        // jobs that only process as well as those that decode first.
        if (call.find("evice") != call.npos || call.find("ProcessJob") != call.npos ||
            call.find("GetResourceGpu") != call.npos) {
            // World makes its device from the pipeline given here, so the same row runs once with
            // each back-end.
            for (const ZelkPipeline pipeline : {ZelkPipelineMetal, ZelkPipelineOpenCL})
                failAllocations(operation, pipeline);
        }
    }
}

TEST(EveryOperation, IsInTheTable)
{
    std::string calls;
    // The texts can be joined without a separator, as each name is looked up together with the
    // arrow before it and the parenthesis behind it.
    for (const Operation& operation : operations) calls += operation.call;
    std::ifstream header(ZELK_HEADER);
    int found = 0;
    for (std::string line; std::getline(header, line);) {
        // Relies on the layout of the header: a declaration counts if it is indented by four
        // spaces and starts on one line with its name and parenthesis.
        constexpr std::string_view start = "    virtual HRESULT ";
        if (!line.starts_with(start)) continue;
        // Cuts out the name with its parenthesis. In "    virtual HRESULT GetWidth(" the start
        // takes 20 characters and the parenthesis is at 28, so 28 + 1 - 20 = 9 characters remain,
        // "GetWidth(". The arrow and parenthesis keep GetTimecode from being found in
        // GetTimecodeForFrame. Interfaces that share a name are covered by one row.
        const std::string call = "->" + line.substr(start.size(), line.find('(') + 1 - start.size());
        EXPECT_NE(calls.find(call), std::string::npos) << call;
        ++found;
    }
    // If the header couldn't be opened or were laid out differently, the loop would check nothing
    // and the test would pass. This count prevents that.
    EXPECT_GT(found, 100);
}

} // namespace
} // namespace zelk::test
