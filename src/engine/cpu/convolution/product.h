// A matrix times vectors: each of `count` items gives a sum for every row of the weights.
#pragma once

#include <cstddef>
#include <cstdint>

namespace nyxe::engine {

template <class Item, class Weight, class Sum> struct RowProduct {
    const Item* items;
    std::ptrdiff_t item_step;
    int count;
    const Weight* weights;
    int rows;
    std::ptrdiff_t length; // of a row and of an item
    Sum* out;              // the rows' sums, item by item
    int weight_zero = 0;   // subtracted from the weights
};
using FloatProduct = RowProduct<float, float, float>;
using ByteProduct = RowProduct<std::int16_t, std::uint8_t, std::int32_t>;

void run(const FloatProduct& product);
void run(const ByteProduct& product);

} // namespace nyxe::engine
