// Takes pictures of simulated scenes with the exported functions, and judges them against the truth.
#pragma once

#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

#include <gtest/gtest.h>
#include <opencv2/imgproc.hpp>

#include "night_shot/shot.h"
#include "simulator/lights.h"
#include "simulator/measure.h"

namespace nyxe::tools {
// Two darker exposures, one that is far darker, or one that is a little darker.
inline const std::vector<sim::Exposure> kUsual = {{-4}, {-2}, {}, {}, {}}, kFar = {{-4}, {}, {}, {}},
                                        kNear = {{-2}, {}, {}};

// The patch is given in picture coordinates and moved by the margin of the light planes. It
// replaces the light that was there, in the order red, green, blue, and must lie within the
// planes.
inline void paint(sim::Scene& scene, const cv::Rect& patch, const cv::Vec3f& light) {
    for (int i = 0; i < 3; ++i)
        scene.light[static_cast<std::size_t>(i)](patch + cv::Point(sim::Scene::kMargin, sim::Scene::kMargin))
            .setTo(light[i]);
}

// A test first sets the fields it needs, then calls shoot(), then asks for measurements. These
// read the latest capture and shot, so none of them may come before the first shoot(). A failed
// ASSERT leaves shoot() but not the test that called it.
class Quality : public testing::Test {
protected:
    void shoot(const sim::Scene& scene, const sim::CaptureSettings& settings = {}) {
        shoot(sim::simulate(scene, settings));
    }

    void shoot(const sim::SimulatedCapture& capture, int camera_mode = 544) {
        capture_.emplace(capture);
        // The library gets a copy. The original keeps the truth, the faces and the motion between
        // frames for the judgement afterwards.
        Capture frames = *capture_;
        frames.camera_mode = camera_mode;
        frames.scene_mode = scene_mode;
        if (!reports_faces) frames.faces.clear();
        shot_ = shoot_exported(frames, camera_state);
        ASSERT_EQ(shot_.result, KEL_NYXE_OK);
        ASSERT_EQ(shot_.record.ending, Ending::kFused);
        // Must come before the next line, which uses the reference as an index.
        ASSERT_GE(shot_.record.reference, 0);
        ASSERT_EQ(capture_->frames[static_cast<std::size_t>(shot_.record.reference)].ev, 0);
        if (scene_mode == 0) expect_valid_part_in_every_exposure();
    }

    void expect_valid_part_in_every_exposure() const {
        const __tag_rect& rect = shot_.rect;
        EXPECT_GT(rect.right - rect.left, capture_->width - 100);
        EXPECT_GT(rect.bottom - rect.top, capture_->height - 100);
        // Relies on the darker exposures coming first and ends at the first frame that is not
        // darker. There is one, since shoot() has found a reference with an exposure value of 0.
        for (int darker = 0; capture_->frames[static_cast<std::size_t>(darker)].ev < 0; ++darker) {
            const cv::Matx33d to_darker = capture_->homography(shot_.record.reference, darker);
            for (const int x : {rect.left, rect.right - 1})
                for (const int y : {rect.top, rect.bottom - 1}) {
                    // A homography gives homogeneous coordinates, hence the division by the third.
                    // The rectangle excludes its right and lower edges, so a corner may lie up to
                    // one sample outside the frame on each side.
                    const cv::Vec3d place = to_darker * cv::Vec3d(x, y, 1);
                    EXPECT_TRUE(cv::Rect2d(-1, -1, capture_->width + 1, capture_->height + 1)
                                    .contains({place[0] / place[2], place[1] / place[2]}))
                        << "exposure " << darker << " has not seen " << x << ", " << y << place;
                }
        }
    }

    sim::Picture picture() const { return {{shot_.samples.data(), capture_->width, capture_->height}, 0}; }

    // The samples at one position of the Bayer cells inside a patch, after white balance.
    cv::Mat colour(const cv::Rect& patch, int position) const {
        // Positions count through a cell by rows: red, green, green, blue. Position 2, for
        // example, reads column 0 of row 1. The patch must start at even coordinates, or the gains
        // meet the wrong colours.
        constexpr float kGains[4] = {1.9f, 1, 1, 1.6f};
        cv::Mat plane(patch.height / 2, patch.width / 2, CV_32FC1);
        for (int y = 0; y < plane.rows; ++y)
            for (int x = 0; x < plane.cols; ++x)
                plane.at<float>(y, x) = kGains[position] * picture().samples.at(patch.x + 2 * x + position % 2,
                                                                                patch.y + 2 * y + position / 2);
        return plane;
    }

    // The darkest sample of all colours: near 1023 where a lamp is white without a speckle.
    double darkest(const cv::Rect& patch) const {
        double darkest[4];
        for (int position = 0; position < 4; ++position) cv::minMaxLoc(colour(patch, position), &darkest[position]);
        return *std::min_element(darkest, darkest + 4);
    }

    // Red and blue, as shares of green.
    std::pair<double, double> tint(const cv::Rect& patch) const {
        // Averages first and divides afterwards, so that single noisy samples hardly count.
        // Neutral gray gives 1 for both: means of 300 in red, 200 in green and 180 in blue give
        // 1.5 and 0.9.
        const double green = (cv::mean(colour(patch, 1))[0] + cv::mean(colour(patch, 2))[0]) / 2;
        return {cv::mean(colour(patch, 0))[0] / green, cv::mean(colour(patch, 3))[0] / green};
    }

    double median() const {
        std::vector<std::uint16_t> samples = shot_.samples;
        const auto middle = samples.begin() + static_cast<std::ptrdiff_t>(samples.size() / 2);
        std::nth_element(samples.begin(), middle, samples.end());
        return *middle;
    }

    sim::PictureScore score() {
        const int reference = shot_.record.reference;
        // The yardstick is the single frame that the shot took as its reference, judged against
        // the same truth and within the same valid part.
        const _tag_RAWImage single = capture_->records()[static_cast<std::size_t>(reference)];
        return sim::score(picture(), sim::picture(single), capture_->truth(reference), &shot_.rect);
    }

    int camera_state = 3;
    int scene_mode = 0;
    bool reports_faces = true;
    std::optional<sim::SimulatedCapture> capture_;
    Shot shot_;
};

} // namespace nyxe::tools
