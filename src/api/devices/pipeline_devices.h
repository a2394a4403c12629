// Lists the pipelines of this machine and the devices of each, so that callers can choose one for a codec.

#pragma once

#include "api/values/object.h"
#include "decode/services/back_end.h"

#include <cstddef>
#include <optional>
#include <vector>

namespace zelk {

// Returns the plug-in manager's index of a pipeline, or nothing for an unknown code.
std::optional<uint64_t> backEndIndexOfPipeline(ZelkPipeline pipeline);

// Returns the type of a pipeline's own resources: "metb" for "metl" and so on, "cpub" for any other code.
ZelkResourceType resourceTypeOfPipeline(ZelkPipeline pipeline);

// Returns the services of a pipeline's back-end, or null when there is none. The first call loads the back-end.
DecoderServices* servicesOfPipeline(ZelkPipeline pipeline);

class ZelkPipelineIterator final : public Object<IZelkPipelineIterator> {
public:
    ZelkPipelineIterator(uint32_t interop, IZelkFactory& factory);

    HRESULT Next() override;
    HRESULT GetName(CFStringRef* name) override;
    HRESULT GetInterop(uint32_t* interop) override;
    HRESULT GetPipeline(ZelkPipeline* pipeline) override;

private:
    const Ref<IZelkFactory> factory;
    const uint32_t interop;
    std::vector<uint64_t> backEnds;
    size_t position = 0;
};

// The devices of one pipeline, the default one first.
class ZelkPipelineDeviceIterator final : public Object<IZelkPipelineDeviceIterator> {
public:
    ZelkPipelineDeviceIterator(ZelkPipeline pipeline, uint32_t interop, IZelkFactory& factory);

    HRESULT Next() override;
    HRESULT GetPipeline(ZelkPipeline* pipeline) override;
    HRESULT GetInterop(uint32_t* interop) override;
    HRESULT CreateDevice(IZelkPipelineDevice** device) override;

private:
    uint64_t deviceCount() const { return devices ? devices->getDeviceCount() : 0; }

    const Ref<IZelkFactory> factory;
    const ZelkPipeline pipeline;
    const uint32_t interop;
    DecoderDeviceList* const devices;
    uint64_t position = 0;
};

// One device, with a context and a command queue that live as long as it does.
class ZelkPipelineDevice final : public Object<IZelkPipelineDevice> {
public:
    ZelkPipelineDevice(ZelkPipeline pipeline, uint32_t interop, uint32_t index, IZelkFactory& factory);

    HRESULT SetBestInstructionSet() override;
    HRESULT SetInstructionSet(uint32_t instructionSet) override;
    HRESULT GetInstructionSet(uint32_t* instructionSet) override;
    HRESULT GetIndex(uint32_t* index) override;
    HRESULT GetName(CFStringRef* name) override;
    HRESULT GetInterop(uint32_t* interop) override;
    HRESULT GetPipeline(ZelkPipeline* pipeline, void** context, void** commandQueue) override;
    HRESULT GetPipelineName(CFStringRef* name) override;
    HRESULT GetOpenGLInteropHelper(IZelkOpenGLInteropHelper** helper) override;

private:
    ~ZelkPipelineDevice() override;

    const Ref<IZelkFactory> factory;
    const ZelkPipeline pipeline;
    const uint32_t interop;
    const uint32_t index;
    DecoderDeviceList* const devices;
    void* context = nullptr;
    void* commandQueue = nullptr;
    uint32_t instructionSet = 0;
};

} // namespace zelk
