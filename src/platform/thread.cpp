// Starting, naming and stopping threads.

#include "platform/thread.h"

#include <pthread.h>

namespace zelk {
namespace {

thread_local const void* ownerOfThread = nullptr;

// A destructor that is still due on a thread keeps the library mapped until the thread has left it, even when the
// caller closes the library meanwhile.
struct Departure {
    ~Departure() { ownerOfThread = nullptr; }
};

} // namespace

bool isThreadOf(const void* owner)
{
    return ownerOfThread == owner;
}

std::thread startThread(const void* owner, const char* name, std::function<void()> work)
{
    struct Entry {
        std::mutex mutex;
        std::condition_variable changed;
        bool entered = false;
    } entry;
    std::thread thread([owner, name, &entry, work = std::move(work)] {
        [[maybe_unused]] thread_local const Departure departure;
        ownerOfThread = owner;
        pthread_setname_np(pthread_self(), name);
        {
            const std::lock_guard lock(entry.mutex);
            entry.entered = true;
            entry.changed.notify_one();
        }
        work();
    });
    std::unique_lock lock(entry.mutex);
    entry.changed.wait(lock, [&] { return entry.entered; });
    return thread;
}

WorkerThread::WorkerThread(const void* owner, const char* name, std::mutex& mutex, std::condition_variable& changed,
    std::function<bool()> hasWork, std::function<void(Lock&)> serve)
    : mutex(mutex), changed(changed)
{
    thread = startThread(owner, name, [this, hasWork = std::move(hasWork), serve = std::move(serve)] {
        Lock lock(this->mutex);
        while (true) {
            while (hasWork()) serve(lock);
            if (stopping) return;
            this->changed.wait(lock);
        }
    });
}

void WorkerThread::stop()
{
    if (!thread.joinable()) return;
    {
        const std::lock_guard lock(mutex);
        stopping = true;
    }
    changed.notify_all();
    thread.join();
}

} // namespace zelk
