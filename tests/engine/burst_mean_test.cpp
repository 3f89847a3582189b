// A convolution of three dimensions on what a camera takes.
#include <gtest/gtest.h>

#include <cmath>

#include "base/mat.h"
#include "engine/layers/convolution.h"
#include "engine/one_layer.h"
#include "simulator/capture.h"

namespace nyxe::engine::testing {
namespace {

// One colour of five frames from a steady camera, black at 0.
Values<float> shoot(float noise) {
    constexpr std::uint32_t kSide = 256;
    sim::CaptureSettings settings = sim::burst(5);
    // Without motion the frames differ in their noise alone, and a mean over them does not blur
    // the scene.
    settings.shake = settings.turn = 0;
    settings.noise = noise;
    sim::SimulatedCapture capture(sim::room_scene(2 * kSide, 2 * kSide), settings);
    // The last length is the depth: the five frames are written one after another and become the
    // layers of one volume.
    Values<float> result({1, 1, kSide, kSide, 5}, [](std::size_t) { return 0; });
    auto next = result.data.begin();
    for (const _tag_RAWImage& frame : capture.records()) {
        const cv::Mat samples = as_mat(frame);
        // A step of two in both directions stays on one colour of the Bayer pattern, so 512 x 512
        // samples yield 256 x 256.
        for (std::uint32_t i = 0; i < kSide * kSide; ++i)
            *next++ = samples.at<std::uint16_t>(int(i / kSide * 2), int(i % kSide * 2));
    }
    return result;
}

double deviation(const Values<float>& one, const Values<float>& other) {
    double sum = 0;
    for (std::size_t i = 0; i < one.data.size(); ++i) sum += std::pow(one.data[i] - other.data[i], 2);
    return std::sqrt(sum / double(one.data.size()));
}

// The mean of 27 samples has a deviation smaller by the root of that.
TEST(Convolution3D, TakesTheNoiseOfABurst) {
    const auto mean = [](const Values<float>& frames) {
        TensorForm solid;
        solid.layout = kPlanar5D;
        OneLayer layer(KelN_OpType::Conv3D, {solid});
        auto& conv = layer.parameters<KelN_Conv3DLayer>();
        conv.channels = 1;
        conv.kernel_d = conv.kernel_h = conv.kernel_w = 3;
        conv.stride_d = conv.dilation_d = 1;
        // 27 weights of 1/27 add up to one, so the brightness is kept.
        return layer.input(frames, solid).constant(Values<float>({27}, [](std::size_t) { return 1 / 27.f; })).run();
    };
    const Values<float> noisy = shoot(1), clean = shoot(0);
    const double before = deviation(noisy, clean);
    // Without real noise the ratio below would mean nothing.
    EXPECT_GT(before, 10);
    // Both volumes pass through the same linear filter, so the scene cancels out in the difference
    // and the noise remains. The ratio should be about 5.2.
    EXPECT_NEAR(before / deviation(mean(noisy), mean(clean)), std::sqrt(27.), 0.3);
}

} // namespace
} // namespace nyxe::engine::testing
