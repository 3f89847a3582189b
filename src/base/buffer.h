// A block of memory from the phone's base library that frees itself and remembers its manager.
#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>
#include <utility>

#include "base/view.h"
#include "ostrel/ostrel.h"

namespace nyxe {

// Aligned to 64 bytes, not cleared, and empty when memory ran out: test it before use.
template <class T> class Buffer {
    static_assert(std::is_trivially_copyable_v<T>);

public:
    Buffer() = default;

    // A null manager means the heap.
    explicit Buffer(std::size_t count, void* manager = nullptr)
        : manager_(manager), data_(static_cast<T*>(OstMemAlloc(manager, static_cast<std::int64_t>(count * sizeof(T))))),
          size_(data_ != nullptr ? count : 0) {}

    Buffer(Buffer&& other) noexcept { swap(other); }
    Buffer& operator=(Buffer&& other) noexcept {
        Buffer(std::move(other)).swap(*this);
        return *this;
    }
    ~Buffer() { OstMemFree(manager_, data_); }

    explicit operator bool() const { return data_ != nullptr; }
    T* data() const { return data_; }
    std::size_t size() const { return size_; }
    T& operator[](std::size_t index) const { return data_[index]; }
    T* begin() const { return data_; }
    T* end() const { return data_ + size_; }

    // The buffer as a tight plane.
    View<T> plane(int width, int height) const { return {data_, width, height}; }

private:
    void swap(Buffer& other) noexcept {
        std::swap(manager_, other.manager_);
        std::swap(data_, other.data_);
        std::swap(size_, other.size_);
    }

    void* manager_ = nullptr;
    T* data_ = nullptr;
    std::size_t size_ = 0;
};

} // namespace nyxe
