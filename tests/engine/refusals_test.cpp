// Which code a layer answers with that an operator doesn't take, and the first line that says why. Callers know both.
#include <gtest/gtest.h>

#include "android/android_test.h"
#include "engine/layers/arrangement.h"
#include "engine/layers/convolution.h"
#include "engine/layers/elementwise.h"
#include "engine/layers/statistics.h"
#include "engine/one_layer.h"

namespace nyxe::engine::testing {
namespace {

using Op = KelN_OpType;

struct Case {
    Op type;
    std::uint32_t input, output, code;
    const char* text;
    std::uint32_t word = 0, value = 0; // of the layer's parameters
    std::uint32_t outputs = 1;
};

constexpr Case kCases[] = {
    {Op::ReLU, kU16, kU16, 101, "Error: Unsupported Data Type."},
    {Op::TanH, kU16, kU16, 2, "[ERROR] Unsupported Data Type (U16) in TanH"},
    {Op::InstanceNorm, kU16, kU16, 2, "[ERROR] The data type is wrong."},
    {Op::Dequantize, kF32, kF32, 2, "Dequantize turns u8 into f32, not 20 into 20."},
    {Op::Pooling, kF32, kF32, 101, "[ERROR] Unsupported pooling method for unpooling in pooling.", 21, 2, 2},
    {Op::Pooling, kF32, kF32, 2, "[ERROR] The type of pooling", 21, 2},
    {Op::Pooling, kU8, kU8, 2, "[ERROR] The type of pooling is wrong.", 21, 2},
    {Op::Concat, kF32, kF32, 2, "Error: Unsupported relu(4).", 20, 4},
    {Op::Reduction, kU8, kU8, 2, "[Error]: Bytes are reduced to the mean of planes only.", 10, 1},
    {Op::Reduction, kF32, kF32, 2, "Unsupported attribute of axis in ReductionOp.", 11, 1},
    {Op::ChannelShuffle, kF32, kF32, 2, "Error: group number error in channelshuffle.", 8, 3},
    {Op::ChannelShuffle, kU8, kU8, 2, "Error: group number error in channelshuffle quantification.", 8, 3},
    {Op::MaxSelectNorm, kU8, kF32, 101, "[ERROR] Unsupported Data Type(U8)"},
};

TEST(Refusals, HaveTheCodeAndTextOfTheirOperator) {
    for (const Case& c : kCases) {
        OneLayer layer(c.type, std::vector<TensorForm>(c.outputs, {.type = c.output}));
        const auto give = [&](auto element) {
            using T = decltype(element);
            const Values<T> values({1, 4, 2, 2}, [](std::size_t i) { return i; });
            layer.input(values);
            if (c.type == Op::Concat) layer.input(values);
        };
        c.input == kU8 ? give(std::uint8_t{}) : c.input == kU16 ? give(std::uint16_t{}) : give(float{});
        if (c.word != 0) (&layer.parameters<std::uint32_t>())[c.word] = c.value;
        platform::take_log();
        EXPECT_EQ(layer.run_code(), c.code) << c.text;
        const auto lines = platform::take_log();
        ASSERT_FALSE(lines.empty()) << c.text;
        EXPECT_EQ(lines.front().text.substr(lines.front().text.find(": ") + 2), c.text);
    }
}

// An output or input buffer whose layout the tensor cannot have.
TEST(Refusals, NameTheLayoutsOfBuffers) {
    const auto first_line = [](std::uint32_t type, std::uint32_t layout, bool enters) {
        NetWriter writer;
        const std::uint32_t in = writer.input({{1, 2, 4, 8, 1}, type}), out = writer.tensor({.type = type});
        writer.layer(Op::ChannelShuffle, {&in, 1}, {&out, 1});
        writer.output(out);
        LoadedNet net(writer.finish());
        EXPECT_EQ(net.create(), kNetOk);
        std::vector<std::uint8_t> data(1024), result(1024);
        qubo_set_input_data(net.get(), 0, data.data());
        qubo_set_output_data(net.get(), 0, result.data());
        enters ? qubo_set_input_layout(net.get(), 0, layout) : qubo_set_output_layout(net.get(), 0, layout);
        platform::take_log();
        EXPECT_EQ(qubo_net_run(net.get(), 0), kNetUnsupported);
        const auto lines = platform::take_log();
        return lines.empty() ? "" : lines.front().text.substr(lines.front().text.find(": ") + 2);
    };
    EXPECT_EQ(first_line(kF32, 3, true), "Error: Unsupported Data Layout.");
    EXPECT_EQ(first_line(kU8, 3, true), "Error: Unsupported Data Layout (3).");
    EXPECT_EQ(first_line(kU16, 3, true), "[ERROR] Unsupported data layout in input(U16).");
    EXPECT_EQ(first_line(kF32, 3, false), "[ERROR] Unsupported data layout transform in Output OpEnv!");
    EXPECT_EQ(first_line(kU8, 3, false), "[ERROR] Unsupported Layout of Output Data (3).");
    EXPECT_EQ(first_line(kU8, kNv12, true), "[ERROR] Unsupported data layout transform in Input OpEnv!");
}

} // namespace
} // namespace nyxe::engine::testing
