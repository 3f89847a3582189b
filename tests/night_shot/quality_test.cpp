// What the whole library makes of simulated captures, judged against the truth. The exported functions take the
// pictures.
#include <algorithm>
#include <cmath>

#include <gtest/gtest.h>
#include <opencv2/imgproc.hpp>

#include "night_shot/shot.h"
#include "simulator/lights.h"
#include "simulator/measure.h"

namespace nyxe::tools {
namespace {

// Two darker exposures, one that is far darker, or one that is a little darker.
const std::vector<sim::Exposure> kUsual = {{-4}, {-2}, {}, {}, {}}, kFar = {{-4}, {}, {}, {}}, kNear = {{-2}, {}, {}};

void paint(sim::Scene& scene, const cv::Rect& patch, const cv::Vec3f& light) {
    for (int i = 0; i < 3; ++i)
        scene.light[static_cast<std::size_t>(i)](patch + cv::Point(sim::Scene::kMargin, sim::Scene::kMargin))
            .setTo(light[i]);
}

class Quality : public testing::Test {
protected:
    void shoot(const sim::Scene& scene, const sim::CaptureSettings& settings = {}) {
        shoot(sim::simulate(scene, settings));
    }

    void shoot(const sim::SimulatedCapture& capture, int camera_mode = 544) {
        capture_.emplace(capture);
        Capture frames = *capture_;
        frames.camera_mode = camera_mode;
        frames.scene_mode = scene_mode;
        if (!reports_faces) frames.faces.clear();
        shot_ = shoot_exported(frames, camera_state);
        ASSERT_EQ(shot_.result, KEL_NYXE_OK);
        ASSERT_EQ(shot_.record.ending, Ending::kFused);
        ASSERT_GE(shot_.record.reference, 0);
        ASSERT_EQ(capture_->frames[static_cast<std::size_t>(shot_.record.reference)].ev, 0);
        if (scene_mode == 0) expect_valid_part_in_every_exposure();
    }

    void expect_valid_part_in_every_exposure() const {
        const __tag_rect& rect = shot_.rect;
        EXPECT_GT(rect.right - rect.left, capture_->width - 100);
        EXPECT_GT(rect.bottom - rect.top, capture_->height - 100);
        for (int darker = 0; capture_->frames[static_cast<std::size_t>(darker)].ev < 0; ++darker) {
            const cv::Matx33d to_darker = capture_->homography(shot_.record.reference, darker);
            for (const int x : {rect.left, rect.right - 1})
                for (const int y : {rect.top, rect.bottom - 1}) {
                    const cv::Vec3d place = to_darker * cv::Vec3d(x, y, 1);
                    EXPECT_TRUE(cv::Rect2d(-1, -1, capture_->width + 1, capture_->height + 1)
                                    .contains({place[0] / place[2], place[1] / place[2]}))
                        << "exposure " << darker << " has not seen " << x << ", " << y << place;
                }
        }
    }

    sim::Picture picture() const { return {{shot_.samples.data(), capture_->width, capture_->height}, 0}; }

    // The samples at one position of the Bayer cells inside a patch, after white balance.
    cv::Mat colour(const cv::Rect& patch, int position) const {
        constexpr float kGains[4] = {1.9f, 1, 1, 1.6f};
        cv::Mat plane(patch.height / 2, patch.width / 2, CV_32FC1);
        for (int y = 0; y < plane.rows; ++y)
            for (int x = 0; x < plane.cols; ++x)
                plane.at<float>(y, x) = kGains[position] * picture().samples.at(patch.x + 2 * x + position % 2,
                                                                                patch.y + 2 * y + position / 2);
        return plane;
    }

    // Red and blue, as shares of green.
    std::pair<double, double> tint(const cv::Rect& patch) const {
        const double green = (cv::mean(colour(patch, 1))[0] + cv::mean(colour(patch, 2))[0]) / 2;
        return {cv::mean(colour(patch, 0))[0] / green, cv::mean(colour(patch, 3))[0] / green};
    }

    sim::PictureScore score() {
        const int reference = shot_.record.reference;
        const _tag_RAWImage single = capture_->records()[static_cast<std::size_t>(reference)];
        return sim::score(picture(), sim::picture(single), capture_->truth(reference), &shot_.rect);
    }

    int camera_state = 3;
    int scene_mode = 0;
    bool reports_faces = true;
    std::optional<sim::SimulatedCapture> capture_;
    Shot shot_;
};

TEST_F(Quality, LiftsADarkStreetOutOfTheNoise) {
    shoot(sim::street_scene(1024, 768).dimmed(0.5f));
    const sim::PictureScore found = score();
    EXPECT_GT(found.gain, 12);
    EXPECT_GT(found.dark_gain, 14.5);
    EXPECT_GT(found.detail, 0.88);
    EXPECT_LT(found.worse, 0.05);
}

TEST_F(Quality, ShowsWhatLiesBehindABrightWindow) {
    shoot(sim::room_scene(1024, 768));
    // Seen at the darkest exposure, nothing of the window clips.
    const cv::Mat truth = capture_->truth(shot_.record.reference) / 16;
    const __tag_rect window = {420, 100, 680, 420};
    const _tag_RAWImage darkest = capture_->records()[0];
    EXPECT_GT(sim::score(picture(), sim::picture(darkest), truth, &window).detail, 0.55);
    const sim::LightScore lights = score_lights(picture(), *capture_, shot_.record.reference, &shot_.rect);
    EXPECT_GT(lights.darkest, 0.59) << "all that is bright shines";
    EXPECT_GT(score().dark_gain, 16);
}

TEST_F(Quality, IsTheSameForEveryFormat) {
    const sim::Scene scene = sim::street_scene(640, 528).dimmed(0.5f);
    sim::CaptureSettings settings;
    settings.exposures = kUsual;
    shoot(scene, settings);
    const sim::PictureScore usual = score();
    for (int bayer = ZBP_GRBG; bayer <= ZBP_BGGR; ++bayer) {
        settings.bayer = bayer;
        settings.depth = 10 + 2 * (bayer % 3);
        settings.padding = 6 * bayer;
        const float black = 60 + 20 * static_cast<float>(bayer);
        settings.black_levels = {black, black + 1, black + 3, black - 2};
        shoot(scene, settings);
        const sim::PictureScore found = score();
        EXPECT_NEAR(found.gain, usual.gain, 0.5) << "order " << bayer;
        EXPECT_NEAR(found.detail, usual.detail, 0.05) << "order " << bayer;
    }
}

// The other states mix the exposures after demosaicing, which must not cost anything.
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
        settings.bayer = i % 4;
        settings.adrc_gain = c.adrc_gain;
        const sim::SimulatedCapture capture = sim::simulate(c.scene, settings);
        const auto judge = [&](int state) {
            camera_state = state;
            shoot(capture);
            return std::pair(score(), score_lights(picture(), *capture_, shot_.record.reference, &shot_.rect));
        };
        const auto [usual_score, usual_lights] = judge(3);
        const auto [found, lights] = judge(c.state);
        EXPECT_GT(found.gain, usual_score.gain - 1) << i;
        EXPECT_GT(found.detail, usual_score.detail - 0.05) << i;
        EXPECT_LT(lights.hue, usual_lights.hue + 0.05) << i;
        EXPECT_GT(lights.white, 0.98) << i;
        EXPECT_LT(lights.dull, usual_lights.dull + 0.01) << i;
    }
}

// One scene mode wants the merged burst alone, brightened. The darker exposures may then be of no use.
TEST_F(Quality, BrightensASingleExposure) {
    camera_state = 2;
    const sim::Scene street = sim::street_scene(640, 528).dimmed(0.5f);
    scene_mode = 5;
    const auto middle = [&](int lux, float darkest) {
        sim::CaptureSettings settings{.exposures = kUsual};
        settings.exposures[0].ev = darkest;
        settings.lux_index = lux;
        shoot(street, settings);
        EXPECT_GT(score().gain, 8) << lux;
        std::vector<std::uint16_t> samples = shot_.samples;
        std::nth_element(samples.begin(), samples.begin() + static_cast<std::ptrdiff_t>(samples.size() / 2),
                         samples.end());
        return static_cast<double>(samples[samples.size() / 2]);
    };
    const double plain = middle(350, -4), bright = middle(600, -4);
    EXPECT_GT(bright, 1.3 * plain);
    EXPECT_LT(bright, 2.5 * plain);
    EXPECT_NEAR(middle(600, -12) / bright, 1, 0.02);
}

TEST_F(Quality, KeepsColours) {
    sim::Scene scene = sim::street_scene(640, 528);
    scene.movers.clear();
    const auto painted = [&](int column, int row, const cv::Vec3f& light) {
        const cv::Rect patch(40 + 90 * column, 60 + 110 * row, 80, 80);
        paint(scene, patch, light);
        return cv::Rect(patch.x + 20, patch.y + 20, 40, 40);
    };
    std::vector<cv::Rect> grays; // the last is far brighter than the long exposure can show
    for (int i = 0; i < 6; ++i) grays.push_back(painted(i, 0, cv::Vec3f::all(0.05f * std::pow(2.6f, float(i)))));
    const cv::Rect lamps[] = {painted(0, 2, {25, 20, 12}), painted(1, 2, {200, 140, 70})}; // no exposure shows them
    const cv::Rect neon = painted(5, 3, {4, 0.4f, 0.4f});

    sim::CaptureSettings settings{.exposures = kUsual};
    settings.noise = 0.1f; // its mean over a patch must not count
    shoot(scene, settings);
    for (const cv::Rect& gray : grays) {
        EXPECT_GT(cv::mean(colour(gray, 1))[0], 64);
        EXPECT_NEAR(tint(gray).first, 1, 0.015) << gray;
        EXPECT_NEAR(tint(gray).second, 1, 0.015) << gray;
    }
    EXPECT_NEAR(tint(neon).first, 10, 1);
    EXPECT_NEAR(tint(neon).second, 1, 0.1);
    for (const cv::Rect& lamp : lamps)
        for (int position = 0; position < 4; ++position) {
            double darkest = 0;
            cv::minMaxLoc(colour(lamp, position), &darkest);
            EXPECT_GT(darkest, 980) << "white without a speckle: " << lamp << " at position " << position;
        }

    // Dark walls at a high gain.
    settings.noise = 1;
    settings.sensor_gain = 40;
    shoot(scene.dimmed(0.25f), settings);
    for (int i = 0; i < 3; ++i) {
        EXPECT_NEAR(tint(grays[i]).first, 1, 0.15) << i;
        EXPECT_NEAR(tint(grays[i]).second, 1, 0.15) << i;
    }
}

TEST_F(Quality, FollowsTheLightWithoutAJump) {
    sim::Scene street = sim::street_scene(640, 528);
    street.movers.clear();
    sim::CaptureSettings settings{.exposures = kUsual};
    settings.sensor_gain = 70;
    cv::Mat before;
    for (int step = 0; step < 5; ++step) {
        shoot(street.dimmed(std::exp2(0.1f * static_cast<float>(step) - 1)), settings);
        cv::Mat now;
        cv::Mat(528, 640, CV_16UC1, shot_.samples.data()).convertTo(now, CV_32F, 1.0 / 1023);
        cv::resize(now, now, {8, 6}, 0, 0, cv::INTER_AREA);
        cv::log(now, now);
        if (!before.empty()) {
            double least = 0, most = 0;
            cv::minMaxLoc((now - before) / std::log(2.0), &least, &most);
            EXPECT_GT(least, -0.05) << step;
            EXPECT_LT(most, 0.25) << step;
        }
        before = now;
    }
}

// Wherever the hand and the lamp have gone between the frames: it shows once, whole and white.
TEST_F(Quality, ShowsAMovingLampOnce) {
    sim::Scene scene = sim::street_scene(768, 576);
    sim::Mover lamp = sim::moving_lamp(scene);
    lamp.draw = [draw = lamp.draw](float time) {
        cv::Mat large;
        cv::resize(draw(time), large, {}, 2, 2);
        return large;
    };
    scene.movers = {sim::walking_figure(scene), lamp};
    for (std::uint32_t seed = 1; seed <= 10; ++seed) {
        sim::CaptureSettings settings;
        settings.exposures = seed <= 6 ? kUsual : seed <= 8 ? kFar : kNear;
        settings.shake = seed % 3 == 0 ? 25.0f : 6.0f;
        settings.seed = seed;
        shoot(scene, settings);
        const sim::LightScore lights = score_lights(picture(), *capture_, shot_.record.reference, &shot_.rect);
        EXPECT_GT(lights.darkest, 0.5) << "seed " << seed;
        EXPECT_LT(lights.dull, 0.01) << "seed " << seed;
        EXPECT_LT(lights.ghosts, 0.01) << "seed " << seed;
        EXPECT_GT(lights.white, 0.98) << "seed " << seed;
    }
}

// Tone brightens the dark side of an edge more than the bright one. Samples between them must not get the wrong gain.
TEST_F(Quality, SharpensFineDetailWithoutDotsAroundLights) {
    sim::CaptureSettings settings;
    settings.sensor_gain = 1;
    for (const int bayer : {ZBP_RGGB, ZBP_GBRG}) {
        settings.bayer = bayer;
        shoot(sim::street_scene(1024, 768), settings);
        EXPECT_GT(score().detail, 0.88) << bayer;
        const cv::Mat truth = capture_->truth(shot_.record.reference);
        const View<const std::uint16_t> samples = picture().samples;
        const auto stands_out = [](auto&& at, int x, int y) {
            return at(x, y) > 1.5f * std::max({at(x - 2, y), at(x + 2, y), at(x, y - 2), at(x, y + 2)});
        };
        int dots = 0;
        for (int y = shot_.rect.top + 2; y < shot_.rect.bottom - 2; ++y)
            for (int x = shot_.rect.left + 2; x < shot_.rect.right - 2; ++x)
                dots += samples.at(x, y) > 300 &&
                        stands_out([&](int i, int j) { return static_cast<float>(samples.at(i, j)); }, x, y) &&
                        !stands_out([&](int i, int j) { return truth.at<float>(j, i); }, x, y);
        EXPECT_LT(dots, 60) << bayer;
    }
}

// What a camera mode wants shows in the picture, beside that of a mode without wishes.
TEST_F(Quality, FollowsTheCameraMode) {
    sim::Scene scene = sim::street_scene(640, 528);
    scene.movers.clear();
    const cv::Rect wall(220, 160, 200, 200), corner(0, 0, 100, 100), window(440, 200, 80, 80);
    for (const cv::Rect& dark : {wall, corner}) paint(scene, dark, cv::Vec3f::all(0.03f));
    paint(scene, window, {2, 2, 2}); // clips but in the darker exposures
    const sim::SimulatedCapture taken = sim::simulate(scene, {.exposures = kUsual});

    struct Look {
        double light, corner; // the latter as a share of the wall's
        double red;           // as a share of green
        double grain, window; // noise as a share of the light, on the wall and in the window
    };
    const auto look = [&](int mode) {
        SCOPED_TRACE(mode);
        shoot(taken, mode);
        const auto inside = [](const cv::Rect& patch) {
            return cv::Rect(patch.x + 24, patch.y + 24, patch.width - 48, patch.height - 48);
        };
        const auto light = [&](const cv::Rect& patch) { return cv::mean(colour(inside(patch), 1))[0]; };
        const auto grain = [&](const cv::Rect& patch) { // the two greens differ by nothing else
            cv::Scalar mean, deviation;
            cv::meanStdDev(colour(inside(patch), 1) - colour(inside(patch), 2), mean, deviation);
            return deviation[0] / light(patch);
        };
        return Look{light(wall), light(corner) / light(wall), tint(inside(wall)).first, grain(wall), grain(window)};
    };
    const Look usual = look(530);
    EXPECT_LT(usual.window, 0.01);
    struct Case {
        int mode;
        double Look::*part;
        double least, most; // as shares of the usual
    };
    for (const Case& c : {Case{5377, &Look::light, 1.4, 2.5},
                          {528, &Look::corner, 0.8, 0.95},
                          {514, &Look::red, 1.01, 1.04},
                          {5384, &Look::red, 0.96, 0.99},
                          {1839, &Look::grain, 1.7, 5},
                          {5385, &Look::grain, 0.1, 0.6},
                          {528, &Look::window, 2.5, 20}}) {
        const double share = look(c.mode).*c.part / (usual.*c.part);
        EXPECT_GT(share, c.least) << "mode " << c.mode;
        EXPECT_LT(share, c.most) << "mode " << c.mode;
    }
}

// Green that clips in the longest exposure is no lamp, also where one passed.
TEST_F(Quality, KeepsBrightColoursWhereThingsMove) {
    sim::Scene scene = sim::street_scene(640, 528);
    std::vector<cv::Rect> leaves;
    for (int x = 230; x < 440; x += 30) leaves.emplace_back(x, 270, 20, 180);
    for (const cv::Rect& leaf : leaves) paint(scene, leaf, {1.2f, 2.4f, 0.35f});
    for (camera_state = 2; camera_state <= 3; ++camera_state) {
        shoot(scene);
        const cv::Mat truth = capture_->truth(shot_.record.reference);
        int white = 0;
        for (int y = 281; y < 440; y += 2)
            for (int x = 221; x < 450; x += 2)
                white += truth.at<float>(y, x) < 0.25f && picture().samples.at(x, y) > 500;
        EXPECT_EQ(white, 0) << camera_state;
    }
}

// Each exposure shows them elsewhere, and the longest, which has the say, knows nothing of the window behind them.
TEST_F(Quality, ShowsPeopleBeforeAWindowOnce) {
    sim::Scene room = sim::room_scene(768, 576);
    room.movers = {sim::walking_figure(room)};
    room.movers[0].position = {0.38f * 768, 0.12f * 576};
    room.movers[0].speed *= 2;
    for (const std::vector<sim::Exposure>& exposures : {kUsual, kFar})
        for (camera_state = 2; camera_state <= 3; ++camera_state) {
            sim::CaptureSettings settings;
            settings.exposures = exposures;
            settings.sensor_gain = 4;
            shoot(room, settings);
            const cv::Mat truth = capture_->truth(shot_.record.reference);
            std::vector<float> sky; // greens, as shares of what they should be
            for (int y = 70; y < 200; y += 2)
                for (int x = 311; x < 510; x += 2)
                    if (truth.at<float>(y, x) > 1.5f)
                        sky.push_back(picture().samples.at(x, y) / std::pow(truth.at<float>(y, x), 0.25f));
            ASSERT_GT(sky.size(), 2000U);
            std::sort(sky.begin(), sky.end());
            EXPECT_GT(sky[sky.size() * 3 / 100] / sky[sky.size() / 2], 0.8)
                << exposures.size() << " frames, state " << camera_state;
        }
}

// The merged burst alone is a picture, too, and has a valid part.
TEST_F(Quality, DoesNotFuseWhatMostlyMoves) {
    sim::Scene room = sim::room_scene(640, 528);
    room.movers = sim::passers_by(room, 0.5f);
    Capture capture = sim::simulate(room, {.exposures = kUsual});
    const Shot shot = shoot_exported(capture);
    EXPECT_EQ(shot.result, KEL_NYXE_MERGED_NOT_FUSED);
    EXPECT_GT(shot.rect.right - shot.rect.left, 540);
    EXPECT_GT(shot.rect.bottom - shot.rect.top, 428);
}

// Noise is nothing that moves: without the darker exposures the window would be blown out and the room dark.
TEST_F(Quality, FusesANoisyRoom) {
    const sim::Scene room = sim::room_scene(768, 576).dimmed(0.5f);
    sim::CaptureSettings settings;
    settings.exposures = {{-3}, {-1.5f}, {}, {}, {}};
    settings.sensor_gain = 90;
    for (settings.seed = 1; settings.seed <= 3; ++settings.seed) shoot(room, settings);
}

TEST_F(Quality, HeedsWhatTheCameraKnows) {
    const sim::Scene street = sim::street_scene(640, 528).dimmed(0.25f);
    const auto median_in_stops = [&](const sim::CaptureSettings& settings) {
        shoot(street, settings);
        std::vector<std::uint16_t> samples = shot_.samples;
        const auto middle = samples.begin() + static_cast<std::ptrdiff_t>(samples.size() / 2);
        std::nth_element(samples.begin(), middle, samples.end());
        return std::log2(static_cast<double>(*middle));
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
    EXPECT_GT(median_in_stops(settings), high - 0.2);
}

TEST_F(Quality, LiftsFacesThatTheCameraFound) {
    const sim::Scene portrait = sim::portrait_scene(640, 528);
    const __tag_rect& face = portrait.faces[0];
    const cv::Rect skin(face.left / 2 * 2 + 20, face.top / 2 * 2 + 40, 80, 80), street(40, 40, 80, 80);
    const sim::SimulatedCapture taken = sim::simulate(portrait, {.exposures = kUsual});
    const auto face_light = [&](bool reports) {
        reports_faces = reports;
        shoot(taken);
        EXPECT_EQ(shot_.record.portrait.empty(), !reports);
        return cv::mean(colour(skin, 1))[0] / cv::mean(colour(street, 1))[0];
    };
    for (camera_state = 1; camera_state <= 2; ++camera_state)
        EXPECT_GT(face_light(true), 1.07 * face_light(false)) << camera_state;
    face_light(false);
    const std::vector<std::uint16_t> without = shot_.samples;
    face_light(true);
    EXPECT_NE(shot_.samples, without);
}

} // namespace
} // namespace nyxe::tools
