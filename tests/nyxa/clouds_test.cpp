#include "nyxa/denoise/clouds.h"

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

#include <gtest/gtest.h>

#include "nyxa/denoised_frame.h"

namespace nyxe {

namespace {

using Frame = DenoisedFrame;
constexpr int kWidth = Frame::kWidth, kHeight = Frame::kHeight;
constexpr int kWall = 400;
constexpr std::uint16_t kBlackLevel = 1000; // of merged frames
constexpr int kEdge = 250;                  // another wall begins here, within an area

// Two walls under a gentle wave: clouds, if noise is far stronger, or else a texture. Values by channel.
struct Walls {
    std::array<float, 4> wave;
    float noise;
    std::array<float, 4> second; // the wall on the right
    int bayer = ZBP_RGGB;
};

// What is left of a channel's wave, as a share.
double left_of_wave(const Walls& walls, BayerChannel channel) {
    Frame noisy{.bayer = walls.bayer}, denoised = noisy;
    std::mt19937 random(5);
    std::normal_distribution<float> spread(0, walls.noise);
    const std::array<int, 4> channels = bayer_channels(walls.bayer);
    const auto channel_at = [&](int x, int y) {
        return static_cast<std::size_t>(channels[static_cast<std::size_t>(y % 2 * 2 + x % 2)]);
    };
    const auto wave = [](int x, int y) { return static_cast<float>(std::sin(x / 12.0) * std::cos(y / 12.0)); };
    const auto wall = [&](int x, int y) { return x < kEdge ? kWall : walls.second[channel_at(x, y)]; };
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x) {
            const float cloud = walls.wave[channel_at(x, y)] * wave(x, y);
            denoised.record().view().at(x, y) = static_cast<std::uint16_t>(wall(x, y) + cloud + 0.5f);
            noisy.record().view().at(x, y) = static_cast<std::uint16_t>(std::max(wall(x, y) + spread(random), 0.0f));
        }
    dissolve_clouds(noisy.record(), denoised.record(), 0);
    double product = 0, power = 0;
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x) {
            const float off = denoised.record().view().at(x, y) - wall(x, y);
            EXPECT_LT(std::abs(off), 24 + 0.005f * wall(x, y)) << "at " << x << ", " << y;
            if (channel_at(x, y) != static_cast<std::size_t>(channel)) continue;
            product += wave(x, y) * off;
            power += wave(x, y) * wave(x, y);
        }
    return product / power / walls.wave[static_cast<std::size_t>(channel)];
}

// How far off the mean of a colour is afterwards, as a share, where the denoiser made it `error` times as bright.
// The merged frame lies `too_low`, and it is known that it may.
double off_mean(float light, float noise, BayerChannel channel, float error, float too_low = 0) {
    Frame noisy, denoised;
    std::mt19937 random(7);
    std::normal_distribution<float> spread(light - too_low, noise);
    const auto has_channel = [&](int x, int y) { return y % 2 * 2 + x % 2 == bayer_positions(ZBP_RGGB)[channel]; };
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x) {
            noisy.record().view().at(x, y) =
                static_cast<std::uint16_t>(std::max(kBlackLevel + spread(random) + 0.5f, 0.0f));
            denoised.record().view().at(x, y) =
                static_cast<std::uint16_t>((has_channel(x, y) ? error : 1) * light + 0.5f);
        }
    _tag_RAWImage merged = noisy.record();
    std::ranges::fill(merged.black_level, kBlackLevel);
    dissolve_clouds(merged, denoised.record(), too_low);
    double sum = 0;
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x)
            if (has_channel(x, y)) sum += denoised.record().view().at(x, y);
    return sum / (kWidth * kHeight / 4.0) / light - 1;
}

} // namespace

// Merged frames tell it, since their noise goes on below black.
TEST(Clouds, ShadowsHaveTheColourThatTheirNoiseLiesAbout) {
    for (const BayerChannel channel : {kRed, kBlue})
        for (const float error : {0.85f, 1.0f, 1.15f})
            EXPECT_NEAR(off_mean(100, 150, channel, error), 0, 0.04) << channel << ", " << error;
    EXPECT_NEAR(off_mean(1000, 50, kRed, 1.05f), 0.05, 0.005) << "what noise doesn't bring to black stays";
    EXPECT_NEAR(off_mean(20, 150, kRed, 1, 30), 0, 0.1) << "what may be the error of black stays";
}

TEST(Clouds, OfLightDissolveInTheNoiseAndEdgesStay) {
    constexpr std::array<float, 4> kLight = {8, 8, 8, 8};
    EXPECT_LT(left_of_wave({kLight, 80, {800, 800, 800, 800}}, kGreenOnRed), 0.5);
    EXPECT_GT(left_of_wave({kLight, 8, {800, 800, 800, 800}}, kGreenOnRed), 0.9) << "a faint texture";
    EXPECT_LT(left_of_wave({kLight, 80, {16000, 16000, 16000, 16000}}, kGreenOnRed), 0.5) << "beside a window";
}

TEST(Clouds, OfColourDissolveInTheNoiseAndColouredThingsStay) {
    constexpr std::array<float, 4> kRedder = {600, 400, 400, 400};
    for (int bayer = ZBP_RGGB; bayer <= ZBP_BGGR; ++bayer) {
        SCOPED_TRACE(bayer);
        EXPECT_LT(left_of_wave({{8, 0, 0, -8}, 80, kRedder, bayer}, kRed), 0.4);
        EXPECT_LT(left_of_wave({{8, 0, 0, -8}, 80, kRedder, bayer}, kBlue), 0.4);
    }
    EXPECT_GT(left_of_wave({{8, 0, 0, -8}, 8, kRedder}, kRed), 0.8) << "a faint pattern";
}

} // namespace nyxe
