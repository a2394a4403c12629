// Shows processed images as OpenGL textures.

#pragma once

#include "api/values/object.h"
#include "decode/services/back_end.h"

namespace zelk {

// For this identifier, the helper's QueryInterface returns its device.
constexpr REFIID IID_PipelineDeviceOfHelper = iid("2B0D350D-8C17-431F-88AD-1E7945DF2F9F");

// The helper holds a reference to its device, but the device keeps none to the helper, so the two
// don't keep each other alive.
class ZelkOpenGLInteropHelper final : public Object<IZelkOpenGLInteropHelper> {
public:
    ZelkOpenGLInteropHelper(IZelkPipelineDevice& device, DecoderServices& services)
        : device(&device), services(services)
    {
    }

    HRESULT GetPreferredResourceFormat(ZelkResourceFormat* format) override;
    HRESULT SetImage(IZelkProcessedImage* image, uint32_t* texture, uint32_t* target) override;

private:
    // Ends a texture resource through its own release(), as the back-end made it.
    struct Release {
        void operator()(TextureResource* resource) const { resource->release(); }
    };

    HRESULT queryFurther(REFIID id, void** out) override;

    // Members end in reverse order, so the texture resource goes while this reference still holds
    // the device.
    const Ref<IZelkPipelineDevice> device;
    DecoderServices& services;
    std::unique_ptr<TextureResource, Release> resource;
};

} // namespace zelk
