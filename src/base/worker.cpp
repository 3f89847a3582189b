/*
 * Hands one function pointer at a time to a second thread: open comes first, then start and a wait
 * by turns. The work pointer doubles as the busy flag, and one condition variable carries news
 * both ways, so each waiter checks a condition of its own.
 */
#include "base/worker.h"

#include <system_error>

namespace nyxe {

Worker::~Worker() {
    {
        const std::lock_guard guard(lock_);
        closing_ = true;
    }
    changed_.notify_all();
    if (thread_.joinable()) thread_.join();
}

void Worker::open() {
    if (thread_.joinable()) return;
    try {
        thread_ = std::thread([this] { run(); });
    } catch (const std::exception&) { // no thread, or no memory for it
    }
}

void Worker::start(Work work, void* context) {
    if (!thread_.joinable()) return work(context);
    {
        const std::lock_guard guard(lock_);
        work_ = work;
        context_ = context;
    }
    changed_.notify_all();
}

bool Worker::wait_for(std::chrono::milliseconds time) {
    std::unique_lock guard(lock_);
    return changed_.wait_for(guard, time, [&] { return work_ == nullptr; });
}

void Worker::wait() {
    std::unique_lock guard(lock_);
    changed_.wait(guard, [&] { return work_ == nullptr; });
}

void Worker::run() {
    std::unique_lock guard(lock_);
    for (;;) {
        changed_.wait(guard, [&] { return closing_ || work_ != nullptr; });
        if (work_ == nullptr) return; // work that was given is done, even when closing
        const Work work = work_;
        void* context = context_;
        // Were the lock held during the work, wait_for couldn't return when its time is up.
        guard.unlock();
        work(context);
        guard.lock();
        // Cleared after the work has returned, so whoever waited finds its results complete.
        work_ = nullptr;
        changed_.notify_all();
    }
}

} // namespace nyxe
