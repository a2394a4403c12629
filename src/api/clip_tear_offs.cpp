// Sizes at each scale, and the samples of the motion sensors.

#include "api/clip_tear_offs.h"

#include "api/anamorphic.h"
#include "api/clip.h"
#include "api/resolution_scale.h"

#include <algorithm>

namespace zelk {

std::vector<Resolution> resolutionsOf(
    const ZelkFrameHeader& header, const FrameRectangle& cropRect, uint32_t anamorphicIndex)
{
    const BlockSize& block = blockSizePair(header);
    std::vector<Resolution> resolutions;
    for (uint32_t scale = 0; scale < resolutionScales.size(); ++scale) {
        const ScaledGeometry geometry = computeScaledGeometry(header, cropRect, scale);
        const BlockSize& scaled = MacroblockScaleTable[header.layoutVariant][geometry.scaleIndex].plane0;
        // Multiplies before it divides, as whole numbers would cut the ratio of the two blocks to
        // 0. With 8 scaled rows for 16 in the block, a height of 1080 becomes 1080 * 8 / 16 = 540.
        const uint32_t height = geometry.rectangle.height * scaled.rows / block.rows;
        resolutions.push_back({geometry.rectangle.width * scaled.columns / block.columns,
            anamorphicRatios[anamorphicIndex].squeezed(height)});
        if (geometry.scaleIndex == 3) break;
    }
    return resolutions;
}

HRESULT ZelkClipScaleInfo::GetBlockHeight(uint32_t scale, int32_t* rows)
{
    const uint32_t effective = effectiveScaleIndex(resolutionScaleToIndex(scale).index, header);
    return give(static_cast<int32_t>(MacroblockScaleTable[header.layoutVariant][effective].plane0.rows), rows);
}

HRESULT ZelkClipScaleInfo::GetEffectiveScale(uint32_t scale, uint32_t* effectiveScale)
{
    // The flip is split off before the index is mapped and put back afterwards, so the answer
    // keeps the flip that was asked for.
    const auto [index, flip] = resolutionScaleToIndex(scale);
    return give(indexToResolutionScale(effectiveScaleIndex(index, header), flip), effectiveScale);
}

bool resolveMotionRange(const MotionStreamInfo& info, uint64_t firstSample, uint32_t& count)
{
    if (count == 0) count = info.sampleCount;
    // Testing firstSample first keeps the subtraction from wrapping round. With 100 samples, start
    // 90 and count 10 pass, 90 and 11 fail; a count of 0 has become 100 and so passes only from
    // sample 0. An empty stream refuses every request.
    return firstSample < info.sampleCount && count <= info.sampleCount - firstSample;
}

template <class Interface, ZelkMotionDataKind kind>
ZelkClipMotionStream<Interface, kind>::ZelkClipMotionStream(ZelkClip& clip, const MotionStreamInfo& info)
    : MotionStream<Interface, motionAxisCount>(static_cast<IZelkClip&>(clip), info), clip(clip)
{
}

template <class Interface, ZelkMotionDataKind kind>
HRESULT ZelkClipMotionStream<Interface, kind>::ReadSamples(
    uint64_t firstSample, uint32_t count, float* values, uint32_t* samplesRead)
{
    if (!values || !samplesRead) return E_POINTER;
    if (!resolveMotionRange(this->info, firstSample, count)) return E_INVALIDARG;
    *samplesRead = 0;
    guarded([&] {
        const ZelkClip::Session reader(clip);
        const size_t stored = reader->motionDataFloatsPerSample(kind);
        std::vector<float> samples(stored * count);
        // The cast loses nothing, as the range check keeps firstSample below a 32-bit sample
        // count.
        const uint32_t read = reader->readMotionDataSamples(kind, static_cast<uint32_t>(firstSample), count, samples);
        // Samples lie `stored` floats apart in the track and motionAxisCount apart for the caller.
        // Missing axes become 0 and surplus ones are dropped: with 2 stored for 3 axes, sample 4
        // is read from float 8 and written to float 12, with 0 as its third value.
        for (size_t sample = 0; sample < read; ++sample) {
            float* const value = values + sample * motionAxisCount;
            std::fill_n(value, motionAxisCount, 0.0f);
            std::copy_n(samples.data() + sample * stored, std::min<size_t>(stored, motionAxisCount), value);
        }
        *samplesRead = read;
        return S_OK;
    });
    return S_OK;
}

template class ZelkClipMotionStream<IZelkClipGyroscope, ZelkMotionDataKind::Gyroscope>;
template class ZelkClipMotionStream<IZelkClipAccelerometer, ZelkMotionDataKind::Accelerometer>;

HRESULT ZelkClipMotionCombined::ReadSamples(uint64_t firstSample, uint32_t count, float* values, uint32_t* samplesRead)
{
    if (!values || !samplesRead) return E_POINTER;
    // A range that fits still gets E_NOTIMPL; E_INVALIDARG is kept for a bad range.
    return resolveMotionRange(info, firstSample, count) ? E_NOTIMPL : E_INVALIDARG;
}

} // namespace zelk
