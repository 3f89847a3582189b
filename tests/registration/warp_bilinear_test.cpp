/*
 * Compares warpBilinear with cv::remap on a blurred random image, allowing three grey levels of
 * difference.
 */
#include "registration/warp_bilinear.h"

#include <algorithm>

#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>

namespace nyxe {

TEST(WarpBilinear, AgreesWithOpenCv) {
    cv::Mat image(60, 80, CV_8UC1);
    cv::randu(image, 0, 256);
    cv::GaussianBlur(image, image, {5, 5}, 0);
    cv::Mat mapX(image.size(), CV_32FC1);
    cv::Mat mapY(image.size(), CV_32FC1);
    for (int y = 0; y < image.rows; ++y)
        for (int x = 0; x < image.cols; ++x) {
            // The limits stay below the last column, 79, and the last row, 59, so the right and
            // lower neighbours exist.
            mapX.at<float>(y, x) = std::clamp(0.9f * x + 0.1f * y + 1.3f, 0.0f, 78.9f);
            mapY.at<float>(y, x) = std::clamp(-0.1f * x + 0.9f * y + 2.7f, 0.0f, 58.9f);
        }
    cv::Mat expected;
    cv::remap(image, expected, mapX, mapY, cv::INTER_LINEAR);
    // Source and target are the same image, so expected has to be calculated before.
    warpBilinear(image, image, mapX, mapY);
    EXPECT_LE(cv::norm(image, expected, cv::NORM_INF), 3);
}

} // namespace nyxe
