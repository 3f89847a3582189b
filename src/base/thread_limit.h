// Keeps the loops of base/parallel.h from taking all cores.
#pragma once

#include "base/loop_threads.h"

namespace nyxe {

// While it lives, no more than this many threads share the loops that its thread runs, it being one of them. What else
// runs in the process keeps its threads.
class ThreadLimit {
public:
    explicit ThreadLimit(int threads); // all of them when negative
    ~ThreadLimit();
    ThreadLimit(const ThreadLimit&) = delete;
    ThreadLimit& operator=(const ThreadLimit&) = delete;

private:
    LoopThreads::Crew crew_;
    LoopThreads::Crew* before_;
};

} // namespace nyxe
