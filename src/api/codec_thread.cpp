// Marks threads with the codec that they work for.

#include "api/codec_thread.h"

#include <pthread.h>

namespace zelk {
namespace {

thread_local const ZelkCodec* codecOfThread = nullptr;

// A destructor that is still due on a thread keeps the library mapped until the thread has left it, even when the
// caller closes the library meanwhile.
struct Departure {
    ~Departure() { codecOfThread = nullptr; }
};

} // namespace

bool isCodecThread(const ZelkCodec& codec)
{
    return codecOfThread == &codec;
}

void enterCodecThread(const ZelkCodec& codec, const char* name)
{
    [[maybe_unused]] thread_local const Departure departure;
    codecOfThread = &codec;
    pthread_setname_np(pthread_self(), name);
}

} // namespace zelk
