// A typed window on the rows of an image plane. It owns nothing.
#pragma once

#include <cassert>
#include <cstddef>
#include <cstdint>
#include <type_traits>

namespace nyxe {

template <class T> class View {
public:
    using Byte = std::conditional_t<std::is_const_v<T>, const std::uint8_t, std::uint8_t>;

    View() = default;

    // `pitch` is the distance between rows in bytes.
    View(T* data, int width, int height, std::ptrdiff_t pitch)
        : data_(data), width_(width), height_(height), pitch_(pitch) {}

    // A tight plane: rows follow each other without padding.
    View(T* data, int width, int height) : View(data, width, height, static_cast<std::ptrdiff_t>(sizeof(T)) * width) {}

    // A view of mutable samples is also a view of constant ones.
    operator View<const T>() const { return {data_, width_, height_, pitch_}; }

    int width() const { return width_; }
    int height() const { return height_; }
    std::ptrdiff_t pitch() const { return pitch_; }
    bool empty() const { return data_ == nullptr || width_ <= 0 || height_ <= 0; }
    bool tight() const { return pitch_ == static_cast<std::ptrdiff_t>(sizeof(T)) * width_; }
    T* data() const { return data_; }

    T* row(int y) const {
        assert(y >= 0 && y < height_);
        return reinterpret_cast<T*>(reinterpret_cast<Byte*>(data_) + pitch_ * y);
    }

    T& at(int x, int y) const {
        assert(x >= 0 && x < width_);
        return row(y)[x];
    }

    View part(int left, int top, int width, int height) const {
        assert(left >= 0 && top >= 0 && left + width <= width_ && top + height <= height_);
        return {height > 0 ? row(top) + left : data_, width, height, pitch_};
    }

private:
    T* data_ = nullptr;
    int width_ = 0;
    int height_ = 0;
    std::ptrdiff_t pitch_ = 0;
};

} // namespace nyxe
