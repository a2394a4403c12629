// The road from a file to a picture and an export, with a few allocations on the way that fail.

#include "fuzz.h"
#include "temporary_folder.h"
#include "test_caller.h"
#include "values.h"

#include <cstdio>
#include <cstdlib>
#include <dlfcn.h>
#include <new>

namespace {

std::atomic<uint32_t> allocations = 0, firstFailure = 0, endOfFailures = 0;

// Not those of the libraries that this program uses.
bool isOwnCode(void* address)
{
    Dl_info caller, own;
    return dladdr(address, &caller) && dladdr(reinterpret_cast<void*>(&isOwnCode), &own) &&
           caller.dli_fbase == own.dli_fbase;
}

void* allocate(size_t size, void* caller)
{
    const uint32_t number = allocations++;
    if (number >= firstFailure && number < endOfFailures && isOwnCode(caller)) return nullptr;
    return std::malloc(size != 0 ? size : 1);
}

} // namespace

[[gnu::noinline]] void* operator new(size_t size)
{
    if (void* const memory = allocate(size, __builtin_return_address(0))) return memory;
    throw std::bad_alloc();
}
[[gnu::noinline]] void* operator new(size_t size, const std::nothrow_t&) noexcept
{
    return allocate(size, __builtin_return_address(0));
}
[[gnu::noinline]] void operator delete(void* memory) noexcept
{
    std::free(memory);
}
[[gnu::noinline]] void operator delete(void* memory, size_t) noexcept
{
    std::free(memory);
}

namespace zelk::test {
namespace {

TEST_F(CodecTest, AllocationsMayFail)
{
    const TemporaryFolder folder;
    const std::string clipPath = folder / "clip.zelk", exportPath = folder / "export.zelk";
    std::filesystem::copy(ZELK_TEST_DATA "/variant1.zelk", clipPath);
    const Text clipText(clipPath), exportText(exportPath), key("scene");
    const Value value("7");

    std::atomic<int> pictures = 0, exports = 0;
    const auto run = [](auto make) {
        IZelkJob* job = nullptr;
        if (make(&job) != S_OK) return;
        job->Submit();
        job->Release();
    };
    callback->onRead = [&](IZelkJob*, HRESULT, IZelkFrame* frame) {
        if (frame) run([&](IZelkJob** job) { return frame->CreateDecodeAndProcessJob(nullptr, nullptr, job); });
    };
    callback->onProcess = [&](IZelkJob*, HRESULT result, IZelkProcessedImage*) { pictures += result == S_OK; };
    callback->onTrim = [&](IZelkJob*, HRESULT result) { exports += result == S_OK; };
    const auto useLibrary = [&] {
        IZelkCodec* made = nullptr;
        if (factory->CreateCodec(&made) != S_OK) return;
        const auto codec = Ref<IZelkCodec>::take(made);
        codec->SetCallback(callback.get());
        IZelkClip* opened = nullptr;
        if (codec->OpenClip(clipText, &opened) != S_OK) return;
        const auto clip = Ref<IZelkClip>::take(opened);
        clip->SetMetadata(key, value);
        clip->SaveSidecarFile();
        clip->ReloadSidecarFile();
        run([&](IZelkJob** job) { return clip->CreateReadJob(0, job); });
        run([&](IZelkJob** job) { return clip->CreateTrimJob(exportText, 0, 2, nullptr, nullptr, job); });
        codec->WaitForJobs();
    };

    fuzz(150, [&](std::mt19937& random, uint32_t) {
        exports = 0;
        firstFailure = allocations + random() % 1000;
        endOfFailures = firstFailure + 1 + random() % 20;
        useLibrary();
        endOfFailures = 0;
        EXPECT_EQ(std::remove(exportPath.c_str()) == 0, exports == 1);
    });
    pictures = 0;
    useLibrary();
    EXPECT_EQ(pictures, 1);
}

} // namespace
} // namespace zelk::test
