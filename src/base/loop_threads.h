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

    // The crew of the loops that this thread runs from now on; null for no limit. Returns the one before.
    static Crew* choose_crew(Crew* crew) { return std::exchange(t_crew, crew); }

    // Calls body(context, begin, end) for disjoint ranges that cover 0..count, none but the last shorter than `grain`.
    // Returns when all are done; an exception from the body reaches the caller.
    void run(int count, int grain, Body body, void* context);

private:
    struct Loop {
        Body body;
        void* context;
        int count;
        int grain;
        const Loop* around;              // the loop whose body runs this one
        Crew* crew;                      // null: whoever is free
        int next = 0;                    // the first index that nobody has taken
        int at_work = 0;                 // threads in the body
        std::exception_ptr failure = {}; // what the body threw last
        Loop* older = nullptr;
    };

    void call_helpers(const Loop& loop, std::unique_lock<std::mutex>& guard);
    void work();
    Loop* neediest(const Loop* within) const;
    void run_range(Loop& loop, std::unique_lock<std::mutex>& guard);
    void forget(const Loop& loop);

    static thread_local const Loop* t_loop; // whose body this thread is in
    static thread_local Crew* t_crew;       // that it belongs to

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
