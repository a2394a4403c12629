/*
 * Holds the codec's settings and reads or writes them under one mutex, so that threads may share
 * them. The pipeline changes together with its context, queue, device and resource manager in
 * choosePipeline, and only until the dispatcher has initialised it. Objects that are replaced are
 * moved out under the lock and released after it. Getters of objects hand out references of their
 * own, which stay valid when the setting changes later.
 */
#include "api/configuration.h"

#include "api/devices/pipeline_devices.h"
#include "api/jobs/job_dispatcher.h"
#include "decode/services/plugin_manager.h"
#include "platform/cpu_info.h"

namespace zelk {

// Only stores the dispatcher and must not call it: ZelkCodec declares its jobDispatcher after the
// configuration, so it isn't constructed yet.
ZelkConfiguration::ZelkConfiguration(IUnknown& codec, const JobDispatcher& dispatcher, IZelkFactory& factory)
    : codec(codec),
      dispatcher(dispatcher),
      factory(factory),
      instructionSets(*decoderPluginManager().getInstructionSetLookup()),
      instructionSet(instructionSets.getSelectedId()),
      ownResourceManager(Ref<ZelkResourceManager>::take(new ZelkResourceManager(pipeline, nullptr, factory))),
      cpuThreadCount(probeCpuInfo().hardwareThreadCount)
{
}

HRESULT ZelkConfiguration::SetPipeline(ZelkPipeline newPipeline, void* newContext, void* newCommandQueue)
{
    // Declared outside the lock's scope, so the old manager and device are released with the mutex
    // free. Releasing a caller's device can run the caller's code, which may call back in here.
    Replaced replaced;
    return guarded([&] {
        const std::lock_guard lock(mutex);
        return choosePipeline(newPipeline, newContext, newCommandQueue, nullptr, replaced);
    });
}

// Call this with the mutex held, since it writes the fields without locking.
HRESULT ZelkConfiguration::choosePipeline(ZelkPipeline newPipeline, void* newContext, void* newCommandQueue,
    IZelkPipelineDevice* newDevice, Replaced& replaced)
{
    if (dispatcher.isPipelineInitialised()) return E_FAIL;
    if (newPipeline == pipeline) return S_OK;
    if (!backEndIndexOfPipeline(newPipeline)) return E_FAIL;
    const bool onProcessor = newPipeline == ZelkPipelineCpu;
    DecoderServices* const services = onProcessor ? nullptr : servicesOfPipeline(newPipeline);
    // The new manager is made before any field changes. If that throws, the old manager, pipeline,
    // context and queue still belong together.
    replaced.manager = std::exchange(ownResourceManager,
        Ref<ZelkResourceManager>::take(new ZelkResourceManager(newPipeline, services, factory, newDevice)));
    pipeline = newPipeline;
    context = onProcessor ? nullptr : newContext;
    commandQueue = onProcessor ? nullptr : newCommandQueue;
    // SetPipeline passes null here, which drops a device that was set earlier.
    replaced.device = std::exchange(device, newDevice);
    return S_OK;
}

HRESULT ZelkConfiguration::GetPipeline(ZelkPipeline* pipelineOut, void** contextOut, void** commandQueueOut)
{
    // One lock covers all three values, so they belong to the same choice. Each pointer may be
    // null; startPreparation asks for the pipeline alone.
    const std::lock_guard lock(mutex);
    if (pipelineOut) *pipelineOut = pipeline;
    if (contextOut) *contextOut = context;
    if (commandQueueOut) *commandQueueOut = commandQueue;
    return S_OK;
}

HRESULT ZelkConfiguration::IsPipelineSupported(ZelkPipeline pipelineAsked, bool* supported)
{
    if (!supported) return E_POINTER;
    return guarded([&] {
        *supported = servicesOfPipeline(pipelineAsked) != nullptr;
        return S_OK;
    });
}

HRESULT ZelkConfiguration::SetCpuThreadCount(uint32_t count)
{
    // Zero stands for the hardware's thread count; any other count is stored unchecked. With 8
    // hardware threads, 0 stores 8 and 12 stores 12.
    if (count == 0) GetMaxCpuThreadCount(&count);
    const std::lock_guard lock(mutex);
    cpuThreadCount = count;
    return S_OK;
}

HRESULT ZelkConfiguration::GetCpuThreadCount(uint32_t* count)
{
    if (!count) return E_INVALIDARG;
    const std::lock_guard lock(mutex);
    *count = cpuThreadCount;
    return S_OK;
}

HRESULT ZelkConfiguration::GetMaxCpuThreadCount(uint32_t* count)
{
    return give(probeCpuInfo().hardwareThreadCount, count);
}

HRESULT ZelkConfiguration::SetPerFrameTimeline(bool on)
{
    const std::lock_guard lock(mutex);
    perFrameTimeline = on;
    return S_OK;
}

HRESULT ZelkConfiguration::GetPerFrameTimeline(bool* on)
{
    return give(perFrameTimelineFlag(), on);
}

HRESULT ZelkConfiguration::SetFromPipelineDevice(IZelkPipelineDevice* newDevice)
{
    if (!newDevice) return E_POINTER;
    // Checked early to spare asking the device in vain. choosePipeline checks again, as the
    // pipeline may be initialised in between.
    if (dispatcher.isPipelineInitialised()) return E_FAIL;
    uint32_t newInstructionSet = 0;
    ZelkPipeline newPipeline = ZelkPipelineCpu;
    void *newContext = nullptr, *newCommandQueue = nullptr;
    // The device is the caller's code, so it is asked before the mutex is taken and may itself use
    // this configuration.
    HRESULT result = newDevice->GetInstructionSet(&newInstructionSet);
    if (result >= 0) result = newDevice->GetPipeline(&newPipeline, &newContext, &newCommandQueue);
    if (result < 0) return result;
    if (!instructionSets.hasInstructionSet(newInstructionSet)) return E_FAIL;

    Replaced replaced;
    return guarded([&] {
        const std::lock_guard lock(mutex);
        instructionSet = newInstructionSet;
        return choosePipeline(newPipeline, newContext, newCommandQueue, newDevice, replaced);
    });
}

HRESULT ZelkConfiguration::GetAnamorphicFromMetadata(bool* on)
{
    return give(anamorphicFromMetadataFlag(), on);
}

HRESULT ZelkConfiguration::SetAnamorphicFromMetadata(bool on)
{
    const std::lock_guard lock(mutex);
    anamorphicFromMetadata = on;
    return S_OK;
}

HRESULT ZelkConfiguration::GetResourceManager(IZelkResourceManager** manager)
{
    if (!manager) return E_POINTER;
    // The caller's manager goes before the codec's own. release passes one reference on to the
    // caller, and the other is dropped on return.
    auto [own, callers] = resourceManagers();
    *manager = callers ? callers.release() : own.release();
    return S_OK;
}

HRESULT ZelkConfiguration::SetResourceManager(IZelkResourceManager* manager)
{
    // Null brings the codec's own manager back into use. The old one is released after the unlock,
    // as `replaced` outlives the lock.
    Ref<IZelkResourceManager> replaced(manager);
    const std::lock_guard lock(mutex);
    std::swap(callersResourceManager, replaced);
    return S_OK;
}

HRESULT ZelkConfiguration::GetInstructionSet(uint32_t* out)
{
    const std::lock_guard lock(mutex);
    return give(instructionSet, out);
}

HRESULT ZelkConfiguration::SetInstructionSet(uint32_t newInstructionSet)
{
    if (!instructionSets.hasInstructionSet(newInstructionSet)) return E_FAIL;
    const std::lock_guard lock(mutex);
    instructionSet = newInstructionSet;
    return S_OK;
}

Ref<IZelkPipelineDevice> ZelkConfiguration::pipelineDevice() const
{
    const std::lock_guard lock(mutex);
    return device;
}

std::pair<Ref<ZelkResourceManager>, Ref<IZelkResourceManager>> ZelkConfiguration::resourceManagers() const
{
    // Both are copied under one lock, so the pair is never a mix of two states.
    const std::lock_guard lock(mutex);
    return {ownResourceManager, callersResourceManager};
}

bool ZelkConfiguration::perFrameTimelineFlag() const
{
    const std::lock_guard lock(mutex);
    return perFrameTimeline;
}

bool ZelkConfiguration::anamorphicFromMetadataFlag() const
{
    const std::lock_guard lock(mutex);
    return anamorphicFromMetadata;
}

} // namespace zelk
