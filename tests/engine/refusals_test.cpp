// Which code a layer answers with that an operator doesn't take, and the first line that says why. Callers know both.
#include <gtest/gtest.h>

#include "android/android_test.h"
#include "engine/layers/arrangement.h"
#include "engine/layers/camera.h"
#include "engine/layers/convolution.h"
#include "engine/layers/elementwise.h"
#include "engine/layers/statistics.h"
#include "engine/one_layer.h"

namespace nyxe::engine::testing {
namespace {

using Op = KelN_OpType;

// The code of a refused layer, and the text that names the fault.
std::pair<std::uint32_t, std::string> refusal(OneLayer& layer) {
    // Lines logged before this run are taken and dropped, so that the front line below belongs to
    // this layer.
    platform::take_log();
    const std::uint32_t code = layer.run_code();
    const auto lines = platform::take_log();
    const std::string text = lines.empty() ? "" : lines.front().text;
    // The logged line has a prefix that ends with the first ": ", while later ones, as in "Error:
    // Unsupported", belong to the text. Without a separator npos + 2 wraps to 1, and min keeps the
    // start within an empty text, where substr would throw otherwise.
    return {code, text.substr(std::min(text.size(), text.find(": ") + 2))};
}

// One refusal: the element types of the layer's inputs and outputs, and the answer they must
// bring. A row may also overwrite one 32-bit word of the parameters, counted from their start;
// word 0 stands for no change.
struct Case {
    Op type;
    std::uint32_t input, output, code;
    const char* text;
    std::uint32_t word = 0, value = 0; // of the layer's parameters
    std::uint32_t outputs = 1;
};

// Texts are compared in full, so the rows keep each operator's own wording, down to the float
// pooling text that ends sooner than the one for bytes. The same pooling method is refused with
// 101 when the layer has two outputs and with 2 when it has one. The inputs have four channels,
// which groups of 3 cannot divide.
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
        // The argument serves for its type alone: decltype turns it into the element type of the
        // values. Concat gets the same values as a second input.
        const auto give = [&](auto element) {
            using T = decltype(element);
            const Values<T> values({1, 4, 2, 2}, [](std::size_t i) { return i; });
            layer.input(values);
            if (c.type == Op::Concat) layer.input(values);
        };
        c.input == kU8 ? give(std::uint8_t{}) : c.input == kU16 ? give(std::uint16_t{}) : give(float{});
        // Taking the address of the first word lets one row reach into the parameters of whatever
        // layer it names, without knowing their struct.
        if (c.word != 0) (&layer.parameters<std::uint32_t>())[c.word] = c.value;
        EXPECT_EQ(refusal(layer), std::pair(c.code, std::string(c.text)));
    }
}

// An output or input buffer whose layout the tensor cannot have.
TEST(Refusals, NameTheLayoutsOfBuffers) {
    // Builds a sound net around one ChannelShuffle layer and gives a single buffer the wrong
    // layout, on the input side when enters is true and on the output side otherwise. Creation has
    // to succeed, as the fault is to show when the net runs.
    const auto first_line = [](std::uint32_t type, std::uint32_t layout, bool enters) {
        NetWriter writer;
        const std::uint32_t in = writer.input({{1, 2, 4, 8, 1}, type}), out = writer.tensor({.type = type});
        writer.layer(Op::ChannelShuffle, {&in, 1}, {&out, 1});
        writer.output(out);
        LoadedNet net(writer.finish());
        EXPECT_EQ(net.create(), kNetOk);
        // Room for the 2 * 4 * 8 = 64 elements of the largest type used here, 256 bytes of floats.
        std::vector<std::uint8_t> data(1024), result(1024);
        qubo_set_input_data(net.get(), 0, data.data());
        qubo_set_output_data(net.get(), 0, result.data());
        enters ? qubo_set_input_layout(net.get(), 0, layout) : qubo_set_output_layout(net.get(), 0, layout);
        // Drops what loading and creating the net may have logged, so that the first line left
        // comes from the run.
        platform::take_log();
        EXPECT_EQ(qubo_net_run(net.get(), 0), kNetUnsupported);
        const auto lines = platform::take_log();
        return lines.empty() ? "" : lines.front().text.substr(lines.front().text.find(": ") + 2);
    };
    // The same layout 3 is worded differently for each element type and for each side, which is
    // why the calls vary one of these at a time.
    EXPECT_EQ(first_line(kF32, 3, true), "Error: Unsupported Data Layout.");
    EXPECT_EQ(first_line(kU8, 3, true), "Error: Unsupported Data Layout (3).");
    EXPECT_EQ(first_line(kU16, 3, true), "[ERROR] Unsupported data layout in input(U16).");
    EXPECT_EQ(first_line(kF32, 3, false), "[ERROR] Unsupported data layout transform in Output OpEnv!");
    EXPECT_EQ(first_line(kU8, 3, false), "[ERROR] Unsupported Layout of Output Data (3).");
    EXPECT_EQ(first_line(kU8, kNv12, true), "[ERROR] Unsupported data layout transform in Input OpEnv!");
}

TEST(Refusals, OfPicturesNameTheirOperator) {
    // Each row gives an operator the channels its pictures have, 2 for the planes of YUV, 3 for
    // RGB and 1 for UYVY, so that the element type is what gets refused.
    const struct {
        Op type;
        std::uint32_t channels, input, code;
        const char* text;
    } types[] = {
        {Op::NV21ToRGB, 2, kU16, 101, "Error: Unsupported data element type in nv21torgb (input:82 output:49)."},
        {Op::I420ToRGB, 2, kU16, 2, "[ERROR] Wrong input data type in I420TORGB."},
        {Op::I420ToRGB, 2, kF32, 101, "[ERROR] Unsupported I420ToRGB(FL)"},
        {Op::YUV422PToRGB, 2, kU16, 2, "[ERROR] Wrong input data type in YUV422PTORGB."},
        {Op::RGBToNV21, 3, kU16, 2, "[ERROR] Wrong input data type in RGBTONV21."},
        {Op::RGBToI420, 3, kU16, 2, "[ERROR] Wrong input data type in RGBToI420_Neon_forward."},
        {Op::RGBToYUYV, 3, kF32, 101, "[ERROR] Unsupported RGBTOYUYV(FL)"},
        {Op::Crop_Resize, 3, kU16, 2, "[ERROR] Wrong input data type in Crop_Resize_Neon_forward."},
        {Op::Crop_YV12ToRGB_Resize, 2, kF32, 2, "[ERROR] Unsupported Data Type (FLOAT) in Crop_YV12ToRGB_Resize."},
        {Op::Crop_UYVYToI444_Resize, 1, kF32, 2,
         "[ERROR] Unsupported data type (20) in mf_KelN_Crop_UYVYToI444_Resize_Quant_OpEnv_Neon_forward"},
        {Op::Crop_NV21ToRGB_Rotate_Resize, 2, kU16, 2,
         "[ERROR] Wrong input data type in Crop_NV21TORGB_Rotate_Resize_Neon_forward."},
    };
    const auto size = [](OneLayer& layer, Op type) {
        // This rectangle lies well inside the pictures of 8 by 8 from give, so it adds no fault of
        // its own. Conversions that neither crop nor resize match no branch below and keep their
        // parameters.
        const KelN_CropRectangle crop{0, 0, 4, 4};
        if (type >= Op::Crop_YV12ToRGB_Rotate_Resize && type == Op::Crop_NV21ToRGB_Rotate_Resize) {
            layer.parameters<KelN_CropRotateResizeLayer>().height = 4;
            layer.parameters<KelN_CropRotateResizeLayer>().width = 4;
        } else if (type == Op::Crop_Resize || type == Op::Crop_UYVYToI444_Resize ||
                   type == Op::Crop_NV21ToI444_Resize) {
            layer.parameters<KelN_CropResizeLayer>() = {{}, crop, kNearest, 4, 4, {}};
        } else if (type == Op::Crop_YV12ToRGB_Resize || type == Op::Crop_NV21ToRGB_Resize) {
            layer.parameters<KelN_CropToRgbResizeLayer>() = {{}, crop, kRgb, kNearest, 4, 4, {}};
        }
    };
    // What the pictures show doesn't matter for a refusal, so they are zeros. A type other than
    // these three would leave the layer without an input.
    const auto give = [](OneLayer& layer, std::uint32_t type, std::uint32_t channels, std::uint32_t layout) {
        const auto zero = [](std::size_t) { return 0; };
        const TensorForm form{.layout = layout};
        if (type == kF32) layer.input(Values<float>({1, channels, 8, 8}, zero), form);
        if (type == kU16) layer.input(Values<std::uint16_t>({1, channels, 8, 8}, zero), form);
        if (type == kU8) layer.input(Values<std::uint8_t>({1, channels, 8, 8}, zero), form);
    };
    for (const auto& row : types) {
        OneLayer layer(row.type, {{.type = kU8}});
        give(layer, row.input, row.channels, kPlanar);
        size(layer, row.type);
        EXPECT_EQ(refusal(layer), std::pair(row.code, std::string(row.text)));
    }
    // Here the element type and the layout are right and the resize mode alone is wrong.
    const auto mode = [&](Op type, std::uint32_t layout, std::uint32_t wrong) {
        OneLayer layer(type, {{.type = kU8}});
        give(layer, kU8, layout == kUyvy ? 1 : 2, layout);
        // Has to come before the mode is set, because it assigns the whole struct and would put
        // kNearest back.
        size(layer, type);
        type == Op::Crop_NV21ToRGB_Resize ? layer.parameters<KelN_CropToRgbResizeLayer>().mode = wrong
                                          : layer.parameters<KelN_CropResizeLayer>().mode = wrong;
        return refusal(layer);
    };
    EXPECT_EQ(mode(Op::Crop_NV21ToRGB_Resize, kNv21, 2),
              std::pair(2u, std::string("[ERRO] Unsupported Resize Mode in Crop_NV21TORGB_Resize(U8_NEON).")));
    EXPECT_EQ(mode(Op::Crop_NV21ToI444_Resize, kNv21, kBilinear),
              std::pair(2u, std::string("[ERRO] Unsupported Resize Mode in Crop_NV21TOI444_Resize(U8_NEON).")));
    // Bilinear is refused by both converters to I444, but with different codes: 2 for NV21 and 101
    // for UYVY.
    EXPECT_EQ(mode(Op::Crop_UYVYToI444_Resize, kUyvy, kBilinear).first, 101u);

    OneLayer beyond(Op::Crop_NV21ToI444_Resize, {{.type = kU8}});
    give(beyond, kU8, 2, kNv21);
    // A crop of 4 that starts at 5 ends at 9, beyond the 8 samples of the picture. This is no
    // refusal: the code is 0 and a warning tells of it.
    beyond.parameters<KelN_CropResizeLayer>() = {{}, {5, 2, 4, 4}, kNearest, 4, 3, {}};
    EXPECT_EQ(refusal(beyond), std::pair(0u, std::string("[WARNING] The parameters of cropping is not correct in "
                                                         "Crop_NV21ToI444_Resize_Neon.")));

    OneLayer two(Op::Crop_Rotate_Resize, {{.type = kU8}});
    give(two, kU8, 2, kPlanar);
    // The crop fits the picture and has the size of the output, which leaves the two channels as
    // the thing to refuse.
    auto& turn = two.parameters<KelN_CropRotateResizeLayer>();
    turn.height = turn.width = turn.crop_height = turn.crop_width = 4;
    turn.zoom = 1;
    EXPECT_EQ(refusal(two).first, 101u) << "neither gray nor colours";
}

} // namespace
} // namespace nyxe::engine::testing
