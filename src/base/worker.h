// A thread that does one piece of work at a time beside its owner. Where the system gives no thread, the owner's own
// does the work.
#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>

namespace nyxe {

class Worker {
public:
    using Work = void (*)(void* context); // must not throw

    Worker() = default;
    Worker(const Worker&) = delete;
    Worker& operator=(const Worker&) = delete;
    ~Worker();

    // Starts the thread, if there is one to be had.
    void open();

    // Only when nothing is at work.
    void start(Work work, void* context);

    // Whether the work is done, after waiting for it that long at most.
    bool wait_for(std::chrono::milliseconds time);
    void wait();

private:
    void run();

    std::mutex lock_; // guards what follows
    std::condition_variable changed_;
    Work work_ = nullptr; // null when nothing is at work
    void* context_ = nullptr;
    bool closing_ = false;
    std::thread thread_;
};

} // namespace nyxe
