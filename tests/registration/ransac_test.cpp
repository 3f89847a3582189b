#include "registration/ransac.h"

#include <gtest/gtest.h>

#include "texture.h"

namespace nyxe::registration {

namespace {

const cv::Size kSize(1024, 768);

// `right` pairs that follow the truth, all inside `area`, and `wrong` ones that follow nothing.
std::vector<PointPair> make_pairs(const Homography& truth, int right, int wrong, const cv::Rect& area, double error) {
    cv::RNG random(3);
    const auto point = [&](const cv::Rect& in) {
        return cv::Point2f(random.uniform(static_cast<float>(in.x), static_cast<float>(in.br().x)),
                           random.uniform(static_cast<float>(in.y), static_cast<float>(in.br().y)));
    };
    std::vector<PointPair> pairs;
    for (int i = 0; i < right; ++i) {
        const cv::Point2f from = point(area);
        const cv::Point2d to = map_point(truth, from);
        pairs.push_back({from, cv::Point2d(to.x + random.gaussian(error), to.y + random.gaussian(error))});
    }
    for (int i = 0; i < wrong; ++i) pairs.push_back({point({{0, 0}, kSize}), point({{0, 0}, kSize})});
    return pairs;
}

} // namespace

TEST(Ransac, FindsTheMapAmongWrongPairs) {
    const cv::Rect everywhere({0, 0}, kSize);
    const struct {
        const char* name;
        double degrees, dx;
        int right, wrong;
        cv::Rect area;
        double error;
    } cases[] = {
        {"every pair agrees from the first guess on", 0, 1.5, 40, 0, everywhere, 0},
        {"half of them wrong", 2, 10, 50, 50, everywhere, 0.3},
        {"two thirds wrong", -1, 4, 40, 80, everywhere, 0.2},
        {"few pairs", 1, -6, 9, 3, everywhere, 0.1},
        {"crowded in one lit window", 0.5, 8, 30, 10, {600, 300, 150, 100}, 0.05},
    };
    for (const auto& c : cases) {
        const Homography truth = hand_shake(kSize, c.degrees, c.dx, 3);
        const auto found = ransac_homography(make_pairs(truth, c.right, c.wrong, c.area, c.error), kSize);
        ASSERT_TRUE(found) << c.name;
        EXPECT_LT(corner_error(*found, truth, kSize), 1) << c.name;
    }
}

TEST(Ransac, PrefersNoMapToAWildOne) {
    const cv::Rect everywhere({0, 0}, kSize);
    const auto turned = hand_shake(kSize, 90, 0, 0);
    const auto zoomed = Homography{1.3, 0, 0, 0, 1.3, 0, 0, 0, 1};
    EXPECT_FALSE(ransac_homography({}, kSize));
    EXPECT_FALSE(ransac_homography(make_pairs(kIdentity, 3, 0, everywhere, 0), kSize));
    EXPECT_FALSE(ransac_homography(make_pairs(turned, 50, 0, everywhere, 0), kSize));
    EXPECT_FALSE(ransac_homography(make_pairs(zoomed, 50, 0, everywhere, 0), kSize));
    for (const int count : {5, 12, 100}) EXPECT_FALSE(ransac_homography(make_pairs(kIdentity, 0, count, {}, 0), kSize));
}

TEST(Ransac, OnePlaceSeenManyTimesMovesThePictureAsAWhole) {
    const std::vector<PointPair> pairs(20, {{500, 400}, {506, 397}});
    const auto found = ransac_homography(pairs, kSize);
    ASSERT_TRUE(found);
    EXPECT_LT(corner_error(*found, {1, 0, 6, 0, 1, -3, 0, 0, 1}, kSize), 1);
}

} // namespace nyxe::registration
