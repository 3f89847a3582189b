// What the camera says of a capture, and wants of it, shows in the picture.
#include <cmath>

#include "quality.h"

namespace nyxe::tools {
namespace {

// The other states tune some stages differently, which must not cost anything.
TEST_F(Quality, IsAsGoodInOtherCameraStates) {
    struct Case {
        sim::Scene scene;
        std::vector<sim::Exposure> exposures;
        int state;
        float adrc_gain = 1;
    };
    const Case cases[] = {{sim::street_scene(640, 528), kUsual, 2},
                          {sim::room_scene(640, 528), kUsual, 2},
                          {sim::portrait_scene(640, 528), kUsual, 2},
                          {sim::street_scene(640, 528).dimmed(0.05f), kFar, 1},
                          {sim::street_scene(640, 528), kUsual, 2, 2}};
    for (int i = 0; i < static_cast<int>(std::size(cases)); ++i) {
        const Case& c = cases[i];
        sim::CaptureSettings settings;
        settings.exposures = c.exposures;
        // The five cases go through all four colour patterns on the way, the last using the first
        // pattern again.
        settings.bayer = i % 4;
        settings.adrc_gain = c.adrc_gain;
        const sim::SimulatedCapture capture = sim::simulate(c.scene, settings);
        // Shoots the same capture in the given state and scores the result, so two calls differ in
        // nothing but the state.
        const auto judge = [&](int state) {
            camera_state = state;
            shoot(capture);
            return std::pair(score(), score_lights(picture(), *capture_, shot_.record.reference, &shot_.rect));
        };
        // State 3 sets the measure for each scene, as the scenes differ too much for one fixed
        // bound.
        const auto [usual_score, usual_lights] = judge(3);
        const auto [found, lights] = judge(c.state);
        // More is better for gain and detail, less for hue and dull, so the bounds lean in
        // opposite directions. Only white is held to a fixed share, whatever the usual picture
        // reached.
        EXPECT_GT(found.gain, usual_score.gain - 1) << i;
        EXPECT_GT(found.detail, usual_score.detail - 0.05) << i;
        EXPECT_LT(lights.hue, usual_lights.hue + 0.05) << i;
        EXPECT_GT(lights.white, 0.98) << i;
        EXPECT_LT(lights.dull, usual_lights.dull + 0.01) << i;
    }
}

// It stretches the picture's contrast, and what is left of the noise with it: that costs some 3 dB. Lamps, their
// colours and details must not suffer.
TEST_F(Quality, FusesAllExposuresAtOnceOnRequest) {
    struct Case {
        sim::Scene scene;
        std::vector<sim::Exposure> exposures;
    };
    for (const Case& taken : {Case{sim::street_scene(640, 528), kUsual}, Case{sim::room_scene(640, 528), kUsual},
                              Case{sim::portrait_scene(640, 528), kUsual}, Case{sim::street_scene(640, 528), kNear},
                              Case{sim::street_scene(640, 528), kFar}}) {
        capture_.emplace(sim::simulate(taken.scene, {.exposures = taken.exposures}));
        // Both calls use the same merge and state; only the methods differ, so the comparison
        // shows what they alone change.
        const auto judge = [&](bool at_once) {
            Options options;
            options.merge = MergeMode::kMf;
            options.camera_state = 1;
            if (at_once) options.methods = plain_methods(1);
            // The engine works on a copy, because the scores below still need the capture as it
            // was taken.
            Capture frames = *capture_;
            shot_ = shoot_with_engine(frames, options);
            EXPECT_EQ(shot_.record.ending, Ending::kFused);
            return std::pair(score(), score_lights(picture(), *capture_, shot_.record.reference, &shot_.rect));
        };
        const auto [usual_score, usual_lights] = judge(false);
        // Copied now, since the next call overwrites shot_.
        const std::vector<std::uint16_t> usual = shot_.samples;
        const auto [found, lights] = judge(true);
        // If the samples were the same, the request would have had no effect and the bounds below
        // would hold for nothing.
        EXPECT_NE(shot_.samples, usual);
        EXPECT_GT(found.gain, usual_score.gain - 5);
        EXPECT_GT(found.detail, usual_score.detail - 0.05);
        EXPECT_LT(lights.hue, usual_lights.hue + 0.05);
        EXPECT_GT(lights.white, 0.98);
        EXPECT_LT(lights.dull, usual_lights.dull + 0.01);
    }
}

TEST_F(Quality, PlainMethodsTakeWholePicturesWithEachMerge) {
    capture_.emplace(sim::simulate(sim::street_scene(800, 600), {.exposures = kUsual}));
    // Two states with four merges each make eight shots of one capture. Here the bounds are fixed
    // numbers, as there is no usual picture to compare with.
    for (const int state : {3, 2})
        for (const MergeMode merge : {MergeMode::kPlexo, MergeMode::kMf, MergeMode::kVanto, MergeMode::kLumfa}) {
            Options options;
            options.merge = merge;
            options.camera_state = state;
            options.methods = plain_methods(state);
            Capture frames = *capture_;
            shot_ = shoot_with_engine(frames, options);
            // Stops the test at once, as there would be no picture to score.
            ASSERT_EQ(shot_.result, 0) << name_of(merge) << ", state " << state;
            EXPECT_EQ(shot_.record.ending, Ending::kFused);
            const sim::PictureScore found = score();
            EXPECT_GT(found.gain, 3) << name_of(merge) << ", state " << state;
            EXPECT_GT(found.detail, 0.7) << name_of(merge) << ", state " << state;
            EXPECT_GT(score_lights(picture(), *capture_, shot_.record.reference, &shot_.rect).white, 0.98);
        }
}

// One scene mode wants the merged burst alone, brightened. The darker exposures may then be of no use.
TEST_F(Quality, BrightensASingleExposure) {
    camera_state = 2;
    const sim::Scene street = sim::street_scene(640, 528).dimmed(0.5f);
    scene_mode = 5;
    // Gives the picture's median for a lux index and for the exposure value of the first frame,
    // the others staying as usual.
    const auto middle = [&](int lux, float darkest) {
        sim::CaptureSettings settings{.exposures = kUsual};
        settings.exposures[0].ev = darkest;
        settings.lux_index = lux;
        shoot(street, settings);
        EXPECT_GT(score().gain, 8) << lux;
        return median();
    };
    // Only the lux index differs between these two, so it alone must account for a picture between
    // 1.3 and 2.5 times as bright.
    const double plain = middle(350, -4), bright = middle(600, -4);
    EXPECT_GT(bright, 1.3 * plain);
    EXPECT_LT(bright, 2.5 * plain);
    // Makes the first frame 8 stops darker than before. If it took part in the result, the median
    // would move by more than these 2 percent.
    EXPECT_NEAR(middle(600, -12) / bright, 1, 0.02);
}

// So long a bracket leaves the tone no room for the shadows.
TEST_F(Quality, IsAsBrightWithVeryShortExposures) {
    const sim::Scene room = sim::room_scene(640, 528);
    const auto middle = [&](const std::vector<sim::Exposure>& darker, Method method) {
        std::vector<sim::Exposure> exposures = darker;
        // Appends three exposures with default settings behind the darker ones, so {-7, -4}
        // becomes a burst of five.
        exposures.resize(darker.size() + 3);
        capture_.emplace(sim::simulate(room, {.exposures = exposures}));
        Options options;
        if (method == Method::kPlain) options.methods = plain_methods(3);
        Capture frames = *capture_;
        shot_ = shoot_with_engine(frames, options);
        return median();
    };
    for (const Method method : {Method::kBest, Method::kPlain}) {
        // Each method is measured against its own result with a single frame at -4, so a general
        // difference between the two methods doesn't count.
        const double usual = middle({{-4}}, method);
        for (const std::vector<sim::Exposure>& darker :
             {std::vector<sim::Exposure>{{-8}}, {{-12}}, {{-7}, {-4}}, {{-8}, {-6}}})
            EXPECT_NEAR(middle(darker, method) / usual, 1, 0.12)
                << darker[0].ev << " and " << darker.size() - 1 << (method == Method::kPlain ? ", plain" : "");
    }
}

// What a camera mode wants shows in the picture, beside that of a mode without wishes.
TEST_F(Quality, FollowsTheCameraMode) {
    sim::Scene scene = sim::street_scene(640, 528);
    // Nothing may move through the patches, or their light and noise would no longer be the mode's
    // doing.
    scene.movers.clear();
    const cv::Rect wall(220, 160, 200, 200), corner(0, 0, 100, 100), window(440, 200, 80, 80);
    // Wall and corner get the same paint, so the quotient of their light shows how much darker a
    // mode makes the corners.
    for (const cv::Rect& dark : {wall, corner}) paint(scene, dark, cv::Vec3f::all(0.03f));
    paint(scene, window, {1.5, 1.5, 1.5}); // clips but in the darker exposures
    const sim::SimulatedCapture taken = sim::simulate(scene, {.exposures = kUsual});

    struct Look {
        double light, corner; // the latter as a share of the wall's
        double red;           // as a share of green
        double grain, window; // noise as a share of the light, on the wall and in the window
    };
    const auto look = [&](int mode) {
        SCOPED_TRACE(mode);
        shoot(taken, mode);
        // Leaves out 24 pixels on each side, so that blur or sharpening at the patch's edge
        // doesn't count: the window's 80 pixels become 32.
        const auto inside = [](const cv::Rect& patch) {
            return cv::Rect(patch.x + 24, patch.y + 24, patch.width - 48, patch.height - 48);
        };
        const auto light = [&](const cv::Rect& patch) { return cv::mean(colour(inside(patch), 1))[0]; };
        const auto grain = [&](const cv::Rect& patch) { // the two greens differ by nothing else
            cv::Scalar mean, deviation;
            // The deviation of the difference holds only noise, as structure that both greens
            // share cancels out. Divided by the light it stays comparable when a mode brightens
            // the picture.
            cv::meanStdDev(colour(inside(patch), 1) - colour(inside(patch), 2), mean, deviation);
            return deviation[0] / light(patch);
        };
        return Look{light(wall), light(corner) / light(wall), tint(inside(wall)).first, grain(wall), grain(window)};
    };
    const Look usual = look(530);
    // The window is bright and must be nearly free of noise in the usual mode, so that the last
    // case below has a clear value to exceed.
    EXPECT_LT(usual.window, 0.002);
    struct Case {
        int mode;
        // Says which member of Look the case is about, so one loop can check different qualities.
        double Look::*part;
        double least, most; // as shares of the usual
    };
    // No range contains 1, so a mode that changed nothing would fail. A range above 1 asks for
    // more than usual, such as 1.4 to 2.5 times the light, and one below 1 for less. Mode 528
    // comes twice, for its darker corners and for its noise in the window.
    for (const Case& c : {Case{5377, &Look::light, 1.4, 2.5},
                          {528, &Look::corner, 0.8, 0.95},
                          {514, &Look::red, 1.01, 1.04},
                          {5384, &Look::red, 0.96, 0.99},
                          {1839, &Look::grain, 1.7, 5},
                          {5385, &Look::grain, 0.1, 0.6},
                          {528, &Look::window, 1.1, 2}}) {
        const double share = look(c.mode).*c.part / (usual.*c.part);
        EXPECT_GT(share, c.least) << "mode " << c.mode;
        EXPECT_LT(share, c.most) << "mode " << c.mode;
    }
}

TEST_F(Quality, HeedsWhatTheCameraKnows) {
    const sim::Scene street = sim::street_scene(640, 528).dimmed(0.25f);
    // In stops, so a difference of 1 means twice the light.
    const auto median_in_stops = [&](const sim::CaptureSettings& settings) {
        shoot(street, settings);
        return std::log2(median());
    };
    // A gain that is left to us doesn't get lost.
    sim::CaptureSettings settings{.exposures = kUsual};
    const double plain = median_in_stops(settings);
    settings.adrc_gain = 2;
    EXPECT_GT(median_in_stops(settings), plain);

    // Nor does one that is more than the denoiser takes.
    settings = {.exposures = kUsual};
    settings.noise = 0.01f;
    settings.sensor_gain = 900;
    const double high = median_in_stops(settings);
    settings.sensor_gain = 3000;
    // From 900 to 3000 is a step of 1.7 stops; at most 0.2 of a stop may be missing from the
    // median.
    EXPECT_GT(median_in_stops(settings), high - 0.2);
}

TEST_F(Quality, LiftsFacesThatTheCameraFound) {
    const sim::Scene portrait = sim::portrait_scene(640, 528);
    const __tag_rect& face = portrait.faces[0];
    // Rounded down to even numbers, as a patch must begin at the same colour of the pattern
    // wherever the face lies: a left edge of 301 becomes 300, and the patch begins at 320.
    const cv::Rect skin(face.left / 2 * 2 + 20, face.top / 2 * 2 + 40, 80, 80), street(40, 40, 80, 80);
    const sim::SimulatedCapture taken = sim::simulate(portrait, {.exposures = kUsual});
    // The face's light as a share of the street's, so that a change of the whole picture's
    // brightness cancels out. It sets reports_faces itself, which makes the calls independent of
    // their order.
    const auto face_light = [&](bool reports) {
        reports_faces = reports;
        shoot(taken);
        EXPECT_EQ(shot_.record.portrait.empty(), !reports);
        return cv::mean(colour(skin, 1))[0] / cv::mean(colour(street, 1))[0];
    };
    // Counts with the fixture's own member, which shoot then heeds. After the loop it stands at 3,
    // so the two shots below are taken in that state, where the samples only have to differ.
    for (camera_state = 1; camera_state <= 2; ++camera_state)
        EXPECT_GT(face_light(true), 1.07 * face_light(false)) << camera_state;
    face_light(false);
    // A copy, because the next shot replaces the samples.
    const std::vector<std::uint16_t> without = shot_.samples;
    face_light(true);
    EXPECT_NE(shot_.samples, without);
}

} // namespace
} // namespace nyxe::tools
