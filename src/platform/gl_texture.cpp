// Two OpenGL textures that are filled in turn, so that one can be shown while the next image is uploaded.

#include "platform/gl_texture.h"

#include "platform/dynamic_library.h"
#include "platform/memory.h"

#include <GL/gl.h>
#include <algorithm>
#include <array>
#include <cstring>
#include <string_view>
#include <type_traits>

namespace zelk {
namespace {

// Takes only the function types from the header; the addresses come from a library opened at run
// time. One missing function turns `complete` false for good, and the pointers may then be null,
// so hasUsableContext() must be asked before any other call.
struct OpenGL {
    decltype(&glBindTexture) bindTexture;
    decltype(&glDeleteTextures) deleteTextures;
    decltype(&glGenTextures) genTextures;
    decltype(&glGetError) getError;
    decltype(&glGetIntegerv) getIntegerv;
    decltype(&glGetString) getString;
    decltype(&glPixelStorei) pixelStorei;
    decltype(&glTexImage2D) texImage2D;
    decltype(&glTexParameteri) texParameteri;
    void (*bindBuffer)(GLenum target, GLuint buffer);
    bool complete = true;

    OpenGL()
    {
        void* library = openDynamicLibrary("libOpenGL.so.0");
        if (!library) library = openDynamicLibrary("libGL.so.1");
        const auto find = [&](auto& function, const char* name) {
            function = reinterpret_cast<std::decay_t<decltype(function)>>(findDynamicSymbol(library, name));
            complete = complete && function;
        };
        find(bindTexture, "glBindTexture");
        find(deleteTextures, "glDeleteTextures");
        find(genTextures, "glGenTextures");
        find(getError, "glGetError");
        find(getIntegerv, "glGetIntegerv");
        find(getString, "glGetString");
        find(pixelStorei, "glPixelStorei");
        find(texImage2D, "glTexImage2D");
        find(texParameteri, "glTexParameteri");
        find(bindBuffer, "glBindBuffer");
    }

    bool hasUsableContext() const
    {
        // OpenGL returns no version string without a current context. The version of an ES context
        // starts with the refused prefix, as in "OpenGL ES 3.2", while a desktop one starts with
        // its number, as in "4.6.0".
        const auto* version = complete ? reinterpret_cast<const char*>(getString(GL_VERSION)) : nullptr;
        return version && !std::string_view(version).starts_with("OpenGL ES");
    }

    // Forgets errors from before our own calls. Without a context there may be no end of errors, so this stops after a
    // few.
    void clearErrors() const
    {
        for (int i = 0; i < 8 && getError() != GL_NO_ERROR; ++i) {
        }
    }

    // Reading an error also clears it, and errors stay until they are read. The answer therefore
    // covers every call since the last check, and means something only if clearErrors() came
    // before.
    bool succeeded() const { return getError() == GL_NO_ERROR; }
};

const OpenGL& openGL()
{
    // Made by the first caller, and just once even when several threads come at the same time. A
    // library that could not be opened then is not tried again.
    static const OpenGL functions;
    return functions;
}

// Lets OpenGL read tightly packed rows from host memory. The destructor restores the caller's own settings.
class PackedUnpacking {
public:
    PackedUnpacking()
    {
        for (size_t i = 0; i < settings.size(); ++i) {
            gl.getIntegerv(settings[i].name, &previous[i]);
            gl.pixelStorei(settings[i].name, settings[i].value);
        }
        gl.getIntegerv(GL_PIXEL_UNPACK_BUFFER_BINDING, &previousBuffer);
        // While a buffer is bound here, glTexImage2D takes its pointer for an offset into that
        // buffer. Binding 0 makes it read host memory.
        gl.bindBuffer(GL_PIXEL_UNPACK_BUFFER, 0);
    }
    ~PackedUnpacking()
    {
        for (size_t i = 0; i < settings.size(); ++i) gl.pixelStorei(settings[i].name, previous[i]);
        gl.bindBuffer(GL_PIXEL_UNPACK_BUFFER, static_cast<GLuint>(previousBuffer));
    }

private:
    struct Setting {
        GLenum name;
        GLint value;
    };
    // With an alignment of 4, OpenGL would look for the second row of a 16-bit RGB image 3 pixels
    // wide at byte 20, though it starts at byte 18. A row length of 0 means that rows are as long
    // as the image is wide.
    static constexpr std::array<Setting, 6> settings = {{
        {GL_UNPACK_ALIGNMENT, 1},
        {GL_UNPACK_ROW_LENGTH, 0},
        {GL_UNPACK_SKIP_ROWS, 0},
        {GL_UNPACK_SKIP_PIXELS, 0},
        {GL_UNPACK_SWAP_BYTES, 0},
        {GL_UNPACK_LSB_FIRST, 0},
    }};
    const OpenGL& gl = openGL();
    std::array<GLint, settings.size()> previous{};
    GLint previousBuffer = 0;
};

// The format and type are those that glTexImage2D gets. For planar images they describe the pixels
// after interleaved() has joined the planes, not the data of the caller.
struct UploadFormat {
    ZelkResourceFormat code;
    GLenum format;
    GLenum type;
    bool planar;
};
// uploadFromHost() refuses a code that has no entry here. The textures hold 8 bits per channel
// whatever the entry says, so OpenGL converts wider values during the upload.
constexpr UploadFormat uploadFormats[] = {
    {ZelkResourceFormatRgba8, GL_RGBA, GL_UNSIGNED_BYTE, false},
    {ZelkResourceFormatBgra8, GL_BGRA, GL_UNSIGNED_BYTE, false},
    {ZelkResourceFormatRgb16, GL_RGB, GL_UNSIGNED_SHORT, false},
    {ZelkResourceFormatRgba16, GL_RGBA, GL_UNSIGNED_SHORT, false},
    {ZelkResourceFormatBgra16, GL_BGRA, GL_UNSIGNED_SHORT, false},
    {ZelkResourceFormatPlanar16, GL_RGBA, GL_UNSIGNED_SHORT, true},
    {ZelkResourceFormatRgbFloat, GL_RGB, GL_FLOAT, false},
    {ZelkResourceFormatBgraFloat, GL_BGRA, GL_FLOAT, false},
    {ZelkResourceFormatPlanarFloat, GL_RGBA, GL_FLOAT, true},
};

// Turns three planes, which lie one after the other, into pixels of four values.
template <class Value>
void interleave(const void* planes, void* pixels, uint64_t count, Value alpha)
{
    // With a count of 4, the second pixel takes the values 1, 5 and 9 of the source. The target
    // needs room for 4 * count values and must not overlap the planes.
    const auto* source = static_cast<const Value*>(planes);
    auto* pixel = static_cast<Value*>(pixels);
    for (uint64_t i = 0; i < count; ++i, pixel += 4) {
        pixel[0] = source[i];
        pixel[1] = source[i + count];
        pixel[2] = source[i + 2 * count];
        pixel[3] = alpha;
    }
}

// The size is fixed for life, and a new size needs a new object. initTextures() must succeed
// before the first upload, since both names are 0 until then. The destructor makes OpenGL calls
// too, so release() belongs on the thread where the context is current.
class GLTextureResource final : public TextureResource {
public:
    GLTextureResource(uint32_t width, uint32_t height) : imageWidth(width), imageHeight(height) {}
    ~GLTextureResource() override { deleteTextures(); }

    bool initTextures();

    uint64_t width() override { return imageWidth; }
    uint64_t height() override { return imageHeight; }
    uint32_t format() override { return preferredGlTextureFormat; }
    void getLayoutCounts(uint32_t* first, uint32_t* second) override
    {
        if (first) *first = 1;
        if (second) *second = 1;
    }
    // Only the size and the format count here; the context and the queue are ignored.
    bool needsRecreate(void*, void*, uint32_t width, uint32_t height, uint32_t format) override
    {
        return width != imageWidth || height != imageHeight || format != preferredGlTextureFormat;
    }
    bool uploadFromResource(void*, uint32_t, uint32_t*, uint32_t*) override { return false; }
    bool uploadFromHost(const void* data, uint32_t format, uint32_t* target, uint32_t* texture) override;
    void release() override { delete this; }

private:
    // When this fails, the caller's own texture is still bound and must not be written.
    bool bind(GLuint name)
    {
        gl.bindTexture(GL_TEXTURE_2D, name);
        return gl.succeeded();
    }
    bool specifyImage(GLenum format, GLenum type, const void* pixels)
    {
        // OpenGL has copied the pixels when this returns, so the caller may reuse its memory at
        // once. Null pixels only reserve the storage. A width or height above 2147483647 turns
        // negative in the cast, which OpenGL reports as an error.
        gl.texImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, static_cast<GLsizei>(imageWidth), static_cast<GLsizei>(imageHeight),
            0, format, type, pixels);
        return gl.succeeded();
    }
    const void* interleaved(const void* planes, GLenum type);
    void deleteTextures();

    const OpenGL& gl = openGL();
    const uint32_t imageWidth;
    const uint32_t imageHeight;
    std::array<GLuint, 2> names{};
    size_t current = 0;
    AlignedBuffer<> staging;
    uint64_t stagingCapacity = 0;
};

bool GLTextureResource::initTextures()
{
    // There is a single level, so the highest level is set to 0 and the filters use no mipmaps.
    // With OpenGL's defaults the texture would count as incomplete.
    constexpr struct {
        GLenum name;
        GLint value;
    } parameters[] = {
        {GL_TEXTURE_BASE_LEVEL, 0},
        {GL_TEXTURE_MAX_LEVEL, 0},
        {GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE},
        {GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE},
        {GL_TEXTURE_MIN_FILTER, GL_LINEAR},
        {GL_TEXTURE_MAG_FILTER, GL_LINEAR},
    };
    if (!gl.hasUsableContext()) return false;
    gl.clearErrors();
    gl.genTextures(2, names.data());
    GLint bound = 0;
    gl.getIntegerv(GL_TEXTURE_BINDING_2D, &bound);
    const PackedUnpacking unpacking;
    // Stops at the first name that fails. The names stay in the object, whose destructor deletes
    // them.
    const bool succeeded = std::ranges::all_of(names, [&](GLuint name) {
        if (!bind(name)) return false;
        for (const auto& parameter : parameters) gl.texParameteri(GL_TEXTURE_2D, parameter.name, parameter.value);
        return specifyImage(GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
    });
    gl.bindTexture(GL_TEXTURE_2D, static_cast<GLuint>(bound));
    return succeeded;
}

bool GLTextureResource::uploadFromHost(const void* data, uint32_t format, uint32_t* target, uint32_t* texture)
{
    // Whenever this method returns false, the target and texture of the caller are left unwritten.
    if (!data || !target || !texture || !gl.hasUsableContext()) return false;
    const auto* const upload = std::ranges::find(uploadFormats, ZelkResourceFormat(format), &UploadFormat::code);
    if (upload == std::end(uploadFormats)) return false;
    if (upload->planar) {
        data = interleaved(data, upload->type);
        if (!data) return false;
    } else {
        // The staging memory is kept only as long as planar images keep coming.
        staging.reset();
        stagingCapacity = 0;
    }

    gl.clearErrors();
    // The first upload goes to the second texture, the next one to the first, and so on. The
    // texture handed out last is thus not the one written now.
    current = 1 - current;
    if (!bind(names[current])) return false;
    const PackedUnpacking unpacking;
    if (!specifyImage(upload->format, upload->type, data)) return false;
    *target = GL_TEXTURE_2D;
    *texture = names[current];
    // The new texture stays bound to GL_TEXTURE_2D, while the unpack settings go back to those of
    // the caller.
    return true;
}

const void* GLTextureResource::interleaved(const void* planes, GLenum type)
{
    // The cast comes before the product, which could wrap in 32 bits. Four values take 16 bytes as
    // floats and 8 as 16-bit integers, so a planar 16-bit image of 1920 x 1080 needs 2,073,600 * 8
    // = 16,588,800 bytes.
    const uint64_t pixels = uint64_t(imageWidth) * imageHeight;
    const uint64_t size = pixels * (type == GL_FLOAT ? 16 : 8);
    // The buffer only grows here, so a 16-bit image after a float image of the same size reuses
    // it. When memory runs out, the capacity becomes 0, and the next call tries again.
    if (stagingCapacity < size) {
        staging = makeAlignedBuffer(size, 32);
        stagingCapacity = staging ? size : 0;
        if (!staging) return nullptr;
    }
    if (type == GL_FLOAT) {
        interleave<float>(planes, staging.get(), pixels, 1.0f);
    } else {
        // The planes carry no alpha, so each pixel gets the highest value of its type, which is
        // 65535 here and 1.0 for floats, and is opaque.
        interleave<uint16_t>(planes, staging.get(), pixels, 65535);
    }
    return staging.get();
}

void GLTextureResource::deleteTextures()
{
    // The first name is still 0 when initTextures() gave up before making any. Without a usable
    // context no OpenGL call may be made, so the names are left alone.
    if (!names[0] || !gl.hasUsableContext()) return;
    gl.bindTexture(GL_TEXTURE_2D, 0);
    gl.deleteTextures(2, names.data());
}

} // namespace

std::unique_ptr<TextureResource> createGLTextureResource(uint32_t width, uint32_t height)
{
    auto texture = std::make_unique<GLTextureResource>(width, height);
    // On failure the object is destroyed here, together with the names it has already made.
    return texture->initTextures() ? std::move(texture) : nullptr;
}

} // namespace zelk
