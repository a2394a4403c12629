// What a codec's pipeline was built from, and where its jobs get their buffers.

#pragma once

#include "api/devices/resource_manager.h"
#include "api/values/object.h"
#include "decode/decode_state.h"
#include "decode/services/back_end.h"

#include <memory>

namespace zelk {

class ZelkConfiguration;

constexpr uint64_t cpuBufferAlignment = 32; // of decoded planes and pictures in host memory

// Access of a mapping, as back-ends know it.
constexpr uint32_t mappedForReading = 1;
constexpr uint32_t mappedForAll = 3;

// An empty entry for a null pointer.
inline JobBuffer makeJobBuffer(void* pointer, uint32_t size, JobBufferKind kind)
{
    return pointer ? JobBuffer{pointer, nullptr, size, kind} : JobBuffer{};
}

// What a job uses and somebody else frees.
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
        void* context, void* commandQueue, uint32_t size, ZelkResourceUsage usage); // null: no memory
    virtual void releaseResource(void* context, void* commandQueue, void* resource);
    virtual void flush(void* context, void* commandQueue); // frees what the library's own manager keeps for reuse

    // Takes over what the configuration says now. Nothing else changes the fields.
    void setUp(ZelkConfiguration& configuration);

    // Host memory from the resource manager, in whole pages; null when there is none.
    void* allocateScratch(uint32_t size);
    void freeScratch(void* pointer);

    // For a frame that is read: in whole pages, from the library's own manager even where jobs use a caller's. Null
    // when there is none.
    std::shared_ptr<uint8_t> makeFrameMemory(uint32_t size);

    // Frees what the set owns and empties it, except for the decode state, the bitstream and the two handles.
    void releaseBuffers(JobBufferSet& buffers);
    // The same, and empties the rest.
    void releaseBufferSet(JobBufferSet& buffers);

    struct ReleasePipeline {
        void operator()(DecoderPipeline* pipeline) const { pipeline->release(); }
    };

    Ref<IZelkResourceManager> resourceManager;
    DecoderServices* services = nullptr;
    std::unique_ptr<DecoderPipeline, ReleasePipeline> decoderPipeline; // none for "cpub"
    InstructionSetServices* instructionSetServices = nullptr;
    void* context = nullptr;
    void* commandQueue = nullptr;
    ZelkPipeline pipeline = ZelkPipelineCpu;
    ZelkResourceType resourceType = ZelkResourceTypeHost;
    uint32_t cpuThreadCount = 0;
    bool ownsResourceManager = false;

private:
    void reset();

    Ref<ZelkResourceManager> ownResourceManager; // also there when jobs use the caller's
    Ref<IZelkPipelineDevice> device;             // the configuration may take another after a set-up that failed
};

// A codec's pipeline, for objects that may outlast the caller's own reference to the codec.
struct HeldPipeline {
    Ref<IZelkCodec> codec;
    PipelineContext& context;
};

} // namespace zelk
