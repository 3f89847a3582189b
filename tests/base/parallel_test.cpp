#include "base/parallel.h"

#include <atomic>
#include <stdexcept>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "base/loop_threads.h"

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
    EXPECT_EQ(sum, 2 * 50 * 1000 * (0 + 1 + 2 + 3 + 4));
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
