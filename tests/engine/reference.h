// Plain references for operators, written from their definition: one value at a time, no strides, no vectors.
#pragma once

#include <cmath>
#include <functional>
#include <random>

#include "engine/one_layer.h"

namespace nyxe::engine::testing {

// Elements of tight data by their place; shapes of four dimensions.
template <class T> const T& at(const Values<T>& v, std::uint32_t n, std::uint32_t c, std::uint32_t h, std::uint32_t w) {
    return v.data[((std::size_t{n} * v.shape[1] + c) * v.shape[2] + h) * v.shape[3] + w];
}

template <class Visit> void for_all(const Shape& s, const Visit& visit) {
    for (std::uint32_t n = 0; n < s[0]; ++n)
        for (std::uint32_t c = 0; c < s[1]; ++c)
            for (std::uint32_t h = 0; h < s[2]; ++h)
                for (std::uint32_t w = 0; w < s[3]; ++w) visit(n, c, h, w);
}

// Expected values of a result's shape, one function call each.
template <class T, class F> Values<T> expected(const Shape& shape, const F& f) {
    Values<T> result;
    result.shape = shape;
    for_all(shape, [&](auto... place) { result.data.push_back(static_cast<T>(f(place...))); });
    return result;
}

template <class T> Values<T> noise(std::initializer_list<std::uint32_t> shape, unsigned seed = 1) {
    std::mt19937 random(seed);
    if constexpr (std::is_same_v<T, float>) {
        std::uniform_real_distribution<float> values(-2.0f, 2.0f);
        return Values<T>(shape, [&](std::size_t) { return values(random); });
    } else {
        std::uniform_int_distribution<int> values(0, 255);
        return Values<T>(shape, [&](std::size_t) { return values(random); });
    }
}

// What is wanted to be no number must be none.
template <class T> void expect_near(const Values<T>& result, const Values<T>& wanted, double tolerance = 0) {
    ASSERT_EQ(result.shape, wanted.shape);
    ASSERT_EQ(result.data.size(), wanted.data.size());
    for (std::size_t i = 0; i < wanted.data.size(); ++i) {
        const auto value = static_cast<double>(result.data[i]), goal = static_cast<double>(wanted.data[i]);
        if (std::isnan(goal))
            ASSERT_TRUE(std::isnan(value)) << "element " << i << " is " << value;
        else
            ASSERT_NEAR(value, goal, tolerance * std::max(1.0, std::abs(goal))) << "element " << i;
    }
}

} // namespace nyxe::engine::testing
