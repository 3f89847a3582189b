/*
 * Runs convolutions, deconvolutions and the Winograd form of 3 by 3 convolutions on the GPU. The
 * run functions translate a layer's record into a Convolution and a Border; convolve() checks the
 * sizes, then the weights, and hands over to convolve_with(), which makes the border, picks the
 * kernel and launches it. Weights come from the first constant or, in run_convolution_by_input(),
 * from the second input. Memory that outlives a call is asked for with a flag that tells whether
 * it is fresh and must still be filled; if filling it fails, it is forgotten so that a later run
 * starts over.
 */
#include "engine/cpu/convolution/weight_orders.h"
#include "engine/opencl/long_form.h"
#include "engine/opencl/operators.h"

namespace nyxe::engine::gpu {
namespace {

// Borders other than zeros are made by a kernel of their own, around a copy of the input.
struct Border {
    // One of the PADDING_ values, passed on to the padding kernel as it is.
    int mode;
    float value;
    int left, right, top, bottom, front, back;

    // A border of constant zeros needs no copy, because the convolution kernels get the pads
    // themselves. The combined bits are nonzero as soon as one pad is, negative ones included.
    bool needs_copy() const {
        return (left | right | top | bottom | front | back) != 0 && (mode != PADDING_CONSTANT || value != 0);
    }
};

// Leaves the enlarged tensor in padded: a width of 224 with 1 on each side becomes 226. The kernel
// gets the leading pads only, and the two zeros at the end leave channels and batches unpadded.
std::uint32_t add_border(const OperatorCall& call, const Border& border, KelN_Tensor& padded) {
    const KelN_Tensor& in = call.input();
    padded = in;
    padded.shape[kW] += border.left + border.right;
    padded.shape[kH] += border.top + border.bottom;
    padded.shape[kD] += border.front + border.back;
    if (!keep_tensor(call, padded)) return kNetTooSmall;
    return launch(call, "padding", items(call, padded), 0, in, padded, border.mode, border.value, border.left,
                  border.top, border.front, 0, 0);
}

// How many weights a layer of so many groups needs; 0 when its channels form no such groups.
std::uint64_t weight_count(const OperatorCall& call, std::uint32_t groups, std::uint64_t taps) {
    // For 64 inputs, 128 outputs, 32 groups and 9 taps this is 128 * 2 * 9 = 2304. Zero groups are
    // caught before the remainders are taken.
    const std::uint32_t inputs = call.input().shape[kC], outputs = call.output().shape[kC];
    if (groups == 0 || inputs % groups != 0 || outputs % groups != 0) return 0;
    return std::uint64_t{outputs} * (inputs / groups) * taps;
}

bool weights_fit(const OperatorCall& call, std::uint32_t groups, std::uint64_t taps, Constant bias) {
    const std::uint64_t needed = weight_count(call, groups, taps);
    const std::uint32_t inputs = call.input().shape[kC], outputs = call.output().shape[kC];
    // The order matters. A needed count other than 0 proves that groups is not 0 before the
    // division at the end, and the number of constants is tested before the first one is looked
    // at. A constant may hold more than is needed.
    return needed != 0 && call.constants() > 0 && call.constant(0).layout <= kPlainOrder3D &&
           constant_elements(call, 0) >= needed && bias_fits(call, bias, outputs) &&
           weights_agree(call, inputs / groups, outputs);
}

// Whether the kernels can count the way from tap to tap. Models come from files.
bool countable(const Convolution& how, const Border& border) {
    // Sizes, steps and dilations may go from 1 to 4096 and pads to 2^24 either way, so that
    // products of them stay small. The step across has the tighter limit kMostStep.
    constexpr int kMost = 1 << 12, kMostPadding = 1 << 24;
    const auto small = [](std::initializer_list<int> sizes) {
        return std::all_of(sizes.begin(), sizes.end(), [](int size) { return size >= 1 && size <= kMost; });
    };
    const int pads[] = {border.left, border.right, border.top, border.bottom, border.front, border.back};
    return how.stride_width <= kMostStep && small({how.stride_width, how.stride_height, how.stride_depth}) &&
           small({how.kernel_width, how.kernel_height, how.kernel_depth}) &&
           small({how.dilation_width, how.dilation_height, how.dilation_depth}) &&
           std::all_of(std::begin(pads), std::end(pads),
                       [](int pad) { return pad >= -kMostPadding && pad <= kMostPadding; });
}

std::uint64_t taps(const Convolution& how) {
    // With sizes up to 4096 the product can reach 2^36, hence the 64 bits. Callers run countable()
    // first, which sets that bound.
    return std::uint64_t{1} * how.kernel_depth * how.kernel_height * how.kernel_width;
}

// The weights are a constant, or memory that holds them in the same order.
template <class Weights>
std::uint32_t convolve_with(const OperatorCall& call, const Weights& weights, Constant bias, Convolution how,
                            const Border& border, std::uint32_t activation) {
    const KelN_Tensor& out = call.output();
    KelN_Tensor padded;
    // The extra pass is also skipped when border_counts() says that the border has no effect for
    // this call.
    const bool copies = border.needs_copy() && border_counts(call);
    if (copies) {
        if (const std::uint32_t result = add_border(call, border, padded); result != kNetOk) return result;
        // The copy already contains the border, so leaving the pads in place would shift the image
        // twice. The parameter how is passed by value, and the caller's stays as it was.
        how.left = how.top = how.front = 0;
    }
    // Output channels of one group. The division relies on weight_count() having refused zero
    // groups and uneven ones.
    const int outputs = number(out.shape[kC]) / how.groups;
    ocl::WorkSize size = items(call, out, outputs == 1 ? DEPTHWISE_ROWS : CONV_ROWS);
    const int pieces = PIECES(gpu_of(call.net).lanes());
    // One work item covers several pieces of a row; rounding up keeps the last, partly filled one.
    size.x = (size.x + pieces - 1) / pieces;
    // Outputs are computed CONV_OUTPUTS at a time, rounded up within a group so that no work item
    // spans two groups. If CONV_OUTPUTS were 4, then 10 outputs in each of 2 groups would take 3 *
    // 2 = 6 items for each batch and plane.
    size.z = (outputs + CONV_OUTPUTS - 1) / CONV_OUTPUTS * how.groups * number(out.shape[kN] * out.shape[kD]);
    // Step 1 has its own kernel in both families, step 2 only in the depthwise one. Other steps go
    // to the general kernel, whose name has no ending.
    const std::string stride = how.stride_width == 1                   ? "_stride1"
                               : outputs == 1 && how.stride_width == 2 ? "_stride2"
                                                                       : "";
    const std::string kernel = (outputs == 1 ? "conv_depthwise" : "conv") + stride;
    return launch(call, kernel.c_str(), size, 0, copies ? padded : call.input(), out, weights, bias, slopes(call), how,
                  activation_of(call, activation));
}

std::uint32_t refuse_sizes() { return KELN_FAIL(kNetUnsupported, "Error: the GPU lacks convolutions of such sizes."); }
std::uint32_t refuse_weights() { return KELN_FAIL(kNetInvalid, "Error: the weights do not fit the convolution."); }

std::uint32_t convolve(const OperatorCall& call, const Convolution& how, const Border& border, std::uint32_t activation,
                       Constant bias) {
    // Comes before weights_fit(), since the product of the taps is only bounded once the sizes
    // are.
    if (!countable(how, border)) return refuse_sizes();
    if (!weights_fit(call, how.groups, taps(how), bias)) return refuse_weights();
    return convolve_with(call, WeightsOf{0}, bias, how, border, activation);
}

// A flat convolution is a 3-D one of a single plane: depth, depth step and depth dilation are 1
// and the front pad is 0. The values are matched by position, so a change to the order of
// Convolution's fields must be repeated here.
Convolution flat(const KelN_ConvLayer& conv) {
    return {1,
            number(conv.kernel_h),
            number(conv.kernel_w),
            1,
            number(conv.stride_h),
            number(conv.stride_w),
            1,
            number(conv.dilation_h),
            number(conv.dilation_w),
            0,
            conv.pad_top,
            conv.pad_left,
            number(conv.groups)};
}
// Also filled by position; the two zeros are front and back.
Border flat_border(const KelN_ConvLayer& conv) {
    return {number(conv.border_type),
            conv.border_value,
            conv.pad_left,
            conv.pad_right,
            conv.pad_top,
            conv.pad_bottom,
            0,
            0};
}

} // namespace

std::uint32_t run_convolution(const OperatorCall& call) {
    const auto& conv = call.layer<KelN_ConvLayer>();
    return convolve(call, flat(conv), flat_border(conv), conv.activation, bias_of(call, conv.has_bias));
}

// The second input has a batch item for every output channel. So the bias is the first constant.
std::uint32_t run_convolution_by_input(const OperatorCall& call) {
    const auto& conv = call.layer<KelN_ConvLayer>();
    const Convolution how = flat(conv);
    const Border border = flat_border(conv);
    if (!countable(how, border)) return refuse_sizes();
    const std::uint64_t needed = weight_count(call, conv.groups, taps(how));
    const std::uint32_t outputs = call.output().shape[kC];
    // The last argument moves the bias to constant 0, as no weights stand before it.
    const Constant bias = bias_of(call, conv.has_bias, 0);
    if (call.inputs() != 2 || needed == 0 || !bias_fits(call, bias, outputs)) return refuse_weights();
    const KelN_Tensor& source = call.input(1);
    // For 16 inputs, 32 outputs, one group and 3 by 3 taps the second input needs 32 batches and
    // 32 * 16 * 9 = 4608 elements in all.
    if (source.shape[kN] != outputs || std::uint64_t{planes(source)} * source.shape[kH] * source.shape[kW] != needed)
        return refuse_weights();
    GpuNet& gpu = gpu_of(call.net);
    bool fresh = false;
    const ocl::OclMem* weights = keep_floats(call, 1, gpu.with_whole_rows(needed), &fresh);
    if (weights == nullptr) return kNetTooSmall;
    // Without forget() the next run would find the memory no longer fresh and skip show_weights(),
    // though it never succeeded.
    if (fresh && !gpu.show_weights(*weights, needed)) return forget(call, 1), kNetTooSmall;
    // Done on each run, not just when the memory is fresh, because the weights are an input and
    // may have changed.
    if (const std::uint32_t result = launch(call, "leave_float", items(call, source), 0, source, *weights);
        result != kNetOk)
        return result;
    // Has to follow the copy above and precede the convolution, which reads the weights through
    // gpu.seen().
    weights->update_image(gpu.env());
    return convolve_with(call, gpu.seen(*weights), bias, how, border, conv.activation);
}

std::uint32_t run_convolution_3d(const OperatorCall& call) {
    const auto& conv = call.layer<KelN_Conv3DLayer>();
    // Refuses unknown border types before the value is handed on as a kernel's mode.
    if (conv.border_type > 3) return kNetInvalid;
    const Convolution how = {number(conv.kernel_d),
                             number(conv.kernel_h),
                             number(conv.kernel_w),
                             number(conv.stride_d),
                             number(conv.stride_h),
                             number(conv.stride_w),
                             number(conv.dilation_d),
                             number(conv.dilation_h),
                             number(conv.dilation_w),
                             conv.pad_front,
                             conv.pad_top,
                             conv.pad_left,
                             number(conv.groups)};
    return convolve(call, how,
                    {number(conv.border_type), conv.border_value, conv.pad_left, conv.pad_right, conv.pad_top,
                     conv.pad_bottom, conv.pad_front, conv.pad_back},
                    conv.activation, bias_of(call, conv.has_bias));
}

std::uint32_t run_deconvolution(const OperatorCall& call) {
    const auto& conv = call.layer<KelN_DeConvLayer>();
    const KelN_Tensor& out = call.output();
    // The step across is missing here because it is built into the kernel chosen by name below.
    const Deconvolution how = {number(conv.kernel_h),   number(conv.kernel_w),   number(conv.stride_h),
                               number(conv.dilation_h), number(conv.dilation_w), conv.pad_top,
                               conv.pad_left,           number(conv.groups)};
    // Steps across without a kernel of their own give nullptr and are refused further down.
    const char* kernel = conv.stride_w == 1   ? "deconv_stride1"
                         : conv.stride_w == 2 ? "deconv_stride2"
                         : conv.stride_w == 3 ? "deconv_stride3"
                         : conv.stride_w == 4 ? "deconv_stride4"
                         : conv.stride_w == 8 ? "deconv_stride8"
                                              : nullptr;
    if (call.inputs() != 1)
        return KELN_FAIL(kNetUnsupported, "Error: the weights of a deconvolution on the GPU are constants.");
    if (kernel == nullptr || conv.stride_h < 1)
        return KELN_FAIL(kNetUnsupported, "Error: no deconvolution with stride %u on the GPU.", conv.stride_w);
    const Constant bias = bias_of(call, conv.has_bias);
    if (!weights_fit(call, conv.groups, std::uint64_t{conv.kernel_h} * conv.kernel_w, bias))
        return KELN_FAIL(kNetInvalid, "Error: the weights do not fit the deconvolution.");
    std::uint32_t activation;
    // The record keeps the activation as an array; copying its bytes avoids reading it through a
    // pointer of another type.
    std::memcpy(&activation, conv.activation, sizeof(activation));

    // Output pixels of a row that one work item makes. With 8 lanes and step 2 that is 16, so a
    // width of 50 takes 4 items.
    const int piece = gpu_of(call.net).lanes() * number(conv.stride_w);
    // How many outputs are made together depends on the step; as above, the count is rounded up
    // within each group.
    const int outputs = number(out.shape[kC]) / how.groups, together = DECONV_OUTPUTS(number(conv.stride_w));
    const ocl::WorkSize size = {(number(out.shape[kW]) + piece - 1) / piece, number(out.shape[kH]),
                                (outputs + together - 1) / together * how.groups * number(out.shape[kN])};
    return launch(call, kernel, size, 0, call.input(), out, WeightsOf{0}, bias, slopes(call), how,
                  activation_of(call, activation));
}

// For kernels of three by three, step 1 and zeros around the input. Each batch goes through on its own.
std::uint32_t run_winograd(const OperatorCall& call) {
    const auto& conv = call.layer<KelN_ConvLayer>();
    const KelN_Tensor& in = call.input();
    const KelN_Tensor& out = call.output();
    if (conv.kernel_h != 3 || conv.kernel_w != 3 || conv.stride_h != 1 || conv.stride_w != 1 || conv.dilation_h != 1 ||
        conv.dilation_w != 1 || conv.groups != 1)
        return KELN_FAIL(kNetUnsupported, "Error: this convolution has no fast form.");
    // The fast kernels know zeros outside the input only, so other borders take the ordinary path,
    // which can make a padded copy.
    if ((conv.border_type != kBorderConstant || conv.border_value != 0) && border_counts(call))
        return run_convolution(call);
    const Constant bias = bias_of(call, conv.has_bias);
    // One group and nine taps are certain at this point.
    if (!weights_fit(call, 1, 9, bias)) return kNetInvalid;

    GpuNet& gpu = gpu_of(call.net);
    const int inputs = number(in.shape[kC]), outputs = number(out.shape[kC]);
    // Each tile yields 4 by 4 output pixels, and partial tiles at the right and bottom edges count
    // in full.
    const int across = (number(out.shape[kW]) + 3) / 4, down = (number(out.shape[kH]) + 3) / 4;
    // Rounded up to a multiple of the lanes, so that step 2 can work on full vectors. An output 30
    // wide and 18 high has 8 * 5 = 40 tiles, which 16 lanes raise to 48.
    const int count = (across * down + gpu.lanes() - 1) / gpu.lanes() * gpu.lanes();
    bool fresh = false;
    const std::uint64_t read_past = std::uint64_t{WINOGRAD_OUTPUTS} * inputs; // where fewer outputs are left
    // The factor 36 is a transformed tile of 6 by 6, that is 4 + 3 - 1 each way.
    const ocl::OclMem* kernels = keep_floats(call, 0, std::uint64_t{36} * outputs * inputs + read_past, &fresh);
    // Tiles and products have room for one batch only, which is why the batches go through one
    // after another.
    const ocl::OclMem* tiles = keep_floats(call, kSharedPlaces, std::uint64_t{36} * inputs * count);
    const ocl::OclMem* products = keep_floats(call, kSharedPlaces + 1, std::uint64_t{36} * outputs * count);
    std::uint32_t result = kernels == nullptr || tiles == nullptr || products == nullptr ? kNetTooSmall : kNetOk;
    // The weights are constants, so they are transformed once and the result serves later runs.
    if (fresh && result == kNetOk)
        result = launch(call, "winograd_4x4_3x3_step0", {inputs, outputs}, 0, Constant{0}, *kernels, inputs, outputs);
    // Also covers the case where the kernels' memory was found but that for tiles or products was
    // not: the transform has not run then, and the memory must not pass for filled.
    if (fresh && result != kNetOk) forget(call, 0);
    // Within a round, step 1 turns the input into tiles, step 2 multiplies them with the kernels
    // and step 3 turns the products into pixels. Each reads what the one before wrote, so the
    // order is fixed.
    for (int n = 0; n < number(in.shape[kN]) && result == kNetOk; ++n) {
        // The last argument, n * inputs, is where this batch's channels begin in the input; step 3
        // uses n * outputs likewise for the output.
        launch(call, "winograd_4x4_3x3_step1", {(across + gpu.lanes() - 1) / gpu.lanes(), down, inputs}, 0, in, *tiles,
               conv.pad_left, conv.pad_top, across, count, n * inputs);
        // The third extent runs over the 36 values of a transformed tile, which are multiplied
        // independently of each other.
        launch(call, "winograd_4x4_3x3_step2",
               {count / gpu.lanes(), (outputs + WINOGRAD_OUTPUTS - 1) / WINOGRAD_OUTPUTS, 36}, 0, *tiles, *kernels,
               *products, inputs, outputs, count);
        ocl::WorkSize size = items(call, out, 4);
        // Limits the launch to the channels of one batch, as the products hold no more than that.
        size.z = outputs;
        result = launch(call, "winograd_4x4_3x3_step3", size, 0, *products, out, bias, slopes(call), n * outputs,
                        across, count, activation_of(call, conv.activation));
    }
    return result;
}

} // namespace nyxe::engine::gpu
