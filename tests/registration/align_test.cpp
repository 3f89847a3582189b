/*
 * Checks three helpers of alignment against known answers: matching the brightness of two
 * pictures, finding the rectangle that a warped picture still covers, and marking points. The
 * homographies lead from a place in the result to its place in the source, which decides the side
 * on which an edge is lost.
 */
#include "registration/align.h"

#include <gtest/gtest.h>

#include "registration/valid_rectangle.h"

namespace nyxe {

TEST(HistogramMatch, FollowsTheReference) {
    cv::Mat dark(10, 10, CV_8UC1, cv::Scalar(100));
    calcHistMatchLut(dark, cv::Mat(10, 10, CV_8UC1, cv::Scalar(200)));
    EXPECT_EQ(cv::countNonZero(dark != 200), 0);

    // A linear change of brightness is undone.
    cv::Mat ramp(16, 256, CV_8UC1);
    for (int x = 0; x < 256; ++x) ramp.col(x) = cv::Scalar(x);
    cv::Mat half = ramp / 2;
    calcHistMatchLut(half, ramp);
    // Halving puts several levels of the ramp on one, and a lookup cannot part them again, so an
    // error of one level is allowed.
    EXPECT_LE(cv::norm(half, ramp, cv::NORM_INF), 1);
}

TEST(HistogramMatch, LeavesAnEqualImageAlone) {
    cv::Mat image(40, 40, CV_8UC1);
    cv::randu(image, 0, 256);
    // The first argument is rewritten in place, so a copy is matched and `image` stays as the
    // reference.
    cv::Mat matched = image.clone();
    calcHistMatchLut(matched, image);
    EXPECT_EQ(cv::norm(matched, image, cv::NORM_INF), 0);
}

TEST(CropRect, CoversWhatTheImageReaches) {
    const struct {
        Homography homography;
        cv::Size size;
        __tag_rect rect;
    } cases[] = {
        {kIdentity, {1000, 750}, {0, 0, 999, 749}},
        {kIdentity, {1024, 768}, {0, 0, 1023, 767}},
        {{1, 0, 10, 0, 1, 0, 0, 0, 1}, {1000, 750}, {0, 0, 989, 749}},
        {{1, 0, -10, 0, 1, 0, 0, 0, 1}, {1000, 750}, {10, 0, 999, 749}},
        {{1, 0, 0, 0, 1, 7, 0, 0, 1}, {1000, 750}, {0, 0, 999, 742}},
        {{1, 0, 2.5, 0, 1, -2.5, 0, 0, 1}, {1000, 750}, {0, 3, 997, 750}},
        {{1, 0, 5000, 0, 1, 0, 0, 0, 1}, {1000, 750}, {0, 0, 0, 750}},
        {{1, 0, 0, 0, 1, 0, 0, 0, 1}, {16, 12}, {0, 0, 15, 11}},
        // Turned and moved: rows are covered up to the last column that is, not up to the image's edge, and columns
        // alike.
        {{1, 0.05, 40, -0.05, 1, 0, 0, 0, 1}, {1000, 750}, {0, 48, 921, 749}},
        {{1, -0.05, -40, 0.05, 1, 40, 0, 0, 1}, {1000, 750}, {76, 0, 1000, 658}},
        {{-1, 0, 1000, 0, 1, 0, 0, 0, 1}, {1000, 750}, {0, 0, 1000, 750}}, // mirrored: no hand does that
    };
    // With 10 as the third number, column x shows source column x + 10, so the last one, 999, is
    // reached at 989. With 5000 no column is left, and right equals left.
    for (const auto& c : cases) {
        const __tag_rect rect = get_warp_croprect(c.homography, c.size);
        EXPECT_EQ(rect.left, c.rect.left);
        EXPECT_EQ(rect.top, c.rect.top);
        EXPECT_EQ(rect.right, c.rect.right);
        EXPECT_EQ(rect.bottom, c.rect.bottom);
    }
}

TEST(CropRect, EveryPixelInsideIsCoveredWhenTurned) {
    const cv::Size size(400, 300);
    const Homography turned = {0.9994, -0.0349, 6, 0.0349, 0.9994, -5, 1e-6, 0, 1};
    const __tag_rect rect = get_warp_croprect(turned, size);
    ASSERT_LT(rect.left, rect.right);
    ASSERT_LT(rect.top, rect.bottom);
    // The corners speak for all pixels between them, as a homography with a positive divisor keeps
    // straight lines straight. `right` and `bottom` are the first places outside, hence the - 1.
    for (const int x : {rect.left, rect.right - 1})
        for (const int y : {rect.top, rect.bottom - 1}) {
            const cv::Point2d source = map_point(turned, cv::Point(x, y));
            EXPECT_TRUE(source.x >= 0 && source.y >= 0 && source.x < size.width - 1 && source.y < size.height - 1);
        }
}

TEST(MarkedPoints, StayInThePicture) {
    cv::Mat picture = cv::Mat::zeros(10, 10, CV_8UC1);
    MarkPointsU8(picture, {{4.6f, 6.4f}, {0, 0}, {10, 2}, {-20, 50}});
    // (4.6, 6.4) rounds to (5, 6) and shows all 9 pixels of its mark, the corner shows 4, (10, 2)
    // only the 3 in column 9, and the last point none.
    EXPECT_EQ(cv::countNonZero(picture), 9 + 4 + 3);
    EXPECT_EQ(cv::countNonZero(picture(cv::Rect(4, 5, 3, 3))), 9);
}

} // namespace nyxe
