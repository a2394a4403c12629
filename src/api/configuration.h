// The settings of a codec. Those of the pipeline are read once, when it is set up.

#pragma once

#include "api/devices/resource_manager.h"
#include "api/values/object.h"
#include "decode/services/back_end.h"

#include <mutex>

namespace zelk {

class JobDispatcher;

// The configuration is a part of its codec, which counts the references.
class ZelkConfiguration final : public Object<IZelkConfiguration, IZelkConfigurationAdvanced> {
public:
    ZelkConfiguration(IUnknown& codec, const JobDispatcher& dispatcher, IZelkFactory& factory);

    uint32_t AddRef() override { return codec.AddRef(); }
    uint32_t Release() override { return codec.Release(); }

    HRESULT SetPipeline(ZelkPipeline pipeline, void* context, void* commandQueue) override;
    HRESULT GetPipeline(ZelkPipeline* pipeline, void** context, void** commandQueue) override;
    HRESULT IsPipelineSupported(ZelkPipeline pipeline, bool* supported) override;
    HRESULT SetCpuThreadCount(uint32_t count) override;
    HRESULT GetCpuThreadCount(uint32_t* count) override;
    HRESULT GetMaxCpuThreadCount(uint32_t* count) override;
    HRESULT SetPerFrameTimeline(bool on) override;
    HRESULT GetPerFrameTimeline(bool* on) override;
    HRESULT SetFromPipelineDevice(IZelkPipelineDevice* device) override;
    HRESULT GetAnamorphicFromMetadata(bool* on) override;
    HRESULT SetAnamorphicFromMetadata(bool on) override;

    HRESULT GetResourceManager(IZelkResourceManager** manager) override;
    HRESULT SetResourceManager(IZelkResourceManager* manager) override; // null chooses the library's own
    HRESULT GetInstructionSet(uint32_t* instructionSet) override;
    HRESULT SetInstructionSet(uint32_t instructionSet) override;

    Ref<IZelkPipelineDevice> pipelineDevice() const; // null when the caller has set the handles itself
    // Returns the library's own manager, and the one that the caller has set or null.
    std::pair<Ref<ZelkResourceManager>, Ref<IZelkResourceManager>> resourceManagers() const;
    bool perFrameTimelineFlag() const;
    bool anamorphicFromMetadataFlag() const;

private:
    // Keeps what an operation replaces until the mutex is unlocked. These may be the caller's objects, and their
    // destructors may call the library.
    struct Replaced {
        Ref<IZelkPipelineDevice> device;
        Ref<IZelkResourceManager> manager;
    };
    HRESULT choosePipeline(ZelkPipeline pipeline, void* context, void* commandQueue, IZelkPipelineDevice* device,
        Replaced& replaced); // call it with the mutex locked

    IUnknown& codec;
    const JobDispatcher& dispatcher;
    IZelkFactory& factory;
    InstructionSetLookup& instructionSets;

    mutable std::mutex mutex; // guards all below
    ZelkPipeline pipeline = ZelkPipelineCpu;
    uint32_t instructionSet;
    Ref<IZelkPipelineDevice> device; // may own the two handles, so the manager must end before it
    Ref<ZelkResourceManager> ownResourceManager;
    Ref<IZelkResourceManager> callersResourceManager;
    void* context = nullptr;
    void* commandQueue = nullptr;
    uint32_t cpuThreadCount;
    bool perFrameTimeline = true;
    bool anamorphicFromMetadata = false;
};

} // namespace zelk
