// Bursts in which the hand moved while the shutter was open: one frame is sharp, the others are not.
#include <gtest/gtest.h>

#include "raw/frame_selection.h"
#include "simulator/capture.h"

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
            for (const float blur : {10.0f, 16.0f}) {
                SCOPED_TRACE(testing::Message() << "gain " << gain << ", blur " << blur);
                sim::SimulatedCapture capture = blurred(scene, gain, blur, static_cast<std::uint32_t>(gain + blur));
                std::vector<_tag_RAWImage> frames = capture.records();
                EXPECT_EQ(select_frames_1(frames, kFrames, kFrames, faceInfo()), sharpest(capture));
            }
}

} // namespace nyxe
