// The darker exposures of simulated captures against the truth: registered, ghosts found, warped in their colours.
#include <algorithm>
#include <cmath>
#include <optional>

#include <gtest/gtest.h>
#include <opencv2/imgproc.hpp>

#include "base/mat.h"
#include "nyxa/align/warp_exposures.h"
#include "nyxa/deghost/ghost_area.h"
#include "raw/lens_shading.h"
#include "raw/raw_scale.h"
#include "simulator/capture.h"

namespace nyxe {

namespace {

constexpr int kWidth = 2048;
constexpr int kHeight = 1536;

// Three exposures as the pipeline aligns them.
struct Bracket {
    sim::SimulatedCapture capture;
    std::vector<_tag_RAWImage> records;
    std::vector<AlignedExposure> exposures;
    cv::Mat ghosts;
    std::vector<cv::Mat> darker; // moved onto the reference
    __tag_rect valid;

    // Runs the whole alignment on a simulated capture, each step on the results of the one before;
    // the tests then only read the fields. Exposures set in the settings are replaced by three
    // that derive from darkest.
    Bracket(const sim::Scene& scene, sim::CaptureSettings settings, float darkest = -4, Method motion = Method::kBest)
        : capture(simulate(scene, with_exposures(settings, darkest))) {
        records = capture.records();
        cv::Mat gains(capture.height, capture.width, CV_16UC1);
        // One gain map, with the white balance of the first record, serves all three frames, so
        // that their ratios of brightness stay those of the exposures.
        lsc_resize(capture.lens_shading(), gains, capture.bayer, records[0].awb_gain);
        for (_tag_RAWImage& frame : records) {
            cv::Mat samples = as_mat(frame);
            ConvertRawToCertainBit(samples, samples, frame.depth, 14);
            // The shift needs the old depth, so frame.depth changes only afterwards. A 10-bit
            // black level of 64 becomes 64 << 4 = 1024 at 14 bits.
            for (std::uint32_t& black : frame.black_level) black <<= 14 - frame.depth;
            frame.depth = 14;
            apply_lsc_digitalgain(frame, gains);
        }
        effect_param tuning;
        tuning.down_scale = 2;
        tuning.ghost_base_thr = 16;
        tuning.lowlow_level = 0.03f;
        exposures = get_warp_matrix(records, tuning, motion);
        ghosts = calc_ghost_area(exposures, tuning, records[2].totalGain).ghosts;
        std::vector<cv::Mat> spares;
        darker = raw_warp(records, exposures, spares);
        valid = covered_by_all(exposures, {0, 0, capture.width, capture.height});
    }

    static sim::CaptureSettings with_exposures(sim::CaptureSettings settings, float darkest) {
        // In stops, darkest first: -4 gives -4, -2 and 0. The last is the reference, which the
        // tests address as index 2.
        settings.exposures = {{darkest}, {darkest / 2}, {0}};
        return settings;
    }

    // The largest error at a corner, in thumbnail pixels; nothing for an exposure that was given up.
    std::optional<double> corner_error(int exposure) const {
        const std::optional<Homography>& found = exposures[static_cast<std::size_t>(exposure)].homography;
        if (!found) return std::nullopt;
        // A thumbnail pixel stands for 4 by 4 samples of the frame, and its centre lies 1.5
        // samples past the first of them: pixel 0 covers samples 0 to 3, and pixel 1 has its
        // centre at 5.5.
        const cv::Matx33d to_frame(4, 0, 1.5, 0, 4, 1.5, 0, 0, 1);
        // Goes out to the frame, through the capture's own homography and back, so that truth and
        // the found matrix both work in thumbnail pixels.
        const cv::Matx33d truth = to_frame.inv() * capture.homography(2, exposure) * to_frame;
        const cv::Matx33d map(found->data());
        double worst = 0;
        const double right = capture.width / 4.0, bottom = capture.height / 4.0;
        for (const cv::Vec3d& corner : {cv::Vec3d(0, 0, 1), {right, 0, 1}, {0, bottom, 1}, {right, bottom, 1}}) {
            const cv::Vec3d a = map * corner;
            const cv::Vec3d b = truth * corner;
            worst = std::max(worst, std::hypot(a[0] / a[2] - b[0] / b[2], a[1] / a[2] - b[1] / b[2]));
        }
        return worst;
    }
};

const std::vector<sim::Scene>& scenes() {
    // Drawn once, at the first call, and shared by the tests; some pick by index, 0 for the street
    // and 1 for the room.
    static const std::vector<sim::Scene> drawn = {sim::street_scene(kWidth, kHeight), sim::room_scene(kWidth, kHeight),
                                                  sim::portrait_scene(kWidth, kHeight)};
    return drawn;
}

} // namespace

TEST(Alignment, ShakenExposuresRegisterOrAreGivenUp) {
    int good = 0, all = 0;
    for (const sim::Scene& scene : scenes()) {
        for (std::uint32_t seed = 1; seed <= 4; ++seed) {
            const Bracket bracket(scene, {.shake = 25, .turn = 1, .seed = seed});
            for (int exposure = 0; exposure < 2; ++exposure) {
                const std::optional<double> error = bracket.corner_error(exposure);
                EXPECT_LT(error.value_or(0), 2) << "exposure " << exposure << ", seed " << seed; // never a wild matrix
                // An exposure that was given up passes the line above as 0 but doesn't count as
                // good, so giving up often fails the test at the end.
                good += error && *error < 1;
                ++all;
            }
        }
    }
    // 3 scenes, 4 seeds and 2 exposures make 24, and 24 * 95 / 100 is 22 in whole numbers, so two
    // may be given up or miss by a pixel or more.
    EXPECT_GE(good, all * 95 / 100) << "of " << all;
}

// Corners tell less, most of all where few are lit.
TEST(Alignment, ThePlainMethodFollowsCorners) {
    int good = 0, all = 0;
    for (const sim::Scene& scene : scenes())
        for (const std::uint32_t seed : {1u, 2u}) {
            const Bracket bracket(scene, {.shake = 15, .turn = 0.5f, .seed = seed}, -4, Method::kPlain);
            for (int exposure = 0; exposure < 2; ++exposure, ++all)
                good += bracket.corner_error(exposure).value_or(100) < 2;
        }
    // Of 12 exposures one may miss; one that was given up counts as 100 pixels off, so as a miss.
    EXPECT_GE(good, all - 1) << "of " << all;

    const sim::Scene night = scenes()[0].dimmed(1e-4f);
    const Bracket dark(night, {.seed = 1}, -4, Method::kPlain);
    // In near darkness the exposure has to be given up: no homography, and horizontal offsets of
    // zero throughout.
    EXPECT_FALSE(dark.exposures[0].homography);
    EXPECT_EQ(cv::countNonZero(dark.exposures[0].offset_x), 0);
}

// A small and noisy frame, of which the hand shakes off a tenth.
TEST(Alignment, FollowsAHandThatGoesFar) {
    for (const sim::Scene& scene : scenes())
        for (const std::uint32_t seed : {6u, 7u}) {
            // The middle is 1048 by 536 samples, and 2.5 thumbnail pixels are 10 samples there.
            // Giving up counts as 100 and fails.
            const Bracket bracket(scene.middle(kWidth - 1000, kHeight - 1000),
                                  {.sensor_gain = 40, .shake = 80, .seed = seed});
            for (int exposure = 0; exposure < 2; ++exposure)
                EXPECT_LT(bracket.corner_error(exposure).value_or(100), 2.5)
                    << "exposure " << exposure << ", seed " << seed;
        }
}

// Or whose lens is focused meanwhile, with a shutter that rolls.
TEST(Alignment, FollowsAHandThatStepsForward) {
    for (const sim::Scene& scene : scenes()) {
        const Bracket bracket(scene, {.rolling = 3, .step = 0.02f});
        for (int exposure = 0; exposure < 2; ++exposure)
            EXPECT_LT(bracket.corner_error(exposure).value_or(100), 1.5) << "exposure " << exposure;
    }
}

// An even sky over an even field: nothing tells how far the camera has turned along the horizon.
TEST(Alignment, NoExposureJumpsAlongAPlainHorizon) {
    sim::Scene scene;
    scene.width = kWidth;
    scene.height = kHeight;
    const cv::Size size(kWidth + 2 * sim::Scene::kMargin, kHeight + 2 * sim::Scene::kMargin);
    const double sky[] = {0.0625, 0.075, 0.1}, field[] = {0.0075, 0.00875, 0.005};
    for (std::size_t i = 0; i < 3; ++i) {
        scene.light[i] = cv::Mat(size, CV_32FC1, sky[i]);
        // All columns are alike before noise is added, so a shift along the horizon leaves no
        // trace in the picture.
        scene.light[i].rowRange(size.height * 3 / 5, size.height) = field[i];
        cv::GaussianBlur(scene.light[i], scene.light[i], {}, 2);
    }
    for (const std::uint32_t seed : {4u, 6u}) {
        sim::CaptureSettings settings;
        settings.seed = seed;
        const Bracket bracket(scene, settings);
        // A false jump sideways would narrow what all exposures cover; at least 1844 of the 2048
        // columns have to remain.
        EXPECT_GT(bracket.valid.right - bracket.valid.left, 0.9 * kWidth) << "seed " << seed;
    }
}

// Those who pass show more than the wall behind them, and all of them walk at one pace.
TEST(Alignment, FollowsTheCameraAndNotTheCrowd) {
    for (const sim::Scene& still : {scenes()[0], scenes()[1]}) {
        sim::Scene scene = still;
        scene.movers = sim::passers_by(scene, 0.3f);
        const Bracket bracket(scene, {.seed = 3});
        for (int exposure = 0; exposure < 2; ++exposure)
            EXPECT_LT(bracket.corner_error(exposure).value_or(100), 1.5) << "exposure " << exposure;
    }
}

// Only what is bright matters: all else comes from the reference in any case.
TEST(Alignment, GhostMaskCoversLampsThatMoveAndNothingElse) {
    for (const sim::Scene& still : scenes()) {
        const Bracket steady(still, {});
        EXPECT_LT(cv::countNonZero(steady.ghosts), 0.01 * static_cast<double>(steady.ghosts.total()));

        sim::Scene scene = still;
        scene.movers = {sim::moving_lamp(scene)};
        const Bracket moving(scene, {});
        cv::Mat truth;
        cv::resize(moving.capture.moving(2, 1), truth, moving.ghosts.size(), 0, 0, cv::INTER_AREA);
        // Both masks are cut at 127, so after the averaging by INTER_AREA a pixel of the truth
        // counts as moving when about half of its area or more does.
        const cv::Mat found = moving.ghosts > 127;
        EXPECT_GT(cv::countNonZero((truth > 127) & found), 0.9 * cv::countNonZero(truth > 127));
        // Without this limit a mask that marks the whole picture would pass.
        EXPECT_LT(cv::countNonZero(found), 0.2 * static_cast<double>(found.total()));
    }
}

TEST(Alignment, GhostMaskLeavesNoiseOut) {
    for (const sim::Scene& still : scenes()) {
        const Bracket noisy(still, {.sensor_gain = 130}, -3);
        EXPECT_LT(cv::countNonZero(noisy.ghosts), 0.1 * static_cast<double>(noisy.ghosts.total()));
    }
}

// A warp by an odd number of samples would swap red and blue.
TEST(Alignment, WarpKeepsEveryColourInItsPlace) {
    for (const int bayer : {ZBP_RGGB, ZBP_GBRG}) {
        const Bracket bracket(scenes()[0], {.bayer = bayer, .shake = 12, .noise = 0});
        const __tag_rect& valid = bracket.valid;
        ASSERT_GT(valid.right - valid.left, kWidth * 9 / 10);
        const View<const std::uint16_t> warped = view_of<const std::uint16_t>(bracket.darker[1]);
        const View<const std::uint16_t> reference = bracket.records[2].view();
        // Compares the sums over one of the four positions in the 2 by 2 Bayer pattern: position 3
        // starts one row down and one column to the right, then steps by 2. With sums, a dark
        // sample weighs little in the ratio.
        const auto ratio = [&](int position, int top, int bottom) {
            double dark = 0, light = 0;
            for (int y = top + position / 2; y < bottom; y += 2)
                for (int x = valid.left + position % 2; x < valid.right; x += 2) {
                    // Clipped reference samples are too dark for their light and would raise the
                    // ratio; the warped sample is left out with them.
                    if (reference.at(x, y) > 12000) continue; // clipped
                    dark += warped.at(x, y);
                    light += reference.at(x, y);
                }
            return dark / light;
        };
        for (int position = 0; position < 4; ++position) {
            SCOPED_TRACE(testing::Message() << "bayer " << bayer << " position " << position);
            // The exposure at index 1 is two stops below the reference, and 2 to the power of -2
            // is 0.25.
            EXPECT_NEAR(ratio(position, valid.top, valid.bottom), 0.25, 0.01);
            // The last four rows hold only two rows for each position, hence the wider tolerance.
            EXPECT_NEAR(ratio(position, valid.bottom - 4, valid.bottom), 0.25, 0.03);
        }
    }
}

} // namespace nyxe
