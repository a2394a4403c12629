// The picture that a processing job hands to the caller. It owns the memory of its pixels.

#pragma once

#include "api/values/object.h"
#include "decode/decode_state.h"

namespace zelk {

class ZelkCodec;

class ZelkProcessedImage final : public Object<IZelkProcessedImage> {
public:
    ZelkProcessedImage(ZelkCodec& codec, const DecodeState& state);

    HRESULT GetWidth(uint32_t* out) override;
    HRESULT GetHeight(uint32_t* out) override;
    HRESULT GetResource(void** out) override;
    HRESULT GetResourceType(ZelkResourceType* out) override;
    HRESULT GetResourceFormat(ZelkResourceFormat* out) override;
    HRESULT GetResourceSizeBytes(uint32_t* out) override;
    HRESULT GetResourceContextAndCommandQueue(void** context, void** commandQueue) override;

    // Takes the result out of the buffers of a job that succeeded.
    void takeJobResult(JobBufferSet& jobBuffers, bool onDevice);

private:
    ~ZelkProcessedImage() override;
    HRESULT queryFurther(REFIID id, void** out) override;

    const Ref<ZelkCodec> codec;
    const uint32_t width;
    const uint32_t height;
    const ZelkResourceFormat resourceFormat;
    const uint32_t resourceSize;
    ZelkResourceType resourceType;
    void* resource = nullptr;
    JobBufferSet buffers;
};

} // namespace zelk
