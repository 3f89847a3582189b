// Filters that go down a frame keep only the rows they still need, so that these stay in the processor's cache.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <new>

#include "base/buffer.h"

namespace nyxe::vanto {

// The last few rows that were read. Each goes on beyond its ends, where its last values are repeated.
class RecentRows {
public:
    static constexpr int kMostMargin = 8;

    RecentRows(int count, int width, int margin)
        : count_(count), width_(width), margin_(margin), pitch_(width + 2 * kMostMargin),
          values_(static_cast<std::size_t>(count) * static_cast<std::size_t>(pitch_)) {
        if (!values_) throw std::bad_alloc();
    }

    // Rows above the frame, by less than `count`, have a place too.
    std::uint16_t* operator[](int y) const { return values_.data() + (y + count_) % count_ * pitch_ + kMostMargin; }

    void end_row(int y) const {
        std::uint16_t* row = (*this)[y];
        std::memcpy(row - margin_, row, sizeof(*row) * static_cast<std::size_t>(margin_));
        std::memcpy(row + width_, row + width_ - margin_, sizeof(*row) * static_cast<std::size_t>(margin_));
    }

private:
    int count_, width_, margin_, pitch_;
    Buffer<std::uint16_t> values_;
};

} // namespace nyxe::vanto
