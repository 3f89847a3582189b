/*
 * Checks the fitting of a homography to point pairs, some right and some wrong. `make_pairs` draws
 * them from a known map, `fit` applies the rules of one user of the corners, and the map found is
 * compared with the true one at the corners of the picture. The rules differ by user, so the same
 * pairs may give a map for one and none for another.
 */
#include "registration/ransac.h"

#include <gtest/gtest.h>

#include "registration/corner_motion.h"
#include "texture.h"

namespace nyxe::registration {

namespace {

const cv::Size kSize(1024, 768);

// `right` pairs that follow the truth, all inside `area`, and `wrong` ones that follow nothing.
std::vector<PointPair> make_pairs(const Homography& truth, int right, int wrong, const cv::Rect& area, double error) {
    // A constant seed makes each call draw the same numbers, so a case gives the same pairs for
    // each user and in each run.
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
    // Both ends are drawn independently, so these pairs agree on a common map only by chance.
    for (int i = 0; i < wrong; ++i) pairs.push_back({point({{0, 0}, kSize}), point({{0, 0}, kSize})});
    return pairs;
}

std::optional<Homography> fit(CornerUser user, const std::vector<PointPair>& pairs) {
    return ransac_homography(corner_rules(user).fit, pairs, kSize);
}

const cv::Rect kEverywhere({0, 0}, kSize);

} // namespace

TEST(Ransac, FindsTheMapAmongWrongPairs) {
    const struct {
        const char* name;
        double degrees, dx;
        int right, wrong;
        double error;
    } cases[] = {
        {"every pair agrees from the first guess on", 0, 1.5, 40, 0, 0},
        {"a strong turn", 3, -20, 60, 10, 0.2},
        {"a third wrong", 2, 10, 60, 30, 0.2},
        {"few pairs", 1, -6, 10, 2, 0.05},
    };
    for (const auto& c : cases) {
        const Homography truth = hand_shake(kSize, c.degrees, c.dx, 3);
        for (const CornerUser user : {CornerUser::kExposures, CornerUser::kVanto, CornerUser::kLumfa}) {
            // The error is the spread of the noise in pixels. Without noise and wrong pairs, as in
            // the first case, there is nothing left to improve after the first guess.
            const auto found = fit(user, make_pairs(truth, c.right, c.wrong, kEverywhere, c.error));
            ASSERT_TRUE(found) << c.name << static_cast<int>(user);
            EXPECT_LT(corner_error(*found, truth, kSize), 2) << c.name << static_cast<int>(user);
        }
    }
}

// Each user believes other hands and other numbers of pairs.
TEST(Ransac, EveryUserHasItsLimits) {
    const struct {
        const char* name;
        Homography truth;
        int pairs;
        std::vector<CornerUser> found_by;
    } cases[] = {
        {"3.9 degrees",
         hand_shake(kSize, 3.9, 0, 0),
         40,
         {CornerUser::kExposures, CornerUser::kMf, CornerUser::kLumfa}},
        {"4.1 degrees", hand_shake(kSize, 4.1, 0, 0), 40, {}},
        {"4 % larger",
         {1.04, 0, 0, 0, 1.04, 0, 0, 0, 1},
         40,
         {CornerUser::kExposures, CornerUser::kMf, CornerUser::kLumfa}},
        {"6 % larger", {1.06, 0, 0, 0, 1.06, 0, 0, 0, 1}, 40, {}},
        {"9 pairs", hand_shake(kSize, 0, 5, 3), 9, {CornerUser::kExposures, CornerUser::kMf, CornerUser::kLumfa}},
        {"8 pairs", hand_shake(kSize, 0, 5, 3), 8, {CornerUser::kExposures, CornerUser::kMf}},
        {"4 pairs", hand_shake(kSize, 0, 5, 3), 4, {CornerUser::kExposures}},
        {"2 pairs", hand_shake(kSize, 0, 5, 3), 2, {}},
        {"upside down", hand_shake(kSize, 180, 0, 0), 40, {}},
    };
    for (const auto& c : cases)
        for (const CornerUser user : {CornerUser::kExposures, CornerUser::kMf, CornerUser::kLumfa}) {
            // The pairs are exact and none is wrong, so a missing map is due to the user's limits
            // alone. Turns end between 3.9 and 4.1 degrees and growth between 4 and 6 %. kLumfa
            // needs 9 pairs, kMf is content with 8 but not with 4, and kExposures still takes 4.
            const auto found = fit(user, make_pairs(c.truth, c.pairs, 0, kEverywhere, 0));
            const bool expected = std::count(c.found_by.begin(), c.found_by.end(), user) > 0;
            EXPECT_EQ(found.has_value(), expected) << c.name << static_cast<int>(user);
            // Without a map the truth is compared with itself, which passes; whether one should be
            // there is checked above.
            EXPECT_LT(corner_error(found.value_or(c.truth), c.truth, kSize), 0.1) << c.name << static_cast<int>(user);
        }
}

TEST(Ransac, PrefersNoMapToAWildOne) {
    for (const CornerUser user : {CornerUser::kExposures, CornerUser::kMf, CornerUser::kVanto, CornerUser::kLumfa}) {
        EXPECT_FALSE(fit(user, {}));
        // With no right pairs, neither the map nor the area is used, so both may be anything.
        for (const int count : {3, 5, 12, 100})
            EXPECT_FALSE(fit(user, make_pairs(kIdentity, 0, count, {}, 0))) << static_cast<int>(user) << ' ' << count;
    }
    // Pairs in one lit window, or on one line, say nothing about the rest of the picture.
    const Homography truth = hand_shake(kSize, 0.5, 8, 3);
    // The pairs follow the truth within 0.3 pixels, so it is their place that counts: 60 x 40
    // pixels out of 1024 x 768 here, and a strip one pixel high below.
    EXPECT_FALSE(fit(CornerUser::kExposures, make_pairs(truth, 30, 0, {600, 300, 60, 40}, 0.3)));
    EXPECT_FALSE(fit(CornerUser::kExposures, make_pairs(truth, 30, 0, {10, 300, 1000, 1}, 0.3)));
}

} // namespace nyxe::registration
