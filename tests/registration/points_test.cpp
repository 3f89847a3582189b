#include <gtest/gtest.h>

#include "registration/descriptor.h"
#include "registration/harris.h"
#include "texture.h"

namespace nyxe::registration {

TEST(Corners, AreTheCornersOfASquare) {
    cv::Mat image(200, 300, CV_8UC1, cv::Scalar(20));
    EXPECT_TRUE(calcHarrisMinEigenValue3x3(calcGradientXY(image), {5, 4, 5, 128, 10}).empty());
    image(cv::Rect(100, 80, 60, 50)) = cv::Scalar(200);
    const auto corners = calcHarrisMinEigenValue3x3(calcGradientXY(image), {5, 4, 5, 128, 10});
    EXPECT_EQ(corners.size(), 4u);
    for (const cv::Point& corner : corners) {
        EXPECT_LE(std::min(std::abs(corner.x - 100), std::abs(corner.x - 159)), 1);
        EXPECT_LE(std::min(std::abs(corner.y - 80), std::abs(corner.y - 129)), 1);
    }
}

TEST(Gradients, PointFromBlackToWhite) {
    cv::Mat image(20, 20, CV_8UC1, cv::Scalar(0));
    image.colRange(10, 20) = cv::Scalar(255);
    for (const cv::Mat& picture : {image, cv::Mat(255 - image)}) {
        const int slope = picture.at<std::uint8_t>(10, 19) > 0 ? 127 : -127;
        EXPECT_NEAR(calcGradientXY(picture).x.at<std::int8_t>(10, 10), slope, 1);
        EXPECT_NEAR(calcGradientXY(picture.t()).y.at<std::int8_t>(10, 10), slope, 1);
    }
}

TEST(Corners, KeepTheirDistanceAndSpread) {
    const cv::Mat image = textured_image({400, 300});
    const CornerGrid grid = {5, 4, 3, 50, 20};
    const auto corners = calcHarrisMinEigenValue3x3(calcGradientXY(image), grid);
    EXPECT_GT(corners.size(), 30u);
    EXPECT_LE(corners.size(), 50u);
    for (std::size_t i = 0; i < corners.size(); ++i)
        for (std::size_t j = 0; j < i; ++j) EXPECT_GE(cv::norm(corners[i] - corners[j]), 20);
}

TEST(Corners, AnImageSmallerThanItsBordersHasNone) {
    EXPECT_TRUE(
        calcHarrisMinEigenValue3x3(calcGradientXY(cv::Mat(15, 300, CV_8UC1, cv::Scalar(9))), {5, 4, 5, 9, 1}).empty());
}

TEST(Descriptor, KnowsAPointByItsLook) {
    const cv::Mat image = textured_image({200, 150});
    const Descriptor here = compute_binary_descriptor(image, {90, 70});
    EXPECT_EQ(hamming256(here, here), 0);
    EXPECT_LT(hamming256(here, compute_binary_descriptor(image * 0.6 + 10, {90, 70})), 16);
    EXPECT_GT(hamming256(here, compute_binary_descriptor(image, {40, 110})), 80);
    EXPECT_EQ(hamming256(here, {~here[0], ~here[1], ~here[2], ~here[3]}), 256);
}

TEST(Descriptor, RepeatsTheBorder) {
    const cv::Mat image = textured_image({200, 150});
    cv::Mat wide;
    cv::copyMakeBorder(image, wide, 20, 20, 20, 20, cv::BORDER_REPLICATE);
    for (const cv::Point point : {cv::Point(5, 5), cv::Point(199, 149), cv::Point(0, 100)})
        EXPECT_EQ(compute_binary_descriptor(image, point), compute_binary_descriptor(wide, point + cv::Point(20, 20)));
}

} // namespace nyxe::registration
