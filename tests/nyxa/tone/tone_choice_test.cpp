/*
 * Feeds choose_tone a small gray thumbnail with gains, lux index and face data, and checks the
 * face_gamma and hdr_bit_offset that it returns. Calls without a method are mostly held to
 * tolerances and comparisons, calls with Method::kPlain to exact borders and sums. Lambdas and
 * loops change one SceneLight in place, so a field set for one call stays in force until it is
 * overwritten.
 */
#include "nyxa/tone/tone_choice.h"

#include <cmath>

#include <gtest/gtest.h>

namespace nyxe {
namespace {

// In camera states other than 3 and 6 a face in the shade comes out brighter, and less so in the dark.
TEST(ToneChoice, LiftsAFaceInTheShade) {
    effect_param tuning;
    tuning.demosaic_mode = 1;
    tuning.face_lum_ref = 128;
    tuning.face_gamma = 1.01f;
    tuning.face_gamma_exp = 0.6f;
    SceneLight light = {cv::Mat(8, 8, CV_8UC1, cv::Scalar(90))};
    light.faces = true;
    // The result carries the exponent 0.6. Raising it to 1 / 0.6 takes that off, so the expected
    // numbers below are plain brightness ratios.
    const auto lift = [&](float total_gain, float face_gain) {
        light.total_gain = total_gain;
        light.face_gain = face_gain;
        return std::pow(choose_tone(light, tuning).face_gamma, 1 / tuning.face_gamma_exp);
    };
    EXPECT_NEAR(lift(64, 1), 1.01, 1e-4);
    // Of the face gain beyond 1, half counts at a total gain of 64 and a quarter at 128: 1 + 0.5 /
    // 2 = 1.25 and 1 + 0.5 / 4 = 1.125.
    EXPECT_NEAR(lift(64, 1.5f), 1.25, 1e-4);
    EXPECT_NEAR(lift(128, 1.5f), 1.125, 1e-4);
    light.faces = false;
    // Without a face the tuned value comes back as it is, with no exponent applied.
    EXPECT_EQ(choose_tone(light, tuning).face_gamma, tuning.face_gamma);
}

TEST(ToneChoice, LiftsDarkFacesInLinearFusionsWhereTheTuningAsksForIt) {
    effect_param tuning;
    tuning.face_gamma = 1.01f;
    tuning.face_gamma_exp = 0.6f;
    SceneLight light = {cv::Mat(8, 8, CV_8UC1, cv::Scalar(90))};
    light.faces = true;
    light.face_lum = 80;
    EXPECT_EQ(choose_tone(light, tuning).face_gamma, tuning.face_gamma);
    tuning.face_gamma_on = 1;
    EXPECT_FLOAT_EQ(choose_tone(light, tuning).face_gamma, std::pow(95 / 80.0f, 0.6f));
    light.face_lum = 20;
    // 95 / 20 would be a lift of 4.75, so the limit of 1.25 applies, and the exponent comes after
    // it.
    EXPECT_FLOAT_EQ(choose_tone(light, tuning).face_gamma, std::pow(1.25f, 0.6f));
}

// There is nothing to lift in it but noise.
TEST(ToneChoice, ABlackSceneIsNotLifted) {
    SceneLight light = {cv::Mat(8, 8, CV_8UC1, cv::Scalar(5))};
    const auto offset = [&](float total_gain, std::uint32_t lux_index) {
        light.total_gain = total_gain;
        light.lux_index = lux_index;
        return choose_tone(light, {}).hdr_bit_offset;
    };
    EXPECT_GT(offset(160, 500), 0.4f);
    // Either condition is enough: the lux index rises from 500 to 520 here, the gain from 160 to
    // 400 in the next line.
    EXPECT_NEAR(offset(160, 520), 0, 1e-6);
    EXPECT_NEAR(offset(400, 500), 0, 1e-6);
}

// Small faces are found in one shot and not in the next.
TEST(ToneChoice, OnlyCloseFacesDecide) {
    SceneLight light = {cv::Mat(8, 8, CV_8UC1, cv::Scalar(15))};
    const auto offset = [&](bool faces, float size) {
        light.faces = faces;
        light.face_lum = 150;
        light.face_size = size;
        return choose_tone(light, {}).hdr_bit_offset;
    };
    // A face size of 0.05 must give exactly the offset of a picture without faces, although its
    // luminance of 150 is far from the 15 around it.
    EXPECT_EQ(offset(true, 0.05f), offset(false, 0));
    EXPECT_LT(offset(true, 0.2f), offset(false, 0) - 0.2f);
}

TEST(ToneChoice, FollowsTheGainWithoutAJump) {
    for (const int level : {15, 60, 150}) {
        SceneLight light = {cv::Mat(20, 20, CV_8UC1, cv::Scalar(level))};
        light.total_gain = 10;
        float before = choose_tone(light, {}).hdr_bit_offset;
        // Compares neighbours 2 apart in gain, so the offset may drift far over the whole range
        // but not by more than 0.1 in one step. The first round compares gain 10 with itself.
        for (; light.total_gain < 200; light.total_gain += 2) {
            const float now = choose_tone(light, {}).hdr_bit_offset;
            EXPECT_NEAR(now, before, 0.1f) << level << " at " << light.total_gain;
            before = now;
        }
    }
}

// Who passes in white does not darken a dark street, nor the portrait of somebody else.
TEST(ToneChoice, ABrightMinorityTakesLittleFromTheDark) {
    for (const bool portrait : {false, true}) {
        SceneLight light = {cv::Mat(20, 20, CV_8UC1, cv::Scalar(15))};
        light.total_gain = 16;
        light.faces = portrait;
        light.face_lum = 80;
        light.face_size = 0.25f;
        const float dark = choose_tone(light, {}).hdr_bit_offset;
        for (const int columns : {3, 6, 8}) {
            // The white area grows over the rounds to 15, 30 and 40% of the 20 columns. `dark` was
            // taken before any of it was painted.
            light.thumbnail.colRange(0, columns).setTo(150);
            EXPECT_NEAR(choose_tone(light, {}).hdr_bit_offset, dark, 0.15f) << portrait << ' ' << columns;
        }
        light.thumbnail.setTo(150); // a bright scene needs less
        EXPECT_LT(choose_tone(light, {}).hdr_bit_offset, dark - 0.2f);
    }
}

// Sunsets and lit streets: a dark half does not open them up, what is bright keeps its contrast.
TEST(ToneChoice, ALitSceneKeepsItsContrast) {
    SceneLight light = {cv::Mat(20, 20, CV_8UC1, cv::Scalar(50))};
    light.total_gain = 16;
    light.thumbnail.colRange(0, 8).setTo(150);
    EXPECT_NEAR(choose_tone(light, {}).hdr_bit_offset, 0.65f, 0.1f);
}

// Shares of the picture at these levels decide, each border being sharp.
TEST(ToneChoice, ThePlainOffsetFollowsTheSharesOfThePicture) {
    struct Case {
        const char* name;
        float gain;
        std::vector<int> levels; // in equal shares
        int face_lum;            // 0 for none
        float offset;
    };
    // From 0.5 + 0.7 the plain way takes gain / 600, which leaves 0.867 at a gain of 200. At 900
    // the same sum gives -0.3, and at 3000 it would give -3.8, but the offset stops at -1.
    const float high = 0.5f + 0.7f - 200 / 600.0f;
    // Levels up to 70 count as dark, 71 to 192 as middle and 225 upward as white. In {50, 50, 200,
    // 100} just the 100 is middle, a share of a quarter. With one middle column in eight, the part
    // above 0.5 halves from 0.125 at gain 14 to 0.0625 at gain 100.
    for (const Case& expected : {Case{"dark", 14, {70}, 0, 1.25f},
                                 {"dark at high gain", 200, {40}, 0, high},
                                 {"middle", 14, {71}, 0, 0.4f},
                                 {"middle, up to its end", 14, {192}, 0, 0.4f},
                                 {"between middle and white", 14, {224}, 0, 0.5f},
                                 {"white", 14, {225}, 0, 1.25f},
                                 {"a quarter middle", 14, {50, 50, 200, 100}, 0, 0.5f - 0.1f},
                                 {"an eighth middle", 14, {50, 50, 50, 200, 50, 200, 200, 100}, 0, 0.625f},
                                 {"the same at high gain", 100, {50, 50, 50, 200, 50, 200, 200, 100}, 0, 0.5625f},
                                 {"a dark face", 14, {50, 200}, 70, 0.5f + 0.2f + 0.4f},
                                 {"a bright face", 14, {50, 200}, 180, 0.5f},
                                 {"at so much gain darker than the reference", 900, {40}, 0, 0.5f + 0.7f - 1.5f},
                                 {"at any gain more than black", 3000, {40}, 0, -1},
                                 {"truly dark", 173, {28}, 0, -1},
                                 {"not quite", 173, {29}, 0, 0.5f + 0.7f - 173 / 600.0f}}) {
        SceneLight light = {cv::Mat(8, static_cast<int>(expected.levels.size()), CV_8UC1)};
        // One column for one level makes the shares equal, whatever their number.
        for (int i = 0; i < light.thumbnail.cols; ++i)
            light.thumbnail.col(i).setTo(expected.levels[static_cast<std::size_t>(i)]);
        light.total_gain = expected.gain;
        light.faces = expected.face_lum > 0;
        light.face_lum = expected.face_lum;
        EXPECT_NEAR(choose_tone(light, {}, Method::kPlain).hdr_bit_offset, expected.offset, 1e-4) << expected.name;
    }
}

} // namespace
} // namespace nyxe
