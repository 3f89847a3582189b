/*
 * Turns floats into unsigned bytes with a step and a zero point. Scale does so for values with a
 * known range; ByteWeights does so for the weights of a layer, with steps by their largest
 * magnitude. The weights come from plain_constant first, because both the constructor and sum()
 * cut them into equal consecutive parts, one for each output.
 */
#include "netrun/byte_weights.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "engine/cpu/convolution/weight_orders.h"

namespace nyxe::tools {

using namespace engine;

std::vector<float> plain_constant(const LayerCall& call, std::uint32_t index, TensorForm& form) {
    const KelN_Tensor& source = call.constant(index);
    form = {{}, kF32, source.layout};
    std::copy_n(source.shape, 5, form.shape.begin());
    const std::size_t size = tensor_bytes(source) / sizeof(float);
    const float* values = call.constant_data<float>(index, size);
    if (source.layout != kTransformedBlocks) return {values, values + size};
    const std::uint32_t inputs = call.input().shape[kC], outputs = call.output().shape[kC];
    form.layout = kPlanar;
    form.shape = {outputs, inputs, 3, 3, 1};
    std::vector<float> plain(std::size_t{9} * inputs * outputs);
    // Rounds the inputs up to a multiple of 4: 5 becomes 8.
    const auto room = static_cast<int>((inputs + 3) / 4 * 4);
    restore_kernels({2, room, static_cast<int>(inputs), static_cast<int>(outputs)}, values, plain.data());
    return plain;
}

Scale::Scale(Range range) {
    // With 0 inside the range, the zero point lies within 0 to 255: -1 to 4 gives a step of 5 /
    // 255 and a zero point of 51. An empty range keeps step 1, which avoids a division by 0.
    range = {std::min(range.low, 0.f), std::max(range.high, 0.f)};
    if (range.high == range.low) return;
    step = (range.high - range.low) / 255;
    zero = static_cast<std::int32_t>(std::lround(-range.low / step));
}

std::uint8_t Scale::operator()(double value) const {
    return static_cast<std::uint8_t>(std::clamp(std::nearbyint(value / step) + zero, 0., 255.));
}

ByteWeights::ByteWeights(const LayerCall& call, std::size_t outputs, bool by_output) {
    TensorForm form;
    const std::vector<float> weights = plain_constant(call, 0, form);
    shape = form.shape;
    const std::size_t part = by_output ? weights.size() / outputs : weights.size();
    for (auto first = weights.begin(); first != weights.end(); first += static_cast<std::ptrdiff_t>(part)) {
        const auto last = first + static_cast<std::ptrdiff_t>(part);
        const float most = std::accumulate(first, last, 0.f, [](float a, float b) { return std::max(a, std::abs(b)); });
        // The largest magnitude lands 127 steps away from 128, so bytes run from 1 to 255. A part
        // of zeros takes step 1, so that nothing is divided by 0.
        const float step = most > 0 ? most / (255 - kZero) : 1;
        std::transform(first, last, std::back_inserter(values),
                       [&](float weight) { return static_cast<std::uint8_t>(std::lround(weight / step) + kZero); });
        steps.push_back(step);
    }
    // A common step is repeated, so that steps can be indexed by output in both cases.
    steps.resize(outputs, steps.front());
}

std::int32_t ByteWeights::sum(std::size_t output) const {
    // Taking off 128 for each weight leaves their sum in steps: bytes 130, 128 and 125 give 383 -
    // 384 = -1.
    const auto part = static_cast<std::ptrdiff_t>(values.size() / steps.size());
    const auto first = values.begin() + part * static_cast<std::ptrdiff_t>(output);
    return std::accumulate(first, first + part, 0) - kZero * static_cast<std::int32_t>(part);
}

} // namespace nyxe::tools
