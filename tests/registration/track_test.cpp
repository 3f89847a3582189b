#include "registration/track.h"

#include <gtest/gtest.h>

#include "registration/ransac.h"
#include "texture.h"

namespace nyxe::registration {

TEST(Tracker, FindsTheSameImageInPlace) {
    const cv::Mat image = textured_image({512, 384});
    const ReferenceFeatures reference = track_features(image);
    const auto pairs = track_frame(reference, image);
    EXPECT_GT(pairs.size(), 50u);
    for (const PointPair& pair : pairs) EXPECT_EQ(pair.reference, pair.frame);
}

TEST(Tracker, FollowsAShakenNoisyImage) {
    const cv::Size size(512, 384);
    const struct {
        double degrees, dx, dy, noise;
    } cases[] = {{0, 0.4, -0.3, 0}, {0, 10, -10, 3}, {2, 7, 7, 3}, {-2, -10, 4, 6}};
    const ReferenceFeatures reference = track_features(textured_image(size));
    for (const auto& c : cases) {
        const Homography truth = hand_shake(size, c.degrees, c.dx, c.dy);
        const auto pairs = track_frame(reference, textured_image(size, truth, c.noise));
        const auto right = std::count_if(pairs.begin(), pairs.end(), [&](const PointPair& pair) {
            return cv::norm(map_point(truth, pair.reference) - cv::Point2d(pair.frame)) < 1;
        });
        EXPECT_GT(right, 30);
        EXPECT_GT(right, std::ssize(pairs) * 3 / 4);
        const auto found = ransac_homography(pairs, size);
        ASSERT_TRUE(found);
        EXPECT_LT(corner_error(*found, truth, size), 1) << c.degrees << " degrees, noise " << c.noise;
    }
}

TEST(Tracker, FindsNothingWhereNothingIs) {
    const cv::Mat flat(384, 512, CV_8UC1, cv::Scalar(30));
    const cv::Mat image = textured_image(flat.size());
    EXPECT_TRUE(track_frame(track_features(flat), image).empty());
    EXPECT_TRUE(track_frame(track_features(image), flat).empty());
}

} // namespace nyxe::registration
