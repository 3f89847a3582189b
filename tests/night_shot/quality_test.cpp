// What the whole library makes of simulated captures, judged against the truth. The exported functions take the
// pictures.
#include <gtest/gtest.h>

#include "night_shot/shot.h"
#include "simulator/measure.h"

namespace nyxe::tools {
namespace {

class Quality : public testing::Test {
protected:
    void shoot(const sim::Scene& scene, const sim::CaptureSettings& settings = {}) {
        capture_.emplace(sim::simulate(scene, settings));
        Capture frames = *capture_;
        shot_ = shoot_exported(frames);
        ASSERT_EQ(shot_.result, KEL_NYXE_OK);
        ASSERT_EQ(shot_.record.ending, Ending::kFused);
        ASSERT_GE(shot_.record.reference, 2);
    }

    sim::Picture picture() const { return {{shot_.samples.data(), capture_->width, capture_->height}, 0}; }

    sim::PictureScore score() {
        const int reference = shot_.record.reference;
        const _tag_RAWImage single = capture_->records()[static_cast<std::size_t>(reference)];
        return sim::score(picture(), sim::picture(single), capture_->truth(reference), &shot_.rect);
    }

    std::optional<sim::SimulatedCapture> capture_;
    Shot shot_;
};

TEST_F(Quality, LiftsADarkStreetOutOfTheNoise) {
    shoot(sim::street_scene(1024, 768).dimmed(0.5f));
    const sim::PictureScore found = score();
    EXPECT_GT(found.gain, 9);
    EXPECT_GT(found.dark_gain, 11);
    EXPECT_GT(found.detail, 0.8);
    EXPECT_LT(found.worse, 0.06);
}

TEST_F(Quality, ShowsWhatLiesBehindABrightWindow) {
    shoot(sim::room_scene(1024, 768));
    // Seen at the darkest exposure, nothing of the window clips.
    const cv::Mat truth = capture_->truth(shot_.record.reference) / 16;
    const __tag_rect window = {420, 100, 680, 420};
    const _tag_RAWImage darkest = capture_->records()[0];
    EXPECT_GT(sim::score(picture(), sim::picture(darkest), truth, &window).detail, 0.5);
    EXPECT_GT(score().dark_gain, 11);
}

TEST_F(Quality, IsTheSameForEveryFormat) {
    const sim::Scene scene = sim::street_scene(768, 576).dimmed(0.5f);
    shoot(scene);
    const sim::PictureScore usual = score();
    for (int bayer = ZBP_GRBG; bayer <= ZBP_BGGR; ++bayer) {
        sim::CaptureSettings settings;
        settings.bayer = bayer;
        settings.depth = 10 + 2 * (bayer % 3);
        settings.padding = 6 * bayer;
        shoot(scene, settings);
        const sim::PictureScore found = score();
        EXPECT_NEAR(found.gain, usual.gain, 0.5) << "order " << bayer;
        EXPECT_NEAR(found.detail, usual.detail, 0.05) << "order " << bayer;
    }
}

} // namespace
} // namespace nyxe::tools
