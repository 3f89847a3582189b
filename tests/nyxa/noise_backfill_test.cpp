/*
 * Fills a 2 x 2 frame with one noisy level and another with one denoised level, runs the backfill
 * in place on the second, and compares one red and one green sample.
 */
#include "nyxa/denoise/noise_backfill.h"

#include <gtest/gtest.h>

namespace nyxe {

TEST(NoiseBackfill, GivesBackTheShareThatWasAskedFor) {
    struct Case {
        int intensity;
        float red_gain;
        int noisy, denoised;
        int red, green;
    };
    // The intensity is the percentage kept of the denoised value. Noise returned to red is divided
    // by its gain: from 1300 and 900 at 50, green regains 200, but red at gain 2 only 100. A gain
    // of 0.25 returns no more than the noisy value.
    const Case cases[] = {{100, 1, 500, 900, 900, 900},   {0, 1, 500, 900, 500, 500},
                          {50, 1, 800, 900, 850, 850},    {50, 1, 799, 900, 849, 849},
                          {50, 2, 1300, 900, 1000, 1100}, {50, 1, 0, 40000, 20000, 20000},
                          {0, 0.25f, 500, 900, 500, 500}};
    for (const Case& c : cases) {
        std::uint16_t noisy[4];
        std::uint16_t denoised[4];
        std::fill_n(noisy, 4, static_cast<std::uint16_t>(c.noisy));
        std::fill_n(denoised, 4, static_cast<std::uint16_t>(c.denoised));
        _tag_RAWImage frame;
        frame.width = frame.height = 2;
        frame.step = 4;
        frame.bayer = ZBP_GRBG;
        frame.awb_gain[0] = c.red_gain;
        _tag_RAWImage target = frame;
        frame.data = noisy;
        target.data = denoised;
        backfill_raw_noise(frame, target, c.intensity);
        EXPECT_EQ(denoised[1], c.red) << c.intensity;
        EXPECT_EQ(denoised[0], c.green) << c.intensity;
    }
}

} // namespace nyxe
