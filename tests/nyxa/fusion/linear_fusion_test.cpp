// The fused and tone-mapped picture of simulated brackets, judged against what the scene shows.
#include <algorithm>
#include <cmath>

#include <gtest/gtest.h>
#include <opencv2/imgproc.hpp>

#include "base/bayer.h"
#include "nyxa/deghost/doubts.h"
#include "nyxa/fusion/bracket.h"
#include "nyxa/fusion/complete_lights.h"
#include "nyxa/fusion/exposure_blend.h"
#include "nyxa/tone/single_raw_hdr.h"

namespace nyxe {

namespace {

using test::Bracket;
using test::steady_bracket;

sim::Scene empty_scene(int width, int height) {
    sim::Scene scene;
    scene.width = width;
    scene.height = height;
    for (cv::Mat& plane : scene.light)
        plane = cv::Mat::zeros(height + 2 * sim::Scene::kMargin, width + 2 * sim::Scene::kMargin, CV_32FC1);
    return scene;
}

void light_up(sim::Scene& scene, cv::Rect area, const std::array<float, 3>& colour) {
    area += cv::Point(sim::Scene::kMargin, sim::Scene::kMargin);
    for (std::size_t i = 0; i < 3; ++i) scene.light[i](area).setTo(colour[i]);
}

// The mean of each colour over an area of an RGGB picture.
std::array<double, 3> colour_of(const cv::Mat& picture, const cv::Rect& area) {
    std::array<double, 3> sum{};
    for (int y = area.y; y < area.y + area.height; ++y)
        for (int x = area.x; x < area.x + area.width; ++x)
            sum[static_cast<std::size_t>(y % 2 + x % 2)] += picture.at<std::uint16_t>(y, x);
    const double cells = area.area() / 4.0;
    return {sum[0] / cells, sum[1] / cells / 2, sum[2] / cells};
}

// Mean brightness over 32 x 24 areas, in stops.
cv::Mat brightness_map(const cv::Mat& picture) {
    cv::Mat map;
    picture.convertTo(map, CV_32F, 1.0 / 16383);
    cv::resize(map, map, {32, 24}, 0, 0, cv::INTER_AREA);
    cv::log(map + 1e-3, map);
    return map / std::log(2.0);
}

cv::Mat tone_mapped(const cv::Mat& frame, const ToneSettings& settings) {
    cv::Mat picture(frame.size(), CV_16UC1);
    apply_tone_map(frame, ZBP_RGGB, Single_Raw_HDR(frame, ZBP_RGGB, {}, settings), picture, 14);
    return picture;
}

} // namespace

// Where it is so bright that the darkest exposure shows it, some camera modes take more of its grain for noise.
TEST(LinearFusion, CameraModesSayHowSmoothTheDarkestExposureIs) {
    const sim::Scene bright = sim::street_scene(640, 528).dimmed(32);
    sim::CaptureSettings settings = steady_bracket();
    settings.noise = 1;
    settings.exposures = {{-4}, {-2}, {}};
    const auto grain = [&](int camera_mode) {
        Bracket bracket(bright, settings, camera_mode);
        const cv::Mat samples = bracket.prepare(bracket.align()).samples;
        double sum = 0;
        for (int y = 200; y < 300; y += 2)
            for (int x = 200; x < 400; x += 2)
                sum += std::abs(samples.at<std::uint16_t>(y, x) - samples.at<std::uint16_t>(y, x + 2));
        return sum;
    };
    EXPECT_LT(grain(2334), grain(544));
}

// Rows without anything bright are not mixed: they must come out as if they were.
TEST(LinearFusion, ALightChangesNothingBesideIt) {
    cv::Mat dark(64, 64, CV_16UC1), bright(dark.size(), CV_16UC1);
    cv::RNG random(1);
    random.fill(dark, cv::RNG::UNIFORM, 0, 32768);
    random.fill(bright, cv::RNG::UNIFORM, 0, 12000); // of 16383
    const auto mix = [&](const cv::Mat& samples) {
        cv::Mat mixed(samples.size(), CV_32SC1);
        const cv::Mat darker = dark.clone();
        complete_lights({darker, 8, 15}, {samples, 1, 14}, 0.01f, ZBP_RGGB);
        blend_exposures({darker, 8, 15}, {samples, 1, 14}, mixed);
        return cv::Mat(mixed.colRange(0, 62));
    };
    cv::Mat lit = bright.clone();
    lit.colRange(62, 64).setTo(16383);
    EXPECT_EQ(cv::norm(mix(bright), mix(lit), cv::NORM_INF), 0);
}

// Weights of 128 take the brighter exposure. What that clips alone is as bright as in the darker one, or a light that
// was elsewhere, and white.
TEST(LinearFusion, ThePlainBlendGoesByWeights) {
    struct Case {
        int weight, dark, bright, mixed;
    };
    for (const Case& expected : {Case{0, 1000, 4000, 8000},
                                 {128, 1000, 4000, 16000},
                                 {32, 1000, 4000, 10000},
                                 {0, 9000, 16383, 72000},
                                 {32, 9000, 16383, 72000},
                                 {32, 7000, 16383, 58383},
                                 {128, 9000, 16383, 72000},
                                 {128, 1000, 16383, 8 * 32767},
                                 {128, 9000, 13000, 52000}}) {
        const cv::Mat weights(2, 2, CV_8UC1, cv::Scalar(expected.weight));
        const cv::Mat dark(8, 8, CV_16UC1, cv::Scalar(expected.dark)),
            bright(8, 8, CV_16UC1, cv::Scalar(expected.bright));
        cv::Mat fused(8, 8, CV_32SC1);
        blend_by_weights({dark, 8, 15}, {bright, 4, 14}, weights, fused);
        EXPECT_NEAR(fused.at<std::int32_t>(3, 4), expected.mixed, 1) << expected.weight << ' ' << expected.bright;
    }
}

// Somebody gray stood there in the darker exposure. Raised until red fits, everything would turn white.
TEST(LinearFusion, RedPaintStaysRedWhereSomebodyHasPassed) {
    cv::Mat dark(8, 8, CV_16UC1, cv::Scalar(3600)), bright(8, 8, CV_16UC1, cv::Scalar(7000));
    for (int y = 0; y < 8; y += 2)
        for (int x = 0; x < 8; x += 2) bright.at<std::uint16_t>(y, x) = 16383;
    cv::Mat fused(8, 8, CV_32SC1);
    complete_lights({dark, 8, 15}, {bright, 4, 14}, 0.01f, ZBP_RGGB);
    blend_exposures({dark, 8, 15}, {bright, 4, 14}, fused);
    EXPECT_GT(fused.at<std::int32_t>(4, 4), 4 * 16000);
    EXPECT_LT(fused.at<std::int32_t>(4, 5), 4 * 8000);
}

// Noise may leave nothing of a clipped sample in the darker exposure, and much of its neighbours.
TEST(LinearFusion, NothingIsRaisedAboveWhite) {
    cv::Mat dark(8, 8, CV_16UC1, cv::Scalar(20000)), bright(8, 8, CV_16UC1, cv::Scalar(3000));
    for (int y = 0; y < 8; y += 2)
        for (int x = 0; x < 8; x += 2) {
            dark.at<std::uint16_t>(y, x) = 0;
            bright.at<std::uint16_t>(y, x) = 16383;
        }
    cv::Mat fused(8, 8, CV_32SC1), next(8, 8, CV_16UC1);
    complete_lights({dark, 8, 15}, {bright, 4, 14}, 0.01f, ZBP_RGGB);
    blend_exposures({dark, 8, 15}, {bright, 4, 14}, fused);
    blend_exposures({dark, 1, 15}, {bright, 0.5f, 14}, next);
    for (int y = 0; y < 8; ++y)
        for (int x = 0; x < 8; ++x) {
            const bool clipped = y % 2 == 0 && x % 2 == 0;
            EXPECT_LE(fused.at<std::int32_t>(y, x), 8 * 32767);
            EXPECT_GE(fused.at<std::int32_t>(y, x), clipped ? 0 : 8 * 1000);
            EXPECT_GE(next.at<std::uint16_t>(y, x), clipped ? 0 : 1000);
        }
}

// Every area gets brighter with the scene, and none by more than a quarter of a stop for a tenth.
TEST(LinearFusion, FollowsAScenesBrightnessWithoutAJump) {
    sim::Scene wall = empty_scene(512, 384);
    light_up(wall, {0, 0, 512, 384}, {0.2f, 0.2f, 0.2f});
    struct Case {
        const char* name;
        sim::Scene scene;
        float gain;
    };
    for (const Case& series : {Case{"street", sim::street_scene(512, 384), 16},
                               Case{"room", sim::room_scene(512, 384), 70}, Case{"wall", wall, 16}}) {
        sim::CaptureSettings settings = steady_bracket();
        settings.sensor_gain = series.gain;
        settings.noise = 0;
        settings.depth = 14; // so that no whole number jumps in the shadows
        cv::Mat before;
        for (int step = -20; step <= 16; ++step) {
            sim::Scene scene = series.scene.dimmed(std::exp2(0.1f * static_cast<float>(step)));
            scene.movers.clear();
            Bracket bracket(scene, settings);
            const cv::Mat now = brightness_map(bracket.fuse());
            ASSERT_EQ(bracket.result, FusionResult::kFused);
            double least = 0, most = 0;
            if (!before.empty()) cv::minMaxLoc(now - before, &least, &most);
            EXPECT_GT(least, -0.1) << series.name << ", step " << step;
            EXPECT_LT(most, 0.25) << series.name << ", step " << step;
            before = now;
        }
    }
}

TEST(LinearFusion, KeepsGrayPatchesGray) {
    sim::Scene scene = empty_scene(512, 384);
    light_up(scene, {0, 0, 512, 384}, {0.05f, 0.05f, 0.05f});
    std::vector<cv::Rect> patches;
    for (int i = 0; i < 12; ++i) { // from far below the reference's white to far above it
        patches.emplace_back(32 + 120 * (i % 4), 32 + 120 * (i / 4), 80, 80);
        const float light = 0.02f * std::exp2(0.8f * static_cast<float>(i));
        light_up(scene, patches.back(), {light, light, light});
    }
    Bracket bracket(scene, steady_bracket());
    const cv::Mat picture = bracket.fuse();
    double darker = 0;
    for (const cv::Rect& patch : patches) {
        const auto [r, g, b] = colour_of(picture, patch - cv::Size(32, 32) + cv::Point(16, 16));
        EXPECT_GT(g, darker);
        darker = g;
        if (g < 80 * 16) continue; // the sensor's own steps show
        EXPECT_NEAR(r / g, 1, 0.01) << "green " << g / 16;
        EXPECT_NEAR(b / g, 1, 0.01) << "green " << g / 16;
    }
}

// A lamp so bright that even the darkest exposure clips, in the colour that clips purple first.
TEST(LinearFusion, ClippedLampsAreWhite) {
    sim::Scene scene = empty_scene(512, 384);
    light_up(scene, {0, 0, 512, 384}, {0.03f, 0.03f, 0.03f});
    light_up(scene, {200, 150, 60, 60}, {40, 17, 35});
    Bracket bracket(scene, steady_bracket());
    const auto [r, g, b] = colour_of(bracket.fuse(), {210, 160, 40, 40});
    EXPECT_GT(g, 0.85 * 16383);
    EXPECT_NEAR(r / g, 1, 0.03);
    EXPECT_NEAR(b / g, 1, 0.03);
}

// Lamps flicker, and the shortest exposure sees them at another moment: brighter or darker, but in the same colours.
TEST(LinearFusion, ExposuresOfDifferentLightMixWithoutFalseColours) {
    sim::Scene scene = empty_scene(512, 384);
    for (int x = 0; x < 512; ++x) { // from below the middle exposure's white to far above it
        const float light = 0.5f * std::exp2(static_cast<float>(x) / 128);
        light_up(scene, {x, 0, 1, 384}, {light, 0.75f * light, 0.85f * light});
    }
    for (const double flicker : {0.65, 1.4}) {
        Bracket bracket(scene, steady_bracket());
        const test::Exposures aligned = bracket.align();
        aligned.darker[0] *= flicker;
        const cv::Mat picture = bracket.fuse(aligned, bracket.reference());
        for (int x = 32; x < 480; x += 16) {
            const auto [r, g, b] = colour_of(picture, {x, 100, 16, 160});
            EXPECT_NEAR(r / g, 1 / 0.75, 0.13) << flicker << " at " << x;
            EXPECT_NEAR(b / g, 0.85 / 0.75, 0.1) << flicker << " at " << x;
        }
    }
}

// A bird's white wing before a grey sky, which lies two samples further in the darker exposure: the sky stays as it is
// up to the rim, or that has teeth as large as Bayer cells.
TEST(LinearFusion, SkyBesideAWhiteWingHasNoTeeth) {
    constexpr int kWhite = 16383, kSky = 2000, kDimmer = 4;
    cv::Mat bright(96, 128, CV_16UC1), dark(bright.size(), CV_16UC1), mixed(bright.size(), CV_32SC1);
    const auto wing = [](int x, int y) { return 3 * x + y < 200; };
    for (int y = 0; y < bright.rows; ++y)
        for (int x = 0; x < bright.cols; ++x) {
            bright.at<std::uint16_t>(y, x) = wing(x, y) ? kWhite : kSky;
            dark.at<std::uint16_t>(y, x) = (wing(x - 2, y) ? 2 * kWhite : kSky) / kDimmer;
        }
    complete_lights({dark, kDimmer, 14}, {bright, 1, 14}, 0.01f, ZBP_RGGB);
    blend_exposures({dark, kDimmer, 14}, {bright, 1, 14}, mixed);
    int teeth = 0;
    for (int y = 0; y < bright.rows; ++y)
        for (int x = 0; x < bright.cols; ++x) teeth += !wing(x, y) && mixed.at<std::int32_t>(y, x) > 1.2 * kSky;
    EXPECT_EQ(teeth, 0);
}

// A pharmacy's cross clips in green alone.
TEST(LinearFusion, GreenSignsStayGreen) {
    sim::Scene scene = empty_scene(512, 384);
    light_up(scene, {0, 0, 512, 384}, {0.03f, 0.03f, 0.03f});
    light_up(scene, {200, 150, 60, 60}, {0.2f, 5, 0.8f});
    Bracket bracket(scene, steady_bracket({{-2}, {}}));
    const auto [r, g, b] = colour_of(bracket.fuse(), {210, 160, 40, 40});
    EXPECT_GT(g, 0.8 * 16383);
    EXPECT_LT(r / g, 0.1);
    EXPECT_LT(b / g, 0.5);
}

TEST(LinearFusion, MovingLampsShowOnceAndWhite) {
    sim::Scene scene = sim::street_scene(1024, 768);
    scene.movers = {sim::moving_lamp(scene)};
    Bracket bracket(scene, steady_bracket());
    const cv::Mat picture = bracket.fuse();
    ASSERT_EQ(bracket.result, FusionResult::kFused);

    // The lamp wanders about here. All else is far darker.
    const cv::Rect strip(256, 476, 180, 112);
    cv::Mat gray;
    cv::resize(picture(strip), gray, strip.size() / 2, 0, 0, cv::INTER_AREA);
    const cv::Mat lamps = gray > 0.6 * 16383;
    std::vector<std::vector<cv::Point>> outlines;
    cv::findContours(lamps, outlines, cv::RETR_EXTERNAL, cv::CHAIN_APPROX_SIMPLE);
    std::erase_if(outlines, [](const auto& outline) { return cv::contourArea(outline) < 20; });
    ASSERT_EQ(outlines.size(), 1u);
    const cv::Rect lamp = cv::boundingRect(outlines[0]);
    const cv::Point middle = strip.tl() + 2 * (lamp.tl() + lamp.br()) / 2;
    const auto [r, g, b] = colour_of(picture, {middle.x / 2 * 2 - 4, middle.y / 2 * 2 - 4, 8, 8});
    EXPECT_NEAR(r / g, 1, 0.05);
    EXPECT_NEAR(b / g, 0.9, 0.15); // a little warm, as it is
}

// Whether one exposure clips it or two, and whether it comes from the reference or from the exposure below. Nothing
// tells where the others have seen it.
TEST(LinearFusion, PlainMethodsShowLampsThatMoveOnceAndWhite) {
    const auto picture = [](const sim::Scene& scene) {
        Bracket bracket(scene, steady_bracket());
        bracket.methods = plain_methods(3);
        const cv::Mat fused = bracket.fuse();
        EXPECT_EQ(bracket.result, FusionResult::kFused);
        cv::Mat gray;
        cv::resize(fused, gray, {}, 0.5, 0.5, cv::INTER_AREA);
        return gray;
    };
    const struct {
        int width;
        float light;
        double white;
    } cases[] = {{1024, 1, 0.8}, {1024, 8, 0.8}, {1536, 1, 0.5}};
    for (const auto& c : cases) {
        sim::Scene scene = sim::street_scene(c.width, c.width * 3 / 4).dimmed(c.light);
        const cv::Mat empty = picture(scene);
        scene.movers = {sim::moving_lamp(scene)};
        const cv::Mat shown = picture(scene);
        const cv::Rect strip(c.width / 10, c.width * 7 / 30, c.width / 8, c.width / 18);
        std::vector<std::vector<cv::Point>> outlines;
        cv::findContours(shown(strip) > c.white * 16383, outlines, cv::RETR_EXTERNAL, cv::CHAIN_APPROX_SIMPLE);
        EXPECT_EQ(std::count_if(outlines.begin(), outlines.end(),
                                [](const auto& outline) { return cv::contourArea(outline) > 100; }),
                  1)
            << c.width << ", " << c.light;
        const cv::Rect changed = cv::boundingRect(cv::abs(shown - empty) > 0.1 * 16383);
        EXPECT_LT(std::max(changed.width, changed.height), 30) << c.width << ", " << c.light;
    }
}

// Skin that clips in red and green alone has moved since the darker exposures were taken. It keeps its hue.
TEST(LinearFusion, OverexposedPeopleWhoMoveKeepTheirColour) {
    const cv::Vec3f skin(1.6f, 1.12f, 0.8f);
    sim::Scene scene = empty_scene(512, 384);
    light_up(scene, {0, 0, 512, 384}, {0.05f, 0.05f, 0.05f});
    light_up(scene, {40, 40, 100, 60}, {0.5f, 0.3f, 0.2f}); // to hold on to
    light_up(scene, {380, 250, 80, 100}, {0.2f, 0.3f, 0.2f});
    const cv::Mat face(80, 80, CV_32FC4, cv::Scalar(skin[0], skin[1], skin[2], 1));
    scene.movers = {{[&](float) { return face; }, {160, 160}, {50, 0}}};
    Bracket bracket(scene, steady_bracket());
    const auto [r, g, b] = colour_of(bracket.fuse(), {280, 180, 40, 40}); // in the reference, the third frame
    EXPECT_NEAR(r / g, skin[0] / skin[1], 0.1);
    EXPECT_NEAR(b / g, skin[2] / skin[1], 0.1);
}

// Somebody passes a bright window. Every exposure shows him elsewhere, and the picture only where the reference does.
// That holds in a bright room, too, as long as the reference isn't mostly white.
TEST(LinearFusion, WindowsShowNobodyWhoHasPassed) {
    constexpr int kWidth = 60, kHeight = 200, kStep = 100;
    const cv::Rect before(450, 100, kWidth, kHeight); // in the exposure below the reference
    const cv::Mat walker(kHeight, kWidth, CV_32FC4, cv::Scalar(0, 0, 0, 1));
    const auto light_there = [&](float lamps, float gain, std::vector<sim::Mover> movers) {
        sim::Scene scene = sim::room_scene(1024, 768).dimmed(lamps);
        sim::CaptureSettings settings = steady_bracket();
        settings.sensor_gain = gain;
        scene.movers = std::move(movers);
        const cv::Rect around(before.tl() - cv::Point(10, 10), before.size() + cv::Size(20, 20));
        cv::Mat light;
        Bracket(scene, settings).fuse()(around).convertTo(light, CV_32F);
        cv::blur(light, light, {8, 8});
        return light;
    };
    const std::pair<float, float> rooms[] = {{1, 16}, {8, 2}};
    for (const auto& [lamps, gain] : rooms) {
        const cv::Mat empty = light_there(lamps, gain, {});
        const cv::Mat passed = light_there(
            lamps, gain, {{[&](float) { return walker; }, cv::Point(before.x - kStep, before.y), {kStep, 0}}});
        double darkest = 0;
        cv::minMaxLoc(passed / empty, &darkest);
        EXPECT_GT(darkest, 0.8) << lamps;
    }
}

// The reference clips the coat, the face and the wall behind them alike. Whoever walks there looks as if he stood
// still.
TEST(LinearFusion, WhoWalksIsSolidWhereTheReferenceIsWhite) {
    const cv::Scalar coat(3, 1.4, 1.2, 1), stripe(3.4, 2.8, 2.2, 1), hair(0.3, 0.2, 0.2, 1);
    cv::Mat walker(240, 100, CV_32FC4, coat);
    walker.rowRange(0, 40) = hair;
    for (int y = 60; y < 240; y += 40) walker.rowRange(y, y + 12) = stripe;
    const auto picture = [&](const std::array<float, 3>& wall, float speed, float begin) {
        sim::Scene scene = sim::street_scene(768, 576).dimmed(20);
        light_up(scene, {150, 100, 500, 450}, wall);
        scene.movers = {{[&](float) { return walker; }, {begin, 200}, {speed, 0}}};
        cv::Mat light;
        Bracket(scene, steady_bracket()).fuse()(cv::Rect(200, 160, 400, 320)).convertTo(light, CV_32F);
        cv::blur(light, light, {8, 8});
        return light;
    };
    for (const std::array<float, 3>& wall : {std::array{3.2f, 2.6f, 1.8f}, {1.5f, 1.7f, 2.4f}})
        for (const float speed : {12.0f, 45.0f}) {
            const cv::Mat walking = picture(wall, speed, 300 - speed), standing = picture(wall, 0, 300);
            double most = 0;
            cv::minMaxLoc(cv::abs(walking / standing - 1), nullptr, &most);
            EXPECT_LT(most, 0.5) << wall[0] << ", " << speed;
        }
}

// A white lamp is carried past a red wall: every exposure shows it elsewhere.
TEST(LinearFusion, WhiteLampsThatMoveStayWhite) {
    for (const float light : {1.5f, 2.5f, 5.0f, 12.0f})
        for (const float speed : {6.0f, 14.0f, 22.0f, 34.0f}) {
            sim::Scene scene = sim::street_scene(768, 576);
            light_up(scene, {200, 200, 400, 300}, {0.6f, 0.15f, 0.1f});
            cv::Mat lamp(60, 60, CV_32FC4, cv::Scalar::all(0));
            cv::circle(lamp, {30, 30}, 24, cv::Scalar(light, light, light, 1), cv::FILLED, cv::LINE_AA);
            scene.movers = {{[&](float) { return lamp; }, {300, 300}, {speed, 0}}};
            Bracket bracket(scene, steady_bracket());
            const cv::Mat picture = bracket.fuse();
            const auto [r, g, b] = colour_of(picture, {static_cast<int>(300 + 2 * speed) + 14, 314, 32, 32});
            EXPECT_NEAR(r / g, 1, 0.05) << light << ", " << speed;
            EXPECT_NEAR(b / g, 1, 0.05) << light << ", " << speed;
        }
}

// The darkest exposure has no ghost search of its own: out of place, it must not lend its lamps.
TEST(LinearFusion, LeavesOutAnUnalignedDarkestExposure) {
    sim::Scene scene = empty_scene(512, 384);
    light_up(scene, {0, 0, 512, 384}, {0.03f, 0.03f, 0.03f});
    light_up(scene, {200, 150, 60, 60}, {12, 12, 12});
    Bracket bracket(scene, steady_bracket());
    test::Exposures aligned = bracket.align();
    aligned.darker[0].setTo(0); // whatever it shows
    aligned.bracket.exposures[0].homography.reset();
    const cv::Mat picture = bracket.fuse(aligned, bracket.reference());
    EXPECT_EQ(bracket.result, FusionResult::kFused);
    EXPECT_GT(colour_of(picture, {210, 160, 40, 40})[1], 0.85 * 16383);
}

// Whatever share of the scene counts as moved, and whether the darker exposures are of use: the shadows are as bright.
TEST(LinearFusion, HowMuchMovesDoesNotChangeTheBrightness) {
    struct Case {
        double ghosts;
        int brighter; // the reference, than it should be
        bool misplaced;
        FusionResult result;
    };
    cv::Mat still;
    for (const Case& expected :
         {Case{0, 0, false, FusionResult::kFused}, Case{0.2, 15, false, FusionResult::kFused},
          Case{0.21, 0, false, FusionResult::kNotFused}, Case{0.21, 0, true, FusionResult::kNotFused},
          Case{0.51, 0, false, FusionResult::kNotFused}, Case{0, 16, false, FusionResult::kNotFused}}) {
        sim::Scene scene = sim::street_scene(400, 400);
        scene.movers.clear();
        Bracket bracket(scene, steady_bracket({{-2}, {}}));
        test::Exposures aligned = bracket.align();
        cv::Mat& ghosts = aligned.bracket.masks.ghosts;
        ghosts.setTo(0);
        for (int x = 0; x < 100; ++x) // evenly, so that the rest shows the same scene
            if (x * 37 % 100 < std::lround(expected.ghosts * 100)) ghosts.col(x).setTo(255);
        AlignedExposure& darker = aligned.bracket.exposures[0];
        darker.avg_lum = aligned.bracket.exposures[1].avg_lum + expected.brighter;
        if (expected.misplaced) darker.homography.reset();
        const cv::Mat map = brightness_map(bracket.fuse(aligned, bracket.reference()));
        EXPECT_EQ(bracket.result, expected.result) << expected.ghosts;
        if (still.empty()) still = map;
        const cv::Mat shadows = still < -2.5;
        ASSERT_GT(cv::countNonZero(shadows), 300);
        EXPECT_NEAR(cv::mean(map, shadows)[0], cv::mean(still, shadows)[0], 0.05) << expected.ghosts;
    }
}

// Somebody in white fills the darkest exposure, and has left before the next: it is the brighter one then.
TEST(LinearFusion, WhoHasLeftDoesNotDarkenThePicture) {
    std::vector<double> shadows;
    for (const bool passes : {false, true}) {
        sim::Scene scene = sim::street_scene(400, 400);
        scene.movers.clear();
        const auto draw = [](float time) {
            return cv::Mat(400, 300, CV_32FC4, time < 0.5f ? cv::Scalar(15, 15, 15, 1) : cv::Scalar());
        };
        if (passes) scene.movers.push_back({draw, {0, 0}, {0, 0}});
        Bracket bracket(scene, steady_bracket());
        const test::Exposures aligned = bracket.align();
        EXPECT_EQ(aligned.bracket.below_reference().homography.has_value(), !passes);
        shadows.push_back(cv::mean(brightness_map(bracket.fuse(aligned, bracket.reference())))[0]);
    }
    EXPECT_NEAR(shadows[1], shadows[0], 0.15);
}

// However much moves, a merged frame that shows what its reference shows is better than that. One with somebody twice
// in it is not.
TEST(LinearFusion, DoubtsAMergeThatShowsSomethingElse) {
    Bracket bracket(sim::street_scene(400, 400), steady_bracket({{-2}, {}}));
    test::Exposures aligned = bracket.align();
    cv::Mat wrong = as_mat(bracket.reference()).clone();
    wrong(cv::Rect(120, 100, 80, 200)) += 3000;
    _tag_RAWImage merged = bracket.reference();
    merged.data = wrong.ptr<std::uint16_t>();
    merged.step = static_cast<std::int32_t>(wrong.step);
    for (const bool most_moved : {false, true}) {
        aligned.bracket.masks.ghosts.setTo(most_moved ? 255 : 0);
        EXPECT_FALSE(merge_in_doubt(aligned.bracket, bracket.reference(), bracket.reference()));
        EXPECT_EQ(merge_in_doubt(aligned.bracket, bracket.reference(), merged), most_moved);
    }
}

// A darker exposure that is out of place must not lend its lights: what is clipped without it is white.
TEST(LinearFusion, ClippedLightsAreWhiteWithoutTheDarkerExposures) {
    sim::Scene scene = empty_scene(512, 384);
    light_up(scene, {0, 0, 512, 384}, {0.03f, 0.03f, 0.03f});
    light_up(scene, {200, 150, 60, 60}, {2, 2, 2});
    Bracket bracket(scene, steady_bracket());
    test::Exposures aligned = bracket.align();
    aligned.bracket.masks.ghosts.rowRange(0, 30).setTo(255);
    aligned.bracket.exposures[1].homography.reset();
    const cv::Mat picture = bracket.fuse(aligned, bracket.reference());
    EXPECT_EQ(bracket.result, FusionResult::kNotFused);
    for (const double colour : colour_of(picture, {210, 160, 40, 40})) EXPECT_GT(colour, 0.98 * 16383);
}

// At very high gain there is nothing to lift but noise; the picture must not turn black for it.
TEST(LinearFusion, AVeryDarkSceneIsAsBrightAsTheReference) {
    for (const float gain : {400.0f, 1500.0f, 6000.0f})
        for (const std::vector<sim::Exposure>& exposures : {std::vector<sim::Exposure>{{-2}, {}}, {{-4}, {-2}, {}}}) {
            sim::CaptureSettings settings = steady_bracket(exposures);
            settings.sensor_gain = gain;
            settings.noise = 0;
            sim::Scene scene = sim::street_scene(512, 384).dimmed(0.05f);
            scene.movers.clear();
            Bracket bracket(scene, settings);
            const double single = cv::mean(as_mat(bracket.reference()))[0];
            const double fused = cv::mean(bracket.fuse())[0];
            EXPECT_GT(fused, 0.8 * single) << gain;
            EXPECT_LT(fused, 2 * single) << gain;
        }
}

// A caller may ask for a picture far darker than the scene. There is a limit, and all beyond it looks the same.
TEST(SingleRawHdr, IsNeverBlack) {
    const cv::Mat frame(384, 512, CV_32SC1, cv::Scalar(1 << 16)); // a quarter of white
    const auto mean_at = [&](float range) { return cv::mean(tone_mapped(frame, {.range = range}))[0]; };
    const double darkest = mean_at(-1);
    EXPECT_GT(darkest, 1024);
    EXPECT_EQ(mean_at(-2), darkest);
    EXPECT_EQ(mean_at(-20), darkest);
}

// A large bright screen and what surrounds it: turned upside down, the scene gives the same picture upside down.
TEST(SingleRawHdr, TreatsAllSidesAlike) {
    for (const cv::Rect screen : {cv::Rect(300, 200, 420, 360), cv::Rect(60, 60, 700, 500)})
        for (const float light : {0.05f, 0.25f, 0.6f}) {
            cv::Mat frame(768, 1024, CV_32SC1, cv::Scalar(0.004 * (1 << 18)));
            frame(screen).setTo(light * (1 << 18));
            const auto toned = [](const cv::Mat& source) {
                return brightness_map(tone_mapped(source, {.range = 5, .strength = 10, .contrast = 10}));
            };
            cv::Mat turned, back;
            cv::flip(frame, turned, -1);
            cv::flip(toned(turned), back, -1);
            EXPECT_LT(cv::norm(toned(frame), back, cv::NORM_INF), 0.2) << screen << light;
        }
}

// The merge applies the camera's dynamic-range gain to the reference alone. The darker exposures have to fit all the
// same: the whole picture changes alike.
TEST(LinearFusion, TheCamerasOwnGainLeavesNoSeam) {
    sim::Scene scene = sim::street_scene(512, 384);
    scene.movers.clear();
    const auto fuse = [&](float adrc_gain) {
        Bracket bracket(scene, steady_bracket());
        const test::Exposures aligned = bracket.align();
        _tag_RAWImage merged = bracket.reference();
        merged.adrc_gain = adrc_gain;
        cv::Mat samples = as_mat(merged);
        scaleRaw(samples, samples, Bracket::kBits, adrc_gain);
        const cv::Mat picture = bracket.fuse(aligned, merged);
        EXPECT_EQ(bracket.result, FusionResult::kFused);
        return brightness_map(picture);
    };
    double least = 0, most = 0;
    cv::minMaxLoc(fuse(2) - fuse(1), &least, &most);
    EXPECT_GT(least, -0.2);
    EXPECT_LT(most, 0.6);
}

} // namespace nyxe
