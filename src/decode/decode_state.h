// The records that tell the processor decoder or a back-end what to do with one frame.

#pragma once

#include "colour/processing_key.h"
#include "decode/frame_header.h"
#include "decode/job_flags.h"

#include <cstdint>

namespace zelk {

constexpr uint64_t DecodeStateMagic = 0x060000009F526CC5;

// Everything that decides how a frame is decoded and developed. Callers of the manual decoders keep it as opaque bytes.
struct DecodeState {
    uint64_t magic = DecodeStateMagic;
    ZelkFrameHeader frameHeader;
    uint32_t rawFrameSize;
    uint32_t decodedBufferSize;
    uint32_t processedBufferSize;
    uint32_t outputWidth;
    uint32_t outputHeight;
    uint32_t lutByteSize;
    uint32_t lutSize; // edge of the 3D LUT, 0 without one
    ProcessingKey processingKey;
    ZelkResourceFormat resourceFormat;
    uint32_t scaleIndex;
    uint32_t flipVertical;
    uint8_t allowedJobFlags;
    FrameRectangle scaledGeometry;
    uint32_t anamorphicMode;
};
static_assert(sizeof(DecodeState) == 4760);

enum class JobBufferKind : uint32_t {
    Empty,
    Borrowed,
    DecodeState,      // made by the library for this job
    Heap,             // from alignedAlloc
    CpuResource,      // from the resource manager
    PipelineResource, // from PipelineContext::createResource, perhaps mapped
};

struct JobBuffer {
    void* pointer = nullptr;
    void* hostPointer = nullptr; // set while a pipeline resource is mapped
    uint32_t size = 0;
    JobBufferKind kind = JobBufferKind::Empty;
};

// Every buffer of a job. A buffer's kind tells how to free it.
struct JobBufferSet {
    JobBuffer state;
    JobBuffer bitstream;
    JobBuffer decodedBuffer;
    JobBuffer processedBuffer;
    JobBuffer lutBuffer;
    JobBuffer decodedResource;
    JobBuffer processedResource;
    JobBuffer lutResource;
    void* context = nullptr; // the resources belong to these two
    void* commandQueue = nullptr;
    JobBuffer stagingResource; // if there is one, the back-end copies the decoded frame from it to decodedResource
    JobBuffer hostResult;      // a back-end may leave its result here
    JobBuffer extraResource;
};

// What a job hands to the frame-job scheduler or to a back-end's pipeline. It lives as long as the job.
struct FrameJobRequest {
    const ZelkFrameHeader* frameHeader;
    const FrameRectangle* scaledGeometry;
    JobBufferSet buffers;
    ZelkResourceFormat resourceFormat;
    uint32_t scaleIndex;
    uint32_t flipVertical;
    uint32_t anamorphicMode;
    uint32_t lutSize;
    uint8_t gpuProcessing;
    uint8_t boundaryFilterEnabled;
    uint8_t ditherEnabled;
};

} // namespace zelk
