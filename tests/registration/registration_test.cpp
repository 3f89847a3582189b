#include "registration/registration.h"

#include <gtest/gtest.h>

#include "texture.h"

namespace nyxe::registration {

namespace {

// A camera that turns by `right` and `down` radians: the picture shifts, and its far side grows.
Homography camera_turn(cv::Size size, double right, double down) {
    const double focal = 0.75 * size.width;
    const cv::Matx33d lens(focal, 0, size.width / 2.0, 0, focal, size.height / 2.0, 0, 0, 1);
    const cv::Matx33d yaw(std::cos(right), 0, std::sin(right), 0, 1, 0, -std::sin(right), 0, std::cos(right));
    const cv::Matx33d pitch(1, 0, 0, 0, std::cos(down), std::sin(down), 0, -std::sin(down), std::cos(down));
    const cv::Matx33d map = lens * yaw * pitch * lens.inv();
    Homography homography;
    for (std::size_t i = 0; i < 9; ++i) homography[i] = map.val[i] / map.val[8];
    return homography;
}

cv::Mat faint_image(cv::Size size, const Homography& map, double noise, int seed, double contrast = 0.1) {
    cv::Mat image;
    textured_image(size, map).convertTo(image, CV_32F, contrast, 20);
    cv::Mat grain(size, CV_32FC1);
    cv::RNG(static_cast<std::uint64_t>(seed)).fill(grain, cv::RNG::NORMAL, 0, noise);
    cv::Mat(image + grain).convertTo(image, CV_8U);
    return image;
}

} // namespace

TEST(Registration, FindsTheMotionFarOffAndInNoise) {
    const cv::Size size(1024, 768);
    const struct {
        const char* name;
        Homography truth;
        double noise, contrast, error;
    } cases[] = {
        {"still", kIdentity, 0, 0.1, 0.1},
        {"strongly shaken", hand_shake(size, 0.1, 130, -90), 0, 0.1, 0.1},
        {"strongly turned", hand_shake(size, 3, 10, 5), 0, 0.6, 0.5},
        {"turned camera", camera_turn(size, 0.03, -0.02), 0, 0.1, 0.3},
        {"lost in noise", hand_shake(size, 0.1, -40, 25), 12, 0.1, 0.8},
        {"lost in noise, strongly shaken", hand_shake(size, 0.1, 130, 90), 12, 0.1, 0.8},
    };
    for (const auto& c : cases) {
        const Registration registration(faint_image(size, kIdentity, c.noise, 1, c.contrast));
        const auto found = registration.find(faint_image(size, c.truth, c.noise, 2, c.contrast));
        ASSERT_TRUE(found) << c.name;
        EXPECT_LT(corner_error(*found, c.truth, size), c.error) << c.name;
    }
}

// Somebody in a striped pullover passes with a lamp, and nothing else in the picture is as clear.
TEST(Registration, FollowsTheCameraAndNotWhoWalksBy) {
    const cv::Size size(1024, 768);
    const auto with_walker = [](cv::Mat image, cv::Point at) {
        for (int stripe = 0; stripe < 10; ++stripe)
            cv::rectangle(image, cv::Rect(at.x, at.y + 30 * stripe, 90, 15), cv::Scalar(120), cv::FILLED);
        cv::circle(image, at + cv::Point(-60, 100), 20, cv::Scalar(255), cv::FILLED);
        return image;
    };
    const Registration registration(with_walker(faint_image(size, kIdentity, 2, 1), {500, 300}));
    for (const int shift : {-60, 20, 90}) {
        const Homography truth = hand_shake(size, 0.1, shift, 25);
        const auto found = registration.find(with_walker(faint_image(size, truth, 2, 2), {530 + shift, 325}));
        ASSERT_TRUE(found) << shift;
        EXPECT_LT(corner_error(*found, truth, size), 0.5) << shift;
    }
}

TEST(Registration, DoesNotGuess) {
    const cv::Size size(512, 384);
    const cv::Mat flat = cv::Mat::zeros(size, CV_8UC1);
    const Registration registration(faint_image(size, kIdentity, 3, 1));
    EXPECT_FALSE(registration.find(flat));
    EXPECT_FALSE(Registration(flat).find(flat));
    for (int seed = 2; seed < 12; ++seed) {
        cv::Mat noise(size, CV_8UC1);
        cv::RNG(static_cast<std::uint64_t>(seed)).fill(noise, cv::RNG::NORMAL, 30, 6);
        EXPECT_FALSE(registration.find(noise));
        EXPECT_FALSE(Registration(noise).find(faint_image(size, kIdentity, 0, 1)));
    }
}

} // namespace nyxe::registration
