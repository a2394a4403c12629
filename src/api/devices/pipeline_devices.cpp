/*
 * Finds the back-ends that have devices on this machine, walks through those devices and opens one
 * with its context and command queue. A table ties each pipeline code to the plug-in manager's
 * index and to a resource type, and the look-ups by code go through it. Callers step through the
 * pipelines with one iterator and through the devices of a pipeline with the other, which also
 * creates the device object. That object owns its two handles until it ends. Device lists depend
 * on the interop value and on the instruction set selected at the time.
 */
#include "api/devices/pipeline_devices.h"

#include "api/devices/opengl_interop.h"
#include "decode/services/plugin_manager.h"

#include <stdexcept>

namespace zelk {
namespace {

// The order is that of the plug-in manager's back-ends.
constexpr struct {
    // The number of a row is the index given to the plug-in manager, so a moved row would reach
    // another back-end.
    ZelkPipeline pipeline;
    ZelkResourceType resourceType;
} pipelines[backEndCount] = {
    {ZelkPipelineMetal, ZelkResourceTypeMetal},
    {ZelkPipelineCuda, ZelkResourceTypeCuda},
    {ZelkPipelineOpenCL, ZelkResourceTypeOpenCL},
    {ZelkPipelineCpu, ZelkResourceTypeHost},
    {ZelkPipelineReference, ZelkResourceTypeReference},
    {ZelkPipelineHalide, ZelkResourceTypeHalide},
};

uint32_t selectedInstructionSet()
{
    return decoderPluginManager().getInstructionSetLookup()->getSelectedId();
}

DecoderDeviceList* devicesOf(DecoderServices* services, uint32_t interop)
{
    return services ? services->getDeviceList(interop, selectedInstructionSet()) : nullptr;
}

// Moves an iterator by one. Returns S_FALSE when it reaches the end, and E_FAIL when it was already there.
template <class Position>
HRESULT advance(Position& position, uint64_t count)
{
    // With a count of 2, the calls return S_OK at 1, S_FALSE at 2 and E_FAIL from then on, with
    // the position left at 2. With a count of 0, the first call already fails. S_FALSE is a
    // success code, so callers must test for it to notice the end.
    if (position >= count) return E_FAIL;
    return ++position >= count ? S_FALSE : S_OK;
}

HRESULT giveName(const char* name, CFStringRef* out)
{
    if (!out) return E_POINTER;
    return name ? giveString(name, out) : E_FAIL;
}

} // namespace

std::optional<uint64_t> backEndIndexOfPipeline(ZelkPipeline pipeline)
{
    for (uint64_t index = 0; index < backEndCount; ++index)
        if (pipelines[index].pipeline == pipeline) return index;
    return {};
}

ZelkResourceType resourceTypeOfPipeline(ZelkPipeline pipeline)
{
    const auto index = backEndIndexOfPipeline(pipeline);
    // An unknown code falls back to host memory, whereas servicesOfPipeline() returns null for it.
    return index ? pipelines[*index].resourceType : ZelkResourceTypeHost;
}

DecoderServices* servicesOfPipeline(ZelkPipeline pipeline)
{
    const auto index = backEndIndexOfPipeline(pipeline);
    return index ? decoderPluginManager().getDecoderServices(*index) : nullptr;
}

ZelkPipelineIterator::ZelkPipelineIterator(uint32_t interop, IZelkFactory& factory)
    : factory(&factory), interop(interop)
{
    // This asks for the services of every back-end and so loads them all. One without services,
    // without a list or without devices is left out, so the position counts only usable back-ends.
    for (uint64_t index = 0; index < backEndCount; ++index) {
        DecoderDeviceList* const devices = devicesOf(decoderPluginManager().getDecoderServices(index), interop);
        if (devices && devices->getDeviceCount() != 0) backEnds.push_back(index);
    }
}

HRESULT ZelkPipelineIterator::Next()
{
    return advance(position, backEnds.size());
}

HRESULT ZelkPipelineIterator::GetName(CFStringRef* name)
{
    if (!name) return E_POINTER;
    // The iterator starts on its first entry, so the getters work before any Next(). The position
    // equals the size after the last entry, and also from the start when nothing was found.
    if (position == backEnds.size()) return E_FAIL;
    return giveName(decoderPluginManager().getDecoderName(backEnds[position]), name);
}

HRESULT ZelkPipelineIterator::GetInterop(uint32_t* out)
{
    return give(interop, out);
}

HRESULT ZelkPipelineIterator::GetPipeline(ZelkPipeline* out)
{
    if (!out) return E_POINTER;
    if (position == backEnds.size()) return E_FAIL;
    return give(pipelines[backEnds[position]].pipeline, out);
}

// The list may be null for an unknown pipeline or a missing back-end. deviceCount() then gives 0,
// so such an iterator is just empty.
ZelkPipelineDeviceIterator::ZelkPipelineDeviceIterator(ZelkPipeline pipeline, uint32_t interop, IZelkFactory& factory)
    : factory(&factory), pipeline(pipeline), interop(interop), devices(devicesOf(servicesOfPipeline(pipeline), interop))
{
}

HRESULT ZelkPipelineDeviceIterator::Next()
{
    return advance(position, deviceCount());
}

HRESULT ZelkPipelineDeviceIterator::GetPipeline(ZelkPipeline* out)
{
    return give(pipeline, out);
}

HRESULT ZelkPipelineDeviceIterator::GetInterop(uint32_t* out)
{
    return give(interop, out);
}

HRESULT ZelkPipelineDeviceIterator::CreateDevice(IZelkPipelineDevice** device)
{
    if (!device) return E_POINTER;
    const uint64_t count = deviceCount();
    // This also covers a null list, and keeps the remainder below from dividing by zero.
    if (position >= count) return E_FAIL;
    return giveObject(device, [&] {
        // Starts at the default device and wraps around. With 3 devices and default 1, the
        // positions 0, 1 and 2 give the devices 1, 2 and 0.
        const uint64_t index = (devices->getDefaultDeviceIndex() + position) % count;
        return new ZelkPipelineDevice(pipeline, interop, uint32_t(index), *factory);
    });
}

ZelkPipelineDevice::ZelkPipelineDevice(ZelkPipeline pipeline, uint32_t interop, uint32_t index, IZelkFactory& factory)
    : factory(&factory),
      pipeline(pipeline),
      interop(interop),
      index(index),
      devices(devicesOf(servicesOfPipeline(pipeline), interop))
{
    // When a constructor throws, the destructor doesn't run. The destructor and GetName() can
    // therefore use the list without a check, and only handles that were really made are released.
    if (!devices || !devices->createContextAndCommandQueue(index, &context, &commandQueue)) {
        throw std::runtime_error("Failed to createContextAndCommandQueue");
    }
    instructionSet = devices->getDeviceId(index); // the processor's devices are its instruction sets
}

ZelkPipelineDevice::~ZelkPipelineDevice()
{
    devices->releaseContextAndCommandQueue(context, commandQueue);
}

HRESULT ZelkPipelineDevice::SetBestInstructionSet()
{
    // Replaces the identifier that the constructor took from the device.
    instructionSet = selectedInstructionSet();
    return S_OK;
}

HRESULT ZelkPipelineDevice::SetInstructionSet(uint32_t value)
{
    // An unknown instruction set is refused and the former one stays.
    if (!decoderPluginManager().getInstructionSetLookup()->hasInstructionSet(value)) return E_FAIL;
    instructionSet = value;
    return S_OK;
}

HRESULT ZelkPipelineDevice::GetInstructionSet(uint32_t* out)
{
    return give(instructionSet, out);
}

HRESULT ZelkPipelineDevice::GetIndex(uint32_t* out)
{
    return give(index, out);
}

HRESULT ZelkPipelineDevice::GetName(CFStringRef* name)
{
    return giveName(devices->getDeviceName(index), name);
}

HRESULT ZelkPipelineDevice::GetInterop(uint32_t* out)
{
    return give(interop, out);
}

HRESULT ZelkPipelineDevice::GetPipeline(ZelkPipeline* pipelineOut, void** contextOut, void** commandQueueOut)
{
    if (!pipelineOut || !contextOut || !commandQueueOut) return E_POINTER;
    *pipelineOut = pipeline;
    *contextOut = context;
    *commandQueueOut = commandQueue;
    return S_OK;
}

HRESULT ZelkPipelineDevice::GetPipelineName(CFStringRef* name)
{
    const auto backEnd = backEndIndexOfPipeline(pipeline);
    // A null name makes giveName() return E_FAIL, unless the output pointer is null, which it
    // reports first.
    return giveName(backEnd ? decoderPluginManager().getDecoderName(*backEnd) : nullptr, name);
}

HRESULT ZelkPipelineDevice::GetOpenGLInteropHelper(IZelkOpenGLInteropHelper** helper)
{
    // The services can be dereferenced because the constructor has already got a device list from
    // them. The helper takes a reference to this device, so the device outlives it.
    return giveObject(helper, [&] { return new ZelkOpenGLInteropHelper(*this, *servicesOfPipeline(pipeline)); });
}

} // namespace zelk
