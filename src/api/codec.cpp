/*
 * Opens clips, makes processing jobs and prepares pipelines ahead of use, each after the
 * dispatcher has initialised the pipeline from the configuration. A preparation runs on a detached
 * thread between beginWork and endWork, which tie a reference to the codec to a pending count;
 * WaitForJobs and the destructor wait for that count. The caller's callback is copied under its
 * mutex and called after the lock is released, so it may call SetCallback itself. Further
 * interfaces are members of the codec, and queryFurther hands them out with a reference to the
 * codec.
 */
#include "api/codec.h"

#include "api/clip/clip.h"
#include "platform/thread.h"

#include <algorithm>

namespace zelk {

ZelkCodec::ZelkCodec(IZelkFactory& factory)
    : factory(&factory),
      frameMemory(Ref<ZelkResourceManager>::take(new ZelkResourceManager(ZelkPipelineCpu, nullptr, factory))),
      codecConfiguration(*this, jobDispatcher, factory),
      readJobQueue(*this, "zelk-read"),
      jobDispatcher(*this),
      trimJobQueue(*this, "zelk-trim"),
      constants(*this),
      manualDecoderCpu(*this),
      manualDecoderGpu(*this),
      toneCurve(*this)
{
}

// The thread of the last job may still be inside endWork, which uses the counter.
ZelkCodec::~ZelkCodec()
{
    pendingJobs.waitForZero();
}

// The destructor joins the codec's threads, so it can't run in the middle of their work. When one of them drops the
// last reference, it calls the destructor as the last thing it does.
void ZelkCodec::destroy()
{
    if (isThreadOf(this)) return endThreadWith([this] { delete this; });
    delete this;
}

HRESULT ZelkCodec::queryFurther(REFIID id, void** out)
{
    // Each pointer is cast to its interface before it becomes void*, as the caller reads it back
    // as that interface and codecConfiguration serves two of them.
    const std::pair<REFIID, void*> companions[] = {
        {IZelkConfiguration::id, static_cast<IZelkConfiguration*>(&codecConfiguration)},
        {IZelkConfigurationAdvanced::id, static_cast<IZelkConfigurationAdvanced*>(&codecConfiguration)},
        {IZelkConstants::id, static_cast<IZelkConstants*>(&constants)},
        {IZelkManualDecoderCpu::id, static_cast<IZelkManualDecoderCpu*>(&manualDecoderCpu)},
        {IZelkManualDecoderGpu::id, static_cast<IZelkManualDecoderGpu*>(&manualDecoderGpu)},
        {IZelkToneCurve::id, static_cast<IZelkToneCurve*>(&toneCurve)},
    };
    const auto found = std::ranges::find(companions, id, &std::pair<REFIID, void*>::first);
    if (found == std::end(companions)) return E_NOINTERFACE;
    *out = found->second;
    AddRef();
    return S_OK;
}

HRESULT ZelkCodec::OpenClip(CFStringRef path, IZelkClip** clip)
{
    return OpenClipWithAnamorphicOverride(path, nullptr, clip);
}

HRESULT ZelkCodec::OpenClipWithAnamorphicOverride(
    CFStringRef path, IZelkAnamorphicOverride* anamorphic, IZelkClip** clip)
{
    if (!clip) return E_POINTER;
    if (!path) return E_INVALIDARG;
    // A failure here leaves *clip as it was. Once the dispatcher counts the pipeline as
    // initialised, the configuration refuses to change it.
    const HRESULT result = jobDispatcher.initialisePipeline(codecConfiguration);
    if (result < 0) return result;
    return giveObject(clip, [&] { return new ZelkClip(*this, cfStringToString(path), anamorphic); });
}

HRESULT ZelkCodec::SetCallback(IZelkCallback* newCallback)
{
    Ref<IZelkCallback> replaced(newCallback); // keeps the old callback until the mutex is unlocked
    const std::lock_guard lock(callbackMutex);
    std::swap(callback, replaced);
    return S_OK;
}

Ref<IZelkCallback> ZelkCodec::currentCallback()
{
    const std::lock_guard lock(callbackMutex);
    return callback;
}

HRESULT ZelkCodec::PreparePipeline(ZelkPipeline pipeline, void* context, void* commandQueue, void* userData)
{
    return startPreparation(pipeline, context, commandQueue, userData, nullptr);
}

HRESULT ZelkCodec::PreparePipelineForDevice(IZelkPipelineDevice* device, void* userData)
{
    if (!device) return E_POINTER;
    ZelkPipeline pipeline = ZelkPipelineCpu;
    void *context = nullptr, *commandQueue = nullptr;
    const HRESULT result = device->GetPipeline(&pipeline, &context, &commandQueue);
    return result < 0 ? result : startPreparation(pipeline, context, commandQueue, userData, device);
}

HRESULT ZelkCodec::startPreparation(
    ZelkPipeline pipeline, void* context, void* commandQueue, void* userData, Ref<IZelkPipelineDevice> device)
{
    ZelkPipeline configured{};
    codecConfiguration.GetPipeline(&configured, nullptr, nullptr);
    if (pipeline != configured) return E_INVALIDARG;

    const std::pair queue(context, commandQueue);
    const HRESULT entered = guarded([&] {
        const std::lock_guard lock(preparationMutex);
        // A context and queue that are already being prepared give S_FALSE: no second thread
        // starts and no second callback comes. The entry goes when the first run ends, and the
        // same pair may then be prepared again.
        if (std::ranges::count(preparations, queue)) return S_FALSE;
        preparations.push_back(queue);
        return S_OK;
    });
    if (entered != S_OK) return entered;
    // Counted before the thread starts, so that a WaitForJobs right after this call already waits
    // for it.
    beginWork();
    // The mutex is unlocked before endWork, which may drop the last reference and destroy the
    // codec with the mutex in it. Nothing may touch the codec after that.
    const auto end = [=, this] {
        {
            const std::lock_guard lock(preparationMutex);
            std::erase(preparations, queue);
        }
        endWork();
    };
    const HRESULT started = guarded([&] {
        startDetachedThread(this, "zelk-prepare", [=, this]() mutable {
            const HRESULT result = guarded([&] { return prepare(pipeline, context, commandQueue); });
            if (const Ref<IZelkCallback> current = currentCallback()) {
                current->PreparePipelineComplete(userData, result);
            }
            // The device is let go before the work counts as ended; otherwise WaitForJobs could
            // return while this thread still held it.
            device = nullptr;
            end();
        });
        return S_OK;
    });
    // Without a thread nothing else would end the work, and WaitForJobs would wait forever. The
    // callback is not called; the caller learns of the failure from the result.
    if (started != S_OK) end();
    return started;
}

HRESULT ZelkCodec::prepare(ZelkPipeline pipeline, void* context, void* commandQueue)
{
    const HRESULT result = jobDispatcher.initialisePipeline(codecConfiguration);
    if (result < 0) return result;
    if (pipeline == ZelkPipelineCpu) {
        jobDispatcher.context().flush(context, commandQueue);
        frameMemory->flush();
        return S_OK;
    }
    DecoderPipeline* const backEnd = jobDispatcher.context().decoderPipeline.get();
    if (!backEnd) return E_INVALIDARG;
    return backEnd->prepareForQueue(context, commandQueue) ? S_OK : E_FAIL;
}

std::shared_ptr<uint8_t> ZelkCodec::makeFrameMemory(uint32_t size)
{
    void* memory = nullptr;
    frameMemory->CreateResource(nullptr, nullptr, size, ZelkResourceTypeHost, ZelkResourceUsageHost, &memory);
    // The deleter holds its own reference to the manager, so a frame's memory can still be
    // released after the codec is gone.
    return {static_cast<uint8_t*>(memory), [manager = frameMemory](uint8_t* released) {
                manager->ReleaseResource(nullptr, nullptr, released, ZelkResourceTypeHost);
            }};
}

HRESULT ZelkCodec::WaitForJobs()
{
    if (isThreadOf(this)) return E_FAIL; // the job that this thread serves would never end
    pendingJobs.waitForZero();
    return S_OK;
}

void ZelkCodec::beginWork()
{
    AddRef();
    pendingJobs.raise();
}

void ZelkCodec::endWork()
{
    // The reference is dropped inside lower, not through Release, so that it and the count end
    // together. destroy has to wait until lower has returned, because the destructor ends the life
    // of the counter that lower works on.
    const bool wasLastReference = pendingJobs.lower([this] { return --references == 0; });
    if (wasLastReference) destroy();
}

HRESULT ZelkCodec::createProcessingJob(IZelkJob** job, IZelkFrame* frame, uint32_t jobFlags, JobProcessingMode mode,
    IZelkPost3DLut* lut, JobBufferSet& buffers)
{
    if (job) *job = nullptr;
    const Ref<IZelkCallback> current = currentCallback();
    HRESULT result = current ? jobDispatcher.initialisePipeline(codecConfiguration) : E_INVALIDARG;
    if (result >= 0) result = jobDispatcher.createJob(job, frame, jobFlags, mode, current.get(), lut, buffers);
    // A missing callback, a failed pipeline and a failed job all end here, so the caller must not
    // release the buffers again.
    if (result < 0) jobDispatcher.context().releaseBufferSet(buffers);
    return result;
}

void ZelkCodec::reportSidecar(IZelkClip& clip, const SidecarReport& report)
{
    const Ref<IZelkCallback> current = currentCallback();
    if (!current) return;
    using String = std::unique_ptr<const CFStringObject, void (*)(CFStringRef)>;
    // Both strings are released when this method returns, so a callback that keeps one must retain
    // it.
    const String path(createCFString(toValidUtf8(report.path)), releaseCFString);
    const String message(createCFString(toValidUtf8(report.message)), releaseCFString);
    (current.get()->*report.operation)(&clip, path.get(), report.line, message.get());
}

void ZelkCodec::notifyQueues()
{
    readJobQueue.notify();
    trimJobQueue.notify();
}

} // namespace zelk
