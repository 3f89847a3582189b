// Products of rows: sums over pairs of neighbouring values.
#pragma once

#include "engine/cpu/convolution/product.h"
#include "engine/cpu/convolution/tile.h"

namespace nyxe::engine::NYXE_VECTORS {

// Forms the sums of Rows rows with Vectors items at once; Vectors counts items here, not
// registers. The caller makes sure that all these rows and items exist.
template <int Rows, int Vectors> void multiply_floats(const FloatProduct& work, int row, int item) {
    Floats sums[Rows][Vectors];
    for (int r = 0; r < Rows; ++r) {
        for (int v = 0; v < Vectors; ++v) sums[r][v] = all(0.0F);
    }
    const float* weights = work.weights + row * work.length;
    const float* items = work.items + item * work.item_step;
    std::ptrdiff_t at = 0;
    for (; at + kLanes <= work.length; at += kLanes) {
        Floats values[Vectors];
        for (int v = 0; v < Vectors; ++v) values[v] = held(load(items + v * work.item_step + at));
        for (int r = 0; r < Rows; ++r) {
            // Each piece of a row is loaded once and serves all the items.
            const Floats factors = held(load(weights + r * work.length + at));
            for (int v = 0; v < Vectors; ++v) sums[r][v] = add_product(sums[r][v], factors, values[v]);
        }
    }
    for (int r = 0; r < Rows; ++r) {
        for (int v = 0; v < Vectors; ++v) {
            alignas(64) float lanes[kLanes];
            store(lanes, sums[r][v]);
            // Folds the upper half onto the lower until lane 0 holds the total; 8 lanes take steps
            // 4, 2 and 1. This needs a power of two, and another order may round differently.
            for (int step = kLanes / 2; step > 0; step /= 2) {
                for (int i = 0; i < step; ++i) lanes[i] += lanes[i + step];
            }
            float sum = lanes[0];
            // Adds what did not fill a vector: with 16 lanes and length 37, the last 5 values.
            // Nothing is read past the row's end.
            for (std::ptrdiff_t i = at; i < work.length; ++i) {
                sum += weights[r * work.length + i] * items[v * work.item_step + i];
            }
            work.out[(item + v) * work.rows + row + r] = sum;
        }
    }
}

template <int Rows> void multiply_rows(const FloatProduct& work, int row) {
    int item = 0;
    // Ten items go as 4, 4, 1 and 1.
    for (; item + 4 <= work.count; item += 4) multiply_floats<Rows, 4>(work, row, item);
    for (; item < work.count; ++item) multiply_floats<Rows, 1>(work, row, item);
}

void multiply(const FloatProduct& work) {
    int row = 0;
    // Six rows go as one block of 4 and two single ones.
    for (; row + 4 <= work.rows; row += 4) multiply_rows<4>(work, row);
    for (; row < work.rows; ++row) multiply_rows<1>(work, row);
}

// Expects items whose zero point is already subtracted; that of the weights comes off here.
void multiply(const ByteProduct& work) {
    const auto zero = static_cast<std::int16_t>(work.weight_zero);
    for (int item = 0; item < work.count; ++item) {
        const std::int16_t* values = work.items + item * work.item_step;
        for (int row = 0; row < work.rows; ++row) {
            const std::uint8_t* weights = work.weights + row * work.length;
            // Sums that wrap, as unsigned numbers do.
            std::uint32_t sum = 0;
            for (std::ptrdiff_t i = 0; i < work.length; ++i) {
                const auto weight = static_cast<std::int16_t>(weights[i] - zero);
                // With both factors within -255 to 255 a product is at most 65025 and fits an int.
                // The sum may not, and is therefore kept unsigned, where wrapping is defined.
                sum += static_cast<std::uint32_t>(values[i] * weight);
            }
            work.out[item * std::ptrdiff_t{work.rows} + row] = static_cast<std::int32_t>(sum);
        }
    }
}

} // namespace nyxe::engine::NYXE_VECTORS
