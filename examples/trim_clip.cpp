// Copies a range of frames with sound and metadata into a new clip.
//   trim_clip CLIP NEW_CLIP FIRST_FRAME COUNT

#include "helpers.h"

#include <cstdlib>

class Progress : public Callback {
public:
    void TrimProgress(IZelkJob*, float progress) override
    {
        std::printf("\r%3.0f %%", 100 * progress);
        std::fflush(stdout);
    }
    void TrimComplete(IZelkJob*, HRESULT trimResult) override { result = trimResult; }

    HRESULT result = E_FAIL;
};

int main(int argumentCount, char** arguments)
try {
    if (argumentCount != 5) throw std::runtime_error("trim_clip CLIP NEW_CLIP FIRST_FRAME COUNT");
    const uint64_t first = std::strtoull(arguments[3], nullptr, 10);
    const uint64_t count = std::strtoull(arguments[4], nullptr, 10);

    const Owned<IZelkFactory> factory(CreateCorvantineRawFactoryInstance());
    if (!factory) throw std::runtime_error("This processor lacks the vector instructions that the library needs");
    Progress progress;
    Owned<IZelkCodec> codec;
    Owned<IZelkClip> clip;
    Owned<IZelkJob> job;
    check(factory->CreateCodec(into(codec)), "CreateCodec");
    check(codec->SetCallback(&progress), "SetCallback");
    check(codec->OpenClip(Text(arguments[1]), into(clip)), "Opening the clip");
    check(clip->CreateTrimJob(Text(arguments[2]), first, count, nullptr, nullptr, into(job)), "That range");
    check(job->Submit(), "Submit");
    job.reset();
    check(codec->WaitForJobs(), "WaitForJobs");
    check(progress.result, "\rThe export");
    std::printf("\r%s\n", arguments[2]);
    return EXIT_SUCCESS;
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return EXIT_FAILURE;
}
