// The one parallel loop of the library. Two loops that run at once share the cores fairly, which OpenCV's own
// loop does not offer: there the second caller gets a single core.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <type_traits>
#include <utility>

#include "base/view.h"

namespace nyxe {

// Starts the threads that share the loops, OpenCV's too, as far as the system gives them. The first loop does so as
// well; called before each capture, since threads that were missing may be had again.
void prepare_threads();

namespace detail {
using RangeBody = void (*)(void* context, int begin, int end);
void run_ranges(int count, int grain, RangeBody body, void* context);
} // namespace detail

// Calls body(begin, end) for disjoint ranges that cover 0..count; `grain` is the least length of a range worth a
// task of its own. Returns when all of them are done; an exception from the body reaches the caller.
template <class Body> void parallel_ranges(int count, int grain, Body&& body) {
    using Function = std::remove_reference_t<Body>;
    detail::run_ranges(
        count, grain, [](void* context, int begin, int end) { (*static_cast<Function*>(context))(begin, end); },
        const_cast<std::remove_const_t<Function>*>(&body));
}

// Calls body(index) once for every index in 0..count, each worth a task of its own.
template <class Body> void parallel_each(int count, Body&& body) {
    parallel_ranges(count, 1, [&](int begin, int end) {
        for (int i = begin; i < end; ++i) body(i);
    });
}

// Calls body(y) for the rows of an image that is `width` samples wide, in bands of about 64 Ki samples.
template <class Body> void parallel_rows(int rows, int width, Body&& body) {
    const int grain = width > 0 ? 65536 / width + 1 : 1;
    parallel_ranges(rows, grain, [&](int begin, int end) {
        for (int y = begin; y < end; ++y) body(y);
    });
}

// Both planes have one size.
inline void copy_plane(View<const std::uint16_t> from, View<std::uint16_t> to) {
    const auto bytes = sizeof(std::uint16_t) * static_cast<std::size_t>(from.width());
    parallel_rows(from.height(), from.width(), [&](int y) { std::memcpy(to.row(y), from.row(y), bytes); });
}

// What lies above `black`.
inline void copy_above(std::uint32_t black, const std::uint16_t* from, int count, std::uint16_t* to) {
    std::transform(from, from + count, to,
                   [=](std::uint32_t sample) { return static_cast<std::uint16_t>(std::max(sample, black) - black); });
}

} // namespace nyxe
