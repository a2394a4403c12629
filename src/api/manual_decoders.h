// Decoding and developing as separate jobs, in buffers that the caller provides.

#pragma once

#include "api/object.h"

namespace zelk {

class ZelkCodec;

class ZelkManualDecoderCpu final : public TearOff<IZelkManualDecoderCpu> {
public:
    explicit ZelkManualDecoderCpu(ZelkCodec& codec);

    HRESULT FillDecodeState(IZelkFrame* frame, IZelkClipProcessingAttributes* clipAttributes,
        IZelkFrameProcessingAttributes* frameAttributes, void* state, uint32_t stateSize) override;
    HRESULT GetDecodeStateSize(uint32_t* size) override;
    HRESULT GetDecodedBufferSize(const void* state, uint32_t* size) override;
    HRESULT GetProcessedBufferSize(const void* state, uint32_t* size) override;
    HRESULT GetPost3DLutBufferSize(const void* state, uint32_t* size) override;
    HRESULT CreateDecodeJob(void* state, void* bitstream, void* decoded, IZelkJob** job) override;
    HRESULT CreateProcessJob(void* state, void* decoded, void* processed, void* lut, IZelkJob** job) override;

private:
    ZelkCodec& codec;
};

class ZelkManualDecoderGpu final : public TearOff<IZelkManualDecoderGpu> {
public:
    explicit ZelkManualDecoderGpu(ZelkCodec& codec);

    HRESULT FillDecodeState(IZelkFrame* frame, IZelkClipProcessingAttributes* clipAttributes,
        IZelkFrameProcessingAttributes* frameAttributes, void* state, uint32_t stateSize) override;
    HRESULT GetDecodeStateSize(uint32_t* size) override;
    HRESULT GetDecodedBufferSize(const void* state, uint32_t* size) override;
    HRESULT GetWorkingBufferSize(const void* state, uint32_t* size) override;
    HRESULT GetProcessedBufferSize(const void* state, uint32_t* size) override;
    HRESULT GetPost3DLutBufferSize(const void* state, uint32_t* size) override;
    HRESULT CreateDecodeJob(void* state, void* bitstream, void* decoded, IZelkJob** job) override;
    HRESULT CreateProcessJob(void* context, void* commandQueue, void* state, void* decoded, void* working,
        void* processed, void* lut, IZelkJob** job) override;

private:
    ZelkCodec& codec;
};

} // namespace zelk
