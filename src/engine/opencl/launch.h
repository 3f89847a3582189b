// How operators start their kernels.
//
//   return launch(call, "relu", items(call, call.output()), 0, call.input(), call.output(), Constant{0}, 1);
//
// A tensor passes its memory and its shape, a constant its values, and anything else itself. Kernels come in one form
// for each type of tensor; the type of the first tensor decides.
#pragma once

#include <tuple>

#include "engine/core/log.h"
#include "engine/opencl/gpu_net.h"
#include "engine/opencl/work_size.h"

namespace nyxe::engine {

// One of the layer's constants; an absent one is null.
struct Constant {
    std::uint32_t index;
};

// Where a work item makes `rows` rows of as many elements as there are lanes.
inline ocl::WorkSize items(const OperatorCall& call, const KelN_Tensor& tensor, int rows = 1) {
    const int lanes = gpu_of(call.net).lanes();
    return {(static_cast<int>(tensor.shape[kW]) + lanes - 1) / lanes,
            (static_cast<int>(tensor.shape[kH]) + rows - 1) / rows, static_cast<int>(planes(tensor))};
}

// The same of those that kernels read as Weights.
struct WeightsOf {
    std::uint32_t index;
};

namespace launching {

inline std::uint32_t type_of(const LayerCall& call) {
    return call.inputs() > 0 ? call.input().type : call.output().type;
}

inline auto arguments(const OperatorCall& call, const KelN_Tensor& tensor) {
    return std::tuple(gpu_of(call.net).seen(memory_of(tensor).memory), shape_of(tensor));
}
inline auto arguments(const OperatorCall& call, WeightsOf weights) {
    return std::tuple(gpu_of(call.net).seen(memory_of(call.constant(weights.index)).memory));
}
inline auto arguments(const OperatorCall& call, Constant constant) {
    const bool there = constant.index < call.constants();
    return std::tuple(there ? memory_of(call.constant(constant.index)).memory.buffer() : cl_mem{});
}
inline auto arguments(const OperatorCall&, const ocl::OclMem& buffer) { return std::tuple(buffer.buffer()); }
template <class Value> auto arguments(const OperatorCall&, const Value& value) { return std::tuple(value); }

// Whether the layer has what an argument makes kernels read.
template <class Value> bool provides(const OperatorCall&, const Value&) { return true; }
bool provides(const OperatorCall& call, const gpu::Activation& activation);

} // namespace launching

inline std::string kernel_name(const OperatorCall& call, const char* kernel) {
    return std::string("kernel_") + kernel + gpu_of(call.net).form(launching::type_of(call)).suffix();
}

// `group` is the size of a work group, for kernels whose items work together.
template <class... Arguments>
std::uint32_t launch(const OperatorCall& call, const char* kernel, ocl::WorkSize size, int group,
                     const Arguments&... values) {
    if (!(launching::provides(call, values) && ...))
        return KELN_FAIL(kNetInvalid, "Error: the layer at %u has no such activation.", call.offset);
    GpuNet& gpu = gpu_of(call.net);
    const std::string name = kernel_name(call, kernel);
    std::apply(
        [&](const auto&... each) {
            gpu.env().launch(name, kernel, size, group > 0 ? ocl::WorkSize{group, 1, 1} : local_size(call, size),
                             each...);
        },
        std::tuple_cat(launching::arguments(call, values)...));
    return gpu.env().failed() ? kNetNotLoaded : kNetOk;
}

} // namespace nyxe::engine
