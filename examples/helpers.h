// What every caller needs: owned interface pointers, strings, values, results as exceptions, a callback to derive from,
// and a codec that shuts down in the right order. Copy it into your own project.

#pragma once

#include <cinttypes>
#include <corvantine_raw_api.h>
#include <cstdio>
#include <exception>
#include <fstream>
#include <memory>
#include <stdexcept>
#include <string>
#include <utility>

struct Releaser {
    void operator()(IUnknown* object) const { object->Release(); }
};
template <class Interface>
using Owned = std::unique_ptr<Interface, Releaser>;

// Receives an object that an operation hands out: check(factory->CreateCodec(into(codec)), "CreateCodec").
// The owner has the object only after the whole statement, so don't use it behind a && in the same one.
template <class Interface>
class Into {
public:
    explicit Into(Owned<Interface>& receiver) : owner(receiver) {}
    ~Into() { owner.reset(object); }
    Into(const Into&) = delete;
    operator Interface**() { return &object; }
    operator void**() { return reinterpret_cast<void**>(&object); } // for QueryInterface

private:
    Owned<Interface>& owner;
    Interface* object = nullptr;
};
template <class Interface>
Into<Interface> into(Owned<Interface>& owner)
{
    return Into<Interface>(owner);
}

// Keeps an object that was only lent, such as the frame or the picture in a callback.
template <class Interface>
Owned<Interface> keep(Interface* lent)
{
    if (lent) lent->AddRef();
    return Owned<Interface>(lent);
}

inline std::string nameOf(HRESULT result)
{
    constexpr std::pair<HRESULT, const char*> names[] = {{E_NOTIMPL, "E_NOTIMPL"}, {E_OUTOFMEMORY, "E_OUTOFMEMORY"},
        {E_INVALIDARG, "E_INVALIDARG"}, {E_NOINTERFACE, "E_NOINTERFACE"}, {E_POINTER, "E_POINTER"}, {E_FAIL, "E_FAIL"},
        {E_UNEXPECTED, "E_UNEXPECTED"}};
    for (const auto& [code, name] : names)
        if (code == result) return name;
    return std::to_string(result);
}

// What `check` throws. The result tells failures apart: the read of a frame that was dropped gives E_UNEXPECTED.
struct Failure : std::runtime_error {
    Failure(const std::string& operation, HRESULT code)
        : std::runtime_error(operation + " failed with " + nameOf(code)), result(code)
    {
    }
    HRESULT result;
};

inline void check(HRESULT result, const std::string& what)
{
    if (result < 0) throw Failure(what, result);
}

inline CFStringRef makeString(const std::string& text)
{
    const CFStringRef string = CFStringCreateWithCString(nullptr, text.c_str(), kCFStringEncodingUTF8);
    if (!string) throw std::runtime_error("Not UTF-8: " + text);
    return string;
}

// A string that lives as long as the call it is passed to.
class Text {
public:
    explicit Text(const std::string& text) : string(makeString(text)) {}
    ~Text() { CFRelease(string); }
    Text(const Text&) = delete;
    Text& operator=(const Text&) = delete;
    operator CFStringRef() const { return string; }

private:
    CFStringRef string;
};

// Returns the text of a string that somebody else releases: one in a value, or one that a callback was lent.
inline std::string textOf(CFStringRef string)
{
    if (!string) return {};
    std::string text(
        static_cast<size_t>(CFStringGetMaximumSizeForEncoding(CFStringGetLength(string), kCFStringEncodingUTF8)) + 1,
        '\0');
    CFStringGetCString(string, text.data(), static_cast<long>(text.size()), kCFStringEncodingUTF8);
    text.resize(text.find('\0'));
    return text;
}

// Returns the text of a string that an operation handed out, and releases the string.
inline std::string takeText(CFStringRef string)
{
    std::string text = textOf(string);
    CFRelease(string);
    return text;
}

// A value that lives as long as the call it is passed to. It must have the setting's type: Value(uint32_t(5600)).
class Value {
public:
    explicit Value(int16_t number) : variant{VariantTypeS16, {}} { variant.value.s16 = number; }
    explicit Value(uint16_t number) : variant{VariantTypeU16, {}} { variant.value.u16 = number; }
    explicit Value(uint32_t number) : variant{VariantTypeU32, {}} { variant.value.u32 = number; }
    explicit Value(float number) : variant{VariantTypeFloat32, {}} { variant.value.f32 = number; }
    explicit Value(const std::string& text) : variant{VariantTypeString, {}}
    {
        variant.value.string = makeString(text);
    }
    ~Value() { VariantClear(&variant); }
    Value(const Value&) = delete;
    Value& operator=(const Value&) = delete;
    operator const VARIANT*() const { return &variant; }

private:
    VARIANT variant;
};

// A callback that does nothing, to derive from. It isn't counted, so it must outlive the codec's use of it. Its
// functions must not throw: catch what `check` throws there.
class Callback : public IZelkCallback {
public:
    virtual ~Callback() = default;

    HRESULT QueryInterface(REFIID, void**) override { return E_NOINTERFACE; }
    uint32_t AddRef() override { return 1; }
    uint32_t Release() override { return 1; }

    void ReadComplete(IZelkJob*, HRESULT, IZelkFrame*) override {}
    void DecodeComplete(IZelkJob*, HRESULT) override {}
    void ProcessComplete(IZelkJob*, HRESULT, IZelkProcessedImage*) override {}
    void TrimProgress(IZelkJob*, float) override {}
    void TrimComplete(IZelkJob*, HRESULT) override {}
    void SidecarParseWarning(IZelkClip*, CFStringRef, uint64_t, CFStringRef) override {}
    void SidecarParseError(IZelkClip*, CFStringRef, uint64_t, CFStringRef) override {}
    void PreparePipelineComplete(void*, HRESULT) override {}
};

// Also prints the reports on sidecar files, which tell why pictures lack settings. Programs that load the library at
// run time can't link this class, but they can link Callback.
class ReportingCallback : public Callback {
public:
    void SidecarParseWarning(IZelkClip*, CFStringRef path, uint64_t line, CFStringRef message) override
    {
        report(path, line, message, " (ignored, unless it is a known key with capitals or spaces)");
    }
    void SidecarParseError(IZelkClip*, CFStringRef path, uint64_t line, CFStringRef message) override
    {
        report(path, line, message, "");
    }

private:
    static void report(CFStringRef path, uint64_t line, CFStringRef message, const char* effect)
    try {
        std::fprintf(
            stderr, "%s, line %" PRIu64 ": %s%s\n", textOf(path).c_str(), line, textOf(message).c_str(), effect);
    } catch (const std::exception&) { // memory ran out
    }
};

// A codec with its callback. Declare it after the callback, all that the callback uses and the buffers that you give to
// jobs, and before any job. Then, even after an exception, the jobs are released first, this destructor waits for those
// that still run, and what they use is destroyed last. If the callback uses the clip, declare that before, too, and
// open it after.
// A callback that submits jobs itself must be told to stop first, since the destructor waits for these, too. The
// destructor stops it only while an exception passes, not in a catch block. Threads that submit jobs must have ended.
class CodecSession {
public:
    explicit CodecSession(IZelkCallback& callback)
    {
        const Owned<IZelkFactory> factory(CreateCorvantineRawFactoryInstance());
        if (!factory) throw std::runtime_error("This processor lacks the vector instructions that the library needs");
        check(factory->CreateCodec(into(codec)), "CreateCodec");
        check(codec->SetCallback(&callback), "SetCallback");
    }
    ~CodecSession()
    {
        // Once the callback is taken away, it can't create any more jobs.
        if (std::uncaught_exceptions() > exceptions) codec->SetCallback(nullptr);
        codec->WaitForJobs();
        codec->SetCallback(nullptr);
    }

    IZelkCodec* operator->() const { return codec.get(); }

    Owned<IZelkClip> openClip(const std::string& path) const
    {
        if (std::ifstream(path).peek() == EOF) throw std::runtime_error(path + " can't be read, or is empty");
        Owned<IZelkClip> clip;
        check(codec->OpenClip(Text(path), into(clip)),
            path + " is no intact clip of a supported camera, or memory or threads ran out: OpenClip");
        return clip;
    }

private:
    const int exceptions = std::uncaught_exceptions();
    Owned<IZelkCodec> codec;
};
