// The threads that share the library's loops. As many as the system gives: with none, every loop runs on its caller's
// thread alone.
#pragma once

#include <condition_variable>
#include <exception>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

namespace nyxe {

class LoopThreads {
public:
    using Body = void (*)(void* context, int begin, int end);

    LoopThreads() = default;
    ~LoopThreads() { stop(); }
    LoopThreads(const LoopThreads&) = delete;
    LoopThreads& operator=(const LoopThreads&) = delete;

    // Starts the threads that are missing, one for each core beside the caller's.
    void start();

    // Ends them. Loops still run afterwards, on their callers' threads.
    void stop() noexcept;

    // Those who share the loops of one caller, also the loops within them.
    struct Crew {
        int most;
        int at_work = 1; // the caller
    };

    // Where a thread is at work.
    struct Loop;
    struct Place {
        const Loop* loop; // in whose body, or null
        Crew* crew;       // of the loops that it runs there; null for no limit
    };
    static Place place() { return t_place != nullptr ? *t_place : Place{}; }

    // This thread is at `place`, which must last, until it enters another one. Returns the one before, to go back to.
    static const Place* enter(const Place* place) { return std::exchange(t_place, place); }

    // Calls body(context, begin, end) for disjoint ranges that cover 0..count, none but the last shorter than `grain`.
    // Returns when all are done; an exception from the body reaches the caller.
    void run(int count, int grain, Body body, void* context);

private:
    void call_helpers(const Loop& loop, std::unique_lock<std::mutex>& guard);
    void work();
    Loop* neediest(const Loop* within) const;
    void run_range(Loop& loop, std::unique_lock<std::mutex>& guard);
    void forget(const Loop& loop);

    static thread_local const Place* t_place; // null outside of all loops and limits

    std::mutex starting_; // one caller at a time starts or stops threads
    std::vector<std::thread> threads_;

    std::mutex lock_; // guards what follows, and the loops
    std::condition_variable work_;
    std::condition_variable range_done_;
    Loop* newest_ = nullptr;
    int idle_ = 0;
    int ready_ = 0; // threads that were started
    bool stopping_ = false;
};

} // namespace nyxe
