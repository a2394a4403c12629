// Uses the same texture resource again as long as the images fit it.

#include "api/devices/opengl_interop.h"

namespace zelk {

HRESULT ZelkOpenGLInteropHelper::queryFurther(REFIID id, void** out)
{
    // The match hands out the device and not the helper. The pointer comes from a temporary copy
    // of the reference, so the helper keeps its own.
    if (id != IID_PipelineDeviceOfHelper) return E_NOINTERFACE;
    *out = Ref(device).release();
    return S_OK;
}

HRESULT ZelkOpenGLInteropHelper::GetPreferredResourceFormat(ZelkResourceFormat* format)
{
    return give(ZelkResourceFormat(services.getPreferredTextureFormat()), format);
}

HRESULT ZelkOpenGLInteropHelper::SetImage(IZelkProcessedImage* image, uint32_t* texture, uint32_t* target)
{
    if (!image || !texture || !target) return E_POINTER;
    uint32_t width = 0, height = 0;
    ZelkResourceFormat format{};
    ZelkResourceType type{};
    ZelkPipeline pipeline{};
    void *data = nullptr, *context = nullptr, *commandQueue = nullptr;
    // The braces call all six getters before the loop looks at the first result. Any failure
    // becomes E_FAIL, and the texture resource is still untouched then.
    for (const HRESULT result : {image->GetWidth(&width), image->GetHeight(&height), image->GetResource(&data),
             image->GetResourceFormat(&format), image->GetResourceType(&type),
             device->GetPipeline(&pipeline, &context, &commandQueue)}) {
        if (result < 0) return E_FAIL;
    }
    return guarded([&] {
        // An unfit resource goes before its successor is made. If that can't be made, the member
        // stays null and the next call tries again.
        if (resource && resource->needsRecreate(context, commandQueue, width, height, format)) resource.reset();
        if (!resource) {
            resource.reset(services.createTextureResource(context, commandQueue, width, height, format));
        }
        if (!resource) return E_FAIL;
        // Images of these two types are uploaded from a host pointer. Those of any other type are
        // passed on as resources of the back-end.
        const bool inHostMemory = type == ZelkResourceTypeHost || type == ZelkResourceTypeHalide;
        const bool uploaded = inHostMemory ? resource->uploadFromHost(data, format, target, texture)
                                           : resource->uploadFromResource(data, format, target, texture);
        return uploaded ? S_OK : E_FAIL;
    });
}

} // namespace zelk
