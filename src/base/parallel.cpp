#include "base/parallel.h"

#include <memory>

#include <opencv2/core/parallel/parallel_backend.hpp>

#include "base/loop_threads.h"

namespace nyxe {

namespace {

// Has OpenCV's own loops run on the same threads: its usual ones end the process when the system refuses a thread.
class OpenCvLoops final : public cv::parallel::ParallelForAPI {
public:
    explicit OpenCvLoops(LoopThreads& threads) : threads_(threads) {}

    void parallel_for(int tasks, FN_parallel_for_body_cb_t body, void* data) override {
        struct Call {
            FN_parallel_for_body_cb_t body;
            void* data;
        } call{body, data};
        threads_.run(
            tasks, 1,
            [](void* context, int begin, int end) {
                const Call& wanted = *static_cast<Call*>(context);
                wanted.body(begin, end, wanted.data);
            },
            &call);
    }
    int getThreadNum() const override { return 0; }
    int getNumThreads() const override { return threads_.most_at_work(); }
    int setNumThreads(int) override { return getNumThreads(); }
    const char* getName() const override { return "nyxe"; }

private:
    LoopThreads& threads_;
};

// The process keeps its threads, for the next capture and for whoever else uses OpenCV.
class ProcessThreads {
public:
    static LoopThreads& instance() {
        static ProcessThreads process;
        return process.threads_;
    }

private:
    ProcessThreads() {
        threads_.start();
        cv::parallel::setParallelForBackend(std::make_shared<OpenCvLoops>(threads_), false);
    }
    // The library is unloaded, or the process ends, maybe in the middle of a capture: its loops can do without threads.
    ~ProcessThreads() {
        cv::parallel::setParallelForBackend(std::shared_ptr<OpenCvLoops>(), false);
        threads_.stop();
    }

    LoopThreads& threads_ = *new LoopThreads;
};

} // namespace

void detail::run_ranges(int count, int grain, RangeBody body, void* context) {
    ProcessThreads::instance().run(count, grain, body, context);
}

void prepare_threads() { ProcessThreads::instance().start(); }

} // namespace nyxe
