// A convolution in three dimensions, slice by slice of the output: each is a flat convolution whose input channels are
// the slices that the kernel reaches.
#include "engine/cpu/convolution/convolution_3d.h"

#include <algorithm>

#include "engine/core/log.h"
#include "engine/cpu/convolution/layer_sweep.h"
#include "engine/cpu/convolution/weight_orders.h"

namespace nyxe::engine {
namespace {

// The positions of the layer's constants; the bias is asked for only when the layer has one.
enum Constant : std::uint32_t { kWeights, kBias };

// These layers number their borders otherwise.
constexpr Border kBorders[] = {Border::kConstant, Border::kReplicate, Border::kReflect, Border::kSymmetric};

int number(std::uint32_t value) { return static_cast<int>(value); }

// describe_3d calls this before the runs have checked that there are constants, so the count must
// be tested first.
bool is_transformed(const LayerCall& call) {
    return call.constants() > 0 && call.constant(kWeights).layout == kTransformedBlocks3D;
}

// Fills the sweep and returns false for shapes that do not agree. Setup, the scratch size and both
// runs go through it, so they judge a layer alike.
bool describe_3d(const LayerCall& call, Sweep& sweep) {
    const auto& conv = call.layer<KelN_Conv3DLayer>();
    const KelN_Tensor& in = call.input();
    const KelN_Tensor& out = call.output();
    const std::int64_t kernel = std::int64_t{conv.kernel_h} * conv.kernel_w;
    // Checks one axis in 64 bits. An input of 16 with pads of 2, size 3, dilation 1 and stride 2
    // leaves a rest of 18 - 2 - 1 = 15, and 15 / 2 + 1 = 8 is the only output accepted. The stride
    // is tested before it divides.
    const auto agrees = [](std::int64_t input, std::int64_t pads, std::int64_t size, std::int64_t dilation,
                           std::int64_t stride, std::int64_t output) {
        constexpr std::int64_t kMost = 1 << 26; // that can be counted with any stride
        const std::int64_t rest = input + pads - (size - 1) * dilation - 1;
        return input + pads <= kMost && size > 0 && stride > 0 && rest >= 0 && rest / stride + 1 == output;
    };
    // Groups of 0 must fail before the remainders, and the border type before it indexes kBorders.
    // The front pad has a bound of its own because agrees sees only the sum of both pads, while
    // run_slices subtracts the front one alone in int.
    if (conv.groups == 0 || in.shape[kC] % conv.groups != 0 || out.shape[kC] % conv.groups != 0 ||
        conv.border_type >= std::size(kBorders) || conv.pad_front < -(1 << 24) || kernel > INT32_MAX ||
        !agrees(in.shape[kH], std::int64_t{conv.pad_top} + conv.pad_bottom, conv.kernel_h, conv.dilation_h,
                conv.stride_h, out.shape[kH]) ||
        !agrees(in.shape[kW], std::int64_t{conv.pad_left} + conv.pad_right, conv.kernel_w, conv.dilation_w,
                conv.stride_w, out.shape[kW]) ||
        !agrees(in.shape[kD], std::int64_t{conv.pad_front} + conv.pad_back, conv.kernel_d, conv.dilation_d,
                conv.stride_d, out.shape[kD]))
        return false;
    describe_planes(call, conv.groups, sweep);
    describe_windows(conv, sweep);
    sweep.slices = number(conv.kernel_d);
    // The distance between neighbouring slices of the input, by which a slice's number becomes a
    // place in memory.
    sweep.slice_step = static_cast<std::ptrdiff_t>(strides(in).plane);
    sweep.border = kBorders[conv.border_type];
    sweep.transformed = is_transformed(call);
    // Comes last, since it judges the sweep with its slices filled in.
    return countable(sweep);
}

// The weights of one output channel; the leading 64-bit one keeps the product from being formed in
// int. Eight channels, three slices and nine taps make 216.
std::uint64_t kernel_values(const Sweep& sweep) {
    return std::uint64_t{1} * sweep.channels * sweep.slices * sweep.kernel_size;
}

// Rounded up to 16 so that the slice indices behind the sums start at a multiple of 16 from the
// scratch's start.
std::uint64_t sums_scratch(const LayerCall& call, const Sweep& sweep) {
    const std::uint64_t bytes = call.input().type == kU8 ? byte_scratch(sweep) : float_scratch(sweep);
    return (bytes + 15) / 16 * 16;
}

// Where the slices of a window come from, or of two; this stands between the sums and the transformed weights.
std::uint64_t slices_scratch(const Sweep& sweep) {
    // One index more than the kernel is deep, for the second window when two output slices run
    // together. A depth of 3 takes 4 ints, 16 bytes; a depth of 4 takes 20 bytes, rounded to 32.
    return (static_cast<std::uint64_t>(sweep.slices + 1) * sizeof(int) + 15) / 16 * 16;
}

// The weights in the order that their layout names, and the zero point of bytes. 0, or a code.
template <class Layer, class T>
std::uint32_t find_weights(const OperatorCall& call, Layer& sweep, std::byte* scratch, WeightRows<T>& weights,
                           std::int32_t& zero) {
    const auto& conv = call.layer<KelN_Conv3DLayer>();
    const KelN_Tensor& source = call.constant(kWeights);
    const std::uint64_t kernel = kernel_values(sweep);
    const auto step = static_cast<std::ptrdiff_t>(kernel);
    const std::uint64_t all = static_cast<std::uint64_t>(sweep.groups) * sweep.out_channels;
    // The output channels of one group, filled up to whole blocks of four.
    const std::uint64_t blocks = (static_cast<std::uint64_t>(sweep.out_channels) + 3) / 4 * 4;
    const bool depthwise = sweep.channels == 1 && sweep.out_channels == 1;
    // True for a kernel of the same size and stride on all three axes and without dilation.
    const auto is_cube = [&](std::uint32_t size, std::uint32_t stride) {
        return conv.kernel_d == size && conv.kernel_h == size && conv.kernel_w == size && conv.stride_d == stride &&
               conv.stride_h == stride && conv.stride_w == stride && conv.dilation_d == 1 && conv.dilation_h == 1 &&
               conv.dilation_w == 1;
    };
    std::uint64_t count = 0;
    // Only the low byte of the stored zero point counts. Float runs pass a variable for it too,
    // but do not use it.
    zero = source.zero_point & 255;
    switch (source.layout) {
    case kPlainOrder3D:
        // Plain weights have no blocks: each output channel is a row of its own, kernel values
        // long.
        if (!is_cube(3, 1)) return KELN_FAIL(kNetInvalid, "Don't have match implement in SLIDEW");
        if (conv.groups != 1) return kNetUnsupported;
        count = kernel * all;
        weights = {nullptr, 0, 0, step};
        break;
    case kBlocks3D: // blocks of four for each group
        // Depthwise layers block the channels across groups, others fill up each group alone. Six
        // depthwise groups with 27 taps need 27 * 8 = 216 values; two groups of five outputs with
        // 216 values a channel need 216 * 8 * 2 = 3456.
        count = depthwise ? kernel * ((all + 3) / 4 * 4) : kernel * blocks * sweep.groups;
        // The huge count puts every channel in a block, so the size of single rows is never needed
        // and stays 0.
        weights = {nullptr, INT32_MAX, 4 * step, 0};
        break;
    case kMatrixBlocks3D:
        if (conv.groups != 1) return kNetUnsupported;
        count = kernel * blocks;
        weights = {nullptr, INT32_MAX, 4 * step, 0};
        break;
    case kTransformedBlocks3D: {
        if (conv.groups != 1 || !is_cube(3, 1)) return kNetUnsupported;
        // Six outputs fill two blocks, so with four channels this is 64 * 8 * 4 = 2048 values.
        const std::uint64_t room = 64 * blocks * static_cast<std::uint64_t>(sweep.channels);
        // Byte layers store transformed weights in 16 bits, which do not fit WeightRows of T.
        // take_transformed gets the scratch behind the slice indices to work in, and this path
        // returns without setting weights.data below.
        if constexpr (sizeof(T) == 1) {
            const auto* stored = call.packed_data<std::int16_t>(kWeights, room);
            const bool taken = stored != nullptr && take_transformed(stored, sweep.channels, scratch, sweep, zero);
            return taken ? kNetOk : kNetInvalid;
        }
        count = room;
        break;
    }
    default: return kNetNotLoaded;
    }
    // Reached with the count of the chosen layout; weights that cannot be had under it end the run
    // as invalid.
    weights.data = call.packed_data<T>(kWeights, count);
    return weights.data != nullptr ? kNetOk : kNetInvalid;
}

// Runs every slice of every batch item. Groups in blocks of four have their weights apart.
template <class Layer, class T>
void run_slices(const OperatorCall& call, const Layer& sweep, std::byte* scratch, int* slices) {
    const auto& conv = call.layer<KelN_Conv3DLayer>();
    const KelN_Tensor& in = call.input();
    const KelN_Tensor& out = call.output();
    const std::ptrdiff_t plane = static_cast<std::ptrdiff_t>(strides(out).plane);
    // Blocks start afresh with each group here, so a group's weights cannot be reached by channel
    // number when its outputs are no multiple of four. Such groups are run one by one. Depthwise
    // weights are blocked across groups and stay in one run.
    const bool apart =
        sweep.weights.grouped > 0 && sweep.groups > 1 && !(sweep.channels == 1 && sweep.out_channels == 1);
    // Transformed weights yield two output slices at a time.
    const int depth = number(out.shape[kD]), together = sweep.transformed ? 2 : 1;
    for (std::uint32_t n = 0; n < out.shape[kN]; ++n) {
        for (int z = 0; z < depth; z += together) {
            // Two neighbouring windows share all but one slice each: with a depth of 3 the indices
            // 0 to 2 serve the first and 1 to 3 the second. This holds because find_weights takes
            // transformed weights only with a stride and dilation of 1.
            for (int i = 0; i < sweep.slices + together - 1; ++i) {
                // With a front pad of 1 and steps of 1, the first window reaches slices -1, 0 and
                // 1; border_index then settles what lies outside the input.
                const int slice = z * number(conv.stride_d) + i * number(conv.dilation_d) - conv.pad_front;
                slices[i] = border_index(slice, number(in.shape[kD]), sweep.border);
            }
            for (int group = 0; group < (apart ? sweep.groups : 1); ++group) {
                // A fresh copy for each group, so that the offsets added below do not pile up from
                // one group to the next.
                Layer part = sweep;
                part.slice_index = slices;
                // With a depth of 5 the pairs start at 0, 2 and 4, and slice 4 has no partner. The
                // step is then 0, so that it does not lead past the last plane.
                part.out_slice_step = z + 1 < depth ? plane : 0;
                part.in = batch_item<const T>(in, n) + group * sweep.channels * sweep.channel_step;
                part.out = batch_item<T>(out, n) + group * sweep.out_channels * sweep.out_channel_step + z * plane;
                if (apart) {
                    part.groups = 1;
                    // Weights advance by whole blocks, but bias and slopes by true channels: with
                    // five outputs a group, the second group starts two blocks on in the weights
                    // and five entries on in the bias.
                    part.weights.data += (sweep.out_channels + 3) / 4 * group * sweep.weights.group_size;
                    if (part.bias != nullptr) part.bias += group * sweep.out_channels;
                    // The test lets one template serve both kinds of sweep: where the type has no
                    // activation, the branch is left out at compile time.
                    if constexpr (requires { part.activation; }) {
                        if (part.activation.slopes != nullptr) part.activation.slopes += group * sweep.out_channels;
                    }
                }
                run(part, scratch);
            }
        }
    }
}

std::uint32_t run_floats(const OperatorCall& call) {
    const auto& conv = call.layer<KelN_Conv3DLayer>();
    FloatSweep sweep{};
    if (!describe_3d(call, sweep) || call.constants() == 0) return kNetInvalid;
    // The scratch holds the sums, then the slice indices, then room for weights.
    // convolution_3d_scratch adds up the same parts in the same order, so a change here needs one
    // there.
    std::byte* const slices = call.scratch + sums_scratch(call, sweep);
    std::byte* const more = slices + slices_scratch(sweep);
    std::int32_t weight_zero;
    if (const std::uint32_t result = find_weights(call, sweep, more, sweep.weights, weight_zero); result != kNetOk)
        return result;
    if (conv.has_bias != 0) sweep.bias = call.constant_data<float>(kBias, call.output().shape[kC]);
    if (conv.has_bias != 0 && sweep.bias == nullptr) return kNetInvalid;
    // An activation that there is not counts as none.
    if (conv.activation <= kPReluActivation && !read_activation(call, conv.activation, sweep.activation))
        return kNetInvalid;
    sweep.border_value = conv.border_value;
    run_slices<FloatSweep, float>(call, sweep, call.scratch, reinterpret_cast<int*>(slices));
    return kNetOk;
}

std::uint32_t run_bytes(const OperatorCall& call) {
    const auto& conv = call.layer<KelN_Conv3DLayer>();
    ByteSweep sweep{};
    // A shift above 63 is refused since it exceeds what a 64-bit value can be shifted by.
    if (!describe_3d(call, sweep) || call.constants() == 0 || conv.shift > 63) return kNetInvalid;
    if (conv.has_bias != 0) sweep.bias = call.constant_data<std::int32_t>(kBias, call.output().shape[kC]);
    if (conv.has_bias != 0 && sweep.bias == nullptr) return kNetInvalid;
    // Transformed weights go with a plain bias, the others with one that carries the input's zero point.
    if (sweep.transformed) sweep.in_zero = static_cast<std::uint8_t>(call.input().zero_point);
    std::byte* const slices = call.scratch + sums_scratch(call, sweep);
    std::byte* const more = slices + slices_scratch(sweep);
    std::int32_t weight_zero;
    if (const std::uint32_t result = find_weights(call, sweep, more, sweep.weights, weight_zero); result != kNetOk)
        return result;
    const std::uint32_t shift = conv.shift;
    // The scale points to shift and weight_zero on this stack, so run_slices must finish before
    // the function returns. find_weights has to come first, as it sets the zero point.
    sweep.out_scale = {&conv.multiplier, &shift, &weight_zero, false,
                       static_cast<std::uint8_t>(call.output().zero_point)};
    // Reads the first byte of the field's storage, where the float run takes the whole value.
    sweep.border_value = reinterpret_cast<const std::uint8_t&>(conv.border_value);
    run_slices<ByteSweep, std::uint8_t>(call, sweep, call.scratch, reinterpret_cast<int*>(slices));
    return kNetOk;
}

} // namespace

std::uint32_t mf_KelN_Conv3D_OpEnv_Setup(const OperatorCall& call) {
    const auto& conv = call.layer<KelN_Conv3DLayer>();
    const KelN_Tensor& in = call.input();
    const KelN_Tensor& out = call.output();
    if ((in.type != kF32 && in.type != kU8) || out.type != in.type)
        return KELN_FAIL(kNetUnsupported, "[Error]: Unsupported Data Type.");
    // The texts are those that the run reports, so a failure reads the same from either place.
    const char* const failed =
        in.type == kF32 ? "[ERROR] mf_KelN_Conv3D_FL_forward" : "[ERROR] mf_KelN_Conv3D_U8_forward";
    if (in.shape[kN] != out.shape[kN]) {
        KELN_LOG("Error: The batch size of input and output is not equal.");
        return KELN_FAIL(kNetInvalid, "%s", failed);
    }
    if (conv.groups == 0 || in.shape[kC] % conv.groups != 0 || out.shape[kC] % conv.groups != 0) {
        KELN_LOG("[GRP ERROR]: In:%d Out:%d Grp:%d \n", number(in.shape[kC]), number(out.shape[kC]),
                 number(conv.groups));
        return KELN_FAIL(kNetInvalid, "%s", failed);
    }
    // Stops a layer whose shapes disagree before it runs; the weights' layout is judged only
    // later, by find_weights.
    if (Sweep sweep{}; !describe_3d(call, sweep)) return KELN_FAIL(kNetInvalid, "%s", failed);
    return kNetOk;
}

std::uint64_t convolution_3d_scratch(const LayerCall& call) {
    Sweep sweep{};
    if (!describe_3d(call, sweep)) return 0;
    // Only bytes unpack their transformed weights into scratch; floats read theirs where they are
    // stored.
    const bool prepares = sweep.transformed && call.input().type == kU8;
    return sums_scratch(call, sweep) + slices_scratch(sweep) + (prepares ? transformed_weights_size(sweep) : 0);
}

// Runs bytes as well as floats, despite its name. Some refusals in find_weights return a bare
// code, so the failure is reported here, once for all of them, with the code kept.
std::uint32_t mf_KelN_Conv3D_FL_forward(const OperatorCall& call) {
    const bool bytes = call.input().type == kU8;
    const std::uint32_t result = bytes ? run_bytes(call) : run_floats(call);
    if (result == kNetOk) return kNetOk;
    return KELN_FAIL(result, "%s", bytes ? "[ERROR] mf_KelN_Conv3D_U8_forward" : "[ERROR] mf_KelN_Conv3D_FL_forward");
}

} // namespace nyxe::engine
