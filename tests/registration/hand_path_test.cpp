/*
 * Blurs a texture along a straight way, adds noise, and lets `HandPath` find that way again. A
 * sharp picture gives the pieces to construct it from, and a blurred one the smaller pieces for
 * `find`. Both sets come from the same 16 places of the scene, so they can be compared piece by
 * piece.
 */
#include "registration/hand_path.h"

#include <gtest/gtest.h>

#include "texture.h"

namespace nyxe {

namespace {

constexpr int kImage = 512;

// The scene in the middle of the hand's way, or all along it.
cv::Mat exposed(const cv::Mat& scene, cv::Point2f way, double noise, int seed) {
    constexpr int kSteps = 16;
    cv::Mat sum(scene.size(), CV_32FC1, cv::Scalar(0));
    for (int i = 0; i < kSteps; ++i) {
        // The steps lie evenly around the middle, from -15/32 to 15/32 of the way, so the blur
        // does not move the picture as a whole.
        const cv::Point2f at = way * ((static_cast<float>(i) + 0.5f) / kSteps - 0.5f);
        const cv::Matx23f shift(1, 0, at.x, 0, 1, at.y);
        cv::Mat moved;
        cv::warpAffine(scene, moved, shift, sum.size(), cv::INTER_CUBIC, cv::BORDER_REFLECT_101);
        // A weight of 1 / (i + 1) keeps `sum` the plain mean of the steps so far; the first step
        // replaces the zeros.
        cv::accumulateWeighted(moved, sum, 1.0 / (i + 1));
    }
    cv::Mat grain(sum.size(), CV_32FC1);
    cv::RNG(static_cast<std::uint64_t>(seed)).fill(grain, cv::RNG::NORMAL, 0, noise);
    return sum + grain;
}

std::vector<cv::Mat> pieces(const cv::Mat& image, int margin) {
    std::vector<cv::Mat> result;
    for (int i = 0; i < 16; ++i) {
        const cv::Point corner(20 + i % 4 * 110, 20 + i / 4 * 110);
        // A piece with less margin starts further in, so it lies in the middle of the one with the
        // full margin.
        const int inset = HandPath::kMargin - margin, side = HandPath::kSide + 2 * margin;
        result.push_back(image({corner.x + inset, corner.y + inset, side, side}).clone());
    }
    return result;
}

} // namespace

TEST(HandPath, IsFoundInNoise) {
    const cv::Mat scene = textured_image({kImage, kImage});
    for (const double noise : {1.0, 8.0}) {
        const HandPath hand(pieces(exposed(scene, {}, noise, 1), HandPath::kMargin),
                            std::vector<float>(16, static_cast<float>(noise * noise)));
        for (const cv::Point2f way : {cv::Point2f(), {5, 0}, {0, 8}, {4, -4}, {-6, -3}, {10, 7}}) {
            // The noise here has another seed than in the sharp picture; with the same one the
            // grain itself would match.
            const cv::Point2f found = hand.find(pieces(exposed(scene, way, noise, 2), 0));
            SCOPED_TRACE(testing::Message() << "noise " << noise << ", way " << way << ", found " << found);
            // A way and its reverse leave the same blur, so either sign is right.
            EXPECT_LT(std::min(cv::norm(found - way), cv::norm(found + way)), way == cv::Point2f() ? 2 : 1);
        }
    }
}

// Blur along the boards of a fence would not show.
TEST(HandPath, SharpBoardsAreNotBlurred) {
    const cv::Mat boards = cv::repeat(textured_image({kImage, kImage}).row(kImage / 2), kImage, 1);
    const HandPath hand(pieces(exposed(boards, {}, 2, 1), HandPath::kMargin), std::vector<float>(16, 4));
    EXPECT_EQ(hand.find(pieces(exposed(boards, {}, 2, 2), 0)), cv::Point2f());
}

} // namespace nyxe
