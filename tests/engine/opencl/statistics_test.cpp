/*
 * Tests layers whose outputs each depend on a stretch of the input: poolings, reductions,
 * positions of extremes, softmax and normalisations. Three builders return lists of cases, each a
 * named layer with its input and parameters and, for some, a formula for the expected numbers; the
 * parameterised GpuOperator suite takes these lists. Three further tests drive layers or nets
 * directly. One compares how maxima treat NaN on the OpenCL runner and in a default run. Two check
 * which statistics an instance normalisation uses, which depends on the order of running, binding
 * a record, synchronising and setting the flag.
 */
#include "engine/layers/statistics.h"

#include <algorithm>
#include <numeric>

#include "engine/core/shared_record.h"
#include "engine/layers/convolution.h"
#include "engine/opencl/long_image.h"
#include "gpu_operator.h"

namespace nyxe::engine::testing {
namespace {

// Two batches of six channels, each 9 rows by 21 columns: 189 numbers a plane and 2268 in all. The
// formulas below have 189, 21 and 6 written into them, so another shape means changing them too.
// The lambdas refer to this object rather than copy it.
const Floats kInput({2, 6, 9, 21}, noise);

// The input is attached here, so a layer with several inputs gets the others after this one.
// Callers set the parameters on the returned copy.
Case plain(const std::string& name, Op type, const Floats& input = kInput) {
    Case one{name, OneLayer(type)};
    one.layer.input(input);
    return one;
}

std::vector<Case> poolings() {
    std::vector<Case> all;
    // `k` holds kernel height, kernel width, stride height and stride width, in that order, and
    // the single `pad` goes to all four sides.
    const auto add = [&](const char* name, std::uint32_t method, std::array<std::uint32_t, 4> k, int pad,
                         std::uint32_t size_rule = 2) {
        Case one = plain(name, Op::Pooling);
        auto& pool = one.layer.parameters<KelN_PoolingLayer>();
        pool.method = method;
        pool.kernel_h = k[0];
        pool.kernel_w = k[1];
        pool.stride_h = k[2];
        pool.stride_w = k[3];
        pool.pad_top = pool.pad_left = pool.pad_bottom = pool.pad_right = pad;
        pool.size_rule = size_rule;
        all.push_back(one);
    };
    add("pooling_ave_k2x2_s2x2", kAverage, {2, 2, 2, 2}, 0);
    add("pooling_ave_k3x3_s1x1", kAverage, {3, 3, 1, 1}, 1);
    add("pooling_ave_k3x3_s2x2", kAverage, {3, 3, 2, 2}, 1);
    add("pooling_ave_k3x3_s3x3", kAverage, {3, 3, 3, 3}, 0);
    add("pooling_ave_k4x4_s1x1", kAverage, {4, 4, 1, 1}, 0);
    // Nine rows and two pads make 11, and (11 - 4) / 3 leaves a remainder of 1, as does (23 - 4) /
    // 3 across. One more window down would cover padded rows 9 to 12, though the last is row 10.
    add("pooling_ave_beyond_the_padding", kAverage, {4, 4, 3, 3}, 1, 0);
    add("pooling_ave_k4x8_s4x8", kAverage, {4, 8, 4, 8}, 0);
    add("pooling_ave_k7x7_s1x1", kAverage, {7, 7, 1, 1}, 0);
    // A third window down would start at row 10 of 9 and a fifth across at column 24 of 21. Such a
    // window holds no input at all, not just fewer numbers.
    add("pooling_max_beyond_the_input", kMaximum, {1, 2, 5, 6}, 0, 0);
    add("pooling_k1x1_s2x2", kMaximum, {1, 1, 2, 2}, 0);
    add("pooling_k1x1_s4x4", kMaximum, {1, 1, 4, 4}, 0);
    add("pooling_max_k2x2_s1x1", kMaximum, {2, 2, 1, 1}, 0);
    add("pooling_max_k2x2_s2x1", kMaximum, {2, 2, 2, 1}, 0);
    add("pooling_max_k2x2_s2x2", kMaximum, {2, 2, 2, 2}, 0);
    add("pooling_max_k3x3_s1x1", kMaximum, {3, 3, 1, 1}, 1);
    add("pooling_max_k3x3_s2x2", kMaximum, {3, 3, 2, 2}, 1);
    add("pooling_max_k3x3_s3x3", kMaximum, {3, 3, 3, 3}, 0);
    add("pooling_max_k5x5_s1x1", kMaximum, {5, 5, 1, 1}, 2);
    add("pooling_max_k7x7_s3x3", kMaximum, {7, 7, 3, 3}, 2);
    // Reduces whole rows through an ordinary window as wide as the input, without setting
    // `global`.
    add("global_pooling_max_axis_w", kMaximum, {1, 21, 1, 1}, 0);
    for (const std::uint32_t method : {kMaximum, kAverage}) {
        TensorForm five;
        five.layout = kPlanar5D;
        Case solid{method == kMaximum ? "global_pooling_max_3d" : "global_pooling_ave_3d",
                   OneLayer(Op::Pooling3D, {five})};
        solid.layer.input(Floats({2, 3, 7, 19, 5}, noise), five);
        solid.layer.parameters<KelN_Pooling3DLayer>().method = method;
        solid.layer.parameters<KelN_Pooling3DLayer>().global = 1;
        // Walks from `stride_d` to `stride_w` by pointer, so the strides must be neighbouring
        // 32-bit words in that order.
        for (std::uint32_t* stride = &solid.layer.parameters<KelN_Pooling3DLayer>().stride_d;
             stride <= &solid.layer.parameters<KelN_Pooling3DLayer>().stride_w; ++stride)
            *stride = 1;
        all.push_back(solid);
        Case one = plain(method == kMaximum ? "global_pooling_max" : "global_pooling_ave", Op::Pooling);
        one.layer.parameters<KelN_PoolingLayer>().method = method;
        one.layer.parameters<KelN_PoolingLayer>().global = 1;
        all.push_back(one);
    }
    return all;
}

std::vector<Case> reductions() {
    std::vector<Case> all;
    // Reduces either over the channels, for 2x1x9x21 numbers, or over rows and columns, for
    // 2x6x1x1.
    const auto add = [&](const char* name, std::uint32_t operation, bool channels) {
        Case one = plain(name, Op::Reduction);
        auto& layer = one.layer.parameters<KelN_ReductionLayer>();
        layer.operation = operation;
        layer.reduces[1] = channels;
        layer.reduces[2] = layer.reduces[3] = !channels;
        all.push_back(one);
    };
    add("reduce_mean_axis_c", KelN_ReductionLayer::kMean, true);
    add("reduce_sum_axis_c", KelN_ReductionLayer::kSum, true);
    add("reduce_max_axis_c", KelN_ReductionLayer::kMaximum, true);
    add("reduce_min_axis_c", 6, true);
    add("reduce_mean_of_planes", KelN_ReductionLayer::kMean, false);
    add("reduce_sum_of_planes", KelN_ReductionLayer::kSum, false);
    Case deep{"reduce_mean_of_planes_in_depth", OneLayer(Op::Reduction)};
    // The shape names rows and columns before depth, but in memory depth lies outside the rows.
    // `reduces` goes by the memory order, so rows and columns are 3 and 4 here instead of 2 and 3.
    deep.layer.input(Floats({2, 3, 5, 9, 4}, noise), {.layout = kPlanar5D});
    deep.layer.parameters<KelN_ReductionLayer>().reduces[3] = 1;
    deep.layer.parameters<KelN_ReductionLayer>().reduces[4] = 1;
    deep.expected = [] {
        return made({2, 3, 1, 1, 4}, [](Index i) {
            float sum = 0;
            // A 5 by 9 plane is 45 numbers in a row. For batch 1, channel 2, depth 3 they start at
            // ((1 * 3 + 2) * 4 + 3) * 45 = 1035 and end at 1079, the last of the 1080 inputs.
            for (std::uint32_t k = 0; k < 45; ++k) sum += noise(((i.n * 3 + i.c) * 4 + i.d) * 45 + k);
            return sum / 45;
        });
    };
    all.push_back(deep);
    // Compares the number at `i` with channels 1 to 5, so `i.c` has to be 0, as it is in an output
    // of one channel.
    const auto least = [](Index i) {
        float result = at(kInput, i);
        for (std::uint32_t c = 1; c < 6; ++c) result = std::min(result, at(kInput, {i.n, c, i.h, i.w, 0}));
        return result;
    };
    // Finds `reduce_min_axis_c` by its position. A case added before it would receive this formula
    // in its place.
    all[3].expected = [=] { return made({2, 1, 9, 21}, least); };

    for (const std::uint32_t axis : {1u, 3u}) {
        Case one = plain(axis == 1 ? "argmax_axis_c" : "argmax_axis_w", Op::ArgMax);
        one.layer.parameters<KelN_ArgMaxLayer>().axis = axis;
        one.tolerance = 0.01f;
        all.push_back(one);
    }
    Case arg_least = plain("argmin_axis_c", Op::ArgMin);
    arg_least.layer.parameters<KelN_ArgMaxLayer>().axis = KelN_ArgMaxLayer::kChannels;
    arg_least.expected = [=] {
        return made({2, 1, 9, 21}, [&](Index i) {
            // Counts up to the first channel that holds the minimum, so a tie goes to the lowest
            // one. The exact comparison must succeed within the six channels, because the minimum
            // is a copy of one of their values.
            i.c = 0;
            while (at(kInput, i) != least({i.n, 0, i.h, i.w, 0})) ++i.c;
            return static_cast<float>(i.c);
        });
    };
    all.push_back(arg_least);
    for (const bool largest : {true, false}) {
        Case one = plain(largest ? "argmax_axis_dhw" : "argmin_axis_dhw", largest ? Op::ArgMax : Op::ArgMin);
        one.layer.parameters<KelN_ArgMaxLayer>().axis = KelN_ArgMaxLayer::kVolume;
        one.expected = [=] {
            // Each plane gives three numbers along the width: depth, which is 0 here, then row and
            // column. A place of 100 becomes row 100 / 21 = 4 and column 100 % 21 = 16.
            return made({2, 6, 1, 3}, [&](Index i) {
                const float* plane = &at(kInput, {i.n, i.c, 0, 0, 0});
                const auto place = static_cast<int>(
                    (largest ? std::max_element(plane, plane + 189) : std::min_element(plane, plane + 189)) - plane);
                return static_cast<float>(i.w == 0 ? 0 : i.w == 1 ? place / 21 : place % 21);
            });
        };
        all.push_back(one);
    }
    for (const std::uint32_t output : {0u, 1u}) {
        // The layer has two outputs, the values and their row numbers, and `output` says which of
        // them the case compares.
        Case one{output == 0 ? "topk_values" : "topk_rows", OneLayer(Op::TopK, {{}, {}})};
        one.layer.input(kInput);
        one.output = output;
        auto* words = &one.layer.parameters<std::uint32_t>();
        // The parameters are written as plain words: word 8 takes the axis and word 9 how many of
        // the nine rows are kept.
        words[8] = kH;
        words[9] = 4;
        one.expected = [=] {
            return made({2, 6, 4, 21}, [&](Index i) {
                std::array<std::uint32_t, 9> rows;
                std::iota(rows.begin(), rows.end(), 0u);
                const auto value = [&](std::uint32_t row) { return at(kInput, {i.n, i.c, row, i.w, 0}); };
                // Sorts row numbers instead of values, so that one order serves both outputs.
                // Being stable, it leaves equal values in the order of their rows.
                std::stable_sort(rows.begin(), rows.end(), [&](auto a, auto b) { return value(a) > value(b); });
                return output == 0 ? value(rows[i.h]) : static_cast<float>(rows[i.h]);
            });
        };
        all.push_back(one);
    }
    return all;
}

std::vector<Case> normalisations() {
    std::vector<Case> all;
    for (const std::uint32_t axis : {1u, 2u, 3u}) {
        Case one = plain("softmax_axis_" + std::to_string(axis), Op::Softmax);
        one.layer.parameters<KelN_SoftmaxLayer>().axis = axis;
        all.push_back(one);
    }
    // Scores whose exponentials no float holds.
    for (const std::uint32_t axis : {1u, 2u, 3u}) {
        // The scores run from 100 to 110, and e to the 100th is about 2.7e43, beyond the largest
        // float of about 3.4e38. Dividing such exponentials directly would be infinity by
        // infinity.
        Case large = plain("softmax_axis_" + std::to_string(axis) + "_of_large_scores", Op::Softmax,
                           Floats({2, 6, 9, 21}, [](std::size_t i) { return 100 + i * 7 % 11; }));
        large.layer.parameters<KelN_SoftmaxLayer>().axis = axis;
        all.push_back(large);
    }
    Case wide = plain("softmax_axis_w_reduce", Op::Softmax, Floats({1, 2, 3, 300}, noise));
    wide.layer.parameters<KelN_SoftmaxLayer>().axis = 3;
    all.push_back(wide);
    Floats dark = kInput; // the second batch has nothing to be divided by
    std::fill(dark.data.begin() + 6 * 189, dark.data.end(), 0.0f);
    all.push_back(plain("normalizenn_axis_c", Op::NormalizeNN, dark));
    all.push_back(plain("max_select", Op::MaxSelect));
    Case shares = plain("max_select_norm", Op::MaxSelectNorm, Floats({1, 6, 9, 21}, positive));
    shares.layer.parameters<KelN_MaxSelectNormLayer>().epsilon = 1e-3f;
    shares.layer.parameters<KelN_MaxSelectNormLayer>().threshold = 0.0f;
    all.push_back(shares);
    // Uses the half-dark input again: a plane of zeros has variance 0, so epsilon alone keeps the
    // divisor from being zero.
    Case instance = plain("instance_norm", Op::InstanceNorm, dark);
    instance.layer.constant(Floats({6}, noise)).constant(Floats({6}, noise));
    instance.layer.parameters<KelN_InstanceNormLayer>().epsilon = 1e-5f;
    instance.layer.parameters<KelN_InstanceNormLayer>().mode = KelN_InstanceNormLayer::kAffine;
    instance.layer.parameters<KelN_InstanceNormLayer>().activation = 1;
    instance.tolerance = 3;
    all.push_back(instance);

    // Mean 0 and deviation 1 over a stretch of the data, then a factor and an offset.
    const auto normal = [](const float* first, std::size_t count, float value) {
        double mean = 0, variance = 0;
        for (std::size_t i = 0; i < count; ++i) mean += first[i];
        mean /= static_cast<double>(count);
        for (std::size_t i = 0; i < count; ++i) variance += (first[i] - mean) * (first[i] - mean);
        return static_cast<float>((value - mean) / std::sqrt(variance / static_cast<double>(count) + 1e-5));
    };
    const auto add = [&](const char* name, Op type, std::uint32_t second, std::uint32_t constants,
                         const auto& expected) {
        Case one = plain(name, type);
        // Word 8 holds epsilon as the bits of a float. Word 9 is 2 for `group_norm`, its number of
        // groups, and 0 for `layer_norm_w`.
        auto* words = &one.layer.parameters<std::uint32_t>();
        reinterpret_cast<float*>(words)[8] = 1e-5f;
        words[9] = second;
        one.layer.constant(Floats({constants}, noise)).constant(Floats({constants}, positive));
        // Captures by copy, since the formula is called after this function has returned and a
        // reference to `expected` would then dangle.
        one.expected = [=] { return made({2, 6, 9, 21}, expected); };
        one.tolerance = 3;
        all.push_back(one);
    };
    add("group_norm", Op::Op47, 2, 6, [=](Index i) {
        // Two groups of three channels: `i.c / 3 * 3` is the first channel of the group, 3 for
        // channel 4, and the 567 numbers from there on are the whole group.
        return normal(&at(kInput, {i.n, i.c / 3 * 3, 0, 0, 0}), 3 * 189, at(kInput, i)) * noise(i.c) + positive(i.c);
    });
    add("layer_norm_w", Op::Op115, 0, 6, [=](Index i) {
        // The statistics are those of one row of 21 numbers, while factor and offset still go by
        // channel.
        return normal(&at(kInput, {i.n, i.c, i.h, 0, 0}), 21, at(kInput, i)) * noise(i.c) + positive(i.c);
    });
    Case modulated = plain("mad_in", Op::Op105);
    const Floats factor({2, 6, 9, 21}, positive);
    // `plain` has attached `kInput` already, so the inputs are the data, the multiplier and the
    // data again as the addend. Epsilon goes into word 9 here, not word 8.
    modulated.layer.input(factor).input(kInput).constant(Floats({6}, noise)).constant(Floats({6}, positive));
    reinterpret_cast<float*>(&modulated.layer.parameters<std::uint32_t>())[9] = 1e-5f;
    modulated.expected = [=] {
        return made({2, 6, 9, 21}, [&](Index i) {
            // Normalises over the plane and applies the two constants first; the other two inputs
            // then act on that result, element by element.
            const float v = normal(&at(kInput, {i.n, i.c, 0, 0, 0}), 189, at(kInput, i)) * noise(i.c) + positive(i.c);
            return v * at(factor, i) + at(kInput, i);
        });
    };
    modulated.tolerance = 3;
    all.push_back(modulated);
    return all;
}

} // namespace

// googletest wants parameter names that are unique within a suite and made of letters, digits and
// underscores, which limits what a new case can be called.
INSTANTIATE_TEST_SUITE_P(Poolings, GpuOperator, ::testing::ValuesIn(poolings()), name_of);
INSTANTIATE_TEST_SUITE_P(Reductions, GpuOperator, ::testing::ValuesIn(reductions()), name_of);
INSTANTIATE_TEST_SUITE_P(Normalisations, GpuOperator, ::testing::ValuesIn(normalisations()), name_of);

// Neither processor may hide that a value is no number.
TEST(GpuStatistics, MaximaKeepWhatIsNoNumber) {
    Floats input = kInput;
    // Puts in 24 NaNs, two in each of the twelve planes, so the global pooling meets one in every
    // plane.
    for (std::size_t i = 0; i < input.data.size(); i += 97) input.data[i] = std::nanf("");
    const auto pooling = [&](std::uint32_t kernel, std::uint32_t stride, bool global) {
        OneLayer layer(Op::Pooling);
        auto& p = layer.input(input).parameters<KelN_PoolingLayer>();
        p.method = kMaximum;
        p.kernel_h = p.kernel_w = kernel;
        p.stride_h = p.stride_w = stride;
        p.global = global;
        return layer;
    };
    OneLayer channels(Op::Reduction);
    channels.input(input).parameters<KelN_ReductionLayer>().operation = KelN_ReductionLayer::kMaximum;
    channels.parameters<KelN_ReductionLayer>().reduces[1] = 1;
    OneLayer marked(Op::MaxSelect), place(Op::ArgMax);
    place.input(input).parameters<KelN_ArgMaxLayer>().axis = KelN_ArgMaxLayer::kChannels;
    // The order matters: the first five must bring NaNs into their output and the last two must
    // not, which the check after the inner loop decides by index.
    OneLayer layers[] = {pooling(3, 1, false),
                         pooling(2, 2, false),
                         pooling(7, 3, false),
                         pooling(1, 1, true),
                         channels,
                         marked.input(input),
                         place};
    for (OneLayer& layer : layers) {
        const auto number = &layer - layers;
        const Floats expected = layer.run(), result = layer.on(kRunnerOpenCl).run();
        ASSERT_EQ(result.shape, expected.shape);
        std::size_t none = 0;
        for (std::size_t i = 0; i < result.data.size(); ++i) {
            none += std::isnan(expected.data[i]);
            // NaN is unequal even to itself, so its presence is compared first and the value only
            // where there is a number.
            ASSERT_EQ(std::isnan(result.data[i]), std::isnan(expected.data[i])) << number << ", element " << i;
            if (!std::isnan(expected.data[i])) {
                ASSERT_EQ(result.data[i], expected.data[i]) << number;
            }
        }
        EXPECT_EQ(none > 0, number < 5) << number;
    }
}

// A caller who cuts a picture into tiles lets them all have the first one's statistics.
TEST(GpuStatistics, StayFromOneRunToTheNextWhenTheCallerWants) {
    NetWriter writer(kRunnerOpenCl);
    const std::uint32_t in = writer.input({{1, 1, 4, 16, 1}}), out = writer.tensor();
    writer.layer(Op::InstanceNorm, {&in, 1}, {&out, 1});
    writer.output(out);
    LoadedNet net(writer.finish());
    ASSERT_EQ(net.create(), kNetOk);
    const auto run = [&](float factor) {
        std::vector<float> values(64), result(64);
        for (std::size_t i = 0; i < values.size(); ++i) values[i] = factor * noise(i);
        qubo_set_input_data(net.get(), 0, values.data());
        qubo_set_output_data(net.get(), 0, result.data());
        EXPECT_EQ(qubo_net_run(net.get(), 0), kNetOk);
        return result;
    };
    const std::vector<float> alone = run(2);
    std::uint32_t record[32] = {};
    ASSERT_EQ(net->runner->bind_shared_record(*net.get(), record, 0), kNetOk);
    // With the flag at 0 each run measures its own input, so the bound record changes nothing and
    // the same input gives equal results.
    ASSERT_EQ(net->runner->set_ext_flag(*net.get(), 0), kNetOk);
    EXPECT_EQ(run(2), alone);
    // With the flag at 1 the next run keeps the statistics measured for factor 2, although its
    // input is twice as large.
    ASSERT_EQ(net->runner->set_ext_flag(*net.get(), 1), kNetOk);
    const std::vector<float> next = run(4);
    ASSERT_EQ(net->runner->set_ext_flag(*net.get(), 0), kNetOk);
    // Measured afresh, the scale cancels out, so factor 4 gives what factor 2 gave.
    EXPECT_NEAR(run(4)[5], alone[5], 1e-4);
    // With mean m and deviation s kept, (4a - m) / s - (4b - m) / s is 4(a - b) / s, twice the 2(a
    // - b) / s of the first run. The difference removes the unknown mean.
    EXPECT_NEAR(next[5] - next[6], 2 * (alone[5] - alone[6]), 1e-4);
}

// Those that the signal processor computed lie in a record of the caller's, where the model says.
TEST(GpuStatistics, ComeFromTheCallersRecord) {
    // Byte offsets from the start of the record, first of the means, then of the factors. As
    // `data` starts at byte 128, they are `data[128]` and `data[256]`.
    constexpr std::uint32_t kPlaces[] = {256, 384};
    struct Record {
        KelN_SharedRecord head;
        alignas(128) std::uint8_t data[384];
    };
    static_assert(offsetof(Record, data) == 128);
    // Half precision holds these four numbers exactly, so both element types can meet the same
    // narrow tolerance.
    const std::vector<float> means = {0.5f, -2}, factors = {4, 0.25f};
    for (const std::uint32_t type : {kF32, kF16}) {
        NetWriter writer(kRunnerOpenCl);
        const std::uint32_t in = writer.input({{1, 2, 4, 16, 1}}), out = writer.tensor();
        const std::uint32_t layer = writer.layer(Op::InstanceNorm, {&in, 1}, {&out, 1});
        writer.output(out);
        Model model = in_long_form(writer.finish());
        KelN_Net& image = header(model);
        // The element type and the two offsets are written into the layer's environment before a
        // net is made from the model.
        auto* environment = &image.at<std::uint32_t>(image.at<KelN_Layer>(layer).environment);
        environment[77] = type;
        std::copy_n(kPlaces, 2, environment + 189);
        LoadedNet net(model);
        ASSERT_EQ(net.create(), kNetOk);

        std::vector<float> values(128), result(128);
        for (std::size_t i = 0; i < values.size(); ++i) values[i] = noise(i);
        // Returns a copy of `result`, so `measured` survives later runs, and a caller may also
        // drop the copy and read `result` itself.
        const auto run = [&] {
            qubo_set_input_data(net.get(), 0, values.data());
            qubo_set_output_data(net.get(), 0, result.data());
            EXPECT_EQ(qubo_net_run(net.get(), 0), kNetOk);
            return result;
        };
        const std::vector<float> measured = run();

        Record record = {};
        record.head.size = sizeof record;
        for (int i = 0; i < 2; ++i)
            for (int c = 0; c < 2; ++c) {
                const float value = (i == 0 ? means : factors)[c];
                std::uint8_t* const to = record.data - 128 + kPlaces[i];
                if (type == kF32) reinterpret_cast<float*>(to)[c] = value;
                if (type == kF16) reinterpret_cast<Half*>(to)[c] = static_cast<Half>(value);
            }
        const KelN_RunnerOps& runner = *net->runner;
        EXPECT_EQ(runner.sync_shared_record(*net.get()), kNetUnsupported) << "there is none";
        EXPECT_EQ(runner.bind_shared_record(*net.get(), &record, 0), kNetInvalid) << "it says that it has none";
        record.head.holds_statistics = 1;
        // A record of 384 bytes ends where the factors begin; two floats there need 392 and two
        // halves 388.
        record.head.size = kPlaces[1];
        EXPECT_EQ(runner.bind_shared_record(*net.get(), &record, 0), kNetInvalid) << "it is too small";
        record.head.size = sizeof record;
        // Binding does not yet switch the statistics: the next run still measures, and only the
        // synchronisation after it brings in the record's numbers.
        ASSERT_EQ(runner.bind_shared_record(*net.get(), &record, 0), kNetOk);
        EXPECT_EQ(run(), measured) << "nothing was handed over yet";
        ASSERT_EQ(runner.sync_shared_record(*net.get()), kNetOk);
        run();
        // A channel has 64 numbers, so element 70 belongs to channel 1 and becomes (value + 2) *
        // 0.25.
        for (std::size_t i = 0; i < values.size(); ++i)
            EXPECT_NEAR(result[i], (values[i] - means[i / 64]) * factors[i / 64], 1e-6);
        ASSERT_EQ(runner.set_ext_flag(*net.get(), 0), kNetOk); // measures again
        EXPECT_EQ(run(), measured);
    }
}

} // namespace nyxe::engine::testing
