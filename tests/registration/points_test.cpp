/*
 * Checks how corners are found, described and filtered, on drawn shapes and on a random-looking
 * texture. Two corner finders get the same pictures: one works on gradients from `calcGradientXY`,
 * the other on the image itself. Descriptors are compared by the number of bits that differ, out
 * of 256. The min-max filter is compared with a slow one written out in its test.
 */
#include <cmath>

#include <gtest/gtest.h>

#include "registration/corner_peaks.h"
#include "registration/descriptor.h"
#include "registration/harris.h"
#include "registration/min_max_filter.h"
#include "texture.h"

namespace nyxe::registration {

TEST(Corners, AreTheCornersOfASquare) {
    const cv::Mat flat(200, 300, CV_8UC1, cv::Scalar(20));
    // Copies of a cv::Mat share their pixels, so without `clone` the square would also be drawn
    // into `flat`.
    cv::Mat image = flat.clone();
    image(cv::Rect(100, 80, 60, 50)) = cv::Scalar(200);
    EXPECT_TRUE(calcHarrisMinEigenValue3x3(calcGradientXY(flat), {5, 4, 5, 128, 10}).empty());
    for (const auto& corners :
         {calcHarrisMinEigenValue3x3(calcGradientXY(image), {5, 4, 5, 128, 10}), lumfa_select_corners(image, 4)}) {
        EXPECT_EQ(corners.size(), 4u);
        for (const cv::Point2f& corner : corners) {
            // The square fills columns 100 to 159, so its edges lie half a pixel outside, at 99.5
            // and 159.5.
            EXPECT_LE(std::min(std::abs(corner.x - 99.5f), std::abs(corner.x - 159.5f)), 1);
            EXPECT_LE(std::min(std::abs(corner.y - 79.5f), std::abs(corner.y - 129.5f)), 1);
        }
    }
}

TEST(Gradients, PointFromBlackToWhite) {
    cv::Mat image(20, 20, CV_8UC1, cv::Scalar(0));
    image.colRange(10, 20) = cv::Scalar(255);
    for (const cv::Mat& picture : {image, cv::Mat(255 - image)}) {
        // The steepest step fills the range of a signed byte: 127 where it gets brighter to the
        // right, -128 where it gets darker.
        const int slope = picture.at<std::uint8_t>(10, 19) > 0 ? 127 : -128;
        EXPECT_EQ(calcGradientXY(picture).x.at<std::int8_t>(10, 10), slope);
        // Transposed, the same step runs down the rows, so `y` must give what `x` gave.
        EXPECT_EQ(calcGradientXY(picture.t()).y.at<std::int8_t>(10, 10), slope);
    }
}

TEST(Corners, TheSmallerEigenvalueNeedsNoRoot) {
    for (int a = 0; a <= 4000; a += 250)
        for (int c = 0; c <= 4000; c += 250)
            for (int b = -2000; b <= 2000; b += 250) {
                // Sums of gradient products cannot have b * b above a * c, as the smaller
                // eigenvalue would be negative.
                if (b * b > a * c) continue;
                const double exact = a + c - std::hypot(a - c, 2 * b);
                // For a = 4000, c = 1000, b = 2000 the exact value is 5000 - hypot(3000, 4000) =
                // 0, and 200 either way is allowed. With all three zero nothing is allowed.
                EXPECT_NEAR(twice_smaller_eigenvalue(a, b, c), exact, 0.04 * (a + c)) << a << ' ' << b << ' ' << c;
            }
}

TEST(Corners, KeepTheirDistanceAndSpread) {
    const cv::Mat image = textured_image({400, 300});
    const auto cells = calcHarrisMinEigenValue3x3(calcGradientXY(image), {5, 4, 3, 50, 20});
    EXPECT_GT(cells.size(), 40u);
    EXPECT_LE(cells.size(), 50u);
    const auto peaks = lumfa_select_corners(image, 97);
    EXPECT_GT(peaks.size(), 40u);
    EXPECT_LE(peaks.size(), 97u);
    for (const auto& corners : {cells, peaks}) {
        int quarters[4] = {};
        for (std::size_t i = 0; i < corners.size(); ++i) {
            ++quarters[(corners[i].x > 200) + 2 * (corners[i].y > 150)];
            // Each pair is compared once. The distance of 20 is the last number given to the first
            // finder; the second one has to keep it without being told.
            for (std::size_t j = 0; j < i; ++j) EXPECT_GE(cv::norm(corners[i] - corners[j]), 20);
        }
        for (const int quarter : quarters) EXPECT_GT(quarter, 5);
    }
}

// Three squares in one cell, the faintest first.
TEST(Corners, TheStrongestStayWhenThereIsNoRoomForMore) {
    cv::Mat image(100, 300, CV_8UC1, cv::Scalar(20));
    for (const int i : {0, 1, 2}) image(cv::Rect(40 + 90 * i, 40, 25, 25)) = cv::Scalar(80 + 50 * i);
    // There is room for 4 corners, but the squares have 12. Only the third square, with a contrast
    // of 160 against 110 and 60, lies beyond column 200.
    for (const cv::Point2f& corner : calcHarrisMinEigenValue3x3(calcGradientXY(image), {3, 1, 5, 4, 10}))
        EXPECT_GT(corner.x, 200);
}

// Each cell has a bright dot and another one beside it. Corners count by the fourth power of their contrast.
TEST(Corners, FaintOnesGiveWayToAClearOneInTheirCell) {
    for (const int contrast : {175, 160}) {
        cv::Mat image(300, 400, CV_8UC1, cv::Scalar(20));
        for (int x = 28; x < 400; x += 75) {
            image(cv::Rect(x, 102, 3, 3)) = cv::Scalar(220);
            image(cv::Rect(x + 18, 120, 3, 3)) = cv::Scalar(20 + contrast);
        }
        int beside = 0;
        for (const cv::Point2f& corner : lumfa_select_corners(image, 97))
            for (int x = 28; x < 400; x += 75) beside += cv::norm(corner - cv::Point2f(x + 19.0f, 121)) < 2;
        // Against the main dot's contrast of 200, 175 counts (175 / 200)^4 = 0.59 and 160 counts
        // 0.41. The limit of 168 is close to a half. Five dots fit into the width, from 28 to 328.
        EXPECT_EQ(beside, contrast > 168 ? 5 : 0) << contrast;
    }
}

TEST(Corners, AnImageSmallerThanItsBordersHasNone) {
    const cv::Mat low(15, 300, CV_8UC1, cv::Scalar(9));
    EXPECT_TRUE(calcHarrisMinEigenValue3x3(calcGradientXY(low), {5, 4, 5, 9, 1}).empty());
    EXPECT_TRUE(lumfa_select_corners(low.rowRange(0, 8), 97).empty());
}

TEST(Descriptor, KnowsAPointByItsLook) {
    const cv::Mat image = textured_image({200, 150});
    const Descriptor here = compute_binary_descriptor(image, {90, 70});
    EXPECT_EQ(hamming256(here, here), 0);
    // Less contrast and more brightness keep the order of light and dark apart from rounding, so
    // few bits may change.
    EXPECT_LT(hamming256(here, compute_binary_descriptor(image * 0.6 + 10, {90, 70})), 16);
    EXPECT_GT(hamming256(here, compute_binary_descriptor(image, {40, 110})), 80);
    EXPECT_EQ(hamming256(here, {~here[0], ~here[1], ~here[2], ~here[3]}), 256);

    const auto looks = lumfa_brief_descriptors(image, {{90, 70}, {40, 110}, {300, 10}});
    EXPECT_LT(hamming256(looks[0], lumfa_brief_descriptors(image * 0.6 + 10, {{90.4f, 69.6f}})[0]), 40);
    EXPECT_GT(hamming256(looks[0], looks[1]), 85);
    // A point outside the picture still gets an entry, an empty one, so that descriptors and
    // points keep the same index.
    EXPECT_EQ(looks[2], Descriptor{});
}

TEST(Descriptor, RepeatsTheBorder) {
    const cv::Mat image = textured_image({200, 150});
    cv::Mat wide;
    cv::copyMakeBorder(image, wide, 20, 20, 20, 20, cv::BORDER_REPLICATE);
    for (const cv::Point point : {cv::Point(5, 5), cv::Point(199, 149), cv::Point(0, 100)})
        EXPECT_EQ(compute_binary_descriptor(image, point), compute_binary_descriptor(wide, point + cv::Point(20, 20)));
}

TEST(MinMaxFilter, SeesAsFarAsItsRadii) {
    for (const int type : {CV_8UC1, CV_8SC2, CV_16UC1, CV_16SC1, CV_32SC1, CV_32FC3, CV_64FC1}) {
        cv::Mat image(23, 31, type);
        // Values below 120 fit each of the types, signed bytes included.
        cv::randu(image, 0, 120);
        for (const cv::Size radii : {cv::Size(3, 5), {40, 1}, {2, -1}, {0, 4}})
            for (const bool smallest : {false, true}) {
                cv::Mat expected = image.clone();
                // A radius of zero turns off the filter in both directions, while a negative one
                // counts as none in its own: {0, 4} changes nothing, {2, -1} looks 2 to each side.
                const cv::Size reach = radii.width * radii.height == 0
                                           ? cv::Size()
                                           : cv::Size(std::max(radii.width, 0), std::max(radii.height, 0));
                for (int dy = -reach.height; dy <= reach.height; ++dy)
                    for (int dx = -reach.width; dx <= reach.width; ++dx) {
                        // `here` is the part of the picture whose neighbour at (-dx, -dy) also
                        // lies inside, so places beyond the border have no say. At 40 columns,
                        // more than the width, nothing is left.
                        const cv::Rect here =
                            cv::Rect({}, image.size()) & (cv::Rect({}, image.size()) + cv::Point(dx, dy));
                        if (here.empty()) continue;
                        // `seen` is a view, so the minimum or maximum is written straight into
                        // `expected`, while `image` stays unfiltered for the next step.
                        cv::Mat seen = expected(here);
                        const cv::Mat there = image(here - cv::Point(dx, dy));
                        if (smallest)
                            cv::min(seen, there, seen);
                        else
                            cv::max(seen, there, seen);
                    }
                cv::Mat result = image.clone();
                // Source and result are the same picture here, so the filter must not read back
                // what it has already written.
                minMaxFilter(result, result, radii, smallest);
                EXPECT_EQ(result.type(), type);
                EXPECT_EQ(cv::norm(result, expected, cv::NORM_INF), 0) << type << radii << smallest;
            }
    }
}

} // namespace nyxe::registration
