/*
 * Builds the layers for softmax, for finding the largest elements, for reductions and for
 * normalisations. The layers work on fixed fields of a shape, so the input is first seen in a
 * shape that has the wanted axes on channels, height or width. Reductions over axes that lie apart
 * take one layer after another, and `dims` carries the sizes from one to the next. `hardmax` and
 * `arg_max` settle equal values through `mark_largest`, while layer normalisation leaves its
 * factors to `scale`.
 */
#include "engine/layers/statistics.h"

#include <algorithm>

#include "engine/layers/arrangement.h"
#include "netpack/operators/views.h"

namespace nyxe::tools {

using namespace engine;

namespace {

using Op = KelN_OpType;

// Older files mean an axis and all behind it.
AxisView normalised_axes(const Node& node) {
    const Dims& dims = node.dims(0);
    // For {2, 3, 4} without an axis given, an older file means axes 1 and 2 together, 12 elements
    // at a time, and a newer one the last axis, 4 at a time.
    const bool to_the_end = node.opset() < 13;
    const std::size_t first = axis_of(node, node.integer("axis", to_the_end ? 1 : -1), dims.size());
    return {dims, first, to_the_end ? dims.size() : first + 1};
}

void softmax(Node& node) {
    const AxisView axes = normalised_axes(node);
    // Rows of a picture take less memory than channels of one element.
    const bool rows = axes.inner == 1;
    // The axis set below has to match this shape. {2, 3, 4} over its last axis becomes 6 rows with
    // 4 elements on the width.
    const Shape shape = rows ? Shape{1, 1, axes.outer, axes.size, 1} : axes.on_channels();
    Layer layer = node.layer(Op::Softmax, {node.as(node.input(0), shape)});
    layer.parameters<KelN_SoftmaxLayer>().axis = rows ? kW : kC;
    node.give(layer.output());
}

// Marks all of the largest channels, with a number that tells them apart: they rise or fall along the channels.
Value mark_largest(Node& node, Value channels, bool rising) {
    const Value marks = node.layer(Op::MaxSelect, {channels}).output();
    const std::uint32_t count = node.tensor(marks).shape[kC];
    Array numbers;
    numbers.dims = {count, 1, 1};
    // The numbers start at 1, as a factor of 0 would wipe out a mark. Marks of 1, 0, 1 become 3,
    // 0, 1 when falling and 1, 0, 3 when rising, so a second search finds the first or the last.
    for (std::uint32_t c = 0; c < count; ++c) numbers.values.push_back(rising ? c + 1 : count - c);
    const std::uint32_t* shape = node.tensor(marks).shape;
    return scale(node, marks, {shape[kN], shape[kC], shape[kH], shape[kW]}, &numbers, nullptr);
}

// The first of equal values.
void hardmax(Node& node) {
    const Value channels = node.as(node.input(0), normalised_axes(node).on_channels());
    node.give(node.layer(Op::MaxSelect, {mark_largest(node, channels, false)}).output());
}

void arg_max(Node& node) {
    const Dims& dims = node.dims(0);
    const std::size_t axis = axis_of(node, node.integer("axis", 0), dims.size());
    Value channels = node.as(node.input(0), AxisView(dims, axis, axis + 1).on_channels());
    // Only the place of the largest element is asked for, so the numbered marks can stand in for
    // the values.
    if (node.integer("select_last_index", 0) != 0) channels = mark_largest(node, channels, true);
    Layer layer = node.layer(Op::ArgMax, {channels});
    layer.parameters<KelN_ArgMaxLayer>().axis = KelN_ArgMaxLayer::kChannels;
    node.give(layer.output());
}

Dims reduced_axes(const Node& node) {
    const std::size_t rank = node.dims(0).size();
    Dims axes = node.has(1) ? node.known(1, "axes").integers() : node.integers("axes");
    // An empty list means all axes, unless the node says otherwise. Then it stays empty, and
    // `reduce` adds no layer.
    if (axes.empty() && node.integer("noop_with_empty_axes", 0) == 0)
        for (std::size_t i = 0; i < rank; ++i) axes.push_back(static_cast<std::int64_t>(i));
    for (std::int64_t& axis : axes) axis = static_cast<std::int64_t>(axis_of(node, axis, rank));
    // `reduce` finds neighbours by comparing each axis with the one before, so they have to rise:
    // {-1, 1} of rank 4 becomes {1, 3}.
    std::sort(axes.begin(), axes.end());
    return axes;
}

// Neighbouring axes are reduced together, others one after the other. Leaves their size of one in `dims`.
Value reduce(Node& node, Value value, Dims& dims, std::uint32_t operation) {
    // Axes {0, 2, 3} of {2, 3, 4, 5} make two runs, [0, 1) and then [2, 4). Going by runs holds
    // for means too, because every part has the same number of elements.
    const Dims axes = reduced_axes(node);
    for (std::size_t i = 0; i < axes.size();) {
        std::size_t end = i + 1;
        while (end < axes.size() && axes[end] == axes[end - 1] + 1) ++end;
        const auto first = static_cast<std::size_t>(axes[i]), last = static_cast<std::size_t>(axes[end - 1]) + 1;
        const AxisView view(dims, first, last);
        // The CPU takes maxima over channels only.
        const bool planes = view.inner == 1 && operation != KelN_ReductionLayer::kMaximum;
        const bool picture = planes && dims.size() == 4 && first == 2;
        const Shape shape = picture  ? form_of(dims).shape
                            : planes ? Shape{1, view.outer, 1, view.size, 1}
                                     : view.on_channels();
        Layer layer = node.layer(Op::Reduction, {node.as(value, shape)});
        auto& parameters = layer.parameters<KelN_ReductionLayer>();
        parameters.operation = operation;
        // These flags must fit the shape chosen above: height and width for planes, else the
        // channels.
        parameters.reduces[1] = planes ? 0 : 1;
        parameters.reduces[2] = parameters.reduces[3] = planes ? 1 : 0;
        value = layer.output();
        // The axes stay with size 1, so the numbers of later axes still hold and the next view
        // counts only what is left.
        std::fill(dims.begin() + static_cast<std::ptrdiff_t>(first), dims.begin() + static_cast<std::ptrdiff_t>(last),
                  1);
        i = end;
    }
    return value;
}

template <std::uint32_t operation> void reduce(Node& node) {
    Dims dims = node.dims(0);
    node.give(reduce(node, node.input(0), dims, operation));
}

void length(Node& node) {
    Dims dims = node.dims(0);
    const Operand x{node.input(0), dims};
    const Value squares = combine(node, KelN_EltwiseLayer::kProduct, {x, x});
    const Value sum = reduce(node, squares, dims, KelN_ReductionLayer::kSum);
    // `reduce` can leave the sum in the shape its last layer worked on, so it is seen by `dims`
    // again before the root.
    const TensorForm form = form_of(dims);
    node.give(square_root(node, {node.as(sum, form.shape, form.layout), dims}));
}

void instance_normalisation(Node& node) {
    const Dims& dims = node.dims(0);
    const AxisView view(dims, 2, dims.size());
    const std::uint32_t channels = number(dims[1]);
    // All axes behind the channels go into one row, so {2, 3, 4, 5, 6} becomes {2, 3, 1, 120}.
    // Mean and variance stay the same, as they do not depend on how the elements are arranged.
    const Value input =
        dims.size() == 4 ? node.input(0) : node.as(node.input(0), {number(dims[0]), channels, 1, view.size, 1});
    Layer layer = node.layer(Op::InstanceNorm, {input});
    auto& norm = layer.parameters<KelN_InstanceNormLayer>();
    norm.epsilon = node.real("epsilon", 1e-5f);
    norm.mode = KelN_InstanceNormLayer::kAffine;
    layer.constant({1, channels, 1, 1, 1}, node.known(1, "scale").floats());
    layer.constant({1, channels, 1, 1, 1}, node.known(2, "bias").floats());
    node.give(layer.output());
}

// Over the axes from one on. Files may leave the factors out that this stands for.
void layer_normalisation(Node& node) {
    const Dims& dims = node.dims(0);
    const std::size_t axis = axis_of(node, node.integer("axis", -1), dims.size());
    if (node.outputs() > 1) node.refuse("it gives its statistics");
    const AxisView view(dims, axis, dims.size());
    // Each place on the outer axes becomes a channel: {2, 3, 4} over its last axis is seen as {1,
    // 6, 1, 4}. The factors belong to the normalised axes and not to these channels, so they
    // follow in `scale`.
    Layer layer = node.layer(Op::InstanceNorm, {node.as(node.input(0), {1, view.outer, 1, view.size, 1})});
    layer.parameters<KelN_InstanceNormLayer>().epsilon = node.real("epsilon", 1e-5f);
    const TensorForm form = form_of(dims);
    const Value result = node.as(layer.output(), form.shape, form.layout);
    if (!node.has(1)) return node.give(result);
    const Array* addend = node.has(2) ? &node.known(2, "bias") : nullptr;
    node.give(scale(node, result, dims, &node.known(1, "scale"), addend));
}

Value swap_batch_and_channels(Node& node, Value value) {
    Layer layer = node.layer(Op::Transpose, {value});
    // This order undoes itself, so a second call brings batch and channels back.
    constexpr std::uint32_t kSwapped[] = {1, 0, 2, 3};
    std::copy_n(kSwapped, 4, layer.parameters<KelN_TransposeLayer>().order);
    return layer.output();
}

// Over the batch as well: each channel becomes one picture with the batch below each other.
void mean_variance_normalisation(Node& node) {
    const Dims& dims = node.dims(0);
    const Dims axes = node.integers("axes");
    // The axes have to be listed just like this or left out; even -1 in place of 3 is refused.
    if (dims.size() != 4 || (!axes.empty() && axes != Dims{0, 2, 3})) node.refuse("it normalises other axes");
    const Shape shape = form_of(dims).shape;
    const Value swapped = swap_batch_and_channels(node, node.input(0));
    // {2, 3, 4, 5} is swapped to {3, 2, 4, 5} and seen as {1, 3, 2, 20}, so the statistics of a
    // channel cover 40 elements.
    Layer layer = node.layer(Op::InstanceNorm, {node.as(swapped, {1, shape[kC], shape[kN], shape[kH] * shape[kW], 1})});
    layer.parameters<KelN_InstanceNormLayer>().epsilon = 1e-9f;
    const Value back = node.as(layer.output(), {shape[kC], shape[kN], shape[kH], shape[kW], 1});
    node.give(swap_batch_and_channels(node, back));
}

constexpr Operator kOperators[] = {
    {"ArgMax", arg_max},
    {"Hardmax", hardmax},
    {"InstanceNormalization", instance_normalisation},
    {"LayerNormalization", layer_normalisation},
    {"MeanVarianceNormalization", mean_variance_normalisation},
    {"ReduceL2", length},
    {"ReduceMax", reduce<KelN_ReductionLayer::kMaximum>},
    {"ReduceMean", reduce<KelN_ReductionLayer::kMean>},
    {"ReduceSum", reduce<KelN_ReductionLayer::kSum>},
    {"Softmax", softmax},
};

} // namespace

constinit const Operators kStatisticsOperators{kOperators};

} // namespace nyxe::tools
