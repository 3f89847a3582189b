// The denoiser's trained network as an ONNX file: the runtime's layers as the nodes that training tools export.
#pragma once

#include <cstring>
#include <span>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include "netpack/packer.h"
#include "qnnhtp/upna.h"

namespace nyxe::tools {

// Builds the whole model in its constructor, reading the blob once from front to back: the header,
// the layer records, then the weights. left_ shrinks with every take(), so add() must ask for
// weights in the order in which they are stored. now_ and channels_ have one entry for each tensor
// of the runtime, and each layer replaces the entry that it writes, which turns tensors that are
// overwritten into ONNX values that are not.
class DenoiserExporter {
public:
    // The channels of both the input and the output.
    static constexpr std::int64_t kPlanes = 4;

    // For tiles of the blob's own size, or of another one. Throws std::runtime_error when the blob is damaged.
    explicit DenoiserExporter(std::span<const std::uint8_t> blob, std::int64_t side = 0) : left_(blob) {
        platform::UpnaHeader header;
        take(&header, sizeof header);
        // One tensor at least, because entry 0 receives the input; one layer at least, because the
        // last node is renamed below.
        if (std::memcmp(header.magic, "UPNA", 4) != 0 || header.layers < 1 || header.tensors < 1) refuse();
        // Only the declared shapes of input and output depend on the side; the nodes and weights
        // are the same for each size.
        side_ = side != 0 ? side : header.size;
        // Dividing what is left avoids an overflow, and a damaged count is refused before the
        // vector is allocated.
        if (static_cast<std::size_t>(header.layers) > left_.size() / sizeof(platform::UpnaLayer)) refuse();
        std::vector<platform::UpnaLayer> layers(static_cast<std::size_t>(header.layers));
        take(layers.data(), layers.size() * sizeof layers[0]);
        now_.resize(static_cast<std::size_t>(header.tensors));
        channels_.resize(now_.size());
        model_.set_ir_version(6);
        model_.add_opset_import()->set_version(11);
        port(*graph().add_input(), now_[0] = "tile");
        channels_[0] = kPlanes;
        for (const platform::UpnaLayer& layer : layers) add(layer);
        // Nodes are appended in the order of the layers, so the last one yields the result, and no
        // later node reads it under its old name.
        graph().mutable_node(graph().node_size() - 1)->set_output(0, "denoised");
        port(*graph().add_output(), "denoised");
    }

    const onnx::ModelProto& model() const { return model_; }

private:
    [[noreturn]] static void refuse() { throw std::runtime_error("the denoiser's blob is damaged"); }

    void take(void* to, std::size_t bytes) {
        if (left_.size() < bytes) refuse();
        std::memcpy(to, left_.data(), bytes);
        left_ = left_.subspan(bytes);
    }

    onnx::GraphProto& graph() { return *model_.mutable_graph(); }

    void port(onnx::ValueInfoProto& value, const std::string& name) const {
        value.set_name(name);
        auto& tensor = *value.mutable_type()->mutable_tensor_type();
        tensor.set_elem_type(onnx::TensorProto::FLOAT);
        for (const std::int64_t extent : {std::int64_t{1}, kPlanes, side_, side_})
            tensor.mutable_shape()->add_dim()->set_dim_value(extent);
    }

    std::string node(const char* type, const std::vector<std::string>& inputs,
                     const std::vector<std::pair<const char*, Dims>>& attributes = {}) {
        onnx::NodeProto& made = *graph().add_node();
        made.set_op_type(type);
        for (const std::string& input : inputs) made.add_input(input);
        // The count already includes the new node, so the names run from value1 and don't repeat.
        made.add_output("value" + std::to_string(graph().node_size()));
        for (const auto& [name, values] : attributes) {
            auto& attribute = *made.add_attribute();
            attribute.set_name(name);
            attribute.set_type(onnx::AttributeProto::INTS);
            for (const std::int64_t value : values) attribute.add_ints(value);
        }
        return made.output(0);
    }

    // The next weights of the blob. `place` gives where an element of the file goes.
    template <class Place> std::string constant(const Dims& dims, std::size_t stored, Place place) {
        // The blob holds half floats. Wrapping them in a tensor lets read_array() decode them.
        onnx::TensorProto half;
        half.set_data_type(onnx::TensorProto::FLOAT16);
        half.add_dims(static_cast<std::int64_t>(stored));
        std::string raw(stored * 2, '\0');
        take(raw.data(), raw.size());
        half.set_raw_data(raw);
        const Array values = read_array(half);
        onnx::TensorProto& tensor = *graph().add_initializer();
        tensor.set_name("constant" + std::to_string(graph().initializer_size()));
        tensor.set_data_type(onnx::TensorProto::FLOAT);
        for (const std::int64_t extent : dims) tensor.add_dims(extent);
        // Sized up front so that `place` may fill it in any order; each place must be below
        // count(dims).
        tensor.mutable_float_data()->Resize(static_cast<int>(count(dims)), 0);
        for (std::size_t i = 0; i < stored; ++i)
            tensor.set_float_data(static_cast<int>(place(i)), static_cast<float>(values.values[i]));
        return tensor.name();
    }

    void add(const platform::UpnaLayer& layer) {
        const auto from = static_cast<std::size_t>(layer.from);
        const auto to = static_cast<std::size_t>(layer.to);
        // The casts turn a negative index into a huge one, so this refuses it as well.
        if (from >= now_.size() || to >= now_.size()) refuse();
        const std::int64_t in = channels_[from];
        const std::int64_t out = layer.channels;
        const auto as_stored = [](std::size_t i) { return i; };
        const auto size = [](std::int64_t value) { return static_cast<std::size_t>(value); };
        std::string result;
        if (layer.kind == platform::UpnaLayer::kConvolution) {
            const std::int64_t kernel = layer.kernel;
            const Dims dims = {out, in, kernel, kernel};
            // Weights come before the bias in the blob, so these two calls can't change places.
            const std::string weights = constant(dims, count(dims), as_stored);
            const std::string bias = constant({out}, size(out), as_stored);
            // Half the kernel on all four sides keeps the size of the image for odd kernels: 3
            // gives 1. The parentheses matter, as braces would make a list of two numbers.
            result = node("Conv", {now_[from], weights, bias}, {{"pads", Dims(4, kernel / 2)}});
        } else if (layer.kind == platform::UpnaLayer::kAverage) {
            result = node("AveragePool", {now_[from]}, {{"kernel_shape", {2, 2}}, {"strides", {2, 2}}});
        } else { // [row][column][output][input] becomes [input][output][row][column]
            // With 2 inputs and 3 outputs, stored element 9 is cell 9 / 6 = 1, input 9 % 2 = 1 and
            // output 9 / 2 % 3 = 1. It goes to (1 * 3 + 1) * 4 + 1 = 17.
            const std::string weights = constant({in, out, 2, 2}, size(4 * in * out), [&](std::size_t i) {
                const std::size_t cell = i / size(in * out);
                return (i % size(in) * size(out) + i / size(in) % size(out)) * 4 + cell;
            });
            // The blob has four numbers for each output channel and ONNX takes one. All four are
            // read, to move past them, and the last one stays.
            const std::string bias = constant({out}, size(4 * out), [&](std::size_t i) { return i % size(out); });
            result = node("ConvTranspose", {now_[from], weights, bias}, {{"strides", {2, 2}}});
        }
        if (layer.positive != 0) result = node("Relu", {result});
        // Uses the value that the target held before this layer, so it must come before now_[to]
        // is replaced. Relu applies to the layer's own result, not to the sum.
        if (layer.adds != 0) result = node("Add", {now_[to], result});
        now_[to] = result;
        channels_[to] = out;
    }

    std::int64_t side_ = 0;
    onnx::ModelProto model_;
    // Read only while the constructor runs, so the caller's bytes may go away afterwards.
    std::span<const std::uint8_t> left_; // of the blob
    std::vector<std::string> now_;       // the value that a tensor of the runtime holds
    std::vector<std::int64_t> channels_;
};

} // namespace nyxe::tools
