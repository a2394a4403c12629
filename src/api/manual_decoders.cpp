/*
 * Lets a caller run the two halves of the processing as separate jobs on memory that it provides.
 * FillDecodeState comes first: it writes a DecodeState into the caller's memory, and the size
 * functions and both kinds of job then read their sizes from there. The jobs only borrow the state
 * and the buffers. The CPU decoder runs its process job on the processor, while the GPU decoder
 * hands that half to a back-end with the caller's context and command queue.
 */
#include "api/manual_decoders.h"

#include "api/clip/frame.h"
#include "api/codec.h"

#include <cstring>

namespace zelk {
namespace {

// The member pointer picks the size to give. A null state is reported before a null `out`, with
// the code that the calling function chose.
HRESULT giveSize(const void* state, uint32_t DecodeState::*size, uint32_t* out, HRESULT withoutState)
{
    if (!state) return withoutState;
    return give(static_cast<const DecodeState*>(state)->*size, out);
}

HRESULT createDecodeJob(
    ZelkCodec& codec, uint32_t jobFlags, void* state, void* bitstream, void* decoded, IZelkJob** job)
{
    const auto& sizes = *static_cast<const DecodeState*>(state);
    if (sizes.rawFrameSize <= frameHeaderSize) return E_INVALIDARG; // only the frame's header was read
    JobBufferSet buffers;
    // The job works on the caller's own state and not on a copy, so the state must stay valid and
    // unchanged until the job is done. The same goes for the two buffers.
    buffers.state = borrowed(state, sizeof(DecodeState));
    buffers.bitstream = borrowed(bitstream, sizes.rawFrameSize);
    buffers.decodedBuffer = borrowed(decoded, sizes.decodedBufferSize);
    return codec.createProcessingJob(job, nullptr, jobFlags, JobProcessingMode::CallerBuffers, nullptr, buffers);
}

} // namespace

template <class Interface>
ManualDecoder<Interface>::ManualDecoder(ZelkCodec& codec, uint8_t allowedJobFlags, HRESULT withoutState)
    : TearOff<Interface>(codec), codec(codec), allowedJobFlags(allowedJobFlags), withoutState(withoutState)
{
}

template <class Interface>
HRESULT ManualDecoder<Interface>::FillDecodeState(IZelkFrame* frame, IZelkClipProcessingAttributes* clipAttributes,
    IZelkFrameProcessingAttributes* frameAttributes, void* state, uint32_t stateSize)
{
    if (!frame) return E_INVALIDARG;
    if (!state) return E_POINTER;
    // A larger buffer is accepted, but only the first sizeof(DecodeState) bytes are written.
    if (stateSize < sizeof(DecodeState)) return E_INVALIDARG;
    return guarded([&] {
        ZelkFrame* const source = ZelkFrame::of(*frame);
        if (!source) return E_INVALIDARG;
        // The state is built in a local, so that a failure leaves the caller's memory as it was.
        DecodeState built;
        // This reference ends with the call. For the CPU and GPU process jobs the caller passes
        // the LUT's memory separately.
        Ref<ZelkPost3DLut> lut;
        const HRESULT result = source->buildDecodeState(built, lut, allowedJobFlags, clipAttributes, frameAttributes);
        if (result >= 0) std::memcpy(state, &built, sizeof built);
        return result;
    });
}

template <class Interface>
HRESULT ManualDecoder<Interface>::GetDecodeStateSize(uint32_t* size)
{
    return give(uint32_t(sizeof(DecodeState)), size);
}

template <class Interface>
HRESULT ManualDecoder<Interface>::GetDecodedBufferSize(const void* state, uint32_t* size)
{
    return giveSize(state, &DecodeState::decodedBufferSize, size, withoutState);
}

template <class Interface>
HRESULT ManualDecoder<Interface>::GetProcessedBufferSize(const void* state, uint32_t* size)
{
    return giveSize(state, &DecodeState::processedBufferSize, size, withoutState);
}

template <class Interface>
HRESULT ManualDecoder<Interface>::GetPost3DLutBufferSize(const void* state, uint32_t* size)
{
    // A null state gives E_INVALIDARG from both decoders here, unlike the two functions above,
    // which use `withoutState`.
    return giveSize(state, &DecodeState::lutByteSize, size, E_INVALIDARG);
}

// The member functions are defined in this source file, so both forms have to be instantiated here
// for other files to link to them.
template class ManualDecoder<IZelkManualDecoderCpu>;
template class ManualDecoder<IZelkManualDecoderGpu>;

ZelkManualDecoderCpu::ZelkManualDecoderCpu(ZelkCodec& codec) : ManualDecoder(codec, JobFlagsCpuStages, E_INVALIDARG) {}

HRESULT ZelkManualDecoderCpu::CreateDecodeJob(void* state, void* bitstream, void* decoded, IZelkJob** job)
{
    // Clearing the result before the checks means that a refused call leaves null and not an old
    // pointer.
    if (job) *job = nullptr;
    if (!state || !bitstream || !decoded) return E_INVALIDARG;
    if (!job) return E_POINTER;
    constexpr uint32_t jobFlags = JobFlagDecode | JobFlagAuxPlane | JobFlagBoundaryFilter;
    return createDecodeJob(codec, jobFlags, state, bitstream, decoded, job);
}

HRESULT ZelkManualDecoderCpu::CreateProcessJob(void* state, void* decoded, void* processed, void* lut, IZelkJob** job)
{
    if (!job) return E_POINTER;
    *job = nullptr;
    if (!state || !decoded || !processed) return E_INVALIDARG;
    const auto& sizes = *static_cast<const DecodeState*>(state);
    // The LUT must be given exactly when the state names one: a LUT without a size is refused, and
    // so is a size without a LUT.
    if ((lut != nullptr) != (sizes.lutSize != 0)) return E_INVALIDARG;
    // The processed buffer must be a whole number of pages. With pages of 4096 bytes, a size of
    // 8192 passes and one of 10000 does not.
    if (sizes.processedBufferSize % systemPageSize() != 0) return E_INVALIDARG;
    JobBufferSet buffers;
    buffers.state = borrowed(state, sizeof(DecodeState));
    buffers.decodedBuffer = borrowed(decoded, sizes.decodedBufferSize);
    buffers.processedBuffer = borrowed(processed, sizes.processedBufferSize);
    buffers.lutBuffer = borrowed(lut, sizes.lutByteSize);
    return codec.createProcessingJob(job, nullptr, JobFlagProcess, JobProcessingMode::CallerBuffers, nullptr, buffers);
}

ZelkManualDecoderGpu::ZelkManualDecoderGpu(ZelkCodec& codec)
    : ManualDecoder(codec, JobFlagDecode | JobFlagsBackEndStages, E_POINTER)
{
}

HRESULT ZelkManualDecoderGpu::GetWorkingBufferSize(const void* state, uint32_t* size)
{
    // No working buffer is needed, so the size is 0, and CreateProcessJob ignores the pointer that
    // it gets for one.
    return state ? give(0u, size) : E_POINTER;
}

HRESULT ZelkManualDecoderGpu::CreateDecodeJob(void* state, void* bitstream, void* decoded, IZelkJob** job)
{
    if (job) *job = nullptr;
    return state ? createDecodeJob(codec, JobFlagDecode, state, bitstream, decoded, job) : E_INVALIDARG;
}

HRESULT ZelkManualDecoderGpu::CreateProcessJob(
    void* context, void* commandQueue, void* state, void* decoded, void*, void* processed, void* lut, IZelkJob** job)
{
    if (job) *job = nullptr;
    if (!state) return E_INVALIDARG;
    const auto& sizes = *static_cast<const DecodeState*>(state);
    JobBufferSet buffers;
    buffers.state = borrowed(state, sizeof(DecodeState));
    // The pointers go into the resource entries and not the buffer entries that the CPU decoder
    // fills, because a back-end works on them.
    buffers.decodedResource = borrowed(decoded, sizes.decodedBufferSize);
    buffers.processedResource = borrowed(processed, sizes.processedBufferSize);
    buffers.lutResource = borrowed(lut, sizes.lutByteSize);
    buffers.context = context;
    buffers.commandQueue = commandQueue;
    return codec.createProcessingJob(job, nullptr, JobFlagsBackEndStages, JobProcessingMode::BackEnd, nullptr, buffers);
}

} // namespace zelk
