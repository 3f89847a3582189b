/*
 * Runs the layers that multiply by matrices: inner products, products of two matrices, and the
 * LSTM. Each first checks that weights and shapes agree, so that the kernels do not read past the
 * constants, and then launches the kernel for the axis along which it sums. The inner product over
 * a whole volume and the LSTM also need memory of their own from keep_floats, and return
 * kNetTooSmall when there is none.
 */
#include "engine/layers/arrangement.h"
#include "engine/opencl/long_form.h"
#include "engine/opencl/operators.h"

namespace nyxe::engine::gpu {
namespace {

// The underlying type is fixed, so a number from the environment that names no axis can still be
// held until run_inner_product rejects it.
enum ProductAxis : std::uint32_t { kVolume, kAlongChannels, kAlongRows };

// In the long form the environment says along what a layer sums.
ProductAxis axis_of(const OperatorCall& call, const KelN_InnerProductLayer& layer) {
    constexpr std::uint32_t kAxis = 76 / 4;
    if (has_long_form(call.net)) return ProductAxis{(&call.environment<std::uint32_t>())[kAxis]};
    // Without the long form, a layer sums along rows when its row length is set and matches the
    // input's width. kAlongChannels comes from the environment alone.
    return layer.row_input != 0 && call.input().shape[kW] == layer.row_input ? kAlongRows : kVolume;
}

} // namespace

std::uint32_t run_inner_product(const OperatorCall& call) {
    const auto& layer = call.layer<KelN_InnerProductLayer>();
    const KelN_Tensor& in = call.input();
    const KelN_Tensor& out = call.output();
    const Activation activation = activation_of(call, layer.activation);
    const Constant biases = bias_of(call, layer.has_bias);
    const ProductAxis axis = axis_of(call, layer);
    if (axis > kAlongRows) return KELN_FAIL(kNetUnsupported, "Error: no inner product along axis %u.", axis);
    // How many elements one product takes in or gives out. Over a volume an input of 8 channels of
    // 4 x 4 counts 128, so 10 outputs need 1280 weights; along the channels the same input counts
    // 8.
    const auto elements = [&](const KelN_Tensor& tensor) {
        if (axis == kAlongRows) return std::uint64_t{tensor.shape[kW]};
        return std::uint64_t{tensor.shape[kC]} * (axis == kVolume ? tensor.shape[kH] * tensor.shape[kW] : 1);
    };
    const std::uint64_t inputs = elements(in), outputs = elements(out);
    if (in.shape[kD] != 1 || constant_elements(call, 0) < inputs * outputs || !bias_fits(call, biases, outputs))
        return KELN_FAIL(kNetInvalid, "Error: the weights do not fit the inner product.");
    if (axis == kAlongRows)
        return launch(call, "inner_product_axis_w", items(call, out), 0, in, out, WeightsOf{0}, biases, slopes(call),
                      activation);
    if (axis == kAlongChannels) {
        // Each position in a plane has a product of its own, so everything but the channels must
        // stay as it is.
        if (in.shape[kH] != out.shape[kH] || in.shape[kW] != out.shape[kW] || in.shape[kN] != out.shape[kN])
            return KELN_FAIL(kNetInvalid, "Error: an inner product along the channels changes the planes.");
        return launch(call, "inner_product_axis_c", items(call, out), 0, in, out, Constant{0}, biases, slopes(call),
                      activation);
    }
    if (out.shape[kH] != 1 || out.shape[kW] != 1)
        return KELN_FAIL(kNetUnsupported, "Error: the GPU's inner products give one element a channel.");
    const int batches = number(out.shape[kN]), length = number(inputs);
    // The kernel for volumes reads a flat run of floats, so \"leave_float\" first unpacks the
    // input, the whole batch at once, into memory that the layer keeps.
    const ocl::OclMem* packed = keep_floats(call, 0, inputs * batches);
    if (packed == nullptr) return kNetTooSmall;
    launch(call, "leave_float", items(call, in), 0, in, *packed);
    const int group = group_size(call, "inner_product_axis_chw", inputs / gpu_of(call.net).lanes());
    // Outputs and batches are handled in bundles, and both divisions round up so that a last,
    // partly filled bundle is still computed.
    return launch(call, "inner_product_axis_chw",
                  {group, (number(out.shape[kC]) + PRODUCT_OUTPUTS - 1) / PRODUCT_OUTPUTS,
                   (batches + PRODUCT_BATCHES - 1) / PRODUCT_BATCHES},
                  group, *packed, length, out, WeightsOf{0}, biases, slopes(call), activation);
}

std::uint32_t run_matrix_product(const OperatorCall& call) {
    const auto& layer = call.layer<KelN_MatMulLayer>();
    const bool two = layer.order == KelN_MatMulLayer::kTwoInputs;
    if (layer.order > KelN_MatMulLayer::kConstantSecond || (!two && call.constants() == 0)) return kNetInvalid;
    const KelN_Tensor constant = two ? KelN_Tensor{} : constant_tensor(call, 0);
    KelN_Tensor first = layer.order == KelN_MatMulLayer::kConstantFirst ? constant : call.input(0);
    // A layer for two inputs that has just one multiplies it by itself.
    const KelN_Tensor& second = layer.order == KelN_MatMulLayer::kConstantSecond ? constant
                                : layer.order == KelN_MatMulLayer::kConstantFirst
                                    ? call.input(0)
                                    : call.input(call.inputs() > 1 ? 1 : 0);
    const KelN_Tensor& out = call.output();
    // A vector that lies along the channels is a fully connected layer's input.
    const bool channels = layer.order == KelN_MatMulLayer::kConstantSecond && first.shape[kC] > 1;
    // A first matrix of 3 x 4 and a second of 4 x 5 agree on 4 and can fill an output of 3 x 5.
    // The output may be smaller than that, but not larger.
    if (first.shape[channels ? kC : kW] != second.shape[kH] || first.shape[kH] < out.shape[kH] ||
        second.shape[kW] < out.shape[kW])
        return KELN_FAIL(kNetInvalid, "Error: the shapes of the matrices do not agree.");
    if (channels)
        return launch(call, "matmul_axis_c", items(call, out), 0, first, second, out, slopes(call),
                      activation_of(call, layer.activation));
    return launch(call, "matmul_axis_w", items(call, out, MATMUL_ROWS), 0, first, second, out, slopes(call),
                  activation_of(call, layer.activation));
}

// Constants: what the input adds to the gates, what the state before adds, and the bias.
std::uint32_t run_lstm(const OperatorCall& call) {
    const KelN_Tensor& in = call.input();
    const KelN_Tensor& out = call.output();
    const int units = number(out.shape[kW]), moments = number(in.shape[kH]), batches = number(planes(in));
    // Each unit has four gates. With 64 units and an input width of 32 that makes 256 gates, so
    // the constants need 8192, 16384 and 256 elements. The count is 64 bits wide to keep these
    // products from overflowing.
    const std::uint64_t gates_count = std::uint64_t{4} * units;
    if (constant_elements(call, 0) < gates_count * in.shape[kW] || constant_elements(call, 1) < gates_count * units ||
        constant_elements(call, 2) < gates_count)
        return KELN_FAIL(kNetInvalid, "Error: the weights do not fit the layer with memory.");
    // The gates are kept for all moments, the state and the cells for one moment at a time.
    const ocl::OclMem* gates = keep_floats(call, 0, gates_count * moments * batches);
    const ocl::OclMem* state = keep_floats(call, 1, std::uint64_t{1} * units * batches);
    const ocl::OclMem* cells = keep_floats(call, 2, std::uint64_t{1} * units * batches);
    if (gates == nullptr || state == nullptr || cells == nullptr) return kNetTooSmall;

    // What the input and the bias add does not depend on the state, so it is computed for all
    // moments in one launch.
    std::uint32_t result =
        launch(call, "lstm_step0", {4 * units, moments, batches}, 0, in, *gates, Constant{0}, Constant{2}, units);
    const int lanes = gpu_of(call.net).lanes();
    for (int moment = 0; moment < moments && result == kNetOk; ++moment) {
        // Adds what the state before gives to this moment's gates. It has to run before
        // \"lstm_step2\", which is handed the same state along with the gates. The first moment
        // has no state before it, so nothing left from an earlier run is added.
        if (moment > 0)
            launch(call, "lstm_step1", {4 * units, 1, batches}, 0, *gates, *state, Constant{1}, units, moments, moment);
        // Rounded up to whole vectors: 10 units with 4 lanes take 3 work items.
        result = launch(call, "lstm_step2", {(units + lanes - 1) / lanes, 1, batches}, 0, *gates, *state, *cells, out,
                        moment);
    }
    return result;
}

} // namespace nyxe::engine::gpu
