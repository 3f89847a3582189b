/*
 * Checks the two layers of box detection, each as a net of one layer, against results worked out
 * by hand. The first test makes prior boxes from picture and map sizes; the second moves such
 * boxes by predicted offsets, drops weak scores and removes overlaps. Both keep a reference to the
 * layer's parameters and change them between runs, so later checks depend on the settings made
 * before them.
 */
#include "engine/layers/statistics.h"
#include "engine/reference.h"

namespace nyxe::engine::testing {
namespace {

using Op = KelN_OpType;

TEST(Detection, PriorBoxes) {
    OneLayer layer(Op::PriorBox);
    layer.input(noise<float>({1, 8, 1, 2})).input(noise<float>({1, 3, 300, 600}));
    auto& p = layer.parameters<KelN_PriorBoxLayer>();
    p.minimum_sizes[0] = 30;
    p.maximum_sizes[0] = 120;
    // A ratio of 1 adds no box of its own, as the square of 30 is already there. The three boxes
    // of a cell are that square, one of side sqrt(30 * 120) = 60, and the one for ratio 4.
    p.aspect_ratios[0] = 1;
    p.aspect_ratios[1] = 4;
    p.minimum_count = p.maximum_count = 1;
    p.aspect_count = 2;
    p.variances[0] = 0.1f;
    p.variance_count = 1;
    p.boxes_per_cell = 3;
    const auto out = layer.run();
    ASSERT_EQ(out.shape, (Shape{1, 2, 24, 1, 1}));
    // Around (150, 150) and (450, 150): squares of 30 and 60, and 60 x 15.
    const std::vector<float> wanted{0.225f, 0.45f, 0.275f, 0.55f, 0.2f, 0.4f, 0.3f, 0.6f, 0.2f, 0.475f, 0.3f, 0.525f,
                                    0.725f, 0.45f, 0.775f, 0.55f, 0.7f, 0.4f, 0.8f, 0.6f, 0.7f, 0.475f, 0.8f, 0.525f};
    for (std::size_t i = 0; i < wanted.size(); ++i) EXPECT_NEAR(out.data[i], wanted[i], 1e-6);
    // The second half of the output holds the variances: the single value given is repeated for
    // all 24 coordinates.
    EXPECT_EQ(std::vector<float>(out.data.begin() + 24, out.data.end()), std::vector<float>(24, 0.1f));
    p.maximum_sizes[0] = 12000; // boxes of 600, twice as high as the picture
    p.clips = 1;
    const auto clipped = layer.run();
    // The large box of the first cell spans -150 to 450 both ways. Divided by 600 and 300 that is
    // -0.25 to 0.75 and -0.5 to 1.5, before clipping to 0 and 1.
    EXPECT_EQ(std::vector<float>(&clipped.data[4], &clipped.data[8]), (std::vector<float>{0, 0, 0.75f, 1}));
    EXPECT_EQ(std::vector<float>(&clipped.data[16], &clipped.data[20]), (std::vector<float>{0.25f, 0, 1, 1}));
    // The sizes and ratios still make three boxes, so a count of 4 contradicts them.
    p.boxes_per_cell = 4;
    EXPECT_EQ(layer.run_code(), kNetInvalid);
}

// Three priors in two batches; class 0 is the background.
TEST(Detection, OverlappingFindsGiveWayToTheBest) {
    const std::vector<float> boxes{0.4f, 0.4f, 0.6f, 0.6f, 0.42f, 0.4f, 0.62f, 0.6f, 0, 0, 0.2f, 0.2f};
    Values<float> priors({1, 2, 12, 1}, boxes);
    priors.data.insert(priors.data.end(), 12, 0.1f);
    Values<float> places({2, 12, 1, 1}, [](std::size_t) { return 0; });
    places.data[8] = 1; // the third box moves right by a tenth of its width
    // Pairs of background and class 1 for each box. In the second batch the best find has 0.5,
    // which does not pass a threshold of 0.5, so the last row of the output stays zero.
    const Values<float> scores({2, 6, 1, 1}, {0.9f, 0.6f, 0.9f, 0.8f, 0.9f, 0.7f, 0.9f, 0.5f, 0.9f, 0.1f, 0.9f, 0.2f});
    OneLayer layer(Op::DetectionOutput);
    layer.input(places).input(scores).input(priors);
    auto& p = layer.parameters<KelN_DetectionOutputLayer>();
    p.classes = 2;
    p.background = 0;
    // The first two boxes share 0.18 * 0.2 = 0.036 of a union of 0.044, about 0.82. That is over
    // 0.5 but under the 0.9 set later.
    p.overlap_threshold = 0.5f;
    p.confidence_threshold = 0.5f;
    p.candidates = 10;
    p.kept = 3;
    const auto out = layer.run();
    const std::vector<float> wanted{0, 1,     0.8f, 0.42f, 0.4f, 0.62f, 0.6f, 0, 1, 0.7f, 0.02f,
                                    0, 0.22f, 0.2f, 0,     0,    0,     0,    0, 0, 0};
    ASSERT_EQ(out.data.size(), wanted.size());
    for (std::size_t i = 0; i < wanted.size(); ++i) EXPECT_NEAR(out.data[i], wanted[i], 1e-6) << i;
    p.overlap_threshold = 0.9f; // now the first box stays as well
    // Rows have seven values, so 16 is the score in the third row.
    EXPECT_FLOAT_EQ(layer.run().data[16], 0.6f);
    p.overlap_threshold = 1;
    EXPECT_EQ(layer.run_code(), kNetInvalid);
}

} // namespace
} // namespace nyxe::engine::testing
