/*
 * Compares products on the GPU with known results: matrix by matrix, inner products along
 * different axes, and a recurrent layer that works through moments in turn. The functions build
 * Case objects, and the suites at the end hand them to GpuOperator, which runs each with buffers
 * and images, in 32 and 16 bits. Where a case has no expected function, the processor's result is
 * the measure; otherwise plain loops are. Those loops compute the weights again from noise by
 * index, so a changed shape or filling must be changed in both places.
 */
#include "engine/layers/arrangement.h"

#include "engine/layers/convolution.h"
#include "gpu_operator.h"

namespace nyxe::engine::testing {
namespace {

std::vector<Case> matrices() {
    std::vector<Case> all;
    const Floats first({2, 3, 6, 37}, noise), second({2, 3, 37, 21}, noise);
    Case both{"matmul_axis_w", OneLayer(Op::MatMul)};
    both.layer.input(first).input(second);
    both.layer.parameters<KelN_MatMulLayer>().activation = 1;
    Case left{"matmul_with_a_constant_first", OneLayer(Op::MatMul)};
    left.layer.input(Floats({1, 1, 37, 21}, noise)).constant(Floats({1, 1, 6, 37}, noise));
    left.layer.parameters<KelN_MatMulLayer>().order = KelN_MatMulLayer::kConstantFirst;
    // The constant of 6 x 37 stands on the left of the 37 x 21 input, so the extent it brings to
    // the output is its 6 rows; on the right, as below, it is its 21 columns.
    left.layer.parameters<KelN_MatMulLayer>().output_extent = 6;
    Case right{"matmul_with_a_constant_second", OneLayer(Op::MatMul)};
    right.layer.input(Floats({1, 1, 6, 37}, noise)).constant(Floats({1, 1, 37, 21}, noise));
    right.layer.parameters<KelN_MatMulLayer>().order = KelN_MatMulLayer::kConstantSecond;
    right.layer.parameters<KelN_MatMulLayer>().output_extent = 21;
    Case vector{"matmul_of_channels", OneLayer(Op::MatMul)};
    // The 37 channels of each batch serve as one row of the left matrix, and the result is a row
    // of 21.
    vector.layer.input(Floats({2, 37, 1, 1}, noise)).constant(Floats({1, 1, 37, 21}, noise));
    vector.layer.parameters<KelN_MatMulLayer>().order = KelN_MatMulLayer::kConstantSecond;
    vector.layer.parameters<KelN_MatMulLayer>().output_extent = 21;
    vector.expected = [] {
        return made({2, 1, 1, 21}, [](Index i) {
            float sum = 0;
            // Column w of row k of the constant is element k * 21 + w, and the input's channel k
            // in batch n is element n * 37 + k.
            for (std::uint32_t k = 0; k < 37; ++k) sum += noise(i.n * 37 + k) * noise(k * 21 + i.w);
            return sum;
        });
    };
    all.insert(all.end(), {both, left, right, vector});
    // Each result sums 37 products, so twice the usual tolerance is allowed.
    for (Case& one : all) one.tolerance = 2;
    return all;
}

std::vector<Case> inner_products() {
    Case whole{"inner_product_axis_chw", OneLayer(Op::InnerProduct)};
    auto& planes = whole.layer.parameters<KelN_InnerProductLayer>();
    planes.channels = 11;
    planes.height = planes.width = planes.has_bias = 1;
    planes.activation = kReluActivation;
    whole.layer.input(Floats({3, 7, 5, 13}, noise))
        .constant(Floats({11, 7 * 5 * 13}, noise))
        .constant(Floats({11}, noise));

    // The copy keeps the activation and the tolerance, but its layer already has an input and
    // constants, so it gets a fresh one. The parameters are then taken over through planes, which
    // still refers to the layer of whole.
    Case channels = whole;
    channels.name = "inner_product_axis_c";
    channels.layer = OneLayer(Op::InnerProduct);
    channels.layer.parameters<KelN_InnerProductLayer>() = planes;
    channels.layer.input(Floats({3, 70, 1, 1}, noise)).constant(Floats({11, 70}, noise)).constant(Floats({11}, noise));

    // Here the product runs along the width: each of the 2 * 3 * 4 rows of 37 becomes a row of 21.
    Case rows{"inner_product_axis_w", OneLayer(Op::InnerProduct)};
    auto& along = rows.layer.parameters<KelN_InnerProductLayer>();
    along.row_input = 37;
    along.row_width = 21;
    along.has_bias = 1;
    rows.layer.input(Floats({2, 3, 4, 37}, noise)).constant(Floats({21, 37}, noise)).constant(Floats({21}, noise));
    return {whole, channels, rows};
}

// Moments one after the other.
Case memory() {
    constexpr std::uint32_t kUnits = 19, kMoments = 5, kFeatures = 7;
    const Floats input({2, 1, kMoments, kFeatures}, noise);
    Case one{"lstm", OneLayer(Op::Op82)};
    one.layer.input(input)
        .constant(Floats({4 * kUnits, kFeatures}, noise))
        .constant(Floats({4 * kUnits, kUnits}, noise))
        .constant(Floats({4 * kUnits}, noise));
    (&one.layer.parameters<std::uint32_t>())[9] = kUnits;
    // Rounding errors pass from one moment to the next through state and cells.
    one.tolerance = 3;
    one.expected = [=] {
        Floats result({2, 1, kMoments, kUnits}, noise);
        for (std::uint32_t n = 0; n < 2; ++n) {
            // Both begin at zero for each batch, and live on through its moments.
            std::vector<float> state(kUnits), cells(kUnits);
            for (std::uint32_t t = 0; t < kMoments; ++t) {
                std::vector<float> gates(4 * kUnits);
                // The four parts of 19 values are, in order, the gate for new content, the gate
                // for the output, the gate for the old cells, and the new content itself. All are
                // computed before state changes, or later units would see this moment's state
                // instead of the last one's.
                for (std::uint32_t g = 0; g < 4 * kUnits; ++g) {
                    gates[g] = noise(g);
                    for (std::uint32_t i = 0; i < kFeatures; ++i)
                        gates[g] += at(input, {n, 0, t, i, 0}) * noise(g * kFeatures + i);
                    for (std::uint32_t i = 0; i < kUnits; ++i) gates[g] += state[i] * noise(g * kUnits + i);
                }
                const auto open = [&](std::uint32_t gate) { return 1 / (1 + std::exp(-gates[gate])); };
                for (std::uint32_t u = 0; u < kUnits; ++u) {
                    // The first three parts go through the sigmoid, the new content through tanh.
                    cells[u] = open(2 * kUnits + u) * cells[u] + open(u) * std::tanh(gates[3 * kUnits + u]);
                    state[u] = open(kUnits + u) * std::tanh(cells[u]);
                    result.data[((n * kMoments) + t) * kUnits + u] = state[u];
                }
            }
        }
        return result;
    };
    return one;
}

} // namespace

INSTANTIATE_TEST_SUITE_P(Matrices, GpuOperator, ::testing::ValuesIn(matrices()), name_of);
INSTANTIATE_TEST_SUITE_P(InnerProducts, GpuOperator, ::testing::ValuesIn(inner_products()), name_of);
INSTANTIATE_TEST_SUITE_P(Memory, GpuOperator, ::testing::Values(memory()), name_of);

} // namespace nyxe::engine::testing
