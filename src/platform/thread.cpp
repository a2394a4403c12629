/*
 * Starts named threads, records whom each one works for, and lets a thread make one last call as
 * it ends. Detached threads and workers both go through runThread(), which sets the mark, does the
 * work and then makes the call left by endThreadWith(). A worker serves under a mutex it shares
 * with its owner, until stop() or such a last call ends it.
 */
#include "platform/thread.h"

#include <future>
#include <pthread.h>
#include <utility>

namespace zelk {
namespace {

// The marks of a thread form a chain from the innermost outwards, so they must end in the reverse
// order of their making.
thread_local const WorkFor* innermostWork = nullptr;

// Holds what the current thread calls last. The system keeps the library mapped until the destructor of this
// thread-local object has run, so the caller may close the library while the thread is still ending.
std::function<void()>& lastCall()
{
    thread_local std::function<void()> call;
    return call;
}

template <class Work>
void runThread(const void* owner, const char* name, Work&& work)
{
    const std::function<void()>& last = lastCall();
    // Outlives the last call, so isThreadOf() still holds during it.
    const WorkFor mark(owner);
    pthread_setname_np(pthread_self(), name);
    work();
    if (last) last();
}

} // namespace

WorkFor::WorkFor(const void* owner) : owner(owner), outer(innermostWork)
{
    innermostWork = this;
}

WorkFor::~WorkFor()
{
    innermostWork = outer;
}

bool isThreadOf(const void* owner)
{
    const WorkFor* work = innermostWork;
    while (work && work->owner != owner) work = work->outer;
    return work;
}

void endThreadWith(std::function<void()> call)
{
    lastCall() = std::move(call);
}

void startDetachedThread(const void* owner, const char* name, std::function<void()> work)
{
    std::promise<void> entered;
    const std::future<void> hasEntered = entered.get_future();
    std::thread([=, work = std::move(work), entered = std::move(entered)]() mutable {
        runThread(owner, name, [&] {
            entered.set_value();
            work();
        });
    }).detach();
    // Returns only once the new thread carries its mark and name.
    hasEntered.wait();
}

WorkerThread::WorkerThread(const void* owner, const char* name, std::mutex& mutex, std::condition_variable& changed,
    std::function<bool()> hasWork, std::function<void(Lock&)> serve)
    : mutex(mutex), changed(changed)
{
    thread = std::thread([=, this, hasWork = std::move(hasWork), serve = std::move(serve)] {
        runThread(owner, name, [&] {
            Lock lock(this->mutex);
            while (true) {
                while (hasWork()) serve(lock);
                // Checked only when no work is left, so a stopped worker first finishes what there
                // is. Returning frees the lock before the last call is made.
                if (stopping || lastCall()) return;
                this->changed.wait(lock);
            }
        });
    });
}

void WorkerThread::stop()
{
    if (!thread.joinable()) return;
    // A thread can't join itself.
    if (thread.get_id() == std::this_thread::get_id()) return thread.detach(); // this is its last call
    {
        // Under the lock, the flag can't change between the worker's check and its wait, which
        // would lose the wake-up.
        const std::lock_guard lock(mutex);
        stopping = true;
    }
    changed.notify_all();
    thread.join();
}

} // namespace zelk
