#include "engine/layers/resampling.h"

#include <algorithm>
#include <cmath>

#include "engine/layers/convolution.h"
#include "netpack/operators/views.h"
#include "netpack/resized.h"

namespace nyxe::tools {

using namespace engine;

namespace {

using Op = KelN_OpType;

// How ONNX finds the place of an output sample in the input, and which neighbour it takes.
struct Sampling {
    std::string mode, places, nearest;
    std::vector<double> scales; // of each axis
};

// The layers for resizing take the scale from the two sizes.
bool takes_scales_of_sizes(const Node& node, const std::vector<double>& scales) {
    const Dims &in = node.dims(0), &out = node.output_dims();
    for (std::size_t i = 0; i < in.size(); ++i)
        if (std::abs(static_cast<double>(in[i]) * scales.at(i) - static_cast<double>(out.at(i))) > 1e-3) return false;
    return true;
}

// Where an output sample lies in the input.
double place_of(const Sampling& sampling, std::int64_t i, std::int64_t in, std::int64_t out, double scale) {
    if (out == 1 && (sampling.places == "align_corners" || sampling.places == "pytorch_half_pixel")) return 0;
    const auto at = static_cast<double>(i), from = static_cast<double>(in);
    if (sampling.places == "align_corners") return at * (from - 1) / (scale * from - 1);
    return sampling.places == "asymmetric" ? at / scale : (at + 0.5) / scale - 0.5;
}

double neighbour(const Sampling& sampling, double place) {
    if (sampling.nearest == "floor") return std::floor(place);
    if (sampling.nearest == "ceil") return std::ceil(place);
    return sampling.nearest == "round_prefer_ceil" ? std::floor(place + 0.5) : std::ceil(place - 0.5);
}

// What each output sample of an axis takes of every input sample.
std::vector<float> shares(const Sampling& sampling, std::int64_t in, std::int64_t out, double scale) {
    // Scales come as 32-bit floats, which miss some places in the middle between two samples.
    const double exact = static_cast<double>(out) / static_cast<double>(in);
    if (std::abs(scale - exact) < 1e-6 * exact) scale = exact;
    std::vector<float> all(static_cast<std::size_t>(in * out));
    for (std::int64_t i = 0; i < out; ++i) {
        double place = place_of(sampling, i, in, out, scale);
        if (sampling.mode == "nearest") place = neighbour(sampling, place);
        place = std::clamp(place, 0., static_cast<double>(in - 1));
        const auto first = static_cast<std::int64_t>(place);
        const double rest = place - static_cast<double>(first);
        all[static_cast<std::size_t>(i * in + first)] += static_cast<float>(1 - rest);
        if (rest > 0) all[static_cast<std::size_t>(i * in + first + 1)] += static_cast<float>(rest);
    }
    return all;
}

Value resize_rows(Node& node, Value value, const Sampling& sampling, std::size_t axis) {
    const std::int64_t in = node.dims(0)[axis], out = node.output_dims()[axis];
    Layer layer = node.layer(Op::InnerProduct, {value});
    layer.parameters<KelN_InnerProductLayer>().row_input = number(in);
    layer.parameters<KelN_InnerProductLayer>().row_width = number(out);
    layer.constant({number(out), number(in), 1, 1, 1}, shares(sampling, in, out, sampling.scales[axis]));
    return layer.output();
}

// Every output sample is a sum over the input's, first of its row and then of its column.
void resize_by_sums(Node& node, const Sampling& sampling) {
    const Value narrow = resize_rows(node, node.input(0), sampling, 3);
    const Value turned = resize_rows(node, turn(node, narrow), sampling, 2);
    const Dims& out = node.output_dims();
    // Whether a single row or column stands or lies, its elements have the same order.
    node.give(out[2] == 1 || out[3] == 1 ? turned : turn(node, turned));
}

void resize(Node& node, const Sampling& sampling) {
    const Dims &in = node.dims(0), &out = node.output_dims();
    if (in.size() != 4 || in[0] != out[0] || in[1] != out[1]) node.refuse("it resizes more than height and width");
    const bool whole = out[2] % in[2] == 0 && out[3] % in[3] == 0;
    const bool corners = sampling.places == "align_corners", asymmetric = sampling.places == "asymmetric";
    const bool half_pixel = sampling.places == "half_pixel" || sampling.places == "pytorch_half_pixel";
    if (!corners && !asymmetric && !half_pixel) node.refuse("it samples by " + sampling.places);
    // The layers make two rows and two columns at least.
    if ((out[2] == 1 || out[3] == 1 || !takes_scales_of_sizes(node, sampling.scales)) && sampling.mode != "cubic")
        return resize_by_sums(node, sampling);
    if (sampling.mode == "linear") {
        Layer layer = node.layer(Op::ResizeBilinear, {node.input(0)});
        auto& bilinear = layer.parameters<KelN_ResizeBilinearLayer>();
        bilinear.aligns_corners = corners;
        bilinear.half_pixels = half_pixel;
        bilinear.height = number(out[2]);
        bilinear.width = number(out[3]);
        return node.give(layer.output());
    }
    if (sampling.mode != "nearest") node.refuse("it interpolates by " + sampling.mode);
    // Rounding half-pixel places of whole multiples takes the same neighbours as cutting plain ones.
    const bool rounds = sampling.nearest.rfind("round", 0) == 0, to_upper = sampling.nearest == "round_prefer_ceil";
    std::uint32_t mode = 0;
    if (to_upper && (corners || asymmetric)) {
        mode = corners ? 1 : 2;
    } else if (!(whole && half_pixel && rounds) && !(asymmetric && sampling.nearest == "floor")) {
        return resize_by_sums(node, sampling);
    }
    Layer layer = node.layer(Op::ResizeNearestNeighbor, {node.input(0)});
    auto& nearest = layer.parameters<KelN_ResizeNearestNeighborLayer>();
    nearest.mode = mode;
    nearest.height = number(out[2]);
    nearest.width = number(out[3]);
    node.give(layer.output());
}

void resize(Node& node) {
    if (node.integer("antialias", 0) != 0) node.refuse("it smooths before it makes smaller");
    const bool old = node.opset() < 11;
    const std::size_t scales = old ? 1 : 2, sizes = 3;
    const auto given = [&](std::size_t input, const char* what) {
        return node.has(input) && !node.known(input, what).values.empty() ? &node.known(input, what) : nullptr;
    };
    resize(node, {node.text("mode", "nearest"),
                  node.text("coordinate_transformation_mode", old ? "asymmetric" : "half_pixel"),
                  node.text("nearest_mode", old ? "floor" : "round_prefer_floor"),
                  resized(node.dims(0), node.integers("axes"), given(scales, "scales"), given(sizes, "sizes"),
                          node.text("keep_aspect_ratio_policy", ""))
                      .scales});
}

void upsample(Node& node) {
    Sampling sampling{node.text("mode", "nearest"), "asymmetric", "floor", {}};
    const Dims &in = node.dims(0), &out = node.output_dims();
    if (node.has(1)) // older files have them in the node
        sampling.scales = resized(in, {}, &node.known(1, "scales"), nullptr, "").scales;
    else
        for (std::size_t i = 0; i < std::min(in.size(), out.size()); ++i)
            sampling.scales.push_back(static_cast<double>(out[i]) / static_cast<double>(in[i]));
    resize(node, sampling);
}

constexpr Operator kOperators[] = {
    {"Resize", resize},
    {"Upsample", upsample},
};

} // namespace

constinit const Operators kResamplingOperators{kOperators};

} // namespace nyxe::tools
