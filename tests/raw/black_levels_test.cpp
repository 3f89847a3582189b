/*
 * Builds synthetic 14-bit frames whose true black, light and noise are known, hands their records
 * to share_black_levels, mend_black and raise_clipped_noise, and compares the resulting levels and
 * sample means. The functions get records, while many checks read the Mat of the Frame: both refer
 * to the same pixels, so a Frame has to outlive its records. For mend_black, shutter and gain are
 * set before BlockMeans are taken, and the darker exposure comes first.
 */
#include "raw/black_levels.h"

#include <gtest/gtest.h>

#include <opencv2/core.hpp>

#include "frame_of.h"
#include "raw/black_model.h"

namespace nyxe {

namespace {

constexpr int kWidth = 1024, kHeight = 512, kStep = 16;

// Four fields beside each other, as a sensor of 10 bits gives them at 14.
struct Frame {
    cv::Mat samples;
    _tag_RAWImage record;

    Frame(double black, std::uint32_t reported, const std::array<double, 4>& light, double noise = 60,
          float gain = 16) {
        // The same seed for each frame gives the same noise pattern, so frames differ by what a
        // test sets and not by chance.
        cv::theRNG().state = 9;
        cv::Mat exact(kHeight, kWidth, CV_64FC1);
        cv::randn(exact, black, noise);
        for (int i = 0; i < 4; ++i) exact(field(i)) += light[static_cast<std::size_t>(i)];
        exact.convertTo(samples, CV_16UC1, 1.0 / kStep); // rounds, and ends at 0
        samples *= kStep;
        record = frame_of(samples);
        record.sensorGain = gain;
        std::fill_n(record.black_level, 4, reported);
    }
    static cv::Rect field(int i) { return {i * kWidth / 4, 0, kWidth / 4, kHeight}; }
    double light(int i) const { return cv::mean(samples(field(i)))[0] - record.black_level[0]; }
};

} // namespace

TEST(BlackLevels, FramesShareTheHighest) {
    const std::array<double, 4> light = {0, 100, 500, 2000};
    Frame frames[] = {{1000, 1000, light}, {1060, 1060, light}, {1030, 1030, light}};
    std::vector<_tag_RAWImage> records;
    for (const Frame& frame : frames) records.push_back(frame.record);
    share_black_levels(records);
    for (std::size_t i = 0; i < records.size(); ++i) {
        for (const std::uint32_t level : records[i].black_level) EXPECT_EQ(level, 1060u);
        for (int field = 0; field < 4; ++field)
            EXPECT_NEAR(cv::mean(frames[i].samples(Frame::field(field)))[0],
                        1060 + light[static_cast<std::size_t>(field)], 2);
    }

    // A level that differs within one frame has to stay as it is instead of being replaced by the
    // shared 1060.
    records[1].black_level[2] = 16; // while others got the usual level
    share_black_levels(records);
    EXPECT_EQ(records[1].black_level[2], 16u);
}

// The darkest exposure has a sixteenth of the light, or a little more where its shutter is late.
TEST(BlackLevels, AreWhereDarkerExposuresShowThem) {
    struct Case {
        const char* what;
        // True blacks of the three frames. The records report 1024 whatever these are; dark_level
        // and burst_level are what mending has to find.
        std::array<double, 3> black; // of the darker exposure, and of the burst
        double late = 1;
        std::uint32_t dark_level = 1024, burst_level = 1024;
        float dark_gain = 16;
        double least_light = 40;
    };
    for (const Case& c : {Case{"as reported", {1024, 1024, 1024}},
                          {"late shutter", {1024, 1024, 1024}, 1.05},
                          {"higher", {1060, 1060, 1060}, 1, 1060, 1060},
                          {"far higher", {2600, 2600, 2600}, 1, 2600, 2600},
                          {"lower", {990, 990, 990}, 1.05, 990, 990},
                          {"another in each frame", {1060, 970, 1070}, 1, 1060, 1024},
                          {"no gain to compare by", {1024, 1024, 1024}, 1, 1024, 1024, 0},
                          {"higher by chance", {1060, 1019, 1029}, 1, 1060, 1024, 16, 0}}) {
        const std::array<double, 4> light = {c.least_light, 200, 500, 6000};
        std::array<double, 4> less = light;
        // At late = 1 a field of 6000 gives 375 in the darker exposure, just what shutters of
        // 1/160 and 1/10 tell. At 1.05 it gives 393.75, and the excess must not pass for black.
        for (double& field : less) field *= c.late / 16;
        const Frame dark(c.black[0], 1024, less), bright(c.black[1], 1024, light), last(c.black[2], 1024, light);
        _tag_RAWImage frames[] = {dark.record, bright.record, last.record};
        frames[0].shutter = 1 / 160.0f;
        frames[0].sensorGain = c.dark_gain;
        frames[1].shutter = frames[2].shutter = 1 / 10.0f;
        std::vector<BlockMeans> blocks(std::begin(frames), std::end(frames));
        mend_black(frames, blocks, 2);
        for (int i = 0; i < 4; ++i) {
            EXPECT_NEAR(frames[0].black_level[i], c.dark_level, 4) << c.what;
            // The burst gets one level for both frames: true blacks of 970 and 1070 have a mean of
            // 1020, within 4 of the expected 1024.
            EXPECT_NEAR(frames[1].black_level[i], c.burst_level, 4) << c.what;
            EXPECT_EQ(frames[2].black_level[i], frames[1].black_level[i]) << c.what;
        }
        // Blocks measured with the old levels would no longer fit the frame, so mend_black has to
        // renew them too.
        EXPECT_NEAR(blocks[0].light(0), BlockMeans(frames[0]).light(0), 0.01) << c.what;
    }
}

TEST(BlackLevels, WhatIsWhiteInEveryExposureIsNotBlack) {
    // 15359 above a black of 1024 is 16383, the top of 14 bits. Light that does not fall with a
    // shutter 16 times shorter looks like an offset, yet black must stay.
    const std::array<double, 4> white = {15359, 15359, 15359, 15359};
    const Frame dark(1024, 1024, white), bright(1024, 1024, white);
    _tag_RAWImage frames[] = {dark.record, bright.record};
    frames[0].shutter = 1 / 160.0f;
    frames[1].shutter = 1 / 10.0f;
    frames[0].sensorGain = frames[1].sensorGain = 1;
    std::vector<BlockMeans> blocks(std::begin(frames), std::end(frames));
    EXPECT_EQ(mend_black(frames, blocks, 1).moved, 0);
    EXPECT_EQ(frames[0].black_level[0], 1024u);
}

// Somebody in white has left before the burst: there the darker exposure shows no less than the others.
TEST(BlackLevels, WhoPassesInWhiteIsNotBlack) {
    using Light = std::array<double, 4>;
    // A quarter of the shutter gives a quarter of the light: 240, 340 and 400 become 60, 85 and
    // 100, but the last field keeps 340. In the second pair the first field has 1500 instead of
    // 50.
    for (const auto& [less, light] : {std::pair(Light{60, 85, 100, 340}, Light{240, 340, 400, 340}),
                                      std::pair(Light{1500, 1000, 2000, 3000}, Light{200, 4000, 8000, 12000})}) {
        const Frame dark(1024, 1024, less), bright(1024, 1024, light);
        _tag_RAWImage frames[] = {dark.record, bright.record};
        frames[0].shutter = 1 / 40.0f;
        frames[1].shutter = 1 / 10.0f;
        std::vector<BlockMeans> blocks(std::begin(frames), std::end(frames));
        EXPECT_EQ(mend_black(frames, blocks, 1).moved, 0) << light[0];
        EXPECT_EQ(frames[0].black_level[0], 1024u) << light[0];
    }
}

TEST(BlackLevels, ClippedNoiseMakesNoLight) {
    const std::array<double, 4> light = {0, 30, 120, 2000};
    for (const std::uint32_t reported : {0, 1024}) {
        // With black at 0, noise below it is cut off, which lifts the means of dark fields: no
        // light reads as about 24, which is 60 / sqrt(2 pi), and 30 reads as about 42.
        Frame frame(0, reported, light);
        EXPECT_TRUE(raise_clipped_noise({&frame.record, 1}, kStep));
        for (int i = 0; i < 4; ++i) EXPECT_NEAR(frame.light(i), light[static_cast<std::size_t>(i)], 6) << reported;
    }

    Frame usual(1024, 1024, light);
    EXPECT_FALSE(raise_clipped_noise({&usual.record, 1}, kStep));
}

// At low gain, samples may have half as much noise as at 16 times that, or too little to tell.
TEST(BlackLevels, ClippedNoiseIsThatOfEachGain) {
    const std::array<double, 4> light = {0, 30, 120, 2000}, darker = {0, 2, 8, 120};
    for (const double noise : {30, 2}) {
        // Noise of 2 is an eighth of a step, so the unlit field rounds to 0 nearly everywhere and
        // shows no spread. The bright frame must still be corrected by its own noise of 60.
        const Frame dark(0, 1024, darker, noise, 1), bright(0, 1024, light);
        _tag_RAWImage frames[] = {dark.record, bright.record};
        EXPECT_TRUE(raise_clipped_noise(frames, kStep));
        for (int i = 0; i < 4; ++i)
            EXPECT_NEAR(cv::mean(bright.samples(Frame::field(i)))[0] - frames[1].black_level[0],
                        light[static_cast<std::size_t>(i)], 6)
                << noise;
    }
}

} // namespace nyxe
