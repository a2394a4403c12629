// One mutex is enough for all workers: a task is a tile or a band of rows, and takes far longer than a worker needs to
// fetch it.

#include "platform/task_graph.h"

#include <algorithm>

namespace zelk {

TaskGraph::Node TaskGraph::add(Tasks tasks)
{
    nodes.push_back({tasks});
    return Node(nodes.size() - 1);
}

void TaskGraph::addDependency(Node before, Node after)
{
    // The edges of a node form a linked list through indices, with the newest in front. A
    // dependency that is added twice is counted twice and later also taken off twice.
    edges.push_back({after, nodes[before].firstEdge});
    nodes[before].firstEdge = uint32_t(edges.size() - 1);
    ++nodes[after].dependencies;
}

void TaskGraph::clear()
{
    nodes.clear();
    edges.clear();
}

void TaskGraph::begin()
{
    if (nodes.empty()) add({[](void*, uint32_t) {}, nullptr}); // so that an empty graph also completes on a worker
    ready.clear();
    // A node becomes ready once per run, so makeReady() never has to allocate, and can't fail,
    // after this.
    ready.reserve(nodes.size());
    unfinishedNodes = nodes.size();
    for (Node node = 0; node < nodes.size(); ++node) {
        NodeState& state = nodes[node];
        state.waitingFor = state.dependencies;
        state.started = state.finished = 0;
        if (state.waitingFor == 0) makeReady(node);
    }
}

void TaskGraph::makeReady(Node node)
{
    ready.push_back(node);
    // With std::greater the lowest node, which was added first, is at the front of the heap.
    std::push_heap(ready.begin(), ready.end(), std::greater());
}

std::pair<TaskGraph::Node, uint32_t> TaskGraph::takeTask()
{
    const Node node = ready.front();
    NodeState& state = nodes[node];
    const uint32_t index = state.tasks.first + state.started;
    // A node stays at the front until its last index is handed out, so several workers can share
    // it. With first = 10 and count = 3 they get 10, 11 and 12.
    if (++state.started == state.tasks.count) {
        std::pop_heap(ready.begin(), ready.end(), std::greater());
        ready.pop_back();
    }
    return {node, index};
}

void TaskGraph::finishTask(Node node)
{
    NodeState& state = nodes[node];
    // Only the worker that finishes the last index goes on to release the nodes that wait for this
    // one.
    if (++state.finished < state.tasks.count) return;
    --unfinishedNodes;
    for (uint32_t edge = state.firstEdge; edge != noEdge; edge = edges[edge].next) {
        if (--nodes[edges[edge].after].waitingFor == 0) makeReady(edges[edge].after);
    }
}

TaskExecutor::TaskExecutor(uint32_t workerCount)
{
    for (uint32_t i = 0; i < workerCount; ++i) {
        workers.emplace_back(
            this, "zelk-worker", mutex, workReady, [this] { return hasWork(); },
            [this](WorkerThread::Lock& lock) { runOneTask(lock); });
    }
}

void TaskExecutor::run(TaskGraph& graph, void (*completion)(void*), void* context)
{
    // No worker knows the graph yet, so this needs no lock. It and push_back() may throw, and both
    // come before anything is counted or woken.
    graph.begin();
    const std::lock_guard lock(mutex);
    runs.push_back({graph, completion, context});
    ++unreported;
    workReady.notify_all();
}

void TaskExecutor::waitUntilIdle()
{
    std::unique_lock lock(mutex);
    idle.wait(lock, [this] { return unreported == 0; });
}

std::list<TaskExecutor::Run>::iterator TaskExecutor::oldestWithWork()
{
    return std::find_if(runs.begin(), runs.end(), [](const Run& run) { return !run.graph.ready.empty(); });
}

void TaskExecutor::runOneTask(WorkerThread::Lock& lock)
{
    const auto run = oldestWithWork();
    // Copies the entry, since the completion is called after the entry has been erased.
    const auto [graph, completion, context] = *run;
    const auto [node, index] = graph.takeTask();
    const Tasks& tasks = graph.nodes[node].tasks;
    if (hasWork()) workReady.notify_one(); // it will wake the next one in turn
    lock.unlock();
    tasks.run(tasks.context, index);
    // Other workers may have changed the list meanwhile, but `run` is still valid: this unfinished
    // task kept its graph from completing.
    lock.lock();
    graph.finishTask(node);
    if (graph.unfinishedNodes != 0) return;

    // The entry goes first because the completion may destroy the graph. The call is made without
    // the lock, so that it can start another run.
    runs.erase(run);
    lock.unlock();
    completion(context);
    lock.lock();
    if (--unreported == 0) idle.notify_all();
}

} // namespace zelk
