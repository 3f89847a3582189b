// Gives the layers of a net that is being built their environments on the GPU.
#include <algorithm>
#include <iterator>

#include "engine/core/memory.h"
#include "engine/core/net.h"
#include "engine/core/runner.h"
#include "engine/core/shared_record.h"
#include "engine/layers/convolution.h"
#include "engine/opencl/operators.h"
#include "engine/opencl/planner.h"

namespace nyxe::engine {
namespace {

using Op = KelN_OpType;

struct EnvironmentOf {
    Op type;
    std::uint32_t id;
};

// Environments that other writers choose too.
constexpr EnvironmentOf kOthers[] = {{Op::Conv, 312},  {Op::Conv, 640},  {Op::Conv3D, 453},
                                     {Op::Scale, 701}, {Op::Scale, 823}, {Op::Op24, 823}};

constexpr std::uint32_t kConvolution = 123, kTransformedConvolution = 312, kConvolutionByInput = 640;
// Writers choose them for layers that they found to have nothing to do.
constexpr std::uint32_t kNothing[] = {275, 278, 302};

// The GPU has no bytes between layers, no record of where a maximum came from, and no windows of three dimensions.
bool suits_gpu(const LayerCall& call, Op type) {
    const auto is_float = [](const KelN_Tensor& tensor) { return tensor.type == kF32 || tensor.type == kF16; };
    for (std::uint32_t i = 0; i < call.inputs(); ++i)
        if (!is_float(call.input(i))) return false;
    for (std::uint32_t i = 0; i < call.outputs(); ++i)
        if (!is_float(call.output(i))) return false;
    if (type == Op::BilateralSliceApply) return false;          // no GPU has its kernel
    if (type == Op::DeConv && call.inputs() != 1) return false; // its weights are constants
    if (type == Op::Pooling3D && call.layer<KelN_Pooling3DLayer>().global == 0) return false;
    return (type != Op::Pooling && type != Op::Pooling3D) || call.outputs() == 1;
}

// Transformed convolutions pay when many channels share the transforms.
bool gains_by_transforms(const LayerCall& call) {
    constexpr std::uint32_t kMany = 64;
    const auto& conv = call.layer<KelN_ConvLayer>();
    return conv.kernel_h == 3 && conv.kernel_w == 3 && conv.stride_h == 1 && conv.stride_w == 1 &&
           conv.dilation_h == 1 && conv.dilation_w == 1 && conv.groups == 1 && conv.border_type == kBorderConstant &&
           conv.border_value == 0 && std::min(call.input().shape[kC], conv.channels) >= kMany;
}

std::uint32_t convolution_id(const LayerCall& call) {
    if (call.inputs() > 1) return kConvolutionByInput;
    return gains_by_transforms(call) ? kTransformedConvolution : kConvolution;
}

std::uint32_t create_environment(KelN_Device&, KelN_Net& net, std::uint32_t offset) {
    if (offset == 0 || net.at<KelN_Layer>(offset).environment != 0) return kNetInvalid;
    const LayerCall call{net, offset};
    const KelN_LayerClass* layer = find_layer_class(call);
    if (layer == nullptr) return kNetInvalid;
    const std::uint32_t id = layer->type == Op::Conv ? convolution_id(call) : layer->environments.gpu;
    if (id == 0 || !suits_gpu(call, layer->type)) return kNetTooSmall;
    call.layer().environment = qubo_object_new(net, kIdBit | id);
    return call.layer().environment != 0 ? kNetOk : kNetTooSmall;
}

std::uint32_t create_planner(KelN_Device&, KelN_Net& net, std::uint32_t* planner) {
    if (plan_gpu_memory(net)) *planner = net.planner;
    return kNetOk;
}

// The runner opens the GPU for each net and uploads all constants at once.
std::uint32_t release(KelN_Device&) { return kNetOk; }
std::uint32_t bind_memory(KelN_Device&, KelN_Net&, std::uint32_t) { return kNetOk; }
void unbind_memory(KelN_Device&, KelN_Net& net, std::uint32_t constant) { net.at<KelN_Tensor>(constant).bound = 0; }

// Takes the statistics of the caller's record to the GPU.
std::uint32_t sync(KelN_Device&, KelN_Net& net) {
    if (shared_record(net) == nullptr) return kNetUnsupported;
    gpu_of(net).env().clear_status();
    if (const std::uint32_t result = KelN_Net_ReshapeIfDirty(net); result != kNetOk) return result;
    return for_all_layers(net, [](const LayerCall& call) -> std::uint32_t {
        return find_environment_class(call)->extra != nullptr ? gpu::take_statistics(OperatorCall{call, 0, nullptr})
                                                              : std::uint32_t{kNetOk};
    });
}

constexpr KelN_DeviceOps kOperations = {
    nullptr, release, bind_memory, unbind_memory, create_planner, create_environment, sync};

} // namespace

constinit KelN_Device kOpenClDevice = {&kOperations, kRunnerOpenCl};

bool is_gpu_environment(const KelN_LayerClass& layer, std::uint32_t id) {
    const bool inner = layer.type != Op::Input && layer.type != Op::Output;
    return (id != 0 && id == layer.environments.gpu) ||
           (inner && std::count(std::begin(kNothing), std::end(kNothing), id) != 0) ||
           std::any_of(std::begin(kOthers), std::end(kOthers),
                       [&](const EnvironmentOf& row) { return row.type == layer.type && row.id == id; });
}

} // namespace nyxe::engine
