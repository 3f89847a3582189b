// Parameters of the convolution, pooling and inner-product layers.
#pragma once

#include "engine/core/operators.h"

namespace nyxe::engine {

enum KelN_PadMode : std::uint32_t { kPadGiven = 0, kPadSame = 1, kPadNone = 2, kPadGivenToo = 3 };
enum KelN_BorderType : std::uint32_t { kBorderConstant, kBorderReflect, kBorderSymmetric, kBorderReplicate };
enum KelN_Activation : std::uint32_t { kNoActivation, kReluActivation, kRelu6Activation, kPReluActivation };

// Constants: weights [output][input of the group][rows][columns], then the bias, and last the slopes of a PReLU.
struct KelN_ConvLayer {
    KelN_Layer layer;
    std::uint32_t reserved;
    std::uint32_t pad_mode;
    float border_value; // 8-bit layers: its low byte
    std::uint32_t border_type;
    std::uint32_t groups;
    std::uint32_t channels; // of the output
    std::uint32_t kernel_h, kernel_w;
    std::uint32_t stride_h, stride_w;
    std::uint32_t dilation_h, dilation_w;
    std::int32_t pad_top, pad_left, pad_bottom, pad_right;
    std::uint32_t has_bias;
    std::uint32_t channel_blocks;
    std::uint32_t reserved2[3];
    std::int32_t multiplier; // of 8-bit layers: result = (sum * multiplier) >> shift
    std::uint8_t reserved3[3];
    std::uint8_t shift;
    std::uint32_t reserved4[3];
    std::uint32_t activation;  // of float layers
    std::uint32_t per_channel; // 8-bit layers: quantised by output channel
    std::uint32_t reserved5[7];
};
static_assert(offsetof(KelN_ConvLayer, shift) == 123 && offsetof(KelN_ConvLayer, activation) == 136 &&
              sizeof(KelN_ConvLayer) == 172);

// Begins like a convolution. Its object ends at byte 171.
struct KelN_DeConvLayer {
    KelN_Layer layer;
    std::uint32_t reserved;
    std::uint32_t pad_mode;
    float border_value;
    std::uint32_t border_type;
    std::uint32_t groups;
    std::uint32_t channels;
    std::uint32_t kernel_h, kernel_w;
    std::uint32_t stride_h, stride_w;
    std::uint32_t dilation_h, dilation_w;
    std::int32_t pad_top, pad_left, pad_bottom, pad_right;
    std::uint32_t has_bias;
    std::uint32_t reserved2[3];
    std::int32_t multiplier;
    std::uint8_t reserved3[3];
    std::uint8_t shift;
    std::uint8_t reserved4[15];
    std::uint8_t activation[4];                        // a 32-bit number off its alignment
    std::uint8_t extra_h, extra_w, extra_h2, extra_w2; // further rows and columns of the output
    std::uint8_t reserved5[29];
};
static_assert(offsetof(KelN_DeConvLayer, multiplier) == 112 && offsetof(KelN_DeConvLayer, shift) == 119 &&
              offsetof(KelN_DeConvLayer, activation) == 135 && offsetof(KelN_DeConvLayer, extra_h) == 139);

struct KelN_Conv3DLayer {
    KelN_Layer layer;
    std::uint32_t reserved;
    std::uint32_t pad_mode;
    float border_value;
    std::uint32_t border_type; // 0 constant, 1 replicate, 2 reflect, 3 symmetric; in images for the GPU as in 2-D
    std::uint32_t groups;
    std::uint32_t channels;
    std::uint32_t kernel_d, kernel_h, kernel_w;
    std::uint32_t stride_d, stride_h, stride_w;
    std::uint32_t dilation_d, dilation_h, dilation_w;
    std::int32_t pad_top, pad_left, pad_front, pad_bottom, pad_right, pad_back;
    std::uint32_t has_bias;
    std::uint32_t channel_blocks;
    std::uint32_t reserved2[3];
    std::int32_t multiplier;
    std::uint8_t reserved3[3];
    std::uint8_t shift;
    std::uint32_t reserved4[3];
    std::uint32_t activation;
    std::uint32_t reserved5[8];
};
static_assert(offsetof(KelN_Conv3DLayer, multiplier) == 136 && offsetof(KelN_Conv3DLayer, shift) == 143 &&
              offsetof(KelN_Conv3DLayer, activation) == 156 && sizeof(KelN_Conv3DLayer) == 192);

enum KelN_PoolingMethod : std::uint32_t { kMaximum = 0, kAverage = 1 };

struct KelN_PoolingLayer {
    KelN_Layer layer;
    std::uint32_t size_rule; // 0: rounds up; 1 and above 4: by the pad mode; 2 to 4: by the ceiling flag
    std::uint32_t pad_mode;
    std::uint32_t pad_value; // 8-bit layers: its low byte
    std::uint32_t reserved;
    std::uint32_t kernel_h, kernel_w;
    std::uint32_t stride_h, stride_w;
    std::int32_t pad_top, pad_left, pad_bottom, pad_right;
    std::uint32_t global; // the kernel is the whole plane
    std::uint32_t method;
    std::uint32_t ceiling;
    std::uint32_t given_pads; // windows are cut at the input's edge, so pads do not count
    std::uint32_t reserved2[6];
};
static_assert(offsetof(KelN_PoolingLayer, global) == 80 && sizeof(KelN_PoolingLayer) == 120);

struct KelN_Pooling3DLayer {
    KelN_Layer layer;
    std::uint32_t size_rule;
    std::uint32_t pad_mode;
    std::uint32_t pad_value;
    std::uint32_t reserved;
    std::uint32_t kernel_d, kernel_h, kernel_w;
    std::uint32_t stride_d, stride_h, stride_w;
    std::int32_t pad_front, pad_top, pad_left, pad_bottom, pad_right, pad_back;
    std::uint32_t global;
    std::uint32_t method;
    std::uint32_t ceiling;
    std::uint32_t reserved2[9];
};
static_assert(offsetof(KelN_Pooling3DLayer, global) == 96 && sizeof(KelN_Pooling3DLayer) == 144);

// Constants: the weights, a row for each output value, then the bias, and last the slopes of a PReLU.
struct KelN_InnerProductLayer {
    KelN_Layer layer;
    std::int32_t multiplier; // of 8-bit layers
    std::uint32_t shift;
    std::uint32_t row_width; // of the output when the product runs along the width
    std::uint32_t has_bias;
    std::uint32_t reserved;
    std::uint32_t channels, height, width; // of the output otherwise
    std::uint32_t activation;              // of float layers
    std::uint32_t row_input;               // the input's width that selects the product along the width
    std::uint32_t reserved2[6];
};
static_assert(offsetof(KelN_InnerProductLayer, row_input) == 68 && sizeof(KelN_InnerProductLayer) == 96);

// `window`: the pads that a pooling operator walks its windows with. `border`: those that it must add around the input.
struct PoolingPads {
    struct {
        std::int32_t left, right, top, bottom;
    } window, border;
};
PoolingPads KelN_Pooling_ComputePads(const LayerCall& call);

} // namespace nyxe::engine
