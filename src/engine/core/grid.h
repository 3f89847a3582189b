// Tensor data as the operators see them: five nested axes, each with a distance between neighbours, and one way to go
// through the elements of several tensors at once. Padding, broadcasting, cutting and reordering are all a matter of
// distances, so the operators themselves need no index arithmetic.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <tuple>
#include <type_traits>

#include "base/loops.h"
#include "engine/core/operators.h"

namespace nyxe::engine {

// From the outermost axis to the innermost: the axis numbers of five-dimensional layers.
enum GridAxis { kBatch, kChannel, kSlice, kRow, kColumn, kGridAxes };

// The records of a model image keep the depth last, in the order N, C, H, W, D.
inline constexpr GridAxis kAxisOfField[] = {kBatch, kChannel, kRow, kColumn, kSlice};

using Extents = std::array<std::ptrdiff_t, kGridAxes>;

template <class T> struct Grid {
    T* data = nullptr;
    Extents extent{};
    Extents step{}; // in elements; 0 repeats the same element

    operator Grid<const T>() const requires(!std::is_const_v<T>) { return {data, extent, step}; }

    std::ptrdiff_t size() const { return extent[0] * extent[1] * extent[2] * extent[3] * extent[4]; }

    // A stretch of one axis.
    Grid part(GridAxis axis, std::ptrdiff_t first, std::ptrdiff_t count) const {
        Grid result = *this;
        result.data += first * step[axis];
        result.extent[axis] = count;
        return result;
    }
    Grid at(GridAxis axis, std::ptrdiff_t index) const { return part(axis, index, 1); }

    T* row(std::ptrdiff_t batch, std::ptrdiff_t channel, std::ptrdiff_t slice, std::ptrdiff_t y) const {
        return data + batch * step[kBatch] + channel * step[kChannel] + slice * step[kSlice] + y * step[kRow];
    }
};

// The elements of a tensor between layers.
template <class T> Grid<T> grid(const KelN_Tensor& tensor) {
    assert(sizeof(T) == element_size(tensor.type));
    const TensorStrides distance = strides(tensor);
    const auto [n, c, h, w, d] = tensor.shape;
    const auto as_step = [](std::uint64_t value) { return static_cast<std::ptrdiff_t>(value); };
    Grid<T> result{
        reinterpret_cast<T*>(tensor.bound),
        {n, c, d, h, w},
        {as_step(distance.batch), as_step(distance.channel), as_step(distance.plane), as_step(distance.row), 1}};
    if (tensor.layout == kInterleaved) {
        result.step[kChannel] = 1;
        result.step[kColumn] = as_step(distance.column);
    }
    return result;
}

// Whether every input and output has this type.
inline bool all_are(std::uint32_t type, const LayerCall& call) {
    for (std::uint32_t i = 0; i < call.inputs(); ++i)
        if (call.input(i).type != type) return false;
    for (std::uint32_t i = 0; i < call.outputs(); ++i)
        if (call.output(i).type != type) return false;
    return true;
}

template <class T, class U> bool same_shape(const Grid<T>& a, const Grid<U>& b) { return a.extent == b.extent; }

// Elements that follow each other without padding, as constants do.
template <class T> Grid<const T> dense(const T* values, const Extents& extent) {
    Grid<const T> result{values, extent, {}};
    std::ptrdiff_t step = 1;
    for (int axis = kGridAxes - 1; axis >= 0; --axis) {
        result.step[axis] = step;
        step *= extent[axis];
    }
    return result;
}

// The same data repeated along every axis on which `extents` want more than its one element. False when they do not
// fit.
template <class T> bool spread(Grid<T>& grid, const Extents& extents) {
    for (int axis = 0; axis < kGridAxes; ++axis) {
        if (grid.extent[axis] == extents[axis]) continue;
        if (grid.extent[axis] != 1) return false;
        grid.step[axis] = 0;
    }
    grid.extent = extents;
    return true;
}

// Calls visit(part) for parts that follow each other, each of one channel and of at most kElements elements, so that
// they stay in the cache while several steps go over them. `part` cuts the same part out of any grid with these
// extents.
template <std::ptrdiff_t kElements = 32768, class Visit>
void for_cached_parts(const Extents& extent, const Visit& visit) {
    const std::ptrdiff_t columns = std::min(kElements, extent[kColumn]);
    const std::ptrdiff_t rows = columns > 0 ? kElements / columns : 1;
    for (std::ptrdiff_t n = 0; n < extent[kBatch]; ++n)
        for (std::ptrdiff_t c = 0; c < extent[kChannel]; ++c)
            for (std::ptrdiff_t d = 0; d < extent[kSlice]; ++d)
                for (std::ptrdiff_t y = 0; y < extent[kRow]; y += rows)
                    for (std::ptrdiff_t x = 0; x < extent[kColumn]; x += columns)
                        visit([&, n, c, d, y, x](const auto& grid) {
                            return grid.at(kBatch, n)
                                .at(kChannel, c)
                                .at(kSlice, d)
                                .part(kRow, y, std::min(rows, extent[kRow] - y))
                                .part(kColumn, x, std::min(columns, extent[kColumn] - x));
                        });
}

// One value a channel, repeated everywhere else: biases, slopes, bounds.
template <class T> Grid<const T> per_channel(const T* values, const Extents& extent) {
    return {values, extent, {0, 1, 0, 0, 0}};
}

// The larger of two values; what is no number stays none.
inline constexpr auto kLarger = [](auto a, auto b) { return a > b || a != a ? a : b; };

// Nested loops over K arrays at once. Axes that continue each other in every array become one, so dense tensors run as
// a single long line.
template <int K> class Loops {
public:
    using Steps = std::array<std::ptrdiff_t, K>;

    // From the outermost axis to the innermost.
    void add(std::ptrdiff_t extent, const Steps& steps) {
        if (extent <= 0) empty_ = true;
        if (extent == 1) return;
        if (count_ > 0 && continues(axes_[count_ - 1].steps, extent, steps)) {
            axes_[count_ - 1] = {axes_[count_ - 1].extent * extent, steps};
        } else {
            axes_[count_++] = {extent, steps};
        }
    }

    // Calls line(offset of its first element in each array, length, step in each array) for every innermost loop.
    template <class Line> void run(Line&& line) const {
        if (empty_) return;
        if (count_ == 0) return line(Steps{}, std::ptrdiff_t{1}, Steps{});
        const Axis& inner = axes_[count_ - 1];
        nest(0, Steps{}, [&](const Steps& offset) { line(offset, inner.extent, inner.steps); });
    }

private:
    struct Axis {
        std::ptrdiff_t extent;
        Steps steps;
    };

    static bool continues(const Steps& outer, std::ptrdiff_t extent, const Steps& inner) {
        for (int k = 0; k < K; ++k)
            if (outer[k] != extent * inner[k]) return false;
        return true;
    }

    template <class Visit> void nest(int axis, Steps offset, const Visit& visit) const {
        if (axis == count_ - 1) return visit(offset);
        for (std::ptrdiff_t i = 0; i < axes_[axis].extent; ++i) {
            nest(axis + 1, offset, visit);
            for (int k = 0; k < K; ++k) offset[k] += axes_[axis].steps[k];
        }
    }

    std::array<Axis, 2 * kGridAxes> axes_;
    int count_ = 0;
    bool empty_ = false;
};

namespace lines {

template <class T> struct Source {
    const T* data;
    std::ptrdiff_t step;
};
template <class T> struct Dense {
    const T* data;
    T operator[](std::ptrdiff_t i) const { return data[i]; }
};
template <class T> struct Repeated {
    T value;
    T operator[](std::ptrdiff_t) const { return value; }
};
template <class T> struct Spread {
    const T* data;
    std::ptrdiff_t step;
    T operator[](std::ptrdiff_t i) const { return data[i * step]; }
};
template <class T> Spread(T*, std::ptrdiff_t) -> Spread<T>;

// Calls use(readers...) with the kind of every source known to the compiler, so that it vectorises the loop in `use`.
template <class Use> void resolve(const Use& use) { use(); }
template <class Use, class T, class... Rest> void resolve(const Use& use, const Source<T>& first, const Rest&... rest) {
    const auto next = [&](const auto& reader) {
        resolve([&](const auto&... others) { use(reader, others...); }, rest...);
    };
    if (first.step == 1) return next(Dense<T>{first.data});
    next(Repeated<T>{*first.data});
}

} // namespace lines

// out = f(inputs...) for every element of `out`, whose extents hold for all. An input with a step of 0 along an axis is
// repeated there; `out` may be one of the inputs.
template <class Out, class F, class... In> void map(const Grid<Out>& out, const F& f, const Grid<In>&... in) {
    Loops<1 + sizeof...(In)> loops;
    for (int axis = 0; axis < kGridAxes; ++axis) loops.add(out.extent[axis], {out.step[axis], in.step[axis]...});
    loops.run([&](const auto& offset, std::ptrdiff_t length, const auto& step) {
        Out* const target = out.data + offset[0];
        int k = 0;
        // Flat: a call of f within the loops would keep them from being vectorised.
        const auto write = [&](auto... source) __attribute__((flatten)) {
            const F own = f; // else a byte written could change what f holds, for all that the compiler knows
            if (step[0] == 1) {
                NYXE_INDEPENDENT_STEPS
                for (std::ptrdiff_t i = 0; i < length; ++i) target[i] = own(source[i]...);
            } else {
                for (std::ptrdiff_t i = 0; i < length; ++i) target[i * step[0]] = own(source[i]...);
            }
        };
        const bool simple = step[0] == 1 && std::all_of(step.begin() + 1, step.end(), [](auto s) { return s < 2; });
        // Braces fix the order in which k counts.
        std::tuple<lines::Source<std::remove_const_t<In>>...> sources{
            lines::Source<std::remove_const_t<In>>{in.data + offset[++k], step[k]}...};
        if (simple) {
            std::apply([&](const auto&... source) { lines::resolve(write, source...); }, sources);
        } else {
            std::apply([&](const auto&... source) { write(lines::Spread{source.data, source.step}...); }, sources);
        }
    });
}

} // namespace nyxe::engine
