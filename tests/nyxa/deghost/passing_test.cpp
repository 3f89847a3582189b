/*
 * Simulated pairs of exposures, in which dark figures stand at shifted places, are given to
 * find_passing, and the mask it returns is compared with where the figures were drawn. The second
 * exposure of each pair is unshifted, and the mask is expected in its coordinates. The last test
 * feeds the same pair to calc_ghost_area as well and ties the two results together.
 */
#include "nyxa/deghost/passing.h"

#include <gtest/gtest.h>
#include <opencv2/imgproc.hpp>

#include "nyxa/deghost/ghost_area.h"

namespace nyxe {
namespace {

constexpr int kWidth = 512, kHeight = 384;

// A wall in noise, and people in plain dark clothes who walk to the right.
AlignedExposure shot(std::initializer_list<cv::Rect> people, int way, float noise) {
    AlignedExposure exposure;
    cv::Mat wall(kHeight, kWidth, CV_32FC1), grain(wall.size(), CV_32FC1);
    // Brightness rises from 40 at the left to almost 120 at the right, so a figure of 20 is darker
    // than the wall everywhere.
    for (int x = 0; x < kWidth; ++x) wall.col(x) = 40.0f + 80.0f * static_cast<float>(x) / kWidth;
    // Cutting the box to the frame is needed because a matrix accepts no region beyond its
    // borders. The figure at 490 keeps only 22 of its 48 columns.
    for (const cv::Rect& person : people) wall((person + cv::Point(way, 0)) & cv::Rect({0, 0}, wall.size())) = 20;
    cv::randn(grain, 0, noise);
    cv::Mat(wall + grain).convertTo(exposure.matched, CV_8U);
    exposure.covered = {0, 0, kWidth, kHeight};
    return exposure;
}

double share_marked(const cv::Mat& mask, const cv::Rect& part) {
    return cv::countNonZero(mask(part)) / static_cast<double>(part.area());
}

TEST(Passing, CoversWholeFiguresEvenAtTheBorder) {
    const cv::Rect walker(120, 80, 48, 220), leaving(490, 80, 48, 220);
    const cv::Mat passing = find_passing({shot({walker, leaving}, -12, 12), shot({walker, leaving}, 0, 2)});
    EXPECT_GT(share_marked(passing, walker), 0.97);
    EXPECT_GT(share_marked(passing, cv::Rect(490, 80, 22, 220)), 0.97);
    // Both strips keep clear of the shifted figures too, which begin at columns 108 and 478.
    EXPECT_EQ(share_marked(passing, cv::Rect(200, 0, 240, kHeight)), 0);
    EXPECT_EQ(share_marked(passing, cv::Rect(0, 0, 80, kHeight)), 0);
}

TEST(Passing, NoiseAndWhatStandsStillIsNobody) {
    const cv::Rect statue(120, 80, 48, 220);
    // The limit is about 0.1% of the 196608 pixels, while the statue alone has 10560.
    for (const float noise : {2.0f, 12.0f, 30.0f})
        EXPECT_LT(cv::countNonZero(find_passing({shot({statue}, 0, noise), shot({statue}, 0, 4)})), 200) << noise;
}

// Ghosts are drawn larger than they are. What shows beside people must still tell how bright the scene is.
TEST(Passing, GhostsMakeNobodyWider) {
    const cv::Rect walker(120, 80, 48, 220);
    std::vector<AlignedExposure> exposures = {shot({walker}, -12, 2), shot({walker}, 0, 2)};
    exposures[0].ev = -2;
    for (AlignedExposure& exposure : exposures) exposure.dimmest = cv::Mat::zeros(kHeight, kWidth, CV_8UC1);
    effect_param tuning;
    tuning.down_scale = 2;
    const GhostMasks masks = calc_ghost_area(exposures, tuning, 16);
    const cv::Mat figures = find_passing(exposures);
    // First make sure that ghosts do reach beyond the figures; otherwise the equality below would
    // prove little.
    EXPECT_GT(cv::countNonZero((masks.ghosts > 0) & ~figures), 500);
    EXPECT_EQ(cv::countNonZero(masks.passing != figures), 0);
}

} // namespace
} // namespace nyxe
