#include "engine/cpu/input_output/host_buffer.h"

#include "engine/core/planner.h"

namespace nyxe::engine {

std::uint64_t align_host(std::uint64_t value, std::uint32_t step) {
    return step < 2 ? value : (value + step - 1) / step * step;
}

Placement host_placement(const KelN_IOLayer& io) {
    const std::uint32_t* shape = io.shape;
    const std::uint32_t* step = io.alignment;
    Placement at;
    if (io.layout == kInterleaved || io.layout == kInterleaved5D) {
        at.c = 1;
        at.w = align_host(shape[kC], step[0]);
        at.h = align_host(at.w * shape[kW], step[1]);
        at.d = align_host(at.h * shape[kH], step[2]);
        at.n = io.layout == kInterleaved5D ? align_host(at.d * shape[kD], step[3]) : at.d * shape[kD];
        return at;
    }
    at.w = 1;
    at.h = align_host(shape[kW], step[0]);
    at.d = align_host(at.h * shape[kH], step[1]);
    const bool five = io.layout == kPlanar5D;
    at.c = five ? align_host(at.d * shape[kD], step[2]) : at.d * shape[kD];
    at.n = align_host(at.c * shape[kC], step[five ? 3 : 2]);
    return at;
}

Placement output_placement(const KelN_IOLayer& io) {
    Placement at = host_placement(io);
    if (io.layout == kPlanar && element_size(io.type) == 4) at.n = at.c * io.shape[kC];
    return at;
}

Placement tensor_placement(const KelN_Tensor& tensor) {
    const TensorStrides distance = strides(tensor);
    return {distance.batch, distance.channel, distance.row, 1, distance.plane};
}

Placement tight_placement(const std::uint32_t* shape) {
    Placement at;
    at.w = 1;
    at.h = shape[kW];
    at.d = size_product(at.h, shape[kH]);
    at.c = size_product(at.d, shape[kD]);
    at.n = size_product(at.c, shape[kC]);
    return at;
}

void restore_memory(KelN_Net& net, KelN_Tensor& tensor) { tensor.bound = planned_address(net, tensor); }

} // namespace nyxe::engine
