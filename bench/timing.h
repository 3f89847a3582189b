// Times a piece of work against a plain parallel copy of the same bytes: machines differ, the ratio hardly does.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstring>

#include <opencv2/core.hpp>

#include "base/parallel.h"

namespace nyxe {

// The fastest of several runs, in milliseconds: other work on the machine only ever adds time.
template <class Work> double fastest(Work&& work, int repeats = 20) {
    double best = 1e30;
    for (int i = 0; i < repeats; ++i) {
        const auto start = std::chrono::steady_clock::now();
        work();
        const std::chrono::duration<double, std::milli> taken = std::chrono::steady_clock::now() - start;
        best = std::min(best, taken.count());
    }
    return best;
}

inline double plain_copy(const cv::Mat& frame) {
    cv::Mat copy(frame.size(), frame.type());
    return fastest([&] {
        parallel_rows(frame.rows, frame.cols, [&](int y) {
            std::memcpy(copy.ptr(y), frame.ptr(y), static_cast<std::size_t>(frame.cols) * frame.elemSize());
        });
    });
}

// Prints the time, the throughput and the ratio to `copy` milliseconds.
template <class Work> void report(const char* name, const cv::Mat& frame, double copy, Work&& work) {
    const double taken = fastest(work);
    const double megapixels = static_cast<double>(frame.total()) / 1e6;
    std::printf("%-28s %8.2f ms %8.0f MP/s %6.2f x a copy\n", name, taken, megapixels / taken * 1e3, taken / copy);
}

} // namespace nyxe
