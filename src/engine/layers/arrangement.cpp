/*
 * Works out the output shapes of layers that permute, reshape, join, split or pick from tensors,
 * and fills some of their records with starting values. kRules ties an operator to an optional
 * defaults function and a shape rule, and kArrangementLayers passes that table on. The shape rules
 * here check the number of tensors before they touch one, then write the extents of the outputs.
 * Permute and slice also write strides, sizes or counts back into the layer's record, so their
 * rules have to run before those fields are read, and again when an input changes shape.
 */
#include "engine/layers/arrangement.h"

#include <span>

#include "engine/layers/rules.h"

namespace nyxe::engine {
namespace {

using Op = KelN_OpType;

// A record starts with its KelN_Layer, so a reference to that head can stand for the whole. The
// caller has to name the record that fits the operator; nothing is checked here.
template <class Record> Record& as(KelN_Layer& layer) { return reinterpret_cast<Record&>(layer); }

// `first` counts 32-bit words from the start of the record. The head takes 8 of them, so word 8 is
// the first parameter of a layer.
void fill_words(KelN_Layer& layer, std::uint32_t first, std::uint32_t count, std::uint32_t value) {
    std::fill_n(reinterpret_cast<std::uint32_t*>(&layer) + first, count, value);
}

std::uint32_t infer_flatten(const LayerCall& call) {
    if (!has(call, 1, 1)) return kNetInvalid;
    const KelN_Tensor& in = call.input();
    // The product is formed in 64 bits, not in the 32 of the extents. An input of 2x3x4x5 gives
    // 2x60x1x1.
    set_shape(call.output(), extent(in, kN), std::int64_t{extent(in, kC)} * extent(in, kH) * extent(in, kW), 1, 1);
    return kNetOk;
}

// Op30 and Op32: the layer itself holds the shape, from word `first` on.
template <std::uint32_t first> std::uint32_t shape_from_words(const LayerCall& call) {
    if (!has(call, 1, 1)) return kNetInvalid;
    // The four words are N, C, H and W; the output's depth is not touched. The template argument
    // has to match the words that the operator's defaults fill with ones.
    std::copy_n(reinterpret_cast<const std::uint32_t*>(&call.layer()) + first, 4, call.output().shape);
    return kNetOk;
}

// Resolves the wanted extents in two passes: the first multiplies those that are known, the second
// gives the inferred ones what is left of the input's elements. For an input of 2x3x4x5 with depth
// 1 and a wanted shape of {0, kInferred, 1, 1}, known is 2, total is 120 and the output is
// 2x60x1x1.
std::uint32_t infer_reshape(const LayerCall& call) {
    if (!has(call, 1, 1)) return kNetInvalid;
    constexpr std::uint32_t kInferred = KelN_ReshapeLayer::kInferred;
    const auto& layer = call.layer<KelN_ReshapeLayer>();
    const KelN_Tensor& in = call.input();
    KelN_Tensor& out = call.output();
    std::int64_t total = 1;
    for (std::uint32_t axis = 0; axis < 5; ++axis) total *= extent(in, axis);
    // The depth counts among the known extents from the start, so an inferred extent comes out
    // smaller by that factor even when the depth is folded into the channels later.
    std::int64_t known = layer.depth == kInferred ? 1 : static_cast<std::int32_t>(layer.depth);
    std::int64_t shape[4];
    bool infers = false, overflows = false;
    for (std::uint32_t axis = 0; axis < 4; ++axis) {
        infers |= layer.shape[axis] == kInferred;
        // shape[axis] stays unset here and is filled once the product of the known extents is
        // complete.
        if (layer.shape[axis] == kInferred) continue;
        shape[axis] = layer.shape[axis] == 0 ? extent(in, axis) : static_cast<std::int32_t>(layer.shape[axis]);
        overflows |= __builtin_mul_overflow(known, shape[axis], &known);
    }
    // A depth of 0 means that no depth is given. It makes `known` 0, so nothing could be inferred
    // from it; with all extents stated it is allowed.
    if (overflows || (infers && layer.depth == 0)) return kNetInvalid;
    // `known` can still be 0 when an extent kept from the input is 0. The inferred extent is then
    // 0 too, and the division is avoided.
    const std::int64_t inferred = known != 0 ? total / known : 0;
    for (std::uint32_t axis = 0; axis < 4; ++axis)
        if (layer.shape[axis] == kInferred) shape[axis] = inferred;
    const std::int64_t depth = layer.depth == kInferred ? inferred : static_cast<std::int32_t>(layer.depth);
    // Only the 5-D orders have a place for a depth. In the others, 8 channels with a depth of 4
    // become 32 channels.
    const bool deep = layer.order == kPlanar5D || layer.order == kInterleaved5D;
    // Otherwise it is folded into the channels.
    if (layer.depth != 0 && !deep && __builtin_mul_overflow(shape[kC], depth, &shape[kC])) return kNetInvalid;
    set_shape(out, shape[kN], shape[kC], shape[kH], shape[kW]);
    if (layer.depth != 0 && deep) out.shape[kD] = static_cast<std::uint32_t>(depth);
    return kNetOk;
}

// Besides the shape, leaves in the record the strides of both sides, counted in elements. An input
// of 1x3x4x5 with the order 0, 2, 3, 1 gives 1x4x5x3, input strides 60, 20, 5, 1, output strides
// 60, 15, 3, 1 and 60 output elements.
std::uint32_t infer_permute(const LayerCall& call) {
    if (!has(call, 1, 1)) return kNetInvalid;
    auto& layer = call.layer<KelN_PermuteLayer>();
    const KelN_Tensor& in = call.input();
    std::uint32_t shape[4];
    for (int k = 0; k < 4; ++k) {
        // Checked before the order is used as an index into the input's shape. Repeated axes are
        // not looked for.
        if (layer.order[k] > kW) return kNetInvalid;
        shape[k] = in.shape[layer.order[k]];
    }
    // The last axis is dense; going backwards, a stride is the one behind it times the extent
    // behind it. The extent of the first axis enters none of them, which is why output_elements
    // multiplies it in afterwards.
    const auto write_strides = [](const std::uint32_t* extents, std::uint32_t* strides) {
        strides[3] = 1;
        for (int k = 3; k > 0; --k) strides[k - 1] = strides[k] * extents[k];
    };
    write_strides(in.shape, layer.input_strides);
    write_strides(shape, layer.output_strides);
    layer.output_elements = layer.output_strides[0] * shape[0];
    std::copy_n(shape, 4, call.output().shape);
    return kNetOk;
}

// Tells orders of four and of five axes apart by their zeros. {0, 2, 3, 1, 0} has two, so it is an
// order of four, and 1x3x4x5 becomes 1x4x5x3. No zero, or more than two, is refused.
std::uint32_t infer_transpose(const LayerCall& call) {
    if (!has(call, 1, 1)) return kNetInvalid;
    const std::span order(call.layer<KelN_TransposeLayer>().order);
    if (std::any_of(order.begin(), order.end(), [](std::uint32_t axis) { return axis > 4; })) return kNetInvalid;
    const KelN_Tensor& in = call.input();
    std::uint32_t shape[5];
    // Starts from the input's shape, so that the cases below may leave extents alone: the whole
    // shape when channels are exchanged, the depth for an order of four.
    std::copy_n(in.shape, 5, shape);
    // Only the batch has the number 0, and an order of four ends with another one.
    switch (std::count(order.begin(), order.end(), 0u)) {
    case 1:
        // On 4-D data such an order exchanges groups of channels, and the shape stays.
        if (in.layout != kPlanar5D && in.shape[kD] == 1) break;
        // The order counts axes as they lie in memory, while shape keeps the depth last.
        // KelN_AxisMap5D therefore translates both the output position and the input axis.
        for (int k = 0; k < 5; ++k) shape[KelN_AxisMap5D[k]] = in.shape[KelN_AxisMap5D[order[k]]];
        break;
    case 2:
        for (int k = 0; k < 4; ++k) shape[k] = in.shape[order[k]];
        break;
    default: return kNetInvalid;
    }
    std::copy_n(shape, 5, call.output().shape);
    return kNetOk;
}

// Adds up the extents along the axis and takes the others from the first input. Inputs of 1x16x8x8
// and 1x32x8x8 joined along axis 1 give 1x48x8x8.
std::uint32_t infer_concat(const LayerCall& call) {
    if (call.inputs() < 1 || call.outputs() != 1) return kNetInvalid;
    const auto& layer = call.layer<KelN_ConcatLayer>();
    if (layer.axis > 4) return kNetInvalid;
    const bool joins_constant = KelN_Concat_JoinsConstant(call);
    // A single input counts as joined with a constant, so such a layer without constants is
    // refused before constant(0) is asked for.
    if (joins_constant && call.constants() == 0) return kNetInvalid;
    const bool deep = call.input().shape[kD] != 1;
    // With a depth, the layer's axis is a position in memory order and needs translating to a
    // field of shape; without one the two agree.
    const std::uint32_t axis = deep ? KelN_AxisMap5D[layer.axis] : layer.axis;
    std::uint32_t sum = 0;
    for (std::uint32_t i = 0; i < call.inputs(); ++i) sum += call.input(i).shape[axis];
    if (joins_constant) sum += call.constant(0).shape[layer.axis];
    copy_shape(call.input(), call.output(), 5);
    call.output().shape[axis] = sum;
    return kNetOk;
}

// Like the rule for Concat, but for four axes and without constants: a single input simply keeps
// its shape.
std::uint32_t infer_shuffle_concat(const LayerCall& call) {
    if (call.inputs() < 1 || call.outputs() != 1) return kNetInvalid;
    const std::uint32_t axis = call.layer<KelN_ConcatLayer>().axis;
    if (axis > kW) return kNetInvalid;
    std::uint32_t sum = 0;
    for (std::uint32_t i = 0; i < call.inputs(); ++i) sum += call.input(i).shape[axis];
    copy_shape(call.input(), call.output(), 4);
    call.output().shape[axis] = sum;
    return kNetOk;
}

// Extents of the memory order N, C, D, H, W before and after an axis.
std::uint32_t count_around(const KelN_Tensor& in, std::uint32_t axis, std::uint32_t& outer, std::uint32_t& inner) {
    // `outer` is the product of the extents before the axis and `inner` of those behind it. For
    // 2x12x4x5 cut along the channels they are 2 and 20. With a depth, the batch can't be the
    // axis.
    const bool deep = in.shape[kD] != 1;
    if (deep && axis == kN) return kNetUnsupported;
    outer = inner = 1;
    bool before = true;
    // The depth stands between channels and height here, unlike in shape, where it comes last.
    // Walking the fields by number would put it on the wrong side of the axis.
    for (const std::uint32_t field : {kN, kC, kD, kH, kW}) {
        if (field == axis) {
            before = false;
        } else if (deep || field != kD) {
            (before ? outer : inner) *= in.shape[field];
        }
    }
    return kNetOk;
}

// Sizes come from the points or, without any, from an even division. An extent of 12 cut in 3 at
// the points 4 and 9 gives the sizes 4, 5 and 3. The layer may state more slices than there are
// outputs, but not fewer.
std::uint32_t infer_slice(const LayerCall& call) {
    if (call.inputs() != 1 || call.outputs() < 1) return kNetInvalid;
    auto& layer = call.layer<KelN_SliceLayer>();
    const KelN_Tensor& in = call.input();
    const bool deep = in.shape[kD] != 1;
    const std::uint32_t slices = std::max<std::uint32_t>(layer.count, 1);
    // The first point may be 0, which makes the first slice empty, so the second is looked at as
    // well.
    const bool has_points = layer.points[0] != 0 || layer.points[1] != 0;
    if (layer.axis > (deep ? kD : kW) || call.outputs() > slices ||
        (has_points && slices > std::size(layer.points) + 1))
        return kNetInvalid;
    const std::int64_t whole = extent(in, layer.axis);
    std::int64_t start = 0;
    for (std::uint32_t k = 0; k < slices; ++k) {
        // An even division rounds down: 10 elements in 3 slices give 3 for each, and the last one
        // is left out.
        std::int64_t size = whole / slices;
        if (has_points) size = (k + 1 < slices ? layer.points[k] : whole) - start;
        // Points that run backwards or lie beyond the extent end here, as the size turns negative.
        if (size < 0) return kNetInvalid;
        start += size;
        if (k < std::size(layer.sizes)) layer.sizes[k] = static_cast<std::int32_t>(size);
        if (k >= std::max<std::size_t>(call.outputs(), std::size(layer.sizes))) break; // nobody reads further ones
        // Slices without an output still had their size recorded above.
        if (k >= call.outputs()) continue;
        copy_shape(in, call.output(k), deep ? 5 : 4);
        call.output(k).shape[layer.axis] = static_cast<std::uint32_t>(size);
    }
    return count_around(in, layer.axis, layer.outer, layer.inner);
}

// Starts from the input's shape and replaces the extents of the listed axes. begins, ends and
// strides are indexed by the axis itself, not by its place in `axes`.
std::uint32_t infer_strided_slice(const LayerCall& call) {
    if (call.inputs() != 1 || call.outputs() < 1) return kNetInvalid;
    const auto& layer = call.layer<KelN_StridedSliceLayer>();
    const KelN_Tensor& in = call.input();
    KelN_Tensor& out = call.output();
    const std::int32_t depth = extent(in, kD);
    copy_shape(in, out, 5);
    for (int k = 0; k < (depth == 1 ? 4 : depth > 1 ? 5 : 0); ++k) {
        const std::int32_t axis = layer.axes[k];
        if (axis < 0) continue;
        if (axis > 4) return kNetInvalid;
        const std::uint32_t field = depth == 1 ? static_cast<std::uint32_t>(axis) : KelN_AxisMap5D[axis];
        const std::int64_t whole = extent(in, field);
        const std::int64_t stride = layer.strides[axis];
        std::int64_t begin = layer.begins[axis], end = layer.ends[axis];
        // Negative positions count from one past the last element, so -1 is the end of the axis
        // and not its last element.
        if (begin < 0) begin += whole + 1;
        if (end < 0) end += whole + 1;
        end = std::min(end, whole);
        // Rounds up, so a last step that falls short still counts. With an extent of 10, begin 1,
        // end -1 and stride 3, end becomes 10 and the result is 11 / 3 = 3, for the elements 1, 4
        // and 7. A stride of 0 gives an empty extent instead of a division by zero.
        out.shape[field] = stride != 0 ? static_cast<std::uint32_t>((end - begin + stride - 1) / stride) : 0;
    }
    return kNetOk;
}

std::uint32_t infer_gather(const LayerCall& call) {
    if (!has(call, 2, 1) || call.input(0).shape[kD] != 1 || call.input(1).shape[kD] != 1) return kNetInvalid;
    const auto& layer = call.layer<KelN_PickLayer>();
    if (layer.axis > kD) return kNetInvalid;
    KelN_Tensor& out = call.output();
    copy_shape(call.input(), out, 5);
    out.shape[layer.axis] = call.input(1).shape[layer.axis];
    // Moves the last extent in front of the other two: 1x4x5x3 becomes 1x3x4x5. This has to follow
    // the line above, since the axis refers to the order before the rotation.
    if (layer.value == kInterleaved) std::rotate(out.shape + kC, out.shape + kW, out.shape + kW + 1);
    return kNetOk;
}

// Both outputs get the same shape: the input's, with `value` as the extent of the axis.
std::uint32_t infer_top_k(const LayerCall& call) {
    if (!has(call, 1, 2)) return kNetInvalid;
    const auto& layer = call.layer<KelN_PickLayer>();
    if (layer.axis > kD) return kNetInvalid;
    for (std::uint32_t k = 0; k < 2; ++k) {
        copy_shape(call.input(), call.output(k), 5);
        call.output(k).shape[layer.axis] = layer.value;
    }
    return kNetOk;
}

std::uint32_t infer_matmul(const LayerCall& call) {
    if (call.inputs() < 1 || call.inputs() > 2 || call.outputs() != 1) return kNetInvalid;
    const auto& layer = call.layer<KelN_MatMulLayer>();
    // With a single input, `b` is the same tensor as `a`.
    const KelN_Tensor &a = call.input(0), &b = call.input(call.inputs() - 1);
    KelN_Tensor& out = call.output();
    switch (layer.order) {
    case KelN_MatMulLayer::kTwoInputs:
        // Batch and channels have to agree, and the columns of `a` have to match the rows of `b`:
        // 1x1x4x6 times 1x1x6x8 gives 1x1x4x8.
        if (a.shape[kN] != b.shape[kN] || a.shape[kC] != b.shape[kC] || a.shape[kW] != b.shape[kH]) return kNetInvalid;
        set_shape(out, a.shape[kN], a.shape[kC], a.shape[kH], b.shape[kW]);
        return kNetOk;
    case KelN_MatMulLayer::kConstantFirst:
        set_shape(out, a.shape[kN], a.shape[kC], layer.output_extent, a.shape[kW]);
        return kNetOk;
    case KelN_MatMulLayer::kConstantSecond:
        // An input whose values lie along the channels is taken as one row, which requires height
        // and width to be 1. Otherwise the height gives the number of rows.
        if (a.shape[kC] != 1 && (a.shape[kH] != 1 || a.shape[kW] != 1)) return kNetInvalid;
        set_shape(out, a.shape[kN], 1, a.shape[kC] != 1 ? 1 : a.shape[kH], layer.output_extent);
        return kNetOk;
    default: return kNetInvalid;
    }
}

void permute_defaults(KelN_Layer& layer) {
    constexpr std::uint32_t kChannelsLast[] = {0, 2, 3, 1};
    std::copy_n(kChannelsLast, 4, as<KelN_PermuteLayer>(layer).order);
    as<KelN_PermuteLayer>(layer).order_count = 4;
    // Word 22 is the one right behind order_count.
    fill_words(layer, 22, 1, 1);
}

void reshape_defaults(KelN_Layer& layer) {
    // These words are the shape. Ones matter here, because a 0 would mean the input's extent.
    fill_words(layer, 8, 4, 1);
    as<KelN_ReshapeLayer>(layer).depth = 1;
}

void concat_defaults(KelN_Layer& layer) {
    as<KelN_ConcatLayer>(layer).axis = kC;
    as<KelN_ConcatLayer>(layer).shift = 22;
}

void op32_defaults(KelN_Layer& layer) {
    fill_words(layer, 8, 1, 2);
    fill_words(layer, 13, 4, 1);
}

void strided_slice_defaults(KelN_Layer& layer) {
    // -1 makes the shape rule pass over an entry, so a layer that lists no axes keeps the input's
    // shape.
    std::fill_n(as<KelN_StridedSliceLayer>(layer).axes, 5, -1);
    std::fill_n(as<KelN_StridedSliceLayer>(layer).strides, 5, 1);
}

// One row for each operator: its defaults, null where there are none, and its shape rule. The
// words that the defaults of Op30 and Op32 fill have to stay in step with the template arguments
// beside them.
constexpr LayerRules kRules[] = {
    {Op::Permute, permute_defaults, infer_permute},
    {Op::Flatten, nullptr, infer_flatten},
    {Op::Concat, concat_defaults, infer_concat},
    {Op::Reshape, reshape_defaults, infer_reshape},
    {Op::Copy, nullptr, same_shape<4>},
    {Op::Slice, nullptr, infer_slice},
    {Op::ChannelShuffle, [](KelN_Layer& layer) { fill_words(layer, 8, 1, 1); }, same_shape<4>},
    {Op::Transpose, nullptr, infer_transpose},
    {Op::Op30, [](KelN_Layer& layer) { fill_words(layer, 8, 4, 1); }, shape_from_words<8>},
    {Op::Op32, op32_defaults, shape_from_words<13>},
    {Op::ShuffleChannelConcat, concat_defaults, infer_shuffle_concat},
    {Op::StridedSlice, strided_slice_defaults, infer_strided_slice},
    {Op::MatMul, nullptr, infer_matmul},
    {Op::Gather, nullptr, infer_gather},
    {Op::TopK, nullptr, infer_top_k},
};

} // namespace

// constinit makes the compiler refuse an initialisation at run time, so the family can be used
// from other static objects whatever their order.
constinit const LayerFamily kArrangementLayers{kRules};

} // namespace nyxe::engine
