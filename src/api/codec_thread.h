// The threads that work for a codec.

#pragma once

#include <functional>
#include <thread>

namespace zelk {

class ZelkCodec;

// The name is for debuggers and holds 15 characters at most.
std::thread startCodecThread(const ZelkCodec& codec, const char* name, std::function<void()> work);

// Whether the current thread was started for this codec.
bool isCodecThread(const ZelkCodec& codec);

} // namespace zelk
