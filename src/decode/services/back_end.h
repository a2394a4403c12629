// What a decode back-end offers and what it receives. All back-ends except the built-in one are libraries of their own.
// They call and are called through these tables, so the order of the operations is fixed. This library doesn't call the
// operations named `reserved`.

#pragma once

#include "platform/gl_texture.h"

#include <cstdint>

namespace zelk {

class PipelineContext;

class InstructionSetServices;
class InstructionSetKernels;
struct FrameJobRequest;
struct ProcessingParameters;

// Steps of a job report to it when they end. The job dispatcher implements it.
class JobStepReceiver {
public:
    virtual ~JobStepReceiver() = default;
    virtual void onJobStepDone(bool success, void* job) = 0;
};

// Runs the steps of a job that belong on a device.
class DecoderPipeline {
public:
    virtual void setDispatcher(JobStepReceiver* dispatcher) = 0;
    virtual bool initialise(PipelineContext* context) = 0; // returns whether it can process on the device
    virtual void shutdown() = 0;
    // If it returns true, JobStepReceiver::onJobStepDone follows exactly once, from any thread.
    virtual bool submitFrameJob(
        uint32_t jobFlags, const ProcessingParameters* parameters, const FrameJobRequest* request, void* job) = 0;
    virtual bool prepareForQueue(void* context, void* commandQueue) = 0;
    virtual void reserved6() = 0;
    virtual void reserved7() = 0;
    virtual void release() = 0;

protected:
    ~DecoderPipeline() = default;
};

class DecoderDeviceList {
public:
    virtual uint64_t getDeviceCount() = 0;
    virtual uint64_t getDefaultDeviceIndex() = 0;
    virtual const char* getDeviceName(uint64_t index) = 0; // null past the last
    virtual uint32_t getDeviceId(uint64_t index) = 0;
    virtual bool createContextAndCommandQueue(uint64_t index, void** contextOut, void** commandQueueOut) = 0;
    virtual void releaseContextAndCommandQueue(void* context, void* commandQueue) = 0;
    virtual void reserved7() = 0;
    virtual ~DecoderDeviceList() = default;
};

// The object that a back-end library's "GetServices" returns. It stays valid until the library is closed.
class DecoderServices {
public:
    virtual ~DecoderServices() = default;
    virtual void* allocateResource(void* context, void* commandQueue, uint64_t size, uint32_t usage) = 0;
    virtual void releaseResource(void* context, void* commandQueue, void* resource) = 0;
    virtual void reserved5() = 0;
    virtual DecoderDeviceList* getDeviceList(uint32_t interop, uint32_t instructionSet) = 0;
    virtual void* reserved7() = 0;
    virtual void* reserved8() = 0;
    virtual void* reserved9() = 0;
    virtual bool copyDeviceToDevice(void* context, void* commandQueue, void* source, uint64_t sourceOffset,
        void* destination, uint64_t destinationOffset, uint64_t size, bool wait) = 0;
    virtual bool copyHostToDevice(void* context, void* commandQueue, const void* source, uint64_t size,
        void* destination, uint64_t destinationOffset, bool wait) = 0;
    virtual bool copyDeviceToHost(void* context, void* commandQueue, void* source, uint64_t sourceOffset,
        void* destination, uint64_t size, bool wait) = 0;
    virtual void* reserved13() = 0;
    virtual void reserved14() = 0;
    virtual void* mapResource(
        void* context, void* commandQueue, void* resource, uint64_t size, uint64_t offset, uint32_t access) = 0;
    virtual void unmapResource(
        void* context, void* commandQueue, void* resource, void* hostPointer, uint32_t access) = 0;
    virtual void* getResourceHostPointer(void* resource) = 0;
    virtual void reserved18() = 0;
    virtual uint32_t getPreferredTextureFormat() = 0;
    virtual TextureResource* createTextureResource(
        void* context, void* commandQueue, uint32_t width, uint32_t height, uint32_t format) = 0;
    virtual DecoderPipeline* createDecodePipeline() = 0; // null when the back-end has none
};

class InstructionSetLookup {
public:
    virtual ~InstructionSetLookup() = default;
    virtual uint32_t getSelectedId() = 0;
    virtual bool hasInstructionSet(uint32_t id) = 0;
    virtual InstructionSetServices* findInstructionSet(uint32_t id) = 0; // null when the id is unknown
    virtual InstructionSetKernels* getKernels(uint32_t id) = 0;
};

} // namespace zelk
