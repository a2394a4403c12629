// A thread that joins in its destructor. We can't use std::jthread, since libc++ 16 doesn't have it.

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
