// A decode back-end for tests. Its device memory is ordinary memory that only its own operations may use. It develops a
// frame by copying the decoded buffer into the picture, as far as there is room. It ends the process when a context is
// released before a resource or pipeline that was made in it.

#include "fake_back_end.h"

#include "api/devices/pipeline_context.h"
#include "corvantine_raw_api.h"
#include "decode/decode_state.h"
#include "decode/services/back_end.h"
#include "joining_thread.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <set>
#include <vector>

extern "C" {
// C linkage keeps the name unmangled, so that a test can look the variable up in the loaded
// library.
__attribute__((visibility("default"))) FakeBackEnd fakeBackEnd;
}

namespace {

using namespace zelk;

// Holds one entry for each live resource and each pipeline on which initialise() was called. The
// same context may be in it many times, and it counts as in use until the last entry is gone. The
// mutex lets resources and pipelines come and go on different threads.
class ContextsInUse {
public:
    void add(void* context)
    {
        const std::lock_guard lock(mutex);
        contexts.insert(context);
    }
    void remove(void* context)
    {
        const std::lock_guard lock(mutex);
        // Erasing through the iterator takes out one entry; erasing by value would take out all
        // entries of this context and forget its other users. The entry must exist, so each call
        // needs an earlier add() with the same context.
        contexts.erase(contexts.find(context));
    }
    bool has(void* context)
    {
        const std::lock_guard lock(mutex);
        return contexts.contains(context);
    }

private:
    std::mutex mutex;
    std::multiset<void*> contexts;
};
// Made with new so that the destruction of static objects doesn't end it; endServices() deletes
// it.
ContextsInUse& inUse = *new ContextsInUse;

// The header of a block of fake device memory. The data follows it in the same allocation, so one
// free() ends both. The pointer that clients hold leads to the header, not to the data.
struct Resource {
    uint64_t size, usage;
    unsigned char bytes[];
};

class Devices final : public DecoderDeviceList {
public:
    uint64_t getDeviceCount() override { return 2; }
    // The default is the second device, so a client that just takes the first one can be told
    // apart.
    uint64_t getDefaultDeviceIndex() override { return 1; }
    const char* getDeviceName(uint64_t index) override
    {
        static constexpr const char* names[] = {"Slow device", "Fast device"};
        return index < 2 ? names[index] : nullptr;
    }
    uint32_t getDeviceId(uint64_t index) override { return uint32_t(100 + index); }
    // Each call makes new objects, so two contexts on the same device have different addresses.
    // ContextsInUse relies on that, as it knows contexts by address.
    bool createContextAndCommandQueue(uint64_t index, void** contextOut, void** commandQueueOut) override
    {
        *contextOut = new uint64_t(index);
        *commandQueueOut = new uint64_t(index);
        return true;
    }
    void releaseContextAndCommandQueue(void* context, void* commandQueue) override
    {
        if (inUse.has(context)) {
            std::fputs("a context ends while it is in use\n", stderr);
            std::abort();
        }
        // The casts restore the types used with new; deleting a void pointer is undefined.
        delete static_cast<uint64_t*>(context);
        delete static_cast<uint64_t*>(commandQueue);
    }
    void reserved7() override {}
};

// Runs each frame job on a thread of its own and reports the end of the job to the dispatcher from
// that thread. setDispatcher() must come before the first job, because each job takes the pointer
// as it is at that moment.
class Pipeline final : public DecoderPipeline {
public:
    // The increment returns the new count, so the third live pipeline compares 3 with the highest
    // count up to now.
    Pipeline() { fakeBackEnd.mostPipelines = std::max<int>(fakeBackEnd.mostPipelines, ++fakeBackEnd.pipelines); }

    void setDispatcher(JobStepReceiver* receiver) override { dispatcher = receiver; }
    bool initialise(PipelineContext* pipelineContext) override
    {
        inUse.add(context = pipelineContext->context);
        // Set even when canInitialise makes the call fail, because the context has been added by
        // then and release() must take it out again.
        isInitialised = true;
        return fakeBackEnd.canInitialise;
    }
    void shutdown() override { steps.clear(); }
    bool submitFrameJob(uint32_t, const ProcessingParameters*, const FrameJobRequest* request, void* job) override
    {
        const JobBuffer& upload = request->buffers.stagingResource;
        const auto* staging = static_cast<const Resource*>(upload.pointer);
        auto* decoded = static_cast<Resource*>(request->buffers.decodedResource.pointer);
        auto* image = static_cast<Resource*>(request->buffers.processedResource.pointer);
        // Without these two buffers the job is refused, and the dispatcher hears nothing of it. A
        // missing staging buffer is allowed: the decoded buffer is then used as it stands.
        if (!decoded || !image) return false;
        // Guards the vector against jobs submitted from several threads at once.
        const std::lock_guard lock(mutex);
        // Everything is captured by value. The size and the dispatcher are copied here because the
        // thread may run after the request has gone, and it doesn't touch the pipeline object.
        steps.emplace_back([=, size = upload.size, dispatcher = dispatcher] {
            if (staging) std::memcpy(decoded->bytes, staging->bytes, size);
            std::memcpy(image->bytes, decoded->bytes, std::min(image->size, decoded->size));
            // May be called before submitFrameJob() has returned, so the caller must have the job
            // ready before it submits it.
            dispatcher->onJobStepDone(true, job);
        });
        return true;
    }
    bool prepareForQueue(void*, void*) override { return true; }
    void reserved6() override {}
    void reserved7() override {}
    void release() override
    {
        // A pipeline that was never initialised has no entry, and remove() needs one.
        if (isInitialised) inUse.remove(context);
        --fakeBackEnd.pipelines;
        // The object deletes itself, so it must come from new, as in createDecodePipeline(), and
        // nobody may use it afterwards.
        delete this;
    }

private:
    JobStepReceiver* dispatcher = nullptr;
    void* context = nullptr;
    bool isInitialised = false;
    std::mutex mutex;
    std::vector<JoiningThread> steps;
};

// Hands out resources, copies between them and makes pipelines. Offsets in the copies count from
// the first data byte, behind the resource's header.
class Services final : public DecoderServices {
public:
    void* allocateResource(void* context, void*, uint64_t size, uint32_t usage) override
    {
        // calloc makes new device memory all zero, so tests get the same picture bytes each time
        // where nothing was written.
        auto* resource = static_cast<Resource*>(std::calloc(1, sizeof(Resource) + size));
        resource->size = size;
        resource->usage = usage;
        inUse.add(context);
        return resource;
    }
    void releaseResource(void* context, void*, void* resource) override
    {
        // The context must be the one given to allocateResource(), since the entry is looked up by
        // it.
        inUse.remove(context);
        std::free(resource);
    }
    void reserved5() override {}
    DecoderDeviceList* getDeviceList(uint32_t, uint32_t) override { return &devices; }
    void* reserved7() override { return nullptr; }
    void* reserved8() override { return nullptr; }
    void* reserved9() override { return nullptr; }
    bool copyDeviceToDevice(void*, void*, void* source, uint64_t sourceOffset, void* destination,
        uint64_t destinationOffset, uint64_t size, bool) override
    {
        std::memcpy(bytesOf(destination) + destinationOffset, bytesOf(source) + sourceOffset, size);
        return true;
    }
    bool copyHostToDevice(
        void*, void*, const void* source, uint64_t size, void* destination, uint64_t destinationOffset, bool) override
    {
        std::memcpy(bytesOf(destination) + destinationOffset, source, size);
        return true;
    }
    bool copyDeviceToHost(
        void*, void*, void* source, uint64_t sourceOffset, void* destination, uint64_t size, bool) override
    {
        std::memcpy(destination, bytesOf(source) + sourceOffset, size);
        return true;
    }
    void* reserved13() override { return nullptr; }
    void reserved14() override {}
    // The device sees what the processor writes only when the mapping ends.
    void* mapResource(void*, void*, void* resource, uint64_t, uint64_t, uint32_t) override
    {
        const auto& source = *static_cast<const Resource*>(resource);
        if (source.usage == ZelkResourceUsageDevice) return nullptr; // out of the processor's reach
        // The caller gets a copy of the whole resource, whatever range it asked for. Its writes
        // stay in the copy until unmapResource().
        return std::memcpy(std::malloc(source.size), source.bytes, source.size);
    }
    void unmapResource(void*, void*, void* resource, void* hostPointer, uint32_t) override
    {
        // Copies everything back, even after mere reading, so data that the device wrote during
        // the mapping is replaced by the older copy.
        std::memcpy(bytesOf(resource), hostPointer, static_cast<const Resource*>(resource)->size);
        std::free(hostPointer);
    }
    // Unlike a mapping, this points into the resource itself, so writes count at once and nothing
    // has to be freed.
    void* getResourceHostPointer(void* resource) override { return bytesOf(resource); }
    void reserved18() override {}
    uint32_t getPreferredTextureFormat() override { return ZelkResourceFormatBgra8; }
    TextureResource* createTextureResource(void*, void*, uint32_t, uint32_t, uint32_t) override { return nullptr; }
    DecoderPipeline* createDecodePipeline() override { return new Pipeline; }

private:
    static unsigned char* bytesOf(void* resource) { return static_cast<Resource*>(resource)->bytes; }
    Devices devices;
};

Services* const services = new Services;

// The services must last until the library is closed, which may be after the process has destroyed its static objects.
[[gnu::destructor]] void endServices()
{
    delete services;
    delete &inUse;
}

} // namespace

// The entry point that a client looks up by name. Each call returns the same object, which stays
// the library's property.
extern "C" __attribute__((visibility("default"))) DecoderServices* GetServices()
{
    return services;
}
