// Calls the library from eight threads at random, through its public interface alone. Fails when an operation returns a
// result that the interface doesn't allow, when a job doesn't end exactly once, when a picture differs from an earlier
// one that must be the same, or when memory, threads or files are left over.
//   soak [SECONDS [SEED]]

#include "api/scarce_memory.h"
#include "api/values.h"
#include "clip_maker.h"
#include "frame_encoder.h"
#include "helpers.h"
#include "joining_thread.h"
#include "temporary_folder.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <deque>
#include <fstream>
#include <iterator>
#include <malloc.h>
#include <mutex>
#include <optional>
#include <random>
#include <set>
#include <source_location>
#include <thread>
#include <unistd.h>
#if defined __SANITIZE_ADDRESS__ || defined __SANITIZE_THREAD__
// Declared by hand for the sanitizer builds, where memoryInUse asks the sanitizer's own allocator.
extern "C" size_t __sanitizer_get_current_allocated_bytes();
#endif

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using Place = std::source_location;
using zelk::test::Value;

// Also spaces out the seeds: each round uses threadCount + 1 of them, one for the main thread and
// one for each worker.
constexpr uint32_t threadCount = 8;
constexpr Clock::duration roundTime = 250ms;

// Main sets this once before it starts a thread. After that it is only read, so it needs no lock.
uint32_t seed;
std::atomic<uint32_t> roundNumber, jobCount;

// Prints the seed and the round, since these decide what the dice of each worker give. The default
// argument is evaluated where the function is called, so the place is that of the caller.
[[noreturn]] void fail(const std::string& what, Place place = Place::current())
{
    std::fprintf(stderr, "soak.cpp:%u: %s (seed %u, round %u)\n", unsigned(place.line()), what.c_str(), seed,
        roundNumber.load());
    std::abort();
}

void expect(bool holds, const char* otherwise, Place place = Place::current())
{
    if (!holds) fail(otherwise, place);
}

// When this fails, it names the line of its caller, and so the operation that gave the wrong result.
void expect(HRESULT result, std::initializer_list<HRESULT> allowed = {S_OK}, Place place = Place::current())
{
    if (std::ranges::count(allowed, result) == 0) fail("result " + zelk::test::resultName(result), place);
}

// Tests the condition before the first sleep, then about once a millisecond. After 60 seconds it
// ends the program with the given message, so a hang shows up as a failure.
template <class Condition>
void waitUntil(Condition condition, const char* otherwise, Place place = Place::current())
{
    for (const auto start = Clock::now(); !condition(); std::this_thread::sleep_for(1ms)) {
        expect(Clock::now() - start < 60s, otherwise, place);
    }
}

// Each thread has dice of its own, also the library's threads, which call our callbacks.
thread_local std::mt19937 dice(seed + roundNumber);

// The end must not be 0, since that would divide by zero. Callers with a count that may be 0 have
// to test it first.
uint32_t below(size_t end)
{
    return uint32_t(dice() % end);
}

bool oneIn(uint32_t chances)
{
    return below(chances) == 0;
}

// Returns a reference into the list, so that callers can swap the chosen element. The list must
// not be empty.
template <class List>
auto& oneOf(List& list)
{
    return list[below(std::size(list))];
}

// The last entry is no real attribute. It makes callers meet the refusal too, which is why they
// allow E_INVALIDARG.
constexpr ZelkClipAttribute clipAttributes[] = {ZelkClipAttributeGamma, ZelkClipAttributeGamut,
    ZelkClipAttributeColourScience, ZelkClipAttributeHighlightRecovery, ZelkClipAttributeGamutCompression,
    ZelkClipAttributeContrast, ZelkClipAttributeSaturation, ZelkClipAttributeMidpoint, ZelkClipAttributeHighlights,
    ZelkClipAttributeShadows, ZelkClipAttributeBlackLevel, ZelkClipAttributeWhiteLevel,
    ZelkClipAttributeVideoBlackLevel, ZelkClipAttributeLutMode, ZelkClipAttributeSidecarLutName,
    ZelkClipAttributeSidecarLutTitle, ZelkClipAttributeSidecarLutSize, ZelkClipAttributeSidecarLutData,
    ZelkClipAttributeEmbeddedLutData, ZelkClipAttributeAnalogGain, ZelkClipAttribute(zelk::code("none"))};
constexpr ZelkFrameAttribute frameAttributes[] = {ZelkFrameAttributeKelvin, ZelkFrameAttributeTint,
    ZelkFrameAttributeExposure, ZelkFrameAttributeIso, ZelkFrameAttributeAnalogGain,
    ZelkFrameAttribute(zelk::code("none"))};
constexpr ZelkAnamorphic anamorphicRatios[] = {ZelkAnamorphic133, ZelkAnamorphic150, ZelkAnamorphic166,
    ZelkAnamorphic180, ZelkAnamorphic200, ZelkAnamorphicDisabled, ZelkAnamorphicDefault,
    ZelkAnamorphic(zelk::code("none"))};
constexpr ZelkResolutionScale scales[] = {ZelkResolutionScaleFull, ZelkResolutionScaleHalf, ZelkResolutionScaleQuarter,
    ZelkResolutionScaleEighth, ZelkResolutionScaleFullFlipped, ZelkResolutionScaleHalfFlipped,
    ZelkResolutionScaleQuarterFlipped, ZelkResolutionScaleEighthFlipped};
// The bytes per pixel tell how much of a result buffer the picture itself fills. Planar formats
// count their three planes together, so 16 bits each make 6 bytes.
constexpr struct {
    ZelkResourceFormat format;
    uint32_t bytesPerPixel;
} formats[] = {{ZelkResourceFormatRgba8, 4}, {ZelkResourceFormatBgra8, 4}, {ZelkResourceFormatRgb16, 6},
    {ZelkResourceFormatRgba16, 8}, {ZelkResourceFormatBgra16, 8}, {ZelkResourceFormatPlanar16, 6},
    {ZelkResourceFormatRgbFloat, 12}, {ZelkResourceFormatPlanarFloat, 12}, {ZelkResourceFormatBgraFloat, 16}};

// Picks a type first and then a value, with many that don't suit the attribute: infinities aside,
// there are huge floats, NaN, control characters and text outside ASCII. The numbers are cut to
// the chosen type, so 0xFFFFFFFF becomes 65535 or -1, and 50000 becomes -15536 as int16_t.
Value someValue()
{
    constexpr const char* texts[] = {"Corvantine Film", "Corvantine Custom", "Rec.709", "ACEScct", "ACES AP1",
        "Sidecar", "Disabled", "Embedded", "2x", "", "\"\\\n\x01", "\xC3\xA4\xF0\x9F\x8E\xA5"};
    constexpr float floats[] = {0, 0.002f, 0.5f, 1, 1.998f, -5, 1e30f, __builtin_nanf("")};
    constexpr uint32_t numbers[] = {0, 1, 2, 4, 5, 200, 800, 5500, 50000, 0xFFFFFFFF};
    switch (below(6)) {
    case 0:
        return Value(oneOf(floats));
    case 1:
        return Value(uint16_t(oneOf(numbers)));
    case 2:
        return Value(int16_t(oneOf(numbers)));
    case 3:
        return Value(oneOf(numbers));
    case 4:
        return Value(std::vector<float>(below(30), 0.25f));
    default:
        return Value(oneOf(texts));
    }
}

// A clip file and what may be expected of it. Pools, fates and picture indices refer to sources by
// address, so the vector that holds them must not grow while a round runs.
struct Source {
    std::string path;
    bool isIntact = true; // a damaged clip may refuse anything
    uint32_t frameCount = 8;
    std::set<uint32_t> droppedFrames = {};
    bool isMade = false; // its sound and motion data are known

    // Returns whether the operation succeeded. Ends the program when this clip can't give such a result.
    bool succeeds(HRESULT result, HRESULT refusal = E_FAIL, Place place = Place::current()) const
    {
        // For an intact clip only S_OK passes. A damaged one gets past this line and may also fail
        // with E_FAIL or the one refusal that the caller names.
        if (isIntact) expect(result, {S_OK}, place);
        expect(result, {S_OK, E_FAIL, refusal}, place);
        return result == S_OK;
    }
};

// Records what became of a job. The job has the address of this record as its user data.
struct Fate {
    const Source* source = nullptr;
    uint64_t frame = 0;
    std::string exportPath = {};
    bool lacksMemory = false;
    std::atomic<size_t>* hash = nullptr; // of a picture that must always be the same

    // Each counter should end at 0 or 1. They are atomic because workers submit and abort while
    // the library's threads complete. The sums are checked only at the end of the round, when
    // nothing runs any more.
    std::atomic<int> submitted = 0, aborted = 0, completed = 0;
    HRESULT result = E_FAIL;
    // Must be set before the job is submitted, since the callback reads it to decide whether the
    // result goes to the waiting thread or into a pool.
    bool isAwaited = false;
    std::shared_ptr<IZelkFrame> frameRead = {}; // for the thread that waits
};

// For interfaces that the object must have: anything but S_OK ends the program at the caller's
// line.
template <class Interface>
Owned<Interface> as(IUnknown& object, Place place = Place::current())
{
    Owned<Interface> found;
    expect(object.QueryInterface(Interface::id, into(found)), {S_OK}, place);
    return found;
}

// An object that several threads may use at once, and where it comes from.
template <class Interface, class Origin>
struct Shared {
    std::shared_ptr<Interface> object;
    // Doesn't own its target. Sources outlive the round, and fates stay in place until the round
    // is destroyed, after the pools are empty.
    Origin* origin;

    Interface* operator->() const { return object.get(); }
    Interface& operator*() const { return *object; }
};

// Holds a few objects. When it is full, a new object replaces another.
template <class Interface, class Origin>
class Pool {
public:
    using Item = Shared<Interface, Origin>;

    void put(Owned<Interface> object, Origin& origin)
    {
        // Declared before the lock and therefore destroyed after it. An object that gets replaced
        // is released when the mutex is free again, so its destructor can't hold up the other
        // threads.
        Item item{std::move(object), &origin};
        const std::lock_guard lock(mutex);
        if (items.size() < 12) {
            items.push_back(std::move(item));
        } else {
            std::swap(oneOf(items), item); // released without the lock
        }
    }
    // Returns a copy, so the pool and the caller share the object. It stays alive for the caller
    // even when another thread replaces or takes it meanwhile.
    std::optional<Item> pick()
    {
        const std::lock_guard lock(mutex);
        return items.empty() ? std::nullopt : std::optional(oneOf(items));
    }
    std::optional<Item> take()
    {
        const std::lock_guard lock(mutex);
        if (items.empty()) return {};
        // Moves the chosen item to the end, where removing it is cheap; the order of the items
        // means nothing. The pool then has no reference left, so an object from a pool that is
        // only emptied by take goes to one thread.
        std::swap(oneOf(items), items.back());
        const Item taken = items.back();
        items.pop_back();
        return taken;
    }
    // Takes the items one by one, so each is released without the lock. Items that callbacks add
    // meanwhile are taken as well.
    void clear()
    {
        while (take()) continue;
    }

private:
    std::mutex mutex;
    std::vector<Item> items;
};

using Buffer = std::unique_ptr<void, decltype(&std::free)>;

// Aligns the memory to a page. It comes from posix_memalign, so std::free has to release it.
Buffer makeBuffer(size_t size)
{
    void* memory = nullptr;
    expect(posix_memalign(&memory, size_t(getpagesize()), size) == 0, "no memory");
    return Buffer(memory, std::free);
}

// Refuses one request in 50.
struct UnreliableMemory final : zelk::test::ScarceMemory {
    HRESULT CreateResource(void* context, void* queue, uint32_t size, ZelkResourceType type, ZelkResourceUsage usage,
        void** resource) override
    {
        // The refusal comes before anything is allocated, so it leaves the count of buffers in use
        // as it was.
        return oneIn(50) ? E_OUTOFMEMORY : ScarceMemory::CreateResource(context, queue, size, type, usage, resource);
    }
    // One reference belongs to the round itself; more mean that the library still holds the memory
    // manager.
    bool isHeld() const { return references > 1; }
};

// Settings with which a frame always gives the same picture.
struct Look {
    Owned<IZelkClipProcessingAttributes> clip;
    Owned<IZelkFrameProcessingAttributes> frame;
};
constexpr size_t lookCount = 4;

// Works on clones, so the settings of the clip and the frame stay as they are. The four looks
// differ in gamma, in exposure from 0 to 1.5 in steps of 0.5, and in gamut compression, which is
// on for looks 1 and 3. Only look 0 gets a LUT.
Look makeLook(IZelkClip& clip, IZelkFrame& frame, size_t number)
{
    constexpr const char* gammas[lookCount] = {"Rec.709", "Corvantine Film", "Corvantine Custom", "Linear"};
    Look look;
    expect(clip.CloneProcessingAttributes(into(look.clip)));
    expect(frame.CloneProcessingAttributes(into(look.frame)));
    const auto set = [&](ZelkClipAttribute attribute, const Value& value, HRESULT result = S_OK) {
        expect(look.clip->SetClipAttribute(attribute, value), {result});
    };
    set(ZelkClipAttributeGamma, Value(gammas[number]));
    set(ZelkClipAttributeGamutCompression, Value(uint16_t(number % 2)));
    expect(look.frame->SetFrameAttribute(ZelkFrameAttributeExposure, Value(0.5f * float(number))));
    if (number != 0) return look;
    // A cube of size 2 has 2 x 2 x 2 entries of three floats, which makes 24. The name and the
    // size must return S_FALSE, and the data that follow must return S_OK.
    std::vector<float> cube(24);
    for (size_t i = 0; i < cube.size(); ++i) cube[i] = float(i % 5) / 4;
    set(ZelkClipAttributeSidecarLutName, Value("cube"), S_FALSE);
    set(ZelkClipAttributeSidecarLutSize, Value(uint16_t{2}), S_FALSE);
    set(ZelkClipAttributeSidecarLutData, Value(cube));
    set(ZelkClipAttributeLutMode, Value("Sidecar"));
    return look;
}

// Has the hash of each picture that must always be the same, by clip, frame, scale, format and look.
using KnownPictures =
    std::vector<std::array<std::atomic<size_t>, 8 * std::size(scales) * std::size(formats) * lookCount>>;

// Checks that the picture fits its buffer, and compares its hash with that of an earlier picture
// in the same place. Without such a place only the size is checked.
void checkPicture(IZelkProcessedImage& image, std::atomic<size_t>* known)
{
    uint32_t width = 0, height = 0, size = 0;
    ZelkResourceFormat format{};
    void* pixels = nullptr;
    expect(image.GetWidth(&width));
    expect(image.GetHeight(&height));
    expect(image.GetResourceFormat(&format));
    expect(image.GetResourceSizeBytes(&size));
    expect(image.GetResource(&pixels));
    const auto row = std::ranges::find(formats, format, [](const auto& row) { return row.format; });
    const size_t used = size_t{width} * height * row->bytesPerPixel;
    expect(used != 0 && used <= size, "a buffer that is smaller than its picture");
    // Hashes only the bytes of the picture, since the buffer may be larger.
    const size_t hash = std::hash<std::string_view>()({static_cast<const char*>(pixels), used});
    size_t before = 0;
    // 0 means that no picture has been seen yet. The first thread stores its hash; for later ones
    // the exchange fails and puts the stored hash into `before`. No lock is needed, even when two
    // threads finish the same picture at once.
    if (known && !known->compare_exchange_strong(before, hash)) expect(before == hash, "another picture than before");
}

// Lets eight threads use two codecs, and everything that they get from these.
class Round : Callback {
public:
    Round(const std::vector<Source>& sources, KnownPictures& knownPictures, const std::filesystem::path& folder)
        : sources(sources), knownPictures(knownPictures), folder(folder)
    {
        for (Owned<IZelkCodec>& codec : codecs) {
            expect(factory->CreateCodec(into(codec)));
            expect(codec->SetCallback(this));
        }
        // Only the second codec gets the memory that sometimes refuses. The looks below are made
        // with the first, so they don't depend on luck.
        expect(as<IZelkConfigurationAdvanced>(*codecs[1])->SetResourceManager(&memory));
        // There is one entry of known pictures for each intact clip, and these come first among
        // the sources. The damaged ones therefore get no looks.
        for (size_t i = 0; i < knownPictures.size(); ++i) {
            Owned<IZelkClip> clip;
            expect(codecs[0]->OpenClip(Text(sources[i].path), into(clip)));
            // A new fate asks for frame 0. Its settings are the base from which the looks are
            // cloned.
            const auto frame = awaitFrame(*clip, newFate(sources[i]), nullptr, 0);
            for (size_t number = 0; auto& look : looks.emplace_back()) look = makeLook(*clip, *frame, number++);
        }
    }

    // Sometimes releases the codecs before their jobs have ended. The callbacks then still bring new objects, so we
    // clear the pools again and again.
    ~Round()
    {
        // Jobs go first. Those that were never submitted end here without a callback, while
        // running ones go on without our reference.
        jobs.clear();
        if (oneIn(2)) {
            for (const auto& codec : codecs) expect(codec->WaitForJobs());
        }
        looks.clear();
        // From here on only objects in the pools and running jobs can still keep a codec alive.
        for (Owned<IZelkCodec>& codec : codecs) codec.reset();
        factory.reset();
        const auto isAlone = [this] {
            clips.clear();
            pictures.clear();
            freshFrames.clear();
            frames.clear();
            // The count of 1 is the round's own reference. Once the library has given up the
            // callback and the memory manager, no callback can come any more, and the checks below
            // can read the fates without a lock.
            return references == 1 && !memory.isHeld();
        };
        waitUntil(isAlone, "the callback or the memory is still held");
        expect(memory.inUse == 0, "buffers stay behind");
        for (const Fate& fate : fates) {
            expect(fate.submitted <= 1 && fate.aborted <= 1, "submitted or aborted twice");
            // A submitted job ends either by an abort or by one completion, never by both or
            // neither. A job that wasn't submitted may have been aborted but must not complete.
            expect(fate.submitted == 1 ? fate.aborted + fate.completed == 1 : fate.completed == 0,
                "a job that didn't end once");
            if (fate.exportPath.empty()) continue;
            // Removing returns whether the file was there. The result starts as E_FAIL, so an
            // export that was aborted or never submitted must not leave a file either.
            expect(std::filesystem::remove(fate.exportPath) == (fate.result == S_OK),
                "an export without its file, or a file without its export");
        }
    }

    void run(Clock::time_point end)
    {
        // Leaving the function destroys the vector, which joins the threads. No worker is running
        // when the destructor of the round begins.
        std::vector<JoiningThread> threads;
        for (uint32_t number = 1; number <= threadCount; ++number) {
            threads.emplace_back([this, end, number] {
                // Gives each worker a seed of its own. In round 2 the main thread uses seed + 18
                // and the workers seed + 19 to seed + 26, and round 3 starts at seed + 27.
                dice.seed(seed + roundNumber * (threadCount + 1) + number);
                while (Clock::now() < end) (this->*oneOf(operations))();
            });
        }
    }

private:
    // What the library calls

    uint32_t AddRef() override { return ++references; }
    // Only counts and never deletes, since the round belongs to main and not to the library.
    uint32_t Release() override { return --references; }

    // Relies on the user data being set before the job is submitted. Otherwise the callback would
    // follow a null or foreign pointer.
    static Fate& fateOf(IZelkJob& job)
    {
        void* fate = nullptr;
        expect(job.GetUserData(&fate));
        return *static_cast<Fate*>(fate);
    }

    // The result is written before the counter goes up, because the waiting thread reads it as
    // soon as the counter isn't 0. For the same reason callbacks call this last, after they have
    // stored a frame or checked a picture.
    static void complete(Fate& fate, HRESULT result)
    {
        fate.result = result;
        ++fate.completed;
        fate.completed.notify_all();
    }

    void ReadComplete(IZelkJob* job, HRESULT result, IZelkFrame* frame) override
    {
        Fate& fate = fateOf(*job);
        const bool isDropped = fate.source->droppedFrames.contains(uint32_t(fate.frame));
        // A dropped frame must give exactly E_UNEXPECTED, and any other frame of an intact clip
        // must be read.
        if (fate.source->isIntact) expect(result, {isDropped ? E_UNEXPECTED : S_OK});
        expect((result == S_OK) == (frame != nullptr), "a frame without success, or none");
        if (fate.isAwaited) {
            fate.frameRead = keep(frame);
        } else if (frame) {
            (oneIn(2) ? frames : freshFrames).put(keep(frame), *fate.source);
            // One frame in four is developed right here, which checks that jobs can be made and
            // submitted inside a callback.
            Owned<IZelkJob> next;
            if (oneIn(4) && fate.source->succeeds(frame->CreateDecodeAndProcessJob(nullptr, nullptr, into(next)))) {
                Fate& nextFate = newFate(*fate.source);
                expect(next->SetUserData(&nextFate));
                submit(*next, nextFate);
            }
            // The job of this callback hasn't ended yet, so waiting for all jobs here would wait
            // for itself. The codec has to refuse with E_FAIL.
            if (oneIn(16)) expect(as<IZelkCodec>(*as<IZelkClip>(*frame))->WaitForJobs(), {E_FAIL});
        }
        complete(fate, result);
    }

    void DecodeComplete(IZelkJob* job, HRESULT result) override { complete(fateOf(*job), result); }

    void ProcessComplete(IZelkJob* job, HRESULT result, IZelkProcessedImage* image) override
    {
        Fate& fate = fateOf(*job);
        // The return value isn't needed: the call is made for its check, which allows a failure
        // only for a damaged clip.
        fate.source->succeeds(result);
        expect((result == S_OK) == (image != nullptr), "a picture without success, or none");
        if (fate.isAwaited) {
            checkPicture(*image, fate.hash);
        } else if (image) {
            // Kept with its fate, so that whichever thread takes the picture later finds the hash
            // to compare with.
            pictures.put(keep(image), fate);
        }
        complete(fate, result);
    }

    void TrimProgress(IZelkJob* job, float progress) override
    {
        // NaN fails these comparisons as well. Progress that arrives after the completion is also
        // an error.
        expect(progress >= 0 && progress <= 1 && fateOf(*job).completed == 0, "wrong progress");
    }

    void TrimComplete(IZelkJob* job, HRESULT result) override
    {
        Fate& fate = fateOf(*job);
        // E_FAIL is allowed only when the clip is damaged or its codec has the unreliable memory.
        // Otherwise the list holds S_OK twice.
        expect(result, {S_OK, fate.lacksMemory || !fate.source->isIntact ? E_FAIL : S_OK});
        complete(fate, result);
    }

    void SidecarParseWarning(IZelkClip* clip, CFStringRef path, uint64_t line, CFStringRef message) override
    {
        const std::string file = zelk::cfStringToString(path);
        // Only the sidecars that main writes for the damaged clips may cause a message. Main puts
        // "damaged" into the names of those clips, so the path tells them apart.
        if (file.find("damaged") == file.npos) {
            fail(file + ":" + std::to_string(line) + ": " + zelk::cfStringToString(message));
        }
        bool isAttached = false;
        // Calls the clip from within its own callback, which has to work.
        expect(clip->GetSidecarFileAttached(&isAttached));
    }
    void SidecarParseError(IZelkClip* clip, CFStringRef path, uint64_t line, CFStringRef message) override
    {
        SidecarParseWarning(clip, path, line, message);
    }

    void PreparePipelineComplete(void* userData, HRESULT result) override
    {
        expect(result);
        // There is no job here: the fate itself was given as the user data.
        complete(*static_cast<Fate*>(userData), result);
    }

    // Jobs

    Fate& newFate(const Source& source)
    {
        ++jobCount;
        // The lock is needed only while the deque grows. Adding at the end leaves references to
        // earlier elements valid, so the fate can be used afterwards without it.
        const std::lock_guard lock(mutex);
        Fate& fate = fates.emplace_back();
        fate.source = &source;
        return fate;
    }

    static void submit(IZelkJob& job, Fate& fate)
    {
        const HRESULT result = job.Submit();
        // A job from the pool may have been submitted or aborted by another thread, so E_FAIL is
        // no error here. E_INVALIDARG is allowed only for damaged clips.
        expect(result, {S_OK, E_FAIL, E_OUTOFMEMORY, fate.source->isIntact ? S_OK : E_INVALIDARG});
        // The job may complete before this line runs. That does no harm, since submissions are
        // compared with completions only when the round is over.
        if (result == S_OK) ++fate.submitted;
    }

    static void abort(IZelkJob& job, Fate& fate)
    {
        const HRESULT result = job.Abort();
        expect(result, {S_OK, E_FAIL});
        // Counts only aborts that the library accepted, since those jobs must not complete.
        if (result == S_OK) ++fate.aborted;
    }

    // Submits most jobs at once. Puts some into a pool, where any thread may submit or abort them.
    void start(Owned<IZelkJob> job, Fate& fate)
    {
        // Has to come before the submission, since a callback may follow at once. Seven jobs in
        // eight are then submitted, some are aborted right away, and three in four lose our
        // reference while they may still be running.
        expect(job->SetUserData(&fate));
        if (!oneIn(8)) submit(*job, fate);
        if (oneIn(8)) abort(*job, fate);
        if (oneIn(4)) jobs.put(std::move(job), fate);
    }

    void useJob()
    {
        // A job that is only picked stays in the pool, so several threads may submit and abort it
        // at the same time. A job that is taken is released at the end, whatever state it is in.
        const auto job = oneIn(2) ? jobs.pick() : jobs.take();
        if (!job) return;
        if (oneIn(2)) submit(**job, *job->origin);
        if (oneIn(2)) abort(**job, *job->origin);
    }

    // Submits the job and blocks until its callback has run. It must not be called from a callback
    // that the job would need to end.
    static void await(Owned<IZelkJob> job, Fate& fate)
    {
        fate.isAwaited = true;
        expect(job->SetUserData(&fate));
        while (fate.submitted == 0) submit(*job, fate);
        // Gives up the job while it may still be running, so its completion has to arrive without
        // our reference.
        job.reset();
        // Blocks while the counter is 0, and returns at once when the job has already ended.
        fate.completed.wait(0);
        expect(fate.result);
    }

    static std::shared_ptr<IZelkFrame> awaitFrame(IZelkClip& clip, Fate& fate, void* buffer, uint32_t size)
    {
        Owned<IZelkJob> job;
        // With a buffer, the frame is read into the caller's memory, which then has to outlive the
        // frame.
        expect(buffer ? as<IZelkClipEx>(clip)->CreateReadJobIntoBuffer(fate.frame, buffer, size, into(job))
                      : clip.CreateReadJob(fate.frame, into(job)));
        await(std::move(job), fate);
        // Moves the frame out of the fate. A reference left there would last until the fates are
        // destroyed, and the frame could keep the codec alive while the destructor waits for it to
        // go.
        return std::move(fate.frameRead);
    }

    // Clips

    void openClip()
    {
        const Source& source = oneOf(sources);
        Owned<IZelkClip> clip;
        Owned<IZelkAnamorphicOverride> anamorphic;
        expect(factory->CreateAnamorphicOverride(into(anamorphic)));
        // Three times in four the override is passed on as it was created. SetOverride must accept
        // even the unknown ratio at the end of the list.
        if (oneIn(4)) expect(anamorphic->SetOverride(oneOf(anamorphicRatios)));
        IZelkCodec& codec = *oneOf(codecs);
        if (source.succeeds(codec.OpenClipWithAnamorphicOverride(Text(source.path), anamorphic.get(), into(clip)))) {
            clips.put(std::move(clip), source);
        }
    }

    void cloneClip()
    {
        const auto clip = clips.pick();
        if (!clip) return;
        Owned<IZelkAnamorphicOverride> anamorphic;
        Owned<IZelkClip> clone;
        expect((*clip)->GetAnamorphicOverride(into(anamorphic)));
        expect(anamorphic->SetOverride(oneOf(anamorphicRatios)));
        // A clone has the same origin as its clip, so the same results are expected of it.
        if (clip->origin->succeeds((*clip)->CloneWithAnamorphicOverride(anamorphic.get(), into(clone)))) {
            Owned<IZelkMetadataIterator> metadata; // reads the sidecar, so that the clone can save it
            expect(clone->GetMetadataIterator(into(metadata)));
            clips.put(std::move(clone), *clip->origin);
        }
    }

    void askClip()
    {
        const auto picked = clips.pick();
        if (!picked) return;
        const auto& [clip, source] = *picked;
        uint32_t width = 0, height = 0, count = 0;
        ZelkResolutionScale scale{};
        uint64_t frameCount = 0;
        float rate = 0;
        bool dropFrame = false;
        CFStringRef text = nullptr;
        expect(clip->GetFrameRate(&rate));
        expect(clip->GetFrameCount(&frameCount));
        // A damaged clip may report any number of frames, so only an intact one is compared.
        expect(!source->isIntact || frameCount == source->frameCount, "another number of frames");
        // For a damaged clip the other refusal that is allowed depends on the count: E_INVALIDARG
        // when there is no frame 0 at all, and E_UNEXPECTED when there is one.
        source->succeeds(clip->GetTimecodeForFrame(0, &text), frameCount == 0 ? E_INVALIDARG : E_UNEXPECTED);
        takeText(text);
        source->succeeds(as<IZelkClipEx>(*clip)->GetTimecodeInfo(&count, &dropFrame));
        source->succeeds(as<IZelkClipEx>(*clip)->GetMaxRawFrameBufferSize(&count));
        const auto resolutions = as<IZelkClipResolutions>(*clip);
        source->succeeds(resolutions->GetClosestScaleForResolution(below(500), below(500), below(2), &scale));
        source->succeeds(resolutions->GetResolutionForScale(oneOf(scales), &width, &height));
        Owned<IZelkClipScaleInfo> scaleInfo;
        // Asked directly and not through `as`, since a damaged clip may lack this interface.
        source->succeeds(clip->QueryInterface(IZelkClipScaleInfo::id, into(scaleInfo)), E_NOINTERFACE);
        Owned<IZelkMetadataIterator> metadata;
        source->succeeds(as<IZelkMetadataAccess>(*clip)->GetMetadataIterator(below(4), into(metadata)));
        if (metadata) zelk::test::readMetadata(metadata.release());

        const auto settings = as<IZelkClipProcessingAttributes>(*clip);
        Value value, low, high;
        std::array<uint32_t, 20> isos;
        expect(settings->GetClipAttribute(oneOf(clipAttributes), &value), {S_OK, E_INVALIDARG, E_FAIL});
        expect(settings->GetClipAttributeRange(oneOf(clipAttributes), &low, &high, nullptr), {S_OK, E_INVALIDARG});
        // The count goes in as the room in the array. It is a random number from 0 to 19, so it
        // also tries lists that are cut short, and stays within the 20 entries.
        expect(settings->GetIsoList(isos.data(), &(count = below(isos.size())), nullptr));
    }

    void listenToClip()
    {
        const auto picked = clips.pick();
        if (!picked) return;
        const auto& [clip, source] = *picked;
        const uint64_t first = below(20000);
        const uint32_t wanted = below(3000);
        // Up to 6 bytes for each sample. The extra byte keeps the vector from being empty when no
        // samples are wanted, and makes the size one that isn't a whole number of samples.
        std::vector<uint8_t> sound(6 * wanted + 1);
        uint32_t read = 0, bytes = 0, count = 0;
        source->succeeds(as<IZelkClipAudio>(*clip)->ReadAudioSamples(
            first, sound.data(), uint32_t(sound.size()), wanted, &read, &bytes));
        // Cut to the bytes that were reported, so the comparison finds a wrong byte count as well
        // as wrong sound.
        sound.resize(bytes);
        expect(!source->isMade || sound == zelk::test::soundBytes({}, first, read), "wrong sound");

        const auto gyroscope = as<IZelkClipGyroscope>(*clip);
        expect(gyroscope->GetSampleCount(&count));
        // A clip without motion data ends here, since a random start below 0 samples can't be
        // chosen.
        if (count == 0) return;
        const uint32_t start = below(count);
        // At most 100 samples, and none past the end: with 250 samples and a start at 200, 50 are
        // left.
        count = std::min(count - start, 100u);
        std::vector<float> values(size_t{3} * count);
        expect(gyroscope->ReadSamples(start, count, values.data(), &read));
        // Each sample has three values in a row, so value 7 is axis 1 of sample start + 2. Only
        // the made clip has known values.
        for (uint32_t i = 0; source->isMade && i < values.size(); ++i) {
            expect(values[i] == zelk::test::motionValue({}, start + i / 3, i % 3), "wrong motion data");
        }
    }

    void changeClip()
    {
        const auto clip = clips.pick();
        if (!clip) return;
        constexpr const char* keys[] = {"reel_name", "scene", "safe_area", "anamorphic", "anamorphic_enable",
            "rotation", "viewing_gamma", "tone_curve_contrast", "post_3dlut_sidecar_data", "camera_type", "none"};
        const auto settings = as<IZelkClipProcessingAttributes>(**clip);
        const auto set = [&](ZelkClipAttribute attribute, const Value& value) {
            // The value may have the wrong type or range for the attribute, so refusals are
            // allowed here. The point is that the call returns one of these while other threads
            // use the same clip.
            expect(settings->SetClipAttribute(attribute, value), {S_OK, S_FALSE, E_INVALIDARG, E_FAIL});
        };
        set(oneOf(clipAttributes), someValue());
        const Text key(oneOf(keys));
        Value value;
        expect((*clip)->SetMetadata(key, someValue()), {S_OK, S_FALSE, E_INVALIDARG, E_FAIL});
        expect((*clip)->GetMetadata(key, &value), {S_OK, E_INVALIDARG});
        // One call in four goes on to set a whole cube of size 2, with 8 x 3 = 24 floats. Random
        // values alone would hardly ever make a LUT that fits together.
        if (!oneIn(4)) return;
        set(ZelkClipAttributeSidecarLutName, Value("cube"));
        set(ZelkClipAttributeSidecarLutTitle, Value("cube"));
        set(ZelkClipAttributeSidecarLutSize, Value(uint16_t{2}));
        set(ZelkClipAttributeSidecarLutData, Value(std::vector<float>(24, 0.5f)));
        set(ZelkClipAttributeLutMode, Value("Sidecar"));
    }

    void changeSidecar()
    {
        const auto clip = clips.pick();
        // Several clips may share one file path, so saving and reloading can meet between threads.
        if (clip) clip->origin->succeeds(oneIn(2) ? (*clip)->SaveSidecarFile() : (*clip)->ReloadSidecarFile());
    }

    void exportClip()
    {
        const auto picked = clips.pick();
        if (!picked || !oneIn(4)) return;
        const auto& [clip, source] = *picked;
        // Chooses a range inside the clip: with 8 frames and first = 5, the count is 1 to 3. The
        // counter in the file name keeps exports of different threads apart.
        const uint32_t first = below(source->frameCount), count = 1 + below(source->frameCount - first);
        Fate& fate = newFate(*source);
        fate.exportPath = folder / ("export" + std::to_string(exportCount++) + ".zelk");
        fate.lacksMemory = as<IZelkCodec>(*clip) == codecs[1];
        // The look may come from another clip, so an export also has to cope with settings cloned
        // elsewhere.
        const Look& look = oneOf(oneOf(looks));
        Owned<IZelkJob> job;
        const HRESULT result = clip->CreateTrimJob(Text(fate.exportPath), first, count,
            oneIn(2) ? look.clip.get() : nullptr, oneIn(2) ? look.frame.get() : nullptr, into(job));
        // Creating the export may already fail for lack of memory. The fate then stays
        // unsubmitted, and the destructor still checks that no file was left.
        if (fate.lacksMemory && result == E_FAIL) return;
        if (source->succeeds(result, E_INVALIDARG)) start(std::move(job), fate);
    }

    // Frames

    // Reads the first two frames more often, so that many pictures are made more than once.
    void readFrame()
    {
        const auto clip = clips.pick();
        if (!clip) return;
        Fate& fate = newFate(*clip->origin);
        // Three reads in four choose frame 0 or 1. The number is also kept for the callback, which
        // looks it up among the dropped frames.
        fate.frame = below(oneIn(4) ? clip->origin->frameCount : 2);
        Owned<IZelkJob> job;
        if (fate.source->succeeds((*clip)->CreateReadJob(fate.frame, into(job)), E_INVALIDARG)) {
            start(std::move(job), fate);
        }
    }

    void askFrame()
    {
        const auto picked = frames.pick();
        if (!picked) return;
        const auto& [frame, source] = *picked;
        uint32_t width = 0, height = 0;
        CFStringRef text = nullptr;
        Value value, low, high;
        std::array<uint32_t, 20> isos;
        source->succeeds(frame->GetTimecode(&text), E_UNEXPECTED);
        takeText(text);
        source->succeeds(as<IZelkFrameSizes>(*frame)->GetProcessedResolution(&width, &height));
        const auto settings = as<IZelkFrameProcessingAttributes>(*frame);
        expect(settings->GetFrameAttribute(oneOf(frameAttributes), &value), {S_OK, E_INVALIDARG, E_UNEXPECTED});
        expect(settings->GetFrameAttributeRange(oneOf(frameAttributes), &low, &high, nullptr), {S_OK, E_INVALIDARG});
        // Here `width` only serves as the room in the array, from 0 to 19.
        expect(settings->GetIsoList(isos.data(), &(width = below(isos.size())), nullptr));
        Owned<IZelkMetadataIterator> metadata;
        expect(frame->GetMetadataIterator(into(metadata)));
        zelk::test::readMetadata(metadata.release());
    }

    void changeFrame()
    {
        const auto frame = frames.pick();
        if (!frame) return;
        constexpr const char* keys[] = {"iso", "exposure", "aperture", "white_balance_tint", "analog_gain", "none"};
        // These settings come from lists of valid ones and must be accepted, while the random
        // values below may be refused. Only the shared pool is used, so frames that are meant for
        // known pictures keep their settings.
        expect((*frame)->SetResolutionScale(oneOf(scales)));
        expect((*frame)->SetResourceFormat(oneOf(formats).format));
        expect(as<IZelkFrameProcessingAttributes>(**frame)->SetFrameAttribute(oneOf(frameAttributes), someValue()),
            {S_OK, E_INVALIDARG, E_FAIL});
        expect((*frame)->SetMetadata(Text(oneOf(keys)), someValue()), {S_OK, E_INVALIDARG, E_FAIL});
    }

    // Uses the settings that the clip and the frame have at the moment.
    void developFrame()
    {
        const auto frame = frames.pick();
        if (!frame) return;
        Owned<IZelkJob> job;
        if (frame->origin->succeeds((*frame)->CreateDecodeAndProcessJob(nullptr, nullptr, into(job)))) {
            // This fate gets no place for a hash: other threads may change the clip or the frame
            // at any time, so there is no earlier picture to compare with.
            start(std::move(job), newFate(*frame->origin));
        }
    }

    // Chooses a picture that must always be the same, and notes where its hash is.
    const Look& choosePicture(IZelkFrame& frame, Fate& fate)
    {
        // The distance between the addresses is the index of the clip. It is valid only for intact
        // clips, which come first and are the ones with looks and known pictures.
        const size_t clip = size_t(fate.source - sources.data());
        const size_t scale = below(std::size(scales)), format = below(std::size(formats)), look = below(lookCount);
        // The scale and the format are kept in the frame, so no other thread may use the frame
        // until the job exists. Otherwise the hash would be compared in the wrong place.
        expect(frame.SetResolutionScale(scales[scale]));
        expect(frame.SetResourceFormat(formats[format].format));
        expect(frame.GetFrameIndex(&fate.frame));
        const size_t size = fate.frame * std::size(scales) + scale;
        // Counts frame, scale, format and look like digits. Frame 1, scale 2, format 3 and look 1
        // give 1 x 8 + 2 = 10, then (10 x 9 + 3) x 4 + 1 = 373. The last place for frame 7 is
        // 2303.
        fate.hash = &knownPictures[clip][(size * std::size(formats) + format) * lookCount + look];
        return looks[clip][look];
    }

    void developKnownFrame()
    {
        // Taken and not picked, so that no other thread can change its scale or format. Frames of
        // damaged clips are dropped here, as their pictures aren't known.
        const auto frame = freshFrames.take();
        if (!frame || !frame->origin->isIntact) return;
        Fate& fate = newFate(*frame->origin);
        const Look& look = choosePicture(**frame, fate);
        Owned<IZelkJob> job;
        expect((*frame)->CreateDecodeAndProcessJob(look.clip.get(), look.frame.get(), into(job)));
        start(std::move(job), fate);
    }

    // Makes such a picture in buffers of the caller.
    void developByHand()
    {
        const auto picked = clips.pick();
        if (!picked || !picked->origin->isIntact) return;
        const auto& [clip, source] = *picked;
        uint32_t size = 0;
        expect(as<IZelkClipEx>(*clip)->GetRawFrameBufferSize(0, &size));
        // The buffer goes into the round's list, since the frame may use it after this function
        // has returned. The pointer stays valid when the vector grows, because only the owning
        // pointers move.
        void* const bitstream = [&] {
            const std::lock_guard lock(mutex);
            return frameBuffers.emplace_back(makeBuffer(size)).get();
        }();
        const auto frame = awaitFrame(*clip, newFate(*source), bitstream, size);
        Fate& fate = newFate(*source);
        const Look& look = choosePicture(*frame, fate);

        const auto decoder = as<IZelkManualDecoderCpu>(*as<IZelkCodec>(*clip));
        expect(decoder->GetDecodeStateSize(&size));
        const Buffer state = makeBuffer(size);
        // The state has to be filled first: the sizes of the two buffers below are read from it.
        expect(decoder->FillDecodeState(frame.get(), look.clip.get(), look.frame.get(), state.get(), size));
        expect(decoder->GetDecodedBufferSize(state.get(), &size));
        const Buffer decoded = makeBuffer(size);
        expect(decoder->GetProcessedBufferSize(state.get(), &size));
        const Buffer processed = makeBuffer(size);
        Owned<IZelkPost3DLut> lut;
        void* cube = nullptr;
        expect(look.clip->GetPost3DLut(into(lut)));
        // Without a LUT in the look the cube stays null. The LUT object is held until both jobs
        // have ended, so its data remain valid.
        if (lut) expect(lut->GetResourceCpu(&cube));
        Owned<IZelkJob> job;
        expect(decoder->CreateDecodeJob(state.get(), bitstream, decoded.get(), into(job)));
        // Waits for the decoding to end before the processing starts, since that reads the decoded
        // buffer. Both waits also keep the local buffers alive for as long as the jobs need them.
        await(std::move(job), newFate(*source));
        expect(decoder->CreateProcessJob(state.get(), decoded.get(), processed.get(), cube, into(job)));
        // Uses the fate with the hash, so this picture has to equal the one that the codec makes
        // by itself with the same settings.
        await(std::move(job), fate);
    }

    void lookAtPicture()
    {
        // Checks a picture some time after its job has ended. If anything had written to its
        // buffer since, a known hash would no longer match.
        if (const auto picture = pictures.take()) checkPicture(**picture, picture->origin->hash);
    }

    // Codecs

    void preparePipeline()
    {
        Owned<IZelkPipelineDeviceIterator> devices;
        Owned<IZelkPipelineDevice> device;
        expect(factory->CreatePipelineDeviceIterator(ZelkPipelineCpu, 0, into(devices)));
        expect(devices->CreateDevice(into(device)));
        // Preparing has nothing to do with a clip; the first source only fills the place.
        Fate& fate = newFate(sources[0]);
        IZelkCodec& codec = *oneOf(codecs);
        expect(codec.SetCallback(this));
        const HRESULT result = oneIn(2) ? codec.PreparePipelineForDevice(device.get(), &fate)
                                        : codec.PreparePipeline(ZelkPipelineCpu, nullptr, nullptr, &fate);
        expect(result, {S_OK, S_FALSE});
        // S_FALSE isn't counted as a submission, so the destructor demands that no callback comes
        // for it.
        if (result == S_OK) ++fate.submitted;
    }

    // Releases the codec while its jobs are still running.
    void useAnotherCodec()
    {
        if (!oneIn(8)) return;
        Owned<IZelkCodec> codec;
        Owned<IZelkClip> clip;
        expect(Owned<IZelkFactory>(CreateCorvantineRawFactoryInstance())->CreateCodec(into(codec)));
        const auto configuration = as<IZelkConfiguration>(*codec);
        // From 0 to 19 threads, so the setting 0 is tried too.
        expect(configuration->SetCpuThreadCount(below(20)));
        expect(configuration->SetPerFrameTimeline(oneIn(2)));
        expect(configuration->SetAnamorphicFromMetadata(oneIn(2)));
        expect(codec->SetCallback(this));
        const Source& source = oneOf(sources);
        if (!source.succeeds(codec->OpenClip(Text(source.path), into(clip)))) return;
        // Once a clip has been opened, the pipeline can't be changed any more.
        expect(configuration->SetPipeline(ZelkPipelineCpu, nullptr, nullptr), {E_FAIL});
        for (uint32_t count = below(20); count != 0; --count) {
            Owned<IZelkJob> job;
            if (clip->CreateReadJob(0, into(job)) == S_OK) start(std::move(job), newFate(source));
        }
        // Changes the order of release. Without this the clip goes first, since locals are
        // destroyed in reverse; with it the codec reference goes while the clip is still held.
        if (oneIn(2)) codec.reset();
    }

    void askNonsense()
    {
        // The largest 64-bit number. Added to a start of 1 it wraps to 0, so a range check that
        // only compares the sum would let it through.
        constexpr uint64_t far = ~uint64_t{0};
        IZelkCodec& codec = *oneOf(codecs);
        Owned<IZelkClip> noClip;
        Owned<IZelkJob> noJob;
        uint32_t number = 0, count = 0;
        expect(codec.QueryInterface(IZelkClip::id, into(noClip)), {E_NOINTERFACE});
        expect(codec.OpenClip(Text("/nowhere.zelk"), into(noClip)), {E_FAIL});
        expect(codec.OpenClip(nullptr, into(noClip)), {E_INVALIDARG});
        expect(codec.PreparePipelineForDevice(nullptr, nullptr), {E_POINTER});
        const auto decoder = as<IZelkManualDecoderCpu>(codec);
        expect(decoder->CreateProcessJob(nullptr, nullptr, nullptr, nullptr, nullptr), {E_POINTER});
        if (const auto frame = frames.pick()) {
            expect((*frame)->SetResourceFormat({}), {E_INVALIDARG});
            expect((*frame)->CreateDecodeAndProcessJob(nullptr, nullptr, nullptr), {E_POINTER});
            expect((*frame)->GetMetadata(Text("none"), nullptr), {E_POINTER});
            // Offers a buffer of 4 bytes, which has to be refused as too small before anything is
            // written.
            expect(decoder->FillDecodeState(frame->object.get(), nullptr, nullptr, &number, 4), {E_INVALIDARG});
        }
        const auto clip = clips.pick();
        if (!clip) return;
        uint8_t byte = 0;
        float value = 0;
        expect((*clip)->GetWidth(nullptr), {E_POINTER});
        expect((*clip)->SetMetadata(nullptr, nullptr), {E_INVALIDARG});
        expect((*clip)->CreateReadJob(far, into(noJob)), {E_INVALIDARG});
        expect((*clip)->CreateTrimJob(Text("/nowhere"), 1, far, nullptr, nullptr, into(noJob)), {E_INVALIDARG});
        expect(as<IZelkClipEx>(**clip)->GetRawFrameBufferSize(far, &number), {E_FAIL});
        expect(as<IZelkClipEx>(**clip)->CreateReadJobIntoBuffer(0, &byte, 0, into(noJob)), {E_INVALIDARG});
        clip->origin->succeeds(as<IZelkClipResolutions>(**clip)->GetResolution(~0u, &number, nullptr));
        // Reading sound past the end succeeds with nothing read, while the motion data below
        // refuse such a start.
        expect(as<IZelkClipAudio>(**clip)->ReadAudioSamples(far, &byte, 1, ~0u, &number, &count));
        expect(number == 0 && count == 0, "sound after the end");
        expect(as<IZelkClipAccelerometer>(**clip)->ReadSamples(far, ~0u, &value, &number), {E_INVALIDARG});
    }

    // Workers draw from this list with equal chances, so repeated entries are weights: reading a
    // frame has 4 chances in 27. Operations that need a clip or frame return at once while their
    // pool is empty.
    static constexpr void (Round::*operations[])() = {&Round::openClip, &Round::openClip, &Round::cloneClip,
        &Round::askClip, &Round::listenToClip, &Round::changeClip, &Round::changeSidecar, &Round::exportClip,
        &Round::readFrame, &Round::readFrame, &Round::readFrame, &Round::readFrame, &Round::askFrame,
        &Round::changeFrame, &Round::developFrame, &Round::developFrame, &Round::developKnownFrame,
        &Round::developKnownFrame, &Round::developKnownFrame, &Round::developByHand, &Round::lookAtPicture,
        &Round::lookAtPicture, &Round::lookAtPicture, &Round::useJob, &Round::preparePipeline, &Round::useAnotherCodec,
        &Round::askNonsense};

    const std::vector<Source>& sources; // the intact ones first
    KnownPictures& knownPictures;
    const std::filesystem::path folder;
    // The count starts at 1 for the round itself, and the destructor waits until it is back there.
    std::atomic<uint32_t> references = 1, exportCount = 0;
    // Declared before the codecs and the pools, so it is destroyed after them.
    UnreliableMemory memory;

    std::mutex mutex; // guards the next two
    std::deque<Fate> fates;
    std::vector<Buffer> frameBuffers; // frames may use them until the end of the round

    Owned<IZelkFactory> factory{CreateCorvantineRawFactoryInstance()};
    std::array<Owned<IZelkCodec>, 2> codecs;
    std::vector<std::array<Look, lookCount>> looks; // of each intact clip
    Pool<IZelkClip, const Source> clips;
    Pool<IZelkFrame, const Source> frames;      // any thread may use these
    Pool<IZelkFrame, const Source> freshFrames; // only one thread uses each of these
    Pool<IZelkJob, Fate> jobs;
    Pool<IZelkProcessedImage, Fate> pictures;
};

size_t memoryInUse()
{
#if defined __SANITIZE_ADDRESS__ || defined __SANITIZE_THREAD__
    return __sanitizer_get_current_allocated_bytes();
#else
    // Adds the blocks in use on the heap and those that were mapped on their own, since large
    // buffers are counted only in the second.
    const auto memory = mallinfo2();
    return memory.uordblks + memory.hblkhd;
#endif
}

ptrdiff_t entriesOf(const char* folder)
{
    // Opening the folder may itself take a descriptor. It is counted the same way before and
    // after, so the comparison still holds.
    return std::distance(std::filesystem::directory_iterator(folder), {});
}

std::vector<Source> makeIntactClips(const std::filesystem::path& folder)
{
    using namespace zelk::test;
    std::vector<Source> sources;
    for (const char* name : {"variant0.zelk", "variant1.zelk", "variant2.zelk", "variant3.zelk"}) {
        // Works on copies, since the rounds write and remove sidecars next to the clips.
        std::filesystem::copy(std::filesystem::path(ZELK_TEST_DATA) / name, folder / name);
        sources.push_back({.path = folder / name});
    }
    // Made from scratch, so its sound and motion data can be computed and compared. It has six
    // frames in two parts, and frame 3 is dropped to test the result for missing frames.
    const Source made{.path = folder / "made.zelk", .frameCount = 6, .droppedFrames = {3}, .isMade = true};
    ClipSettings settings{.frames = made.frameCount, .width = 192, .height = 128, .parts = 2};
    settings.droppedFrames = made.droppedFrames;
    settings.frame = [](uint32_t frame) {
        return encodeFrame({.width = 192, .height = 128}, movingScene(float(frame)));
    };
    writeClip(made.path, settings);
    sources.push_back(made);
    return sources;
}

} // namespace

int main(int argumentCount, char** arguments)
{
    const double seconds = argumentCount > 1 ? std::atof(arguments[1]) : 10;
    // Without a seed a random one is chosen. It is printed below, so that a run can be started
    // again with the same dice.
    seed = argumentCount > 2 ? uint32_t(std::atoll(arguments[2])) : std::random_device()();
    std::printf("soak %g %u\n", seconds, seed);

    const zelk::test::TemporaryFolder folder;
    std::vector<Source> sources = makeIntactClips(folder / "");
    // Sized before the damaged clips are added, so it has one entry for each intact clip. The
    // hashes last for the whole run, and pictures are compared across rounds too.
    KnownPictures knownPictures(sources.size());
    std::vector<zelk::test::Bytes> clips;
    // Keeps the intact files in memory as the material from which each round makes new damaged
    // ones.
    for (const Source& source : sources) clips.push_back(zelk::test::readFile(source.path));
    for (const char* name : {"damaged1", "damaged2", "damaged3", "damaged4"}) {
        sources.push_back({.path = folder / (std::string(name) + ".zelk"), .isIntact = false});
    }

    // Counted before the library has done anything, so whatever is above these numbers after a
    // round was left over by it.
    const auto threads = entriesOf("/proc/self/task"), files = entriesOf("/proc/self/fd");
    const auto start = Clock::now(), end = start + std::chrono::duration_cast<Clock::duration>(seconds * 1s);
    auto nextReport = start;
    size_t firstMemory = 0;
    for (; Clock::now() < end; ++roundNumber) {
        // The main thread takes the first seed of the round, and the workers the eight that
        // follow.
        dice.seed(seed + roundNumber * (threadCount + 1));
        for (const Source& source : sources) {
            const std::string sidecar = source.path.substr(0, source.path.rfind('.')) + ".sidecar";
            // A sidecar saved in an earlier round would change the settings of the clip, and with
            // them the known pictures.
            std::filesystem::remove(sidecar);
            if (source.isIntact) continue;
            zelk::test::writeFile(source.path, zelk::test::damageFile(oneOf(clips), dice()));
            // Half of the damaged clips get a sidecar with values of the wrong type and broken
            // syntax, which leads to the parse callbacks.
            if (oneIn(2)) std::ofstream(sidecar) << "{\"scene\": 5, \"tone_curve_contrast\": \"x\", \"iso\": {]";
        }
        // The round is a temporary, so its destructor with all its checks runs before the next
        // line.
        Round(sources, knownPictures, folder / "").run(std::min(end, Clock::now() + roundTime));
        // Threads may take a moment to disappear after their last work, so this waits. Descriptors
        // are expected to be closed at once.
        waitUntil([&] { return entriesOf("/proc/self/task") <= threads; }, "threads stay behind");
        expect(entriesOf("/proc/self/fd") == files, "files stay open");

        constexpr size_t cacheRoom = 12'000'000; // caches fill up at first
        const size_t memory = memoryInUse();
        // The level after the first round is the base, since the library has set itself up by
        // then. Later rounds may exceed it by 12 MB at most.
        if (firstMemory == 0) firstMemory = memory;
        expect(memory < firstMemory + cacheRoom, "memory grows");
        if (Clock::now() < nextReport) continue;
        nextReport += 10s;
        const std::chrono::duration<double> passed = Clock::now() - start;
        std::printf("%3.0f s: %u jobs, %.2f MB in use\n", passed.count(), jobCount.load(), double(memory) / 1e6);
        std::fflush(stdout);
    }
    return EXIT_SUCCESS;
}
