// Shows processed images as textures and reads them back, in an OpenGL context without a screen.

#include "api/devices/opengl_interop.h"
#include "kernels/params.h"
#include "needed.h"
#include "platform/dynamic_library.h"
#include "test_caller.h"

#define GL_GLEXT_PROTOTYPES
#include <EGL/egl.h>
#include <EGL/eglext.h>
#include <GL/gl.h>
#include <array>
#include <cstdlib>
#include <type_traits>

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/lsan_interface.h>
#endif

namespace zelk::test {
namespace {

// The driver never frees some of its memory. That is not a leak of this library.
struct DriverMemory {
#ifdef __SANITIZE_ADDRESS__
    // The leak checker ignores what this thread allocates while the object lives, so it has to be
    // created before the first call into the driver.
    __lsan::ScopedDisabler ignored;
#endif
};

// Finds a function of the system's EGL or OpenGL. Returns null when there is none.
template <class Function>
Function* find(const char* name)
{
    // Each function type has its own copy of these statics, so a library is opened once per type.
    // The handles are never closed, which keeps the functions found through them valid.
    static void* const egl = openDynamicLibrary("libEGL.so.1");
    static void* const openGL = openDynamicLibrary("libOpenGL.so.0");
    void* const found = findDynamicSymbol(egl, name);
    return reinterpret_cast<Function*>(found ? found : findDynamicSymbol(openGL, name));
}
// Uses the name as a type and as a string but never refers to the function itself. The test
// therefore needs no linking to EGL or OpenGL and can start on systems without them.
#define CALL(function) find<decltype(function)>(#function)

class OpenGLTest : public CodecTest {
protected:
    void SetUp() override
    {
        [[maybe_unused]] const DriverMemory memory;
        // Looks for one function of each library before any is called, since CALL gives null for a
        // missing one.
        if (!CALL(eglInitialize) || !CALL(glGetTexImage)) END_WITHOUT("OpenGL");
        // Must come before eglGetDisplay, because the driver reads the variable when it chooses
        // the platform of the default display.
        setenv("EGL_PLATFORM", "surfaceless", 1);
        display = CALL(eglGetDisplay)(EGL_DEFAULT_DISPLAY);
        EGLConfig config = nullptr;
        EGLint count = 0;
        // A surface type of 0 asks for no kind of surface. Without this entry, EGL would look for
        // configurations that can draw to windows, which a system without a screen may not have.
        const EGLint wanted[] = {EGL_SURFACE_TYPE, 0, EGL_RENDERABLE_TYPE, EGL_OPENGL_BIT, EGL_NONE};
        if (!CALL(eglInitialize)(display, nullptr, nullptr) || !CALL(eglBindAPI)(EGL_OPENGL_API) ||
            !CALL(eglChooseConfig)(display, wanted, &config, 1, &count)) {
            END_WITHOUT("OpenGL");
        }
        const EGLint core[] = {EGL_CONTEXT_MAJOR_VERSION, 3, EGL_CONTEXT_MINOR_VERSION, 3, EGL_NONE};
        context = CALL(eglCreateContext)(display, config, EGL_NO_CONTEXT, core);
        // The textures need a current context but no surface to draw on.
        ASSERT_TRUE(CALL(eglMakeCurrent)(display, EGL_NO_SURFACE, EGL_NO_SURFACE, context));

        Ref<IZelkPipelineDeviceIterator> devices;
        Ref<IZelkPipelineDevice> device;
        factory->CreatePipelineDeviceIterator(ZelkPipelineCpu, 0, Out(devices));
        devices->CreateDevice(Out(device));
        EXPECT_EQ(device->GetOpenGLInteropHelper(Out(helper)), S_OK);
    }

    void TearDown() override
    {
        // The helper goes while its context is still current, since textures can be deleted only
        // there.
        helper = nullptr;
        // TearDown also runs when SetUp has ended early, and then there may be no context to end.
        if (!context) return;
        // A context that is still current would not be destroyed at once, so it is detached first.
        CALL(eglMakeCurrent)(display, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
        CALL(eglDestroyContext)(display, context);
        CALL(eglTerminate)(display);
    }

    // Returns what a texture shows, as RGBA pixels of 8 bits.
    static std::vector<uint8_t> shownPixels(uint32_t texture)
    {
        // Room for 3 by 2 pixels of 4 bytes. A larger texture would be written past the end.
        std::vector<uint8_t> shown(24);
        CALL(glBindTexture)(GL_TEXTURE_2D, texture);
        // Rows are packed without gaps. With an alignment of 8, the 12 bytes of a row would take
        // up 16.
        CALL(glPixelStorei)(GL_PACK_ALIGNMENT, 1);
        CALL(glGetTexImage)(GL_TEXTURE_2D, 0, GL_RGBA, GL_UNSIGNED_BYTE, shown.data());
        return shown;
    }

    EGLDisplay display = nullptr;
    EGLContext context = nullptr;
    Ref<IZelkOpenGLInteropHelper> helper;
};

// An image in the caller's memory.
struct Image final : Object<IZelkProcessedImage> {
    HRESULT GetWidth(uint32_t* out) override { return give(width, out); }
    HRESULT GetHeight(uint32_t* out) override { return give(height, out); }
    HRESULT GetResource(void** out) override { return give<void*>(pixels.data(), out); }
    HRESULT GetResourceType(ZelkResourceType* out) override { return give(type, out); }
    HRESULT GetResourceFormat(ZelkResourceFormat* out) override { return give(format, out); }
    HRESULT GetResourceSizeBytes(uint32_t* out) override { return give(uint32_t(pixels.size()), out); }
    // Memory of the host has no context and no queue, so both of the caller's variables stay as
    // they are.
    HRESULT GetResourceContextAndCommandQueue(void**, void**) override { return S_OK; }

    uint32_t width = 3, height = 2;
    ZelkResourceType type = ZelkResourceTypeHost;
    ZelkResourceFormat format = ZelkResourceFormatRgba8;
    std::vector<uint8_t> pixels;
};

// Converts a value of 8 bits to a sample of a format.
template <class Sample>
Sample sampleOf(uint8_t value)
{
    if constexpr (std::is_same_v<Sample, uint8_t>) return value;
    // Spreads 8 bits over the full range of 16: 255 becomes 65535, and 10 becomes 2570, which
    // converts back to exactly 10.
    if constexpr (std::is_same_v<Sample, uint16_t>) return uint16_t(value * 257);
    if constexpr (std::is_same_v<Sample, float>) return float(value) / 255;
}

// Pixel i has red 10 i, green 10 i + 1 and blue 10 i + 2.
template <class Sample>
std::vector<uint8_t> makePixels(const char* channels, bool planar)
{
    // The string gives both the number of channels and their order in memory, and the 6 below is
    // the 3 by 2 pixels of an Image.
    const size_t count = std::string_view(channels).size();
    std::vector<Sample> samples(6 * count);
    for (size_t pixel = 0; pixel < 6; ++pixel) {
        for (size_t i = 0; i < count; ++i) {
            const char channel = channels[i];
            // The place of the letter in "rgb" is added to ten times the pixel, so blue of pixel 2
            // is 22. The highest value is 52, and alpha is always full.
            const auto value = uint8_t(channel == 'a' ? 255 : 10 * pixel + std::string_view("rgb").find(channel));
            // Planar images hold one whole channel after the other. Channel 1 of pixel 2 in an RGB
            // image is sample 1 * 6 + 2 = 8 when planar, and 2 * 3 + 1 = 7 otherwise.
            samples[planar ? i * 6 + pixel : pixel * count + i] = sampleOf<Sample>(value);
        }
    }
    const auto* const bytes = reinterpret_cast<const uint8_t*>(samples.data());
    return {bytes, bytes + samples.size() * sizeof(Sample)};
}

TEST_F(OpenGLTest, EveryFormatArrivesWithTheRightPixels)
{
    const struct {
        ZelkResourceFormat format;
        std::vector<uint8_t> pixels;
    } images[] = {
        {ZelkResourceFormatRgba8, makePixels<uint8_t>("rgba", false)},
        {ZelkResourceFormatBgra8, makePixels<uint8_t>("bgra", false)},
        {ZelkResourceFormatRgb16, makePixels<uint16_t>("rgb", false)},
        {ZelkResourceFormatRgba16, makePixels<uint16_t>("rgba", false)},
        {ZelkResourceFormatBgra16, makePixels<uint16_t>("bgra", false)},
        {ZelkResourceFormatPlanar16, makePixels<uint16_t>("rgb", true)},
        {ZelkResourceFormatRgbFloat, makePixels<float>("rgb", false)},
        {ZelkResourceFormatPlanarFloat, makePixels<float>("rgb", true)},
        {ZelkResourceFormatBgraFloat, makePixels<float>("bgra", false)},
    };
    // A format that is added to the library without a row here stops the build.
    static_assert(std::size(images) == outputFormats.size());
    // These are the caller's own settings and an earlier error. They must not affect the textures, and the settings
    // must stay as they are.
    GLuint buffer = 0;
    CALL(glGenBuffers)(1, &buffer);
    // While such a buffer is bound, OpenGL takes a pointer to pixels as an offset into the buffer.
    // An upload that left it bound would not read the image.
    CALL(glBindBuffer)(GL_PIXEL_UNPACK_BUFFER, buffer);
    // With this alignment, OpenGL would expect 16 bytes for each 12-byte row of RGBA8, and the
    // next setting would skip a pixel in each row.
    CALL(glPixelStorei)(GL_UNPACK_ALIGNMENT, 8);
    CALL(glPixelStorei)(GL_UNPACK_SKIP_PIXELS, 1);
    CALL(glBindTexture)(GL_TEXTURE, 0); // an error, since there is no such target
    for (const auto& row : images) {
        Image image;
        image.format = row.format;
        image.pixels = row.pixels;
        uint32_t texture = 0, target = 0;
        ASSERT_EQ(helper->SetImage(&image, &texture, &target), S_OK) << std::hex << row.format;
        EXPECT_EQ(target, uint32_t(GL_TEXTURE_2D));
        // The first row serves as the expected result for all formats. Those without alpha match
        // it too, because OpenGL reads a missing alpha as 1, which is 255 here.
        EXPECT_EQ(shownPixels(texture), images[0].pixels) << std::hex << row.format;
    }
    GLint alignment = 0, boundBuffer = 0;
    CALL(glGetIntegerv)(GL_UNPACK_ALIGNMENT, &alignment);
    EXPECT_EQ(alignment, 8);
    CALL(glGetIntegerv)(GL_PIXEL_UNPACK_BUFFER_BINDING, &boundBuffer);
    EXPECT_EQ(boundBuffer, GLint(buffer));
}

TEST_F(OpenGLTest, TwoTexturesTakeTurns)
{
    Image image;
    image.pixels = makePixels<uint8_t>("rgba", false);
    std::array<uint32_t, 3> textures{};
    uint32_t target = 0;
    for (uint32_t& texture : textures) EXPECT_EQ(helper->SetImage(&image, &texture, &target), S_OK);
    EXPECT_NE(textures[0], textures[1]);
    // The third image goes back into the first texture, so the texture given out last is not the
    // one written next.
    EXPECT_EQ(textures[0], textures[2]);

    // The turns go on, so each size meets a texture that was 3 by 2 before. The pixels still hold
    // 24 bytes, more than either size needs.
    for (const auto& [width, height] : {std::pair(3u, 1u), {2u, 1u}}) {
        image.width = width;
        image.height = height;
        EXPECT_EQ(helper->SetImage(&image, textures.data(), &target), S_OK);
        GLint shownWidth = 0, shownHeight = 0;
        CALL(glBindTexture)(GL_TEXTURE_2D, textures[0]);
        CALL(glGetTexLevelParameteriv)(GL_TEXTURE_2D, 0, GL_TEXTURE_WIDTH, &shownWidth);
        CALL(glGetTexLevelParameteriv)(GL_TEXTURE_2D, 0, GL_TEXTURE_HEIGHT, &shownHeight);
        EXPECT_EQ(std::pair(shownWidth, shownHeight), std::pair(GLint(width), GLint(height)));
    }

    image.type = ZelkResourceTypeMetal; // memory of a device that this texture can't reach
    EXPECT_EQ(helper->SetImage(&image, textures.data(), &target), E_FAIL);
    EXPECT_EQ(helper->SetImage(nullptr, textures.data(), &target), E_POINTER);
}

TEST_F(OpenGLTest, NeverWritesATextureOfTheCallers)
{
    Image image;
    image.pixels = makePixels<uint8_t>("rgba", false);
    std::array<uint32_t, 2> textures{};
    uint32_t target = 0;
    for (uint32_t& texture : textures) EXPECT_EQ(helper->SetImage(&image, &texture, &target), S_OK);

    GLuint own = 0;
    // No sample of the helper's image is 9, so a single pixel written to the wrong texture would
    // show.
    const std::vector<uint8_t> ownPixels(24, 9);
    CALL(glGenTextures)(1, &own);
    // This texture stays bound. If the helper failed to bind its own and uploaded all the same,
    // the image would land here.
    CALL(glBindTexture)(GL_TEXTURE_2D, own);
    CALL(glTexImage2D)(GL_TEXTURE_2D, 0, GL_RGBA8, 3, 2, 0, GL_RGBA, GL_UNSIGNED_BYTE, ownPixels.data());
    CALL(glDeleteTextures)(2, textures.data()); // so that the helper can't bind them any more
    EXPECT_EQ(helper->SetImage(&image, textures.data(), &target), E_FAIL);
    EXPECT_EQ(shownPixels(own), ownPixels);
}

TEST_F(OpenGLTest, KnowsItsDeviceAndItsFormat)
{
    void* found = nullptr;
    // The query adds a reference to the device, which the Ref below takes over.
    EXPECT_EQ(helper->QueryInterface(IID_PipelineDeviceOfHelper, &found), S_OK);
    const auto device = Ref<IZelkPipelineDevice>::take(static_cast<IZelkPipelineDevice*>(found));
    // Starts as 1, so the 0 below must have come from the device.
    uint32_t index = 1;
    ZelkResourceFormat format{};
    EXPECT_EQ(device->GetIndex(&index), S_OK);
    EXPECT_EQ(index, 0u);
    EXPECT_EQ(helper->GetPreferredResourceFormat(&format), S_OK);
    EXPECT_EQ(format, ZelkResourceFormatRgba8);
    EXPECT_EQ(helper->QueryInterface(IZelkProcessedImage::id, &found), E_NOINTERFACE);
    // The variable still held the device from the first query, so the failed one must have cleared
    // it.
    EXPECT_EQ(found, nullptr);
}

TEST_F(OpenGLTest, FailsWithoutACurrentContext)
{
    // Only detaches the context. The fixture still knows it, so TearDown can destroy it.
    CALL(eglMakeCurrent)(display, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
    Image image;
    image.pixels = makePixels<uint8_t>("rgba", false);
    uint32_t texture = 0, target = 0;
    EXPECT_EQ(helper->SetImage(&image, &texture, &target), E_FAIL);
}

} // namespace
} // namespace zelk::test
