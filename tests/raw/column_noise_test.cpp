#include "raw/black_model.h"

#include <gtest/gtest.h>

#include <opencv2/core.hpp>
#include <opencv2/imgproc.hpp>

#include "frame_of.h"

namespace nyxe {

namespace {

constexpr int kWidth = 1024, kHeight = 768, kBlack = 1024, kFrames = 4;

// A dark wall with upright slats and a lamp at its end, first with a sixteenth of the light. The hand moves between the
// frames.
struct Capture {
    cv::Mat offsets; // of the columns
    std::vector<cv::Mat> samples;
    std::vector<_tag_RAWImage> frames;

    explicit Capture(const cv::Mat& columns, double slats = 0) : offsets(columns) {
        cv::theRNG().state = 7;
        cv::Mat wall(1, kWidth + 100, CV_64FC1);
        cv::randn(wall, 0, 2 * slats);
        cv::blur(wall, wall, {4, 1});
        wall = cv::max(wall + 300, 0);
        wall.colRange(0, 60) = 9000;
        for (int i = 0; i < kFrames; ++i) {
            cv::Mat frame(kHeight, kWidth, CV_64FC1);
            cv::randn(frame, kBlack, 60);
            frame += cv::repeat(light(wall, i) + offsets, kHeight, 1);
            samples.emplace_back();
            frame.convertTo(samples.back(), CV_16UC1);
            frames.push_back(frame_of(samples.back()));
            frames.back().shutter = i == 0 ? 1 / 160.0f : 1 / 10.0f;
            std::fill_n(frames.back().black_level, 4, kBlack);
        }
        shown = light(wall, 1);
    }
    static cv::Mat light(const cv::Mat& wall, int frame) {
        return wall.colRange(9 * frame, 9 * frame + kWidth) / (frame == 0 ? 16 : 1);
    }

    bool calm() {
        std::vector<BlockMeans> blocks(frames.begin(), frames.end());
        const BlackModel found = mend_black(frames, blocks, kFrames - 1);
        return !found.columns.empty() || !found.glow.empty();
    }

    // How far the columns of the second frame are from those of the wall. Beside the lamp nobody sees them.
    double error() const {
        cv::Mat means;
        cv::reduce(samples[1], means, 0, cv::REDUCE_AVG, CV_64F);
        cv::Scalar mean, deviation;
        cv::meanStdDev(means - shown - kBlack, mean, deviation, shown < 2000);
        return deviation[0];
    }

    cv::Mat shown;
};

cv::Mat even() { return cv::Mat::zeros(1, kWidth, CV_64FC1); }

} // namespace

TEST(ColumnNoise, ColumnsLoseTheirOffsets) {
    cv::Mat each = even(), halves = even(), glowing = even();
    cv::randn(each, 0, 25);
    halves.colRange(kWidth / 2, kWidth) = 40;
    glowing.at<double>(301) = 500;
    for (const cv::Mat& offsets : {each, halves, glowing}) {
        Capture capture(offsets, 20);
        ASSERT_GT(capture.error(), 15);
        EXPECT_TRUE(capture.calm());
        EXPECT_LT(capture.error(), 7);
    }
}

TEST(ColumnNoise, ALampThatMovesAwayIsNoOffset) {
    cv::Mat each = even();
    cv::randn(each, 0, 25);
    Capture capture(each, 20);
    capture.samples[0](cv::Rect(500, 300, 40, 40)) += 900; // the others are taken later
    EXPECT_TRUE(capture.calm());
    EXPECT_NEAR(cv::mean(capture.samples[1].colRange(510, 530))[0],
                kBlack + cv::mean(capture.shown.colRange(510, 530))[0], 8);
}

TEST(ColumnNoise, LeavesAnEvenSensorAndWhatTheSceneShows) {
    for (const double slats : {0, 20, 100}) {
        Capture capture(even(), slats);
        EXPECT_FALSE(capture.calm()) << slats;
    }
}

// One shutter is a little shorter than half of the longest, and one a little longer.
TEST(ColumnNoise, ExposuresOfHalfTheLightTellNoOffsets) {
    Capture capture(even());
    for (std::size_t i = 0; i < kFrames; ++i) {
        cv::randn(capture.samples[i], kBlack + (i < 2 ? 15 : 30), 60);
        capture.frames[i].shutter = i == 0 ? 0.049f : i == 1 ? 0.0501f : 0.1f;
    }
    std::vector<BlockMeans> blocks(capture.frames.begin(), capture.frames.end());
    EXPECT_TRUE(mend_black(capture.frames, blocks, 2).columns.empty());
}

} // namespace nyxe
