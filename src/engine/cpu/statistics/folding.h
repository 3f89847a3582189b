// Sums, maxima and the like over an axis or a stretch of memory.
#pragma once

#include "engine/core/grid.h"

namespace nyxe::engine {

// Folds a dense stretch in several lanes, so that it runs in vectors and long sums lose little. join(lane, lane) puts
// two lanes together.
template <class T, class Value, class Fold, class Join>
Value fold_stretch(const T* data, std::ptrdiff_t count, Value start, const Fold& fold, const Join& join) {
    constexpr std::ptrdiff_t kLanes = 16;
    Value lanes[kLanes];
    std::fill_n(lanes, kLanes, start);
    std::ptrdiff_t i = 0;
    for (; i + kLanes <= count; i += kLanes)
        for (std::ptrdiff_t lane = 0; lane < kLanes; ++lane) lanes[lane] = fold(lanes[lane], data[i + lane]);
    for (std::ptrdiff_t lane = 0; i < count; ++i, ++lane) lanes[lane] = fold(lanes[lane], data[i]);
    for (std::ptrdiff_t half = kLanes / 2; half > 0; half /= 2)
        for (std::ptrdiff_t lane = 0; lane < half; ++lane) lanes[lane] = join(lanes[lane], lanes[lane + half]);
    return lanes[0];
}

inline constexpr auto kAddition = [](auto a, auto b) { return a + b; };
inline constexpr float kLowest = -3.4028235e38f;

inline float sum(const float* data, std::ptrdiff_t count) {
    return fold_stretch(data, count, 0.0f, kAddition, kAddition);
}
inline float largest(const float* data, std::ptrdiff_t count) {
    return fold_stretch(data, count, kLowest, kLarger, kLarger);
}

// Neighbouring places on all axes but one, to be worked on together along that one.
struct Places {
    static constexpr std::ptrdiff_t kMost = 256;
    std::ptrdiff_t count, in_step, out_step;
};

// Calls body(first input element, first output element, places).
template <class Out, class In, class Body>
void for_places(const Grid<Out>& out, const Grid<const In>& in, GridAxis along, const Body& body) {
    Loops<2> loops;
    for (int axis = 0; axis < kGridAxes; ++axis)
        if (axis != along) loops.add(in.extent[axis], {in.step[axis], out.step[axis]});
    loops.run([&](const auto& offset, std::ptrdiff_t length, const auto& step) {
        for (std::ptrdiff_t first = 0; first < length; first += Places::kMost)
            body(in.data + offset[0] + first * step[0], out.data + offset[1] + first * step[1],
                 Places{std::min(Places::kMost, length - first), step[0], step[1]});
    });
}

} // namespace nyxe::engine
