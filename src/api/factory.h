// Callers begin here: the factory leads to all other objects of the library.

#pragma once

#include "api/values/object.h"

namespace zelk {

// The factory's QueryInterface returns the process-wide DecoderPluginManager for this identifier, without a reference.
constexpr REFIID IID_DecoderPluginManager = iid("59E41872-BDCD-4B3C-90C3-5C8321516076");

class ZelkFactory final : public Object<IZelkFactory> {
public:
    // Returns the one factory, with a reference for the caller. Returns null when the kernels can't run on this
    // processor.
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
