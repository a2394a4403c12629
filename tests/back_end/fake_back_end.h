// Tests control and watch the fake back-end through its exported variable "fakeBackEnd".

#pragma once

#include <atomic>

struct FakeBackEnd {
    std::atomic<bool> canInitialise = true;
    std::atomic<int> pipelines = 0, mostPipelines = 0; // now, and the most at one time
};
