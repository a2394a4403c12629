// The codec's read thread reads the frame with the clip's mutex locked.

#include "api/clip/read_job.h"

#include "api/clip/frame.h"
#include "api/codec.h"

#include <limits>
#include <new>

namespace zelk {
namespace {

// Holds a reference to the clip, but only a view of the caller's buffer, which must therefore stay
// valid while the job reads into it.
class ZelkReadJob final : public ZelkQueuedJob {
public:
    ZelkReadJob(ZelkClip& clip, uint64_t frameIndex, std::span<uint8_t> buffer, IZelkCallback* callback)
        : ZelkQueuedJob(clip.codec(), callback, clip.codec().readQueue(), Abortable::BetweenSteps),
          clip(&clip),
          frameIndex(frameIndex),
          callerBuffer(buffer)
    {
    }

private:
    HRESULT runStep() override;
    void complete(HRESULT result) override;
    HRESULT readFrame();

    const Ref<ZelkClip> clip;
    const uint64_t frameIndex;
    const std::span<uint8_t> callerBuffer;
    Ref<ZelkFrame> frame;
};

HRESULT ZelkReadJob::runStep()
{
    try {
        return readFrame();
    } catch (const std::bad_alloc&) {
        return E_OUTOFMEMORY;
    } catch (const FrameDropped&) {
        return E_UNEXPECTED;
    }
}

HRESULT ZelkReadJob::readFrame()
{
    // One session covers both the size query and the read. Both also pass the same header flag, so
    // the buffer is measured for the data that it gets.
    ZelkClip::Session reader(*clip);
    std::shared_ptr<uint8_t> memory;
    std::span<uint8_t> buffer = callerBuffer;
    if (buffer.empty()) {
        const uint64_t size = frameBufferSize(reader->getFrameSampleInfo(frameIndex, convertedFrameHeader).byteCount);
        // The codec takes a 32-bit size, and the cast below would cut off a larger one.
        if (size > std::numeric_limits<uint32_t>::max()) return E_FAIL;
        memory = clip->codec().makeFrameMemory(uint32_t(size));
        if (!memory) return E_OUTOFMEMORY;
        buffer = {memory.get(), size};
    }
    ZelkMetadataPerFrameRecord record = defaultFrameMetadata;
    const ZelkFrameRead read = reader->readFrame(frameIndex, &record, buffer, convertedFrameHeader);
    // A buffer that is larger than the header must have room left after the frame. One that is no
    // larger than the header skips this test.
    if (buffer.size() > frameHeaderSize && buffer.size() < read.usedSize + roomAfterFrame) return E_FAIL;
    frame = Ref<ZelkFrame>::take(new ZelkFrame(*clip, read.sample.frame, record, buffer, std::move(memory)));
    return S_OK;
}

void ZelkReadJob::complete(HRESULT result)
{
    // Other failures reach the callback as E_FAIL. The frame is null unless the read got to its
    // end.
    const bool isDocumented = result == S_OK || result == E_UNEXPECTED || result == E_OUTOFMEMORY;
    callback->ReadComplete(this, isDocumented ? result : E_FAIL, frame.get());
    // The job gives up its reference here, so a callback that wants to keep the frame needs one of
    // its own.
    frame = nullptr;
}

} // namespace

HRESULT createReadJob(ZelkClip& clip, uint64_t frame, std::span<uint8_t> buffer, IZelkJob** job)
{
    return clip.codec().createJob(
        job, [&](IZelkCallback* callback) { return new ZelkReadJob(clip, frame, buffer, callback); });
}

} // namespace zelk
