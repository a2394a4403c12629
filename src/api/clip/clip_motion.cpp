/*
 * Answers questions about a clip's motion samples and copies them into the caller's buffer with a
 * fixed number of floats each. Rate and count come from the clip, while the samples are read
 * through a session that holds the clip's mutex. A stream is a member of its clip and keeps a
 * plain reference to it.
 */
#include "api/clip/clip_motion.h"

#include "api/clip/clip.h"

#include <algorithm>
#include <vector>

namespace zelk {
namespace {

constexpr uint32_t axisCount = 3;
constexpr uint32_t combinedAxisCount = 4;

} // namespace

template <class Interface>
ZelkClipMotionStream<Interface>::ZelkClipMotionStream(ZelkClip& clip, std::optional<ZelkMotionDataKind> kind)
    : TearOff<Interface>(static_cast<IZelkClip&>(clip)), clip(clip), kind(kind)
{
}

template <class Interface>
HRESULT ZelkClipMotionStream<Interface>::GetSampleRate(float* rate)
{
    return give(float(clip.motionStreamInfo(kind).sampleRate), rate);
}

template <class Interface>
HRESULT ZelkClipMotionStream<Interface>::GetSampleCount(uint32_t* count)
{
    return give(clip.motionStreamInfo(kind).sampleCount, count);
}

template <class Interface>
HRESULT ZelkClipMotionStream<Interface>::GetAxisCount(uint32_t* count)
{
    return give(kind ? axisCount : combinedAxisCount, count);
}

// A count of 0 asks for all samples.
template <class Interface>
HRESULT ZelkClipMotionStream<Interface>::ReadSamples(
    uint64_t firstSample, uint32_t count, float* values, uint32_t* samplesRead)
{
    if (!values || !samplesRead) return E_POINTER;
    const uint32_t stored = clip.motionStreamInfo(kind).sampleCount;
    if (count == 0) count = stored;
    // The first test keeps the subtraction from wrapping and makes the later cast to uint32_t
    // lossless. With 1000 stored samples, a count of 0 becomes 1000, which fits only when
    // firstSample is 0.
    if (firstSample >= stored || count > stored - firstSample) return E_INVALIDARG;
    if (!kind) return E_NOTIMPL;

    *samplesRead = 0; // stays 0 when the samples can't be read
    guarded([&] {
        // The mutex isn't recursive, so nothing in this block may open another session on the same
        // clip.
        const ZelkClip::Session reader(clip);
        const size_t floatCount = reader->motionDataFloatsPerSample(*kind);
        std::vector<float> samples(floatCount * count);
        const uint32_t read = reader->readMotionDataSamples(*kind, uint32_t(firstSample), count, samples);
        for (size_t sample = 0; sample < read; ++sample) {
            float* const value = values + sample * axisCount;
            // Zeros stand in for axes that the track lacks. With two floats stored per sample,
            // sample 1 is read from offset 2 and written at offset 3 as two values and a 0; with
            // four stored, the fourth is dropped.
            std::fill_n(value, axisCount, 0.0f);
            std::copy_n(samples.data() + sample * floatCount, std::min<size_t>(floatCount, axisCount), value);
        }
        *samplesRead = read;
        return S_OK;
    });
    return S_OK;
}

// The member functions are defined in this source, so each interface needs its instantiation here
// to link.
template class ZelkClipMotionStream<IZelkClipGyroscope>;
template class ZelkClipMotionStream<IZelkClipAccelerometer>;
template class ZelkClipMotionStream<IZelkClipMotionCombined>;

} // namespace zelk
