// Holds what a codec's pipeline was built from, and gives its jobs their buffers.

#pragma once

#include "api/devices/resource_manager.h"
#include "api/values/object.h"
#include "decode/decode_state.h"
#include "decode/services/back_end.h"

#include <memory>

namespace zelk {

class ZelkConfiguration;

constexpr uint64_t cpuBufferAlignment = 32; // of decoded planes and pictures in host memory

// What a mapping is for. Back-ends know these numbers.
constexpr uint32_t mappedForReading = 1;
constexpr uint32_t mappedForAll = 3;

// Returns an empty buffer for a null pointer.
inline JobBuffer makeJobBuffer(void* pointer, uint32_t size, JobBufferKind kind)
{
    return pointer ? JobBuffer{pointer, nullptr, size, kind} : JobBuffer{};
}

// Describes memory that a job uses but doesn't free.
inline JobBuffer borrowed(void* pointer, uint32_t size)
{
    return makeJobBuffer(pointer, size, JobBufferKind::Borrowed);
}

inline bool isAligned(const JobBuffer& buffer, uint64_t alignment)
{
    return reinterpret_cast<uintptr_t>(buffer.pointer) % alignment == 0;
}

// Back-end libraries call the virtual operations and read the fields, so the order of both is fixed.
class PipelineContext {
public:
    virtual ~PipelineContext() { reset(); }
    virtual void* createResource(
        void* context, void* commandQueue, uint32_t size, ZelkResourceUsage usage); // returns null when memory runs out
    virtual void releaseResource(void* context, void* commandQueue, void* resource);
    virtual void flush(void* context, void* commandQueue); // frees what the library's own manager keeps for reuse

    // Copies the configuration as it is now. Nothing else changes the fields.
    void setUp(ZelkConfiguration& configuration);

    // Takes host memory from the resource manager. Returns null when there is none.
    void* allocateScratch(uint32_t size);
    void freeScratch(void* pointer);

    // Frees what the set owns and empties it, except for the decode state, the bitstream and the two handles.
    void releaseBuffers(JobBufferSet& buffers);
    // Also frees the decode state and empties the rest.
    void releaseBufferSet(JobBufferSet& buffers);

    struct ReleasePipeline {
        void operator()(DecoderPipeline* pipeline) const { pipeline->release(); }
    };

    Ref<IZelkResourceManager> resourceManager;
    DecoderServices* services = nullptr;
    std::unique_ptr<DecoderPipeline, ReleasePipeline> decoderPipeline; // null for the processor
    InstructionSetServices* instructionSetServices = nullptr;
    void* context = nullptr;
    void* commandQueue = nullptr;
    ZelkPipeline pipeline = ZelkPipelineCpu;
    ZelkResourceType resourceType = ZelkResourceTypeHost;
    uint32_t cpuThreadCount = 0;
    bool ownsResourceManager = false;

private:
    void reset();

    Ref<ZelkResourceManager> ownResourceManager; // exists even when jobs use the caller's
    Ref<IZelkPipelineDevice> device;             // the configuration may replace its own after a failed set-up
};

// Keeps a codec and its pipeline alive for objects that may outlive the caller's own reference to the codec.
struct HeldPipeline {
    Ref<IZelkCodec> codec;
    PipelineContext& context;
};

} // namespace zelk
