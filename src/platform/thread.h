// The library's threads: each has a name, knows whom it works for, and keeps the library mapped until it has left it.

#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>

namespace zelk {

// Whether the current thread was started for this owner.
bool isThreadOf(const void* owner);

// Runs the work on a new thread, or throws. The name is for debuggers and holds 15 characters at most. Returns when the
// thread holds the library, in place of a caller that may be on his way out himself.
std::thread startThread(const void* owner, const char* name, std::function<void()> work);

// A thread that sleeps on a condition until there is work, and serves it. Both functions are called with the mutex
// locked; `serve` may unlock it meanwhile and must not throw.
class WorkerThread {
public:
    using Lock = std::unique_lock<std::mutex>;
    WorkerThread(const void* owner, const char* name, std::mutex& mutex, std::condition_variable& changed,
        std::function<bool()> hasWork, std::function<void(Lock&)> serve);
    ~WorkerThread() { stop(); }

    // Returns when there is no work left and the thread has ended.
    void stop();

private:
    std::mutex& mutex;
    std::condition_variable& changed;
    bool stopping = false; // under the mutex
    std::thread thread;
};

} // namespace zelk
