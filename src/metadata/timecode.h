// Converts between frame counts and SMPTE timecodes. Frames count from 00:00:00:00. Drop frame leaves some numbers out
// so that the timecode keeps up with the clock. It has an effect only at 30 and 60 frames a second.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace zelk {

std::string frameToTimecodeText(uint64_t frame, uint32_t rate, bool dropFrame);

// Returns nothing for a text that names no frame at this rate.
std::optional<uint64_t> timecodeTextToFrame(std::string_view text, uint32_t rate, bool dropFrame);

// Clips on several cards store their first timecode like this: hours, minutes, seconds and frames have two decimal
// digits each, of four bits, and bit 31 stands for drop frame.
using PackedTimecode = uint32_t;
uint32_t timecodeToFrame(PackedTimecode timecode, uint32_t rate);

// Returns the number of frames after which timecodes start again. It is 0 at rate 0.
uint64_t framesPerDay(uint32_t rate, bool dropFrame);

} // namespace zelk
