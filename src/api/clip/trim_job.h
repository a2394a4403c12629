// Exports a range of frames into a new clip, with the settings and the 3D LUT that were in force.

#pragma once

#include "api/clip/clip.h"
#include "api/jobs/job_queue.h"
#include "container/movie_writer.h"

#include <memory>
#include <optional>
#include <string>

namespace zelk {

class PipelineContext;

class ZelkTrimJob final : public ZelkQueuedJob, private ZelkMovieWriterAllocator {
public:
    struct Range {
        uint64_t first;
        uint64_t end;
    };

    // Without settings, the new clip gets those of the clip and of each frame.
    ZelkTrimJob(ZelkClip& clip, IZelkCallback* callback, const std::string& path, Range range,
        std::optional<ClipProcessingBlock> clipSettings,
        const std::optional<ZelkMetadataPerFrameRecord>& frameSettings);

private:
    struct FreeScratch {
        PipelineContext* context;
        void operator()(uint8_t* buffer) const;
    };
    struct ShownFrame {
        ZelkFrameSample sample; // has no bytes before the first frame that was recorded
        uint64_t end;
    };
    struct FrameRate {
        uint64_t frames;
        uint64_t seconds;

        // This calculates in whole numbers, so that a fractional rate loses no sample.
        __uint128_t sampleAt(__uint128_t frame, uint32_t sampleRate) const
        {
            return frame * sampleRate * seconds / frames;
        }
    };
    using ScratchBuffer = std::unique_ptr<uint8_t[], FreeScratch>;
    struct SampleBuffer {
        ScratchBuffer bytes;
        uint64_t size = 0;
        uint32_t sampleCount = 0;
    };

    HRESULT runStep() override;
    void complete(HRESULT result) override;
    void drop() override;

    void openOutput();
    void copyMetadata();
    ShownFrame frameShownAt(ZelkMovieReader& reader, uint64_t frame) const;
    HRESULT copyFrame();
    void copyMotionData();
    FrameRate clipRate() const { return {uint64_t(source.partCount) * source.videoTimeScale, source.frameDuration}; }
    uint64_t audioSampleAt(uint64_t frame) const;
    bool readSound(uint64_t firstSample, uint64_t endSample, SampleBuffer& sound);
    ScratchBuffer allocateBuffer(uint64_t size);

    void* allocate(uint64_t minimumSize, uint64_t requestedSize, uint64_t& grantedSize) override;
    void reallocate(uint64_t newSize, void*& buffer, uint64_t& size) override;
    void deallocate(void* buffer) override;
    void releaseVideoSample(uint64_t userData) override;
    void releaseAudioSample(uint64_t userData) override;

    const Ref<ZelkClip> clip;
    const std::optional<ClipProcessingBlock> clipSettings;
    const std::optional<ZelkMetadataPerFrameRecord> frameSettings;
    const std::string path; // absolute, since the working directory may change
    const Range range;
    const ZelkMovieInfo& source;
    const bool copiesAudio;
    std::optional<uint64_t> currentFrame; // none before the file is open
    std::optional<FrameRate> sensorRate;  // of the first exported frame that has one
    bool hasFrame = false;
    std::unique_ptr<ZelkMovieWriter> writer; // until the job ends
};

HRESULT createTrimJob(ZelkClip& clip, const std::string& path, uint64_t firstFrame, uint64_t frameCount,
    IZelkClipProcessingAttributes* clipAttributes, IZelkFrameProcessingAttributes* frameAttributes, IZelkJob** job);

} // namespace zelk
