// An input for networks that take pictures.
#pragma once

#include <cmath>

#include "netpack/array.h"

namespace nyxe::tools {

// A soft light with noise.
inline Array picture(std::int64_t channels, std::int64_t side) {
    Array values{{1, channels, side, side}, onnx::TensorProto::FLOAT, {}};
    for (std::uint32_t i = 0; i < channels * side * side; ++i)
        values.values.push_back(0.3 + 0.2 * std::sin(static_cast<double>(i % side) * 0.1) +
                                (i * 2654435761u >> 20) / 40960.0);
    return values;
}

} // namespace nyxe::tools
