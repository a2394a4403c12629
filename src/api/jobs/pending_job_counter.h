// Counts a codec's jobs and preparations, so that threads can wait until there are none.

#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>

namespace zelk {

class PendingJobCounter {
public:
    void raise()
    {
        const std::lock_guard lock(mutex);
        ++count;
    }

    // Calls `alsoDo` before any waiting thread can continue, and returns its result.
    template <class Action>
    auto lower(Action&& alsoDo)
    {
        const std::lock_guard lock(mutex);
        --count;
        changed.notify_all();
        return alsoDo();
    }

    void waitForZero()
    {
        std::unique_lock lock(mutex);
        changed.wait(lock, [this] { return count == 0; });
    }

private:
    std::mutex mutex;
    std::condition_variable changed;
    uint32_t count = 0;
};

} // namespace zelk
