// Prints a clip's size, length, sound and metadata, and the metadata of its first frame.
//   clip_info CLIP

#include "helpers.h"

#include <cinttypes>
#include <cstdlib>

// Prints what the open clip tells directly, then reads frame 0 in a job to get at that frame's
// metadata. The callback only stores a result and an iterator in FrameInfo; main prints them once
// WaitForJobs has returned, so the two threads don't use them at once. Both lists of metadata go
// through the same loop, which turns each value into text here. A type without a case, such as an
// empty value, gives an empty text.
static std::string toText(const VARIANT& value)
{
    std::string text;
    switch (value.vt) {
    case VariantTypeS16:
        return std::to_string(value.value.s16);
    case VariantTypeU16:
        return std::to_string(value.value.u16);
    case VariantTypeS32:
        return std::to_string(value.value.s32);
    case VariantTypeU32:
        return std::to_string(value.value.u32);
    case VariantTypeFloat32:
        return std::to_string(value.value.f32);
    case VariantTypeString:
        return textOf(value.value.string);
    case VariantTypeSafeArray: {
        const SAFEARRAY& array = *value.value.array;
        if (array.vt == VariantTypeFloat32 || array.vt == VariantTypeU32) {
            // Shows at most four elements, enough for pairs such as sensor_rate: 24000 and 1001
            // become "24000 1001 ".
            for (uint32_t i = 0; i < array.elementCount && i < 4; ++i) {
                text += array.vt == VariantTypeU32 ? std::to_string(static_cast<const uint32_t*>(array.data)[i])
                                                   : std::to_string(static_cast<const float*>(array.data)[i]);
                text += ' ';
            }
        } else {
            text = std::to_string(array.elementCount) + " bytes";
        }
    }
    }
    return text;
}

// Takes over the iterator and releases it on return. The iterator starts on the first key, so Next
// comes last in each round; at the end GetKey fails, which ends the loop.
static void printMetadata(Owned<IZelkMetadataIterator> item)
{
    CFStringRef key = nullptr;
    for (HRESULT result = item->GetKey(&key); result == S_OK; result = item->GetKey(&key)) {
        VARIANT value;
        std::string text = "(can't be read)";
        // The value is uninitialised until GetData succeeds, so only then may it be read and
        // cleared. The text is a copy and outlives the clearing.
        if (item->GetData(&value) == S_OK) {
            text = toText(value);
            VariantClear(&value);
        }
        std::printf("  %-28s %s\n", takeText(key).c_str(), text.c_str());
        item->Next();
    }
}

struct FrameInfo : ReportingCallback {
    void ReadComplete(IZelkJob*, HRESULT readResult, IZelkFrame* frame) override
    {
        // The frame is null unless the read succeeded. Otherwise the read's own result is kept for
        // main to check, such as E_UNEXPECTED for a dropped frame.
        result = readResult == S_OK ? frame->GetMetadataIterator(into(item)) : readResult;
    }

    // Starts as a failure, so main can't take a read that never reported for a success.
    HRESULT result = E_FAIL;
    Owned<IZelkMetadataIterator> item;
};

// When something throws, the objects declared in this block are destroyed before the handler runs,
// so the codec has already shut down when the message is printed.
int main(int argumentCount, char** arguments)
try {
    if (argumentCount != 2) throw std::runtime_error("Usage: clip_info CLIP");
    FrameInfo frameInfo;
    const CodecSession codec(frameInfo);
    const Owned<IZelkClip> clip = codec.openClip(arguments[1]);

    uint32_t width = 0, height = 0;
    uint64_t frames = 0;
    float rate = 0;
    check(clip->GetWidth(&width), "GetWidth");
    check(clip->GetHeight(&height), "GetHeight");
    check(clip->GetFrameCount(&frames), "GetFrameCount");
    check(clip->GetFrameRate(&rate), "GetFrameRate");
    std::printf("%u x %u, %" PRIu64 " frames, %.3f a second\n", width, height, frames, rate);
    CFStringRef timecode = nullptr;
    // A clip may have no timecode. That is no error here, so the line is just left out.
    if (clip->GetTimecodeForFrame(0, &timecode) == S_OK) std::printf("From %s\n", takeText(timecode).c_str());

    Owned<IZelkClipAudio> audio;
    uint32_t channels = 0, bits = 0, samplesPerSecond = 0;
    check(clip->QueryInterface(IZelkClipAudio::id, into(audio)), "IZelkClipAudio");
    // These results need no check: the numbers start at 0, and a clip without sound also gives 0
    // channels, which prints nothing.
    audio->GetAudioChannelCount(&channels);
    audio->GetAudioBitDepth(&bits);
    audio->GetAudioSampleRate(&samplesPerSecond);
    if (channels) std::printf("%u channels of sound, %u bits, %u Hz\n", channels, bits, samplesPerSecond);

    Owned<IZelkMetadataIterator> item;
    check(clip->GetMetadataIterator(into(item)), "GetMetadataIterator");
    std::printf("Clip\n");
    printMetadata(std::move(item));

    Owned<IZelkJob> job;
    check(clip->CreateReadJob(0, into(job)), "CreateReadJob");
    check(job->Submit(), "Submit");
    job.reset(); // WaitForJobs waits until every job is released
    check(codec->WaitForJobs(), "WaitForJobs");
    check(frameInfo.result, "Reading the first frame");
    std::printf("First frame\n");
    printMetadata(std::move(frameInfo.item));
    // Output is buffered, so a full disk may show only when fclose writes the rest. ferror has to
    // be asked first, while the stream is still open.
    if (std::ferror(stdout) || std::fclose(stdout) != 0) throw std::runtime_error("The output can't be written");
    return EXIT_SUCCESS;
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return EXIT_FAILURE;
}
