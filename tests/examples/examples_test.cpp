// Runs the example programs with right and wrong arguments, and tests the helpers that callers copy from them.

#include "clip_maker.h"
#include "frame_encoder.h"
#include "helpers.h"
#include "temporary_folder.h"

#include <algorithm>
#include <atomic>
#include <gtest/gtest.h>
#include <iterator>
#include <png.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <type_traits>

// Callers copy its class Developer.
#define main clipToPng
#include "clip_to_png.cpp"
#undef main

// Closing a file may be what fails first on a full network disk.
static bool diskIsFull = false;
extern "C" int __real_fclose(FILE* file);
// With the linker's wrap option for fclose, calls to it arrive here, and __real_fclose is the
// library's own. The flag works only inside this process, not in the programs that the tests
// start.
extern "C" int __wrap_fclose(FILE* file)
{
    // The real call comes first, so the file is closed even when a failure is feigned.
    return __real_fclose(file) != 0 || diskIsFull ? EOF : 0;
}

namespace zelk::test {
namespace {

namespace fs = std::filesystem;

// A copy would release what the original owns.
template <class... Helpers>
constexpr bool canBeCopied = ((std::is_copy_constructible_v<Helpers> || std::is_copy_assignable_v<Helpers>) || ...);
// Each of these types must refuse both copy construction and copy assignment, or the build stops
// here.
static_assert(!canBeCopied<Into<IZelkClip>, Text, Value, CodecSession>);

// Returns the samples as PPM files hold them: red, green, blue, each in 16 bits, big-endian.
Bytes readPng(const fs::path& path)
{
    const std::unique_ptr<FILE, int (*)(FILE*)> file(std::fopen(path.c_str(), "rb"), std::fclose);
    // A missing file gives no samples, which tests use to see that a picture wasn't written.
    if (!file) return {};
    png_structp png = png_create_read_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
    png_infop info = png_create_info_struct(png);
    png_init_io(png, file.get());
    // Without transforms, 16-bit samples keep the big-endian order that PNG files store.
    png_read_png(png, info, PNG_TRANSFORM_IDENTITY, nullptr);
    Bytes samples;
    for (uint32_t y = 0; y < png_get_image_height(png, info); ++y) {
        const uint8_t* const row = png_get_rows(png, info)[y];
        samples.insert(samples.end(), row, row + png_get_rowbytes(png, info));
    }
    png_destroy_read_struct(&png, &info, nullptr);
    return samples;
}

// Each test gets a new folder with one clip in it, so tests may count the files there. The output
// of the latest run stays in a member, where said looks for text.
class Examples : public testing::Test {
protected:
    Examples() { fs::copy_file(ZELK_TEST_DATA "/variant1.zelk", folder / "clip.zelk"); }

    // Runs an example in the folder and returns its status, which is above 128 after a signal.
    int run(const std::string& command)
    {
        // The command begins with the program's name, as the folder of the examples is put right
        // before it. Errors join the normal output, and if a command redirects its output, they
        // follow it there.
        const std::string line = "cd '" + (folder / "").string() + "' && \"" ZELK_EXAMPLES "\"/" + command + " 2>&1";
        FILE* const pipe = popen(line.c_str(), "r");
        output.clear();
        // Reading to the end before pclose keeps a program with much output from blocking on a
        // full pipe. An int can tell EOF from a byte of 255.
        for (int c; (c = std::fgetc(pipe)) != EOF;) output += char(c);
        const int status = pclose(pipe);
        // The shell itself reports 128 plus the signal when its child dies of one. The second
        // branch gives the same number if the signal ends the shell's own process: 134 for an
        // abort, signal 6.
        return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
    }

    testing::AssertionResult said(const std::string& text) const
    {
        return testing::AssertionResult(output.find(text) != output.npos) << "no \"" << text << "\" in\n" << output;
    }

    void makeClip(const std::string& name, ClipSettings settings)
    {
        // The frame is encoded once, when the lambda is made, and serves for every index. It
        // replaces a frame source that the caller may have set.
        settings.frame = [frame = encodeFrame({}, movingScene(0))](uint32_t) { return frame; };
        writeClip(folder / name, settings);
    }

    const TemporaryFolder folder;
    std::string output;
};

TEST_F(Examples, ClipInfoPrintsClipAndFirstFrame)
{
    writeClip(folder / "made.zelk", {.frames = 5, .metadata = {textItem("scene", "Hills")}});
    EXPECT_EQ(run("clip_info made.zelk"), 0);
    for (const char* text :
        {"352 x 184, 5 frames, 24.000 a second", "From 01:00:00:00", "2 channels", "Hills", "white_balance_kelvin"})
        EXPECT_TRUE(said(text));
}

TEST_F(Examples, ClipToPngWritesThePicturesBesideTheClip)
{
    // The dot is in the folder's name and not in the file's. Cutting the path at its last dot
    // would put the picture in the wrong place.
    fs::create_directory(folder / "d.x");
    fs::copy_file(folder / "clip.zelk", folder / "d.x/noext");
    ASSERT_EQ(run("clip_to_png d.x/noext"), 0) << output;
    const Bytes picture = readPng(folder / "d.x/noext-0.png");
    const Bytes reference = readFile(ZELK_TEST_DATA "/variant1-full.ppm");
    ASSERT_EQ(picture.size(), 352u * 184 * 6);
    // The PPM file begins with a text header, so the samples are counted back from its end.
    const uint8_t* const expected = &reference[reference.size() - picture.size()];
    for (size_t i = 0; i < picture.size(); i += 2)
        ASSERT_NEAR(picture[i] << 8 | picture[i + 1], expected[i] << 8 | expected[i + 1], 2) << i;

    // Start 2 and count 6 mean frames 2 to 7. The loop also looks at the frames around them, which
    // must have no picture.
    ASSERT_EQ(run("clip_to_png clip.zelk 2 quarter 6"), 0) << output;
    for (int frame = 0; frame < 9; ++frame) {
        const size_t size = readPng(folder / ("clip-" + std::to_string(frame) + ".png")).size();
        EXPECT_EQ(size, frame >= 2 && frame < 8 ? 88u * 46 * 6 : 0) << frame;
    }
}

// In each of the two callbacks, more frames fail than the program keeps in flight.
TEST_F(Examples, ClipToPngGoesOnAfterFramesThatFail)
{
    makeClip("gaps.zelk", {.frames = 10, .droppedFrames = {1, 2, 3, 4}});
    // Writing to /dev/full fails as on a full disk. Frames 1 to 4 thus fail when read and 5 to 8
    // when written, which leaves 0 and 9 to succeed.
    for (const std::string frame : {"5", "6", "7", "8"})
        fs::create_symlink("/dev/full", folder / ("gaps-" + frame + ".png"));
    EXPECT_EQ(run("clip_to_png gaps.zelk 0 full 10"), 1);
    for (const char* text : {"Frame 4: It was dropped", "Frame 8: Can't write gaps-8.png", "gaps-9.png: 352 x 184"})
        EXPECT_TRUE(said(text));
}

TEST_F(Examples, DeveloperGoesOnAfterFramesThatDontExist)
{
    Developer developer(folder / "clip", ZelkResolutionScaleFull);
    // Declared after the developer, so the session ends first and its callback is still alive
    // until then.
    const CodecSession codec(developer);
    const Owned<IZelkClip> clip = codec.openClip(folder / "clip.zelk");
    for (int i = 0; i < 3; ++i) { // as many as in flight
        try {
            // The clip has frames 0 to 7, so 8 is the first that doesn't exist.
            developer.start(*clip, 8);
            ADD_FAILURE();
        } catch (const Failure& failure) {
            EXPECT_EQ(failure.result, E_INVALIDARG);
        }
    }
    // If a failed start kept its place among the frames in flight, none would be left for this
    // one.
    developer.start(*clip, 7);
    // The picture may be read only once the job is done.
    codec->WaitForJobs();
    EXPECT_FALSE(readPng(folder / "clip-7.png").empty());
}

TEST_F(Examples, ClipToPngNeedsNoMoreMemoryForMoreFrames)
{
    makeClip("long.zelk", {.frames = 200});
    setenv("ASAN_OPTIONS", "quarantine_size_mb=0", 1); // otherwise the sanitizer keeps freed memory
    const auto peakMegabytes = [&](const std::string& count) {
        EXPECT_EQ(run("clip_to_png long.zelk 0 full " + count), 0) << output;
        rusage usage{};
        // This gives the highest peak of all children so far, not that of the last one. The short
        // run must therefore come first: after the long one, it would report the same number.
        // Linux counts in kilobytes.
        getrusage(RUSAGE_CHILDREN, &usage);
        return usage.ru_maxrss / 1024;
    };
    const long few = peakMegabytes("20");
    EXPECT_LT(peakMegabytes("200"), few + 25); // the other 180 pictures take 70 MB
}

TEST_F(Examples, MeasureFrameSeesTheSettingsAndHearsTheSound)
{
    ASSERT_EQ(run("measure_frame clip.zelk 2"), 0) << output;
    float red[3] = {};
    // Each %*[^\n] skips the rest of a line, and the space after it takes the line break. The
    // result is 3 only if all three exposures were found in this order.
    ASSERT_EQ(std::sscanf(output.c_str(), "exposure -1: red %f%*[^\n] exposure +0: red %f%*[^\n] exposure +1: red %f",
                  &red[0], &red[1], &red[2]),
        3)
        << output;
    // Each step in exposure must raise red by more than a fifth, which shows that the setting
    // reaches the picture.
    EXPECT_GT(red[1], red[0] * 1.2f);
    EXPECT_GT(red[2], red[1] * 1.2f);
    EXPECT_TRUE(said("loudest sample: 12.5 %"));
    EXPECT_EQ(std::distance(fs::directory_iterator(folder / ""), {}), 1); // no sidecar

    // The clip's 3D LUT, which makes everything white here, has no effect.
    std::ofstream(folder / "clip.sidecar") << R"({"post_3dlut_sidecar_name": "White", "post_3dlut_mode": "Sidecar",
        "post_3dlut_sidecar_title": "", "post_3dlut_sidecar_size": 1, "post_3dlut_sidecar_data": "1 1 1"})";
    // Kept because the next run overwrites the output. The two texts must then be equal to the
    // last character.
    const std::string ungraded = output;
    EXPECT_EQ(run("measure_frame clip.zelk 2"), 0);
    EXPECT_EQ(output, ungraded);
}

TEST_F(Examples, MeasureFrameTakesCamerasWhoseWhiteBalanceIsFixed)
{
    makeClip("fixed.zelk", {.metadata = {textItem("camera_type", "Corvantine Camera 08")}});
    EXPECT_EQ(run("measure_frame fixed.zelk"), 0) << output;
}

TEST_F(Examples, TrimClipCopiesTheRange)
{
    ASSERT_EQ(run("trim_clip clip.zelk part.zelk 5 3"), 0) << output;
    EXPECT_EQ(run("clip_info part.zelk"), 0);
    EXPECT_TRUE(said("3 frames"));
    // The time code moves with the cut: the new clip begins at frame 5 of the old one.
    EXPECT_TRUE(said("From 10:00:00:05"));
}

TEST_F(Examples, OutputThatCantBeWrittenIsAFailure)
{
    // Output is buffered, so the error may show only when it is flushed, and the programs have to
    // check for that too.
    for (const std::string program : {"clip_info", "measure_frame"})
        EXPECT_EQ(run(program + " clip.zelk >/dev/full"), 1) << program;

    std::string path = folder / "clip.zelk";
    char* arguments[] = {nullptr, path.data()};
    // The program runs inside this process here, since the flag wouldn't reach a child. It must be
    // cleared afterwards, or every later fclose in this process would seem to fail.
    diskIsFull = true;
    EXPECT_EQ(clipToPng(2, arguments), 1);
    diskIsFull = false;
}

TEST_F(Examples, ReportWhatTheyCantUseOfASidecar)
{
    // The first line has a value that can't be used, the second a character that isn't JSON. The
    // temporary stream closes at the end of the statement, so the file is complete before the
    // first run.
    std::ofstream(folder / "clip.sidecar") << "{\"viewing_gamma\": \"Rec709\"\n?";
    for (const std::string command : {"clip_info clip.zelk", "clip_to_png clip.zelk", "measure_frame clip.zelk",
             "trim_clip clip.zelk part.zelk 0 1"}) {
        EXPECT_EQ(run(command), 0);
        EXPECT_TRUE(said("clip.sidecar, line 1: Rec709 (ignored"));
        EXPECT_TRUE(said("clip.sidecar, line 2: PARSE FAILURE"));
    }
}

TEST_F(Examples, WrongArgumentsGetOneLineAndMakeNoFile)
{
    // Each command comes with a part of the line it must print. The count 18446744073709551615 is
    // the largest in 64 bits: added to start 1 it wraps to 0, so a plain check of the sum against
    // the clip's length would let it pass.
    const std::pair<const char*, const char*> cases[] = {
        {"clip_info", "Usage"},
        {"clip_info missing.zelk", "missing.zelk can't be read"},
        {"clip_info .", ". can't be read"},
        {"clip_info \"" ZELK_TEST_DATA "/variant1-full.ppm\"",
            "variant1-full.ppm is no intact clip of a supported camera"},
        {"clip_to_png", "Usage"},
        {"clip_to_png clip.zelk 0 full 1 1", "Usage"},
        {"clip_to_png clip.zelk 0 abcd", "No such scale: abcd"},
        {"clip_to_png clip.zelk abc", "Not a frame number or count: abc"},
        {"clip_to_png clip.zelk -1", "Not a frame number or count: -1"},
        {"clip_to_png clip.zelk 0 full 2x", "Not a frame number or count: 2x"},
        {"clip_to_png clip.zelk 0 full 0", "No such range"},
        {"clip_to_png clip.zelk 0 full 9", "the clip has 8 frames"},
        {"clip_to_png clip.zelk 1 full 18446744073709551615", "No such range"},
        {"measure_frame clip.zelk 8", "the clip has 8 frames"},
        {"trim_clip clip.zelk part.zelk 0", "Usage"},
        {"trim_clip clip.zelk part.zelk x 2", "Not a frame number or count: x"},
        {"trim_clip clip.zelk part.zelk 9 1", "No such range"},
        {"trim_clip clip.zelk clip.zelk 0 1", "clip.zelk exists already"},
        {"trim_clip clip.zelk \xff.zelk 0 1", "Not UTF-8"},
        {"trim_clip clip.zelk missing/part.zelk 0 1", "missing/part.zelk can't be written, or the clip is damaged"},
    };
    for (const auto& [command, line] : cases) {
        SCOPED_TRACE(command);
        EXPECT_EQ(run(command), 1);
        EXPECT_TRUE(said(line));
        // Normal output and errors are counted together, so nothing else may be printed.
        EXPECT_EQ(std::ranges::count(output, '\n'), 1) << output;
        // Only clip.zelk may be left. The cases share one folder, so a stray file would also fail
        // those after it.
        EXPECT_EQ(std::distance(fs::directory_iterator(folder / ""), {}), 1);
    }
}

TEST_F(Examples, SessionEndsAfterItsJobsWhenAnExceptionPasses)
{
    // Lives on the stack, so Release only counts and deletes nothing. The counters are atomic
    // because callbacks may come from other threads.
    struct Counter : Callback {
        void ReadComplete(IZelkJob*, HRESULT, IZelkFrame*) override { ++reads; }
        uint32_t AddRef() override { return ++references; }
        uint32_t Release() override { return --references; }
        std::atomic<uint32_t> reads = 0, references = 0;
    } counter;
    Owned<IZelkClip> clip; // keeps the codec alive after the session
    const auto readPastTheEnd = [&] {
        const CodecSession codec(counter);
        clip = codec.openClip(folder / "clip.zelk");
        // Asks for each of the 8 frames 100 times. At i = 800 the index becomes 8, CreateReadJob
        // fails, and check throws while jobs may still be running.
        for (uint64_t i = 0;; ++i) {
            Owned<IZelkJob> job;
            check(clip->CreateReadJob(i / 100, into(job)), "CreateReadJob");
            check(job->Submit(), "Submit");
        }
    };
    EXPECT_THROW(readPastTheEnd(), std::runtime_error);
    // All 800 jobs have reported by the time the exception leaves the function, so the end of the
    // session waits for them.
    EXPECT_EQ(counter.reads, 800u);
    EXPECT_EQ(counter.references, 0u);
}

TEST_F(Examples, SessionEndsWhenAnExceptionPassesThoughItsCallbackSubmitsJobs)
{
    // Each finished read submits the next, so the jobs don't run out by themselves. A session that
    // only waited for the last one would never end.
    struct Player : Callback {
        void ReadComplete(IZelkJob*, HRESULT, IZelkFrame*) override { readNext(); }
        void readNext()
        {
            Owned<IZelkJob> job;
            // Failures are ignored on purpose: a job that is refused brings no further callback,
            // and so the chain stops.
            if (clip->CreateReadJob(0, into(job)) == S_OK) job->Submit();
        }
        Owned<IZelkClip> clip;
    } player;
    const auto play = [&] {
        const CodecSession codec(player);
        player.clip = codec.openClip(folder / "clip.zelk");
        // The clip must be set before this first read, which every later one follows from.
        player.readNext();
        throw std::runtime_error("The window is gone");
    };
    // Getting here at all is the main check, as a session that can't end would hang the test.
    EXPECT_THROW(play(), std::runtime_error);
}

} // namespace
} // namespace zelk::test
