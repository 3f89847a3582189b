/*
 * Makes the cases for convolutions, deconvolutions and convolutions of solids, and hands them to
 * the GpuOperator tests. A kernel's name is the source of most parameters: numbers_of() reads
 * size, stride, dilation and pads out of it, so a list of names is nearly a list of cases. A case
 * whose name says something else is built from a name of that form first and renamed afterwards.
 * Where weights come in another form, `expected` runs a second layer that holds the same numbers
 * in a form it can serve as judge for. One further test compares results from images with results
 * from buffers.
 */
#include "engine/layers/convolution.h"

#include "engine/writer/weight_packing.h"

#include "gpu_operator.h"

namespace nyxe::engine::testing {
namespace {

// The numbers in a kernel's name: "conv_k3x3_s2x2_d1x1" gives 3, 3, 2, 2, 1, 1.
std::vector<std::uint32_t> numbers_of(const std::string& name) {
    // Starts at "_k" so that digits earlier in the name do not count, such as the 3 in
    // "conv3d_k1x1x1". A name without "_k" gives nothing, and callers index the result without
    // looking at its size, so their names must hold the full set of numbers.
    std::vector<std::uint32_t> all;
    for (std::size_t i = name.find("_k"); i < name.size(); ++i)
        if (std::isdigit(name[i]) != 0) {
            // strtoul reads the whole number, and the loop after it steps over its other digits.
            // Otherwise "16" would give 16 and then 6.
            all.push_back(static_cast<std::uint32_t>(std::strtoul(&name[i], nullptr, 10)));
            while (i + 1 < name.size() && std::isdigit(name[i + 1]) != 0) ++i;
        }
    return all;
}

// A size whose kernel leaves a few rows and columns, more of these than a work item makes.
std::uint32_t input_side(std::uint32_t kernel, std::uint32_t stride, std::uint32_t dilation, std::uint32_t outputs) {
    // The inverse of the usual formula for the output size, without pads. For 5 rows with kernel
    // 3, stride 2 and dilation 1 it gives 4 * 2 + 2 + 1 = 11. Pads in the name come on top and
    // make the result larger.
    return (outputs - 1) * stride + (kernel - 1) * dilation + 1;
}

// Makes a case with weights, bias and slopes as constants, in this order. Each name must hold at
// least six numbers, and either none or four for the pads. `inputs` has to be a multiple of
// `groups`, since each output sees inputs / groups channels.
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
        // "_p0x1x0x1" therefore pads one column at the right and one row at the bottom, and
        // nothing at the left and the top.
        conv.pad_left = static_cast<int>(k[6]);
        conv.pad_right = static_cast<int>(k[7]);
        conv.pad_top = static_cast<int>(k[8]);
        conv.pad_bottom = static_cast<int>(k[9]);
    }
    conv.groups = groups;
    conv.channels = outputs;
    conv.has_bias = 1;
    conv.activation = kPReluActivation;
    // Asks for 5 rows and 19 columns of output before pads, neither of them a multiple of four.
    one.layer.input(Floats({1, inputs, input_side(k[0], k[2], k[4], 5), input_side(k[1], k[3], k[5], 19)}, noise))
        .constant(Floats({outputs, inputs / groups, k[0], k[1]}, noise))
        .constant(Floats({outputs}, noise))
        .constant(Floats({outputs}, noise));
    return one;
}

// The weights come as a second input: as a kernel for each output, or as a row of numbers.
Case by_input(const std::string& name, std::uint32_t groups, std::uint32_t inputs, std::uint32_t outputs, bool rows) {
    Case one = convolution(name, groups, inputs, outputs);
    // A copy of the layer with constant weights, taken before one.layer is replaced below. The
    // function keeps it by value, as it runs after this one has returned, and is mutable because
    // it runs the layer it holds.
    OneLayer judge = one.layer;
    one.expected = [=]() mutable { return judge.run(); };
    const std::vector<std::uint32_t> k = numbers_of(name);
    OneLayer layer(Op::Conv);
    // Copying all parameters keeps groups, pads and activation the same for both layers. The
    // comparison also counts on `noise` giving the same numbers again for the same number of
    // elements.
    layer.parameters<KelN_ConvLayer>() = one.layer.parameters<KelN_ConvLayer>();
    layer.input(Floats({1, inputs, input_side(k[0], k[2], k[4], 5), input_side(k[1], k[3], k[5], 19)}, noise));
    if (rows)
        layer.input(Floats({outputs, 1, inputs / groups, k[0] * k[1]}, noise));
    else
        layer.input(Floats({outputs, inputs / groups, k[0], k[1]}, noise));
    one.layer = layer.constant(Floats({outputs}, noise)).constant(Floats({outputs}, noise));
    one.name = "weights_by_input_" + name;
    return one;
}

std::vector<Case> convolutions_by_input() {
    return {by_input("conv_k1x1_s1x1_d1x1", 1, 5, 7, true),
            by_input("conv_k3x3_s1x1_d1x1_p1x1x1x1", 1, 64, 65, true), // no weights that could be transformed once
            by_input("group_conv_k5x5_s2x2_d1x1", 2, 4, 6, true),
            by_input("depthwise_conv_k3x3_s1x1_d1x1_p1x1x1x1", 5, 5, 5, false)};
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

    // With many channels the kernels are transformed.
    all.push_back(convolution("conv_k3x3_s1x1_d1x1_p1x1x1x1", 1, 64, 67));
    // The name may change only now, after convolution() has read the numbers from it. Transformed
    // kernels round differently from a plain sum, so this case sets its own tolerance.
    all.back().name = "winograd_4x4_3x3";
    all.back().tolerance = 2;

    // One element for each channel.
    Case full = convolution("depthwise_full_conv_k7x9_s1x1_d1x1", 3, 3, 3);
    // Starts the layer afresh, which drops the bias, the slopes and the input made from the name;
    // just the name is kept. The kernel covers the whole 7x9 picture, so it has one position and
    // no stride matters.
    full.layer = OneLayer(Op::Conv);
    auto& conv = full.layer.parameters<KelN_ConvLayer>();
    conv.kernel_h = 7;
    conv.kernel_w = 9;
    conv.groups = conv.channels = 3;
    full.layer.input(Floats({2, 3, 7, 9}, noise)).constant(Floats({3, 1, 7, 9}, noise));
    all.push_back(full);
    return all;
}

// The name may end in pads, which cut the result.
Case deconvolution(const std::string& name, std::uint32_t groups, std::uint32_t inputs, std::uint32_t outputs) {
    const std::vector<std::uint32_t> k = numbers_of(name);
    Case one{name, OneLayer(Op::DeConv)};
    auto& conv = one.layer.parameters<KelN_DeConvLayer>();
    conv.kernel_h = k[0];
    conv.kernel_w = k[1];
    conv.stride_h = k[2];
    conv.stride_w = k[3];
    // The first pad number serves top and left, the third bottom and right. "_p1x1" has just two,
    // so it cuts only the top and the left: kernel 3 with stride 2 makes 4 * 2 + 3 - 1 = 10 rows
    // of 5.
    if (k.size() > 6) conv.pad_top = conv.pad_left = static_cast<int>(k[6]);
    if (k.size() > 8) conv.pad_bottom = conv.pad_right = static_cast<int>(k[8]);
    conv.groups = groups;
    conv.channels = outputs;
    conv.has_bias = 1;
    conv.activation[0] = kPReluActivation;
    one.layer.input(Floats({2, inputs, 5, 19}, noise))
        .constant(Floats({outputs, inputs / groups, k[0], k[1]}, noise))
        .constant(Floats({outputs}, noise))
        .constant(Floats({outputs}, noise));
    return one;
}

std::vector<Case> deconvolutions() {
    std::vector<Case> all;
    for (const char* name :
         {"deconv_k2x2_s2x2_d1x1", "deconv_k3x3_s2x2_d1x1", "deconv_k3x3_s2x2_d1x1_p1x1", "deconv_k3x3_s3x3_d1x1",
          "deconv_k4x4_s2x2_d1x1", "deconv_k4x4_s2x2_d1x1_p1x1x1x1", "deconv_k4x4_s4x4_d1x1", "deconv_k8x8_s4x4_d1x1",
          "deconv_k8x8_s8x8_d1x1", "deconv_k16x16_s8x8_d1x1", "deconv_k3x3_s1x1_d1x1"})
        all.push_back(deconvolution(name, 1, 3, 6));
    for (const char* name :
         {"group_deconv_k1x1_s2x2_d1x1", "group_deconv_k2x2_s2x2_d1x1", "group_deconv_k3x3_s2x2_d1x1",
          "group_deconv_k3x3_s3x3_d1x1", "group_deconv_k4x4_s2x2_d1x1", "group_deconv_k4x4_s4x4_d1x1",
          "group_deconv_k8x8_s4x4_d1x1", "group_deconv_k16x16_s8x8_d1x1"})
        all.push_back(deconvolution(name, 2, 4, 6));
    return all;
}

// `border` as these layers number it.
Case solid(const std::string& name, int pad = 0, std::uint32_t border = 0, float value = 0) {
    const std::vector<std::uint32_t> k = numbers_of(name);
    TensorForm five, plain, packed;
    five.layout = kPlanar5D;
    plain.layout = kPlainOrder3D;
    packed.layout = kMatrixBlocks3D; // which the processor wants for most kernels
    Case one{name, OneLayer(Op::Conv3D, {five})};
    auto& conv = one.layer.parameters<KelN_Conv3DLayer>();
    conv.kernel_d = conv.kernel_h = conv.kernel_w = k[0];
    conv.stride_d = conv.stride_h = conv.stride_w = k[3];
    conv.dilation_d = conv.dilation_h = conv.dilation_w = k[6];
    conv.pad_front = conv.pad_back = conv.pad_top = conv.pad_bottom = conv.pad_left = conv.pad_right = pad;
    conv.border_type = border;
    conv.border_value = value;
    conv.groups = 1;
    conv.channels = 6;
    conv.has_bias = 1;
    conv.activation = kReluActivation;
    one.layer.input(Floats({2, 3, 7, 19, 6}, noise), five);
    const int taps = static_cast<int>(k[0] * k[0] * k[0]);
    const Floats weights({6 * 3 * k[0] * k[0] * k[0]}, noise), bias({6}, noise);
    // The judge gets the same weights, rearranged into blocks for 6 outputs, 3 inputs and k * k *
    // k taps. The size of its constant is taken from the packed vector and not from the plain
    // count.
    const std::vector<float> blocks = pack_weights(kMatrixBlocks3D, {1, 6, 3, taps}, weights.data.data());
    // Copied once the input and the parameters are in place but before any constant, so that each
    // of the two layers gets the weights in its own layout.
    OneLayer judge = one.layer;
    judge.constant(Floats({static_cast<std::uint32_t>(blocks.size())}, blocks), packed).constant(bias);
    one.expected = [=]() mutable { return judge.run(); };
    one.layer.constant(weights, plain).constant(bias);
    return one;
}

std::vector<Case> solids() {
    std::vector<Case> all = {solid("conv3d_k1x1x1_s2x2x2_d1x1x1"), solid("conv3d_k3x3x3_s1x1x1_d1x1x1", 1),
                             solid("conv3d_k3x3x3_s1x1x1_d2x2x2", 2), solid("conv3d_k3x3x3_s2x2x2_d1x1x1", 1)};
    all.push_back(solid("conv3d_k3x3x3_s1x1x1_d1x1x1", 1));
    // The list already holds a case made from this name, so this one needs another.
    all.back().name = "winograd3d_4x4_3x3"; // other writers ask for it
    all.back().layer.by(453);
    const char* borders[] = {"padding3d_constant", "padding3d_replicate", "padding3d_reflect", "padding3d_symmetric"};
    // The number expected in the written net for each number given. Replicate goes in as 1 and is
    // written as 3, reflect goes from 2 to 1 and symmetric from 3 to 2.
    constexpr std::uint32_t kInImages[] = {0, 3, 1, 2};
    for (std::uint32_t border = 0; border < 4; ++border) {
        all.push_back(solid("conv3d_k3x3x3_s1x1x1_d1x1x1", 2, border, 0.5f));
        all.back().name = borders[border];
        // Looks at the net between writing and running and hands it on unchanged, so the number is
        // checked as well as the result.
        all.back().layer.written([=](Model model) {
            KelN_Net& net = header(model);
            EXPECT_EQ(net.at<KelN_Conv3DLayer>(net.element(net.middle, 0)).border_type, kInImages[border]);
            return model;
        });
    }
    return all;
}

// Weights, too, are images where tensors are.
TEST(GpuWeights, GiveTheSameBitsFromImagesAndBuffers) {
    for (Case one : {convolution("conv_k3x3_s1x1_d1x1", 1, 37, 41), convolution("group_conv_k5x5_s2x2_d1x1", 2, 6, 10),
                     by_input("conv_k3x3_s2x2_d1x1", 1, 19, 33, true), deconvolution("deconv_k4x4_s2x2_d1x1", 1, 5, 9),
                     solid("conv3d_k3x3x3_s1x1x1_d1x1x1", 1)}) {
        SCOPED_TRACE(one.name);
        const Floats buffers = one.layer.on(kRunnerOpenCl).run();
        setenv("NYXE_TENSOR_IMAGES", "1", 1);
        // Compares bit for bit, without the tolerance the suites have, because the way weights are
        // stored must not change the arithmetic.
        EXPECT_EQ(one.layer.run().data, buffers.data);
        // The next round's first run must find the variable gone, or it would compare images with
        // images.
        unsetenv("NYXE_TENSOR_IMAGES");
    }
}

} // namespace

INSTANTIATE_TEST_SUITE_P(Deconvolution, GpuOperator, ::testing::ValuesIn(deconvolutions()), name_of);
INSTANTIATE_TEST_SUITE_P(Solid, GpuOperator, ::testing::ValuesIn(solids()), name_of);
INSTANTIATE_TEST_SUITE_P(ByInput, GpuOperator, ::testing::ValuesIn(convolutions_by_input()), name_of);
INSTANTIATE_TEST_SUITE_P(Convolution, GpuOperator, ::testing::ValuesIn(convolutions()), name_of);

} // namespace nyxe::engine::testing
