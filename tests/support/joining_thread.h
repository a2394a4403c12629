// A thread that is waited for at the end of its scope; libc++ 16 has no std::jthread.

#pragma once

#include <thread>

struct JoiningThread : std::thread {
    using std::thread::thread;
    JoiningThread(JoiningThread&&) = default;
    ~JoiningThread()
    {
        if (joinable()) join();
    }
};
