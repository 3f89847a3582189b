/*
 * Checks the filters that clean a mosaic frame in place: raw_GIC for the two greens, then
 * fastRawDenoise and wavelet_denoise_raw. The tests build a clean frame with cells, often add
 * repeatable noise with with_noise, and filter it. Where the result is known exactly they compare
 * with largest_difference, and where only a gain can be asked for they use noise_of against the
 * clean frame.
 */
#include "raw/raw_filters.h"

#include <gtest/gtest.h>

#include "base/bayer.h"
#include "raw/wavelet_denoise.h"

namespace nyxe {

namespace {

// A frame with one value for red and blue and one for each kind of green.
cv::Mat cells(cv::Size size, int bayer, int red, int green_on_red, int green_on_blue, int blue) {
    // The values are in the order of the channels, and bayer_channels tells which channel each
    // place of a cell has. So the same four arguments give the same scene in each Bayer order.
    const int values[4] = {red, green_on_red, green_on_blue, blue};
    const std::array<int, 4> channels = bayer_channels(bayer);
    cv::Mat frame(size, CV_16UC1);
    for (int y = 0; y < size.height; ++y)
        for (int x = 0; x < size.width; ++x)
            frame.at<std::uint16_t>(y, x) =
                static_cast<std::uint16_t>(values[channels[static_cast<std::size_t>(y % 2 * 2 + x % 2)]]);
    return frame;
}

int largest_difference(const cv::Mat& a, const cv::Mat& b) { return static_cast<int>(cv::norm(a, b, cv::NORM_INF)); }

double noise_of(const cv::Mat& frame, const cv::Mat& truth) {
    cv::Mat difference;
    // The difference has to be taken as float, since unsigned samples would lose all that is below
    // zero and halve the noise.
    cv::subtract(frame, truth, difference, cv::noArray(), CV_32F);
    return cv::norm(difference, cv::NORM_L2) / std::sqrt(static_cast<double>(difference.total()));
}

cv::Mat with_noise(const cv::Mat& clean, double deviation) {
    cv::Mat noise(clean.size(), CV_32FC1);
    // The same seed each time, so frames of one size get the same pattern of noise.
    cv::theRNG().state = 7;
    cv::randn(noise, 0, deviation);
    cv::Mat noisy;
    cv::add(clean, noise, noisy, cv::noArray(), CV_16U);
    return noisy;
}

} // namespace

TEST(GreenBalance, RemovesTheMazeAndNothingElse) {
    for (int bayer = 0; bayer < 4; ++bayer) {
        const cv::Mat uneven = cells({40, 32}, bayer, 3000, 1000, 1060, 500);
        cv::Mat frame = uneven.clone();
        cv::Mat work;
        // The greens are 60 apart, less than the threshold of 128, so both end at their mean,
        // 1030. Five rows and columns along each edge stay as they are, hence the inner area.
        raw_GIC(frame, work, 128, 14, bayer, GreenNeighbours::kWide);
        const cv::Mat even = cells({40, 32}, bayer, 3000, 1030, 1030, 500);
        const cv::Rect inner(5, 5, 30, 22);
        EXPECT_EQ(largest_difference(frame(inner), even(inner)), 0) << bayer;
        EXPECT_EQ(largest_difference(frame.rowRange(0, 5), uneven.rowRange(0, 5)), 0);
        EXPECT_EQ(largest_difference(frame.colRange(35, 40), uneven.colRange(35, 40)), 0);

        // Only one half is marked, on a mask of half the size.
        frame = uneven.clone();
        // A sample of the mask stands for a cell of 2 x 2, so its column 10 begins at column 20 of
        // the frame.
        cv::Mat mask(16, 20, CV_8UC1, cv::Scalar(0));
        mask.colRange(10, 20) = 1;
        raw_GIC(frame, work, mask, 14, bayer);
        EXPECT_EQ(largest_difference(frame.colRange(0, 20), uneven.colRange(0, 20)), 0) << bayer;
        EXPECT_LT(largest_difference(frame(cv::Rect(20, 5, 15, 22)), even(cv::Rect(20, 5, 15, 22))), 1) << bayer;
    }
}

TEST(GreenBalance, LargeDifferencesShrinkByTheThreshold) {
    struct Case {
        GreenNeighbours neighbours;
        int sample, expected;
    };
    // Up to the threshold a difference vanishes, and beyond it 128 is taken off: 1300 is 300 too
    // bright and keeps 172, and 0 is 1000 too dark and rises to 128. With kNarrow the sample goes
    // only half the way, from 1100 to 1050.
    for (const Case& c : {Case{GreenNeighbours::kWide, 1100, 1000},
                          {GreenNeighbours::kWide, 1300, 1172},
                          {GreenNeighbours::kNarrow, 1100, 1050},
                          {GreenNeighbours::kWide, 0, 128}}) {
        cv::Mat frame(32, 32, CV_16UC1, cv::Scalar(1000));
        frame.at<std::uint16_t>(16, 17) = static_cast<std::uint16_t>(c.sample);
        cv::Mat work;
        raw_GIC(frame, work, 128, 14, ZBP_RGGB, c.neighbours);
        EXPECT_EQ(frame.at<std::uint16_t>(16, 17), c.expected) << c.sample;
    }
}

TEST(FastRawDenoise, SmoothsNoiseByBrightness) {
    for (int bayer : {ZBP_RGGB, ZBP_GBRG}) {
        const cv::Mat clean = cells({64, 64}, bayer, 3000, 2000, 2000, 1000);
        const cv::Mat noisy = with_noise(clean, 40);
        cv::Mat frame = noisy.clone();
        cv::Mat work;
        // Strength 0 must give back each sample as it was.
        fastRawDenoise(frame, work, 0, 14, bayer);
        EXPECT_EQ(largest_difference(frame, noisy), 0);
        fastRawDenoise(frame, work, 0.1f, 14, bayer);
        EXPECT_LT(noise_of(frame, clean), 0.7 * noise_of(noisy, clean)) << bayer;
    }
}

TEST(WaveletDenoise, WithoutStrengthNothingChanges) {
    // Taking a frame apart and adding it up again must lose nothing, whatever its size: 194 x 30
    // gives planes of 97 x 15 for each colour, both odd.
    for (const cv::Size size : {cv::Size(100, 100), cv::Size(194, 30), cv::Size(96, 96)}) {
        cv::Mat frame(size, CV_16UC1);
        cv::randu(frame, 0, 32768);
        const cv::Mat original = frame.clone();
        wavelet_denoise_raw(frame, 0, 15);
        EXPECT_EQ(largest_difference(frame, original), 0) << size;
    }
}

TEST(WaveletDenoise, ColouredAreasKeepTheirColourUpToTheFramesEdge) {
    for (int bayer = 0; bayer < 4; ++bayer) {
        const cv::Mat clean = cells({130, 110}, bayer, 9000, 4000, 4000, 500);
        cv::Mat frame = clean.clone();
        // Neighbours differ by thousands here, but each colour alone is flat. Even a high strength
        // finds no detail to take, unless the border were filled from samples of another colour.
        wavelet_denoise_raw(frame, 4, 14);
        EXPECT_EQ(largest_difference(frame, clean), 0) << bayer;
    }
}

// A dark and a bright half, with the noise of a long exposure at high gain.
TEST(WaveletDenoise, GainsFourDecibelsAndKeepsEdges) {
    cv::Mat clean = cells({384, 288}, ZBP_RGGB, 2000, 3000, 3000, 1500);
    clean.colRange(192, 384) *= 4;
    const cv::Mat noisy = with_noise(clean, 60);
    // Columns 190 and 192 are both even and hold the same colours, so their difference is the edge
    // alone: 10000 - 2500 = 7500 in the clean frame.
    const auto step = [](const cv::Mat& image) { return cv::mean(image.col(192))[0] - cv::mean(image.col(190))[0]; };
    cv::Mat frame = noisy.clone();
    wavelet_denoise_raw(frame, 1.5f, 14);
    // Four decibels mean that less than about 63 percent of the noise is left.
    EXPECT_GT(20 * std::log10(noise_of(noisy, clean) / noise_of(frame, clean)), 4);
    EXPECT_GT(step(frame), 0.98 * step(clean));
}

// Each colour alone can't tell such a line from noise, and would lose it or keep dots of it.
TEST(WaveletDenoise, KeepsFineLinesThatAllColoursShow) {
    cv::Mat clean = cells({384, 288}, ZBP_RGGB, 5000, 5000, 5000, 5000);
    // Two columns are one column of each colour, which is what lets the colours confirm each
    // other. The lines start at 4, 28 and so on up to 364; these are 16, hence the division below.
    for (int x = 4; x < 380; x += 24) clean.colRange(x, x + 2) *= 1.4;
    cv::Mat frame = with_noise(clean, 250);
    wavelet_denoise_raw(frame, 4, 14);
    double lines = 0, between = 0;
    for (int x = 4; x < 380; x += 24) {
        lines += cv::mean(frame.colRange(x, x + 2))[0] / 16;
        between += cv::mean(frame.colRange(x + 10, x + 14))[0] / 16;
    }
    // The clean lines stand out by 7000 - 5000 = 2000, and at least half of that has to survive.
    EXPECT_GT(lines - between, 1000);
}

// A single bright cell loses the limits of all four levels: 102 + 35 + 15 + 7.
TEST(WaveletDenoise, ASoftThresholdTakesAsMuchFromEveryDetail) {
    cv::Mat frame(144, 144, CV_16UC1, cv::Scalar(1000));
    frame.at<std::uint16_t>(72, 73) = 9000;
    cv::Mat other = frame.clone();
    wavelet_denoise_raw(frame, 1, 14, NoiseTest::kEachAlone);
    // The bright cell ends at 9000 - 159 = 8841. The samples at 75, 77 and 81 have its colour and
    // keep a little of what was taken, less with distance. The one at 72 has another colour and
    // stays at 1000, because the colours are treated apart here.
    const struct {
        int x, y, value;
    } cases[] = {{73, 72, 8841}, {75, 72, 1045}, {77, 72, 1013}, {75, 74, 1045}, {81, 72, 1008}, {72, 72, 1000}};
    for (const auto& c : cases) EXPECT_EQ(frame.at<std::uint16_t>(c.y, c.x), c.value) << c.x << ", " << c.y;
    wavelet_denoise_raw(other, 0, 14, NoiseTest::kEachAlone);
    EXPECT_EQ(other.at<std::uint16_t>(72, 73), 9000);
    EXPECT_EQ(other.at<std::uint16_t>(72, 75), 1000);
}

TEST(WaveletDenoise, WhiteBesideBlackStaysWhite) {
    cv::Mat frame(96, 96, CV_16UC1, cv::Scalar(32767));
    frame(cv::Rect(40, 40, 8, 8)) = 0;
    wavelet_denoise_raw(frame, 6, 15);
    // This sample and the next one lie at both sides of the edge, one step of their colour or less
    // from it. Strength 6 must not let black and white run into each other there.
    EXPECT_GT(frame.at<std::uint16_t>(38, 38), 30000);
    EXPECT_LT(frame.at<std::uint16_t>(43, 43), 3000);
}

} // namespace nyxe
