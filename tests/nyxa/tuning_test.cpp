/*
 * Checks the tuning that a capture gets from its scene: mode, state, gain, light, faces, exposures
 * and merge methods. The tests go through tune(), which takes a Scene and, where wanted, the
 * caller's user_param, and they compare fields of the CaptureTuning that comes back. Members that
 * a scene does not name keep the defaults of Scene, so a row states just what matters to it. No
 * state is shared between the tests.
 */
#include <set>

#include <gtest/gtest.h>

#include "nyxa/tune.h"

namespace nyxe {

using test::Scene;
using test::tune;

TEST(Tuning, UnknownModesGetTheBase) {
    const CaptureTuning t = tune({});
    EXPECT_EQ(t.ai_intensity, 85);
    EXPECT_EQ(t.ai_intensity_low, 90);
    EXPECT_EQ(t.tone_length, 10);
    EXPECT_EQ(t.tone_contrast, 10);
    EXPECT_FLOAT_EQ(t.csvar, 2.61f);
    EXPECT_EQ(t.ghost_base_thr, 15);
    EXPECT_EQ(t.vanto_strength, 75);
    EXPECT_EQ(t.vanto_level, 5);
    EXPECT_EQ(t.sharpness, 0);
    // A float division: 100 / 15000.0f is about 0.0067 and the sum about 0.0167. With two integers
    // the quotient would be 0.
    EXPECT_FLOAT_EQ(t.lowlow_level, 100 / 15000.0f + 0.01f);
    EXPECT_FLOAT_EQ(t.wavelet_threshold, 1.0f);
    EXPECT_EQ(t.demosaic_mode, 1);
}

TEST(Tuning, ModesByGainLightAndFaces) {
    struct Case {
        Scene scene;
        // A pointer to a member lets one table check different fields. It fits integer fields
        // alone, so the float ones are checked after the loop.
        std::int32_t effect_param::*field;
        int expected;
    };
    using P = effect_param;
    // Rows that differ in a single input pin where a value switches. In mode 1869 a gain of 255
    // still gives 80 and 256 gives 50; in mode 5393 a gain of 10 brightens by 30 and 10.5 by
    // nothing. The last two rows try huge light and huge gain.
    const Case cases[] = {
        {{.mode = 1548, .gain = 300, .lux = 470}, &P::bright_ness, -10},
        {{.mode = 1548, .gain = 300, .lux = 470}, &P::tone_length, 0},
        {{.mode = 1548, .gain = 300, .lux = 530}, &P::bright_ness, -40},
        {{.mode = 513, .lux = 470}, &P::ai_intensity, 90},
        {{.mode = 513, .lux = 470, .faces = true}, &P::ai_intensity, 87},
        {{.mode = 513, .lux = 460, .faces = true}, &P::ai_intensity, 80},
        {{.mode = 513, .faces = true}, &P::bright_ness, 20},
        {{.mode = 529, .lux = 501, .faces = true}, &P::sharpness, 80},
        {{.mode = 529, .lux = 500, .faces = true}, &P::ai_intensity, 80},
        {{.mode = 529, .lux = 500, .faces = true}, &P::bright_ness, 40},
        {{.mode = 1853, .gain = 39}, &P::tone_length, 2},
        {{.mode = 1853, .gain = 45}, &P::bright_ness, -30},
        {{.mode = 1869, .gain = 256}, &P::ai_intensity, 50},
        {{.mode = 1869, .gain = 255}, &P::ai_intensity, 80},
        {{.mode = 1871, .gain = 31, .lux = 425}, &P::bright_ness, -15},
        {{.mode = 2333, .gain = 30}, &P::sharpness, 70},
        {{.mode = 4099, .gain = 61}, &P::bright_ness, 0},
        {{.mode = 4099, .gain = 100}, &P::bright_ness, -7},
        {{.mode = 4099, .gain = 33}, &P::tone_length, 9},
        {{.mode = 5380, .gain = 50}, &P::ai_intensity, 64},
        {{.mode = 5381, .lux = 455}, &P::purple_reduce_low, 25},
        {{.mode = 5393, .gain = 10}, &P::bright_ness, 30},
        {{.mode = 5393, .gain = 10.5f}, &P::bright_ness, 0},
        {{.mode = 530, .state = 3}, &P::ai_intensity, 93},
        {{.mode = 5400, .state = 3, .sensor_gain = 60}, &P::ai_intensity, 73},
        {{.mode = 5400, .state = 3, .sensor_gain = 100}, &P::ai_intensity, 78},
        {{.mode = 5400, .state = 3, .sensor_gain = 60}, &P::bright_ness, -32},
        {{.mode = 2330, .state = 3, .gain = 100}, &P::ai_intensity, 70},
        {{.mode = 5389, .lux = 485, .scene_mode = 6}, &P::bright_ness, 0},
        {{.mode = 5389, .lux = 495, .scene_mode = 6}, &P::bright_ness, -5},
        {{.mode = 512, .scene_mode = 6}, &P::tone_length, 8},
        {{.lux = 0x80000000, .scene_mode = 6}, &P::bright_ness, 0},
        {{.mode = 2330, .state = 3, .gain = 1.5e9f}, &P::ai_intensity, 70},
    };
    for (const Case& c : cases)
        EXPECT_EQ(tune(c.scene).*c.field, c.expected) << "mode " << c.scene.mode << " gain " << c.scene.gain << " lux "
                                                      << c.scene.lux << " faces " << c.scene.faces;
    EXPECT_FLOAT_EQ(tune({.mode = 2323, .lux = 530, .faces = true}).csvar, 0.36f + 1 + 1);
    // With the row below it, this places the switch between gains 300 and 310.
    EXPECT_FLOAT_EQ(tune({.mode = 528, .gain = 310, .sensor_gain = 16}).lsc_strength, 0.1f);
    EXPECT_FLOAT_EQ(tune({.mode = 528, .gain = 300, .sensor_gain = 16}).lsc_strength, 0.5f);
}

// Lit windows show a darker exposure beside the merged frame, with the noise of a single frame.
TEST(Tuning, WindowsHaveNoMoreGrainThanTheWallAroundThem) {
    for (const int mode : {528, 530, 1634})
        for (const float gain : {2.0f, 16.0f, 100.0f}) {
            const CaptureTuning t = tune({.mode = mode, .state = 3, .gain = gain, .ev = {-4, -2, 0, 0, 0, 0}});
            // Relative noise goes with the square root of the light, so each factor of four counts
            // as 2.
            const double noisier = 2 * 2; // a quarter of the light, four frames merged
            // What an intensity lacks to 100 is taken as the grain left. At an ai_intensity of 80
            // the wall keeps 20, so (100 - low) * 4 may reach 24 and low must be at least 94. The
            // added term forgives rounding by one whole step of low.
            EXPECT_LE((100 - t.ai_intensity_low) * noisier, 100 - t.ai_intensity + noisier) << mode << " gain " << gain;
        }
    Scene scene = {.mode = 1634, .state = 3};
    const int as_tuned = tune(scene).ai_intensity_low;
    scene.ev = {-4, -2, 0, 0, 0, 0};
    EXPECT_GT(tune(scene).ai_intensity_low, as_tuned);
    // The dark exposures stay in the scene, so it is the methods alone that take the raise back.
    scene.methods = plain_methods(3);
    EXPECT_EQ(tune(scene).ai_intensity_low, as_tuned);
}

// Where there is no GPU. VANTO is better and quicker, so whoever doesn't ask for the other gets it.
TEST(Tuning, FewModesMergePatchByPatch) {
    // Index 0 collects the modes of state 2, index 1 those of state 3. Comparing whole sets
    // catches a mode too many as well as one missing.
    std::set<int> by_patches[2];
    for (const int state : {2, 3})
        for (int mode = 0; mode < 6000; ++mode)
            if (tune({.mode = mode, .state = state}).merge_mode != MergeMode::kVanto)
                by_patches[state - 2].insert(mode);
    std::set<int> expected = {513, 514, 2315, 2317, 2322, 2323, 2326, 2327, 2331, 2332, 2333, 2334};
    EXPECT_EQ(by_patches[1], expected);
    // Mode 2330 merges by patches in state 2 but not in state 3, so state 3 has to be compared
    // before this insertion.
    expected.insert(2330);
    EXPECT_EQ(by_patches[0], expected);
}

TEST(Tuning, TheCallersValuesWinWithinTheirRange) {
    user_param user;
    user.present = 1;
    // Has to come before the single words are set. Words left at kNoOverride keep the tuned value,
    // as tone_length shows with its 10.
    std::fill_n(user.words, 12, user_param::kNoOverride);
    user.words[0] = -100;
    user.words[1] = 500;
    user.words[7] = 120;
    user.words[9] = 99;
    const CaptureTuning t = tune({}, user);
    EXPECT_EQ(t.bright_ness, -100);
    EXPECT_EQ(t.curve_shadow, 500);
    // The base value, neither 120 nor 120 cut down to a limit: a value out of range is ignored,
    // not clamped.
    EXPECT_EQ(t.ai_intensity, 85);
    EXPECT_EQ(t.sharpness, 99);
    EXPECT_EQ(t.tone_length, 10);
}

} // namespace nyxe
