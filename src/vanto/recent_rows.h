// Filters that go down a frame keep only the rows they still need, so that these stay in the processor's cache.
#pragma once

#include <cstddef>
#include <cstdint>
#include <new>

#include "base/buffer.h"

namespace nyxe::vanto {

// The last few rows that were read. Each goes on beyond its ends, where its last values are repeated: one in a plane, a
// pair in a row of Bayer samples, which has two colours.
class RecentRows {
public:
    RecentRows(int count, int width, int colours)
        : count_(count), width_(width), colours_(colours), pitch_(width + 2 * kRoom),
          values_(static_cast<std::size_t>(count) * static_cast<std::size_t>(pitch_)) {
        if (!values_) throw std::bad_alloc();
    }

    // Rows above the frame, by less than `count`, have a place too.
    std::uint16_t* operator[](int y) const { return values_.data() + (y + count_) % count_ * pitch_ + kRoom; }

    void end_row(int y) const {
        std::uint16_t* row = (*this)[y];
        for (int i = 0; i < kMargin; ++i) {
            row[i - kMargin] = row[i % colours_];
            row[width_ + i] = row[width_ - colours_ + i % colours_];
        }
    }

private:
    static constexpr int kMargin = 2;
    static constexpr int kRoom = 8; // for who reads eight values at a time

    int count_, width_, colours_, pitch_;
    Buffer<std::uint16_t> values_;
};

} // namespace nyxe::vanto
