/*
 * Puts a small C-style thread pool through its create, submit, wait and destroy calls, mostly with
 * tasks that add one to an atomic counter. Submit answers with a task id or a negative code, and
 * Wait takes such an id, so ids and counter together show what ran. Two tests also reach into the
 * pool's own state, its lock, stopping flag and next_id, for moments the calls alone can't bring
 * about on demand.
 */
#include "kinetta/thread_pool.h"

#include <atomic>
#include <latch>
#include <vector>

#include <gtest/gtest.h>

#include "kinetta/thread_pool_state.h"
#include "ostrel/ostrel.h"
#include "ostrel/ostrel_test.h"

using namespace nyxe;

namespace {

// Keeps a worker busy until the test opens it.
struct Gate {
    // Counted down by the worker itself, so waiting on it proves that the task has left the queue
    // and holds a thread.
    std::latch entered{1};
    std::latch open{1};

    static void pass(void* gate) {
        static_cast<Gate*>(gate)->entered.count_down();
        static_cast<Gate*>(gate)->open.wait();
    }
};

void increment(void* counter) { ++*static_cast<std::atomic<int>*>(counter); }

} // namespace

TEST(ThreadPool, RunsBatchAfterBatch) {
    kinetta_ThreadPool* pool = kinetta_ThreadPool_Create(nullptr, 3);
    ASSERT_NE(pool, nullptr);
    std::atomic<int> done{0};
    std::int32_t expected = 0;
    for (int batch = 1; batch <= 500; ++batch) {
        std::int32_t ids[3];
        for (std::int32_t& id : ids) {
            id = kinetta_ThreadPool_Submit(pool, increment, &done);
            EXPECT_EQ(id, expected++);
        }
        // Waited for out of order, so an earlier id must still be known after a later one has been
        // collected.
        for (const int i : {2, 0, 1}) EXPECT_EQ(kinetta_ThreadPool_Wait(pool, ids[i]), 0);
        EXPECT_EQ(done, 3 * batch);
    }
    EXPECT_EQ(kinetta_ThreadPool_Destroy(pool), 0);
}

// More tasks finish than a batch holds before anybody asks for the first of them.
TEST(ThreadPool, FinishedTasksAreNeverForgotten) {
    kinetta_ThreadPool* pool = kinetta_ThreadPool_Create(nullptr, 2);
    std::atomic<int> done{0};
    constexpr int kTasks = 100;
    // Only an accepted task advances i. The waits below use ids 0 to 99, so a refused submit must
    // not use up an id.
    for (int i = 0; i < kTasks;)
        if (kinetta_ThreadPool_Submit(pool, increment, &done) >= 0) ++i;
    for (int id = 0; id < kTasks; ++id) EXPECT_EQ(kinetta_ThreadPool_Wait(pool, id), 0);
    EXPECT_EQ(done, kTasks);
    kinetta_ThreadPool_Destroy(pool);
}

TEST(ThreadPool, FullQueueRefusesAndDestroyDropsWhatNeverStarted) {
    kinetta_ThreadPool* pool = kinetta_ThreadPool_Create(nullptr, 1);
    Gate gate;
    std::atomic<int> done{0};
    const std::int32_t busy = kinetta_ThreadPool_Submit(pool, Gate::pass, &gate);
    // Without this wait the gate's task could still be queued and take one of the 32 places filled
    // below.
    gate.entered.wait();
    for (int i = 0; i < 32; ++i) EXPECT_EQ(kinetta_ThreadPool_Submit(pool, increment, &done), busy + 1 + i);
    EXPECT_EQ(kinetta_ThreadPool_Submit(pool, increment, &done), -4);
    // Destroy needs the worker to finish, so another thread must open the gate. The guard is gone
    // before the latch is counted down, so the pool is no longer touched once the worker may
    // leave.
    std::thread opener([&] {
        while (true) { // the worker must find the pool stopping, not the queue
            const std::lock_guard guard(pool->lock);
            if (pool->stopping) break;
        }
        gate.open.count_down();
    });
    EXPECT_EQ(kinetta_ThreadPool_Destroy(pool), 0);
    opener.join();
    EXPECT_EQ(done, 0);
}

TEST(ThreadPool, IdsStartAgainBelowTheLargestNumber) {
    kinetta_ThreadPool* pool = kinetta_ThreadPool_Create(nullptr, 1);
    std::atomic<int> done{0};
    // One below the largest 32-bit number: this id is still given out, 0x7fffffff is skipped, and
    // the next id is 0.
    pool->next_id = 0x7ffffffe;
    EXPECT_EQ(kinetta_ThreadPool_Submit(pool, increment, &done), 0x7ffffffe);
    EXPECT_EQ(kinetta_ThreadPool_Submit(pool, increment, &done), 0);
    EXPECT_EQ(kinetta_ThreadPool_Wait(pool, 0), 0);
    kinetta_ThreadPool_Destroy(pool);
}

TEST(ThreadPool, TakesItsMemoryFromTheManager) {
    std::vector<char> buffer(1 << 16);
    void* manager = OstMemMgrCreate(buffer.data(), static_cast<std::int64_t>(buffer.size()));
    const long before = platform::live_memory_blocks();
    kinetta_ThreadPool* pool = kinetta_ThreadPool_Create(manager, 0);
    ASSERT_NE(pool, nullptr);
    EXPECT_GE(reinterpret_cast<char*>(pool), buffer.data());
    EXPECT_LT(reinterpret_cast<char*>(pool), buffer.data() + buffer.size());
    kinetta_ThreadPool_Destroy(pool);
    // With the fault armed, Create must return null and leave the number of live blocks as it was,
    // giving back whatever it had already taken.
    platform::memory_fault().arm(1);
    EXPECT_EQ(kinetta_ThreadPool_Create(manager, 2), nullptr);
    EXPECT_EQ(platform::live_memory_blocks(), before);
    OstMemMgrDestroy(manager);
}

TEST(ThreadPool, NoPoolGetsItsCode) {
    EXPECT_EQ(kinetta_ThreadPool_Submit(nullptr, increment, nullptr), -1);
    EXPECT_EQ(kinetta_ThreadPool_Wait(nullptr, 0), -1);
    EXPECT_EQ(kinetta_ThreadPool_Destroy(nullptr), -1);
}
