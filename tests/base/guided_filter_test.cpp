/*
 * Runs two guided filters on synthetic pictures with two flat halves and measures what is left of
 * the noise and of the edge between them. FastGuidedFilter lets a picture guide itself;
 * GuidedFilterGray takes a separate guide and overwrites the values it is given.
 */
#include "base/guided_filter.h"

#include <gtest/gtest.h>

namespace nyxe {

TEST(GuidedFilter, SmoothsAreasAndKeepsEdges) {
    cv::Mat clean(120, 160, CV_32FC1, cv::Scalar(100));
    clean.colRange(80, 160) = 900;
    cv::Mat noisy = clean.clone();
    cv::Mat noise(clean.size(), CV_32FC1);
    cv::randn(noise, 0, 10);
    noisy += noise;
    cv::Mat smooth;
    FastGuidedFilter(noisy, noisy, smooth, 5, 1000, CV_32F, 2);
    EXPECT_LT(cv::norm(smooth, clean, cv::NORM_L2), 0.6 * cv::norm(noisy, clean, cv::NORM_L2));
    // Columns 78 and 81 are the second ones on either side of the edge at 80, so an edge smeared
    // over a few columns pulls the step below 760 of its 800.
    const double step = cv::mean(smooth.col(81))[0] - cv::mean(smooth.col(78))[0];
    EXPECT_GT(step, 0.95 * 800);

    const cv::Mat flat(64, 64, CV_16UC1, cv::Scalar(1234));
    cv::Mat same;
    FastGuidedFilter(flat, flat, same, 5, 0.05, CV_16U, 2);
    EXPECT_EQ(cv::countNonZero(same != 1234), 0);
}

// The guide's step is as small as can be, and lies far from where the bands meet that it is worked on in.
TEST(GuidedFilter, FollowsTheSlightestEdge) {
    cv::Mat guide(500, 80, CV_8UC1, cv::Scalar(200));
    guide.colRange(40, 80) = 201;
    cv::Mat values(guide.size(), CV_32FC1, cv::Scalar(-20));
    values.colRange(40, 80) = 10;
    cv::Mat noise(guide.size(), CV_32FC1);
    cv::randn(noise, 0, 4);
    values += noise;
    GuidedFilterGray(guide, values, 20, 1e-6);
    EXPECT_NEAR(cv::norm(values.colRange(0, 40) + 20, cv::NORM_INF), 0, 1);
    EXPECT_NEAR(cv::norm(values.colRange(40, 80) - 10, cv::NORM_INF), 0, 1);
}

} // namespace nyxe
