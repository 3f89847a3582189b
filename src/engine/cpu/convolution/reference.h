// Plain convolutions: any kernel, stride, dilation and border. They judge the fast kernels, and serve the shapes that
// have none.
#pragma once

#include <cstddef>
#include <cstdint>

#include "engine/layers/convolution.h"

namespace nyxe {

// A group of a float convolution, or a whole one. Rows lie close together.
struct ConvolutionPart {
    ConvolutionPart(const TensorView<const float>& in, const TensorView<float>& out)
        : height(in.height), width(in.width), input_plane(in.plane_stride), output_height(out.height),
          output_width(out.width), output_plane(out.plane_stride) {}

    const float* input = nullptr;
    std::size_t input_channels = 0, height, width, input_plane;
    float* output = nullptr;
    std::size_t output_channels = 0, output_height, output_width, output_plane;
    const float* weights = nullptr; // [output][input][rows][columns]
    const float* bias = nullptr;    // null: none
};

// Whether the output's size is the one that the layer's parameters give.
bool sizes_agree(const KelN_ConvLayer& conv, const std::uint32_t* input_shape, const std::uint32_t* output_shape);

// Bytes of the copy of an input with its pads. 0 when it has none.
std::uint64_t bordered_bytes(const KelN_ConvLayer& conv, std::uint32_t channels, std::uint32_t height,
                             std::uint32_t width);

// Sums in the order bias, input channels, kernel rows, kernel columns; every product is rounded before it is added.
// `scratch` holds bordered_bytes. The border is zeros, or the nearest element of the input.
std::uint32_t mf_KelN_Conv_C_FL(const ConvolutionPart& part, const KelN_ConvLayer& conv, std::byte* scratch,
                                KelN_BorderType border = kBorderConstant);

// How an output channel of an 8-bit layer turns its sums into bytes.
struct Requantisation {
    std::int32_t multiplier;
    std::uint32_t shift;
    std::int32_t weight_zero;
    std::uint8_t output_zero;

    std::uint8_t operator()(std::int64_t sum) const;
};

// An output channel of an 8-bit layer in one batch item, with any border. Input bytes count as they are: the bias
// carries their zero point.
struct ByteChannel {
    TensorView<const std::uint8_t> input;
    TensorView<std::uint8_t> output;
    std::size_t batch, channel;
    const std::uint8_t* weights; // of this channel
    std::int32_t bias;
};

void convolve_bytes(const ByteChannel& part, const KelN_ConvLayer& conv, const Requantisation& requantise);

} // namespace nyxe
