// Frame numbers from the command line.

#pragma once

#include "helpers.h"

#include <charconv>

// Turns an argument into a number and tests a range of frames against the clip; both throw an
// exception whose text is meant for the user.
inline uint64_t toNumber(const std::string& text)
{
    uint64_t number = 0;
    const char* const end = text.data() + text.size();
    const auto [stop, error] = std::from_chars(text.data(), end, number);
    // "12x" stops before the end; an empty text, "-1" and a number beyond 64 bits give an error.
    if (error != std::errc() || stop != end) throw std::runtime_error("Not a frame number or count: " + text);
    return number;
}

inline void checkRange(IZelkClip& clip, uint64_t first, uint64_t count)
{
    uint64_t frames = 0;
    check(clip.GetFrameCount(&frames), "GetFrameCount");
    // Subtracting avoids a sum that could wrap round. With 100 frames, first 98 and count 3 fail
    // because 3 > 2.
    if (count == 0 || first >= frames || count > frames - first) {
        throw std::runtime_error("No such range: the clip has " + std::to_string(frames) + " frames, counted from 0");
    }
}
