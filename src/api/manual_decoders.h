// Decodes and develops in separate jobs. The caller keeps the decode state, and provides buffers of the sizes that the
// state names.

#pragma once

#include "api/values/object.h"

namespace zelk {

class ZelkCodec;

// Both decoders fill the decode state and give its buffer sizes in the same way.
template <class Interface>
class ManualDecoder : public TearOff<Interface> {
public:
    HRESULT FillDecodeState(IZelkFrame* frame, IZelkClipProcessingAttributes* clipAttributes,
        IZelkFrameProcessingAttributes* frameAttributes, void* state, uint32_t stateSize) override;
    HRESULT GetDecodeStateSize(uint32_t* size) override;
    HRESULT GetDecodedBufferSize(const void* state, uint32_t* size) override;
    HRESULT GetProcessedBufferSize(const void* state, uint32_t* size) override;
    HRESULT GetPost3DLutBufferSize(const void* state, uint32_t* size) override;

protected:
    ManualDecoder(ZelkCodec& codec, uint8_t allowedJobFlags, HRESULT withoutState);
    ~ManualDecoder() = default;

    ZelkCodec& codec;

private:
    const uint8_t allowedJobFlags;
    const HRESULT withoutState; // what the size functions return for a null state
};

class ZelkManualDecoderCpu final : public ManualDecoder<IZelkManualDecoderCpu> {
public:
    explicit ZelkManualDecoderCpu(ZelkCodec& codec);

    HRESULT CreateDecodeJob(void* state, void* bitstream, void* decoded, IZelkJob** job) override;
    HRESULT CreateProcessJob(void* state, void* decoded, void* processed, void* lut, IZelkJob** job) override;
};

class ZelkManualDecoderGpu final : public ManualDecoder<IZelkManualDecoderGpu> {
public:
    explicit ZelkManualDecoderGpu(ZelkCodec& codec);

    HRESULT GetWorkingBufferSize(const void* state, uint32_t* size) override;
    HRESULT CreateDecodeJob(void* state, void* bitstream, void* decoded, IZelkJob** job) override;
    HRESULT CreateProcessJob(void* context, void* commandQueue, void* state, void* decoded, void* working,
        void* processed, void* lut, IZelkJob** job) override;
};

} // namespace zelk
