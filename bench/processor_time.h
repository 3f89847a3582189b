// What the processor's cores do in a millisecond of their time, as the measure for kernels that run on them. Other
// programs disturb this less than the clock on the wall.
#pragma once

#include <algorithm>
#include <cstring>
#include <ctime>
#include <vector>

#include "base/parallel.h"

namespace nyxe {

// The least time of a few runs, over all cores.
template <class Work> double least_processor_time(Work&& work, int repeats = 5) {
    double best = 1e30;
    for (int i = 0; i < repeats; ++i) {
        const std::clock_t start = std::clock();
        work();
        best = std::min(best, 1e3 * static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC);
    }
    return best;
}

// Bytes read and written.
inline double copy_speed() {
    constexpr std::size_t kBlock = 1 << 20;
    constexpr int kBlocks = 256;
    std::vector<char> from(kBlock * kBlocks, 1), to(kBlock * kBlocks, 2);
    return 2.0 * kBlock * kBlocks / least_processor_time([&] {
               parallel_each(kBlocks, [&](int i) { std::memcpy(&to[kBlock * i], &from[kBlock * i], kBlock); });
           });
}

} // namespace nyxe
