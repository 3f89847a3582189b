#include "engine/core/tensor.h"

#include <algorithm>

namespace nyxe::engine {

std::uint64_t size_product(std::uint64_t a, std::uint64_t b) {
    std::uint64_t product;
    return __builtin_mul_overflow(a, b, &product) ? kTooLarge : std::min(product, kTooLarge);
}

std::uint64_t size_multiple(std::uint64_t value, std::uint64_t step) {
    return step < 2 ? value : std::min((value + step - 1) / step * step, kTooLarge);
}

bool is_packed(const KelN_Tensor& tensor) {
    const std::uint32_t* step = tensor.alignment;
    return step[kN] > 1 || (step[kC] < 2 && step[kH] > 1);
}

TensorStrides strides(const KelN_Tensor& tensor) {
    const std::uint32_t* shape = tensor.shape;
    const std::uint32_t* step = tensor.alignment;
    TensorStrides result;
    if (tensor.layout == kInterleaved) {
        result.column = size_multiple(shape[kC], step[kC]);
        result.row = size_product(result.column, size_multiple(shape[kW], step[kW]));
        result.plane = size_product(result.row, size_multiple(shape[kH], step[kH]));
        result.channel = result.plane;
        result.batch = size_product(result.plane, shape[kD]);
    } else if (is_packed(tensor)) {
        // The packed forms of fixed-point layers pad their rows by the batch's step, or their batches by that of the
        // height. No other step counts.
        result.row = size_multiple(shape[kW], step[kN]);
        result.plane = size_product(result.row, shape[kH]);
        result.channel = size_product(result.plane, shape[kD]);
        result.batch = size_product(result.channel, size_multiple(shape[kC], step[kN] > 1 ? 1 : step[kH]));
    } else {
        const bool five = tensor.layout == kPlanar5D;
        result.row = size_multiple(shape[kW], step[five ? kD : kW]);
        result.plane = size_product(result.row, shape[kH]);
        if (!five) result.plane = size_multiple(result.plane, step[kC]);
        result.channel = size_product(result.plane, shape[kD]);
        result.batch = size_product(result.channel, shape[kC]);
    }
    result.all = size_product(result.batch, shape[kN]);
    return result;
}

std::uint64_t tensor_bytes(const KelN_Tensor& tensor) {
    return size_product(strides(tensor).all, element_size(tensor.type));
}

} // namespace nyxe::engine
