// The library's threads: each has a name, knows whom it works for, and keeps the library mapped until it has left it.

#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>

namespace zelk {

// While it lives, the current thread counts as one of the owner's.
class WorkFor {
public:
    explicit WorkFor(const void* owner);
    ~WorkFor();

private:
    friend bool isThreadOf(const void* owner);
    const void* const owner;
    const WorkFor* const outer;
};

// Whether the current thread was started for this owner, or works for it at the moment.
bool isThreadOf(const void* owner);

// Ends the current thread, which was started here, with this call as soon as it has no work left. An owner that is
// released last by a thread of its own is destroyed in this way, as it can't join that thread.
void endThreadWith(std::function<void()> call);

// Runs the work on a new thread, or throws. The name is for debuggers and holds 15 characters at most. Returns once the
// new thread keeps the library loaded; the caller may then unload it.
void startDetachedThread(const void* owner, const char* name, std::function<void()> work);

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
