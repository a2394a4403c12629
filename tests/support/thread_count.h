// Counts the threads of the process. After a thread has been joined, the system takes a moment to remove it.

#pragma once

#include <chrono>
#include <cstddef>
#include <filesystem>
#include <iterator>
#include <string>
#include <thread>
#include <unistd.h>

inline size_t threadCount()
{
    return size_t(std::distance(std::filesystem::directory_iterator("/proc/self/task"), {}));
}

// Returns a count to compare later ones with. A sanitizer adds a thread of its own along with the first one, so this
// starts one before it counts.
inline size_t threadCountAtRest()
{
    pid_t first = 0;
    std::thread([&] { first = gettid(); }).join();
    while (std::filesystem::exists("/proc/self/task/" + std::to_string(first))) std::this_thread::yield();
    return threadCount();
}

inline size_t threadCountOnce(size_t expected)
{
    for (int pauses = 0; pauses < 500 && threadCount() != expected; ++pauses) {
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    return threadCount();
}
