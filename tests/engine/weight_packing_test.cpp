// Weights in the orders of a model image, by their places in them, and back.
#include "engine/writer/weight_packing.h"

#include <gtest/gtest.h>

#include <numeric>

namespace nyxe::engine {
namespace {

// The plain place of a weight, as its value.
std::vector<float> places(const WeightShape& s) {
    // Outputs are counted for each group, hence the factor for groups; tests number them through
    // all groups.
    std::vector<float> all(static_cast<std::size_t>(s.groups) * s.outputs * s.inputs * s.taps);
    std::iota(all.begin(), all.end(), 0.0F);
    return all;
}

// In plain order taps run fastest, then inputs, then outputs. With 2 inputs and 9 taps, output 5,
// input 1, tap 7 is (5 * 2 + 1) * 9 + 7 = 106.
float place(const WeightShape& s, int output, int input, int tap) {
    return static_cast<float>((output * s.inputs + input) * s.taps + tap);
}

TEST(WeightPacking, PutsEveryWeightInItsPlace) {
    struct Case {
        KelN_WeightOrder order;
        WeightShape shape;
        std::size_t size;
        // The value expected at a place in the packed weights. Rows that need fewer than four
        // samples are filled with zeros, which hold as well: the first weight comes first in those
        // orders.
        struct {
            std::size_t at;
            int output, input, tap;
        } samples[4];
    };
    // Sizes show the padding. In the first row 7 outputs are filled up to 8, 8 * 2 * 9 = 144,
    // while the fifth output of the second row stands alone, 5 * 3 * 9 = 135. For kPointBlocks,
    // four outputs take 3 inputs filled up to 4, and the last two take 3 each: 16 + 2 * 3 = 22.
    // Two groups of 5 are filled up to 8 each.
    const Case cases[] = {
        {kBlocks, {1, 7, 2, 9}, 144, {{10, 2, 0, 2}, {137, 5, 1, 7}, {36 + 4, 0, 1, 1}, {72, 4, 0, 0}}},
        {kBlocks, {1, 5, 3, 9}, 135, {{130, 4, 2, 4}, {108, 4, 0, 0}, {3, 3, 0, 0}, {71, 3, 1, 8}}},
        {kStrideTwoBlocks, {1, 6, 2, 9}, 108, {{58, 2, 1, 5}, {105, 5, 1, 6}, {72, 4, 0, 0}, {90, 5, 0, 0}}},
        {kPointBlocks, {1, 6, 3, 1}, 22, {{5, 1, 1, 0}, {11, 3, 2, 0}, {16, 4, 0, 0}, {21, 5, 2, 0}}},
        {kBlocks3D,
         {2, 5, 3, 27},
         2 * 8 * 81,
         {{4 * 30 + 1, 1, 1, 3}, {4 * 81, 4, 0, 0}, {8 * 81 + 2, 7, 0, 0}, {0, 0, 0, 0}}},
        {kBlocks3D, {6, 1, 1, 8}, 64, {{5, 1, 0, 1}, {32, 4, 0, 0}, {33, 5, 0, 0}, {61, 5, 0, 7}}},
        {kMatrixBlocks3D, {1, 5, 2, 8}, 128, {{2, 2, 0, 0}, {64, 4, 0, 0}, {37, 1, 1, 1}, {0, 0, 0, 0}}},
        {kPlainOrder3D, {1, 2, 2, 27}, 108, {{30, 0, 1, 3}, {54, 1, 0, 0}, {0, 0, 0, 0}, {107, 1, 1, 26}}},
    };
    for (const Case& c : cases) {
        const std::vector<float> packed = pack_weights(c.order, c.shape, places(c.shape).data());
        ASSERT_EQ(packed.size(), c.size) << "order " << c.order;
        for (const auto& sample : c.samples) {
            EXPECT_EQ(packed[sample.at], place(c.shape, sample.output, sample.input, sample.tap))
                << "order " << c.order << ", place " << sample.at;
        }
    }
}

TEST(WeightPacking, TransformsAndRestores) {
    for (const int taps : {9, 27}) {
        const WeightShape shape{1, 6, 5, taps};
        std::vector<std::uint8_t> bytes(static_cast<std::size_t>(6) * 5 * taps);
        for (std::size_t i = 0; i < bytes.size(); ++i) bytes[i] = static_cast<std::uint8_t>(i * 37 + i / 7);
        std::vector<std::int16_t> packed = transform_weights(shape, bytes.data(), 99);
        // The transform of 9 taps fills the 5 inputs up to 8; that of 27 taps leaves them at 5.
        const int inputs = taps == 9 ? 8 : 5;
        // A kernel becomes 4 * 4 or 4 * 4 * 4 values, and 6 outputs take the room of 8: 16 * 8 * 8
        // = 1024 or 64 * 8 * 5 = 2560.
        ASSERT_EQ(packed.size(), static_cast<std::size_t>(taps == 9 ? 16 : 64) * 8 * inputs);
        // The first value is the first tap without its zero point, twice as large along each axis.
        EXPECT_EQ(packed[0], (bytes[0] - 99) * (taps == 9 ? 4 : 8));
        std::vector<std::uint8_t> restored(static_cast<std::size_t>(8) * 5 * taps); // in blocks
        // Outputs come in fours, so the last four values have two real outputs and two of padding.
        // The loop spoils those two and stops; restoring must not let them into the result.
        for (std::size_t i = packed.size() - 1; i % 4 >= 2; --i) packed[i] = 30000; // of no output
        std::int32_t zero = 0;
        ASSERT_TRUE(restore_kernels({taps == 9 ? 2 : 3, inputs, 5, 6}, packed.data(), restored.data(), zero));
        const std::vector<std::uint8_t> blocks = pack_weights(kMatrixBlocks3D, shape, bytes.data(), 99);
        // Restoring finds a zero point of its own, which need not be 99, so the distances from the
        // zero points are compared.
        for (std::size_t i = 0; i < blocks.size(); ++i) ASSERT_EQ(restored[i] - zero, blocks[i] - 99);

        const std::vector<float> floats = places(shape);
        const auto order = taps == 9 ? kTransformedBlocks : kTransformedBlocks3D;
        const std::vector<float> transformed = pack_weights(order, shape, floats.data());
        std::vector<float> back(floats.size());
        // Floats come back in plain order, unlike the bytes above, which stay in blocks. They pass
        // through fractions, hence the tolerance.
        restore_kernels({taps == 9 ? 2 : 3, inputs, 5, 6}, transformed.data(), back.data());
        for (std::size_t i = 0; i < floats.size(); ++i) ASSERT_NEAR(back[i], floats[i], 1e-3);
    }
}

} // namespace
} // namespace nyxe::engine
