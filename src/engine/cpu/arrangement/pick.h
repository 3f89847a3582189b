// Outputs whose every element is one of the input's, found by a rule for each axis: repeated tensors, cut pictures and
// enlarged ones.
#pragma once

#include "engine/core/grid.h"

namespace nyxe::engine {

// `index` takes an axis and a place on it in the output, and gives the place in the input, which must exist.
template <class T, class Index> void pick_elements(const Grid<T>& out, const Grid<const T>& in, const Index& index) {
    constexpr std::ptrdiff_t kColumns = 1024;
    std::ptrdiff_t places[kColumns];
    for (std::ptrdiff_t first = 0; first < out.extent[kColumn]; first += kColumns) {
        const std::ptrdiff_t count = std::min(kColumns, out.extent[kColumn] - first);
        bool together = out.step[kColumn] == 1;
        for (std::ptrdiff_t x = 0; x < count; ++x) {
            places[x] = index(kColumn, first + x) * in.step[kColumn];
            together = together && places[x] == places[0] + x;
        }
        const auto fill_row = [&](T* to, const T* from) {
            if (together) {
                for (std::ptrdiff_t x = 0; x < count; ++x) to[x] = from[places[0] + x];
            } else {
                for (std::ptrdiff_t x = 0; x < count; ++x) to[x * out.step[kColumn]] = from[places[x]];
            }
        };
        const T* last_from = nullptr;
        const T* last_to = nullptr;
        for (std::ptrdiff_t n = 0; n < out.extent[kBatch]; ++n)
            for (std::ptrdiff_t c = 0; c < out.extent[kChannel]; ++c)
                for (std::ptrdiff_t d = 0; d < out.extent[kSlice]; ++d)
                    for (std::ptrdiff_t y = 0; y < out.extent[kRow]; ++y) {
                        T* const to = out.row(n, c, d, y) + first * out.step[kColumn];
                        const T* const from =
                            in.row(index(kBatch, n), index(kChannel, c), index(kSlice, d), index(kRow, y));
                        if (from == last_from && out.step[kColumn] == 1) {
                            for (std::ptrdiff_t x = 0; x < count; ++x) to[x] = last_to[x]; // faster than picking again
                        } else {
                            fill_row(to, from);
                        }
                        last_from = from;
                        last_to = to;
                    }
    }
}

} // namespace nyxe::engine
