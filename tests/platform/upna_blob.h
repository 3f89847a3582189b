// Builds small networks for the tensor processor's runtime.
#pragma once

#include <bit>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <vector>

#include "qnnhtp/network.h"

namespace platform {

// Describes a small network as layers and weights, and bytes() packs it into one block: header,
// raw layer records, then weights as 16-bit floats. identity_network() fills one whose two layers
// pass the data from tensor 0 to tensor 1 and back.
struct UpnaBlob {
    int size;
    int channels;
    int tensors;
    std::vector<UpnaLayer> layers;
    std::vector<float> weights; // as the blob has them, and exact as 16-bit floats

    std::vector<std::uint8_t> bytes() const {
        const UpnaHeader header = {{'U', 'P', 'N', 'A'}, 1, size, channels, tensors, static_cast<int>(layers.size())};
        std::vector<std::uint8_t> blob;
        const auto append = [&](const void* data, std::size_t count) {
            const std::size_t end = blob.size();
            blob.resize(end + count);
            std::memcpy(blob.data() + end, data, count);
        };
        append(&header, sizeof header);
        append(layers.data(), layers.size() * sizeof(UpnaLayer));
        for (const float weight : weights) {
            // Scaling by 2^-112 moves the exponent bias from 127 to 15, and the shift cuts the
            // mantissa from 23 bits to 10. So 1.0 becomes 0x07800000, then 0x3C00. Nothing is
            // rounded, so weights must fit exactly.
            const std::uint32_t magnitude = std::bit_cast<std::uint32_t>(std::abs(weight) * 0x1p-112f) >> 13;
            const auto half = static_cast<std::uint16_t>(magnitude | (weight < 0 ? 0x8000u : 0u));
            append(&half, sizeof half);
        }
        return blob;
    }
};

// A network that hands back what it gets.
inline UpnaBlob identity_network(int size, int channels) {
    UpnaBlob blob = {size, channels, 2, {}, {}};
    for (const int from : {0, 1}) {
        blob.layers.push_back({UpnaLayer::kConvolution, from, 1 - from, channels, 1, 0, 0});
        // With 2 channels each layer adds 1 0 0 1, then two zeros.
        for (int out = 0; out < channels; ++out)
            for (int in = 0; in < channels; ++in) blob.weights.push_back(in == out ? 1 : 0);
        blob.weights.insert(blob.weights.end(), static_cast<std::size_t>(channels), 0.0f);
    }
    return blob;
}

} // namespace platform
