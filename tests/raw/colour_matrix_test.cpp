/*
 * Sends uniform images of 14 bits through linear_srgb and compares the first and the last pixel
 * with fixed results.
 */
#include "raw/colour_matrix.h"

#include <gtest/gtest.h>

namespace nyxe {

TEST(ColourMatrix, KeepsGrayAndStaysWithinTheRange) {
    constexpr float kMatrix[] = {1.6328125f,  -0.6171875f, -0.015625f,  -0.171875f, 1.3828125f,
                                 -0.2109375f, 0.125f,      -0.6046875f, 1.4796875f};
    // Each row of the matrix adds up to 1, which keeps gray. Fractions are dropped, not rounded:
    // 1000, 2000, 3000 give 351.56 in the first channel, stored as 351. The 26125 from 16000 ends
    // at 16383.
    const struct {
        cv::Vec3w from, to;
    } cases[] = {{{5001, 5001, 5001}, {5001, 5001, 5001}},
                 {{16383, 16383, 16383}, {16383, 16383, 16383}},
                 {{10000, 0, 0}, {16328, 0, 1250}}, // none of them wraps below black
                 {{16000, 0, 0}, {16383, 0, 2000}},
                 {{1000, 2000, 3000}, {351, 1960, 3354}}};
    for (const auto& c : cases) {
        cv::Mat image(3, 11, CV_16UC3, cv::Scalar(c.from[0], c.from[1], c.from[2]));
        linear_srgb(image, kMatrix, 14);
        EXPECT_EQ(image.at<cv::Vec3w>(0, 0), c.to);
        EXPECT_EQ(image.at<cv::Vec3w>(2, 10), c.to);
    }
}

} // namespace nyxe
