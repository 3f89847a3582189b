#include "engine/layers/convolution.h"

#include "gpu_operator.h"

namespace nyxe::testing {
namespace {

// The numbers in a kernel's name: "conv_k3x3_s2x2_d1x1" gives 3, 3, 2, 2, 1, 1.
std::vector<std::uint32_t> numbers_of(const std::string& name) {
    std::vector<std::uint32_t> all;
    for (std::size_t i = name.find("_k"); i < name.size(); ++i)
        if (std::isdigit(name[i]) != 0) {
            all.push_back(static_cast<std::uint32_t>(std::strtoul(&name[i], nullptr, 10)));
            while (i + 1 < name.size() && std::isdigit(name[i + 1]) != 0) ++i;
        }
    return all;
}

// A size whose kernel leaves a few rows and columns, more of these than a work item makes.
std::uint32_t input_side(std::uint32_t kernel, std::uint32_t stride, std::uint32_t dilation, std::uint32_t outputs) {
    return (outputs - 1) * stride + (kernel - 1) * dilation + 1;
}

Case convolution(const std::string& name, std::uint32_t groups, std::uint32_t inputs, std::uint32_t outputs) {
    const std::vector<std::uint32_t> k = numbers_of(name);
    Case one{name, OneLayer(Op::Conv)};
    auto& conv = one.layer.parameters<KelN_ConvLayer>();
    conv.kernel_h = k[0];
    conv.kernel_w = k[1];
    conv.stride_h = k[2];
    conv.stride_w = k[3];
    conv.dilation_h = k[4];
    conv.dilation_w = k[5];
    if (k.size() > 6) { // left, right, top, bottom
        conv.pad_left = static_cast<int>(k[6]);
        conv.pad_right = static_cast<int>(k[7]);
        conv.pad_top = static_cast<int>(k[8]);
        conv.pad_bottom = static_cast<int>(k[9]);
    }
    conv.groups = groups;
    conv.channels = outputs;
    conv.has_bias = 1;
    conv.activation = kPReluActivation;
    one.layer.input(Floats({1, inputs, input_side(k[0], k[2], k[4], 5), input_side(k[1], k[3], k[5], 19)}, noise))
        .constant(Floats({outputs, inputs / groups, k[0], k[1]}, noise))
        .constant(Floats({outputs}, noise))
        .constant(Floats({outputs}, noise));
    return one;
}

std::vector<Case> convolutions() {
    std::vector<Case> all;
    for (const char* name :
         {"conv_k1x1_s1x1_d1x1",   "conv_k1x1_s2x2_d1x1", "conv_k1x3_s1x1_d1x1", "conv_k1x5_s1x1_d1x1",
          "conv_k1x7_s1x1_d1x1",   "conv_k2x2_s1x1_d1x1", "conv_k2x2_s2x2_d1x1", "conv_k3x1_s1x1_d1x1",
          "conv_k3x3_s1x1_d1x1",   "conv_k3x3_s1x1_d2x2", "conv_k3x3_s1x1_d4x4", "conv_k3x3_s1x1_d8x8",
          "conv_k3x3_s1x1_d16x16", "conv_k3x3_s2x2_d1x1", "conv_k3x3_s3x3_d1x1", "conv_k4x4_s1x1_d1x1",
          "conv_k4x4_s2x2_d1x1",   "conv_k4x4_s4x1_d1x1", "conv_k4x4_s4x4_d1x1", "conv_k5x1_s1x1_d1x1",
          "conv_k5x5_s1x1_d1x1",   "conv_k5x5_s2x2_d1x1", "conv_k5x5_s3x3_d1x1", "conv_k7x1_s1x1_d1x1",
          "conv_k7x7_s1x1_d1x1",   "conv_k7x7_s2x2_d1x1", "conv_k7x7_s3x3_d1x1", "conv_k9x9_s1x1_d1x1"})
        all.push_back(convolution(name, 1, 3, 6));
    for (const char* name : {"group_conv_k1x1_s1x1_d1x1", "group_conv_k1x1_s1x4_d1x1", "group_conv_k2x2_s2x2_d1x1",
                             "group_conv_k3x3_s1x1_d1x1", "group_conv_k3x3_s1x1_d2x2", "group_conv_k3x3_s1x1_d4x4",
                             "group_conv_k3x3_s1x1_d8x8", "group_conv_k3x3_s2x2_d1x1", "group_conv_k3x3_s3x3_d1x1",
                             "group_conv_k4x4_s2x2_d1x1", "group_conv_k5x5_s1x1_d1x1", "group_conv_k5x5_s2x2_d1x1",
                             "group_conv_k7x7_s1x1_d1x1", "group_conv_k7x7_s2x2_d1x1", "group_conv_k9x9_s1x1_d1x1"})
        all.push_back(convolution(name, 2, 4, 6));
    for (const char* name : {"depthwise_conv_k3x3_s1x1_d1x1_p1x1x1x1", "depthwise_conv_k3x3_s2x2_d1x1_p0x1x0x1",
                             "depthwise_conv_k5x5_s1x1_d1x1_p2x2x2x2", "depthwise_conv_k5x5_s2x2_d1x1_p1x2x1x2"})
        all.push_back(convolution(name, 5, 5, 5));

    // One element for each channel.
    Case full = convolution("depthwise_full_conv_k7x9_s1x1_d1x1", 3, 3, 3);
    full.layer = OneLayer(Op::Conv);
    auto& conv = full.layer.parameters<KelN_ConvLayer>();
    conv.kernel_h = 7;
    conv.kernel_w = 9;
    conv.groups = conv.channels = 3;
    full.layer.input(Floats({2, 3, 7, 9}, noise)).constant(Floats({3, 1, 7, 9}, noise));
    all.push_back(full);
    return all;
}

} // namespace

INSTANTIATE_TEST_SUITE_P(Convolution, GpuOperator, ::testing::ValuesIn(convolutions()), name_of);

} // namespace nyxe::testing
