// Runs graphs of small tasks on a fixed number of worker threads. One executor runs many graphs at once, the oldest
// first. It takes all memory before a graph starts, so that a graph that has started always completes.

#pragma once

#include "platform/thread.h"

#include <cstddef>
#include <cstdint>
#include <list>
#include <utility>
#include <vector>

namespace zelk {

// The executor calls `run` once for each of `count` indices from `first` on. Free workers make these calls at the same
// time.
struct Tasks {
    void (*run)(void* context, uint32_t index); // must not throw
    void* context;
    uint32_t first = 0;
    uint32_t count = 1; // at least 1
};

// Holds tasks and their order. A graph may be run again. It must not change or be destroyed while it runs.
class TaskGraph {
public:
    using Node = uint32_t; // when several nodes are ready, the one that was added first goes first
    Node add(Tasks tasks);
    void addDependency(Node before, Node after);
    void clear(); // keeps the memory for the next use

private:
    friend class TaskExecutor;
    static constexpr uint32_t noEdge = ~0u;
    struct Edge {
        Node after;
        uint32_t next; // next edge that leaves the same node
    };
    struct NodeState {
        Tasks tasks;
        uint32_t firstEdge = noEdge;
        uint32_t dependencies = 0;
        uint32_t waitingFor = 0, started = 0, finished = 0; // during a run
    };

    void begin();
    void makeReady(Node node);
    std::pair<Node, uint32_t> takeTask(); // the node and the index
    void finishTask(Node node);

    std::vector<NodeState> nodes;
    std::vector<Edge> edges;
    std::vector<Node> ready; // a heap of the nodes that have tasks to start
    size_t unfinishedNodes = 0;
};

class TaskExecutor {
public:
    explicit TaskExecutor(uint32_t workerCount); // starts them all, or throws
    ~TaskExecutor() { waitUntilIdle(); }

    // Starts the graph and returns. When it throws, it has started nothing. After the last task, a worker calls
    // `completion`, which may change, rerun or destroy the graph. The executor is idle once all these calls have
    // returned.
    void run(TaskGraph& graph, void (*completion)(void* context), void* context);
    void waitUntilIdle();

private:
    struct Run {
        TaskGraph& graph;
        void (*completion)(void* context);
        void* context;
    };
    std::list<Run>::iterator oldestWithWork();
    bool hasWork() { return oldestWithWork() != runs.end(); }
    void runOneTask(WorkerThread::Lock& lock);

    std::mutex mutex; // guards the runs and the progress of their graphs
    std::condition_variable workReady, idle;
    std::list<Run> runs;   // the oldest first
    size_t unreported = 0; // runs whose completion call has not returned
    std::list<WorkerThread> workers;
};

} // namespace zelk
