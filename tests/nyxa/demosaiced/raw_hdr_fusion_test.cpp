/*
 * Checks the fusion of four exposures from the bottom up: the preference table, the weights that
 * calc_fusion_mask draws from brightness and masks, and the fused planes of a scene with a lamp.
 * That scene is drawn in floats, and expose turns it into 14-bit frames, darkest first, each split
 * into luma and ratio. The last test stands apart: it checks how many stops choose_scale_ev picks
 * for a thumbnail.
 */
#include "nyxa/demosaiced/raw_hdr_fusion.h"

#include <cmath>

#include <gtest/gtest.h>

#include "nyxa/blend/exposure_weights.h"
#include "nyxa/demosaiced/synthetic_exposure.h"

namespace nyxe {
namespace {

constexpr int kWhite = 16383;
const cv::Size kSize(256, 192);

cv::Mat mask_of(int value) { return cv::Mat(kSize, CV_8UC1, cv::Scalar(value)); }

// Exposures of a gray scene (CV_32FC1, 1 = white of the reference), up to four stops below the reference.
std::vector<LumaRatio> expose(const cv::Mat& scene) {
    std::vector<LumaRatio> exposures;
    for (const float stops : {-4.0f, -2.0f, 0.0f, 1.0f}) {
        cv::Mat frame;
        // Clipping at 1 imitates a full sensor. A lamp of 20 is white even four stops down, as 20
        // / 16 = 1.25, while a wall of 0.1 gives about 102 there.
        cv::Mat(cv::min(scene * std::exp2(stops), 1.0) * kWhite).convertTo(frame, CV_16U);
        exposures.push_back(bayerCvtYRatio(frame, 0));
    }
    return exposures;
}

int at(const cv::Mat& plane, int x, int y) { return plane.at<std::int16_t>(y, x); }

} // namespace

TEST(Preference, IsABellThatMayBeFlatOnOneSide) {
    for (const auto shape : {Preference::kBell, Preference::kFlatAbove, Preference::kFlatBelow}) {
        const std::vector<float> table = build_gaussian_lut({100, shape, 32}, 8);
        EXPECT_EQ(table[100], 1);
        // Both 68 and 132 lie one width of 32 from the centre at 100, where a bell has fallen to
        // exp(-0.5), about 0.61. A flat side stays at 1.
        EXPECT_NEAR(table[68], shape == Preference::kFlatBelow ? 1 : std::exp(-0.5f), 1e-6);
        EXPECT_NEAR(table[132], shape == Preference::kFlatAbove ? 1 : std::exp(-0.5f), 1e-6);
    }
}

TEST(FusionWeights, FollowBrightnessMotionAndPeople) {
    const double half = std::exp(-0.5); // one width beside the centre
    struct Case {
        std::array<int, 4> levels; // 8-bit, of each exposure
        // Values of the 8-bit masks. At 255, ghost removes the first two exposures, bright_ghost
        // only the first, and person all but the third. A person of 128 changes nothing yet.
        int ghost, bright_ghost, person;
        std::array<double, 4> weights;
        int first_centre = 160;
    };
    // The expected weights follow from centres of 160, 154, 148 and 128 with widths of 48, 32, 32
    // and 32. A first level of 112 is 48 below its centre and so gets half, as does 130 when the
    // centre is 178. In the case with 107, that is 255 - 148, and 2048 is 2 * 32 * 32.
    const Case cases[] = {
        {{160, 154, 148, 128}, 0, 0, 0, {1, 1, 1, 1}},
        {{255, 154, 148, 0}, 0, 0, 0, {1, 1, 1, 1}}, // the outer ones have no rival beyond their centres
        {{112, 122, 180, 160}, 0, 0, 0, {half, half, half, half}},
        {{112, 154, 148, 128}, 0, 0, 0, {half, 1, 1, 1}},
        {{160, 186, 148, 128}, 0, 0, 0, {1, half, 1, 1}},
        {{160, 154, 116, 128}, 0, 0, 0, {1, 1, half, 1}},
        {{160, 154, 148, 160}, 0, 0, 0, {1, 1, 1, half}},
        {{130, 154, 148, 128}, 0, 0, 0, {half, 1, 1, 1}, 178},
        {{160, 154, 148, 128}, 255, 0, 0, {0, 0, 1, 1}},
        {{160, 154, 148, 128}, 0, 255, 0, {0, 1, 1, 1}},
        {{160, 154, 148, 128}, 0, 0, 255, {0, 0, 1, 0}},
        {{160, 154, 148, 128}, 0, 0, 128, {1, 1, 1, 1}},
        {{0, 0, 255, 255}, 255, 0, 0, {0, 0, std::exp(-107.0 * 107 / 2048), std::exp(-127.0 * 127 / 2048)}},
        {{0, 0, 0, 0}, 0, 0, 255, {0, 0, 1, 0}}, // nothing is any good: the reference
    };
    for (const Case& expected : cases) {
        std::vector<cv::Mat> lumas;
        for (const int level : expected.levels) lumas.emplace_back(kSize, CV_16SC1, cv::Scalar(level * 64));
        FusionSettings settings = {mask_of(expected.ghost), mask_of(expected.bright_ghost), mask_of(expected.person),
                                   true};
        settings.mid_values[0] = expected.first_centre;
        const std::vector<cv::Mat> weights = calc_fusion_mask(lumas, settings);
        double sum = 0;
        for (const double weight : expected.weights) sum += weight;
        // Weights are scaled to add up to white, so the cases need only give proportions: half, 1,
        // 1, 1 becomes about 2755, 4543, 4543, 4543.
        for (std::size_t k = 0; k < weights.size(); ++k)
            EXPECT_NEAR(at(weights[k], 100, 100), kWhite * expected.weights[k] / sum, 2)
                << k << " of case " << &expected - cases;
    }
}

// A lamp stays white and single whether or not the darker exposures show it in its place.
TEST(RawHDRFusion, KeepsLampsWhite) {
    const cv::Mat wall(kSize, CV_32FC1, cv::Scalar(0.1));
    cv::Mat scene = wall.clone(), elsewhere = wall.clone();
    scene(cv::Rect(100, 80, 24, 24)).setTo(20);
    elsewhere(cv::Rect(180, 80, 24, 24)).setTo(20);
    for (const bool moved : {false, true}) {
        std::vector<LumaRatio> exposures = expose(scene);
        cv::Mat ghosts = mask_of(0);
        if (moved) {
            // The two darkest exposures now show the lamp 80 columns further right. The ghost mask
            // spans columns 80 to 223 and so covers both places, 100 to 123 and 180 to 203.
            const std::vector<LumaRatio> others = expose(elsewhere);
            std::copy_n(others.begin(), 2, exposures.begin());
            ghosts(cv::Rect(80, 60, 144, 64)).setTo(255);
        }
        FusionSettings settings = {ghosts, mask_of(0)};
        settings.centre = 128;
        const LumaRatio fused = RawHDRFusion_1(exposures, settings);
        EXPECT_GT(at(fused.luma, 112, 92), 0.97 * kWhite) << moved;
        EXPECT_NEAR(at(fused.ratio, 112, 92), 16384, 200) << moved;
        // This point lies inside the displaced lamp. It must look like the bare wall at (20, 20),
        // or the picture would show a second lamp.
        EXPECT_NEAR(at(fused.luma, 192, 92), at(fused.luma, 20, 20), 0.1 * kWhite) << moved;
    }
}

TEST(SyntheticExposure, OpensShadowsAsFarAsThereIsLight) {
    struct Case {
        double dark, middle; // shares of the picture; the rest is bright
        float gain;
        std::uint32_t lux;
        bool faces;
        int bright_ness;
        double stops;
    };
    // Faces raise the 0.7 stops of the first case to 1.1, and a bright_ness of -50 takes them all
    // away. In an all-dark picture a gain of 120 gives 1.2 stops at either lux, but 173 leaves
    // only 0.1.
    for (const Case& expected : {Case{0.2, 0.4, 120, 400, false, 0, 0.7}, Case{0.2, 0.4, 120, 400, true, 0, 1.1},
                                 Case{0, 0.4, 120, 400, false, 0, 0.6}, // lit well enough
                                 Case{0.2, 0.4, 120, 400, false, -50, 0}, Case{1, 0, 120, 400, false, 0, 1.2},
                                 Case{1, 0, 129, 520, false, 0, 0.5}, Case{1, 0, 120, 520, false, 0, 1.2},
                                 Case{1, 0, 173, 400, false, 0, 0.1}, Case{1, 0, 173, 400, false, -100, 0.1}}) {
        cv::Mat thumbnail(10, 10, CV_8UC1, cv::Scalar(220));
        // The thumbnail has ten rows, so shares must be whole tenths: 0.2 and 0.4 make two rows of
        // 20, four of 120 and four of 220.
        const int dark = static_cast<int>(10 * expected.dark), middle = static_cast<int>(10 * expected.middle);
        thumbnail.rowRange(dark, dark + middle).setTo(120);
        thumbnail.rowRange(0, dark).setTo(20);
        EXPECT_NEAR(choose_scale_ev(thumbnail, expected.gain, expected.lux, expected.faces, expected.bright_ness),
                    expected.stops, 0.009)
            << expected.gain << ' ' << expected.lux << ' ' << expected.dark;
    }
}

} // namespace nyxe
