/*
 * Exercises the parallel loops with nested calls, several callers at once, limits, exceptions, and
 * threads that come and go. The bodies count their visits, or how many of them run at the same
 * moment. The totals are read once a loop has returned, which relies on the loop waiting for all
 * its parts.
 */
#include "base/parallel.h"

#include <atomic>
#include <chrono>
#include <stdexcept>
#include <thread>
#include <vector>

#include <gtest/gtest.h>
#include <opencv2/core.hpp>

#include "base/loop_threads.h"
#include "base/thread_limit.h"

namespace nyxe {

TEST(Parallel, VisitsEveryRowOnce) {
    std::vector<int> visits(10001);
    parallel_rows(10001, 4096, [&](int y) { ++visits[y]; });
    EXPECT_EQ(visits, std::vector<int>(10001, 1));
    parallel_rows(0, 100, [&](int) { FAIL(); });
}

TEST(Parallel, HandsExceptionsToTheCaller) {
    EXPECT_THROW(parallel_each(100,
                               [](int i) {
                                   if (i == 42) throw std::runtime_error("row");
                               }),
                 std::runtime_error);
}

TEST(Parallel, LoopsWithinLoopsAndBesideThemAreWhole) {
    std::atomic<long> sum = 0;
    const auto add_up = [&] {
        for (int round = 0; round < 50; ++round)
            parallel_each(5, [&](int outer) {
                parallel_ranges(1000, 7, [&](int begin, int end) { sum += long{end - begin} * outer; });
            });
    };
    std::thread other(add_up);
    add_up();
    other.join();
    // A round adds 1000 * outer for outer from 0 to 4, however the ranges are cut: 10,000 a round,
    // so 1,000,000 for fifty rounds on two threads.
    EXPECT_EQ(sum, 2 * 50 * 1000 * (0 + 1 + 2 + 3 + 4));
}

TEST(Parallel, LimitedLoopsLeaveTheOtherThreadsAlone) {
    const auto most_at_once = [](int limit) {
        const ThreadLimit few(limit);
        std::atomic<int> at_work = 0, most = 0;
        parallel_each(8, [&](int) {
            parallel_each(20, [&](int) {
                const int now = ++at_work;
                // Raises the maximum to now unless another thread has already set it as high. A
                // failed exchange reloads known, and the loop then tries again or ends.
                for (int known = most; known < now && !most.compare_exchange_weak(known, now);) {
                }
                std::this_thread::sleep_for(std::chrono::microseconds(200));
                --at_work;
            });
        });
        return most.load();
    };
    const int all = most_at_once(-1);
    EXPECT_EQ(most_at_once(1), 1);
    EXPECT_LE(most_at_once(2), 2);
    std::thread beside([&] { EXPECT_LE(most_at_once(2), 2); });
    // Runs while the thread beside it is limited to 2. Were that limit shared, this loop could not
    // reach 3; where fewer threads exist, what the first run reached is enough.
    EXPECT_GE(most_at_once(-1), std::min(all, 3));
    beside.join();
}

// Others size their arrays by the number of threads and choose an element by the thread's own.
TEST(Parallel, OpenCvsLoopsKeepToTheThreadsThatWereSet) {
    prepare_threads();
    const int all = cv::getNumThreads();
    constexpr int kThreads = 3;
    cv::setNumThreads(kThreads);
    EXPECT_EQ(cv::getNumThreads(), kThreads);
    std::atomic<int> at_work[kThreads] = {};
    std::atomic<int> visits = 0;
    for (int round = 0; round < 20; ++round)
        cv::parallel_for_({0, 100}, [&](const cv::Range& range) {
            ASSERT_LT(cv::getThreadNum(), kThreads);
            std::atomic<int>& mine = at_work[cv::getThreadNum()];
            // Two bodies running at once under one thread number would find the count at 2.
            EXPECT_EQ(++mine, 1);
            std::this_thread::sleep_for(std::chrono::microseconds(20));
            --mine;
            visits += range.size();
        });
    EXPECT_EQ(visits, 20 * 100);
    cv::setNumThreads(-1);
    EXPECT_EQ(cv::getNumThreads(), all);
}

TEST(Parallel, ThreadsCanEndAndStartBesideLoops) {
    LoopThreads threads;
    std::atomic<bool> done = false;
    std::thread restarts([&] {
        while (!done) {
            threads.start();
            threads.stop();
        }
    });
    // Threads may come or go at any point of a run, yet each of the 500 elements must be visited
    // exactly once.
    for (int round = 0; round < 200; ++round) {
        std::vector<int> visits(500);
        threads.run(
            500, 3,
            [](void* all, int begin, int end) {
                while (begin < end) ++(*static_cast<std::vector<int>*>(all))[begin++];
            },
            &visits);
        ASSERT_EQ(visits, std::vector<int>(500, 1));
    }
    done = true;
    restarts.join();
}

} // namespace nyxe
