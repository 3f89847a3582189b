#pragma once

#include <omp.h>

namespace platform {

// Keeps the library's work on the calling thread, which must hold when a layer is planned and when it runs: the three
// jobs are all the threads we take, and whoever works beside them keeps the other cores.
class OneThread {
public:
    OneThread() : before_(omp_get_max_threads()) { omp_set_num_threads(1); }
    ~OneThread() { omp_set_num_threads(before_); }
    OneThread(const OneThread&) = delete;
    OneThread& operator=(const OneThread&) = delete;

private:
    int before_;
};

} // namespace platform
