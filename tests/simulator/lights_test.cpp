/*
 * Checks how lights in a picture are scored, by feeding the score pictures made from the
 * simulator's own truth, so that the right answer is known beforehand. The fixture simulates one
 * frame without shake; shown() turns its truth into samples through a given curve, and score_of()
 * judges them against the same capture. The fixture's tests then spoil the picture and expect the
 * matching figure to react. The last test compares the brightness of two captures and needs no
 * fixture.
 */
#include "simulator/lights.h"

#include <algorithm>
#include <cmath>

#include <gtest/gtest.h>
#include <opencv2/imgproc.hpp>

#include "base/mat.h"
#include "simulator/steady.h"

namespace nyxe::sim {
namespace {

constexpr int kWhite = 16383;

CaptureSettings steady_hand() {
    CaptureSettings settings = burst(1);
    settings.shake = 0;
    return settings;
}

// The street as a perfect camera shows it, with one tone for all.
class Lights : public testing::Test {
protected:
    Lights() : capture_(simulate(street_scene(768, 576), steady_hand())), truth_(capture_.truth(0)) {}

    template <class Curve> cv::Mat shown(Curve&& curve) const {
        cv::Mat samples(truth_.size(), CV_16UC1);
        samples.forEach<std::uint16_t>([&](std::uint16_t& sample, const int* at) {
            // Light is cut at 1 before it is scaled: light 0.5 at gain 3 gives 1.5, which is
            // stored as 16383.
            sample = cv::saturate_cast<std::uint16_t>(kWhite * std::min(1.0f, curve(truth_.at<float>(at[0], at[1]))));
        });
        return samples;
    }
    LightScore score_of(const cv::Mat& samples) const {
        return score_lights({view_of<const std::uint16_t>(samples), 0}, capture_, 0);
    }

    // Must stay declared before truth_, whose initialiser reads it.
    SimulatedCapture capture_;
    cv::Mat truth_;
};

TEST_F(Lights, AreJudgedWhateverTheTone) {
    for (const float gain : {0.5f, 1.0f, 3.0f}) {
        const LightScore found = score_of(shown([&](float light) { return gain * light; }));
        EXPECT_EQ(found.ghosts, 0) << gain;
        EXPECT_GT(found.least, 0.99) << gain;
        // The lift is in stops: gain 0.5 should give -1 and gain 3 about 1.58.
        EXPECT_NEAR(found.lift, std::log2(gain), 0.05);
    }
    // What outshines white is darker than what doesn't.
    const LightScore turned = score_of(shown([](float light) { return light > 1.2f ? 0.4f : light; }));
    EXPECT_LT(turned.least, 0.7);
    EXPECT_EQ(turned.dull, 0);
}

TEST_F(Lights, HaveNoDoubles) {
    cv::Mat samples = shown([](float light) { return 2 * light; });
    cv::Mat glow; // the darkest place has no lamp
    // The mean over 61 x 61 samples finds a place with dark surroundings, not a single dark
    // sample.
    cv::blur(truth_, glow, {61, 61});
    cv::Point lamp;
    cv::minMaxLoc(glow(cv::Rect(60, 60, 640, 440)), nullptr, nullptr, &lamp);
    // minMaxLoc counts from the corner of the cut-out, so its offset is added back.
    lamp += cv::Point(60, 60);
    cv::circle(samples, lamp, 10, kWhite, cv::FILLED);
    const LightScore found = score_of(samples);
    // A disc of radius 10 covers about 314 samples, some 7.1e-4 of the picture.
    EXPECT_NEAR(found.ghosts, 314.0 / (768 * 576), 3e-4); // less its rim
    EXPECT_LT(cv::norm(found.worst - lamp), 6);
}

// As a picture shows lights whose greens have gone separate ways.
TEST_F(Lights, HaveNoGrid) {
    cv::Mat samples = shown([](float light) { return light / 8; });
    EXPECT_EQ(score_of(samples).dotted, 0);
    for (int y = 0; y < samples.rows; y += 2)
        for (int x = 1; x < samples.cols; x += 2) samples.at<std::uint16_t>(y, x) /= 2; // the upper green of RGGB
    EXPECT_GT(score_of(samples).dotted, 0.95);
}

TEST(Brighter, ComparesOnlyWhatStandsStill) {
    Scene scene = street_scene(768, 576);
    scene.movers.clear();
    const SimulatedCapture still = simulate(scene, steady_hand());
    scene.movers = passers_by(scene, 0.3f);
    const SimulatedCapture crowd = simulate(scene, steady_hand());
    const auto shown = [](const SimulatedCapture& capture, double gain) {
        cv::Mat samples;
        // Light 1 becomes about 4096, which leaves room for light up to 4 below white.
        capture.truth(0).convertTo(samples, CV_16UC1, gain * kWhite / 4);
        return Brightness({view_of<const std::uint16_t>(samples), 0}, capture.truth(0));
    };
    EXPECT_NEAR(brighter(shown(crowd, 1), shown(still, 1)), 0, 0.01);
    EXPECT_NEAR(brighter(shown(crowd, 0.8), shown(still, 1)), -0.2, 0.01);

    Brightness lifted = shown(still, 1);
    // The comparison yields 255 where it holds, so the factor is 2 for light below 0.03 and 1
    // elsewhere.
    cv::multiply(lifted.shown, 1 + (lifted.real < 0.03) / 255, lifted.shown, 1, CV_32F);
    EXPECT_NEAR(brighter(lifted, shown(still, 1), 0, 0.1), 1, 0.01);
    EXPECT_NEAR(brighter(lifted, shown(still, 1), 0.9, 1), 0, 0.01);
    EXPECT_TRUE(std::isnan(brighter(lifted, Brightness())));
}

} // namespace
} // namespace nyxe::sim
