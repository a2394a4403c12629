// The task graph on oneTBB, the only file that knows it. TBB supplies the threads and the queues;
// the order of tasks is kept here, in counters that live as long as the graph.

#include "platform/task_graph.h"

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <numeric>
#include <tbb/concurrent_priority_queue.h>
#include <tbb/global_control.h>
#include <tbb/task_arena.h>
#include <thread>
#include <vector>

#ifdef ZELK_THREAD_SANITIZER
extern "C" void __tsan_acquire(void*);
extern "C" void __tsan_release(void*);
// What the library does among its own threads is not for the sanitizer to judge.
extern "C" __attribute__((visibility("default"))) const char* __tsan_default_suppressions()
{
    return "called_from_lib:libtbb.so\n";
}
#else
static void __tsan_acquire(void*) {}
static void __tsan_release(void*) {}
#endif

namespace zelk {
namespace {

using Counter = std::atomic_ref<uint32_t>;

// Adds one to the counter's users; what this thread did so far is seen by whoever counts down to 0.
void countUp(uint32_t& counter)
{
    ++Counter(counter);
}

// Whether this was the last count. Then everything that other threads did before theirs is seen here.
bool countDown(uint32_t& counter)
{
    __tsan_release(&counter);
    if (--Counter(counter) != 0) return false;
    __tsan_acquire(&counter);
    return true;
}

// Whether this thread has worked with TBB and not been forgotten since.
bool isThreadRemembered()
{
    return tbb::this_task_arena::current_thread_index() != tbb::task_arena::not_initialized;
}

// TBB ends its threads only when all those that it remembers have ended or, as here, asked to be forgotten. A caller's
// thread may outlive the executor, and even the library.
void forgetThisThread()
try {
    tbb::task_scheduler_handle scheduler{tbb::attach{}};
    tbb::finalize(scheduler, std::nothrow);
} catch (const std::bad_alloc&) {
    // The graph has started all the same.
}

} // namespace

struct TaskExecutor::State {
    explicit State(uint32_t workerCount) : arena(int(workerCount), 0) {}
    uint64_t beginGraph(); // gives it a number
    void endGraph();
    void runMostUrgent();

    // The arena alone would take tasks as they come: every frame in flight would be decoded before the first is
    // developed.
    struct Ready {
        std::pair<uint64_t, uint32_t> turn; // the graph's number and the node
        TaskGraph::State* graph;
        Task task;

        bool operator<(const Ready& other) const { return turn > other.turn; }
    };
    tbb::concurrent_priority_queue<Ready> ready;

    tbb::task_scheduler_handle scheduler{tbb::attach{}};
    tbb::global_control threads{tbb::global_control::max_allowed_parallelism, std::thread::hardware_concurrency() + 1};
    tbb::task_arena arena;
    std::mutex mutex;
    std::condition_variable idle;
    uint64_t begun = 0, running = 0; // graphs, under the mutex
};

uint64_t TaskExecutor::State::beginGraph()
{
    const std::lock_guard lock(mutex);
    ++running;
    return begun++;
}

void TaskExecutor::State::endGraph()
{
    const std::lock_guard lock(mutex);
    if (--running == 0) idle.notify_all();
}

struct TaskGraph::State {
    struct Edge {
        Node before, after;
    };

    std::vector<Task> tasks;
    std::vector<Edge> edges;

    // Made anew by each run.
    std::vector<uint32_t> firstSuccessor, successors; // those of node n: from firstSuccessor[n] to [n + 1]
    std::vector<uint32_t> waitingFor;                 // nodes that must end before this one starts
    std::vector<uint32_t> unfinished;                 // the node's own task and those it added
    std::vector<Node> roots;                          // nodes that wait for none
    uint32_t remaining = 0;                           // nodes, and one for the start itself
    TaskExecutor::State* executor = nullptr;
    uint64_t number = 0;
    void (*completion)(void*) = nullptr;
    void* completionContext = nullptr;

    void prepare();
    void start();
    void enqueue(Node node, Task task);
    void runTask(Node node, Task task);
    void finishOne();
};

void TaskGraph::State::prepare()
{
    const size_t count = tasks.size();
    firstSuccessor.assign(count + 1, 0);
    waitingFor.assign(count, 0);
    unfinished.assign(count, 1);
    for (const Edge& edge : edges) {
        ++firstSuccessor[edge.before];
        ++waitingFor[edge.after];
    }
    std::partial_sum(firstSuccessor.begin(), firstSuccessor.end(), firstSuccessor.begin());
    successors.resize(edges.size());
    for (const Edge& edge : edges) successors[--firstSuccessor[edge.before]] = edge.after;
    roots.clear();
    for (Node node = 0; node < count; ++node) {
        if (waitingFor[node] == 0) roots.push_back(node);
    }
    remaining = uint32_t(count) + 1;
}

// Runs on a worker, so that a graph that ends at once never completes on its caller's thread.
void TaskGraph::State::start()
{
    __tsan_acquire(&remaining);
    for (const Node node : roots) enqueue(node, tasks[node]);
    finishOne();
}

void TaskGraph::State::enqueue(Node node, Task task)
{
    __tsan_release(&unfinished[node]);
    TaskExecutor::State& owner = *executor;
    owner.ready.push({{number, node}, this, task});
    owner.arena.enqueue([&owner] { owner.runMostUrgent(); });
}

// Called once for each task that was made ready, though not always for that one.
void TaskExecutor::State::runMostUrgent()
{
    Ready next;
    if (ready.try_pop(next)) next.graph->runTask(next.turn.second, next.task);
}

void TaskGraph::State::runTask(Node node, Task task)
{
    struct Scope final : TaskScope {
        Scope(State& graph, Node node) : graph(graph), node(node) {}
        void spawn(Task task) override
        {
            countUp(graph.unfinished[node]);
            graph.enqueue(node, task);
        }
        State& graph;
        Node node;
    };

    __tsan_acquire(&unfinished[node]);
    Scope scope(*this, node);
    task.run(scope, task.context, task.index);
    if (!countDown(unfinished[node])) return;
    for (uint32_t i = firstSuccessor[node]; i < firstSuccessor[node + 1]; ++i) {
        const Node next = successors[i];
        if (countDown(waitingFor[next])) enqueue(next, tasks[next]);
    }
    finishOne();
}

void TaskGraph::State::finishOne()
{
    if (!countDown(remaining)) return;
    TaskExecutor::State& owner = *executor; // the completion call may end the graph
    completion(completionContext);
    owner.endGraph();
}

TaskGraph::TaskGraph() : state(std::make_unique<State>()) {}
TaskGraph::~TaskGraph() = default;

TaskGraph::Node TaskGraph::add(Task task)
{
    state->tasks.push_back(task);
    return static_cast<Node>(state->tasks.size() - 1);
}

void TaskGraph::addDependency(Node before, Node after)
{
    state->edges.push_back({before, after});
}

void TaskGraph::clear()
{
    state->tasks.clear();
    state->edges.clear();
}

TaskExecutor::TaskExecutor(uint32_t workerCount) : state(std::make_unique<State>(workerCount)) {}

TaskExecutor::~TaskExecutor()
{
    waitUntilIdle();
    state->arena.terminate();
    tbb::task_scheduler_handle scheduler = std::move(state->scheduler);
    state.reset();
    tbb::finalize(scheduler, std::nothrow);
}

void TaskExecutor::run(TaskGraph& graph, void (*completion)(void*), void* context)
{
    TaskGraph::State& started = *graph.state;
    started.prepare();
    started.executor = state.get();
    started.completion = completion;
    started.completionContext = context;
    const bool isCallersAffair = isThreadRemembered(); // who uses TBB himself
    __tsan_release(&started.remaining);
    started.number = state->beginGraph();
    try {
        state->arena.enqueue([&started] { started.start(); });
    } catch (...) {
        state->endGraph();
        throw;
    }
    if (!isCallersAffair) forgetThisThread();
}

void TaskExecutor::waitUntilIdle()
{
    std::unique_lock lock(state->mutex);
    state->idle.wait(lock, [&] { return state->running == 0; });
}

} // namespace zelk
