// Gives the layers of a net that is being built their environments on this processor, and their tensors the alignment
// that those expect.
#include <algorithm>
#include <iterator>

#include "engine/core/memory.h"
#include "engine/core/planner.h"
#include "engine/core/runner.h"
#include "engine/layers/convolution.h"

namespace nyxe::engine {
namespace {

using Op = KelN_OpType;

bool both(std::uint32_t a, std::uint32_t b, std::uint32_t value) { return a == value && b == value; }

// Whether the cached convolution computes this layer, from its parameters alone.
bool suits_cached_convolution(const LayerCall& call) {
    const auto& conv = call.layer<KelN_ConvLayer>();
    const std::uint32_t type = call.output().type;
    if (call.inputs() != 1 || call.outputs() != 1 || !both(conv.dilation_h, conv.dilation_w, 1) ||
        conv.channel_blocks != 1 || conv.border_type != kBorderConstant)
        return false;
    // Float layers need a border of 0 and an activation up to kPReluActivation. For the other type
    // that environment_id lets through, kU8, only the per-channel setting counts.
    if (type == kF32 ? conv.border_value != 0 || conv.activation > kPReluActivation : conv.per_channel != 0)
        return false;
    const bool three = both(conv.kernel_h, conv.kernel_w, 3);
    const bool step1 = both(conv.stride_h, conv.stride_w, 1);
    const bool step2 = both(conv.stride_h, conv.stride_w, 2);
    // As many groups as input and output channels means depthwise, for example 32, 32 and 32. This
    // test comes first, so a layer with one channel on both sides and one group counts as
    // depthwise too, and a 1x1 kernel is refused for it.
    if (both(call.input().shape[kC], call.output().shape[kC], conv.groups)) return three && (step1 || step2);
    const bool dense = (three && (step1 || step2)) || (both(conv.kernel_h, conv.kernel_w, 1) && step1);
    return dense && conv.groups == 1;
}

// What else it needs: the net's scratch tensor and weights in one of its own orders.
bool ready_for_cached_convolution(const LayerCall& call) {
    const KelN_NetExtension* more = extension(call.net);
    // The number of constants is tested here because the layout of the first one is read below.
    if (more == nullptr || more->scratch == 0 || call.constants() == 0) return false;
    const auto& conv = call.layer<KelN_ConvLayer>();
    const bool depthwise = both(call.input().shape[kC], call.output().shape[kC], conv.groups);
    const std::uint32_t order = call.constant(0).layout;
    // Depthwise weights are accepted in any layout, others only in layouts 35 to 38.
    return depthwise || (order >= 35 && order <= 38);
}

// Resets all axes to 1 and then sets just one: depth for five-dimensional tensors, width for kU8
// and kU16, channels otherwise. So a flat kU8 tensor gets 8 along its width, and a flat kF32
// tensor gets 4 along its channels.
void align(KelN_Tensor& tensor, bool five) {
    std::fill(std::begin(tensor.alignment), std::end(tensor.alignment), 1);
    const std::uint32_t step = tensor.type == kU8 ? 8 : 4;
    const bool by_rows = tensor.type == kU8 || tensor.type == kU16;
    tensor.alignment[five ? kD : by_rows ? kW : kC] = step;
}

// Returns 0 if the layer has no operator for this type. The cached convolution is preferred where
// it applies. The `wide` operator stands in for a missing `processor` one, but not for kU8 and
// kU16, which then get 0.
std::uint32_t environment_id(const LayerCall& call, const KelN_LayerClass& layer, const KelN_Tensor& tensor,
                             bool five) {
    const OperatorEnvironments& ids = layer.environments;
    if (five) return tensor.type == kF32 || tensor.type == kU8 ? ids.deep : 0;
    if (layer.type == Op::Conv && (tensor.type == kF32 || tensor.type == kU8) && suits_cached_convolution(call) &&
        ready_for_cached_convolution(call))
        return kCachedConvolutionId;
    const bool narrow = tensor.type == kU8 || tensor.type == kU16;
    return ids.processor != 0 || narrow ? ids.processor : ids.wide;
}

// Expects a layer that has no environment yet. The first output, or the input if there is none,
// decides the type; five dimensions in either the first output or the first input select the deep
// operators.
std::uint32_t create_environment(KelN_Device&, KelN_Net& net, std::uint32_t offset) {
    if (offset == 0 || net.at<KelN_Layer>(offset).environment != 0) return kNetInvalid;
    const LayerCall call{net, offset};
    const KelN_LayerClass* layer = find_layer_class(call);
    if (layer == nullptr || (call.inputs() == 0 && call.outputs() == 0)) return kNetInvalid;

    // Output layers have only an input. Fixed-point layers keep the alignment that their writer gave them.
    KelN_Tensor& first = call.outputs() > 0 ? call.output() : call.input();
    const bool five = first.layout == kPlanar5D || (call.inputs() > 0 && call.input().layout == kPlanar5D);
    const bool keeps = layer->type == Op::Op64 || layer->type == Op::FixPoint;
    // Each output is aligned by its own layout. Inputs are left as they are.
    for (std::uint32_t i = 0; i < call.outputs() && !keeps; ++i)
        align(call.output(i), call.output(i).layout == kPlanar5D);

    const std::uint32_t id = environment_id(call, *layer, first, five);
    // An id of 0 creates nothing and ends in the same kNetTooSmall as an object that could not be
    // created.
    const std::uint32_t environment = id != 0 ? qubo_object_new(net, kIdBit | id) : 0;
    call.layer().environment = environment;
    return environment != 0 ? kNetOk : kNetTooSmall;
}

std::uint32_t create_planner(KelN_Device&, KelN_Net& net, std::uint32_t* planner) {
    // *planner is written only if a planner was created. The result is kNetOk either way, so a
    // caller has to look at *planner.
    if (const std::uint32_t created = KelN_MemPlanner_Init(net); created != 0) *planner = created;
    return kNetOk;
}

std::uint32_t release(KelN_Device&) { return kNetOk; }
// Nothing to bind on this processor: run_on_cpu reaches scratch memory through the net's workspace
// pointer.
std::uint32_t bind_memory(KelN_Device&, KelN_Net&, std::uint32_t) { return kNetOk; }
void unbind_memory(KelN_Device&, KelN_Net&, std::uint32_t) {}

constexpr KelN_DeviceOps kOperations = {
    nullptr, release, bind_memory, unbind_memory, create_planner, create_environment, nullptr};

} // namespace

// constinit has the table pointer in place before any dynamic initialisation runs, so other static
// objects may use the device.
constinit KelN_Device kCpuDevice = {&kOperations, kRunnerCpu};

bool is_cpu_environment(const KelN_LayerClass& layer, std::uint32_t id) {
    const OperatorEnvironments& ids = layer.environments;
    // Ids that a class does not have are 0, so an id of 0 is refused before it can match one of
    // them. Which operator suits the tensor's type is not tested here, only that it belongs to the
    // class.
    return id != 0 && (id == ids.processor || id == ids.wide || id == ids.deep ||
                       (layer.type == Op::Conv && id == kCachedConvolutionId));
}

} // namespace nyxe::engine
