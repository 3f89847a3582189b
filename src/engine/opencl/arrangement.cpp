/*
 * Runs the layers that move elements without computing much on them: permuting, reshaping,
 * slicing, joining, shuffling, gathering and padding, each by OpenCL kernels. A run function
 * checks parameters against the tensors' shapes, turns them into kernel arguments and launches;
 * move() covers the plain case of one input and one output. Slices and joins keep a running Place
 * that axis_of() lets them advance along the chosen axis. Where a kernel would read what it
 * writes, or needs a step in between, keep_tensor() supplies memory, and kNetTooSmall is returned
 * if it can't.
 */
#include "engine/layers/arrangement.h"

#include "engine/core/catalogue.h"
#include "engine/layers/camera.h"
#include "engine/layers/rules.h"
#include "engine/opencl/long_form.h"
#include "engine/opencl/operators.h"

namespace nyxe::engine::gpu {
namespace {

// The work size follows the output, and the extra arguments come after the two tensors. Their
// order and types must be those of the kernel's parameters.
template <class... Arguments>
std::uint32_t move(const OperatorCall& call, const char* kernel, const Arguments&... more) {
    return launch(call, kernel, items(call, call.output()), 0, call.input(), call.output(), more...);
}

// Returns a reference, so that callers can both read a position and move it on. A value beyond kW
// lands on the depth, which is why callers bound the axis first.
int& axis_of(Place& place, std::uint32_t axis) {
    switch (axis) {
    case kN: return place.n;
    case kC: return place.c;
    case kH: return place.h;
    case kW: return place.w;
    default: return place.d;
    }
}

bool same_extents(const KelN_Tensor& a, const KelN_Tensor& b, std::uint32_t but) {
    for (std::uint32_t axis = kN; axis <= kD; ++axis)
        if (axis != but && a.shape[axis] != b.shape[axis]) return false;
    return true;
}

// Compares element counts in 64 bits, so that large extents do not wrap round to a false match.
// The shapes themselves may differ.
bool same_size(const KelN_Tensor& a, const KelN_Tensor& b) {
    const auto size = [](const KelN_Tensor& tensor) {
        return std::uint64_t{planes(tensor)} * tensor.shape[kH] * tensor.shape[kW];
    };
    return size(a) == size(b);
}

std::uint32_t refuse_size() { return KELN_FAIL(kNetInvalid, "Error: a reshape changes the number of elements."); }

// Output axis k takes axis order[k] of `in`; the kernel wants it the other way round.
std::uint32_t permute(const OperatorCall& call, const KelN_Tensor& in, const std::uint32_t (&order)[5]) {
    const KelN_Tensor& out = call.output();
    // Minus one marks an input axis that no output axis has claimed yet.
    int from[5] = {-1, -1, -1, -1, -1};
    for (std::uint32_t axis = 0; axis < 5; ++axis) {
        // The bound is tested first, since order[axis] then serves as an index. The order 0, 2, 3,
        // 1, 4 fits an output of N, H, W, C and turns into 0, 3, 1, 2, 4 in from.
        if (order[axis] > kD || out.shape[axis] != in.shape[order[axis]])
            return KELN_FAIL(kNetInvalid, "Error: the order of the axes does not fit the shapes.");
        from[order[axis]] = number(axis);
    }
    // An axis named twice leaves another one unclaimed, so this lets through true permutations
    // only.
    if (std::count(from, from + 5, -1) != 0) return kNetInvalid;
    // Here the input's rows run down the output's columns. That case has its own kernel, which
    // isn't given from[kW] because it is known to be kH.
    if (from[kW] == kH)
        return launch(call, "permute_columns", items(call, out, 4), 0, in, out, from[kN], from[kC], from[kH], from[kD]);
    return launch(call, "permute", items(call, out), 0, in, out, from[0], from[1], from[2], from[3], from[4]);
}

} // namespace

std::uint32_t run_permute(const OperatorCall& call) {
    const std::uint32_t* order = call.layer<KelN_PermuteLayer>().order;
    // The record orders four axes; the depth stays where it is.
    return permute(call, call.input(), {order[0], order[1], order[2], order[3], kD});
}

std::uint32_t run_transpose(const OperatorCall& call) {
    const auto& layer = call.layer<KelN_TransposeLayer>();
    const std::uint32_t* order = layer.order;
    // A permutation of five axes holds a single zero. Two zeros mean an order of four axes whose
    // fifth word is unused, as in 0, 2, 3, 1, 0.
    if (std::count(order, order + 5, 0) == 2)
        return permute(call, call.input(), {order[0], order[1], order[2], order[3], kD});
    // Must come before the lookups in KelN_AxisMap5D, which has five entries.
    if (std::any_of(order, order + 5, [](std::uint32_t axis) { return axis > 4; })) return kNetInvalid;
    // The order counts axes as N, C, D, H, W, while permute() wants them in the order of the shape
    // array with the depth last. So the values go through the map and the third entry moves to the
    // end: 0, 1, 2, 4, 3 becomes kN, kC, kW, kH, kD, which swaps height and width.
    if (call.input().shape[kD] != 1 || call.output().shape[kD] != 1 || layer.view[0] == 0)
        return permute(call, call.input(),
                       {KelN_AxisMap5D[order[0]], KelN_AxisMap5D[order[1]], KelN_AxisMap5D[order[3]],
                        KelN_AxisMap5D[order[4]], KelN_AxisMap5D[order[2]]});
    // Channels seen as a table that is turned.
    const bool inner = order[3] == 4 && order[4] == 3;
    return move(call, "transpose_axis_c", inner ? layer.view[3] : layer.view[1]);
}

// Also serves Flatten and Copy.
std::uint32_t run_reshape(const OperatorCall& call) {
    const KelN_Tensor& in = call.input();
    const KelN_Tensor& out = call.output();
    if (!same_size(in, out)) return refuse_size();
    constexpr std::uint32_t kInAnyOrder = 285; // the other environment knows one
    // The type is tested before the record is read as a KelN_ReshapeLayer, because layers with
    // other records arrive here too.
    const bool channels_first = find_layer_class(call)->type == KelN_OpType::Reshape &&
                                find_environment_class(call)->id == kInAnyOrder &&
                                call.layer<KelN_ReshapeLayer>().order == kInterleaved;
    return move(call, channels_first ? "reshape_hwc" : "reshape_chw");
}

// Layers that a writer found to have nothing to do: their output is the input, mostly in the same memory.
std::uint32_t run_nothing(const OperatorCall& call) {
    if (call.inputs() == 0 || call.outputs() == 0) return kNetInvalid;
    const KelN_Tensor& in = call.input();
    const KelN_Tensor& out = call.output();
    if (!same_size(in, out)) return refuse_size();
    // With separate memory the elements still have to be carried over.
    if (in.bound != out.bound) return move(call, "reshape_chw");
    if (std::equal(in.shape, in.shape + 5, out.shape)) return kNetOk;
    // Other rows in the same memory: no kernel reads what it writes.
    KelN_Tensor copy = in;
    // The copy takes over the input's shape but gets memory of its own, so both launches read from
    // one place and write to another. The second one runs only if the first succeeded.
    if (!keep_tensor(call, copy)) return kNetTooSmall;
    const std::uint32_t result = launch(call, "reshape_chw", items(call, copy), 0, in, copy);
    return result != kNetOk ? result : launch(call, "reshape_chw", items(call, out), 0, copy, out);
}

std::uint32_t run_strided_slice(const OperatorCall& call) {
    const auto& layer = call.layer<KelN_StridedSliceLayer>();
    const KelN_Tensor& in = call.input();
    const KelN_Tensor& out = call.output();
    // Axes the layer does not name start at 0 and advance by 1.
    Place begin = {}, step = {1, 1, 1, 1, 1};
    for (const std::int32_t axis : layer.axes) {
        if (axis < 0 || axis > 4) continue;
        // Flat data number their axes as the shape array does; with a depth the number counts
        // along N, C, D, H, W. The begins and strides stay indexed by the layer's own number.
        const std::uint32_t field = in.shape[kD] == 1 ? static_cast<std::uint32_t>(axis) : KelN_AxisMap5D[axis];
        const int size = number(in.shape[field]);
        const int first = layer.begins[axis] < 0 ? layer.begins[axis] + size + 1 : layer.begins[axis];
        // The position of the last element read, in 64 bits since the stride comes from the model.
        // An extent of 10, a first element of 1, a stride of 3 and 3 outputs end at 7. Checking
        // both ends also covers negative strides.
        const std::int64_t last = first + (std::int64_t{out.shape[field]} - 1) * layer.strides[axis];
        if (first < 0 || first >= size || last < 0 || last >= size)
            return KELN_FAIL(kNetInvalid, "Error: a slice reaches beyond its input.");
        axis_of(begin, field) = first;
        axis_of(step, field) = layer.strides[axis];
    }
    return move(call, "strided_slice", begin, step);
}

std::uint32_t run_crop(const OperatorCall& call) {
    const KelN_CropRectangle& crop = call.layer<KelN_CropLayer>().crop;
    const KelN_Tensor& in = call.input();
    const KelN_Tensor& out = call.output();
    // A negative corner is drawn in to the edge of the input.
    const Place begin = {0, 0, std::max(crop.top, 0), std::max(crop.left, 0), 0};
    // NV12 and NV21 keep their colour in a second plane at half the resolution, which
    // strided_slice with its single begin does not address. The sums are taken in 64 bits so that
    // a large corner cannot wrap.
    if (in.layout == kNv21 || in.layout == kNv12 || std::int64_t{begin.h} + out.shape[kH] > in.shape[kH] ||
        std::int64_t{begin.w} + out.shape[kW] > in.shape[kW])
        return KELN_FAIL(kNetInvalid, "Error: a crop reaches beyond its input.");
    return move(call, "strided_slice", begin, Place{1, 1, 1, 1, 1});
}

std::uint32_t run_slice(const OperatorCall& call) {
    const std::uint32_t axis = call.layer<KelN_SliceLayer>().axis;
    const KelN_Tensor& in = call.input();
    // Slicing along the depth is refused here.
    if (axis > kW) return kNetInvalid;
    Place begin = {};
    for (std::uint32_t i = 0; i < call.outputs(); ++i) {
        const KelN_Tensor& out = call.output(i);
        // Refers into begin, so the addition at the end of the round moves the start for the next
        // output. Outputs of 3 and 5 channels cut from 8 start at channels 0 and 3.
        int& at = axis_of(begin, axis);
        // The parts may end before the input does; what is left over is not read.
        if (!same_extents(in, out, axis) || std::int64_t{at} + out.shape[axis] > in.shape[axis])
            return KELN_FAIL(kNetInvalid, "Error: the slices do not fit their input.");
        const std::uint32_t result =
            launch(call, axis == kW ? "slice_axis_w" : "slice_common", items(call, out), 0, in, out, begin);
        if (result != kNetOk) return result;
        at += number(out.shape[axis]);
    }
    return kNetOk;
}

std::uint32_t run_concat(const OperatorCall& call) {
    const auto& layer = call.layer<KelN_ConcatLayer>();
    const KelN_Tensor& out = call.output();
    // The minimum keeps the index inside the table. Depth comes out as kD, which the next line
    // refuses.
    const std::uint32_t axis = call.input().shape[kD] == 1 ? layer.axis : KelN_AxisMap5D[std::min(layer.axis, 4u)];
    if (axis > kW) return KELN_FAIL(kNetUnsupported, "Error: the GPU joins no tensors along this axis.");
    const bool constant = KelN_Concat_JoinsConstant(call);
    // A joined constant counts as one more part and comes last.
    const std::uint32_t count = call.inputs() + (constant ? 1 : 0);
    const Activation activation = activation_of(call, layer.activation);
    // Slopes are a constant of their own.
    if (call.constants() < (constant ? 1u : 0u) + (activation.kind == ACTIVATION_SLOPES ? 1u : 0u))
        return KELN_FAIL(kNetInvalid, "Error: joined tensors lack a constant.");

    // Along rows a work item may need two parts, so each part adds itself to a copy of what was there.
    KelN_Tensor turns[2] = {out, out};
    // Two tensors are needed because each launch reads the state so far from one and writes the
    // extended state to the other.
    if (axis == kW && !(keep_tensor(call, turns[0], 0) && keep_tensor(call, turns[1], 1))) return kNetTooSmall;
    Place begin = {};
    for (std::uint32_t i = 0; i < count; ++i) {
        const KelN_Tensor part = i < call.inputs() ? call.input(i) : constant_tensor(call, 0);
        int& at = axis_of(begin, axis);
        if (!same_extents(part, out, axis) || std::int64_t{at} + part.shape[axis] > out.shape[axis])
            return KELN_FAIL(kNetInvalid, "Error: the shapes of joined tensors do not agree.");
        // For three parts, the first writes turns[0], the second reads it and writes turns[1], and
        // the third reads that and writes the output. Along the other axes a part touches its own
        // region only, so the work size is that of the part and no copies are needed.
        const std::uint32_t result =
            axis == kW ? launch(call, "concat_axis_w", items(call, out), 0, part, turns[(i + 1) % 2],
                                i + 1 == count ? out : turns[i % 2], slopes(call), begin.w, activation)
                       : launch(call, "concat_common", items(call, part), 0, part, out, slopes(call), begin.c, begin.h,
                                begin.n, activation);
        if (result != kNetOk) return result;
        at += number(part.shape[axis]);
    }
    return kNetOk;
}

std::uint32_t run_shuffle_concat(const OperatorCall& call) {
    const auto& layer = call.layer<KelN_ConcatLayer>();
    const int count = number(call.inputs());
    if (layer.axis != kC) return kNetUnsupported;
    for (int i = 0; i < count; ++i) {
        const KelN_Tensor& part = call.input(static_cast<std::uint32_t>(i));
        // The parts must match the first in all five extents, because the kernel learns where a
        // part belongs from count and i alone.
        if (!std::equal(part.shape, part.shape + 5, call.input().shape)) return kNetInvalid;
        const std::uint32_t result = launch(call, "shuffle_channel_concat", items(call, part), 0, part, call.output(),
                                            slopes(call), count, i, activation_of(call, layer.activation));
        if (result != kNetOk) return result;
    }
    return kNetOk;
}

std::uint32_t run_shuffle(const OperatorCall& call) {
    const auto& layer = call.layer<KelN_ChannelShuffleLayer>();
    // The GPU's own group number counts only in a net of the long form and when it is not zero.
    const int groups = has_long_form(call.net) && layer.gpu_groups != 0 ? layer.gpu_groups : layer.groups;
    // The test for less than 1 comes first and guards the remainder against a division by zero.
    if (groups < 1 || number(call.input().shape[kC]) % groups != 0)
        return KELN_FAIL(kNetInvalid, "Error: group number error in channelshuffle.");
    return move(call, "shuffle_channel", groups);
}

// No repeat counts are passed; the kernel has the two shapes to go by.
std::uint32_t run_tile(const OperatorCall& call) { return move(call, "tile"); }

std::uint32_t run_gather(const OperatorCall& call) {
    const auto& layer = call.layer<KelN_PickLayer>();
    const bool turns = layer.value == kInterleaved; // its columns then come first
    KelN_Tensor plain = call.output();
    // Turns C, H, W into H, W, C: an output recorded as 20, 30, 3 is gathered as 30, 3, 20. This
    // changes a copy of the tensor's record, not the output itself.
    if (turns) std::rotate(plain.shape + kC, plain.shape + kH, plain.shape + kW + 1);
    if (layer.axis > kW || call.input(0).shape[kD] != 1 || !same_extents(call.input(0), plain, layer.axis) ||
        call.input(1).shape[layer.axis] != plain.shape[layer.axis])
        return KELN_FAIL(kNetUnsupported, "Error: the GPU lacks this kind of gathering.");
    // The turned result needs memory of its own, since the output receives the final order below.
    if (turns && !keep_tensor(call, plain)) return kNetTooSmall;
    const std::uint32_t result =
        launch(call, "gather", items(call, plain), 0, call.input(0), call.input(1), plain, number(layer.axis));
    // Undoes the rotation: output C takes W, H takes C and W takes H of the gathered tensor.
    return result != kNetOk || !turns ? result : permute(call, plain, {kN, kW, kC, kH, kD});
}

std::uint32_t run_expand(const OperatorCall& call) { return move(call, "constexpand_axis_c", real(call, 8)); }

std::uint32_t run_padding(const OperatorCall& call) {
    // Pads before and after N, C, H and W.
    if (word(call, 8) > PADDING_REPLICATE) return kNetInvalid;
    // The kernel wants left, top, front, channel and batch pads in that order, and flat data have
    // no front. The pads behind the data are not passed, as the output's shape already includes
    // them.
    return move(call, "padding", number(call, 8), real(call, 9), number(call, 16), number(call, 14), 0,
                number(call, 12), number(call, 10));
}

std::uint32_t run_padding_5d(const OperatorCall& call) {
    // Pads before and after N, H, W and C, then the value, then those of D.
    if (word(call, 8) > PADDING_REPLICATE) return kNetInvalid;
    // The same kernel arguments as in run_padding, picked from other words because this record
    // orders its pads differently.
    return move(call, "padding", number(call, 8), real(call, 17), number(call, 13), number(call, 11), number(call, 18),
                number(call, 15), number(call, 9));
}

} // namespace nyxe::engine::gpu
