// Every merge on dark bursts with little to hold on to: faint texture must survive, and faint movers must not.
#include <array>

#include <gtest/gtest.h>

#include "burst/every_merge.h"

namespace nyxe {

namespace {

constexpr int kWidth = 1024;
constexpr int kHeight = 768;
constexpr int kRoom = 160; // for the hand, around the frame

// Made on first use and then shared by the tests here, so whatever it holds carries over from one
// merge to the next.
EveryMerge& every_merge() {
    static EveryMerge merge;
    return merge;
}

struct Limits {
    MergeMode mode;
    double gain, detail;
};

// light scales the brightness of the scene, while gain and shake go to the capture settings:
// {0.125f, 4, 20} has an eighth of the light of {1, 4, 20} at the same gain.
struct Burst {
    float light, gain, shake;
};

// Simulates one burst and hands the same capture to each merge, so that differences between the
// modes come from the merging alone.
void expect_quality(int width, int height, const Burst& burst, const std::array<Limits, 4>& limits) {
    // The scene is made 160 pixels larger on each side, 1344 x 1088 for a frame of 1024 x 768,
    // which is more than the largest shake of 100 used here.
    const sim::Scene scene = sim::dusk_scene(width + 2 * kRoom, height + 2 * kRoom).middle(width, height);
    sim::CaptureSettings settings = sim::burst(6);
    settings.sensor_gain = burst.gain;
    settings.shake = burst.shake;
    const sim::SimulatedCapture capture = sim::simulate(scene.dimmed(burst.light), settings);
    for (const Limits& limit : limits) {
        SCOPED_TRACE(testing::Message() << name_of(limit.mode) << ", light " << burst.light << ", gain " << burst.gain
                                        << ", shaken by " << burst.shake << " pixels");
        const EveryMerge::Merged merged = every_merge()(limit.mode, capture);
        ASSERT_EQ(merged.result, KEL_NYXE_OK);
        EXPECT_GT(merged.score.gain, limit.gain);
        EXPECT_GT(merged.score.detail, limit.detail);
        EXPECT_LT(merged.score.worse, 0.005);
    }
}

} // namespace

// A hand that shakes this small frame so far turns the camera by much, which stretches the picture.
TEST(DarkBurst, KeepsItsFaintTexture) {
    for (const Burst& burst :
         {Burst{1, 4, 20}, Burst{1, 16, 20}, Burst{1, 16, 100}, Burst{1, 40, 100}, Burst{0.125f, 4, 20}})
        expect_quality(kWidth, kHeight, burst,
                       {{{MergeMode::kVanto, 8.3, 0.865},
                         {MergeMode::kPlexo, 8.5, 0.915},
                         {MergeMode::kMf, 7.5, 0.805},
                         {MergeMode::kLumfa, 7.5, 0.815}}});
}

TEST(DarkBurst, KeepsMoreOfItAtFullSize) {
    // A shake of 100 pixels is a tenth of the small frame's width but only about a fortieth of
    // this one's; the bounds are at least as high as for the small frame.
    expect_quality(4096, 3072, {1, 16, 100},
                   {{{MergeMode::kVanto, 10, 0.94},
                     {MergeMode::kPlexo, 9, 0.94},
                     {MergeMode::kMf, 7.5, 0.85},
                     {MergeMode::kLumfa, 7.5, 0.85}}});
}

TEST(DarkBurst, LosesNothingBesideBrightLights) {
    // A factor above 1 brightens the scene. With the movers gone, samples that get worse cannot be
    // put down to motion.
    sim::Scene scene = sim::street_scene(kWidth, kHeight).dimmed(4);
    scene.movers.clear();
    for (const float gain : {4.0f, 16.0f}) {
        sim::CaptureSettings settings = sim::burst(6);
        settings.sensor_gain = gain;
        const sim::SimulatedCapture capture = sim::simulate(scene, settings);
        for (const MergeMode mode : {MergeMode::kVanto, MergeMode::kPlexo, MergeMode::kMf, MergeMode::kLumfa}) {
            const EveryMerge::Merged merged = every_merge()(mode, capture);
            ASSERT_EQ(merged.result, KEL_NYXE_OK);
            SCOPED_TRACE(testing::Message() << name_of(mode) << ", gain " << gain);
            EXPECT_GT(merged.score.gain, 4);
            EXPECT_LT(merged.score.worse, 0.005);
        }
    }
}

TEST(DarkBurst, MayHaveAsManyFramesAsACaptureHas) {
    const sim::SimulatedCapture capture = sim::simulate(sim::dusk_scene(528, 528), sim::burst(KEL_NYXE_MAX_FRAMES));
    for (const MergeMode mode : {MergeMode::kVanto, MergeMode::kPlexo, MergeMode::kMf, MergeMode::kLumfa}) {
        const EveryMerge::Merged merged = every_merge()(mode, capture);
        ASSERT_EQ(merged.result, KEL_NYXE_OK) << name_of(mode);
        EXPECT_GT(merged.score.gain, 9) << name_of(mode);
    }
}

// Black lies within the noise here.
TEST(DarkBurst, DoesNotBrightenTheShadows) {
    sim::CaptureSettings settings = sim::burst(6);
    settings.sensor_gain = 40;
    settings.white_balance = {1, 1, 1};
    const sim::SimulatedCapture capture = sim::simulate(sim::dusk_scene(kWidth, kHeight).dimmed(1 / 16.0f), settings);
    // The truth is scaled to 14 bits. Noise around black falls below it as well as above; a merge
    // that cut off the lower half would raise the mean, as -10 and 10 would then average 5 instead
    // of 0.
    const double wanted = 16383 * cv::mean(capture.truth(0))[0];
    for (const MergeMode mode : {MergeMode::kVanto, MergeMode::kPlexo, MergeMode::kMf, MergeMode::kLumfa}) {
        const EveryMerge::Merged merged = every_merge()(mode, capture);
        ASSERT_EQ(merged.result, KEL_NYXE_OK);
        EXPECT_NEAR(merged.mean / wanted, 1, 0.05) << name_of(mode);
    }
}

// Someone's shadow takes 30 % of the light and moves on.
TEST(DarkBurst, KeepsAFaintShadowAsDarkAsItIs) {
    constexpr int kLeft = 400, kTop = 250, kSize = 200, kSoft = 24;
    sim::Scene scene = sim::dusk_scene(kWidth, kHeight);
    // Black with an opacity of 0.3 leaves 70 % of the light beneath it.
    const cv::Mat shadow(kSize, kSize, CV_32FC4, cv::Scalar(0, 0, 0, 0.3));
    scene.movers = {{[shadow](float) { return shadow; }, {kLeft, kTop}, {60, 0}}};
    for (const float gain : {4.0f, 16.0f}) {
        sim::CaptureSettings settings = sim::burst(6);
        settings.sensor_gain = gain;
        const sim::SimulatedCapture capture = sim::simulate(scene, settings);
        const cv::Matx33d to_frame = capture.homography(0, 0);
        // The rectangles below are placed by scene coordinates but cut out of the frame's samples,
        // so the first frame must not be stretched against the scene.
        ASSERT_NEAR(to_frame(0, 0), 1, 1e-9);
        // Well inside the shadow, and where it falls in the other frames.
        const cv::Rect inside(kLeft + kSoft, kTop + kSoft, kSize - 2 * kSoft, kSize - 2 * kSoft);
        // Starts at column 644, past the shadow's right edge, which is at 600 in the first frame.
        const cv::Rect beside = inside + cv::Point(kSize + 20, 0);
        const cv::Mat truth = capture.truth(0);
        const double wanted = cv::mean(truth(inside))[0] / cv::mean(truth(beside))[0];
        for (const MergeMode mode : {MergeMode::kPlexo, MergeMode::kMf, MergeMode::kLumfa}) {
            const EveryMerge::Merged merged = every_merge()(mode, capture);
            ASSERT_EQ(merged.result, KEL_NYXE_OK);
            // If half the weight came from frames without the shadow here, 0.7 of the light would
            // become 0.85, and found / wanted about 1.21, far outside the 0.02 allowed.
            const double found = cv::mean(merged.samples(inside))[0] / cv::mean(merged.samples(beside))[0];
            EXPECT_NEAR(found / wanted, 1, 0.02) << name_of(mode) << ", gain " << gain;
        }
    }
}

// A blue card passes before a brown wall that is as bright: only their colour differs.
TEST(DarkBurst, SeesMotionInColourAlone) {
    constexpr int kLeft = 240, kTop = 180, kSize = 120, kSpeed = 24;
    sim::Scene scene = sim::street_scene(640, 528);
    const cv::Rect brown(kLeft - 40, kTop - 140, 400, 300);
    constexpr double kBrown[3] = {0.16, 0.1, 0.04};
    for (std::size_t i = 0; i < 3; ++i)
        scene.light[i](brown + cv::Point(sim::Scene::kMargin, sim::Scene::kMargin)).setTo(kBrown[i]);
    // The wall's first and third values swapped: these colours differ by a factor of four, the
    // second not at all.
    const cv::Mat card(kSize, kSize, CV_32FC4, cv::Scalar(0.04, 0.1, 0.16, 1));
    scene.movers = {{[card](float) { return card; }, {kLeft, kTop}, {kSpeed, 0}}};
    const sim::SimulatedCapture capture = sim::simulate(scene, sim::burst(6));
    for (const MergeMode mode : {MergeMode::kVanto, MergeMode::kPlexo, MergeMode::kMf, MergeMode::kLumfa}) {
        const EveryMerge::Merged merged = every_merge()(mode, capture);
        ASSERT_EQ(merged.result, KEL_NYXE_OK);
        const cv::Mat wall = merged.samples(cv::Rect(kLeft + kSize + 12, kTop - 100, 60, 80));
        // Starts at column 372, just right of the card, which ends at 360 in the first frame and
        // then moves over this part. A merge that misses the motion mixes the card in here, while
        // wall lies above its path and stays uncovered.
        const cv::Mat behind = merged.samples(cv::Rect(kLeft + kSize + 12, kTop + 20, 60, 80)); // in all other frames
        // Each position of the 2 x 2 Bayer cell is summed by itself, as a mean over all colours
        // would hide the card: mixed half and half with the wall, 0.16 and 0.04 both become 0.10,
        // and their sum stays the same.
        for (int position = 0; position < 4; ++position) {
            double sums[2] = {};
            for (int y = position / 2; y < wall.rows; y += 2)
                for (int x = position % 2; x < wall.cols; x += 2) {
                    sums[0] += wall.at<std::uint16_t>(y, x);
                    sums[1] += behind.at<std::uint16_t>(y, x);
                }
            EXPECT_NEAR(sums[1] / sums[0], 1, 0.08) << name_of(mode) << ", position " << position;
        }
    }
}

// On the GPU, a frame that lies beside another by a part of a sample differs from it at every edge, but not next to it.
TEST(DarkBurst, HasNoNoisyRingsAroundLetters) {
    constexpr int kLeft = 120, kTop = 100, kRows = 300, kBars = 5, kBar = 16, kPeriod = 80;
    sim::Scene scene = sim::street_scene(640, 528);
    const cv::Point margin(sim::Scene::kMargin, sim::Scene::kMargin);
    for (cv::Mat& light : scene.light) {
        light(cv::Rect(kLeft, kTop, kBars * kPeriod, kRows) + margin).setTo(0.05);
        for (int bar = 0; bar < kBars; ++bar)
            light(cv::Rect(kLeft + bar * kPeriod, kTop, kBar, kRows) + margin).setTo(2);
    }
    const sim::SimulatedCapture capture = sim::simulate(scene, sim::burst(6));
    // Of the green samples that lie from..to samples to the right of a bar.
    const auto noise = [&](const cv::Mat& samples, int from, int to) {
        // Takes the samples where x + y is odd: with from = 3, row 120 starts at 3 and row 121 at
        // 4.
        std::vector<int> greens;
        for (int bar = 0; bar < kBars; ++bar)
            for (int y = kTop + 20; y < kTop + kRows - 20; ++y)
                for (int x = from + (from + y + 1) % 2; x < to; x += 2)
                    greens.push_back(samples.at<std::uint16_t>(y, kLeft + bar * kPeriod + kBar + x));
        cv::Scalar mean, deviation;
        cv::meanStdDev(greens, mean, deviation);
        return deviation[0];
    };
    const EveryMerge::Merged merged = every_merge()(MergeMode::kPlexo, capture);
    ASSERT_EQ(merged.result, KEL_NYXE_OK);
    // The panel between the bars is flat, so the deviation there is noise. A merge that turned
    // down the other frames near a bar would average less and leave more noise at 3 to 12 samples
    // than at 28 to 40, around the middle of the 64 dark columns.
    EXPECT_LT(noise(merged.samples, 3, 12), 1.1 * noise(merged.samples, 28, 40));
}

} // namespace nyxe
