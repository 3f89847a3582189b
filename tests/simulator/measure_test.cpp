/*
 * Pins the picture measure to figures that can be worked out beforehand, using a simulated dark
 * burst of six frames. average() aligns the frames plane by plane through by_plane() and the
 * capture's known homographies, and score_of() compares the outcome with the first frame and the
 * truth. Blurred, averaged, re-toned and blank pictures go through the same score. A separate test
 * covers highlights that are cut at white after balancing.
 */
#include "simulator/measure.h"

#include <cmath>

#include <gtest/gtest.h>
#include <opencv2/imgproc.hpp>

#include "base/bayer.h"
#include "base/mat.h"
#include "simulator/sensor.h"

namespace nyxe::sim {
namespace {

// The figures that a right merge of a dark scene reaches, for comparison with what is measured elsewhere: they hold
// the measure itself in place.
class Measure : public testing::Test {
protected:
    static constexpr int kFrames = 6;

    Measure()
        : capture_(simulate(street_scene(1024, 768).dimmed(0.125f), burst(kFrames))), frames_(capture_.records()) {}

    PictureScore score_of(const cv::Mat& samples) {
        // Leaves out a rim of 40 samples, where average() may have filled in repeated edge values.
        const __tag_rect area = {40, 40, capture_.width - 40, capture_.height - 40};
        return score({view_of<const std::uint16_t>(samples), 1024}, picture(frames_[0]), capture_.truth(0), &area);
    }

    // Runs `work` on each Bayer plane of a frame.
    template <class Work> static cv::Mat by_plane(const cv::Mat& frame, Work&& work) {
        cv::Mat result(frame.size(), CV_16UC1);
        for (int position = 0; position < 4; ++position) {
            // The sample at row 5, column 8 belongs to left 0, top 1, and `work` finds it at row
            // 2, column 4 of that plane.
            const int left = position % 2, top = position / 2;
            cv::Mat plane(frame.rows / 2, frame.cols / 2, CV_16UC1);
            plane.forEach<std::uint16_t>([&](std::uint16_t& sample, const int* at) {
                sample = frame.at<std::uint16_t>(2 * at[0] + top, 2 * at[1] + left);
            });
            // `work` must return a plane of the same size and 16-bit type, since each of its
            // samples is written back by index.
            plane = work(plane, left, top);
            plane.forEach<std::uint16_t>([&](std::uint16_t& sample, const int* at) {
                result.at<std::uint16_t>(2 * at[0] + top, 2 * at[1] + left) = sample;
            });
        }
        return result;
    }

    // All frames moved onto the first and averaged.
    cv::Mat average(int interpolation) {
        // Summed as floats: six samples above 10922 would overflow 16 bits.
        cv::Mat sum(capture_.height, capture_.width, CV_32FC1, cv::Scalar(0));
        for (int i = 0; i < kFrames; ++i) {
            const cv::Matx33d there = capture_.homography(0, i);
            const cv::Mat moved =
                by_plane(as_mat(frames_[static_cast<std::size_t>(i)]), [&](const cv::Mat& plane, int left, int top) {
                    // Takes plane coordinates to frame coordinates: with left 1 and top 0, plane
                    // (3, 5) is frame (7, 10). The homography holds for whole frames, so the warp
                    // goes from plane to frame, across, and back to the plane.
                    const cv::Matx33d to_frame(2, 0, left, 0, 2, top, 0, 0, 1);
                    cv::Mat warped;
                    // With WARP_INVERSE_MAP the matrix leads from the first frame to frame i, so
                    // it isn't inverted.
                    cv::warpPerspective(plane, warped, to_frame.inv() * there * to_frame, plane.size(),
                                        interpolation | cv::WARP_INVERSE_MAP, cv::BORDER_REPLICATE);
                    return warped;
                });
            cv::accumulate(moved, sum);
        }
        cv::Mat mean;
        sum.convertTo(mean, CV_16UC1, 1.0 / kFrames);
        return mean;
    }

    SimulatedCapture capture_;
    std::vector<_tag_RAWImage> frames_;
};

TEST_F(Measure, JudgesKnownPictures) {
    const PictureScore itself = score_of(as_mat(frames_[0]));
    EXPECT_DOUBLE_EQ(itself.gain, 0);
    EXPECT_NEAR(itself.detail, 1, 0.04);
    EXPECT_GT(itself.blocks, 1000);

    const PictureScore blurred = score_of(by_plane(as_mat(frames_[0]), [](const cv::Mat& plane, int, int) {
        cv::Mat soft;
        cv::GaussianBlur(plane, soft, {3, 3}, 0); // the binomial kernel
        return soft;
    }));
    // Weights of 1/4, 1/2, 1/4 both ways leave 9/64 of the variance of independent noise, and 10
    // log10(64/9) is about 8.5 dB.
    EXPECT_NEAR(blurred.dark_gain, 8.5, 0.6);
    EXPECT_NEAR(blurred.detail, 0.6, 0.06);

    const PictureScore whole = score_of(average(cv::INTER_NEAREST)), smooth = score_of(average(cv::INTER_LINEAR));
    // Six independent frames give 10 log10(6), about 7.8 dB. Nearest sampling keeps each frame's
    // noise as it is; linear sampling also mixes neighbours, which gains more and costs detail.
    EXPECT_NEAR(whole.gain, 7.8, 0.6);
    EXPECT_NEAR(whole.detail, 0.9, 0.06);
    EXPECT_NEAR(smooth.gain, 10.5, 0.9);
    EXPECT_NEAR(smooth.detail, 0.82, 0.06);
    EXPECT_LT(smooth.worse, 0.001);
}

TEST_F(Measure, IsNotFooledByTone) {
    const cv::Mat merged = average(cv::INTER_LINEAR);
    cv::Mat lifted = merged.clone(); // brighter in the shadows
    lifted.forEach<std::uint16_t>([&](std::uint16_t& sample, const int* at) {
        // The gain varies along the row, from 3 at the left to 5 near column 393, and works on
        // what lies above black: there 1124 becomes 1524.
        const double gain = 3 + 2 * std::sin(at[1] * 0.004);
        sample = cv::saturate_cast<std::uint16_t>(1024 + (sample - 1024) * gain);
    });
    EXPECT_NEAR(score_of(lifted).gain, score_of(merged).gain, 0.3);

    const PictureScore flat = score_of(cv::Mat(merged.size(), CV_16UC1, cv::Scalar(3000)));
    EXPECT_LT(flat.detail, 0.1);
    const PictureScore black = score_of(cv::Mat(merged.size(), CV_16UC1, cv::Scalar(1024)));
    EXPECT_LT(black.gain, -20);
    EXPECT_GT(black.worse, 0.999);
}

// A merged burst is white-balanced and ends at white.
TEST(MeasureHighlights, AreNoLossWhereTheBalancedPictureIsWhite) {
    const SimulatedCapture capture = simulate(street_scene(1024, 768).dimmed(4), burst(1));
    SimulatedCapture frames = capture;
    const _tag_RAWImage single = frames.records()[0];
    const std::array<float, 4> balance = bayer_spread(single.awb_gain, single.bayer);
    const cv::Mat truth = capture.truth(0);
    const auto ending_at = [&](float white) {
        cv::Mat samples(truth.size(), CV_16UC1);
        samples.forEach<std::uint16_t>([&](std::uint16_t& sample, const int* at) {
            const float light = truth.at<float>(at[0], at[1]) * balance[position(at[1], at[0])];
            // Cut only after balancing: light 0.7 with a balance of 2 is 1.4, and ends at full
            // white.
            sample = cv::saturate_cast<std::uint16_t>(16383 * std::min(light, white));
        });
        return samples;
    };
    const cv::Mat right = ending_at(1), early = ending_at(0.5f);
    // `told` is the balance handed to score() with the picture: the same samples count as losses
    // without it and as none with it.
    const auto worse = [&](const cv::Mat& samples, const std::array<float, 4>& told) {
        return score({view_of<const std::uint16_t>(samples), 0, told}, picture(single), truth).worse;
    };
    EXPECT_GT(worse(right, {1, 1, 1, 1}), 0.005);
    EXPECT_EQ(worse(right, balance), 0);
    EXPECT_GT(worse(early, balance), 0.01); // highlights that are lost too soon still count
}

} // namespace
} // namespace nyxe::sim
