/*
 * Synthetic raw mosaics with known light are run through calm_colours, which gets a noisy record
 * and a less noisy one of the same scene and leaves its result in the second. The tests then
 * compare that second frame with the light it was drawn from, or with a copy taken before the
 * call. Random noise starts from fixed seeds, so the error limits are met or missed alike on every
 * run. Two tests give the second frame no noise at all, so that whatever differs afterwards comes
 * from calm_colours itself.
 */
#include "nyxa/denoise/colour_noise.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <random>
#include <vector>

#include <gtest/gtest.h>

#include "nyxa/denoised_frame.h"

namespace nyxe {

namespace {

using Frame = DenoisedFrame;
constexpr int kWidth = Frame::kWidth, kHeight = Frame::kHeight;
constexpr int kSign = 242; // a red sign begins here, within an area

// A gray wall with stripes in its brightness, and a sign that is five times as red.
float light(int x, int channel) {
    // Stripes are four columns wide, so brightness repeats every eight columns around a mean of
    // 500. Column 242 is even and starts a new cell, yet it lies in the middle of the stripe from
    // 240 to 243.
    const float wall = x / 4 % 2 == 0 ? 400.0f : 600.0f;
    return channel == kRed && x >= kSign ? 5 * wall : wall;
}

// The seed is fixed, so calls that differ in noise alone start from the same random sequence.
Frame draw(int bayer, float noise) {
    Frame frame{.bayer = bayer};
    std::mt19937 random(3);
    std::normal_distribution<float> spread(0, noise);
    constexpr float kBalance[4] = {2, 1, 1, 1.6f}; // has been applied, to the noise as well
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x) {
            // The four channels of a cell are listed row by row: x = 5, y = 2 gives entry 0 * 2 +
            // 1 = 1.
            const int channel = bayer_channels(bayer)[static_cast<std::size_t>(y % 2 * 2 + x % 2)];
            // Adding 0.5 makes the truncating cast round. Even the strongest noise drawn here, 2 *
            // 40, leaves the darkest wall of 400 five deviations above zero.
            frame.record().view().at(x, y) =
                static_cast<std::uint16_t>(light(x, channel) + kBalance[channel] * spread(random) + 0.5f);
        }
    return frame;
}

// The deviation is taken around zero error and not around the mean, so a constant shift of a
// colour raises it as well.
struct Error {
    double mean, deviation;
};

// Of one colour, between two columns.
Error error_of(Frame& frame, int channel, int left, int right) {
    // The count is a divisor, so the range must hold a sample of the channel; two neighbouring
    // columns are enough to meet all four positions of a cell.
    double sum = 0, squares = 0, count = 0;
    for (int y = 0; y < kHeight; ++y)
        for (int x = left; x < right; ++x) {
            if (bayer_channels(frame.bayer)[static_cast<std::size_t>(y % 2 * 2 + x % 2)] != channel) continue;
            const double error = frame.record().view().at(x, y) - light(x, channel);
            sum += error;
            squares += error * error;
            ++count;
        }
    return {sum / count, std::sqrt(squares / count)};
}

} // namespace

TEST(ColourNoise, LeavesGrainInBrightnessAloneAndColouredThingsInTheirPlaces) {
    for (int bayer = ZBP_RGGB; bayer <= ZBP_BGGR; ++bayer) {
        SCOPED_TRACE(bayer);
        Frame noisy = draw(bayer, 40), denoised = draw(bayer, 10);
        // The call changes the denoised frame in place, so the state to compare with has to be
        // copied first.
        Frame before = denoised;
        calm_colours(noisy.record(), denoised.record());
        // The last 16 columns before the sign are left out here, because the next check looks at
        // them by their mean.
        for (const int channel : {kRed, kBlue})
            EXPECT_LT(error_of(denoised, channel, 0, kSign - 16).deviation,
                      0.8 * error_of(before, channel, 0, kSign - 16).deviation);
        // Red that leaked over the edge would raise the mean on the left and lower it on the
        // right. The step there is 1600 to 2400, so a shift of 4 is a tiny part of it.
        for (const auto& [left, right] : {std::pair{kSign - 16, kSign}, {kSign, kSign + 16}})
            EXPECT_NEAR(error_of(denoised, kRed, left, right).mean, 0, 4);
        // Green is compared exactly: its error may not change at all, over the full width.
        for (const int channel : {kGreenOnRed, kGreenOnBlue})
            EXPECT_EQ(error_of(denoised, channel, 0, kWidth).deviation, error_of(before, channel, 0, kWidth).deviation);
    }
}

// What green shows, red and blue show in the colour of the place; and where green shows but noise, they take over none.
TEST(ColourNoise, StructureHasTheColourOfItsPlace) {
    // Depth 0 leaves green with nothing but noise; depth 40 gives it stripes of 840 and 760.
    for (const int depth : {0, 40}) {
        SCOPED_TRACE(depth);
        constexpr float kLeaf[4] = {0.5f, 1, 1, 0.25f};
        Frame truth{.bayer = ZBP_RGGB}, noisy = truth, denoised = truth;
        std::mt19937 random(3);
        std::normal_distribution<float> spread(0, 10);
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; ++x) {
                const int channel = bayer_channels(ZBP_RGGB)[static_cast<std::size_t>(y % 2 * 2 + x % 2)];
                const int stripe = x / 4 % 2 == 0 ? depth : -depth;
                const float leaf = kLeaf[channel] * static_cast<float>(800 + stripe);
                truth.record().view().at(x, y) = static_cast<std::uint16_t>(leaf);
                // The two frames take separate draws, so their noise is independent, with
                // deviations of 10 here and 40 in the noisy one.
                denoised.record().view().at(x, y) = static_cast<std::uint16_t>(leaf + spread(random) + 0.5f);
                noisy.record().view().at(x, y) = static_cast<std::uint16_t>(leaf + 4 * spread(random) + 0.5f);
            }
        calm_colours(noisy.record(), denoised.record());
        double squares = 0;
        for (int y = 0; y < kHeight; y += 2)
            for (int x = 0; x < kWidth; x += 2)
                for (const int i : {0, 1}) {
                    const double error =
                        denoised.record().view().at(x + i, y + i) - truth.record().view().at(x + i, y + i);
                    squares += error * error;
                }
        // Two samples of each cell were summed, hence half the pixels. Noise of 10 must at least
        // halve. Flattened stripes would fail too: red would be off by 20 and blue by 10, about
        // 15.8 together.
        EXPECT_LT(std::sqrt(squares / (kWidth * kHeight / 2)), 5);
    }
}

// Hair before a wall that is as bright: the colour of neither runs into the other, though noise could hide much of it.
TEST(ColourNoise, EdgesBetweenColoursStaySharp) {
    // The step in red is 120, only one and a half deviations of the noise of 80.
    constexpr int kWall = 200, kHair = 320;
    Frame noisy{.bayer = ZBP_RGGB}, denoised = noisy;
    std::mt19937 random(3);
    std::normal_distribution<float> spread(0, 80);
    const auto light = [](int x, int y) { return x % 2 == 0 && y % 2 == 0 && x >= kSign ? kHair : kWall; };
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x) {
            denoised.record().view().at(x, y) = static_cast<std::uint16_t>(light(x, y));
            const float sample = static_cast<float>(light(x, y)) + spread(random);
            // The wall is just 2.5 deviations above zero, so some sums are negative and must be
            // cut off before they are converted to an unsigned type.
            noisy.record().view().at(x, y) = static_cast<std::uint16_t>(std::max(sample, 0.0f));
        }
    calm_colours(noisy.record(), denoised.record());
    int farthest = 0;
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x)
            farthest = std::max(farthest, std::abs(denoised.record().view().at(x, y) - light(x, y)));
    // A tenth of the step is the most that any single sample may move.
    EXPECT_LT(farthest, 12);
}

// The mean of the area around an orange lamp is orange.
TEST(ColourNoise, LampsDoNotColourTheDarkAroundThem) {
    constexpr int kWall = 100, kLamp = 4;
    Frame noisy{.bayer = ZBP_RGGB}, denoised{.bayer = ZBP_RGGB};
    // Lamps of 4 x 4 pixels repeat every 48, so over one such square red has a mean of (4 * 1500 +
    // 572 * 100) / 576, almost 10 above the wall. Pulling the wall towards that mean would break
    // the limit of 4.
    const auto shines = [](int x, int y) { return x % 48 < kLamp && y % 48 < kLamp; };
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x) {
            constexpr int kOrange[3] = {1500, 900, 300}; // by position along the diagonal of the cell
            const int lit = shines(x, y) ? kOrange[y % 2 + x % 2] : kWall;
            denoised.record().view().at(x, y) = static_cast<std::uint16_t>(lit);
            // Whole cells go up and down by turns like a chessboard, so the noise cancels out over
            // even areas and never takes the wall below 40.
            noisy.record().view().at(x, y) = static_cast<std::uint16_t>(lit + ((x / 2 + y / 2) % 2 == 0 ? 60 : -60));
        }
    calm_colours(noisy.record(), denoised.record());
    int farthest = 0;
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x)
            if (!shines(x, y)) farthest = std::max(farthest, std::abs(denoised.record().view().at(x, y) - kWall));
    EXPECT_LT(farthest, 4);
}

// Red clips where green does not yet, and nothing is brighter than white.
TEST(ColourNoise, ClippedColoursStayAtWhite) {
    constexpr int kWhite = 16383;
    Frame noisy{.bayer = ZBP_RGGB}, denoised = noisy;
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x) {
            // Green climbs from 7000 to 9100 in steps of 300 per cell. Red follows at twice that
            // until green reaches 8200, where 16400 is cut to white.
            const int green = 7000 + 300 * (x / 2 % 8), red = std::min(2 * green, kWhite);
            denoised.record().view().at(x, y) = static_cast<std::uint16_t>(x % 2 == 0 && y % 2 == 0 ? red : green);
            noisy.record().view().at(x, y) = static_cast<std::uint16_t>(denoised.record().view().at(x, y) - 800);
        }
    calm_colours(noisy.record(), denoised.record());
    // An exact match catches both faults: a sample above white, and clipped places that have all
    // been dimmed.
    EXPECT_EQ(*std::max_element(denoised.samples.begin(), denoised.samples.end()), kWhite);
}

} // namespace nyxe
