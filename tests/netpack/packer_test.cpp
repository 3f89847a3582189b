// Graphs as training tools write them, beyond what ONNX's own tests of single operators show.
#include <gtest/gtest.h>

#include <cmath>
#include <filesystem>
#include <fstream>
#include <functional>
#include <numeric>
#include <string>

#include <unistd.h>

#include "netpack/model.h"
#include "netpack/net_file.h"
#include "netpack/onnx_file.h"

namespace nyxe::tools {
namespace {

using onnx::TensorProto;

// The end lies far past the axis of length 3, so it has to be cut back to 3: the rows 0 1 2 and 3
// 4 5 keep 1 2 and 4 5.
TEST(Packer, CutsFromAPlaceToTheEnd) {
    Model model({2, 3}, {2, 2});
    model.constant("start", integers({1})).constant("end", integers({static_cast<double>(INT64_MAX)}));
    model.constant("axis", integers({1})).node("Slice", {"x", "start", "end", "axis"}, "y");
    EXPECT_EQ(model.run({0, 1, 2, 3, 4, 5}), (Numbers{1, 2, 4, 5}));
}

TEST(Packer, RepeatsConstantsAlongEachOther) {
    Model model({2, 3}, {2, 3});
    // Neither constant has the shape of the sum, so each must be repeated along the other's axis:
    // 10 and 20 over three columns, 1 2 3 over two rows. As x is all zeros, y shows the sum
    // itself, 10 + 1 = 11 up to 20 + 3 = 23.
    model.constant("rows", {{2, 1}, 1, {10, 20}}).constant("columns", {{3}, 1, {1, 2, 3}});
    model.node("Add", {"rows", "columns"}, "sum").node("Add", {"x", "sum"}, "y");
    EXPECT_EQ(model.run({0, 0, 0, 0, 0, 0}), (Numbers{11, 12, 13, 21, 22, 23}));
}

TEST(Packer, RepeatsAlongAnyAxis) {
    // Axes 0 and 3 grow from 1 to 2, with an axis between them that stays as it is. Along axis 3
    // the pair 1 2 becomes 1 2 1 2 and 3 4 becomes 3 4 3 4; along axis 0 those eight numbers then
    // come twice.
    Model model({1, 2, 1, 1, 2}, {2, 2, 1, 2, 2});
    model.constant("shape", integers({2, 2, 1, 2, 2})).node("Expand", {"x", "shape"}, "y");
    EXPECT_EQ(model.run({1, 2, 3, 4}), (Numbers{1, 2, 1, 2, 3, 4, 3, 4, 1, 2, 1, 2, 3, 4, 3, 4}));
}

TEST(Packer, TakesAValueTwice) {
    // Both inputs of each node are the same value: 3 becomes 3 * 3 = 9 and then 9 + 9 = 18.
    EXPECT_EQ(Model({2, 2}, {2, 2}).node("Mul", {"x", "x"}, "a").node("Add", {"a", "a"}, "y").run({1, 2, 3, 4}),
              (Numbers{2, 8, 18, 32}));
}

TEST(Packer, KnowsShapesAndTheirParts) {
    // Turns a shape into something a net can give back: the shape is cast to floats and added to
    // an x of zeros. The part asked for has one element in each call below, so it spreads over all
    // six places and the first is enough to read.
    const auto plus_shape = [](const char* of, const std::map<std::string, Dims>& part) {
        Model model({2, 3}, {2, 3});
        model.constant("weights", {{4}, 1, {7, 7, 7, 7}}).node("Shape", {of}, "shape", part);
        model.node("Cast", {"shape"}, "number", {{"to", {TensorProto::FLOAT}}});
        return model.node("Add", {"x", "number"}, "y").run(Numbers(6, 0))[0];
    };
    // Of the shape 2 x 3, a start of -1 counts from the back and leaves only the 3; an end of 1
    // leaves only the 2. The weights are a constant with one axis, so their whole shape is the
    // single number 4.
    EXPECT_EQ(plus_shape("x", {{"start", {-1}}}), 3);
    EXPECT_EQ(plus_shape("x", {{"end", {1}}}), 2);
    EXPECT_EQ(plus_shape("weights", {}), 4);
}

TEST(Packer, ResizesToSingleRowsAndColumns) {
    const auto run = [](const Dims& out, const char* mode, const char* places) {
        Model model({1, 2, 3, 4}, {1, 2, out[0], out[1]});
        model.constant("sizes", integers({1, 2, double(out[0]), double(out[1])}));
        // Resize takes its sizes as the fourth input; the two empty names leave out the region and
        // the scales before it.
        model.node("Resize", {"x", "", "", "sizes"}, "y", {},
                   {{"mode", mode}, {"coordinate_transformation_mode", places}});
        Numbers numbers(24);
        std::iota(numbers.begin(), numbers.end(), 0);
        return model.run(numbers);
    };
    // Each rule treats an output side of 1 in its own way. With half_pixel the only place is the
    // middle, row 0.5 * 3 - 0.5 = 1 and column 0.5 * 4 - 0.5 = 1.5, hence 4 + 1.5 = 5.5, and 12
    // more in the second channel. With pytorch_half_pixel a side of 1 reads place 0, so the row is
    // 0 and not 1, while the two columns still lie at 0.5 and 2.5. With align_corners the single
    // column is column 0.
    EXPECT_EQ(run({1, 1}, "linear", "half_pixel"), (Numbers{5.5, 17.5}));
    EXPECT_EQ(run({1, 2}, "linear", "pytorch_half_pixel"), (Numbers{0.5, 2.5, 12.5, 14.5}));
    EXPECT_EQ(run({3, 1}, "linear", "align_corners"), (Numbers{0, 4, 8, 12, 16, 20}));
    EXPECT_EQ(run({1, 4}, "nearest", "half_pixel"), (Numbers{4, 5, 6, 7, 16, 17, 18, 19}));
}

// Files of older training tools cut places to the neighbour in front.
TEST(Packer, ResizesAsOldFilesMeantIt) {
    Model model({1, 1, 1, 3}, {1, 1, 2, 2});
    // In opset 10 the scales are the second input, and a place is the output's index divided by
    // the scale. The second column lies at 1 / (2 / 3) = 1.5 and is cut to 1, which gives 2;
    // rounding up would give 3. The second row lies at 0.5 and is cut to row 0.
    model.opset(10).constant("scales", {{4}, 1, {1, 1, 2, 2 / 3.}}).node("Resize", {"x", "scales"}, "y");
    EXPECT_EQ(model.run({1, 2, 3}), (Numbers{1, 2, 1, 2}));
}

// The places then follow from the scale, and not from sizes that were rounded.
TEST(Packer, ResizesInProportion) {
    const auto run = [](const Dims& out, const char* policy, const char* mode) {
        Model model({1, 1, 2, 4}, {1, 1, out[0], out[1]});
        // For an input of 2 x 4 these sizes mean scales of 1.5 and 1.75. The policy chooses one of
        // them for both axes: not_larger takes 1.5 and gives 3 x 6, not_smaller takes 1.75 and
        // gives 3.5 x 7, which is rounded to 4 x 7.
        model.opset(18).constant("sizes", integers({3, 7}));
        model.node("Resize", {"x", "", "", "sizes"}, "y", {{"axes", {2, 3}}},
                   {{"keep_aspect_ratio_policy", policy}, {"mode", mode}});
        return model.run({1, 2, 3, 4, 5, 6, 7, 8});
    };
    // At a scale of 1.5 the rows lie at -0.17, 0.5 and 1.17. The half goes down, so the input's
    // rows are taken as 0, 0, 1, and the columns likewise as 0, 0, 1, 2, 2, 3.
    EXPECT_EQ(run({3, 6}, "not_larger", "nearest"), (Numbers{1, 1, 2, 3, 3, 4, 1, 1, 2, 3, 3, 4, 5, 5, 6, 7, 7, 8}));
    const Numbers linear = run({4, 7}, "not_smaller", "linear"); // four rows of 2 x 1.75
    ASSERT_EQ(linear.size(), 28u);
    for (int i = 0; i < 28; ++i) {
        // The place in the input for either axis, held inside it. Row 1 lies at 1.5 / 1.75 - 0.5 =
        // 0.357; a scale of 2, worked out from the four rounded rows, would put it at 0.25. The
        // last row comes to 1.5 and is held at 1.
        const auto place = [](int at, double last) { return std::clamp((at + 0.5) / 1.75 - 0.5, 0., last); };
        // The input grows by 1 with each column and by 4 with each row, so linear interpolation
        // gives exactly this plane.
        EXPECT_NEAR(linear[static_cast<std::size_t>(i)], 1 + place(i % 7, 3) + 4 * place(i / 7, 1), 1e-5) << i;
    }
}

// All that a float can be.
TEST(Packer, TakesRootsOfAnySize) {
    // The small end is close to the least normal float, about 1.2e-38, and the large end close to
    // the greatest, about 3.4e38. The tolerance below shrinks with the root, so at 0 it is 0 and
    // the root must be exactly 0.
    const Numbers input{0, 1e-37, 3e-20, 1e-7, 2, 1e9, 3e20, 1e30, 3e38};
    const Dims dims{1, std::ssize(input)};
    const Numbers roots = Model(dims, dims).node("Sqrt", {"x"}, "y").run(input);
    for (std::size_t i = 0; i < input.size(); ++i)
        EXPECT_NEAR(roots[i], std::sqrt(input[i]), 1e-5 * std::sqrt(input[i])) << input[i];

    Model unit({1, 2}, {1, 2});
    unit.node("ReduceL2", {"x"}, "length", {{"axes", {1}}}).node("Div", {"x", "length"}, "y");
    // The direction must survive whatever the length is: 3 and -4 have length 5, which gives 0.6
    // and -0.8. Their squares run from about 1e-27 to 1e31, so a small constant added under the
    // root, or a limit on the sum, would show.
    for (const double size : {1e-14, 1., 1e15}) {
        const Numbers vector = unit.run({3 * size, -4 * size});
        EXPECT_NEAR(vector[0], 0.6, 1e-5) << size;
        EXPECT_NEAR(vector[1], -0.8, 1e-5) << size;
    }
}

// The convolution does itself what follows it.
TEST(Packer, KeepsTheNumbersOfWhatFollowsAConvolution) {
    Model base({1, 2, 1, 4}, {1, 2, 1, 4});
    // These weights hand each channel through unchanged, so c equals x and the expected numbers
    // show only what the following node does.
    base.constant("weights", {{2, 2, 1, 1}, 1, {1, 0, 0, 1}}).node("Conv", {"x", "weights"}, "c");
    // Scalars named after their own value, so that the calls below can ask for limits such as "0"
    // and "6" by name.
    for (const double number : {-1, 0, 4, 6}) base.constant(std::to_string(int(number)).c_str(), {{}, 1, {number}});
    base.constant("factors", {{2}, 1, {2, 4}}).constant("addends", {{2}, 1, {1, 0}});
    base.constant("means", {{2}, 1, {0, 1}}).constant("variances", {{2}, 1, {0.75, 3.75}});
    // Adds one node behind the convolution and runs the net. It works on a copy of base, so no
    // case sees the node of another. Both channels get the same four numbers, which makes a mix-up
    // of factors per channel visible.
    const auto with = [&](const char* type, std::initializer_list<const char*> inputs, auto... real) {
        Model model = base;
        model.node(type, inputs, "y");
        // Cases without an attribute pass nothing here, and then no call without arguments is
        // instantiated.
        if constexpr (sizeof...(real) != 0) model.real(real...);
        return model.run({-8, -1, 2, 9, -8, -1, 2, 9});
    };
    EXPECT_EQ(with("Clip", {"c", "0", "6"}), (Numbers{0, 0, 2, 6, 0, 0, 2, 6}));
    EXPECT_EQ(with("Clip", {"c", "0", "4"}), (Numbers{0, 0, 2, 4, 0, 0, 2, 4}));
    EXPECT_EQ(with("Clip", {"c", "-1", "6"}), (Numbers{-1, -1, 2, 6, -1, -1, 2, 6}));
    // Here the limit is an attribute of the node and not an input, and there is no lower limit, so
    // -8 stays.
    EXPECT_EQ(with("Clip", {"c"}, "max", 4.0f), (Numbers{-8, -1, 2, 4, -8, -1, 2, 4})) << "as old files write it";
    EXPECT_EQ(with("LeakyRelu", {"c"}, "alpha", 0.25f), (Numbers{-2, -0.25, 2, 9, -2, -0.25, 2, 9}));
    // The epsilon is added to the variances before the root: 0.75 + 0.25 = 1 and 3.75 + 0.25 = 4,
    // so the deviations are 1 and 2. The first channel is then 2x + 1, with -8 giving -15, and the
    // second 4 * (x - 1) / 2, with -8 giving -18.
    EXPECT_EQ(with("BatchNormalization", {"c", "factors", "addends", "means", "variances"}, "epsilon", 0.25f),
              (Numbers{-15, -1, 5, 19, -18, -4, 2, 16}));
}

TEST(Packer, PadsInFrontWhereFilesSaySo) {
    for (const char* places : {"SAME_LOWER", "SAME_UPPER"}) {
        Model model({1, 1, 2, 3}, {1, 1, 2, 3});
        // Each output is the upper left element of its window plus ten times the lower right one,
        // so the digits tell where the window lay. A kernel of 2 x 2 needs one row and one column
        // of padding to keep the size. In front, 5 is joined by the 1 before it: 1 + 50 = 51 in
        // the second row. Behind, the same 51 stands in the first place.
        model.constant("weights", {{1, 1, 2, 2}, 1, {1, 0, 0, 10}});
        model.node("Conv", {"x", "weights"}, "y", {}, {{"auto_pad", places}});
        const bool in_front = std::string(places) == "SAME_LOWER";
        EXPECT_EQ(model.run({1, 2, 3, 4, 5, 6}),
                  in_front ? (Numbers{10, 20, 30, 40, 51, 62}) : (Numbers{51, 62, 3, 4, 5, 6}));
    }
}

// Some nets compute the kernels of their own convolutions.
TEST(Packer, ConvolvesWithWeightsThatTheNetComputes) {
    Model model({1, 4, 1, 2}, {1, 2, 1, 2});
    model.constant("kernels", integers({2, 4, 1, 1})).constant("slopes", {{2, 1, 1}, 1, {2, 3}});
    // The same eight numbers are picture and weights. As a picture they are four channels of two
    // places, as weights two kernels of four channels: 1 -2 3 -4 and 5 -6 7 -8.
    model.constant("bias", {{2}, 1, {10, -10}}).node("Reshape", {"x", "kernels"}, "weights");
    model.node("Conv", {"x", "weights", "bias"}, "c").node("PRelu", {"c", "slopes"}, "y");
    // For the first kernel and place, 1 - 6 + 15 - 28 = -18, with the bias -8, and the slope of 2
    // makes it -16. At the second place 20 + 10 = 30 is positive and keeps its value. All numbers
    // are small and whole, so both runners must match exactly.
    for (const std::uint32_t runner : {engine::kRunnerCpu, engine::kRunnerOpenCl})
        EXPECT_EQ(model.run({1, -2, 3, -4, 5, -6, 7, -8}, false, runner), (Numbers{-16, 30, -132, 26}));
}

// Gates that weigh whole channels, as small nets for phones have them.
TEST(Packer, GatesChannelsOnTheGpuAsOnTheProcessor) {
    // Numbers that look random but are the same in each run. They lie between -0.4 and 22 / 23 -
    // 0.4 = 0.56, so both signs occur; as 37 and 23 share no factor, they repeat only after 23
    // elements.
    const auto weights = [](const Dims& dims) {
        Array array{dims, 1, Numbers(static_cast<std::size_t>(count(dims)))};
        for (std::size_t i = 0; i < array.values.size(); ++i)
            array.values[i] = static_cast<double>(i * 37 % 23) / 23 - 0.4;
        return array;
    };
    Model model({1, 3, 9, 13}, {1, 8, 5, 7});
    model.constant("widen", weights({8, 3, 1, 1})).node("Conv", {"x", "widen"}, "wide");
    model.node("HardSigmoid", {"wide"}, "s").node("Mul", {"wide", "s"}, "swish");
    model.constant("each", weights({8, 1, 3, 3}));
    // With eight groups each channel has a kernel of its own. Stride 2 with padding 1 turns 9 x 13
    // into 5 x 7: (9 + 2 - 3) / 2 + 1 = 5 and (13 + 2 - 3) / 2 + 1 = 7.
    model.node("Conv", {"swish", "each"}, "deep", {{"group", {8}}, {"strides", {2, 2}}, {"pads", {1, 1, 1, 1}}});
    model.node("GlobalAveragePool", {"deep"}, "mean").constant("squeeze", weights({4, 8, 1, 1}));
    model.node("Conv", {"mean", "squeeze"}, "few").node("Relu", {"few"}, "r").constant("excite", weights({8, 4, 1, 1}));
    // The gate has one number per channel, 1 x 8 x 1 x 1, and must spread over the 5 x 7 places of
    // deep. That value is read twice, for the mean and here, so it has to outlive the whole branch
    // in between.
    model.node("Conv", {"r", "excite"}, "many")
        .node("HardSigmoid", {"many"}, "gate")
        .node("Mul", {"deep", "gate"}, "y");
    Numbers input = weights({1, 3, 9, 13}).values;
    const Numbers processor = model.run(input), gpu = model.run(input, false, engine::kRunnerOpenCl);
    ASSERT_EQ(gpu.size(), processor.size());
    for (std::size_t i = 0; i < gpu.size(); ++i) EXPECT_NEAR(gpu[i], processor[i], 1e-5);
    // Two pictures of nothing but zeros would agree as well; this makes sure that there was
    // something to compare.
    EXPECT_GT(*std::max_element(gpu.begin(), gpu.end()), 0.1);
}

TEST(Packer, WantsToKnowOpenSizes) {
    Model model({1, 2, -1, -1}, {1, 2, -1, -1});
    model.node("Relu", {"x"}, "y");
    // A size of -1 is open. Packing needs real numbers for it, and the output's sizes then follow
    // from the input's.
    EXPECT_EQ(model.pack({{"x", {1, 2, 3, 4}}}).outputs[0].dims, (Dims{1, 2, 3, 4}));
    // Gives the message of the refusal, or an empty text if the net was packed, in which no part
    // can be found, so that the expectations below fail.
    const auto refusal = [&](const std::map<std::string, Dims>& shapes) -> std::string {
        try {
            model.pack(shapes);
        } catch (const std::runtime_error& error) {
            return error.what();
        }
        return {};
    };
    EXPECT_NE(refusal({}).find("'x' leaves sizes open: 1 x 2 x side x side"), std::string::npos);
    // The channels are fixed at 2, so a shape may only fill in the open sides. In the last case x
    // is given correctly, which leaves the unknown name as the only reason to refuse.
    EXPECT_NE(refusal({{"x", {1, 3, 3, 4}}}).find("1 x 3 x 3 x 4 does not fit"), std::string::npos);
    EXPECT_NE(refusal({{"x", {1, 2, 3, 4}}, {"z", {1}}}).find("no input 'z'"), std::string::npos);
}

TEST(Packer, SaysWhatNoNetCanDo) {
    const auto refusal = [](const auto& work) -> std::string {
        try {
            work();
        } catch (const std::runtime_error& error) {
            return error.what();
        }
        return {};
    };
    const auto has = [](const std::string& text, const char* part) { return text.find(part) != std::string::npos; };

    Model huge({1, 1}, {1, 1});
    // Each side alone fits in 32 bits, but together they ask for nearly 1e18 elements. The message
    // must name the shape.
    huge.constant("sides", integers({999999999, 999999999})).node("ConstantOfShape", {"sides"}, "zeros");
    huge.node("Add", {"x", "zeros"}, "y");
    EXPECT_TRUE(has(refusal([&] { huge.pack(); }), "no net holds a tensor of 999999999 x 999999999"));

    for (const char* type : {"Conv", "MaxPool"}) {
        // Padding may differ between the sides: one row above and none below give 5 + 1 - 3 + 1 =
        // 4 rows, while the columns stay at 5. This must be packed, so that the refusal further
        // down can only come from the sign.
        Model cut({1, 1, 5, 5}, {1, 1, 4, 5});
        cut.constant("weights", {{1, 1, 3, 3}, 1, Numbers(9, 1)});
        const bool pools = std::string(type) == "MaxPool";
        pools ? cut.node(type, {"x"}, "y", {{"pads", {1, 1, 0, 1}}, {"kernel_shape", {3, 3}}})
              : cut.node(type, {"x", "weights"}, "y", {{"pads", {1, 1, 0, 1}}});
        EXPECT_EQ(refusal([&] { cut.pack(); }), "");
        // One row less below would give 5 + 1 - 1 - 3 + 1 = 3 rows, so the declared output fits
        // and only the negative padding is left to object to.
        Model negative({1, 1, 5, 5}, {1, 1, 3, 5});
        negative.constant("weights", {{1, 1, 3, 3}, 1, Numbers(9, 1)});
        pools ? negative.node(type, {"x"}, "y", {{"pads", {1, 1, -1, 1}}, {"kernel_shape", {3, 3}}})
              : negative.node(type, {"x", "weights"}, "y", {{"pads", {1, 1, -1, 1}}});
        EXPECT_TRUE(has(refusal([&] { negative.pack(); }), "pads are negative")) << type;
    }

    // Whole numbers stay whole, or the net says that they cannot.
    Model triple({1, 1}, {1, 1}, TensorProto::INT64, TensorProto::INT64);
    triple.constant("three", {{}, TensorProto::INT64, {3}}).node("Mul", {"x", "three"}, "y");
    const auto run = [&](double value) {
        const PackedNet packed = triple.pack();
        NetRun net(packed);
        net.set_input(0, {{1, 1}, TensorProto::INT64, {value}});
        net.run();
        return net.output(0).values[0];
    };
    // Floats hold each whole number up to 2^24 = 16777216. The product 15000003 lies below that
    // and must be exact. The input 16777217 is the first that a float can't hold. The input
    // 8388609 still fits, but three times it is 25165827, which doesn't, so the refusal has to
    // come from the result.
    EXPECT_EQ(run(5000001), 15000003);
    EXPECT_TRUE(has(refusal([&] { run(16777217); }), "16777217"));
    EXPECT_TRUE(has(refusal([&] { run(8388609); }), "larger whole numbers"));
}

TEST(Packer, RefusesPlacesThatCountThroughAnotherShape) {
    const auto unpool = [](std::int64_t side) {
        Model model({1, 1, 2, 2}, {1, 1, side, side});
        // Relu leaves 0 to 3 as they are, so x serves as values and as places at once, and each
        // value goes to the place of the same number.
        model.constant("shape", integers({1, 1, double(side), double(side)})).node("Relu", {"x"}, "places");
        model.node("MaxUnpool", {"x", "places", "shape"}, "y", {{"kernel_shape", {2, 2}}, {"strides", {2, 2}}});
        return model.run({0, 1, 2, 3});
    };
    // Places count through the output row by row. Kernel and stride of 2 turn 2 x 2 into 4 x 4,
    // and there place 4 begins the second row; in a 5 x 5 output it would end the first. The same
    // numbers would mean other places, hence the refusal.
    EXPECT_EQ(unpool(4)[3], 3);
    EXPECT_THROW(unpool(5), std::runtime_error);
}

TEST(Packer, TakesSlopesForTheAxisThatTheyBelongTo) {
    const auto run = [](const Dims& slopes) {
        Model model({2, 2, 2}, {2, 2, 2});
        // The weights pass both channels on unchanged, so c is -1 throughout and y shows the
        // negated slope that each element got.
        model.constant("weights", {{2, 2, 1}, 1, {1, 0, 0, 1}}).constant("slopes", {slopes, 1, {2, 3}});
        return model.node("Conv", {"x", "weights"}, "c").node("PRelu", {"c", "slopes"}, "y").run(Numbers(8, -1));
    };
    // Shapes are matched from the last axis backwards: 2 x 1 puts the two slopes on the channels,
    // the same for both batch items, while 2 x 1 x 1 puts them on the batch.
    EXPECT_EQ(run({2, 1}), (Numbers{-2, -2, -3, -3, -2, -2, -3, -3}));
    EXPECT_THROW(run({2, 1, 1}), std::runtime_error) << "a slope for each batch item";
}

TEST(Packer, CountsPaddingAsZerosInBytesToo) {
    Model model({1, 1, 2, 2}, {1, 1, 2, 2});
    model.node("AveragePool", {"x"}, "y",
               {{"kernel_shape", {3, 3}}, {"pads", {1, 1, 1, 1}}, {"count_include_pad", {1}}});
    // Each 3 x 3 window covers all four numbers and five places of padding, so each output is 0.75
    // / 9 = 0.083. Leaving the padding out of the count would give 0.19, far outside the
    // tolerance. In bytes the padding has to be the byte that stands for zero.
    const Numbers input{-1, 0.5, 0.25, 1}, floats = model.run(input), bytes = model.run(input, true);
    for (std::size_t i = 0; i < 4; ++i) EXPECT_NEAR(bytes[i], floats[i], 0.01);
}

// An output that ignores a channel stays at 0 wherever only that channel has a value, whatever its other weight.
TEST(Packer, KeepsWeightsOfZeroInBytes) {
    constexpr std::int64_t kOutputs = 64;
    Array weights{{kOutputs, 2, 1, 1}, 1, {}};
    // The first weights run from 0.1 to 0.1 + 0.037 * 63 = 2.431, so the zero beside them is tried
    // with 64 different ranges.
    for (int i = 0; i < kOutputs; ++i) weights.values.insert(weights.values.end(), {0.1 + 0.037 * i, 0});
    Model model({1, 2, 1, 2}, {1, kOutputs, 1, 2});
    // Channel 0 has its 1 at the first place and channel 1 at the second. So each output's first
    // number is its first weight, and the second is the weight of zero alone, where the slightest
    // rounding would show.
    const Numbers result =
        model.constant("weights", weights).node("Conv", {"x", "weights"}, "y").run({1, 0, 0, 1}, true);
    for (std::size_t i = 0; i < kOutputs; ++i) {
        EXPECT_NEAR(result[2 * i], weights.values[2 * i], 0.01);
        EXPECT_EQ(result[2 * i + 1], 0) << i;
    }
}

// Clamp, a sum with a constant and Softmax have no form in bytes; what follows them has.
TEST(Packer, MixesBytesAndFloats) {
    constexpr std::int64_t kSide = 5; // rows of bytes have gaps
    Model model({1, 1, kSide, kSide}, {1, 2, kSide, kSide});
    model.constant("weights", {{2, 1, 1, 1}, 1, {0.5, -1}}).constant("more", {{2, 2, 1, 1}, 1, {2, 1, -1, 3}});
    // The second channel of a is -x and covers nearly all from -1 to 1, so both limits of the
    // clamp come into play.
    model.constant("low", {{}, 1, {-0.3}}).constant("high", {{}, 1, {0.4}}).constant("one", {{2, 1, 1}, 1, {0.5, 1}});
    model.node("Conv", {"x", "weights"}, "a").node("Clip", {"a", "low", "high"}, "b").node("Add", {"b", "one"}, "c");
    // The Mul takes a again, which Clip has read long before, so one value is wanted on both sides
    // of the steps in between.
    model.node("Conv", {"c", "more"}, "d").node("Mul", {"d", "a"}, "e").node("Softmax", {"e"}, "y", {{"axis", {1}}});
    Numbers input;
    for (int i = 0; i < kSide * kSide; ++i) input.push_back(std::sin(i * 0.7));
    const Numbers floats = model.run(input), bytes = model.run(input, true);
    for (std::size_t i = 0; i < floats.size(); ++i) EXPECT_NEAR(bytes[i], floats[i], 0.02) << i;
}

// What computes a quotient or a root would come to nothing in bytes.
TEST(Packer, DividesInFloatsBetweenBytes) {
    Model model({1, 2, 1, 2}, {1, 2, 1, 2});
    model.constant("weights", {{2, 2, 1, 1}, 1, {0.5, -1, 2, 1}}).node("Conv", {"x", "weights"}, "a");
    model.node("ReduceL2", {"a"}, "length", {{"axes", {1}}}).node("Div", {"a", "length"}, "b");
    const Numbers input{1, -0.4, 0.3, 0.9};
    // The first run also appends the last convolution, and the second run then has it too: the two
    // variables are initialised in order, which must stay so.
    const Numbers floats = model.node("Conv", {"b", "weights"}, "y").run(input), bytes = model.run(input, true);
    for (std::size_t i = 0; i < 2; ++i) { // unit vectors, turned and stretched
        // The same net by hand. For the first place x is 1 and 0.3, so a = 0.2, b = 2.3 and the
        // length is 2.309; the outputs are (0.1 - 2.3) / 2.309 = -0.953 and (0.4 + 2.3) / 2.309 =
        // 1.169.
        const double a = 0.5 * input[i] - input[2 + i], b = 2 * input[i] + input[2 + i], length = std::hypot(a, b);
        EXPECT_NEAR(floats[i], (0.5 * a - b) / length, 1e-5);
        EXPECT_NEAR(floats[2 + i], (2 * a + b) / length, 1e-5);
        EXPECT_NEAR(bytes[i], floats[i], 0.03);
        EXPECT_NEAR(bytes[2 + i], floats[2 + i], 0.03);
    }
}

// Halves go to the even neighbour.
TEST(Packer, RoundsToStepsAsFilesWithBytesSay) {
    const auto run = [](const char* output, int type) {
        Model model({1, 5}, {1, 5}, type);
        model.constant("scale", {{}, 1, {0.5}}).constant("zero", {{}, TensorProto::INT8, {-3}});
        model.node("QuantizeLinear", {"x", "scale", "zero"}, "q").node("DequantizeLinear", {"q", "scale", "zero"}, "r");
        return model.node("Identity", {output}, "y").run({-1000, -0.75, 0.25, 1.3, 1000});
    };
    // Divide by 0.5, round, subtract 3, then hold the result within a signed byte: -0.75 gives
    // -1.5, rounded to -2, so -5; 0.25 gives 0.5, rounded to 0, so -3; and 1000 ends at 127.
    EXPECT_EQ(run("q", TensorProto::INT8), (Numbers{-128, -5, -3, 0, 127}));
    // The way back is (q + 3) * 0.5, so the ends that were held come back as -62.5 and 65, and 1.3
    // as the nearest step, 1.5.
    EXPECT_EQ(run("r", TensorProto::FLOAT), (Numbers{-62.5, -1, 0, 1.5, 65}));
}

// What the training tools' library would crash on, or the packer.
TEST(OnnxFile, IsRefusedWhenItsGraphIsBroken) {
    // Builds a sound chain x, a, y of two poolings, lets the caller damage it and gives what check
    // says, or an empty text if it accepts the file. The nodes are called "to a" and "to y", so a
    // message can be traced to its node.
    const auto error = [](std::int64_t opset, const std::function<void(onnx::NodeProto&, onnx::GraphProto&)>& damage) {
        onnx::ModelProto model = Model({1, 2, 4, 4}, {1, 2, 4, 4}).opset(opset).file();
        onnx::GraphProto& graph = *model.mutable_graph();
        for (const auto& [from, to] : {std::pair{"x", "a"}, {"a", "y"}}) {
            onnx::NodeProto& node = *graph.add_node();
            node.set_op_type("AveragePool");
            node.set_name(std::string("to ") + to);
            node.add_input(from);
            node.add_output(to);
            onnx::AttributeProto& kernel = *node.add_attribute();
            kernel.set_name("kernel_shape");
            kernel.set_type(onnx::AttributeProto::INTS);
            for (int i = 0; i < 2; ++i) kernel.add_ints(1);
        }
        // Only once both nodes are there, since some damage concerns their order.
        damage(*graph.mutable_node(0), graph);
        try {
            check(model);
            return std::string();
        } catch (const std::runtime_error& thrown) {
            return std::string(thrown.what());
        }
    };
    for (const std::int64_t opset : {13, 19}) { // which the library knows, and which is newer
        SCOPED_TRACE(opset);
        // The undamaged file must pass, or the refusals below would prove nothing.
        EXPECT_EQ(error(opset, [](auto&, auto&) {}), "");
        EXPECT_NE(error(opset, [](auto& node, auto&) { node.clear_input(); }), "");
        EXPECT_NE(error(opset, [](auto& node, auto&) { node.clear_output(); }), "");
        EXPECT_NE(error(opset, [](auto& node, auto&) { node.mutable_attribute(0)->set_ints(0, 0); }), "");
        // Now the node that reads a comes before the one that makes it. The message must name the
        // reader, "to y".
        const std::string order = error(opset, [](auto&, auto& graph) { graph.mutable_node()->SwapElements(0, 1); });
        EXPECT_NE(order.find("to y"), std::string::npos) << order;
    }
}

TEST(OnnxFile, MayHaveShapesThatItsOperatorsDoNotTake) {
    for (const char* type : {"Conv", "ConvTranspose", "Gemm"}) {
        // With a single axis there are no channels or matrix columns to look up, so this must end
        // in an exception and not in a read past the shape's end.
        Model model({3}, {3});
        EXPECT_THROW(model.constant("w", {{3}, 1, {1, 2, 3}}).node(type, {"x", "w"}, "y").pack(), std::runtime_error)
            << type;
    }
}

// An image may ask for room between the rows of its input and output.
TEST(NetRun, GivesAndTakesElementsWithoutRoomBetweenThem) {
    PackedNet packed = Model({1, 2, 3, 5}, {1, 2, 3, 5}).node("Relu", {"x"}, "y").pack();
    auto& net = *reinterpret_cast<engine::KelN_Net*>(packed.model.image.data());
    // Writes into the image inside packed, for the first input and the first output alike. It has
    // to happen before NetRun is made from it.
    for (const engine::KelN_U32Array& list : {net.inputs, net.outputs})
        std::fill_n(net.at<engine::KelN_IOLayer>(net.element(list, 0)).alignment, 4, 1024);
    NetRun run(packed);
    Numbers numbers(30);
    // The numbers are all different and none is negative, so Relu changes nothing and an element
    // read from or written to a gap would show.
    std::iota(numbers.begin(), numbers.end(), 0);
    run.set_input(0, {{1, 2, 3, 5}, TensorProto::FLOAT, numbers});
    run.run();
    EXPECT_EQ(run.output(0).values, numbers);
}

TEST(NetFile, ComesBackAsItWasAndIsRefusedInPieces) {
    const PackedNet packed = Model({2, 3}, {2, 3}).node("Relu", {"x"}, "y").pack();
    // The process number keeps tests that run at the same time from writing to each other's files.
    const std::string file = testing::TempDir() + "/relu-" + std::to_string(getpid()) + ".net";
    save(packed, file);
    const PackedNet loaded = load(file);
    NetRun net(loaded);
    net.set_input(0, {{2, 3}, TensorProto::FLOAT, {-1, 0, 1, -2, 2, 3}});
    net.run();
    EXPECT_EQ(net.output(0).values, (Numbers{0, 0, 1, 0, 2, 3}));

    PackedNet damaged = loaded;
    // The image still has one input, so the description now names one more than the net takes.
    damaged.inputs.push_back(damaged.inputs[0]);
    EXPECT_THROW(NetRun{damaged}, std::runtime_error) << "a description of another net";
    // Nothing at all, a mere beginning, and all but the last byte.
    for (const std::size_t size : {std::size_t{0}, std::size_t{100}, loaded.model.image.size() - 1}) {
        damaged = loaded;
        damaged.model.image.resize(size);
        // Asks for the spare memory to be given back; otherwise the cut bytes would still lie
        // behind the end, and a read past it could go unnoticed.
        damaged.model.image.shrink_to_fit();
        EXPECT_THROW(NetRun{damaged}, std::runtime_error) << size;
    }
    for (const char* part : {"", ".weights", ".io"}) {
        std::fstream bytes(file + part, std::ios::binary | std::ios::in | std::ios::out);
        // Flips the lowest bit of one byte, so a second call restores it. The position is set
        // again between reading and writing, as a stream for both requires, and the flush lets
        // load, which opens the file itself, see the change.
        const auto change = [&](std::streamoff place) {
            bytes.seekg(place);
            const char old = static_cast<char>(bytes.get());
            bytes.seekp(place);
            bytes.put(static_cast<char>(old ^ 1)).flush();
        };
        change(7);
        EXPECT_THROW(load(file), std::runtime_error) << "another byte in " << part;
        change(7);
        // Loading works again once the bit is back, so it was the bit that was refused, and the
        // next part starts from whole files.
        EXPECT_NO_THROW(load(file));
    }
    std::filesystem::resize_file(file + ".io", std::filesystem::file_size(file + ".io") - 1);
    EXPECT_THROW(load(file), std::runtime_error) << "its end is missing";
    for (const char* part : {"", ".weights", ".io"}) std::filesystem::remove(file + part);
}

} // namespace
} // namespace nyxe::tools
