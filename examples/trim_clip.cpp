// Copies a range of frames with sound and metadata into a new clip.
//   trim_clip CLIP NEW_CLIP FIRST_FRAME COUNT

#include "arguments.h"
#include "helpers.h"

#include <cstdlib>
#include <filesystem>

// Follows one export at a time; an Abort leaves the result as it was.
class Progress : public ReportingCallback {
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
    if (argumentCount != 5) throw std::runtime_error("Usage: trim_clip CLIP NEW_CLIP FIRST_FRAME COUNT");
    const std::string path = arguments[2];
    if (std::filesystem::exists(path)) throw std::runtime_error(path + " exists already");
    const uint64_t first = toNumber(arguments[3]);
    const uint64_t count = toNumber(arguments[4]);

    Progress progress;
    const CodecSession codec(progress);
    const Owned<IZelkClip> clip = codec.openClip(arguments[1]);
    checkRange(*clip, first, count);
    Owned<IZelkJob> job;
    check(clip->CreateTrimJob(Text(path), first, count, nullptr, nullptr, into(job)), "CreateTrimJob");
    check(job->Submit(), "Submit");
    job.reset(); // WaitForJobs waits until every job is released
    check(codec->WaitForJobs(), "WaitForJobs");
    check(progress.result, "\r" + path + " can't be written, or the clip is damaged: the export");
    std::printf("\r%-5s\n", path.c_str());
    return EXIT_SUCCESS;
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return EXIT_FAILURE;
}
