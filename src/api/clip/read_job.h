// Reads one frame of a clip and hands it to the caller.

#pragma once

#include "corvantine_raw_api.h"

#include <span>

namespace zelk {

class ZelkClip;

// Without a buffer the frame gets one of its own.
HRESULT createReadJob(ZelkClip& clip, uint64_t frame, std::span<uint8_t> buffer, IZelkJob** job);

} // namespace zelk
