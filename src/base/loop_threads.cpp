/*
 * Splits loops into ranges that the calling thread and standing helpers take under one lock, which
 * is open while a body runs. A loop lives on its caller's stack and in the list that starts at
 * newest_; run takes ranges itself, waits until at_work is 0, and only then unlinks it. `around`
 * ties a loop to the one whose body started it, so that waiting threads can help inside.
 */
#include "base/loop_threads.h"

#include <algorithm>
#include <utility>

namespace nyxe {

thread_local const LoopThreads::Loop* LoopThreads::t_loop = nullptr;
thread_local LoopThreads::Crew* LoopThreads::t_crew = nullptr;

void LoopThreads::start() {
    const std::lock_guard starting(starting_);
    // The caller of run works too, hence one fewer than the cores; an unknown number (0) counts as
    // 1 and gives no helpers.
    const std::size_t wanted = std::max(std::thread::hardware_concurrency(), 1u) - 1;
    try {
        threads_.reserve(wanted);
        while (threads_.size() < wanted) threads_.emplace_back([this] { work(); });
    } catch (const std::exception&) { // no more threads, or no memory for them
    }
    const std::lock_guard guard(lock_);
    ready_ = static_cast<int>(threads_.size());
}

void LoopThreads::stop() noexcept {
    const std::lock_guard starting(starting_);
    {
        const std::lock_guard guard(lock_);
        stopping_ = true;
        ready_ = 0;
    }
    work_.notify_all();
    // Helpers need lock_ to leave, so it must be free here. Loops under way are finished by their
    // callers.
    for (std::thread& thread : threads_) thread.join();
    threads_.clear();
    const std::lock_guard guard(lock_);
    stopping_ = false;
}

void LoopThreads::run(int count, int grain, Body body, void* context) {
    if (count <= 0) return;
    Loop loop = {body, context, count, std::max(grain, 1), t_loop, t_crew};
    std::unique_lock guard(lock_);
    if (ready_ == 0 || count <= loop.grain) {
        // The body may start loops of its own, which take this lock again.
        guard.unlock();
        return body(context, 0, count);
    }
    loop.older = newest_;
    newest_ = &loop;
    call_helpers(loop, guard);
    while (loop.next < count) run_range(loop, guard);
    // Helpers still hold pointers to `loop`, so this frame must outlive their ranges.
    while (loop.at_work > 0) {
        // Those who are still at work in the loop may want help with loops inside it.
        if (Loop* inner = neediest(&loop))
            run_range(*inner, guard);
        else
            range_done_.wait(guard);
    }
    forget(loop);
    guard.unlock();
    if (loop.failure) std::rethrow_exception(loop.failure);
}

void LoopThreads::call_helpers(const Loop& loop, std::unique_lock<std::mutex>& guard) {
    // The caller takes one range itself: 100 steps with grain 30 make at most four, so three
    // helpers are enough.
    const int wanted = std::min((loop.count - 1) / loop.grain, idle_);
    guard.unlock(); // else they wake up to wait for it
    for (int i = 0; i < wanted; ++i) work_.notify_one();
    if (loop.around != nullptr) range_done_.notify_all(); // those who wait may help as well
    guard.lock();
}

void LoopThreads::work() {
    std::unique_lock guard(lock_);
    while (!stopping_) {
        if (Loop* loop = neediest(nullptr)) {
            run_range(*loop, guard);
        } else {
            ++idle_;
            work_.wait(guard);
            --idle_;
        }
    }
}

// The loop with the fewest threads among those that have work left: so loops that run at once share the cores fairly.
LoopThreads::Loop* LoopThreads::neediest(const Loop* within) const {
    const auto lies_within = [=](const Loop* loop) {
        while (loop != within && loop != nullptr) loop = loop->around;
        return loop == within;
    };
    // A thread that is already in the crew may go on even when the crew is full, since it is not
    // counted again.
    const auto may_join = [](const Loop* loop) {
        return loop->crew == nullptr || loop->crew == t_crew || loop->crew->at_work < loop->crew->most;
    };
    Loop* found = nullptr;
    for (Loop* loop = newest_; loop != nullptr; loop = loop->older)
        if (loop->next < loop->count && (found == nullptr || loop->at_work < found->at_work) && lies_within(loop) &&
            may_join(loop))
            found = loop;
    return found;
}

// Ranges grow shorter toward the end, so that all threads end together.
void LoopThreads::run_range(Loop& loop, std::unique_lock<std::mutex>& guard) {
    const int begin = loop.next;
    const int left = loop.count - begin;
    // With three helpers, 100 steps give 100 / 8 = 12 first, then 88 / 8 = 11; only the last range
    // may be shorter than the grain.
    const int share = left / (2 * (ready_ + 1));
    const int end = begin + std::min(std::max(share, loop.grain), left);
    loop.next = end;
    ++loop.at_work;
    Crew* const crew = std::exchange(t_crew, loop.crew);
    const bool joins = loop.crew != nullptr && loop.crew != crew;
    if (joins) ++loop.crew->at_work;
    guard.unlock();
    const Loop* const around = std::exchange(t_loop, &loop);
    std::exception_ptr failure;
    try {
        loop.body(loop.context, begin, end);
    } catch (...) {
        // An exception that left a helper thread would end the process; run throws it again on the
        // caller's thread.
        failure = std::current_exception();
    }
    t_loop = around;
    t_crew = crew;
    guard.lock();
    if (joins) --loop.crew->at_work;
    if (failure) {
        loop.failure = std::move(failure);
        // Hands out no more ranges; those already running finish.
        loop.next = loop.count;
    }
    if (--loop.at_work == 0 && loop.next >= loop.count) range_done_.notify_all();
}

// Loops of different threads end in any order, so this one may lie anywhere in the list.
void LoopThreads::forget(const Loop& loop) {
    Loop** place = &newest_;
    while (*place != &loop) place = &(*place)->older;
    *place = loop.older;
}

} // namespace nyxe
