/*
 * Compares small made-up pictures with values worked out by hand or by plain OpenCV filters.
 * `ratio` runs a whole path: two striped pictures go through `block_sharpness`, both results go
 * into BuildSharpnessRatioMap, and one value of the map is read back. The other tests call the
 * gradient, blur and guide functions directly.
 */
#include "raw/sharpness_ratio.h"

#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>

#include "base/mat.h"

namespace nyxe::raw {

namespace {

// Stripes that rise and fall by so much.
cv::Mat stripes(int height) {
    cv::Mat image(32, 64, CV_8UC1);
    for (int y = 0; y < image.rows; ++y)
        for (int x = 0; x < image.cols; ++x)
            image.at<std::uint8_t>(y, x) = static_cast<std::uint8_t>(100 + (x / 4 % 2 == 0 ? height : 0));
    return image;
}

int ratio(int own, int reference) {
    const cv::Mat map = BuildSharpnessRatioMap(block_sharpness(stripes(own)), block_sharpness(stripes(reference)));
    return map.at<std::uint8_t>(8, 16);
}

} // namespace

TEST(SharpnessRatio, TellsSharperFramesFromBlurredOnesWithinLimits) {
    EXPECT_EQ(ratio(80, 80), kSameSharpness);
    // Four times the contrast gives no more than 153 and a tenth of it no less than 102: these are
    // the limits. Nine tenths, 72 to 80, lies between them.
    EXPECT_EQ(ratio(120, 30), 153);
    EXPECT_EQ(ratio(12, 120), 102);
    EXPECT_NEAR(ratio(72, 80), 115, 4);
    EXPECT_EQ(ratio(120, 0), kSameSharpness); // the reference shows nothing there
}

TEST(SharpnessRatio, MeasuresGradientsAndSpreadsThemAsAPlainFilterDoes) {
    cv::Mat image(37, 50, CV_8UC1), across, down, plain;
    cv::RNG(3).fill(image, cv::RNG::UNIFORM, 0, 256);
    // Scaled by 0.25, a derivative reaches at most 4 * 255 / 4 = 255. The root of a half below
    // brings the greatest length, 255 * sqrt(2), back to what a byte holds.
    cv::Sobel(image, across, CV_32F, 1, 0, 3, 0.25);
    cv::Sobel(image, down, CV_32F, 0, 1, 3, 0.25);
    cv::magnitude(across, down, plain);
    const cv::Rect inside(1, 1, 48, 35);
    cv::Mat found = SobelMagnitude(image), exact;
    found.convertTo(exact, CV_32F);
    EXPECT_LT(cv::norm(exact(inside), plain(inside) * std::sqrt(0.5), cv::NORM_INF), 1.5);
    EXPECT_EQ(found.at<std::uint8_t>(0, 0), found.at<std::uint8_t>(1, 1));

    const cv::Mat kernel = (cv::Mat_<float>(1, 5) << 1, 4, 6, 4, 1) / 16;
    cv::sepFilter2D(image, plain, CV_8U, kernel, kernel, {-1, -1}, 0, cv::BORDER_REPLICATE);
    EXPECT_LE(cv::norm(Blur5x5Binomial(image), plain, cv::NORM_INF), 1);
}

// Greens lie in other places in each order. Red and blue have no say.
TEST(SharpnessRatio, LooksAtTheGreensAsADisplayShowsThem) {
    ToneGuide tone{64, {2, 1, 1, 2}, {}};
    for (std::size_t i = 0; i < tone.curve.size(); ++i) tone.curve[i] = static_cast<std::uint8_t>(i / 4);
    for (const int bayer : {ZBP_RGGB, ZBP_GRBG, ZBP_GBRG, ZBP_BGGR}) {
        const bool on_diagonal = bayer == ZBP_GRBG || bayer == ZBP_GBRG;
        // Gains go by place in the cell, row by row, so 1 falls on the greens and 2 on red and
        // blue.
        tone.gains = on_diagonal ? std::array<float, 4>{1, 2, 2, 1} : std::array<float, 4>{2, 1, 1, 2};
        cv::Mat samples(16, 16, CV_16UC1);
        for (int y = 0; y < 16; ++y)
            for (int x = 0; x < 16; ++x)
                samples.at<std::uint16_t>(y, x) = (x + y) % 2 == (on_diagonal ? 0 : 1) ? 6400 : 16000;
        const cv::Mat guide = BuildGreenBoxGuide(view_of<const std::uint16_t>(samples), tone, bayer);
        EXPECT_EQ(guide.size(), cv::Size(8, 8));
        EXPECT_EQ(cv::countNonZero(guide != 100), 0) << bayer;
    }
}

} // namespace nyxe::raw
