// Maxima and averages over windows that slide along the slices, rows and columns of every channel. A window is cut at
// the borders of its input; no bordered copy is made.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>

#include "engine/core/grid.h"

namespace nyxe::engine {

// What one axis of a window covers.
struct WindowRange {
    std::ptrdiff_t first, last; // elements of the input: at least one, the nearest, even when the window misses it
    std::ptrdiff_t inside;      // how many it really covers
    std::ptrdiff_t counted;     // positions that an average divides by
};

struct WindowAxis {
    std::ptrdiff_t in, out, kernel, stride;
    std::ptrdiff_t before;                        // from the first window's start to the first element
    std::ptrdiff_t counted_before, counted_after; // padding that averages count

    WindowRange range(std::ptrdiff_t index) const {
        const std::ptrdiff_t start = index * stride - before;
        const std::ptrdiff_t end = start + kernel;
        WindowRange range{std::clamp<std::ptrdiff_t>(start, 0, in - 1), std::clamp<std::ptrdiff_t>(end, 1, in), 0, 0};
        range.inside = std::max<std::ptrdiff_t>(0, std::min(end, in) - std::max<std::ptrdiff_t>(start, 0));
        range.counted =
            std::max<std::ptrdiff_t>(0, std::min(end, in + counted_after) - std::max(start, -counted_before));
        return range;
    }

    // What a window covers at most.
    std::ptrdiff_t longest() const { return std::min(in, kernel); }

    // The windows that lie inside the input with all their length: [first, last).
    std::array<std::ptrdiff_t, 2> whole() const {
        const std::ptrdiff_t first = before > 0 ? (before + stride - 1) / stride : 0;
        const std::ptrdiff_t room = in + before - kernel;
        const std::ptrdiff_t last = room < 0 ? 0 : std::min(out, room / stride + 1);
        return {std::min(first, out), std::max(std::min(first, out), last)};
    }
};

struct Windows {
    WindowAxis slices, rows, columns;
    std::uint8_t padding = 0; // what averages of bytes take for padding that they count
    bool halves_down = false; // averages of bytes that end in one half
};

// `memory` has room for sums of a row of the input and of one of the output.
using WindowSum = std::int64_t;
void maxima(const Grid<const float>& in, const Grid<float>& out, const Windows& windows, WindowSum* memory);
void maxima(const Grid<const std::uint8_t>& in, const Grid<std::uint8_t>& out, const Windows& windows,
            WindowSum* memory);
void averages(const Grid<const float>& in, const Grid<float>& out, const Windows& windows, WindowSum* memory);
void averages(const Grid<const std::uint8_t>& in, const Grid<std::uint8_t>& out, const Windows& windows,
              WindowSum* memory);

// Maxima of single slices, and where in its plane each of them lies: row x width + column, the first of equal ones.
void maxima_with_places(const Grid<const float>& in, const Grid<float>& out, const Grid<float>& places,
                        const Windows& windows);

} // namespace nyxe::engine
