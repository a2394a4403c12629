/*
 * Builds sample descriptions for the writer by laying out the fixed part of an entry field by
 * field, at the offsets where the header's accessors read them back. The builders share entryStart
 * for the first 16 bytes and setEntry to store the result. Sound has two paths: simple formats at
 * modest rates get an entry of version 1, with a "wave" atom where the byte order needs one, and
 * the rest get version 2. Timed metadata gets no entry bytes here, just its keys.
 */
#include "container/qtmovie/sample_description.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace CVNQTMovie {
namespace {

// The bytes must not outnumber the entry, because the copy doesn't check. Fewer bytes leave the
// tail zero: a sound entry of version 1 fills 52 of the 72.
template <size_t entrySize>
void setEntry(std::array<uint8_t, entrySize>& entry, const Bytes& bytes)
{
    std::ranges::copy(bytes, entry.begin());
}

// Every entry starts with its size, its format, six zeros and the index of the only data reference.
Bytes entryStart(uint32_t size, uint32_t format)
{
    return joinBytes(size, format, uint32_t(0), uint16_t(0), uint16_t(1));
}

// Returns the code that an entry of version 1 has for a format, or 0 when it can't name the format.
uint32_t simpleSoundFormat(uint32_t format, bool littleEndian, uint32_t bitsPerSample)
{
    if (format == floatPcm && bitsPerSample == 32) return code("fl32");
    if (format == floatPcm && bitsPerSample == 64) return code("fl64");
    if (format == signedPcm && bitsPerSample == 32) return code("in32");
    if (format == signedPcm && bitsPerSample == 24) return code("in24");
    // Only 16-bit integers have a code for each byte order, so they need no "wave" atom. Signed
    // 8-bit sound, unsigned sound and codecs fall through to 0.
    if (format == signedPcm && bitsPerSample == 16) return littleEndian ? code("sowt") : code("twos");
    return 0;
}

// This atom repeats the format and tells the byte order. Readers take sound without it for big-endian.
ExtensionAtom waveExtension(uint32_t format, bool littleEndian)
{
    return {code("wave"),
        joinBytes(makeAtom(code("frma"), format), makeAtom(code("enda"), uint16_t(littleEndian)), makeAtom(0))};
}

} // namespace

SampleDescription makeVideoSampleDescription(uint32_t format, uint32_t width, uint32_t height, uint32_t timeScale)
{
    constexpr uint32_t resolution = 72 << 16;
    VideoDescription video{.width = width, .height = height};
    // The fields must add up to the 86 bytes of the entry: 16 from entryStart, 34 up to the frame
    // count, 34 zeros and the final -1, which means that there is no colour table.
    setEntry(
        video.entry, joinBytes(entryStart(uint32_t(video.entry.size()), format), Bytes(16), uint16_t(width),
                         uint16_t(height), resolution, resolution, uint32_t(0), uint16_t(1), Bytes(34), int16_t(-1)));
    return {.timeScale = timeScale, .media = video};
}

SampleDescription makeSoundSampleDescription(
    uint32_t format, bool littleEndian, uint32_t bitsPerSample, uint32_t channels, uint32_t sampleRate)
{
    constexpr uint32_t largestRateVersion1 = 0xFFFF; // stored as 16.16
    const uint32_t bytesPerFrame = bitsPerSample / 8 * channels;
    SoundDescription sound{
        .channels = channels, .sampleRate = sampleRate, .bitsPerSample = bitsPerSample, .littleEndian = littleEndian};
    // One unit of time is one frame of sound.
    SampleDescription description{.timeScale = sampleRate};

    const uint32_t simpleFormat = simpleSoundFormat(format, littleEndian, bitsPerSample);
    // The rate must fit the upper half of a 16.16 number: 48000 does, but 96000 would lose its top
    // bits in the shift and so takes version 2.
    if (simpleFormat != 0 && channels <= 2 && sampleRate <= largestRateVersion1) {
        sound.entryVersion = 1;
        // The older field for the sample size stays at 16 whatever the real size is. The numbers
        // after the rate carry the real one: 24-bit stereo has 3 bytes per sample and 6 per frame.
        setEntry(sound.entry, joinBytes(entryStart(soundEntrySizes[1], simpleFormat), uint16_t(1), uint16_t(0),
                                  uint32_t(0), uint16_t(channels), uint16_t(16), int16_t(-1), uint16_t(0),
                                  sampleRate << 16, uint32_t(1), bitsPerSample / 8, bytesPerFrame, uint32_t(2)));
        if (format == floatPcm || (littleEndian && bitsPerSample > 16))
            description.extensions.push_back(waveExtension(simpleFormat, littleEndian));
    } else {
        using Flags = SoundFlags;
        constexpr std::pair<uint32_t, uint32_t> pcmFlags[] = {{signedPcm, Flags::Signed | Flags::Packed},
            {unsignedPcm, Flags::Packed}, {floatPcm, Flags::Float | Flags::Packed}};
        const auto pcm = std::ranges::find(pcmFlags, format, &std::pair<uint32_t, uint32_t>::first);
        const bool isPcm = pcm != std::end(pcmFlags);
        // Little-endian floats get 1 | 8 = 9, big-endian signed integers 4 | 8 | 2 = 14. A codec
        // isn't in the list, so it keeps its own format code and gets a bit depth of 0.
        const uint32_t flags = (isPcm ? pcm->second : 0) | (littleEndian ? 0 : Flags::BigEndian);
        sound.entryVersion = 2;
        setEntry(
            sound.entry, joinBytes(entryStart(soundEntrySizes[2], isPcm ? signedPcm : format), uint16_t(2), uint16_t(0),
                             uint32_t(0), uint16_t(3), uint16_t(16), int16_t(-2), uint16_t(0), uint32_t(0x10000),
                             soundEntrySizes[2], std::bit_cast<uint64_t>(double(sampleRate)), channels,
                             uint32_t(0x7F000000), isPcm ? bitsPerSample : 0, flags, bytesPerFrame, uint32_t(1)));
    }
    description.media = sound;
    return description;
}

SampleDescription makeTimecodeSampleDescription(
    uint32_t displayWidth, uint32_t timeScale, uint32_t frameDuration, bool dropFrame)
{
    constexpr uint32_t isDropFrame = 1, is24HourMaximum = 2;
    TimecodeDescription timecode{.displayWidth = displayWidth};
    // Rounds up, so that 30000 / 1001 counts as 30 frames and not 29. A frame duration of 0 gives
    // 0 instead of a division by zero.
    const uint32_t framesPerSecond =
        frameDuration == 0 ? 0 : timeScale / frameDuration + (timeScale % frameDuration != 0);
    setEntry(timecode.entry, joinBytes(entryStart(uint32_t(timecode.entry.size()), code("tmcd")), uint32_t(0),
                                 is24HourMaximum | (dropFrame ? isDropFrame : 0), timeScale, frameDuration,
                                 uint8_t(framesPerSecond), uint8_t(0)));
    return {.timeScale = timeScale, .media = timecode};
}

SampleDescription makeTimedMetadataSampleDescription(std::vector<MetadataKeyDescriptor> keys, uint32_t timeScale)
{
    return {.timeScale = timeScale, .media = TimedMetadataDescription{.keys = std::move(keys)}};
}

} // namespace CVNQTMovie
