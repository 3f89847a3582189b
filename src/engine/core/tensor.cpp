#include "engine/core/tensor.h"

#include <algorithm>

namespace nyxe::engine {
namespace {

std::uint64_t times(std::uint64_t a, std::uint64_t b) {
    std::uint64_t product;
    return __builtin_mul_overflow(a, b, &product) ? kTooLarge : std::min(product, kTooLarge);
}

std::uint64_t align(std::uint64_t value, std::uint64_t step) {
    return step < 2 ? value : std::min((value + step - 1) / step * step, kTooLarge);
}

} // namespace

TensorStrides strides(const KelN_Tensor& tensor) {
    const std::uint32_t* shape = tensor.shape;
    const std::uint32_t* step = tensor.alignment;
    TensorStrides result;
    if (tensor.layout == kInterleaved) {
        result.column = align(shape[kC], step[kC]);
        result.row = times(result.column, align(shape[kW], step[kW]));
        result.plane = times(result.row, align(shape[kH], step[kH]));
        result.channel = result.plane;
        result.batch = times(result.plane, shape[kD]);
    } else {
        const bool five = tensor.layout == kPlanar5D;
        // The packed forms of fixed-point layers pad their rows by the batch's step, or their batches by that of the
        // height.
        result.row = align(shape[kW], step[kN] > 1 ? step[kN] : five ? step[kD] : step[kW]);
        result.plane = times(result.row, shape[kH]);
        if (!five) result.plane = align(result.plane, step[kC]);
        result.channel = times(result.plane, shape[kD]);
        result.batch = times(result.channel, align(shape[kC], step[kH]));
    }
    result.all = times(result.batch, shape[kN]);
    return result;
}

std::uint64_t tensor_bytes(const KelN_Tensor& tensor) { return times(strides(tensor).all, element_size(tensor.type)); }

} // namespace nyxe::engine
