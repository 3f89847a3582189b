#include <algorithm>

#include "base/view.h"
#include "kinetta/images.h"

namespace nyxe {

namespace {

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

template <class T, class Byte> View<T> plane(Byte* data, std::int64_t pitch, std::int64_t width, std::int64_t height) {
    return {reinterpret_cast<T*>(data), static_cast<int>(width / static_cast<std::int64_t>(sizeof(T))),
            static_cast<int>(height), pitch};
}

struct Pair { // no alignment asked for
    std::uint8_t first, second;
};

} // namespace

void kinetta_RotatePlane8(std::int64_t angle, const std::uint8_t* source, std::int64_t source_pitch,
                          std::int64_t source_width, std::int64_t source_height, std::uint8_t* target,
                          std::int64_t target_pitch, std::int64_t target_width, std::int64_t target_height) {
    turn(angle, plane<const std::uint8_t>(source, source_pitch, source_width, source_height),
         plane<std::uint8_t>(target, target_pitch, target_width, target_height));
}

void kinetta_RotatePlane16(std::int64_t angle, const std::uint8_t* source, std::int64_t source_pitch,
                           std::int64_t source_width, std::int64_t source_height, std::uint8_t* target,
                           std::int64_t target_pitch, std::int64_t target_width, std::int64_t target_height) {
    turn(angle, plane<const Pair>(source, source_pitch, source_width, source_height),
         plane<Pair>(target, target_pitch, target_width, target_height));
}

} // namespace nyxe
