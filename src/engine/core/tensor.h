// Where the elements of a tensor lie in the processor's memory. Writer, planner and operators all ask here.
#pragma once

#include <cassert>
#include <cstddef>
#include <cstdint>

#include "engine/core/records.h"

namespace nyxe::engine {

// A float of 16 bits. Compilers do not agree on its name.
#if defined(__clang__) || defined(__aarch64__)
using Half = __fp16;
#else
using Half = _Float16;
#endif

// Distances in elements. 4-byte types pad their planes and pack their rows, smaller ones the other way round; in the
// five-dimensional layout rows are padded for every type.
struct TensorStrides {
    std::uint64_t row, plane, channel, batch, all;
    std::uint64_t column = 1; // of interleaved tensors: from one pixel to the next
};

// Any distance that 64 bits cannot hold, or that no memory could, is kTooLarge.
inline constexpr std::uint64_t kTooLarge = std::uint64_t{1} << 48;
TensorStrides strides(const KelN_Tensor& tensor);
bool is_packed(const KelN_Tensor& tensor); // as fixed-point layers hand their numbers to others
std::uint64_t size_product(std::uint64_t a, std::uint64_t b);
std::uint64_t size_multiple(std::uint64_t value, std::uint64_t step); // the next one from `value` on

// Memory that a tensor takes, with its padding. Never above kTooLarge.
std::uint64_t tensor_bytes(const KelN_Tensor& tensor);

// A tensor's elements. What stands between the end of a row or plane and the start of the next has no meaning.
template <class T> class TensorView {
public:
    TensorView(T* data, const KelN_Tensor& tensor)
        : data_(data), batches(tensor.shape[kN]), channels(tensor.shape[kC]), height(tensor.shape[kH]),
          width(tensor.shape[kW]), depth(tensor.shape[kD]) {
        const TensorStrides distance = strides(tensor);
        row_stride = static_cast<std::size_t>(distance.row);
        plane_stride = static_cast<std::size_t>(distance.plane);
        channel_stride = static_cast<std::size_t>(distance.channel);
        batch_stride = static_cast<std::size_t>(distance.batch);
    }

    T* plane(std::size_t n, std::size_t c, std::size_t d = 0) const {
        assert(n < batches && c < channels && d < depth);
        return data_ + n * batch_stride + c * channel_stride + d * plane_stride;
    }
    T* row(std::size_t n, std::size_t c, std::size_t h, std::size_t d = 0) const {
        assert(h < height);
        return plane(n, c, d) + h * row_stride;
    }
    T& at(std::size_t n, std::size_t c, std::size_t h, std::size_t w, std::size_t d = 0) const {
        assert(w < width);
        return row(n, c, h, d)[w];
    }
    T* data() const { return data_; }

private:
    T* data_;

public:
    std::size_t batches, channels, height, width, depth;
    std::size_t row_stride, plane_stride, channel_stride, batch_stride;
};

// The view of a tensor between layers. T must be of its element type's size.
template <class T> TensorView<T> view(const KelN_Tensor& tensor) {
    assert(sizeof(T) == element_size(tensor.type));
    return {reinterpret_cast<T*>(tensor.bound), tensor};
}

} // namespace nyxe::engine
