// Convolutions of any kernel, stride and dilation, with depth or without. Zeros surround the input.
#include "tensor.clh"

#include "activation.clh"

#define NAME conv
#define OUTPUTS CONV_OUTPUTS
#define ROWS CONV_ROWS
#define STRIDE how.stride_width
#include "conv.clh"

#define NAME conv_stride1
#define OUTPUTS CONV_OUTPUTS
#define ROWS CONV_ROWS
#define STRIDE 1
#include "conv.clh"

// Each channel on its own.
#define NAME conv_depthwise
#define OUTPUTS 1
#define ROWS DEPTHWISE_ROWS
#define STRIDE how.stride_width
#include "conv.clh"

#define NAME conv_depthwise_stride1
#define OUTPUTS 1
#define ROWS DEPTHWISE_ROWS
#define STRIDE 1
#include "conv.clh"

#define NAME conv_depthwise_stride2
#define OUTPUTS 1
#define ROWS DEPTHWISE_ROWS
#define STRIDE 2
#include "conv.clh"
