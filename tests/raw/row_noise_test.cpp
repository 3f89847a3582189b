#include "raw/row_noise.h"

#include <gtest/gtest.h>

#include <opencv2/core.hpp>
#include <opencv2/imgproc.hpp>

#include "frame_of.h"

namespace nyxe {

namespace {

constexpr int kWidth = 1536, kHeight = 768, kFrames = 4;
constexpr int kClipped = 1023 << 4; // of a sensor with 10 bits

// A dark wall with level slats, which stand out by `slats`, and a lamp from top to bottom. The hand moves by a few rows
// between two frames.
struct Burst {
    cv::Mat wall;
    std::vector<cv::Mat> samples;
    std::vector<_tag_RAWImage> frames;

    Burst(double slats, double row_noise, int count = kFrames) : wall(kHeight + 100, 1, CV_64FC1) {
        constexpr double kNoise = 60;
        cv::theRNG().state = 7;
        cv::randn(wall, 0, 2 * slats);
        cv::blur(wall, wall, {1, 4});
        wall += 1200;
        for (int i = 0; i < count; ++i) {
            cv::Mat rows(kHeight, 1, CV_64FC1), frame(kHeight, kWidth, CV_64FC1);
            cv::randn(rows, 0, row_noise);
            cv::randn(frame, 0, kNoise);
            frame += cv::repeat(rows + shown(i), 1, kWidth);
            samples.emplace_back();
            frame.convertTo(samples.back(), CV_16UC1);
            lamp(i) = kClipped;
            frames.push_back(frame_of(samples.back()));
        }
    }
    cv::Mat lamp(int frame) const { return samples[static_cast<std::size_t>(frame)].colRange(0, 8); }
    cv::Mat shown(int frame) const { return wall.rowRange(9 * frame, 9 * frame + kHeight); }

    // How far the rows of a frame are from those of the wall.
    double error(int frame) const {
        cv::Mat means;
        cv::reduce(samples[static_cast<std::size_t>(frame)], means, 1, cv::REDUCE_AVG, CV_64F);
        cv::Scalar mean, deviation;
        cv::meanStdDev(means - shown(frame), mean, deviation);
        return deviation[0];
    }
};

} // namespace

TEST(RowNoise, LosesTheOffsetsOfRows) {
    Burst burst(0, 15);
    EXPECT_TRUE(calm_row_noise(burst.frames));
    for (int i = 0; i < kFrames; ++i) {
        EXPECT_LT(burst.error(i), 5.5) << i;
        EXPECT_EQ(cv::norm(burst.lamp(i), cv::NORM_INF), kClipped) << i;
    }
}

// In many frames some rows are alike by chance. Strong offsets must leave neither stripes nor wide bands.
TEST(RowNoise, LosesStrongOffsetsEverywhere) {
    constexpr int kMany = 10;
    Burst burst(0, 100, kMany);
    EXPECT_TRUE(calm_row_noise(burst.frames));
    for (int i = 0; i < kMany; ++i) EXPECT_LT(burst.error(i), 16) << i;
}

TEST(RowNoise, LeavesAnEvenSensorAndWhatTheSceneShows) {
    for (const double slats : {0, 4, 15, 60}) {
        Burst burst(slats, 0);
        EXPECT_FALSE(calm_row_noise(burst.frames)) << slats;
        for (std::size_t i = 0; i < kFrames; ++i)
            EXPECT_EQ(cv::norm(burst.samples[i], Burst(slats, 0).samples[i], cv::NORM_INF), 0) << slats;
    }
    for (const double slats : {15, 60}) {
        Burst burst(slats, 15);
        const double before = burst.error(1);
        calm_row_noise(burst.frames);
        EXPECT_LT(burst.error(1), 1.05 * before) << slats;
    }
}

} // namespace nyxe
