// Layers as other writers describe them for the GPU: in environments, and in words that the processor does not read.
#include "engine/layers/arrangement.h"
#include "engine/layers/convolution.h"
#include "engine/layers/elementwise.h"
#include "engine/layers/statistics.h"

#include "gpu_operator.h"
#include "long_image.h"

namespace nyxe::engine::testing {
namespace {

using Words = std::initializer_list<std::pair<std::uint32_t, std::uint32_t>>; // place, value

// The layer's image in the long form, with some words of the layer and of its environment set.
std::function<Model(Model)> long_form(Words layer = {}, Words environment = {}) {
    // The words are copied into vectors because an initializer_list does not own its elements, and
    // the returned function is called after they are gone.
    return [layer = std::vector(layer), environment = std::vector(environment)](Model model) {
        // The layer's offset stays good through the conversion, which only appends to the image.
        // Pointers into the image would not.
        const std::uint32_t offset = header(model).element(header(model).middle, 0);
        // Words of the layer are set before the conversion, words of the environment after it,
        // since the conversion makes a new environment record. Places count words, hence the
        // factor 4.
        for (const auto& [place, value] : layer) header(model).at<std::uint32_t>(offset + 4 * place) = value;
        model = in_long_form(std::move(model));
        const std::uint32_t record = header(model).at<KelN_Layer>(offset).environment;
        for (const auto& [place, value] : environment) header(model).at<std::uint32_t>(record + 4 * place) = value;
        return model;
    };
}

// The inputs have 3 channels each and the constant has 2, while the other extents agree. With no
// expected function, the processor's result is the measure.
Case joined(const char* name, std::uint32_t inputs) {
    Case one{name, OneLayer(Op::Concat)};
    for (std::uint32_t i = 0; i < inputs; ++i) one.layer.input(Floats({1, 3, 4, 9}, noise));
    one.layer.constant(Floats({1, 2, 4, 9}, positive));
    // With a single input the flag stays off, although a constant is there to be joined.
    one.layer.parameters<KelN_ConcatLayer>().joins_constant = inputs > 1;
    one.layer.written(long_form());
    return one;
}

// A group's weights stand by input, as those of all single points do.
Case points_in_groups(std::uint32_t inputs, std::uint32_t outputs, std::uint32_t groups, bool turned) {
    // The number of input channels that one output sees: 8 inputs in 2 groups make 4.
    const std::uint32_t each = inputs / groups;
    const Floats plain({outputs, each, 1, 1}, noise);
    // Same numbers as plain, with the two axes exchanged. For 8 inputs, 6 outputs and 2 groups,
    // output 5 and input 2 go from place 5 * 4 + 2 = 22 to place 2 * 6 + 5 = 17.
    Floats stored({each, outputs, 1, 1}, noise);
    for (std::uint32_t o = 0; o < outputs; ++o)
        for (std::uint32_t i = 0; i < each; ++i) stored.data[i * outputs + o] = plain.data[o * each + i];
    // Builds the layer for either order of weights, so that the tested layer and the expected one
    // differ in nothing else.
    const auto layer = [=](const Floats& weights) {
        OneLayer conv(Op::Conv);
        conv.input(Floats({2, inputs, 3, 7}, noise)).constant(weights).constant(Floats({outputs}, positive));
        auto& how = conv.parameters<KelN_ConvLayer>();
        how.kernel_h = how.kernel_w = how.has_bias = 1;
        how.channels = outputs;
        how.groups = groups;
        return conv;
    };
    // The processor computes the expected result from the plain order even if the tested layer has
    // the turned one. The name leaves out the groups, so two cases that differ only in groups
    // would collide, and gtest demands unique names.
    Case one{"conv_k1x1_of_" + std::to_string(inputs) + "_to_" + std::to_string(outputs) + (turned ? "_turned" : ""),
             layer(turned ? stored : plain), [=] { return layer(plain).run(); }};
    one.layer.written(long_form());
    return one;
}

// The last argument is what a place outside the input counts in the expected average. It is 3, the
// layer's pad_value, where the environment word is set, and 0 where it is not.
Case pooled(const char* name, std::uint32_t size_rule, Words environment, float border) {
    constexpr float kBorder = 3;
    Case one{name, OneLayer(Op::Pooling)};
    one.layer.input(Floats({1, 2, 5, 9}, noise));
    auto& pool = one.layer.parameters<KelN_PoolingLayer>();
    pool.method = kAverage;
    pool.kernel_h = pool.kernel_w = 3;
    pool.stride_h = pool.stride_w = 2;
    pool.pad_top = pool.pad_left = pool.pad_bottom = pool.pad_right = 1;
    pool.size_rule = size_rule;
    // The layer keeps this value as the bits of a float in an integer word.
    pool.pad_value = std::bit_cast<std::uint32_t>(kBorder);
    one.layer.written(long_form({}, environment));
    one.expected = [=] {
        // The extents follow from kernel 3, stride 2 and a border of 1 on each side: (5 + 2 - 3) /
        // 2 + 1 = 3 rows and (9 + 2 - 3) / 2 + 1 = 5 columns.
        return made({1, 2, 3, 5}, [=](Index i) {
            float sum = 0;
            // k counts the nine places of the window by rows. The first output's window runs from
            // -1 to 1 both ways, so five of its places lie outside.
            for (int k = 0; k < 9; ++k) {
                const int y = static_cast<int>(i.h) * 2 + k / 3 - 1, x = static_cast<int>(i.w) * 2 + k % 3 - 1;
                const bool inside = y >= 0 && y < 5 && x >= 0 && x < 9;
                sum += inside ? noise((i.c * 5 + y) * 9 + x) : border;
            }
            // The divisor stays 9 at the edges too, so places outside count as elements.
            return sum / 9;
        });
    };
    return one;
}

// Multiplies along the channels at each of the 4 x 9 places. A convolution with a 1x1 kernel and
// the same numbers does just that, so the processor's convolution gives the expected result.
Case along_channels() {
    Case one{"inner_product_axis_c", OneLayer(Op::InnerProduct)};
    auto& product = one.layer.parameters<KelN_InnerProductLayer>();
    product.channels = 5;
    product.height = 4;
    product.width = 9;
    one.layer.input(Floats({2, 7, 4, 9}, noise)).constant(Floats({5, 7}, noise)).constant(Floats({5}, positive));
    one.layer.written(long_form({}, {{76 / 4, 1}}));
    one.expected = [] {
        OneLayer points(Op::Conv);
        points.input(Floats({2, 7, 4, 9}, noise)).constant(Floats({5, 7}, noise)).constant(Floats({5}, positive));
        auto& how = points.parameters<KelN_ConvLayer>();
        how.kernel_h = how.kernel_w = how.has_bias = 1;
        how.channels = 5;
        return points.run();
    };
    return one;
}

// The sizes are constants, and none stand in the layer.
Case boxes(const char* name, const std::vector<float>& largest) {
    const std::vector<float> smallest = {10, 20}, ratios = {1, 2, 0.5f};
    // Each of the two smallest sizes gives one box per ratio, and one more if there are largest
    // sizes: 2 * (3 + 1) = 8 boxes with them, 2 * 3 = 6 without.
    const std::uint32_t each = 2 * (3 + !largest.empty());
    const auto layer = [=] {
        OneLayer result(Op::PriorBox);
        result.input(Floats({1, 1, 3, 5}, noise)).input(Floats({1, 1, 60, 100}, noise));
        auto& how = result.parameters<KelN_PriorBoxLayer>();
        how.boxes_per_cell = each;
        how.variance_count = 4;
        for (float& variance : how.variances) variance = 0.1f;
        return result;
    };
    const auto list = [](const std::vector<float>& values) {
        return Floats({static_cast<std::uint32_t>(values.size())}, values);
    };
    // The expected layer has the same sizes, but in its own fields, where the processor finds
    // them.
    Case one{name, layer(), [=] {
                 OneLayer own = layer();
                 auto& how = own.parameters<KelN_PriorBoxLayer>();
                 const auto put = [](const std::vector<float>& values, float* sizes, std::uint32_t& count) {
                     std::copy(values.begin(), values.end(), sizes);
                     count = static_cast<std::uint32_t>(values.size());
                 };
                 put(smallest, how.minimum_sizes, how.minimum_count);
                 put(largest, how.maximum_sizes, how.maximum_count);
                 put(ratios, how.aspect_ratios, how.aspect_count);
                 return own.run();
             }};
    // An empty list of largest sizes is still added, as a constant of extent 0, so that the ratios
    // remain the third constant.
    one.layer.constant(list(smallest)).constant(list(largest)).constant(list(ratios)).written(long_form());
    return one;
}

// The environment says how many groups the channels form.
Case normalised_groups() {
    Case one{"instance_norm_of_groups", OneLayer(Op::Op115)};
    const Floats input({2, 6, 3, 9}, noise);
    one.layer.input(input).parameters<std::array<std::uint32_t, 21>>()[9] = 1;
    // Word 95 of the environment gets the 2 groups, so six channels form groups of three.
    one.layer.written(long_form({}, {{380 / 4, 2}}));
    one.expected = [=] { // a group is a plane of three times the height
        OneLayer planes(Op::InstanceNorm);
        // The data need no reordering: three planes of 3 x 9 that follow each other are one plane
        // of 9 x 9. Only the shape has to be put back before the comparison.
        Floats result = planes.input(Floats({2, 2, 9, 9}, input.data)).run();
        result.shape = input.shape;
        return result;
    };
    return one;
}

std::vector<Case> layers() {
    Case shuffle{"shuffle_channel", OneLayer(Op::ChannelShuffle)};
    shuffle.layer.input(Floats({2, 12, 3, 9}, noise));
    shuffle.layer.parameters<KelN_ChannelShuffleLayer>().groups = 4;
    // These words are written into the layer's record when the model is converted, on top of what
    // parameters() set.
    shuffle.layer.written(long_form({{8, 1}, {12, 4}}));

    Case slopes{"relu_with_slopes", OneLayer(Op::ReLU), [] {
                    return made({1, 2, 1, 9}, [](Index i) {
                        const float value = noise(i.c * 9 + i.w);
                        // The second channel's slope of -1 turns negative values positive, so a
                        // kernel that uses one slope for both channels is noticed.
                        return value > 0 ? value : value * (i.c == 0 ? 0.5f : -1.0f);
                    });
                }};
    slopes.layer.input(Floats({1, 2, 1, 9}, noise)).constant(Floats({2}, {0.5f, -1})).written(long_form());

    // With 6 groups of one channel each, the turned weights hold the same numbers in the same
    // order; only the shape, {1, 6} against {6, 1}, differs.
    return {joined("concat_of_one_input_and_a_constant", 1),
            joined("concat_with_a_constant", 2),
            points_in_groups(8, 4, 2, true),
            points_in_groups(8, 6, 2, true),
            points_in_groups(8, 6, 2, false),
            points_in_groups(6, 6, 6, true),
            points_in_groups(6, 6, 6, false),
            shuffle,
            slopes,
            normalised_groups(),
            pooled("pooling_with_a_border", 0, {{264 / 4, 1}}, 3),
            pooled("pooling_with_a_border_by_pad_mode", 1, {{264 / 4, 1}}, 3),
            pooled("pooling_without_its_border", 0, {}, 0),
            along_channels(),
            boxes("priorbox", {15, 40}),
            boxes("priorbox_without_largest_sizes", {})};
}

INSTANTIATE_TEST_SUITE_P(LongForm, GpuOperator, ::testing::ValuesIn(layers()), name_of);

// On the short form, too.
Case plain_concat() {
    // Takes the joined case and drops its conversion, so the image stays as this engine's writer
    // makes it.
    Case one = joined("concat", 1);
    one.layer.written(nullptr);
    return one;
}
INSTANTIATE_TEST_SUITE_P(ShortForm, GpuOperator, ::testing::Values(plain_concat()), name_of);

} // namespace
} // namespace nyxe::engine::testing
