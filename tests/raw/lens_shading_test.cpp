/*
 * Checks the two steps that even out a lens: lsc_resize spreads a coarse grid of gains and the
 * white balance over a map with one gain for each sample, and apply_lsc_digitalgain takes the
 * black level off a frame and multiplies it by that map in place. In the map 1024 stands for a
 * gain of 1. The tests look at the map alone, then at both steps together on a shaded field, and
 * last at limits and padded rows.
 */
#include "raw/lens_shading.h"

#include <gtest/gtest.h>

namespace nyxe {

namespace {

constexpr int kWidth = 96;
constexpr int kHeight = 64;

_tag_RAWImage frame_over(cv::Mat& samples, int depth) {
    _tag_RAWImage frame;
    frame.data = samples.ptr<std::uint16_t>();
    frame.width = samples.cols;
    frame.height = samples.rows;
    frame.step = static_cast<int>(samples.step);
    frame.depth = depth;
    return frame;
}

// Gains that grow from 1 in the centre to 3 in the corners, a little differently for each colour.
float falloff_gain(int channel, double u, double v) {
    // The square of the distance is 0.5 in a corner, which gives 1 + 4 * 0.5 = 3 for channel 0 and
    // 3.3 for channel 3.
    const double r2 = (u - 0.5) * (u - 0.5) + (v - 0.5) * (v - 0.5);
    return static_cast<float>(1 + (4 + 0.2 * channel) * r2);
}

// The outermost points of the grid lie on the edges of the frame, as col / (lsc_w - 1) runs from 0
// to 1. Each channel is stored row by row.
_tag_KEL_LenshadingTable measured_grid() {
    _tag_KEL_LenshadingTable grid;
    grid.enable_lsc = 1;
    for (int channel = 0; channel < 4; ++channel)
        for (int row = 0; row < grid.lsc_h; ++row)
            for (int col = 0; col < grid.lsc_w; ++col)
                grid.table[channel][col + grid.lsc_w * row] =
                    falloff_gain(channel, col / (grid.lsc_w - 1.0), row / (grid.lsc_h - 1.0));
    return grid;
}

} // namespace

TEST(LensShading, WithoutAGridOnlyWhiteBalanceIsLeft) {
    const _tag_KEL_LenshadingTable grid;
    const float wb[3] = {2.0f, 1.0f, 1.5f};
    // One line for each Bayer order, with the cell read from left to right and from top to bottom.
    // Red has 2 * 1024, blue 1.5 * 1024, and both greens stay at 1024.
    const int expected[4][4] = {
        {2048, 1024, 1024, 1536}, {1024, 2048, 1536, 1024}, {1024, 1536, 2048, 1024}, {1536, 1024, 1024, 2048}};
    for (int bayer = 0; bayer < 4; ++bayer) {
        cv::Mat map(kHeight, kWidth, CV_16UC1);
        lsc_resize(grid, map, bayer, wb);
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; ++x)
                ASSERT_EQ(map.at<std::uint16_t>(y, x), expected[bayer][y % 2 * 2 + x % 2]) << bayer;
    }
}

TEST(LensShading, FlattensAVignettedField) {
    const float wb[3] = {1, 1, 1};
    const int channels[4] = {0, 1, 2, 3}; // of an RGGB frame
    cv::Mat samples(kHeight, kWidth, CV_16UC1);
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x) {
            const int channel = channels[y % 2 * 2 + x % 2];
            // The whole-number division x / 2 gives the cell, so all four samples of a cell are
            // taken at its centre. The first one lies at 0.5 / 48 of the width.
            const float gain = falloff_gain(channel, (x / 2 + 0.5) / (kWidth / 2), (y / 2 + 0.5) / (kHeight / 2));
            // The shade falls on the light only, not on the black level: a gain of 3 leaves 1024 +
            // 2000 = 3024.
            samples.at<std::uint16_t>(y, x) = static_cast<std::uint16_t>(1024 + 6000 / gain + 0.5f);
        }
    cv::Mat map(kHeight, kWidth, CV_16UC1);
    lsc_resize(measured_grid(), map, ZBP_RGGB, wb);
    _tag_RAWImage frame = frame_over(samples, 14);
    std::fill_n(frame.black_level, 4, 1024u);
    apply_lsc_digitalgain(frame, map);
    double low = 0;
    double high = 0;
    cv::minMaxLoc(samples, &low, &high);
    // Once black is gone, the rest is stretched to reach white again: 6000 * 16383 / 15359 is
    // about 6400.
    const double expected = 6000.0 * 16383 / (16383 - 1024);
    EXPECT_GT(low, expected * 0.985);
    EXPECT_LT(high, expected * 1.015);
}

TEST(LensShading, BlackWhiteAndDigitalGain) {
    struct Case {
        int sample, black, map;
        float gain;
        int expected;
    };
    // In the case against overflow the product is about 1023 * 64 * 100000, over six billion and
    // more than 32 bits hold, and it still has to end at white.
    const Case cases[] = {{1023, 64, 1024, 1, 1022},      // the stretch factor is rounded down
                          {40, 64, 4096, 1, 0},           // below black
                          {500, 0, 1024, 1, 500},         // untouched
                          {300, 0, 1024, 2, 600},         //
                          {900, 0, 1024, 2, 1023},        // clipped
                          {1023, 0, 65535, 100000, 1023}, // no overflow
                          {1000, 1023, 1024, 1, 0},       // nothing above black
                          {500, 0, 1024, NAN, 500}};      // a gain that cannot be used
    for (const Case& c : cases) {
        cv::Mat samples(2, 18, CV_16UC1, cv::Scalar(c.sample));
        const cv::Mat map(2, 18, CV_16UC1, cv::Scalar(c.map));
        _tag_RAWImage frame = frame_over(samples, 10);
        std::fill_n(frame.black_level, 4, static_cast<std::uint32_t>(c.black));
        frame.ispGain = c.gain;
        apply_lsc_digitalgain(frame, map);
        EXPECT_EQ(cv::countNonZero(samples != c.expected), 0) << c.sample << " " << c.black << ": " << samples;
    }
}

TEST(LensShading, PaddedRowsStayUntouched) {
    cv::Mat padded(kHeight, kWidth + 16, CV_16UC1, cv::Scalar(100));
    // The view is 96 samples wide but keeps the step of the 112 below it, so rows have to be found
    // by the step and not by the width.
    cv::Mat inner = padded.colRange(0, kWidth);
    const cv::Mat map(kHeight, kWidth, CV_16UC1, cv::Scalar(2048));
    apply_lsc_digitalgain(frame_over(inner, 10), map);
    EXPECT_EQ(cv::countNonZero(inner != 200), 0);
    EXPECT_EQ(cv::countNonZero(padded.colRange(kWidth, kWidth + 16) != 100), 0);
}

} // namespace nyxe
