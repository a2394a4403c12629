// Checks that tasks run in the order of their graph on any number of workers, and that the executor leaves no thread
// behind.

#include "platform/task_graph.h"
#include "thread_count.h"

#include <atomic>
#include <gtest/gtest.h>
#include <numeric>
#include <thread>
#include <vector>

namespace zelk {
namespace {

// Two groups of tasks write numbers, and a last task adds them up without any lock. The sum is only right when the
// graph keeps its order.
struct Diamond {
    static constexpr uint32_t width = 50;
    TaskGraph graph;
    // Each task writes only its own element, so the tasks of both groups need no lock among
    // themselves.
    std::vector<uint64_t> squares = std::vector<uint64_t>(width);
    uint64_t sum = 0;
    std::atomic<int>* completed = nullptr;

    void build()
    {
        // The graph is built anew in each round, but the squares stay and grow.
        graph.clear();
        const auto square = [](void* context, uint32_t i) {
            static_cast<Diamond*>(context)->squares[i] += uint64_t(i) * i;
        };
        // The last two numbers are the first index and the count: low covers 0 to 19 and high
        // covers 20 to 49.
        const auto low = graph.add({square, this, 0, 20}), high = graph.add({square, this, 20, width - 20});
        const auto gather = graph.add({[](void* context, uint32_t) {
                                           auto& self = *static_cast<Diamond*>(context);
                                           self.sum = std::accumulate(self.squares.begin(), self.squares.end(), 0ull);
                                       },
            this});
        // The sum may start only when both groups are done. Without either edge it could read
        // squares that are still being written.
        for (const auto half : {low, high}) graph.addDependency(half, gather);
    }
};

TEST(TaskGraph, ManyGraphsAtOnceKeepTheirOrder)
{
    TaskExecutor executor(8);
    std::atomic<int> completed = 0;
    std::vector<Diamond> diamonds(32);
    for (uint64_t round = 1; round <= 20; ++round) {
        for (Diamond& diamond : diamonds) {
            diamond.completed = &completed;
            diamond.build();
            executor.run(
                diamond.graph, [](void* context) { ++*static_cast<Diamond*>(context)->completed; }, &diamond);
        }
        // Only after this may the sums be read and the graphs be cleared for the next round.
        executor.waitUntilIdle();
        EXPECT_EQ(completed, 32 * int(round));
        // The squares of 0 to 49 add up to 49 * 50 * 99 / 6 = 40425. They are added again each
        // round, so round 2 gives 80850.
        for (const Diamond& diamond : diamonds) EXPECT_EQ(diamond.sum, round * 40425);
    }
}

TEST(TaskGraph, TheOldestGraphGoesFirst)
{
    struct Log {
        std::atomic<bool> allSubmitted = false;
        std::vector<uint32_t> tasks;
    } log;
    const auto note = [](void* context, uint32_t index) {
        auto& log = *static_cast<Log*>(context);
        // Holds the only worker in its first task until all three graphs have been submitted.
        // Otherwise the first graph might finish before there is anything to choose from.
        log.allSubmitted.wait(false);
        // Needs no lock because the executor has a single worker.
        log.tasks.push_back(index);
    };
    TaskExecutor executor(1);
    TaskGraph graphs[3];
    for (uint32_t i = 0; i < 3; ++i) {
        const auto first = graphs[i].add({note, &log, 10 * i});
        // The two later tasks become ready only when the first has run. By then the first tasks of
        // the other graphs are already waiting.
        for (const uint32_t later : {1, 2}) graphs[i].addDependency(first, graphs[i].add({note, &log, 10 * i + later}));
        executor.run(
            graphs[i], [](void*) {}, nullptr);
    }
    log.allSubmitted = true;
    log.allSubmitted.notify_all();
    executor.waitUntilIdle();
    // An executor that took tasks in the order in which they became ready would begin with 0, 10,
    // 20.
    EXPECT_EQ(log.tasks, (std::vector<uint32_t>{0, 1, 2, 10, 11, 12, 20, 21, 22}));
}

TEST(TaskGraph, AnEmptyGraphCompletesAndMayBeDestroyedByItsCompletion)
{
    TaskExecutor executor(2);
    // Static, so that the completion can reach it without a capture and stay convertible to a
    // plain function pointer.
    static std::atomic<int> destroyed;
    destroyed = 0;
    for (int i = 0; i < 100; ++i) {
        auto* graph = new TaskGraph;
        executor.run(
            *graph,
            [](void* context) {
                std::this_thread::sleep_for(std::chrono::milliseconds(1)); // waitUntilIdle must wait for this
                // After this the graph is gone, so the executor must not touch it once it has
                // called the completion.
                delete static_cast<TaskGraph*>(context);
                ++destroyed;
            },
            graph);
    }
    executor.waitUntilIdle();
    EXPECT_EQ(destroyed, 100);
}

TEST(TaskGraph, RunsAsManyWorkersAsAskedAndEndsThem)
{
    const size_t before = threadCountAtRest();
    const uint32_t all = std::thread::hardware_concurrency();
    for (const uint32_t workers : {1u, 3u, all}) {
        TaskExecutor executor(workers);
        struct Meeting {
            uint32_t expected;
            // inside counts the tasks running now, most is the highest count so far, and pauses is
            // shared by all tasks to limit the waiting.
            std::atomic<uint32_t> inside = 0, most = 0, pauses = 0;
        } meeting{workers};
        TaskGraph graph;
        const auto meet =
            graph.add({[](void* context, uint32_t) {
                           auto& meeting = *static_cast<Meeting*>(context);
                           const uint32_t now = ++meeting.inside;
                           // Raises the maximum without a lock. A failed exchange loads the
                           // current value into the local variable, and the loop ends if another
                           // task has stored one at least as high.
                           for (uint32_t most = meeting.most; now > most;) {
                               if (meeting.most.compare_exchange_weak(most, now)) break;
                           }
                           // Each task stays until enough others have come. The limit lets the
                           // test fail, and not hang, when there are too few workers: for 3
                           // workers it is about 3000 pauses of 10 ms, shared among them.
                           while (meeting.most < meeting.expected && meeting.pauses++ < 1000 * meeting.expected) {
                               std::this_thread::sleep_for(std::chrono::milliseconds(10));
                           }
                           --meeting.inside;
                       },
                &meeting, 0, 4 * all});
        // Let the other workers fall asleep before the graph needs them all.
        const auto pause = [](void*, uint32_t) { std::this_thread::sleep_for(std::chrono::milliseconds(50)); };
        // The many tasks become ready all at once when this single one ends, so the executor has
        // to wake every sleeping worker.
        graph.addDependency(graph.add({pause, nullptr}), meet);
        executor.run(
            graph, [](void*) {}, nullptr);
        executor.waitUntilIdle();
        // Equality also rules out too many workers, since four tasks per processor leave enough
        // work for extra ones to show.
        EXPECT_EQ(meeting.most, workers);
    }
    // Each executor was destroyed at the end of its round, so the count must return to where it
    // began.
    EXPECT_EQ(threadCountOnce(before), before);
}

} // namespace
} // namespace zelk
