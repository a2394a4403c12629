// What a test can tell the fake back-end and learn from it: its exported variable "fakeBackEnd".

#pragma once

#include <atomic>

struct FakeBackEnd {
    std::atomic<bool> canInitialise = true;
    std::atomic<int> pipelines = 0, mostPipelines = 0; // at one time
};
