/*
 * Checks how corners are followed from a reference into other images, and the motion calculated
 * from them, for several users with rules of their own. track_frame of a CornerTracker gives the
 * pairs that passed and the number of corners it followed. CornerMotion takes the same reference
 * and user and gives an optional homography per frame. The images are synthetic, so pairs and
 * homographies can be held against the true motion.
 */
#include "registration/track.h"

#include <gtest/gtest.h>

#include "registration/corner_motion.h"
#include "texture.h"

namespace nyxe::registration {

namespace {

constexpr CornerUser kUsers[] = {CornerUser::kExposures, CornerUser::kMf, CornerUser::kVanto, CornerUser::kLumfa};

CornerTracker tracker(const cv::Mat& image, CornerUser user) { return {image, corner_rules(user).track}; }

} // namespace

// When nothing has changed, no followed corner may be dropped and none may drift: the positions
// are compared exactly.
TEST(Tracker, FindsTheSameImageInPlace) {
    const cv::Mat image = textured_image({512, 384});
    for (const CornerUser user : kUsers) {
        const Tracks tracks = tracker(image, user).track_frame(image);
        EXPECT_GT(tracks.pairs.size(), 50u);
        EXPECT_EQ(tracks.followed, std::ssize(tracks.pairs));
        for (const PointPair& pair : tracks.pairs) EXPECT_EQ(pair.reference, pair.frame);
    }
}

TEST(Tracker, FollowsAShakenNoisyImage) {
    const cv::Size size(512, 384);
    const struct {
        double degrees, dx, dy, noise;
    } cases[] = {{0, 3.5, -0.3, 0}, {0, 10, -10, 3}, {2, 7, 7, 3}, {-2, -10, 4, 6}};
    const cv::Mat reference = textured_image(size);
    for (const CornerUser user : kUsers)
        for (const auto& c : cases) {
            SCOPED_TRACE(testing::Message()
                         << "user " << static_cast<int>(user) << ", " << c.degrees << " degrees, noise " << c.noise);
            const Homography truth = hand_shake(size, c.degrees, c.dx, c.dy);
            const cv::Mat image = textured_image(size, truth, c.noise);
            const auto pairs = tracker(reference, user).track_frame(image).pairs;
            // A pair is right when its frame point lies within a pixel of where the truth takes
            // its reference point.
            const auto right = std::count_if(pairs.begin(), pairs.end(), [&](const PointPair& pair) {
                return cv::norm(map_point(truth, pair.reference) - cv::Point2d(pair.frame)) < 1;
            });
            EXPECT_GT(right, 20);
            // The division rounds down: of 81 pairs, at least 61 must be right.
            EXPECT_GT(right, std::ssize(pairs) * 3 / 4);
            const auto found = CornerMotion(reference, user).find({image})[0];
            ASSERT_TRUE(found);
            EXPECT_LT(corner_error(*found, truth, size), user == CornerUser::kLumfa ? 2 : 1);
        }
}

// At dusk hardly anything has a clear edge, yet what there is tells the motion.
TEST(Tracker, FollowsWhatIsFaintAtDusk) {
    const cv::Size size(512, 384);
    const cv::Mat reference = faint_image(size, kIdentity, 0.5, 1);
    for (const CornerUser user : {CornerUser::kMf, CornerUser::kVanto, CornerUser::kLumfa})
        for (const Homography& truth : {hand_shake(size, 0, 3.5, -0.3), hand_shake(size, 0.5, -8, 5)}) {
            SCOPED_TRACE(static_cast<int>(user));
            const CornerTracker faint = tracker(reference, user);
            const cv::Mat image = faint_image(size, truth, 0.5, 2);
            // The pairs are measured against all corners of the reference and not against those
            // followed, so corners lost on the way count too.
            EXPECT_GT(std::ssize(faint.track_frame(image).pairs), std::ssize(faint.corners()) / 2);
            const auto found = CornerMotion(reference, user).find({image})[0];
            ASSERT_TRUE(found);
            EXPECT_LT(corner_error(*found, truth, size), 1);
        }
}

TEST(CornerMotion, FindsNothingWhereNothingIs) {
    const cv::Mat flat(384, 512, CV_8UC1, cv::Scalar(30));
    const cv::Mat image = textured_image(flat.size());
    for (const CornerUser user : kUsers) {
        EXPECT_FALSE(CornerMotion(flat, user).find({image})[0]);
        EXPECT_FALSE(CornerMotion(image, user).find({flat})[0]);
        // A contrast of 0 removes the scene and leaves grain around 20, which can match only by
        // chance.
        for (int seed = 1; seed < 5; ++seed)
            EXPECT_FALSE(CornerMotion(image, user).find({faint_image(flat.size(), kIdentity, 20, seed, 0)})[0]);
    }
}

// About half of the corners do, at a noise for each kind of corner.
TEST(Tracker, LeavesOutCornersThatLookDifferent) {
    const cv::Mat image = textured_image({512, 384});
    const std::pair<CornerUser, double> noises[] = {{CornerUser::kVanto, 80}, {CornerUser::kLumfa, 200}};
    for (const auto& [user, noise] : noises) {
        const Tracks tracks = tracker(image, user).track_frame(textured_image(image.size(), kIdentity, noise));
        EXPECT_GT(tracks.followed, 60);
        // followed counts the corners before their looks are compared, and pairs holds what
        // remains. Between 40 and 70 percent must remain, so a limit that is much too strict or
        // too lax fails.
        EXPECT_NEAR(static_cast<double>(tracks.pairs.size()) / tracks.followed, 0.55, 0.15) << noise;
    }
}

// Hills so wide that every level leads on, and grain to hold on to.
TEST(Tracker, BelievesNoLeapOfTenPixelsOnOneLevel) {
    constexpr int kHill = 128;
    const auto slope = [](int at) { return std::abs(at % kHill - kHill / 2); };
    cv::Mat scene(384, 640, CV_8UC1);
    cv::randu(scene, 0, 60);
    // The hills add at most 1.5 * (64 + 64) = 192 to grain of at most 59. The sum, 251, still fits
    // into 8 bits.
    for (int y = 0; y < scene.rows; ++y)
        for (int x = 0; x < scene.cols; ++x)
            scene.at<std::uint8_t>(y, x) += static_cast<std::uint8_t>(1.5 * (slope(x) + slope(y)));
    // A window that starts further left shows the same content further right: from 64 to 29,
    // everything moves by 35 pixels.
    const auto seen_from = [&](int x) { return scene.colRange(x, x + 512).clone(); };
    const CornerTracker corners = tracker(seen_from(64), CornerUser::kVanto);
    EXPECT_GT(corners.track_frame(seen_from(64 - 35)).followed, 40); // 9 pixels of the coarsest level
    // On the same level 42 pixels are 10.5, just beyond the ten, so nearly all corners must be
    // given up.
    EXPECT_LT(corners.track_frame(seen_from(64 - 42)).followed, 5);
}

// More frames than any capture has.
TEST(CornerMotion, TakesAnyNumberOfFrames) {
    const cv::Size size(256, 192);
    std::vector<cv::Mat> images;
    // Each frame has a shift of its own, from (0, 0) to (3, 4), so results in the wrong order
    // would show.
    for (int i = 0; i < 24; ++i) images.push_back(textured_image(size, hand_shake(size, 0, i % 5, i / 5), 2));
    const auto found = CornerMotion(textured_image(size), CornerUser::kVanto).find(images);
    for (int i = 0; i < 24; ++i) {
        ASSERT_TRUE(found[static_cast<std::size_t>(i)]);
        EXPECT_LT(corner_error(*found[static_cast<std::size_t>(i)], hand_shake(size, 0, i % 5, i / 5), size), 1);
    }
}

} // namespace nyxe::registration
