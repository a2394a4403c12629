// The one way in to the library's objects.

#pragma once

#include "api/values/object.h"

namespace zelk {

// Answered by the factory with the process-wide DecoderPluginManager, without a reference.
constexpr REFIID IID_DecoderPluginManager = iid("59E41872-BDCD-4B3C-90C3-5C8321516076");

class ZelkFactory final : public Object<IZelkFactory> {
public:
    // The one factory, with a reference for the caller; null on a processor that the kernels can't run on.
    static IZelkFactory* acquire();

    uint32_t Release() override;

    HRESULT CreateCodec(IZelkCodec** codec) override;
    HRESULT CreatePipelineIterator(uint32_t interop, IZelkPipelineIterator** iterator) override;
    HRESULT CreatePipelineDeviceIterator(
        ZelkPipeline pipeline, uint32_t interop, IZelkPipelineDeviceIterator** iterator) override;
    HRESULT CreateAnamorphicOverride(IZelkAnamorphicOverride** anamorphic) override;

private:
    HRESULT queryFurther(REFIID id, void** out) override;
};

} // namespace zelk
