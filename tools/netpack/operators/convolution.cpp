/*
 * Turns Conv and ConvTranspose nodes into Conv, Conv3D and DeConv layers. A `Window` reads kernel,
 * strides, dilations and pads, filled up to three axes. Known weights go through
 * `add_convolution`, which folds in a batch normalisation, takes the activation that follows and
 * adds the constants; for a transposed convolution `cut_to_output` and `swap_channels` prepare
 * window and weights first. Weights computed while the net runs take their own way in
 * `convolution_by_input`. `convolve` builds a convolution with a kernel of one element from
 * numbers that its caller supplies.
 */
#include "engine/layers/convolution.h"

#include <algorithm>
#include <cstring>

#include "netpack/operators/views.h"

namespace nyxe::tools {

using namespace engine;

namespace {

// Attributes of a window: one number for each spatial axis.
Dims by_axis(const Node& node, const char* name, std::size_t axes, std::int64_t otherwise) {
    const Dims list = node.integers(name);
    // A list of another length, such as an empty one, gives way to the default, so the callers may
    // rely on the length.
    return list.size() == axes ? list : Dims(axes, otherwise);
}

// The window of a node, in depth, height and width. A line of numbers is a picture of one row.
struct Window {
    // Three entries each. Axes that the node lacks hold neutral numbers: 1 for kernel, stride and
    // dilation, 0 for pads. For a transposed convolution `front` and `back` are what is cut off,
    // and a negative `back` is what is added.
    Dims kernel, stride, dilation, front, back;

    Window(const Node& node, const Dims& weights) {
        // The first two axes of the weights are channels: {64, 3, 7, 7} leaves 2. Fewer than two
        // axes wrap round to a huge number, which the next test refuses as well.
        const std::size_t axes = weights.size() - 2;
        if (axes < 1 || axes > 3) node.refuse("it has " + std::to_string(axes) + " spatial dimensions");
        // Fills in front, since the missing axes are the outer ones: the strides {2} of a line
        // become {1, 1, 2}.
        const auto full = [&](Dims list, std::int64_t fill) {
            list.insert(list.begin(), 3 - axes, fill);
            return list;
        };
        // ONNX lists the pads in front of all axes, then those behind: {1, 2, 3, 4} of a picture
        // becomes front {0, 1, 2} and back {0, 3, 4}.
        const Dims pads = by_axis(node, "pads", 2 * axes, 0);
        const auto half = pads.begin() + static_cast<std::ptrdiff_t>(axes);
        if (std::any_of(pads.begin(), pads.end(), [](std::int64_t pad) { return pad < 0; }))
            node.refuse("its pads are negative");
        kernel = full({weights.begin() + 2, weights.end()}, 1);
        stride = full(by_axis(node, "strides", axes, 1), 1);
        dilation = full(by_axis(node, "dilations", axes, 1), 1);
        front = full({pads.begin(), half}, 0);
        back = full({half, pads.end()}, 0);
        // SAME_LOWER is worked out here and replaces the pads read above. SAME_UPPER needs no
        // numbers, as `pad_mode` leaves it to the layer.
        if (node.text("auto_pad", "NOTSET") == "SAME_LOWER") pad_in_front(node, 3 - axes);
    }

    // The layer's own mode puts the larger half behind.
    void pad_in_front(const Node& node, std::size_t first) {
        for (std::size_t axis = first; axis < 3; ++axis) {
            const std::int64_t size = node.dims(0)[axis - first + 2];
            // The output has size / stride elements, rounded up. With size 5, stride 2 and kernel
            // 4 that is 3 steps and a reach of 4, so (3 - 1) * 2 + 4 - 5 = 3 pads: 2 in front, 1
            // behind. The bound of 0 matters when the stride exceeds the reach: size 5, stride 3
            // and kernel 1 would give -1.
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
        // Only records with depth take it. For the others nothing is lost, since their depth
        // entries are the neutral ones.
        if constexpr (requires { layer.kernel_d; }) {
            layer.kernel_d = number(kernel[0]);
            layer.stride_d = number(stride[0]);
            layer.dilation_d = number(dilation[0]);
            layer.pad_front = static_cast<std::int32_t>(front[0]);
            layer.pad_back = static_cast<std::int32_t>(back[0]);
        }
    }
};

// Weights in the engine's order and the bias, with the batch normalisation that follows folded in.
struct Factors {
    std::vector<float> weights, bias;

    // A missing bias becomes zeros, one for each output, so `bias.size()` is the number of outputs
    // in either case and the layer can be given a bias unconditionally.
    Factors(Node& node, std::vector<float> ordered, std::uint32_t outputs)
        : weights(std::move(ordered)),
          bias(node.has(2) ? node.known(2, "bias").floats() : std::vector<float>(outputs)) {
        const auto normalisation = node.take_normalisation();
        if (!normalisation) return;
        // The weights of one output lie together: 64 outputs of {3, 7, 7} have 147 each. Since (w
        // * x + b) * f + a equals (w * f) * x + (b * f + a), the factor goes into both weights and
        // bias, the offset into the bias alone.
        const std::size_t size = weights.size() / bias.size();
        for (std::size_t o = 0; o < bias.size(); ++o) {
            for (std::size_t i = 0; i < size; ++i) weights[o * size + i] *= normalisation->factors[o];
            bias[o] = bias[o] * normalisation->factors[o] + normalisation->offsets[o];
        }
    }
};

// SAME_LOWER ends up as kPadGiven, because `Window` has already turned it into numbers.
std::uint32_t pad_mode(const Node& node) {
    const std::string padding = node.text("auto_pad", "NOTSET");
    return padding == "VALID" ? kPadNone : padding == "SAME_UPPER" ? kPadSame : kPadGiven;
}

// This record takes the code as raw bytes, so it is copied instead of assigned. Being no template,
// this overload is preferred to the one below for a DeConv record.
void set_activation(KelN_DeConvLayer& layer, std::uint32_t code) { std::memcpy(layer.activation, &code, sizeof code); }
template <class Record> void set_activation(Record& layer, std::uint32_t code) { layer.activation = code; }

// `weights` stand as [output][input of the group][taps].
template <class Record>
void add_convolution(Node& node, KelN_OpType type, Value input, const Window& window, std::vector<float> weights,
                     std::uint32_t outputs, std::uint32_t mode) {
    // The normalisation is taken before the activation: it goes into weights and bias and thus
    // acts ahead of the activation that the layer applies.
    const Factors factors(node, std::move(weights), outputs);
    const Fused activation = node.take_activation(outputs);
    TensorForm form;
    form.layout = node.tensor(input).layout;
    Layer layer = node.layer(type, {input}, 1, form);
    auto& conv = layer.parameters<Record>();
    conv.groups = number(node.integer("group", 1));
    conv.channels = outputs;
    window.write(conv);
    if constexpr (std::is_same_v<Record, KelN_DeConvLayer>) { // it adds where others would cut less than nothing
        // A negative pad behind turns into an addition: -1 becomes an extra of 1 and a pad of 0.
        // The extras must be computed first, while the sign is still there.
        conv.extra_h = static_cast<std::uint8_t>(std::max(0, -conv.pad_bottom));
        conv.extra_w = static_cast<std::uint8_t>(std::max(0, -conv.pad_right));
        conv.pad_bottom = std::max(0, conv.pad_bottom);
        conv.pad_right = std::max(0, conv.pad_right);
    }
    conv.pad_mode = mode;
    conv.has_bias = 1;
    set_activation(conv, activation.code);
    const std::uint32_t kernel[] = {number(window.kernel[0]), number(window.kernel[1]), number(window.kernel[2])};
    // An output sees only the channels of its own group: 32 channels in 4 groups make 8.
    const std::uint32_t inputs = node.tensor(input).shape[kC] / conv.groups;
    // The order of these calls counts: weights, bias, then slopes if the activation has them.
    layer.constant({outputs, inputs, kernel[1], kernel[2], kernel[0]}, factors.weights);
    layer.constant({outputs, 1, 1, 1, 1}, factors.bias);
    if (!activation.slopes.empty()) layer.constant({outputs, 1, 1, 1, 1}, activation.slopes);
    node.give(layer.output());
}

// A line of numbers as a picture of one row.
Value as_picture(Node& node) {
    // {1, 16, 100} becomes {1, 16, 1, 100}; with four dimensions the last one is the width
    // already.
    const Dims& in = node.dims(0);
    return node.as(node.input(0),
                   {number(in[0]), number(in[1]), in.size() == 3 ? 1 : number(in[2]), number(in.back()), 1});
}

// The weights are computed while the net runs: the layer's second input, with a row of numbers for each output.
void convolution_by_input(Node& node) {
    const Dims& kernels = node.dims(1);
    if (kernels.size() > 4) node.refuse("it has three dimensions, and weights that are computed while the net runs");
    const Window window(node, kernels);
    const std::uint32_t outputs = number(kernels[0]), inputs = number(kernels[1]);
    // Height and width of the kernel become one row: weights of {64, 32, 3, 3} are seen as {64, 1,
    // 32, 9}.
    const std::uint32_t taps = number(window.kernel[1] * window.kernel[2]);
    // No normalisation is taken here, since there are no known weights to multiply its factors
    // into.
    const std::vector<float> bias = node.has(2) ? node.known(2, "bias").floats() : std::vector<float>(outputs);
    const Fused activation = node.take_activation(outputs);
    Layer layer =
        node.layer(KelN_OpType::Conv, {as_picture(node), node.as(node.input(1), {outputs, 1, inputs, taps, 1})});
    auto& conv = layer.parameters<KelN_ConvLayer>();
    conv.groups = number(node.integer("group", 1));
    conv.channels = outputs;
    window.write(conv);
    conv.pad_mode = pad_mode(node);
    conv.has_bias = 1;
    conv.activation = activation.code;
    // The GPU has the bias in the place of weights, the processor behind it.
    for (int place = 0; place < 2; ++place) layer.constant({outputs, 1, 1, 1, 1}, bias);
    if (!activation.slopes.empty()) layer.constant({outputs, 1, 1, 1, 1}, activation.slopes);
    node.give(layer.output());
}

void convolution(Node& node) {
    if (node.constant(1) == nullptr) return convolution_by_input(node);
    const Array& weights = node.known(1, "weights");
    const Window window(node, weights.dims);
    const std::uint32_t outputs = number(weights.dims[0]);
    // Five dimensions mean a kernel with depth. Lines and pictures share the Conv layer, a line as
    // a picture of one row.
    if (weights.dims.size() == 5)
        add_convolution<KelN_Conv3DLayer>(node, KelN_OpType::Conv3D, node.input(0), window, weights.floats(), outputs,
                                          pad_mode(node));
    else
        add_convolution<KelN_ConvLayer>(node, KelN_OpType::Conv, as_picture(node), window, weights.floats(), outputs,
                                        pad_mode(node));
}

// From [input][output of the group][taps].
std::vector<float> swap_channels(const Array& weights, std::size_t groups, bool flips_taps) {
    // The first axis counts the inputs of all groups, the second the outputs of a single one, so
    // only the first is divided.
    const auto inputs = static_cast<std::size_t>(weights.dims[0]) / groups;
    const auto outputs = static_cast<std::size_t>(weights.dims[1]);
    const std::size_t taps = weights.values.size() / (inputs * groups * outputs);
    std::vector<float> result(weights.values.size());
    // With one group, 2 inputs, 3 outputs and 1 tap, the number of input 1 and output 0 moves from
    // place 3 to place 1. Counting the taps backwards turns the kernel round on all its axes at
    // once.
    for (std::size_t g = 0; g < groups; ++g)
        for (std::size_t i = 0; i < inputs; ++i)
            for (std::size_t o = 0; o < outputs; ++o)
                for (std::size_t t = 0; t < taps; ++t)
                    result[((g * outputs + o) * inputs + i) * taps + (flips_taps ? taps - 1 - t : t)] =
                        static_cast<float>(weights.values[((g * inputs + i) * outputs + o) * taps + t]);
    return result;
}

// What a transposed convolution cuts off its full output in front, and what it cuts off or adds behind.
void cut_to_output(const Node& node, Window& window) {
    // The first axis of the window that the node has: 1, the height, for four dimensions and 2,
    // the width, for three.
    const std::size_t first = 5 - node.dims(0).size();
    const std::string padding = node.text("auto_pad", "NOTSET");
    const bool given = padding == "NOTSET" && node.integers("output_shape").empty();
    for (std::size_t axis = first; axis < 3; ++axis) {
        // The size before anything is cut: 4 elements with stride 2 and kernel 3 give 3 * 2 + 2 +
        // 1 = 9. For an output of 8 the cut is 1. As the output's shape decides, output_padding
        // need not be read: an output of 10 gives a cut of -1, which is an addition.
        const std::int64_t full = (node.dims(0)[axis - first + 2] - 1) * window.stride[axis] +
                                  (window.kernel[axis] - 1) * window.dilation[axis] + 1;
        const std::int64_t cut = full - node.output_dims()[axis - first + 2];
        // Of an odd cut SAME_UPPER takes the smaller half in front, the other cases the larger: 3
        // is split into 1 and 2, or 2 and 1. The front never adds, so a negative cut goes wholly
        // to the back.
        if (!given) window.front[axis] = std::max<std::int64_t>(0, padding == "SAME_UPPER" ? cut / 2 : (cut + 1) / 2);
        window.back[axis] = cut - window.front[axis];
    }
}

void transposed_convolution(Node& node) {
    const Array& weights = node.known(1, "weights");
    const auto groups = static_cast<std::size_t>(node.integer("group", 1));
    // The second axis counts one group's outputs: 16 in 4 groups make 64.
    const std::uint32_t outputs = number(weights.dims[1]) * static_cast<std::uint32_t>(groups);
    Window window(node, weights.dims);
    cut_to_output(node, window);
    // The pads are numbers by now, whatever auto_pad said, hence kPadGiven.
    if (weights.dims.size() < 5)
        return add_convolution<KelN_DeConvLayer>(node, KelN_OpType::DeConv, as_picture(node), window,
                                                 swap_channels(weights, groups, false), outputs, kPadGiven);
    // With steps of 1 it is a convolution with the kernel turned round.
    for (std::size_t axis = 0; axis < 3; ++axis) {
        if (window.stride[axis] != 1) node.refuse("it has three dimensions and strides");
        // The full output corresponds to padding by the kernel's whole reach, and each element cut
        // off takes one pad away: kernel 3 reaches 2, so a cut of 1 leaves a pad of 1. A cut
        // beyond the reach in front would need a negative pad and is refused.
        const std::int64_t reach = (window.kernel[axis] - 1) * window.dilation[axis];
        window.front[axis] = reach - window.front[axis];
        window.back[axis] = reach - window.back[axis];
        if (window.front[axis] < 0) node.refuse("it cuts off more than its kernel reaches");
    }
    add_convolution<KelN_Conv3DLayer>(node, KelN_OpType::Conv3D, node.input(0), window,
                                      swap_channels(weights, groups, true), outputs, kPadGiven);
}

constexpr Operator kOperators[] = {
    {"Conv", convolution},
    {"ConvTranspose", transposed_convolution},
};

} // namespace

// `factors` must hold the weights as [output][input of the group]: 8 channels in 2 groups and 6
// outputs take 6 * 4 = 24.
Value convolve(Node& node, Value value, const Pixels& pixels) {
    Layer layer = node.layer(KelN_OpType::Conv, {value});
    auto& conv = layer.parameters<KelN_ConvLayer>();
    conv.groups = pixels.groups;
    conv.channels = pixels.outputs;
    conv.kernel_h = conv.kernel_w = conv.has_bias = 1;
    conv.stride_h = pixels.stride_h;
    conv.stride_w = pixels.stride_w;
    conv.pad_mode = kPadGiven;
    conv.pad_top = pixels.top;
    conv.pad_left = pixels.left;
    conv.pad_bottom = pixels.bottom;
    conv.pad_right = pixels.right;
    const std::uint32_t inputs = node.tensor(value).shape[kC] / pixels.groups;
    layer.constant({pixels.outputs, inputs, 1, 1, 1}, pixels.factors);
    // The layer is set to have a bias, so empty addends are replaced by zeros.
    layer.constant({pixels.outputs, 1, 1, 1, 1},
                   pixels.addends.empty() ? std::vector<float>(pixels.outputs) : pixels.addends);
    return layer.output();
}

constinit const Operators kConvolutionOperators{kOperators};

} // namespace nyxe::tools
