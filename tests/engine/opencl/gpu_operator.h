// Runs a layer on the GPU in all forms, tensors in buffers and in images, with 32 bits and with 16, and compares it
// with the processor's result, or with a plain definition where the processor has none. A kernel that reads or writes
// far behind its buffers ends the test.
#pragma once

#include <cmath>
#include <cstdlib>
#include <functional>
#include <ostream>

#include "engine/one_layer.h"
#include "opencl_probe/opencl_probe.h"

namespace nyxe::engine::testing {

using Op = KelN_OpType;
using Floats = Values<float>;

inline float noise(std::size_t i) { return static_cast<float>((i * 2654435761u >> 7) % 2001) / 1000 - 1; }
inline float positive(std::size_t i) { return noise(i) + 1.5f; }

struct Case {
    std::string name;
    OneLayer layer;
    std::function<Floats()> expected = nullptr; // null: what the processor gives
    float tolerance = 1;                        // times the usual one
    std::uint32_t output = 0;
};
inline void PrintTo(const Case& one, std::ostream* out) { *out << one.name; }

class GpuOperator : public ::testing::TestWithParam<Case> {
protected:
    void SetUp() override { opencl_probe::guard_buffers(true); }
};

TEST_P(GpuOperator, GivesTheExpectedResult) {
    const Case& one = GetParam();
    OneLayer layer = one.layer;
    const Floats expected = one.expected ? one.expected() : layer.run(one.output);
    float largest = 1;
    for (const float value : expected.data) largest = std::max(largest, std::abs(value));
    for (const bool images : {false, true})
        for (const bool half : {false, true}) {
            SCOPED_TRACE(std::string(images ? "images" : "buffers") + (half ? ", 16 bits" : ", 32 bits"));
            images ? setenv("NYXE_TENSOR_IMAGES", "1", 1) : unsetenv("NYXE_TENSOR_IMAGES");
            const Floats result = layer.on(kRunnerOpenCl, half).run(one.output);
            ASSERT_EQ(result.shape, expected.shape);
            const float near = largest * one.tolerance * (half ? 4e-3f : 2e-5f);
            for (std::size_t i = 0; i < result.data.size(); ++i)
                ASSERT_NEAR(result.data[i], expected.data[i], near) << "element " << i;
        }
    unsetenv("NYXE_TENSOR_IMAGES");
}

inline std::string name_of(const ::testing::TestParamInfo<Case>& one) { return one.param.name; }

// The indexes of an element.
struct Index {
    std::uint32_t n, c, h, w, d;
};

inline const float& at(const Floats& values, const Index& i) {
    const Shape& s = values.shape;
    return values.data[(((std::size_t{i.n} * s[kC] + i.c) * s[kD] + i.d) * s[kH] + i.h) * s[kW] + i.w];
}

// A tensor by a function of each element's indexes.
inline Floats made(std::initializer_list<std::uint32_t> extents, const std::function<float(Index)>& element) {
    Floats values(extents, noise);
    const Shape& s = values.shape;
    float* out = values.data.data();
    for (std::uint32_t n = 0; n < s[kN]; ++n)
        for (std::uint32_t c = 0; c < s[kC]; ++c)
            for (std::uint32_t d = 0; d < s[kD]; ++d)
                for (std::uint32_t h = 0; h < s[kH]; ++h)
                    for (std::uint32_t w = 0; w < s[kW]; ++w) *out++ = element({n, c, h, w, d});
    return values;
}

} // namespace nyxe::engine::testing
