// How many threads the process has. The system takes a moment to clear away one that has been joined.

#pragma once

#include <filesystem>
#include <string>
#include <thread>
#include <unistd.h>

inline size_t threadCount()
{
    return size_t(std::distance(std::filesystem::directory_iterator("/proc/self/task"), {}));
}

// To compare later counts with: a sanitizer adds a thread of its own with the first one.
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
