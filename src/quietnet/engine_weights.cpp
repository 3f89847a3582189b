/*
 * Builds the block of weights for a model from a blob of half floats. engine_weights goes through
 * the model's layers, and Halves hands each one its kernels and then its biases from where the
 * last layer stopped, so blob and model must have their layers in the same order. put_layer
 * arranges the values as the engine wants them and put stores them at the tensor's place. When
 * something does not fit, or values are left over, the result is empty.
 */
#include "quietnet/engine_weights.h"

#include <algorithm>
#include <cstring>
#include <exception>
#include <vector>

#include "engine/core/catalogue.h"
#include "engine/core/net.h"
#include "engine/layers/convolution.h"
#include "engine/writer/weight_packing.h"
#include "qnnhtp/upna.h"

namespace nyxe::quietnet {

using namespace engine;

namespace {

// Hands out what a blob has behind its layers, from one to the next.
class Halves {
public:
    explicit Halves(std::span<const std::uint8_t> blob) {
        platform::UpnaHeader header;
        // A blob that is too short or has another mark leaves left_ empty, so the first layer that
        // needs values fails.
        if (blob.size() < sizeof header) return;
        std::memcpy(&header, blob.data(), sizeof header);
        const std::size_t start = sizeof header + static_cast<std::size_t>(header.layers) * sizeof(platform::UpnaLayer);
        if (std::memcmp(header.magic, "UPNA", 4) == 0 && header.layers > 0 && start < blob.size())
            left_ = blob.subspan(start);
    }

    // Empty when there are not so many.
    std::vector<float> take(std::size_t count) {
        // Dividing the size keeps a huge count from overflowing a product. Nothing is used up on
        // failure.
        if (left_.size() / sizeof(Half) < count) return {};
        std::vector<float> values(count);
        for (std::size_t i = 0; i < count; ++i) {
            Half half;
            std::memcpy(&half, left_.data() + i * sizeof half, sizeof half);
            values[i] = static_cast<float>(half);
        }
        left_ = left_.subspan(count * sizeof(Half));
        return values;
    }
    bool empty() const { return left_.empty(); }

private:
    std::span<const std::uint8_t> left_;
};

// [row][column][output][input] becomes [output][input][row][column].
std::vector<float> turned(const std::vector<float>& stored, std::size_t outputs, std::size_t inputs, std::size_t taps) {
    std::vector<float> values(stored.size());
    // With 2 outputs, 3 inputs and 4 taps, i = 7 is tap 1 of output 0 and input 1, and goes to 7 %
    // 6 * 4 + 7 / 6 = 5.
    for (std::size_t i = 0; i < stored.size(); ++i)
        values[i % (outputs * inputs) * taps + i / (outputs * inputs)] = stored[i];
    return values;
}

bool put(const KelN_Tensor& tensor, const std::vector<float>& values, const OwnedNet::Memory& weights) {
    // Block 8 is byte 0 of the weights. A smaller one wraps round to a huge start, which the next
    // line turns down before it subtracts start from the size.
    const std::size_t start = tensor.block - std::size_t{8}, bytes = values.size() * sizeof(float);
    if (tensor.type != kF32 || bytes == 0 || start > weights.size() || weights.size() - start < bytes) return false;
    std::memcpy(weights.data() + start, values.data(), bytes);
    return true;
}

// Of a convolution or a deconvolution, whose records begin alike.
bool put_layer(const LayerCall& call, Halves& blob, const OwnedNet::Memory& weights) {
    const bool turns = find_layer_class(call)->type == KelN_OpType::DeConv;
    const auto& conv = call.layer<KelN_ConvLayer>();
    const std::size_t inputs = call.input().shape[kC], outputs = call.output().shape[kC];
    const std::size_t taps = std::size_t{conv.kernel_h} * conv.kernel_w;
    std::vector<float> kernels = blob.take(outputs * inputs * taps);
    std::vector<float> biases = blob.take(outputs * (turns ? taps : 1)); // deconvolutions have them for every tap
    if (kernels.empty() || biases.empty()) return false;
    // A deconvolution of 16 outputs and 2 x 2 taps takes 64 biases from the blob, so that the next
    // layer starts in the right place, but only the first 16 are kept.
    biases.resize(outputs);
    if (turns) kernels = turned(kernels, outputs, inputs, taps);
    const WeightShape shape{1, static_cast<int>(outputs), static_cast<int>(inputs), static_cast<int>(taps)};
    const auto order = static_cast<KelN_WeightOrder>(call.constant(0).layout);
    return put(call.constant(0), pack_weights(order, shape, kernels.data()), weights) &&
           put(call.constant(1), biases, weights);
}

} // namespace

OwnedNet::Memory engine_weights(const OwnedNet::Memory& model, std::span<const std::uint8_t> blob) {
    auto& net = *reinterpret_cast<KelN_Net*>(model.data());
    OwnedNet::Memory weights(net.weights_size);
    if (weights.size() < sizeof(KelN_WeightsHeader)) return {};
    // Bytes that no tensor covers stay 0.
    std::fill(weights.begin(), weights.end(), std::uint8_t{0});
    auto& header = *reinterpret_cast<KelN_WeightsHeader*>(weights.data());
    header.format_version = net.format_version;
    header.build_number = net.build_number;
    header.model_id = net.model_id;
    try {
        Halves halves(blob);
        const std::uint32_t result = for_all_layers(net, [&](const LayerCall& call) -> std::uint32_t {
            // Layers with fewer than two constants take nothing from the blob.
            return call.constants() < 2 || put_layer(call, halves, weights) ? kNetOk : kNetInvalid;
        });
        // Even a single byte left over turns the blob down.
        if (result == kNetOk && halves.empty()) return weights;
    } catch (const std::exception&) { // no memory
    }
    return {};
}

} // namespace nyxe::quietnet
