/*
 * Checks the image helpers on small pictures made on the spot. The channel maximum is held against
 * a known colour, the warp against OpenCV's remap, and the guided filter against the clean picture
 * from which its noisy input was made. Each test stands alone.
 */
#include "imgext/imgext.h"

#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>

namespace nyxe {

TEST(Imgext, LargestChannel) {
    const cv::Mat bgr(3, 5, CV_8UC3, cv::Scalar(10, 200, 30));
    cv::Mat largest;
    cvtColorBGR2Max(bgr, largest);
    EXPECT_EQ(cv::countNonZero(largest != 200), 0);
}

TEST(Imgext, WarpAgreesWithOpenCv) {
    cv::Mat image(60, 80, CV_8UC1);
    cv::randu(image, 0, 256);
    cv::GaussianBlur(image, image, {5, 5}, 0);
    cv::Mat mapX(image.size(), CV_32FC1);
    cv::Mat mapY(image.size(), CV_32FC1);
    for (int y = 0; y < image.rows; ++y)
        for (int x = 0; x < image.cols; ++x) {
            // The limits keep the right and lower neighbours of each sample inside the picture:
            // 78.9 needs columns 78 and 79 of 80. Borders therefore play no part.
            mapX.at<float>(y, x) = std::clamp(0.9f * x + 0.1f * y + 1.3f, 0.0f, 78.9f);
            mapY.at<float>(y, x) = std::clamp(-0.1f * x + 0.9f * y + 2.7f, 0.0f, 58.9f);
        }
    cv::Mat expected;
    cv::remap(image, expected, mapX, mapY, cv::INTER_LINEAR);
    // Source and target are the same picture, so this also tests warping in place.
    warpBilinear(image, image, mapX, mapY);
    EXPECT_LE(cv::norm(image, expected, cv::NORM_INF), 3);
}

TEST(Imgext, GuidedFilterSmoothsAreasAndKeepsEdges) {
    cv::Mat clean(120, 160, CV_32FC1, cv::Scalar(100));
    clean.colRange(80, 160) = 900;
    cv::Mat noisy = clean.clone();
    cv::Mat noise(clean.size(), CV_32FC1);
    cv::randn(noise, 0, 10);
    noisy += noise;
    cv::Mat smooth;
    FastGuidedFilter(noisy, noisy, smooth, 5, 1000, CV_32F, 2);
    EXPECT_LT(cv::norm(smooth, clean, cv::NORM_L2), 0.6 * cv::norm(noisy, clean, cv::NORM_L2));
    // The edge lies between columns 79 and 80. Just beside it, 760 of the step of 800 must remain.
    const double step = cv::mean(smooth.col(81))[0] - cv::mean(smooth.col(78))[0];
    EXPECT_GT(step, 0.95 * 800);

    // A flat picture must come back exactly, in whole numbers too.
    const cv::Mat flat(64, 64, CV_16UC1, cv::Scalar(1234));
    cv::Mat same;
    FastGuidedFilter(flat, flat, same, 5, 0.05, CV_16U, 2);
    EXPECT_EQ(cv::countNonZero(same != 1234), 0);
}

} // namespace nyxe
