// The threads that work for a codec.

#pragma once

#include <memory>
#include <semaphore>
#include <thread>
#include <utility>

namespace zelk {

class ZelkCodec;

// Whether the current thread was started for this codec.
bool isCodecThread(const ZelkCodec& codec);

// Makes the current thread one of the codec's. The name is for debuggers and holds 15 characters at most.
void enterCodecThread(const ZelkCodec& codec, const char* name);

// Runs `work(stop)` on a new thread, where `stop` is the thread's std::stop_token. Returns when the thread is one of
// the codec's: from then on it holds the library, in place of a caller that may be on his way out himself.
template <class Work>
std::jthread startCodecThread(const ZelkCodec& codec, const char* name, Work work)
{
    const auto entered = std::make_shared<std::binary_semaphore>(0); // shared, as either thread may leave first
    std::jthread thread([&codec, name, entered, work = std::move(work)](std::stop_token stop) mutable {
        enterCodecThread(codec, name);
        entered->release();
        work(std::move(stop));
    });
    entered->acquire();
    return thread;
}

} // namespace zelk
