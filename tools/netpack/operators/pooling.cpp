/*
 * Turns pooling nodes into layers: pools over windows on one to three axes, pools over whole
 * planes, and unpooling, which puts maxima back at their places. A node's attributes become a
 * window of depth, height and width, which is then written into the record of a layer for pictures
 * or for volumes. If the places of maxima are asked for, they are renumbered to count through the
 * whole tensor.
 */
#include "engine/layers/arrangement.h"
#include "engine/layers/convolution.h"
#include "engine/layers/resampling.h"
#include "netpack/operators/views.h"

namespace nyxe::tools {

using namespace engine;

namespace {

using Op = KelN_OpType;

// One of the three axes of a window; those that the node does not have keep a kernel of 1.
struct Axis {
    std::uint32_t kernel = 1, stride = 1;
    std::int32_t front = 0, back = 0;
};

struct Window {
    Axis depth, height, width;
};

// Attributes list only the axes that the node has, outermost first, so they fill the three from
// the end: a kernel_shape of {3, 5} gives height 3 and width 5 and leaves the depth alone.
Window window_of(const Node& node) {
    const Dims kernel = node.integers("kernel_shape"), strides = node.integers("strides"), pads = node.integers("pads");
    const std::size_t rank = kernel.size();
    if (rank < 1 || rank > 3) node.refuse("it has " + std::to_string(rank) + " spatial dimensions");
    for (const std::int64_t dilation : node.integers("dilations"))
        if (dilation != 1) node.refuse("its windows have gaps");
    if (std::any_of(pads.begin(), pads.end(), [](std::int64_t pad) { return pad < 0; }))
        node.refuse("its pads are negative");
    const std::string padding = node.text("auto_pad", "NOTSET");
    Axis axes[3];
    for (std::size_t i = 0; i < rank; ++i) {
        Axis& axis = axes[3 - rank + i];
        axis.kernel = number(kernel[i]);
        axis.stride = strides.empty() ? 1 : number(strides[i]);
        // All fronts come before all backs, as in {top, left, bottom, right}, hence the offset by
        // the rank.
        if (padding == "NOTSET" && !pads.empty()) {
            axis.front = static_cast<std::int32_t>(pads[i]);
            axis.back = static_cast<std::int32_t>(pads[rank + i]);
        } else if (padding == "SAME_UPPER" || padding == "SAME_LOWER") {
            // The output is to have size / stride elements, rounded up. Size 8, kernel 3 and
            // stride 2 make 4 steps that span 3 * 2 + 3 = 9: the 1 that is missing goes to the
            // back for SAME_UPPER, to the front for SAME_LOWER.
            const std::int64_t size = node.dims(0)[i + 2], steps = (size + axis.stride - 1) / axis.stride;
            const auto all =
                static_cast<std::int32_t>(std::max<std::int64_t>(0, (steps - 1) * axis.stride + axis.kernel - size));
            axis.front = padding == "SAME_UPPER" ? all / 2 : all - all / 2;
            axis.back = all - axis.front;
        }
    }
    return {axes[0], axes[1], axes[2]};
}

// Sizes that round up, padding that averages count: the layer has a rule for each combination.
enum SizeRule : std::uint32_t { kCeilingCounted = 0, kFloor = 1, kByFlags = 2 };

template <class Record> void write(const Node& node, const Window& window, std::uint32_t method, Record& layer) {
    const bool ceiling = node.integer("ceil_mode", 0) != 0;
    // Padding has no say in a maximum, so only averages look at count_include_pad.
    const bool counts = method == kMaximum || node.integer("count_include_pad", 0) != 0;
    layer.method = method;
    layer.kernel_h = window.height.kernel;
    layer.kernel_w = window.width.kernel;
    layer.stride_h = window.height.stride;
    layer.stride_w = window.width.stride;
    layer.pad_top = window.height.front;
    layer.pad_left = window.width.front;
    layer.pad_bottom = window.height.back;
    layer.pad_right = window.width.back;
    // kByFlags is left with two kinds of averages, rounded down with padding counted and rounded
    // up without it; the flags below tell them apart.
    layer.size_rule = ceiling && counts                             ? kCeilingCounted
                      : !ceiling && (!counts || method == kMaximum) ? kFloor
                                                                    : kByFlags;
    layer.ceiling = ceiling ? 1 : 0;
    if constexpr (requires { layer.given_pads; }) layer.given_pads = counts ? 0 : 1;
    if constexpr (requires { layer.kernel_d; }) {
        layer.kernel_d = window.depth.kernel;
        layer.stride_d = window.depth.stride;
        layer.pad_front = window.depth.front;
        layer.pad_back = window.depth.back;
        if (ceiling && !counts) node.refuse("volumes with rounded-up sizes count their padding");
    }
}

// A line is a picture of one row.
Value as_picture(Node& node) {
    const Dims& dims = node.dims(0);
    const std::uint32_t height = dims.size() == 3 ? 1 : number(dims[2]);
    return node.as(node.input(0), {number(dims[0]), number(dims[1]), height, number(dims.back()), 1});
}

// ONNX numbers the places of maxima through the whole tensor, the layer within each plane.
Value number_through(Node& node, Value places) {
    // Plane p starts at p times the size of a plane. For an input of 2 x 3 x 4 x 5 that size is
    // 20, so places in item 1, channel 2, which is plane 5, go up by 100.
    const Dims& dims = node.dims(0);
    Array starts{{dims[0], dims[1]}, 1, {}};
    for (std::size_t i = 2; i < dims.size(); ++i) starts.dims.push_back(1);
    const auto planes = static_cast<std::size_t>(dims[0] * dims[1]);
    for (std::size_t i = 0; i < planes; ++i) starts.values.push_back(static_cast<double>(i * (count(dims) / planes)));
    return scale(node, places, node.output_dims(1), nullptr, &starts);
}

template <std::uint32_t method> void pool(Node& node) {
    const Window window = window_of(node);
    if (node.dims(0).size() == 5) {
        TensorForm form;
        form.layout = kPlanar5D;
        Layer layer = node.layer(Op::Pooling3D, {node.input(0)}, 1, form);
        write(node, window, method, layer.parameters<KelN_Pooling3DLayer>());
        return node.give(layer.output());
    }
    const std::uint32_t outputs = node.outputs() > 1 ? 2 : 1;
    // Places that count down the columns first are those of the turned picture.
    const bool turned = outputs == 2 && node.integer("storage_order", 0) != 0;
    // Of 4 rows and 5 columns, row 1 and column 2 is place 2 * 4 + 1 = 9 down the columns. In the
    // turned picture, 4 wide, it is row 2 and column 1, again 9. The window has to turn with it,
    // and the outputs have to turn back.
    const Value picture = as_picture(node);
    Layer layer = node.layer(Op::Pooling, {turned ? turn(node, picture) : picture}, outputs);
    write(node, turned ? Window{window.depth, window.width, window.height} : window, method,
          layer.parameters<KelN_PoolingLayer>());
    const auto output = [&](std::uint32_t i) { return turned ? turn(node, layer.output(i)) : layer.output(i); };
    node.give(output(0));
    if (outputs == 2) node.give(number_through(node, output(1)), 1);
}

template <std::uint32_t method> void pool_plane(Node& node) {
    const Dims& dims = node.dims(0);
    const AxisView view(dims, 2, dims.size());
    // The mean or maximum of a plane does not depend on its shape, so lines and volumes become a
    // single row.
    const Value input =
        dims.size() == 4 ? node.input(0) : node.as(node.input(0), {number(dims[0]), number(dims[1]), 1, view.size, 1});
    Layer layer = node.layer(Op::Pooling, {input});
    layer.parameters<KelN_PoolingLayer>().global = 1;
    layer.parameters<KelN_PoolingLayer>().method = method;
    node.give(layer.output());
}

void unpool(Node& node) {
    const Dims &dims = node.dims(0), &out = node.output_dims();
    // With one item and one channel, a place in the tensor is also the place in its plane, which
    // is how the layer counts.
    if (dims.size() != 4 || dims[0] * dims[1] != 1) node.refuse("its places must lie in a single plane");
    const Window window = window_of(node);
    // The size that a pool with this window would have started from: 3 elements at stride 2 and
    // kernel 2 without pads give 2 * 2 + 2 = 6.
    const auto pooled = [](const Axis& axis, std::int64_t size) {
        return (size - 1) * axis.stride + axis.kernel - axis.front - axis.back;
    };
    if (out[2] != pooled(window.height, dims[2]) || out[3] != pooled(window.width, dims[3]))
        node.refuse("its places count through another shape than its output's");
    Layer layer = node.layer(Op::Unpooling, {node.input(0), node.input(1)});
    layer.parameters<KelN_UnpoolingLayer>().size[0] = static_cast<std::int32_t>(out[2]);
    layer.parameters<KelN_UnpoolingLayer>().size[1] = static_cast<std::int32_t>(out[3]);
    node.give(layer.output());
}

constexpr Operator kOperators[] = {
    {"AveragePool", pool<kAverage>},
    {"GlobalAveragePool", pool_plane<kAverage>},
    {"GlobalMaxPool", pool_plane<kMaximum>},
    {"MaxPool", pool<kMaximum>},
    {"MaxUnpool", unpool},
};

} // namespace

// Swaps rows and columns. A second turn undoes the first, so it serves before and after a layer.
Value turn(Node& node, Value picture) {
    Layer layer = node.layer(Op::Permute, {picture});
    constexpr std::uint32_t kColumnsFirst[] = {0, 1, 3, 2};
    std::copy_n(kColumnsFirst, 4, layer.parameters<KelN_PermuteLayer>().order);
    return layer.output();
}

constinit const Operators kPoolingOperators{kOperators};

} // namespace nyxe::tools
