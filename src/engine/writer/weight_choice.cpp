/*
 * Decides in which order a convolution's weights are stored for the processor, and what follows
 * from that. NetWriter asks fastest_order() for each layer, has arrange() pack the weights if the
 * answer is not kPlanar, and then sizes one scratch tensor for the packed 2D convolutions with
 * shared_scratch(). name_factors() comes last, once the layers have environments. Channel counts
 * are read from tensor shapes, so shapes must be inferred before the first step.
 */
#include "engine/writer/weight_choice.h"

#include <algorithm>

#include "engine/core/catalogue.h"
#include "engine/core/net.h"
#include "engine/cpu/convolution/cached.h"
#include "engine/cpu/convolution/convolution.h"
#include "engine/layers/convolution.h"
#include "engine/writer/weight_packing.h"

namespace nyxe::engine {
namespace {

// Transformed kernels need fewer products but more of everything else, which pays from this many channels on.
constexpr std::uint32_t kTransformedFrom = 32, kTransformedFrom3D = 4;

bool is_transformed_faster(const LayerCall& call) {
    const auto& conv = call.layer<KelN_ConvLayer>();
    const std::uint32_t ones[] = {conv.groups, conv.stride_h, conv.stride_w, conv.dilation_h, conv.dilation_w};
    // The transformed order stands for plain 3x3 kernels only, with zeros beyond the border. The
    // smaller channel count decides: 32 to 64 channels qualifies, 16 to 64 does not.
    return call.inputs() == 1 && call.input().type == kF32 && conv.kernel_h == 3 && conv.kernel_w == 3 &&
           std::all_of(std::begin(ones), std::end(ones), [](std::uint32_t value) { return value == 1; }) &&
           conv.border_type == kBorderConstant && conv.border_value == 0 && conv.channel_blocks == 1 &&
           std::min(call.input().shape[kC], call.output().shape[kC]) >= kTransformedFrom;
}

bool is_transformed_faster_3d(const LayerCall& call) {
    const auto& conv = call.layer<KelN_Conv3DLayer>();
    const std::uint32_t threes[] = {conv.kernel_d, conv.kernel_h, conv.kernel_w};
    const std::uint32_t ones[] = {conv.groups,     conv.stride_d,   conv.stride_h,  conv.stride_w,
                                  conv.dilation_d, conv.dilation_h, conv.dilation_w};
    const std::uint32_t* const out = call.output().shape;
    // The counts must equal the lengths of the two arrays, so a field added to either needs a new
    // number here. An output of depth 1 does not qualify, whatever its channels.
    return call.input().type == kF32 && std::ranges::count(threes, 3U) == 3 && std::ranges::count(ones, 1U) == 7 &&
           std::min(call.input().shape[kC], out[kC]) >= kTransformedFrom3D && out[kD] > 1 &&
           std::min(out[kH], out[kW]) >= 8; // or most of each vector is left out
}

template <class T> std::vector<std::uint8_t> bytes_of(const std::vector<T>& values) {
    const auto* first = reinterpret_cast<const std::uint8_t*>(values.data());
    return {first, first + values.size() * sizeof(T)};
}

} // namespace

std::uint32_t fastest_order(const LayerCall& call) {
    const KelN_OpType type = find_layer_class(call)->type;
    // kPlanar as the answer means that the weights stay as they are. That holds for weights that
    // are not a constant, and for those already packed, so a second pass changes nothing.
    if ((type != KelN_OpType::Conv && type != KelN_OpType::Conv3D) || call.constants() == 0 ||
        call.constant(0).layout != kPlanar)
        return kPlanar;
    if (type == KelN_OpType::Conv3D) return is_transformed_faster_3d(call) ? kTransformedBlocks3D : kBlocks3D;
    return is_transformed_faster(call) ? std::uint32_t{kTransformedBlocks} : std::uint32_t{kPlanar};
}

std::vector<std::uint8_t> arrange(const LayerCall& call, std::uint32_t order,
                                  const std::vector<std::uint8_t>& weights) {
    const KelN_Tensor& tensor = call.constant(0);
    const auto groups =
        static_cast<int>(find_layer_class(call)->type == KelN_OpType::Conv3D ? call.layer<KelN_Conv3DLayer>().groups
                                                                             : call.layer<KelN_ConvLayer>().groups);
    const auto inputs = static_cast<int>(call.input().shape[kC]), outputs = static_cast<int>(call.output().shape[kC]);
    const std::size_t count = weights.size() / element_size(tensor.type);
    // Widened before the product, which could overflow an int. Groups and both channel counts must
    // not be 0, since this and the next line divide by them.
    const std::size_t kernels = static_cast<std::size_t>(inputs) * outputs / groups;
    // The last number is the size of one kernel. With 32 inputs, 64 outputs, 2 groups and 3x3
    // kernels there are 1024 kernels in 9216 elements, which gives {2, 32, 16, 9}.
    const WeightShape shape{groups, outputs / groups, inputs / groups, static_cast<int>(count / kernels)};
    const auto packed = static_cast<KelN_WeightOrder>(order);
    if (tensor.type == kF32)
        return bytes_of(pack_weights(packed, shape, reinterpret_cast<const float*>(weights.data())));
    return pack_weights(packed, shape, weights.data(), static_cast<std::uint8_t>(tensor.zero_point));
}

std::uint64_t shared_scratch(KelN_Net& net) {
    std::uint64_t most = 0;
    for_all_layers(net, [&](const LayerCall& call) -> std::uint32_t {
        if (find_layer_class(call)->type != KelN_OpType::Conv || call.constants() == 0) return kNetOk;
        const std::uint32_t order = call.constant(0).layout;
        // Depends on the numbering of the orders: those that need the shared tensor must lie
        // between these two.
        if (order < kPointBlocks || order > kTransformedBlocks) return kNetOk;
        // The largest need and not the sum, because the convolutions use the one tensor in turn:
        // needs of 4096 and 1024 bytes give 4096.
        most = std::max({most, cached_capacity(call), cached_scratch(call)});
        return kNetOk;
    });
    return most;
}

void name_factors(const LayerCall& call) {
    if (find_layer_class(call)->type != KelN_OpType::Conv || call.layer<KelN_ConvLayer>().per_channel == 0 ||
        call.constants() < 4)
        return;
    // The environment must exist by now. It gets the offsets of constants 2 and 3, hence the check
    // for at least four.
    auto& environment = call.net.at<KelN_ConvOpEnv>(call.layer().environment);
    environment.multipliers = call.net.offset_of(&call.constant(2));
    environment.shifts = call.net.offset_of(&call.constant(3));
}

} // namespace nyxe::engine
