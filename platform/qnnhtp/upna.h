// The "UPNA" blobs that the tensor processor's runtime takes.
//
// A blob is one UpnaHeader, its UpnaLayers in the order in which they run, then the weights of all of them as 16-bit
// floats: a convolution's are [output channel][input channel][kernel row][kernel column], then one bias for each output
// channel; a deconvolution's [row][column][output channel][input channel], then [row][column][output channel] biases.
// Tensor 0 is the input and, after the last layer, the output.
#pragma once

#include <cstdint>

namespace platform {

struct UpnaHeader {
    char magic[4]; // "UPNA"
    std::int32_t version;
    std::int32_t size; // of the square tile
    std::int32_t channels;
    std::int32_t tensors;
    std::int32_t layers;
};

struct UpnaLayer {
    enum Kind : std::int32_t {
        kConvolution = 0,   // stride 1, the borders filled up with zeros
        kAverage = 1,       // of 2 x 2 samples
        kDeconvolution = 2, // 2 x 2, stride 2
    };

    Kind kind;
    std::int32_t from;
    std::int32_t to;
    std::int32_t channels; // of the result
    std::int32_t kernel;   // side of a convolution's
    std::int32_t positive; // not 0: negative results become 0
    std::int32_t adds;     // not 0: the result is added to what the tensor holds
};

} // namespace platform
