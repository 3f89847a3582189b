// The caller's buffer behind an input or output of a net, and copies between it and a tensor.
#pragma once

#include <cstdint>
#include <cstring>

#include "engine/core/operators.h"

namespace nyxe::engine {

// Distances in elements between neighbours of each axis.
struct Placement {
    std::uint64_t n, c, h, w, d;

    // Whether elements of this shape lie in the same places.
    bool same(const Placement& other, const std::uint32_t* shape) const {
        const std::uint64_t a[] = {n, c, h, w, d};
        const std::uint64_t b[] = {other.n, other.c, other.h, other.w, other.d};
        for (int axis = kN; axis <= kD; ++axis)
            if (shape[axis] > 1 && a[axis] != b[axis]) return false;
        return true;
    }
};

// For the planar and the interleaved layouts.
Placement host_placement(const KelN_IOLayer& io);
// The same for what this processor writes: batches of 32-bit elements follow each other without a step of their own.
Placement output_placement(const KelN_IOLayer& io);
Placement tensor_placement(const KelN_Tensor& tensor);
// Elements one after the other, in the order N, C, D, H, W.
Placement tight_placement(const std::uint32_t* shape);

std::uint64_t align_host(std::uint64_t value, std::uint32_t step);

// The tensor's own memory again, after a run that used the caller's buffer in its place.
void restore_memory(KelN_Net& net, KelN_Tensor& tensor);

// Copies every element of a shape, each through `convert`.
template <class From, class To, class Convert>
void copy_elements(const From* from, const Placement& source, To* to, const Placement& target,
                   const std::uint32_t* shape, Convert convert) {
    for (std::uint64_t n = 0; n < shape[kN]; ++n)
        for (std::uint64_t c = 0; c < shape[kC]; ++c)
            for (std::uint64_t d = 0; d < shape[kD]; ++d)
                for (std::uint64_t h = 0; h < shape[kH]; ++h) {
                    const From* in = from + n * source.n + c * source.c + d * source.d + h * source.h;
                    To* out = to + n * target.n + c * target.c + d * target.d + h * target.h;
                    for (std::uint64_t w = 0; w < shape[kW]; ++w) out[w * target.w] = convert(in[w * source.w]);
                }
}

template <class T>
void copy_elements(const T* from, const Placement& source, T* to, const Placement& target, const std::uint32_t* shape) {
    if (source.w != 1 || target.w != 1)
        return copy_elements(from, source, to, target, shape, [](T value) { return value; });
    for (std::uint64_t n = 0; n < shape[kN]; ++n)
        for (std::uint64_t c = 0; c < shape[kC]; ++c)
            for (std::uint64_t d = 0; d < shape[kD]; ++d)
                for (std::uint64_t h = 0; h < shape[kH]; ++h)
                    std::memcpy(to + n * target.n + c * target.c + d * target.d + h * target.h,
                                from + n * source.n + c * source.c + d * source.d + h * source.h,
                                shape[kW] * sizeof(T));
}

} // namespace nyxe::engine
