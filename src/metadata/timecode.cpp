#include "metadata/timecode.h"

#include <algorithm>
#include <array>
#include <cstdio>

namespace zelk {
namespace {

// Drop frame leaves out this many frame numbers at the start of each minute, except every tenth one.
uint32_t skippedNumbers(uint32_t rate, bool dropFrame)
{
    if (!dropFrame) return 0;
    return rate == 30 ? 2 : rate == 60 ? 4 : 0;
}

struct Timecode {
    uint64_t hours, minutes, seconds, frames;
};

uint64_t countFrames(const Timecode& timecode, uint32_t rate, uint32_t skipped)
{
    const uint64_t minutes = timecode.hours * 60 + timecode.minutes;
    return (minutes * 60 + timecode.seconds) * rate + timecode.frames - skipped * (minutes - minutes / 10);
}

Timecode frameToTimecode(uint64_t frame, uint32_t rate, bool dropFrame)
{
    if (rate == 0) return {}; // as in a damaged clip
    if (const uint64_t skipped = skippedNumbers(rate, dropFrame)) {
        const uint64_t perMinute = rate * 60 - skipped;
        const uint64_t perTenMinutes = rate * 600 - 9 * skipped;
        const uint64_t rest = frame % perTenMinutes;
        frame += 9 * skipped * (frame / perTenMinutes) + skipped * ((std::max(rest, skipped) - skipped) / perMinute);
    }
    const uint64_t seconds = frame / rate;
    return {seconds / 3600 % 24, seconds / 60 % 60, seconds % 60, frame % rate};
}

} // namespace

uint64_t framesPerDay(uint32_t rate, bool dropFrame)
{
    return countFrames({24, 0, 0, 0}, rate, skippedNumbers(rate, dropFrame));
}

std::string frameToTimecodeText(uint64_t frame, uint32_t rate, bool dropFrame)
{
    const auto [hours, minutes, seconds, frames] = frameToTimecode(frame, rate, dropFrame);
    std::array<char, 32> text;
    const int length = std::snprintf(text.data(), text.size(), "%02u:%02u:%02u%c%02u", unsigned(hours),
        unsigned(minutes), unsigned(seconds), dropFrame ? ';' : ':', unsigned(frames));
    return {text.data(), size_t(length)};
}

std::optional<uint64_t> timecodeTextToFrame(std::string_view text, uint32_t rate, bool dropFrame)
{
    constexpr size_t shortest = 11, framesStart = 9;
    // Only rates above 100 have frames of three digits.
    if (text.size() != shortest && (text.size() != shortest + 1 || text[framesStart] == '0')) return {};

    std::array<uint64_t, 4> fields{};
    for (size_t i = 0; i < text.size(); ++i) {
        if (i < framesStart && i % 3 == 2) {
            if (text[i] != ':' && text[i] != ';' && text[i] != '.') return {};
        } else {
            if (text[i] < '0' || text[i] > '9') return {};
            uint64_t& field = fields[i / 3];
            field = field * 10 + uint64_t(text[i] - '0');
        }
    }
    const auto [hours, minutes, seconds, frames] = fields;
    const uint32_t skipped = skippedNumbers(rate, dropFrame);
    if (hours >= 24 || minutes >= 60 || seconds >= 60 || frames >= rate) return {};
    if (seconds == 0 && minutes % 10 != 0 && frames < skipped) return {};
    return countFrames({hours, minutes, seconds, frames}, rate, skipped);
}

uint32_t timecodeToFrame(PackedTimecode timecode, uint32_t rate)
{
    // The bits above the tens of each field are flags of the format.
    const auto field = [&](int shift, uint32_t tensMask) -> uint64_t {
        return (timecode >> shift & 15) + 10 * (timecode >> (shift + 4) & tensMask);
    };
    const bool dropFrame = timecode >> 31;
    return uint32_t(countFrames(
        {field(24, 3) % 24, field(16, 7), field(8, 7), field(0, 7)}, rate, skippedNumbers(rate, dropFrame)));
}

} // namespace zelk
