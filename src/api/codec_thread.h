// The threads that work for a codec.

#pragma once

#include <thread>
#include <utility>

namespace zelk {

class ZelkCodec;

// Whether the current thread was started for this codec.
bool isCodecThread(const ZelkCodec& codec);

// Makes the current thread one of the codec's. The name is for debuggers and holds 15 characters at most.
void enterCodecThread(const ZelkCodec& codec, const char* name);

// Runs `work(stop)` on a new thread, where `stop` is the thread's std::stop_token.
template <class Work>
std::jthread startCodecThread(const ZelkCodec& codec, const char* name, Work work)
{
    return std::jthread([&codec, name, work = std::move(work)](std::stop_token stop) mutable {
        enterCodecThread(codec, name);
        work(std::move(stop));
    });
}

} // namespace zelk
