/*
 * Multiplies float matrices plane by plane, either two inputs or an input and a constant in either
 * order. The run function chooses the factors, stretches them over the output's batches and
 * channels and calls multiply for each plane. That cuts the product into strips of rows and these
 * into tiles, each summed in a small local array before it is stored. A fused activation is read
 * before the product, so that a bad one fails early, and applied after it.
 */
#include "engine/core/log.h"
#include "engine/cpu/elementwise/activation.h"
#include "engine/cpu/statistics/statistics.h"
#include "engine/layers/arrangement.h"

namespace nyxe::engine {
namespace {

// Neighbours in a row are a step apart, 1 except in the first factor.
struct Matrix {
    const float* data;
    std::ptrdiff_t rows, columns, row_step, column_step;
};

// A tile of the product stays in registers while the factors pass by. With kWidth 0 the tile has `width` columns.
template <int kRows, int kWidth>
void multiply_tile(const float* a, const Matrix& first, const float* b, std::ptrdiff_t b_step, float* out,
                   std::ptrdiff_t out_step, std::ptrdiff_t width) {
    constexpr std::ptrdiff_t kColumns = 16;
    float sums[kRows][kColumns] = {};
    const std::ptrdiff_t columns = kWidth != 0 ? kWidth : width;
    // Each step adds the product of one column of the first factor and one row of the second. The
    // second factor is thus read along its rows, where neighbours are adjacent, and its
    // column_step is not used.
    for (std::ptrdiff_t k = 0; k < first.columns; ++k)
        for (int i = 0; i < kRows; ++i) {
            const float factor = a[i * first.row_step + k * first.column_step];
            for (std::ptrdiff_t j = 0; j < columns; ++j) sums[i][j] += factor * b[k * b_step + j];
        }
    for (int i = 0; i < kRows; ++i)
        for (std::ptrdiff_t j = 0; j < columns; ++j) out[i * out_step + j] = sums[i][j];
}

template <int kRows>
void multiply_rows(const float* a, const Matrix& first, const Matrix& second, float* out, std::ptrdiff_t out_step) {
    // Must equal the width of the array in multiply_tile. For 40 columns there are two full tiles
    // and a rest of 8, which always fits because it is below 16.
    constexpr std::ptrdiff_t kColumns = 16;
    std::ptrdiff_t j = 0;
    for (; j + kColumns <= second.columns; j += kColumns)
        multiply_tile<kRows, kColumns>(a, first, second.data + j, second.row_step, out + j, out_step, kColumns);
    if (j < second.columns)
        multiply_tile<kRows, 0>(a, first, second.data + j, second.row_step, out + j, out_step, second.columns - j);
}

void multiply(const Matrix& first, const Matrix& second, float* out, std::ptrdiff_t out_step) {
    // Ten rows become two strips of 4 and two single rows.
    constexpr std::ptrdiff_t kRows = 4;
    std::ptrdiff_t i = 0;
    for (; i + kRows <= first.rows; i += kRows)
        multiply_rows<kRows>(first.data + i * first.row_step, first, second, out + i * out_step, out_step);
    for (; i < first.rows; ++i)
        multiply_rows<1>(first.data + i * first.row_step, first, second, out + i * out_step, out_step);
}

// Its planes are padded as those of an input are.
Grid<const float> constant(const OperatorCall& call) {
    // An empty grid signals failure; the caller notices its null data.
    if (call.constants() == 0 || call.constant(0).type != kF32) return {};
    auto values = grid<const float>(call.constant(0));
    values.data = call.constant_data<float>(0, strides(call.constant(0)).all);
    return values;
}

// Vectors that lie along the channels become the rows of one matrix.
void take_vectors_as_rows(Grid<const float>& a, Grid<float>& out) {
    // Only extents and steps change, no data moves. A batch of 8 with 32 channels becomes an 8 x
    // 32 matrix whose neighbours in a row are a channel step apart, which is why Matrix has a
    // column_step.
    a = {a.data, {1, 1, 1, a.extent[kBatch], a.extent[kChannel]}, {0, 0, 0, a.step[kBatch], a.step[kChannel]}};
    out = {out.data, {1, 1, 1, out.extent[kBatch], out.extent[kColumn]}, {0, 0, 0, out.step[kBatch], 1}};
}

} // namespace

std::uint32_t mf_KelN_MatMul_OpEnv_Run(const OperatorCall& call) {
    if (!all_are(kF32, call))
        return KELN_FAIL(kNetUnsupported, "[ERROR] Unsupported Data Type (%u) in MatMul.", call.input().type);
    const auto& layer = call.layer<KelN_MatMulLayer>();
    if (layer.order > KelN_MatMulLayer::kConstantSecond)
        return KELN_FAIL(kNetUnsupported, "[ERROR] Unsupported matmul_input_order in MatMulOp_compute_dims");
    auto out = grid<float>(call.output());
    auto a = layer.order == KelN_MatMulLayer::kConstantFirst ? constant(call) : grid<const float>(call.input(0));
    // The second factor is the last input, so a call with a single input multiplies it by itself.
    auto b = layer.order == KelN_MatMulLayer::kTwoInputs       ? grid<const float>(call.input(call.inputs() - 1))
             : layer.order == KelN_MatMulLayer::kConstantFirst ? grid<const float>(call.input(0))
                                                               : constant(call);
    FusedActivation activation;
    if (a.data == nullptr || b.data == nullptr ||
        !FusedActivation::read(call, layer.activation, call.output().shape[kC], activation))
        return KELN_FAIL(kNetInvalid, "Error: mf_KelN_Neon_Relu_For_NonReluOp_FL in MatMul.");
    // Keeps the output's real shape for the activation, since the next step may turn `out` into a
    // single matrix.
    const Grid<float> whole = out;
    if (layer.order == KelN_MatMulLayer::kConstantSecond && a.extent[kChannel] != 1) take_vectors_as_rows(a, out);

    // Factors with one batch or one channel serve all.
    const bool chain = a.extent[kRow] == out.extent[kRow] && a.extent[kColumn] == b.extent[kRow] &&
                       b.extent[kColumn] == out.extent[kColumn];
    // The extents that each factor must reach: those of the output, with the shared inner length
    // put in. For a 2 x 5 product with inner length 3, these are 2 x 3 and 3 x 5.
    Extents of_a = out.extent, of_b = out.extent;
    of_a[kColumn] = of_b[kRow] = a.extent[kColumn];
    if (!chain || !spread(a, of_a) || !spread(b, of_b))
        return KELN_FAIL(kNetInvalid, "[ERROR] The matrices do not fit each other.");
    for (std::ptrdiff_t n = 0; n < out.extent[kBatch]; ++n)
        for (std::ptrdiff_t c = 0; c < out.extent[kChannel]; ++c)
            multiply({a.row(n, c, 0, 0), a.extent[kRow], a.extent[kColumn], a.step[kRow], a.step[kColumn]},
                     {b.row(n, c, 0, 0), b.extent[kRow], b.extent[kColumn], b.step[kRow], b.step[kColumn]},
                     out.row(n, c, 0, 0), out.step[kRow]);
    if (activation.kind != Activation::kNone) activation.apply(whole, [](const auto& all) { return all; });
    return kNetOk;
}

} // namespace nyxe::engine
