/*
 * Computes maxima and averages over sliding windows, one output row at a time and in two passes.
 * First the input rows that a window covers are folded, element by element, into a single row;
 * then that row is folded along its columns, once for each output column. slide drives both passes
 * and hands the result to a callback that copies maxima or divides sums. Both scratch rows lie in
 * the caller's memory and are overwritten for the next output row, so a callback must use its
 * values before it returns. Maxima with places search each window directly, because folding keeps
 * values but not positions.
 */
#include "engine/cpu/pooling/windows.h"

#include <cmath>

namespace nyxe::engine {
namespace {

constexpr auto kSum = [](auto a, auto b) { return a + b; };

// Folds the rows that a window covers into one.
template <class T, class Value, class Fold>
void fold_rows(const Grid<const T>& in, std::ptrdiff_t n, std::ptrdiff_t c, const WindowRange& slices,
               const WindowRange& rows, Value* folded, const Fold& fold) {
    const std::ptrdiff_t width = in.extent[kColumn];
    // The first row is copied instead of being folded into a start value, so maxima need no lowest
    // value and sums no zero. A range holds at least one element even when its window misses the
    // input, so `folded` is filled in that case too.
    bool first = true;
    for (std::ptrdiff_t d = slices.first; d < slices.last; ++d)
        for (std::ptrdiff_t y = rows.first; y < rows.last; ++y) {
            const T* row = in.row(n, c, d, y);
            if (first) {
                // Copying also converts, so bytes are widened to Value before sums grow beyond a
                // byte.
                std::copy_n(row, width, folded);
            } else {
                for (std::ptrdiff_t x = 0; x < width; ++x) folded[x] = fold(folded[x], static_cast<Value>(row[x]));
            }
            first = false;
        }
}

// With the stride known, the compiler vectorises over neighbouring windows.
template <int kStride, class Value, class Fold>
void fold_neighbours(const Value* from, Value* result, std::ptrdiff_t windows, std::ptrdiff_t kernel,
                     std::ptrdiff_t stride, const Fold& fold) {
    // A stride of 0 in the template stands for one known only at run time.
    if (kStride != 0) stride = kStride;
    // Goes through the kernel position by position and, inside that, over all windows, so that no
    // step of the inner loop waits for the one before. With stride 2 and kernel 3, window 1 starts
    // with from[2] and then takes in from[3] and from[4].
    for (std::ptrdiff_t i = 0; i < windows; ++i) result[i] = from[i * stride];
    for (std::ptrdiff_t k = 1; k < kernel; ++k)
        for (std::ptrdiff_t i = 0; i < windows; ++i) result[i] = fold(result[i], from[i * stride + k]);
}

template <class Value, class Fold>
void fold_columns(const Value* folded, Value* result, const WindowAxis& axis, const Fold& fold) {
    constexpr std::ptrdiff_t kWorthVectors = 8;
    auto [first, last] = axis.whole();
    // With fewer than 8 whole windows the middle stretch becomes empty, and the last call of
    // one_by_one takes them along with the cut ones.
    if (last - first < kWorthVectors) last = first;
    // Serves windows cut at a border, whose lengths differ; range() keeps them inside the row.
    const auto one_by_one = [&](std::ptrdiff_t from, std::ptrdiff_t to) {
        for (std::ptrdiff_t i = from; i < to; ++i) {
            const WindowRange range = axis.range(i);
            Value value = folded[range.first];
            for (std::ptrdiff_t x = range.first + 1; x < range.last; ++x) value = fold(value, folded[x]);
            result[i] = value;
        }
    };
    one_by_one(0, first);
    // Start of the first whole window. With before 1 and stride 2, first is 1 and the offset 1 * 2
    // - 1 = 1; window 0 would start at -1 and is left to one_by_one.
    const Value* inner = folded + first * axis.stride - axis.before;
    if (axis.stride == 1) {
        fold_neighbours<1>(inner, result + first, last - first, axis.kernel, 1, fold);
    } else if (axis.stride == 2) {
        fold_neighbours<2>(inner, result + first, last - first, axis.kernel, 2, fold);
    } else if (last > first) {
        fold_neighbours<0>(inner, result + first, last - first, axis.kernel, axis.stride, fold);
    }
    one_by_one(last, axis.out);
}

// Calls finish(folded values, output row, slice range, row range) for every row of the output.
template <class Value, class T, class Fold, class Finish>
void slide(const Grid<const T>& in, const Grid<T>& out, const Windows& windows, WindowSum* memory, const Fold& fold,
           const Finish& finish) {
    // The scratch is measured in 64-bit elements, so both rows fit for each Value used here, from
    // bytes to 64-bit sums.
    Value* folded = reinterpret_cast<Value*>(memory);
    Value* result = folded + in.extent[kColumn];
    for (std::ptrdiff_t n = 0; n < out.extent[kBatch]; ++n)
        for (std::ptrdiff_t c = 0; c < out.extent[kChannel]; ++c)
            for (std::ptrdiff_t d = 0; d < out.extent[kSlice]; ++d)
                for (std::ptrdiff_t y = 0; y < out.extent[kRow]; ++y) {
                    const WindowRange slices = windows.slices.range(d);
                    const WindowRange rows = windows.rows.range(y);
                    // Nothing is carried over between output rows: input rows shared by
                    // overlapping windows are folded again.
                    fold_rows(in, n, c, slices, rows, folded, fold);
                    fold_columns(folded, result, windows.columns, fold);
                    finish(result, out.row(n, c, d, y), slices, rows);
                }
}

// Folds in the element type itself, so a finished row needs only to be copied.
template <class T>
void find_maxima(const Grid<const T>& in, const Grid<T>& out, const Windows& windows, WindowSum* memory) {
    slide<T>(in, out, windows, memory, kLarger, [&](const T* largest, T* row, const auto&, const auto&) {
        std::copy_n(largest, out.extent[kColumn], row);
    });
}

// Calls value(first, last, positions inside, positions counted) for stretches of windows of one kind.
template <class Stretch> void for_stretches(const WindowAxis& axis, const Stretch& stretch) {
    // Whole windows have the same counts, so one range stands for them all, while each cut window
    // is a stretch of its own. With in 5, out 5, kernel 3, stride 1 and before 1, the stretches
    // are window 0, windows 1 to 3 and window 4.
    const auto [first, last] = axis.whole();
    for (std::ptrdiff_t i = 0; i < first; ++i) stretch(i, i + 1, axis.range(i));
    if (last > first) stretch(first, last, axis.range(first));
    for (std::ptrdiff_t i = last; i < axis.out; ++i) stretch(i, i + 1, axis.range(i));
}

template <class Sum>
void average_bytes(const Grid<const std::uint8_t>& in, const Grid<std::uint8_t>& out, const Windows& windows,
                   WindowSum* memory) {
    slide<Sum>(in, out, windows, memory, kSum,
               [&](const Sum* sums, std::uint8_t* row, const WindowRange& slices, const WindowRange& rows) {
                   for_stretches(
                       windows.columns, [&](std::ptrdiff_t first, std::ptrdiff_t last, const WindowRange& columns) {
                           // Doubles hold all of these exactly, and unlike integers they are divided in vectors.
                           const double inside = 1.0 * slices.inside * rows.inside * columns.inside;
                           const double counted = 1.0 * slices.counted * rows.counted * columns.counted;
                           // Positions that are counted but not inside are padding, and each adds
                           // windows.padding to the sum. The lower limit of 1 prevents a division
                           // by zero when no position is counted.
                           const double padding = (counted - inside) * windows.padding, count = std::max(counted, 1.0);
                           // Rounds by adding one half before the cut to an integer. For sum 5 and
                           // count 2, (10 + 2) / 4 gives 3; with halves_down, (10 + 1) / 4 is cut
                           // to 2.
                           const double half = count - (windows.halves_down ? 1 : 0);
                           for (std::ptrdiff_t x = first; x < last; ++x) {
                               // A window that misses the input has still folded its nearest
                               // element, which must not enter the average.
                               const double sum = static_cast<double>(inside > 0 ? sums[x] : 0) + padding;
                               row[x] = static_cast<std::uint8_t>(static_cast<int>((2 * sum + half) / (2 * count)));
                           }
                       });
               });
}

} // namespace

void maxima(const Grid<const float>& in, const Grid<float>& out, const Windows& windows, WindowSum* memory) {
    find_maxima(in, out, windows, memory);
}

void maxima(const Grid<const std::uint8_t>& in, const Grid<std::uint8_t>& out, const Windows& windows,
            WindowSum* memory) {
    find_maxima(in, out, windows, memory);
}

void averages(const Grid<const float>& in, const Grid<float>& out, const Windows& windows, WindowSum* memory) {
    slide<float>(
        in, out, windows, memory, kSum,
        [&](const float* sums, float* row, const WindowRange& slices, const WindowRange& rows) {
            for_stretches(windows.columns, [&](std::ptrdiff_t first, std::ptrdiff_t last, const WindowRange& columns) {
                // Counted padding only enlarges the divisor here and adds no value. A window that
                // covers nothing gives 0 instead of its nearest element.
                const bool empty = slices.inside * rows.inside * columns.inside == 0;
                const auto count = static_cast<float>(1.0 * slices.counted * rows.counted * columns.counted);
                for (std::ptrdiff_t x = first; x < last; ++x) row[x] = empty ? 0.0f : sums[x] / count;
            });
        });
}

// A sum of n bytes is at most 255 * n, so 32-bit sums serve windows of up to 2147483647 / 255 =
// 8421504 elements.
void averages(const Grid<const std::uint8_t>& in, const Grid<std::uint8_t>& out, const Windows& windows,
              WindowSum* memory) {
    // Sums of many megapixels exceed 32 bits.
    const bool is_small =
        windows.slices.longest() * windows.rows.longest() * windows.columns.longest() <= INT32_MAX / 255;
    (is_small ? average_bytes<std::int32_t> : average_bytes<std::int64_t>)(in, out, windows, memory);
}

void maxima_with_places(const Grid<const float>& in, const Grid<float>& out, const Grid<float>& places,
                        const Windows& windows) {
    for (std::ptrdiff_t n = 0; n < out.extent[kBatch]; ++n)
        for (std::ptrdiff_t c = 0; c < out.extent[kChannel]; ++c)
            for (std::ptrdiff_t oy = 0; oy < out.extent[kRow]; ++oy)
                for (std::ptrdiff_t ox = 0; ox < out.extent[kColumn]; ++ox) {
                    const WindowRange rows = windows.rows.range(oy);
                    const WindowRange columns = windows.columns.range(ox);
                    // Starting from the window's first element and replacing it only by a larger
                    // one keeps the first of equal values. The first NaN replaces any number and
                    // then stays, since nothing compares larger than it. In a plane 5 columns
                    // wide, row 2 and column 3 give place 13.
                    std::ptrdiff_t place = rows.first * in.extent[kColumn] + columns.first;
                    float largest = *(in.row(n, c, 0, rows.first) + columns.first);
                    for (std::ptrdiff_t y = rows.first; y < rows.last; ++y)
                        for (std::ptrdiff_t x = columns.first; x < columns.last; ++x)
                            if (const float value = in.row(n, c, 0, y)[x];
                                value > largest || (std::isnan(value) && !std::isnan(largest))) {
                                largest = value;
                                place = y * in.extent[kColumn] + x;
                            }
                    out.row(n, c, 0, oy)[ox] = largest;
                    places.row(n, c, 0, oy)[ox] = static_cast<float>(place);
                }
}

} // namespace nyxe::engine
