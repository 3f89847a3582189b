// The denoiser's trained network, as a net of the engine.
#pragma once

#include <algorithm>
#include <cstring>
#include <fstream>
#include <iterator>
#include <stdexcept>
#include <string>
#include <vector>

#include "engine/layers/convolution.h"
#include "engine/layers/elementwise.h"
#include "engine/writer/net_writer.h"

namespace nyxe::testing {

// Builds the net from a file that holds a header, the layer records and then the layers' weights
// in record order. The bytes are read once and kept, and model() walks them from the start on each
// call, so one object can give nets for several tile sizes.
class DenoiserNet {
public:
    explicit DenoiserNet(const std::string& file) {
        // A file that can't be opened gives an empty blob, so the size test below catches that
        // too.
        std::ifstream in(file, std::ios::binary);
        blob_.assign(std::istreambuf_iterator<char>(in), {});
        if (blob_.size() < sizeof(Header)) throw std::runtime_error(file + " is missing");
    }

    // Tiles of this size, four planes each.
    Model model(std::uint32_t size, std::uint32_t runner, bool half = false) const {
        const char* at = blob_.data();
        // The cursor moves on through the whole method: past the header, the records, then the
        // weights and bias of each layer. A read left out or moved shifts everything behind it.
        const Header header = take<Header>(at);
        std::vector<LayerRecord> layers(static_cast<std::size_t>(header.layers));
        for (LayerRecord& layer : layers) layer = take<LayerRecord>(at);

        NetWriter writer(runner, half);
        // These two lists map the file's tensor numbers to the writer's tensor and its channel
        // count at this point of the walk. A slot can be written more than once, so layers must be
        // made in record order.
        std::vector<std::uint32_t> tensors(static_cast<std::size_t>(header.tensors));
        std::vector<std::uint32_t> channels(tensors.size());
        TensorForm tile;
        tile.shape = {1, 4, size, size, 1};
        tensors[0] = writer.input(tile);
        channels[0] = 4;
        for (const LayerRecord& layer : layers) {
            const std::uint32_t made = writer.tensor();
            const std::uint32_t offset = writer.layer(kTypes[layer.kind], {&tensors[layer.from], 1}, {&made, 1});
            const auto outputs = static_cast<std::uint32_t>(layer.channels);
            if (layer.kind == kAveragePooling) {
                auto& pool = writer.parameters<KelN_PoolingLayer>(offset);
                pool.kernel_h = pool.kernel_w = pool.stride_h = pool.stride_w = 2;
                pool.method = kAverage;
            } else {
                const bool rises = layer.kind == kDeconvolution;
                // A deconvolution ignores the record's kernel: side 2 and stride 2 without padding
                // double the picture, as 2 * (n - 1) + 2 = 2n. A convolution pads by half its
                // kernel, so kernel 3 gets 1 and keeps the size.
                const auto side = static_cast<std::uint32_t>(rises ? 2 : layer.kernel);
                const std::uint32_t inputs = channels[layer.from];
                if (rises) {
                    fill(writer.parameters<KelN_DeConvLayer>(offset), outputs, side, 2, 0);
                    const std::uint32_t relu = layer.positive != 0 ? kReluActivation : kNoActivation;
                    std::memcpy(writer.parameters<KelN_DeConvLayer>(offset).activation, &relu, sizeof(relu));
                } else {
                    auto& conv = writer.parameters<KelN_ConvLayer>(offset);
                    fill(conv, outputs, side, 1, layer.kernel / 2);
                    conv.activation = layer.positive != 0 ? kReluActivation : kNoActivation;
                }
                const std::vector<float> weights = floats(at, std::size_t{outputs} * inputs * side * side);
                // For a deconvolution the file has four bias values per output. They are all read
                // to keep the cursor in step, and the resize keeps the first ones: with 32
                // outputs, 128 are read and 32 stay.
                std::vector<float> bias = floats(at, outputs * (rises ? 4u : 1u));
                bias.resize(outputs);
                writer.constant(offset, {{outputs, inputs, side, side, 1}},
                                (rises ? reordered(weights, outputs, inputs) : weights).data());
                writer.constant(offset, {{outputs, 1, 1, 1, 1}}, bias.data());
            }
            // A layer that adds is summed with what its slot held before, so the input or an
            // earlier layer must have filled that slot.
            tensors[layer.to] = layer.adds != 0 ? sum(writer, made, tensors[layer.to]) : made;
            channels[layer.to] = outputs;
        }
        // Slot 0 began as the input. By now it holds the result of the last layer that wrote to
        // it.
        writer.output(tensors[0]);
        return writer.finish();
    }

private:
    // The values come from the file and index kTypes, so both lists must keep the same order.
    enum Kind { kConvolution, kAveragePooling, kDeconvolution };
    static constexpr KelN_OpType kTypes[] = {KelN_OpType::Conv, KelN_OpType::Pooling, KelN_OpType::DeConv};

    // Copied straight from the file, so the order and width of the fields are the file's: 4 + 5 *
    // 4 = 24 bytes here and 7 * 4 = 28 bytes for a layer record.
    struct Header {
        char magic[4];
        std::int32_t version, tile, channels, tensors, layers;
    };
    struct LayerRecord {
        std::int32_t kind, from, to, channels, kernel, positive, adds;
    };

    // Copies instead of casting the pointer, because a position in the blob need not be aligned
    // for T.
    template <class T> static T take(const char*& at) {
        T value;
        std::memcpy(&value, at, sizeof(T));
        at += sizeof(T);
        return value;
    }
    static std::vector<float> floats(const char*& at, std::size_t count) {
        std::vector<float> values(count);
        for (float& value : values) value = static_cast<float>(take<Half>(at));
        return values;
    }

    template <class Layer>
    static void fill(Layer& layer, std::uint32_t outputs, std::uint32_t side, std::uint32_t stride, std::int32_t pad) {
        layer.channels = outputs;
        layer.kernel_h = layer.kernel_w = side;
        layer.stride_h = layer.stride_w = stride;
        layer.pad_top = layer.pad_left = layer.pad_bottom = layer.pad_right = pad;
        layer.has_bias = 1;
    }

    // The file has rows, columns, outputs, inputs.
    static std::vector<float> reordered(const std::vector<float>& from, std::size_t outputs, std::size_t inputs) {
        std::vector<float> to(from.size());
        // A tap is row * 2 + column of the 2 x 2 kernel; it moves from the outermost index to the
        // innermost. With 2 outputs and 3 inputs, tap 1 of output 1 and input 2 goes from (1 * 2 +
        // 1) * 3 + 2 = 11 to (1 * 3 + 2) * 4 + 1 = 21.
        for (std::size_t tap = 0; tap < 4; ++tap)
            for (std::size_t o = 0; o < outputs; ++o)
                for (std::size_t i = 0; i < inputs; ++i)
                    to[(o * inputs + i) * 4 + tap] = from[(tap * outputs + o) * inputs + i];
        return to;
    }

    static std::uint32_t sum(NetWriter& writer, std::uint32_t a, std::uint32_t b) {
        const std::uint32_t inputs[] = {a, b};
        const std::uint32_t made = writer.tensor();
        const std::uint32_t layer = writer.layer(KelN_OpType::Eltwise, inputs, {&made, 1});
        writer.parameters<KelN_EltwiseLayer>(layer).method = KelN_EltwiseLayer::kSum;
        return made;
    }

    std::vector<char> blob_;
};

} // namespace nyxe::testing
