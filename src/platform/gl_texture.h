// OpenGL textures for images in host memory. The system's OpenGL library is opened with the first texture.

#pragma once

#include "corvantine_raw_api.h"

#include <cstdint>
#include <memory>

namespace zelk {

// A texture that shows images of one size. Back-end libraries make their own, so don't change the order of the
// functions. Call them only while the caller's OpenGL context is current.
class TextureResource {
public:
    virtual uint64_t width() = 0;
    virtual uint64_t height() = 0;
    virtual uint32_t format() = 0;
    virtual void getLayoutCounts(uint32_t* first, uint32_t* second) = 0;
    virtual bool needsRecreate(void* context, void* commandQueue, uint32_t width, uint32_t height, uint32_t format) = 0;
    virtual bool uploadFromResource(void* resource, uint32_t format, uint32_t* target, uint32_t* texture) = 0;
    virtual bool uploadFromHost(const void* data, uint32_t format, uint32_t* target, uint32_t* texture) = 0;
    virtual void release() = 0; // destroys the object
    virtual ~TextureResource() = default;
};

constexpr ZelkResourceFormat preferredGlTextureFormat = ZelkResourceFormatRgba8;

// Returns null without an OpenGL library, without a current context, or when the context can't hold such a texture.
std::unique_ptr<TextureResource> createGLTextureResource(uint32_t width, uint32_t height);

} // namespace zelk
