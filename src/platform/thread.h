// The library's threads. Each has a name and an owner, and keeps the library mapped until it has ended.

#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>

namespace zelk {

// The current thread counts as one of the owner's threads while this object lives.
class WorkFor {
public:
    explicit WorkFor(const void* owner);
    ~WorkFor();

private:
    friend bool isThreadOf(const void* owner);
    const void* const owner;
    const WorkFor* const outer;
};

// Returns whether the current thread was started for this owner, or works for it at the moment.
bool isThreadOf(const void* owner);

// Makes the current thread end with this call, as soon as it has no work left. The thread must be one of the library's.
// An owner needs this when its own thread drops the last reference: the destructor can't join the thread that it runs
// on.
void endThreadWith(std::function<void()> call);

// Runs the work on a new thread, or throws. The name is for debuggers and holds 15 characters at most. Returns once the
// new thread keeps the library loaded; the caller may then unload it.
void startDetachedThread(const void* owner, const char* name, std::function<void()> work);

// A thread that sleeps until there is work, and then does it. It calls both functions with the mutex locked. `serve`
// may unlock it meanwhile, and must not throw.
class WorkerThread {
public:
    using Lock = std::unique_lock<std::mutex>;
    WorkerThread(const void* owner, const char* name, std::mutex& mutex, std::condition_variable& changed,
        std::function<bool()> hasWork, std::function<void(Lock&)> serve);
    ~WorkerThread() { stop(); }

    // Waits until there is no work left and the thread has ended.
    void stop();

private:
    std::mutex& mutex;
    std::condition_variable& changed;
    bool stopping = false; // guarded by the mutex
    std::thread thread;
};

} // namespace zelk
