// SMPTE timecodes as text and as stored by multicard clips. Frames count from 00:00:00:00. With drop frame, which
// has an effect at 30 and 60 frames a second only, some numbers are left out so that the text follows the clock.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace zelk {

std::string frameToTimecodeText(uint64_t frame, uint32_t rate, bool dropFrame);

// Nothing for a text that names no frame at this rate.
std::optional<uint64_t> timecodeTextToFrame(std::string_view text, uint32_t rate, bool dropFrame);

// Hours, minutes, seconds and frames as two decimal digits of four bits each; bit 31 is drop frame.
using PackedTimecode = uint32_t;
uint32_t timecodeToFrame(PackedTimecode timecode, uint32_t rate);

// The count after which timecodes start again; 0 at rate 0.
uint64_t framesPerDay(uint32_t rate, bool dropFrame);

} // namespace zelk
