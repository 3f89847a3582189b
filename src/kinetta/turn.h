// Turns of planes with any kind of sample.
#pragma once

#include <algorithm>
#include <cstdint>

#include "base/view.h"

namespace nyxe::kinetta {

// Square by square, so that neither the rows read nor the columns written leave the cache in between.
template <class T, class Place> void move_samples(View<const T> source, View<T> target, Place&& place) {
    constexpr int kSquare = 32;
    for (int top = 0; top < source.height(); top += kSquare)
        for (int left = 0; left < source.width(); left += kSquare)
            for (int x = left; x < std::min(left + kSquare, source.width()); ++x)
                for (int y = top; y < std::min(top + kSquare, source.height()); ++y) {
                    const auto [column, row] = place(x, y);
                    target.at(column, row) = source.at(x, y);
                }
}

// Clockwise by 90, 180 or 270 degrees; other angles write nothing. The target has the turned size.
template <class T> void turn(std::int64_t angle, View<const T> source, View<T> target) {
    if (source.empty() || target.data() == nullptr) return;
    struct Position {
        int column, row;
    };
    const int right = target.width() - 1;
    const int bottom = target.height() - 1;
    if (angle == 90) {
        const int last = source.height() - 1;
        move_samples(source, target, [=](int x, int y) { return Position{last - y, x}; });
    } else if (angle == 180) {
        for (int y = 0; y < source.height(); ++y)
            std::reverse_copy(source.row(y), source.row(y) + source.width(),
                              target.row(bottom - y) + right + 1 - source.width());
    } else if (angle == 270) {
        move_samples(source, target, [=](int x, int y) { return Position{y, bottom - x}; });
    }
}

} // namespace nyxe::kinetta
