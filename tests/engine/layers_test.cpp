// Shapes that layers infer, from the sizes of their inputs and their parameters. Each is inferred three times.
#include <bit>

#include "engine/one_layer.h"

namespace nyxe::engine::testing {
namespace {

using Op = KelN_OpType;

// Parameters by their word in the layer's record.
using Words = std::vector<std::pair<std::size_t, std::uint32_t>>;

// One row of the tables below. `check` writes the inputs and the layer with a NetWriter, sets
// `words` over the defaults of its class, and calls the class's shape inference directly, without
// running a net. A refused case leaves `outputs` empty and names the expected code; empty
// `layouts` make all inputs planar.
struct Case {
    Op type;
    std::vector<Shape> inputs;
    Words words;
    std::vector<Shape> outputs;           // empty: refused
    std::uint32_t code = kNetOk;          // then with this
    std::vector<std::uint32_t> layouts{}; // of the inputs
};

// Words are unsigned, so a float parameter is given by its bits.
constexpr std::uint32_t real(float value) { return std::bit_cast<std::uint32_t>(value); }

// In Reshape's words, the extent to be computed from the others.
constexpr std::uint32_t kMinusOne = 0xffffffff;

void check(const Case& c) {
    SCOPED_TRACE(find_layer_class(c.type)->name);
    NetWriter writer;
    std::vector<std::uint32_t> inputs, outputs;
    for (std::size_t i = 0; i < c.inputs.size(); ++i)
        inputs.push_back(writer.tensor({c.inputs[i], kF32, c.layouts.empty() ? std::uint32_t{kPlanar} : c.layouts[i]}));
    // A refused case names no outputs, but its layer still gets one tensor to write to.
    for (std::size_t i = 0; i < std::max<std::size_t>(1, c.outputs.size()); ++i) outputs.push_back(writer.tensor());
    const std::uint32_t layer = writer.layer(c.type, inputs, outputs);
    auto* words = &writer.parameters<std::uint32_t>(layer);
    for (const auto& [word, value] : c.words) words[word] = value;
    // `layer` is a byte offset from the image's start, so going back by it from the record gives
    // the header. No tensor may be added after this, as the image could move.
    auto& net = *reinterpret_cast<KelN_Net*>(reinterpret_cast<std::uint8_t*>(words) - layer);
    // Later rounds find the outputs' shapes already filled in, and must neither build on them nor
    // change their answer.
    for (int round = 0; round < 3; ++round) {
        ASSERT_EQ(find_layer_class(c.type)->rules->infer_shape({net, layer}), c.code);
        for (std::size_t i = 0; i < c.outputs.size(); ++i) {
            Shape shape;
            std::copy_n(writer.tensor_at(outputs[i]).shape, 5, shape.begin());
            ASSERT_EQ(shape, c.outputs[i]) << "output " << i << ", round " << round;
        }
    }
}

TEST(Layers, MovingJoiningAndCutting) {
    // Reshape turns 128 elements with 16 given into 128 / 16 = 8 channels; its word 13 is the
    // depth and counts with a layout of five dimensions. Concat's axis 2 joins depths there, as D
    // comes before H: 2 + 3 = 5. Slice cuts ten channels at 3 and 7 into 3, 4 and 3; without cuts
    // it gives three times 10 / 3 = 3. StridedSlice takes rows 1, 4 and 7.
    const Case cases[] = {
        {Op::Reshape, {{1, 8, 4, 4, 1}}, {{8, 0}, {9, kMinusOne}, {10, 16}}, {{1, 8, 16, 1, 1}}},
        {Op::Reshape, {{1, 8, 4, 4, 1}}, {{8, 0}, {9, kMinusOne}, {10, 4}, {13, 2}}, {{1, 32, 4, 1, 1}}},
        {Op::Reshape,
         {{1, 8, 4, 4, 1}},
         {{8, 0}, {9, 4}, {10, 4}, {11, 4}, {12, kPlanar5D}, {13, 2}},
         {{1, 4, 4, 4, 2}}},
        {Op::Reshape, {{1, 8, 4, 4, 1}}, {{9, kMinusOne}, {13, 0}}, {}, kNetInvalid},
        {Op::Flatten, {{2, 3, 4, 5, 1}}, {}, {{2, 60, 1, 1, 1}}},
        {Op::Permute, {{1, 3, 224, 320, 1}}, {}, {{1, 224, 320, 3, 1}}},
        {Op::Transpose, {{2, 3, 4, 5, 1}}, {{11, 3}, {12, 1}, {13, 2}}, {{2, 5, 3, 4, 1}}},
        {Op::Transpose, {{2, 3, 4, 5, 1}}, {}, {}, kNetInvalid},
        {Op::Concat, {{1, 16, 4, 4, 1}, {1, 8, 4, 4, 1}, {1, 8, 4, 4, 1}}, {}, {{1, 32, 4, 4, 1}}},
        {Op::Concat, {{1, 4, 6, 7, 2}, {1, 4, 6, 7, 3}}, {{8, 2}}, {{1, 4, 6, 7, 5}}},
        {Op::Concat, {{1, 16, 4, 4, 1}}, {}, {}, kNetInvalid},
        {Op::Slice,
         {{1, 10, 4, 4, 1}},
         {{8, 1}, {9, 3}, {10, 7}, {31, 3}},
         {{1, 3, 4, 4, 1}, {1, 4, 4, 4, 1}, {1, 3, 4, 4, 1}}},
        {Op::Slice, {{1, 10, 4, 4, 1}}, {{8, 1}, {31, 3}}, {{1, 3, 4, 4, 1}, {1, 3, 4, 4, 1}, {1, 3, 4, 4, 1}}},
        {Op::StridedSlice, {{1, 8, 9, 10, 1}}, {{8, 2}, {15, 1}, {20, 8}, {25, 3}}, {{1, 8, 3, 10, 1}}},
        {Op::Gather, {{1, 8, 9, 10, 1}, {1, 5, 1, 1, 1}}, {{8, 1}}, {{1, 5, 9, 10, 1}}},
        {Op::TopK, {{1, 8, 9, 10, 1}}, {{8, 3}, {9, 2}}, {{1, 8, 9, 2, 1}, {1, 8, 9, 2, 1}}},
        {Op::MatMul, {{1, 2, 3, 4, 1}, {1, 2, 4, 5, 1}}, {}, {{1, 2, 3, 5, 1}}},
        {Op::MatMul, {{1, 2, 3, 4, 1}, {1, 2, 5, 5, 1}}, {}, {}, kNetInvalid},
    };
    for (const Case& c : cases) check(c);
}

TEST(Layers, ElementWiseAndStatistics) {
    // FixPoint's word 10 packs four pads into its bytes: 32 + 1 + 1 = 34 rows and 32 + 2 + 2 = 36
    // columns, which UnfixPoint takes off again. Reduction's word 12 alone folds the height,
    // together with word 11 the width as well. PriorBox gives four numbers for each of six boxes
    // at 19 * 19 places: 8664.
    const Case cases[] = {
        {Op::Eltwise, {{1, 16, 1, 1, 1}, {1, 16, 32, 32, 1}}, {}, {{1, 16, 32, 32, 1}}},
        {Op::Eltwise, {{1, 8, 4, 4, 1}, {2, 8, 4, 4, 1}}, {}, {}, 4},
        {Op::Eltwise, {{1, 8, 4, 4, 1}}, {}, {}, kNetInvalid},
        {Op::FixPoint, {{1, 3, 32, 32, 1}}, {{9, 4}, {10, 0x02020101}}, {{1, 3, 34, 36, 1}}},
        {Op::UnfixPoint, {{1, 3, 34, 36, 1}}, {{9, 4}, {10, 0x02020101}}, {{1, 3, 32, 32, 1}}},
        {Op::Axpy, {{2, 8, 1, 1, 1}, {2, 8, 5, 6, 1}}, {}, {{2, 8, 5, 6, 1}}},
        {Op::Softmax, {{2, 3, 8, 8, 4}}, {{8, 0}}, {}, kNetUnsupported},
        {Op::Reduction, {{1, 64, 7, 7, 1}}, {{11, 1}, {12, 1}}, {{1, 64, 1, 1, 1}}},
        {Op::Reduction, {{1, 64, 7, 7, 3}}, {{12, 1}}, {{1, 64, 1, 7, 3}}},
        {Op::Reduction, {{1, 64, 7, 7, 1}}, {{9, 1}}, {}, kNetInvalid},
        {Op::ArgMax, {{1, 21, 7, 9, 1}}, {{8, 1}}, {{1, 1, 7, 9, 1}}},
        {Op::ArgMax, {{1, 21, 7, 9, 5}}, {{8, 7}}, {{1, 21, 1, 3, 1}}},
        {Op::PriorBox, {{1, 8, 19, 19, 1}, {1, 3, 300, 300, 1}}, {{111, 6}}, {{1, 2, 8664, 1, 1}}},
        {Op::PriorBox, {{1, 8, 19, 19, 1}, {1, 3, 300, 300, 1}}, {}, {}, kNetInvalid},
        {Op::DetectionOutput, {{1, 8, 1, 1, 1}, {1, 4, 1, 1, 1}, {1, 2, 8, 1, 1}}, {{17, 20}}, {{1, 1, 20, 7, 1}}},
        {Op::GridSample, {{1, 8, 9, 9, 1}, {1, 32, 48, 2, 1}}, {}, {{1, 8, 32, 48, 1}}},
        {Op::CostVolume, {{1, 8, 9, 9, 1}, {1, 8, 9, 9, 1}}, {{10, 5}}, {{1, 5, 9, 9, 1}}},
    };
    for (const Case& c : cases) check(c);
}

TEST(Layers, PaddingBlocksAndResizing) {
    // Tile takes sizes in words 8 to 11 but factors from word 13 on: 3 rows times 3 are 9.
    // Depth2Space divides the channels by 2 * 2, so 8 become 2 and 6 are refused. UpSample3D's
    // factors stand in the order depth, width, height. A resize by factors rounds down: 55 * 0.5
    // gives 27. Unpooling's word 11 takes a column off: 12 * 2 - 1 = 23.
    const Case cases[] = {
        {Op::Padding, {{1, 16, 10, 10, 1}}, {{14, 1}, {15, 2}, {16, 3}, {17, 4}}, {{1, 16, 13, 17, 1}}},
        {Op::Padding3D, {{1, 2, 3, 4, 5}}, {{11, 1}, {13, 2}, {18, 3}, {19, 1}}, {{1, 2, 4, 6, 9}}},
        {Op::Tile, {{1, 2, 3, 4, 1}}, {{8, 5}, {9, 6}, {10, 7}, {11, 8}}, {{5, 6, 7, 8, 1}}},
        {Op::Tile, {{1, 2, 3, 4, 1}}, {{13, 2}, {14, 1}, {15, 3}, {16, 1}}, {{2, 2, 9, 4, 1}}},
        {Op::ConstExpand, {{1, 5, 3, 4, 1}}, {{9, 3}, {10, 1}}, {{1, 8, 3, 4, 1}}},
        {Op::ConstExpand, {{1, 5, 3, 4, 1}}, {}, {}, kNetUnsupported},
        {Op::Depth2Space, {{1, 8, 3, 5, 1}}, {{9, 2}}, {{1, 2, 6, 10, 1}}},
        {Op::Depth2Space, {{1, 6, 3, 5, 1}}, {{9, 2}}, {}, kNetInvalid},
        {Op::Space2Depth, {{1, 2, 6, 10, 1}}, {{9, 2}}, {{1, 8, 3, 5, 1}}},
        {Op::Batch2Space, {{8, 2, 6, 10, 1}}, {{8, 2}}, {{2, 2, 12, 20, 1}}},
        {Op::Space2Batch, {{2, 2, 12, 20, 1}}, {{8, 2}}, {{8, 2, 6, 10, 1}}},
        {Op::UpSample, {{1, 2, 6, 10, 1}}, {}, {{1, 2, 12, 20, 1}}},
        {Op::UpSample3D, {{1, 2, 6, 10, 3}}, {{8, 2}, {9, 3}, {10, 4}}, {{1, 2, 24, 30, 6}}},
        {Op::ResizeBilinear, {{1, 2, 6, 10, 1}}, {{10, 64}, {11, 32}}, {{1, 2, 64, 32, 1}}},
        {Op::ResizeBilinear, {{1, 2, 6, 10, 1}, {1, 2, 7, 8, 1}}, {}, {{1, 2, 7, 8, 1}}},
        {Op::ResizeNearestNeighbor, {{1, 2, 55, 60, 1}}, {{12, real(2)}, {13, real(0.5f)}}, {{1, 2, 27, 120, 1}}},
        {Op::Unpooling, {{1, 2, 10, 12, 1}, {1, 2, 10, 12, 1}}, {{8, 2}, {9, 2}, {11, 1}}, {{1, 2, 20, 23, 1}}},
        {Op::RoiResize, {{1, 2, 10, 12, 1}, {7, 5, 1, 1, 1}}, {{8, 3}, {9, 4}}, {{7, 2, 3, 4, 1}}},
    };
    for (const Case& c : cases) check(c);
}

TEST(Layers, CameraPictures) {
    // The chroma planes have half of the luma's height and width.
    const Shape luma{1, 1, 480, 640, 1}, chroma{1, 1, 240, 320, 1};
    // An NV21 picture in one channel has its chroma below the luma, so 720 rows mean 480 of
    // picture; with three channels the size stays. YUYV takes two elements for each pixel, so 1280
    // columns are 640. Crop stops at its input's edge: 300 rows asked of 200 give 200. The U plane
    // before the V plane suits I420 and is refused by YV12.
    const Case cases[] = {
        {Op::NV21ToRGB, {{1, 1, 720, 640, 1}}, {}, {{1, 3, 480, 640, 1}}},
        {Op::NV21ToRGB, {{1, 3, 720, 640, 1}}, {}, {{1, 3, 720, 640, 1}}},
        {Op::I420ToRGB, {luma, chroma, chroma}, {}, {{1, 3, 480, 640, 1}}, kNetOk, {kYPlane, kUPlane, kVPlane}},
        {Op::YV12ToRGB, {luma, chroma, chroma}, {}, {}, kNetInvalid, {kYPlane, kUPlane, kVPlane}},
        {Op::YUYVToRGB, {{1, 1, 720, 1280, 1}}, {}, {{1, 3, 720, 640, 1}}},
        {Op::RGBToYUYV, {{1, 3, 720, 640, 1}}, {}, {{1, 1, 720, 1280, 1}}},
        {Op::Crop, {{1, 3, 200, 640, 1}}, {{10, 300}, {11, 100}}, {{1, 3, 200, 100, 1}}},
        {Op::Crop, {luma, chroma, chroma}, {{10, 9}, {11, 8}}, {{1, 3, 9, 8, 1}}, kNetOk, {kYPlane, kVPlane, kUPlane}},
        {Op::Crop_NV21ToI444_Resize, {{1, 2, 480, 640, 1}}, {{13, 20}, {14, 10}}, {{1, 3, 10, 20, 1}}},
        {Op::Crop_NV21ToRGB_Resize, {{1, 2, 480, 640, 1}}, {{14, 20}, {15, 10}}, {{1, 3, 10, 20, 1}}},
        {Op::Crop_Rotate_Resize, {{1, 2, 480, 640, 1}}, {{19, 20}, {20, 10}}, {{1, 2, 20, 10, 1}}},
    };
    for (const Case& c : cases) check(c);
}

// What an input's change of size does to a size that was computed before.
TEST(Layers, UnpoolingFollowsItsInput) {
    NetWriter writer;
    const std::uint32_t inputs[] = {writer.tensor({{1, 2, 10, 12, 1}}), writer.tensor({{1, 2, 10, 12, 1}})};
    const std::uint32_t out = writer.tensor(), layer = writer.layer(Op::Unpooling, inputs, {&out, 1});
    (&writer.parameters<std::uint32_t>(layer))[8] = (&writer.parameters<std::uint32_t>(layer))[9] = 2;
    // Leaves 10 * 2 = 20 rows in the output's shape. The second inference has to start from the
    // input's 30 rows and replace that.
    writer.infer_shape(layer);
    writer.tensor_at(inputs[0]).shape[kH] = 30;
    writer.infer_shape(layer);
    EXPECT_EQ(writer.tensor_at(out).shape[kH], 60);
}

} // namespace
} // namespace nyxe::engine::testing
