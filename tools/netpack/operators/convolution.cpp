#include "engine/layers/convolution.h"

#include <algorithm>

#include "netpack/packer.h"

namespace nyxe::tools {
namespace {

std::uint32_t number(std::int64_t value) { return static_cast<std::uint32_t>(value); }

// Attributes of a window: one number for each spatial axis.
Dims by_axis(const Node& node, const char* name, std::size_t axes, std::int64_t otherwise) {
    const Dims list = node.integers(name);
    return list.size() == axes ? list : Dims(axes, otherwise);
}

// The window of a node, in depth, height and width. A line of numbers is a picture of one row.
struct Window {
    Dims kernel, stride, dilation, front, back;

    Window(const Node& node, const Dims& weights) {
        const std::size_t axes = weights.size() - 2;
        if (axes < 1 || axes > 3) node.refuse("it has " + std::to_string(axes) + " spatial dimensions");
        const auto full = [&](Dims list, std::int64_t fill) {
            list.insert(list.begin(), 3 - axes, fill);
            return list;
        };
        const Dims pads = by_axis(node, "pads", 2 * axes, 0);
        const auto half = pads.begin() + static_cast<std::ptrdiff_t>(axes);
        kernel = full({weights.begin() + 2, weights.end()}, 1);
        stride = full(by_axis(node, "strides", axes, 1), 1);
        dilation = full(by_axis(node, "dilations", axes, 1), 1);
        front = full({pads.begin(), half}, 0);
        back = full({half, pads.end()}, 0);
        if (node.text("auto_pad", "NOTSET") == "SAME_LOWER") pad_in_front(node, 3 - axes);
    }

    // The layer's own mode puts the larger half behind.
    void pad_in_front(const Node& node, std::size_t first) {
        for (std::size_t axis = first; axis < 3; ++axis) {
            const std::int64_t size = node.dims(0)[axis - first + 2];
            const std::int64_t steps = (size + stride[axis] - 1) / stride[axis];
            const std::int64_t reach = (kernel[axis] - 1) * dilation[axis] + 1;
            const std::int64_t pads = std::max<std::int64_t>(0, (steps - 1) * stride[axis] + reach - size);
            front[axis] = (pads + 1) / 2;
            back[axis] = pads / 2;
        }
    }

    template <class Record> void write(Record& layer) const {
        layer.kernel_h = number(kernel[1]);
        layer.kernel_w = number(kernel[2]);
        layer.stride_h = number(stride[1]);
        layer.stride_w = number(stride[2]);
        layer.dilation_h = number(dilation[1]);
        layer.dilation_w = number(dilation[2]);
        layer.pad_top = static_cast<std::int32_t>(front[1]);
        layer.pad_left = static_cast<std::int32_t>(front[2]);
        layer.pad_bottom = static_cast<std::int32_t>(back[1]);
        layer.pad_right = static_cast<std::int32_t>(back[2]);
        if constexpr (requires { layer.kernel_d; }) {
            layer.kernel_d = number(kernel[0]);
            layer.stride_d = number(stride[0]);
            layer.dilation_d = number(dilation[0]);
            layer.pad_front = static_cast<std::int32_t>(front[0]);
            layer.pad_back = static_cast<std::int32_t>(back[0]);
        }
    }
};

// Weights and bias with the batch normalisation that follows folded in.
struct Factors {
    std::vector<float> weights, bias;

    explicit Factors(Node& node)
        : weights(node.known(1, "weights").floats()),
          bias(node.has(2) ? node.known(2, "bias").floats()
                           : std::vector<float>(static_cast<std::size_t>(node.dims(1)[0]))) {
        const auto normalisation = node.take_normalisation();
        if (!normalisation) return;
        const std::size_t size = weights.size() / bias.size();
        for (std::size_t o = 0; o < bias.size(); ++o) {
            for (std::size_t i = 0; i < size; ++i) weights[o * size + i] *= normalisation->factors[o];
            bias[o] = bias[o] * normalisation->factors[o] + normalisation->offsets[o];
        }
    }
};

std::uint32_t pad_mode(const Node& node) {
    const std::string padding = node.text("auto_pad", "NOTSET");
    return padding == "VALID" ? kPadNone : padding == "SAME_UPPER" ? kPadSame : kPadGiven;
}

template <class Record> void add_convolution(Node& node, KelN_OpType type, Value input, const Window& window) {
    const Dims weights = node.dims(1);
    const Factors factors(node);
    const std::uint32_t outputs = number(weights[0]);
    const Fused activation = node.take_activation(outputs);
    TensorForm form;
    form.layout = node.tensor(input).layout;
    Layer layer = node.layer(type, {input}, 1, form);
    auto& conv = layer.parameters<Record>();
    conv.groups = number(node.integer("group", 1));
    conv.channels = outputs;
    window.write(conv);
    conv.pad_mode = pad_mode(node);
    conv.has_bias = 1;
    conv.activation = activation.code;
    layer.constant(
        {outputs, number(weights[1]), number(window.kernel[1]), number(window.kernel[2]), number(window.kernel[0])},
        factors.weights);
    layer.constant({outputs, 1, 1, 1, 1}, factors.bias);
    if (!activation.slopes.empty()) layer.constant({outputs, 1, 1, 1, 1}, activation.slopes);
    node.give(layer.output());
}

void convolution(Node& node) {
    const Window window(node, node.known(1, "weights").dims);
    const Dims& in = node.dims(0);
    const Value input = node.input(0);
    if (in.size() == 5) return add_convolution<KelN_Conv3DLayer>(node, KelN_OpType::Conv3D, input, window);
    const std::uint32_t height = in.size() == 3 ? 1 : number(in[2]);
    const Value picture = node.as(input, {number(in[0]), number(in[1]), height, number(in.back()), 1});
    add_convolution<KelN_ConvLayer>(node, KelN_OpType::Conv, picture, window);
}

constexpr Operator kOperators[] = {
    {"Conv", convolution},
};

} // namespace

constinit const Operators kConvolutionOperators{kOperators};

} // namespace nyxe::tools
