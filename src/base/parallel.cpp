#include "base/parallel.h"

#include <algorithm>
#include <atomic>
#include <limits>
#include <memory>
#include <new>

#include <pthread.h>

#include <opencv2/core/parallel/parallel_backend.hpp>

#include "base/loop_threads.h"
#include "base/thread_limit.h"

namespace nyxe {

namespace {

// Has OpenCV's own loops run on the same threads: its usual ones end the process when the system refuses a thread.
// Whoever else uses OpenCV gets what it promises: no more threads than were set, each with a number of its own.
class OpenCvLoops final : public cv::parallel::ParallelForAPI {
public:
    void parallel_for(int tasks, FN_parallel_for_body_cb_t body, void* data) override {
        const int threads = std::min(tasks, getNumThreads());
        std::atomic<int> next = 0;
        parallel_each(threads, [&](int thread) {
            const int outside = std::exchange(t_thread, thread);
            for (int begin = next; begin < tasks;) {
                const int end = begin + std::max((tasks - begin) / (2 * threads), 1);
                if (!next.compare_exchange_weak(begin, end)) continue;
                body(begin, end, data); // keeps its exceptions to itself
                begin = next;
            }
            t_thread = outside;
        });
    }
    int getThreadNum() const override { return t_thread; }
    int getNumThreads() const override { return threads_; }
    int setNumThreads(int threads) override { return threads_.exchange(threads > 0 ? threads : all_cores()); }
    const char* getName() const override { return "nyxe"; }

private:
    static int all_cores() { return static_cast<int>(std::max(std::thread::hardware_concurrency(), 1u)); }

    static thread_local int t_thread; // its number in the loop
    std::atomic<int> threads_ = all_cores();
};

thread_local int OpenCvLoops::t_thread = 0;

// The process keeps its threads to the end, for the next capture and for whoever else uses OpenCV. They may be in the
// middle of a loop when it ends, so nobody destroys them.
LoopThreads& process_threads() {
    static LoopThreads& threads = [&]() -> LoopThreads& {
        static LoopThreads& created = *new LoopThreads;
        created.start();
        // A forked process has none of the threads, and locks that nobody opens.
        pthread_atfork(nullptr, nullptr, [] { new (&created) LoopThreads; });
        // OpenCV lets go of it when the process ends, maybe within a loop.
        static const auto loops = std::make_shared<OpenCvLoops>();
        cv::parallel::setParallelForBackend(loops);
        return created;
    }();
    return threads;
}

} // namespace

void detail::run_ranges(int count, int grain, RangeBody body, void* context) {
    process_threads().run(count, grain, body, context);
}

ThreadLimit::ThreadLimit(int threads)
    : crew_{threads < 0 ? std::numeric_limits<int>::max() : std::max(threads, 1)},
      before_(LoopThreads::choose_crew(&crew_)) {}

ThreadLimit::~ThreadLimit() { LoopThreads::choose_crew(before_); }

void prepare_threads() { process_threads().start(); }

} // namespace nyxe
