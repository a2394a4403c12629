// The threads that work for a codec.

#pragma once

#include <future>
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
    std::promise<void> entered;
    const std::future<void> hasEntered = entered.get_future();
    std::jthread thread(
        [&codec, name, work = std::move(work), entered = std::move(entered)](std::stop_token stop) mutable {
            enterCodecThread(codec, name);
            entered.set_value();
            work(std::move(stop));
        });
    hasEntered.wait();
    return thread;
}

} // namespace zelk
