#pragma once

#include <omp.h>

namespace platform {

// Keeps the library's work on the calling thread, which must hold when a layer is planned and when it runs: whoever
// calls it shares the layers out among threads of his own.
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
