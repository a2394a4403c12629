// Graphs of small tasks on a fixed number of worker threads. One executor serves many graphs at once, the
// oldest first.
// Tasks are plain functions with what they work on: running a graph again allocates nothing new.

#pragma once

#include <cstdint>
#include <memory>

namespace zelk {

class TaskScope;

struct Task {
    void (*run)(TaskScope& scope, void* context, uint32_t index); // must not throw
    void* context;
    uint32_t index = 0;
};

// Handed to a running task: adds tasks to its node. What depends on the node waits for them as well.
class TaskScope {
public:
    virtual void spawn(Task task) = 0;

protected:
    ~TaskScope() = default;
};

// Tasks and their order. It may be run again, and must not change or go away while it runs.
class TaskGraph {
public:
    TaskGraph();
    ~TaskGraph();

    using Node = uint32_t;
    Node add(Task task);
    void addDependency(Node before, Node after);
    void clear(); // keeps the memory for the next use

private:
    friend class TaskExecutor;
    struct State;
    std::unique_ptr<State> state;
};

class TaskExecutor {
public:
    explicit TaskExecutor(uint32_t workerCount);
    ~TaskExecutor(); // waits until idle; its threads are gone afterwards

    // Starts the graph and returns, or throws and has started nothing. The completion call comes on a worker after the
    // last task, and may change, rerun or destroy the graph. The executor is idle once all completion calls have
    // returned.
    void run(TaskGraph& graph, void (*completion)(void* context), void* context);
    void waitUntilIdle();

private:
    friend class TaskGraph;
    struct State;
    std::unique_ptr<State> state;
};

} // namespace zelk
