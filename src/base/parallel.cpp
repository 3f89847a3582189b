#include "base/parallel.h"

#include <algorithm>

#include <opencv2/core/utility.hpp>

#if defined(__SANITIZE_THREAD__)
#include <exception>
#include <mutex>
#include <thread>
#include <vector>
#else
#include <atomic>

#include <tbb/blocked_range.h>
#include <tbb/parallel_for.h>
#endif

namespace nyxe {

namespace detail {

#if defined(__SANITIZE_THREAD__)

// The thread sanitizer cannot see the hand-overs inside an uninstrumented oneTBB, so its build uses plain threads.
void run_ranges(int count, int grain, RangeBody body, void* context) {
    if (count <= 0) return;
    const int tasks = std::clamp(count / std::max(grain, 1), 1, 4);
    std::mutex lock;
    std::exception_ptr failure;
    const auto run = [&](int task) {
        try {
            body(context, static_cast<int>(static_cast<long>(count) * task / tasks),
                 static_cast<int>(static_cast<long>(count) * (task + 1) / tasks));
        } catch (...) {
            const std::lock_guard guard(lock);
            failure = std::current_exception();
        }
    };
    std::vector<std::thread> threads;
    for (int task = 1; task < tasks; ++task) threads.emplace_back(run, task);
    run(0);
    for (std::thread& thread : threads) thread.join();
    if (failure) std::rethrow_exception(failure);
}

#else

namespace {
std::atomic<bool> alone = false; // no thread could be had
}

void run_ranges(int count, int grain, RangeBody body, void* context) {
    if (count <= 0) return;
    if (alone) return body(context, 0, count);
    const auto step = static_cast<std::size_t>(std::max(grain, 1));
    tbb::parallel_for(tbb::blocked_range<int>(0, count, step),
                      [=](const tbb::blocked_range<int>& range) { body(context, range.begin(), range.end()); });
}

#endif

} // namespace detail

void prepare_threads() {
#if !defined(__SANITIZE_THREAD__)
    constexpr int kTasks = 256;
    try {
        tbb::parallel_for(0, kTasks, [](int) {});
        if (detail::alone.exchange(false)) cv::setNumThreads(-1);
    } catch (...) {
        detail::alone = true;
        cv::setNumThreads(1);
    }
#endif
}

} // namespace nyxe
