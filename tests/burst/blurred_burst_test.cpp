// Bursts in which the hand moved while the shutter was open: one frame is sharp, the others are not.
#include <gtest/gtest.h>

#include "base/mat.h"
#include "burst/every_merge.h"
#include "raw/frame_selection.h"
#include "raw/sharpness.h"
#include "simulator/lights.h"

namespace nyxe {

namespace {

constexpr int kWidth = 1024;
constexpr int kHeight = 768;
constexpr int kFrames = 6;

sim::SimulatedCapture blurred(const sim::Scene& scene, float gain, float blur, std::uint32_t seed) {
    sim::CaptureSettings settings = sim::burst(kFrames);
    settings.sensor_gain = gain;
    settings.blur = blur;
    settings.shake = 20;
    settings.seed = seed;
    return sim::simulate(scene, settings);
}

int sharpest(const sim::SimulatedCapture& capture) {
    int best = 0;
    for (int i = 1; i < kFrames; ++i)
        if (capture.blur(i) < capture.blur(best)) best = i;
    return best;
}

} // namespace

// There the gradients of a frame are mostly noise, and what the hand moves into the picture changes them by more than
// blur does.
TEST(BlurredBurst, SharpestFrameLeadsInTheDark) {
    for (const sim::Scene& scene : {sim::street_scene(kWidth, kHeight).dimmed(0.25f), sim::dusk_scene(kWidth, kHeight)})
        for (const float gain : {4.0f, 16.0f, 32.0f})
            for (const float blur : {4.0f, 10.0f, 16.0f}) {
                if (gain > 4 && blur < 10) continue; // noise hides it
                SCOPED_TRACE(testing::Message() << "gain " << gain << ", blur " << blur);
                sim::SimulatedCapture capture = blurred(scene, gain, blur, static_cast<std::uint32_t>(gain + blur));
                std::vector<_tag_RAWImage> frames = capture.records();
                EXPECT_EQ(select_frames_1(frames, kFrames, kFrames, faceInfo()), sharpest(capture));
            }
}

TEST(BlurredBurst, ItsSharpnessIsTheSameHoweverOftenItIsMeasured) {
    sim::SimulatedCapture capture = blurred(sim::dusk_scene(kWidth, kHeight), 16, 16, 1);
    std::vector<GreenSamples> greens;
    for (const _tag_RAWImage& frame : capture.records()) greens.push_back(greens_of(frame));
    std::vector<float> first;
    for (int i = 0; i < 10; ++i) {
        std::vector<float> contrasts;
        for (const Sharpness& own : compare_sharpness(greens, {0, 0, kWidth / 2, kHeight / 2}))
            contrasts.push_back(own.contrast);
        if (i == 0) first = contrasts;
        EXPECT_EQ(contrasts, first);
    }
}

// A blurred frame takes away noise, but nothing of what the sharp one shows. What moves leaves no ghost either.
TEST(BlurredBurst, MergesKeepTheSharpFramesDetail) {
    EveryMerge merge;
    sim::Scene scene = sim::street_scene(kWidth, kHeight).dimmed(0.25f);
    scene.movers = {sim::walking_figure(scene), sim::moving_lamp(scene)};
    const sim::SimulatedCapture steady = blurred(scene, 8, 0, 2);
    for (const float blur : {10.0f, 16.0f}) {
        const sim::SimulatedCapture capture = blurred(scene, 8, blur, 2);
        for (const MergeMode mode : {MergeMode::kVanto, MergeMode::kPlexo, MergeMode::kMf, MergeMode::kLumfa}) {
            SCOPED_TRACE(testing::Message() << name_of(mode) << ", blur " << blur);
            const EveryMerge::Merged best = merge(mode, steady, sharpest(capture));
            const EveryMerge::Merged merged = merge(mode, capture, sharpest(capture));
            ASSERT_EQ(merged.result, KEL_NYXE_OK);
            EXPECT_GT(merged.score.detail, (blur > 10 ? 0.9 : 0.93) * best.score.detail);
            EXPECT_GT(merged.score.gain, (blur > 10 ? 0.77 : 0.82) * best.score.gain);
            EXPECT_LT(merged.score.worse, 0.005);
        }
    }
}

// Nothing of what the reference shows there is found in the other frames. The rest is merged as in any steady hand.
TEST(BlurredBurst, PeopleWhoPassAreNoBlur) {
    sim::Scene scene = sim::street_scene(kWidth, kHeight);
    scene.movers = sim::passers_by(scene, 0.3f);
    const sim::SimulatedCapture capture = sim::simulate(scene, sim::burst(kFrames));
    EveryMerge merge;
    for (const MergeMode mode : {MergeMode::kVanto, MergeMode::kMf, MergeMode::kLumfa}) {
        const EveryMerge::Merged merged = merge(mode, capture);
        ASSERT_EQ(merged.result, KEL_NYXE_OK);
        const sim::Picture picture = {view_of<const std::uint16_t>(merged.samples), 0};
        EXPECT_LT(sim::score_lights(picture, capture, 0, &merged.area).rims, 0.14) << name_of(mode);
    }
}

} // namespace nyxe
