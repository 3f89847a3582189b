// What moves shows once and in its own colours.
#include <algorithm>
#include <cmath>

#include "quality.h"

namespace nyxe::tools {
namespace {

// The light of areas of 32 x 32 samples, in truth and in the picture.
struct Light {
    // One float for each area. The two are on different scales, light against sample values, so
    // compare ratios between shots and not the planes themselves.
    cv::Mat truth, picture;
};

// The truth is taken at the reference that the shot itself chose, so both planes describe the same
// moment even if another frame is chosen. An area side of 32 is even and holds 256 samples of each
// Bayer position, so averaging mixes the colours in equal parts everywhere.
Light photograph(const sim::Scene& scene, const sim::CaptureSettings& settings) {
    const sim::SimulatedCapture capture = sim::simulate(scene, settings);
    Capture frames = capture;
    Shot shot = shoot_exported(frames);
    // A header over the shot's own memory, without a copy: the shot must outlive it. The
    // conversion below makes the float copy that is returned.
    const cv::Mat samples(capture.height, capture.width, CV_16UC1, shot.samples.data());
    const cv::Size areas(capture.width / 32, capture.height / 32);
    Light light;
    samples.convertTo(light.picture, CV_32F);
    cv::resize(light.picture, light.picture, areas, 0, 0, cv::INTER_AREA);
    cv::resize(capture.truth(shot.record.reference), light.truth, areas, 0, 0, cv::INTER_AREA);
    return light;
}

// Two shots in a row: people pass in the second one.
TEST(Moving, WhatStandsStillIsAsBrightWhoeverPasses) {
    sim::CaptureSettings settings{.exposures = kUsual};
    settings.sensor_gain = 1;
    for (const sim::Scene& scene : {sim::room_scene(768, 576).dimmed(2), sim::street_scene(768, 576)}) {
        const Light empty = photograph(scene, settings);
        for (const float share : {0.1f, 0.2f, 0.3f}) {
            sim::Scene busy = scene;
            busy.movers = sim::passers_by(scene, share);
            const Light crowded = photograph(busy, settings);
            std::vector<float> brighter;
            for (int y = 1; y + 1 < empty.truth.rows; ++y)
                for (int x = 1; x + 1 < empty.truth.cols; ++x) {
                    const float before = empty.truth.at<float>(y, x), now = crowded.truth.at<float>(y, x);
                    // Areas that a person covers or lights change in truth and drop out, and so do
                    // bright ones. What remains is corrected for its small change: light from
                    // 0.200 to 0.204 and a picture from 100 to 110 give 1.1 * 0.200 / 0.204, about
                    // 1.08, which is within the tolerance.
                    if (before < 0.5f && std::abs(now / before - 1) < 0.05f)
                        brighter.push_back(crowded.picture.at<float>(y, x) / empty.picture.at<float>(y, x) * before /
                                           now);
                }
            // Of 24 x 18 areas, 22 x 16 = 352 lie off the border. Enough of them must be left for
            // a median to mean something, and an empty list must not reach the lines below.
            ASSERT_GT(brighter.size(), 40U);
            std::nth_element(brighter.begin(), brighter.begin() + brighter.size() / 2, brighter.end());
            EXPECT_NEAR(brighter[brighter.size() / 2], 1, 0.1) << share;
        }
    }
}

// A tree before a house front: the wind changes how it stands in every frame, but not how bright the night is.
TEST(Moving, WindDoesNotChangeTheBrightness) {
    sim::Scene tree = sim::street_scene(768, 576).dimmed(0.5f);
    tree.movers.clear();
    cv::RNG random(1);
    for (int i = 0; i < 1500; ++i) {
        // Leaves are placed in the coordinates of the light planes, margin included, not in those
        // of the picture. The fixed seed and the single drawing before any shot give the calm and
        // the windy pictures the same tree.
        const cv::Point leaf(random.uniform(250, 840), random.uniform(60, 400));
        const double light = random.uniform(0.1, 0.9), turn = random.uniform(0, 180);
        for (std::size_t colour = 0; colour < 3; ++colour)
            cv::ellipse(tree.light[colour], leaf, {14, 5}, turn, 0, 360, light * (colour == 1 ? 1 : 0.6), cv::FILLED,
                        cv::LINE_AA);
    }
    // Taken before the loop sets a sway, so that each windy picture is measured against the same
    // calm one.
    const double calm = cv::mean(photograph(tree, {.exposures = kUsual}).picture)[0];
    for (const float sway : {3.0f, 6.0f}) {
        tree.sway = sway;
        EXPECT_NEAR(cv::mean(photograph(tree, {.exposures = kUsual}).picture)[0] / calm, 1, 0.05) << sway;
    }
}

// The shortest exposure, which comes first, shows them where the others show a dark street.
TEST_F(Quality, SomeoneLargeWhoPassesLeavesTheStreetAsItIs) {
    constexpr int kWidth = 1024, kHeight = 768;
    sim::Scene scene = sim::street_scene(kWidth, kHeight);
    scene.movers = {sim::walking_figure(scene)};
    scene.movers[0].position = {0.2f * kWidth, 0};
    scene.movers[0].speed = {0.05f * kWidth, 0};
    // The capture copies the old function before the new one is assigned. Calling the member from
    // inside instead would make it call itself without end. Three channels get eight times their
    // value, and the fourth keeps its own.
    scene.movers[0].draw = [draw = scene.movers[0].draw](float time) {
        cv::Mat large;
        cv::resize(draw(time), large, {}, 5, 5);
        return cv::Mat(large.mul(cv::Scalar(8, 8, 8, 1)));
    };
    shoot(sim::simulate(scene, {.exposures = {{-4}, {}, {}, {}, {}}, .sensor_gain = 40, .seed = 2}));
    // Both patches lie at the same height in the street, so their green may be compared directly.
    // The second value of the tint is blue as a share of green, hence the check against a bluish
    // cast.
    const cv::Rect beside_them(780, 640, 100, 100), elsewhere(420, 640, 100, 100);
    EXPECT_GT(cv::mean(colour(beside_them, 1))[0], 0.5 * cv::mean(colour(elsewhere, 1))[0]);
    for (const cv::Rect& stones : {beside_them, elsewhere}) EXPECT_LT(tint(stones).second, 1.05);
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
        // Seeds 1 to 6 take the usual exposures, 7 and 8 the far ones, 9 and 10 the near ones.
        // Every third seed shakes strongly: 3 and 6 with the usual exposures, 9 with the near
        // ones.
        settings.exposures = seed <= 6 ? kUsual : seed <= 8 ? kFar : kNear;
        settings.shake = seed % 3 == 0 ? 25.0f : 6.0f;
        settings.seed = seed;
        shoot(scene, settings);
        const sim::LightScore lights = score_lights(picture(), *capture_, shot_.record.reference, &shot_.rect);
        EXPECT_GT(lights.darkest, 0.5) << "seed " << seed;
        EXPECT_LT(lights.dull, 0.01) << "seed " << seed;
        EXPECT_LT(lights.ghosts, 2e-4) << "seed " << seed;
        EXPECT_GT(lights.white, 0.98) << "seed " << seed;
    }
}

// Each exposure shows it a few samples beside its place in the others. All the same it gets darker only towards its
// edge, and no single cell has a colour of its own.
TEST_F(Quality, GivesASwayingLampAnEvenRim) {
    const cv::Rect around(340, 190, 120, 120);
    sim::Scene scene = sim::street_scene(768, 576);
    scene.movers.clear();
    for (cv::Mat& light : scene.light) {
        // The planes carry a margin around the picture, so this is the point (400, 250) of the
        // picture, the middle of the area above. The same light in all three planes makes the lamp
        // white.
        cv::circle(light, cv::Point(400 + sim::Scene::kMargin, 250 + sim::Scene::kMargin), 26, 14, cv::FILLED);
        cv::GaussianBlur(light, light, {5, 5}, 0);
    }
    const auto green = [&](cv::Point2d at) {
        // Clearing the lowest bit moves the corner onto a Bayer cell: 401.7 becomes 401, then 400.
        // From an odd corner, positions 1 and 2 would no longer be the greens.
        const cv::Rect cell(static_cast<int>(at.x) & ~1, static_cast<int>(at.y) & ~1, 2, 2);
        return cv::mean(colour(cell, 1))[0] + cv::mean(colour(cell, 2))[0];
    };
    for (const float sway : {2.0f, 4.0f, 6.0f}) {
        scene.sway = sway;
        shoot(scene, {.exposures = kUsual, .sensor_gain = 8});
        const cv::Mat lamp = capture_->truth(shot_.record.reference)(around) > 1.2f;
        // Sway moves the lamp away from where it was drawn, so its centre is measured in the truth
        // of the reference: the mean position of the samples in the mask.
        const cv::Moments shape = cv::moments(lamp, true);
        const cv::Point2d centre(shape.m10 / shape.m00, shape.m01 / shape.m00), corner = around.tl();
        int cells = 0, dark = 0, colourful = 0;
        for (int y = 0; y < lamp.rows; y += 2)
            for (int x = 0; x < lamp.cols; x += 2) {
                const cv::Point2d place(x + 0.5, y + 0.5), way = place - centre;
                // Near the centre the direction outwards means little, and a step of four samples
                // could cross to the other side. Cells that are not wholly inside the lamp are
                // left out, as their fall in light is right.
                if (cv::norm(way) < 12 || cv::countNonZero(lamp(cv::Rect(x, y, 2, 2))) < 4) continue;
                ++cells;
                // Compares the cell with the place four samples further in. With 900 there and 960
                // here, 900 is less than 0.95 * 960 = 912, so the cell counts as a dark ring
                // within a brighter rim.
                dark += green(corner + place - way * (4 / cv::norm(way))) < 0.95 * green(corner + place);
                const cv::Rect cell(around.x + x, around.y + y, 2, 2);
                // Grows the cell by two samples on every side, to 6 x 6, which keeps it aligned to
                // the Bayer pattern. Deviations of red and blue add up in stops: red 1.5 times and
                // blue 1.2 times the usual give 0.58 + 0.26 = 0.84, which counts.
                const auto own = tint(cell), usual = tint(cell + cv::Size(4, 4) - cv::Point(2, 2));
                colourful +=
                    std::abs(std::log2(own.first / usual.first)) + std::abs(std::log2(own.second / usual.second)) > 0.8;
            }
        EXPECT_GT(cells, 400);
        EXPECT_LE(dark + colourful, 6) << dark << " dark and " << colourful << " colourful cells at a sway of " << sway;
    }
}

// Green that clips in the longest exposure is no lamp, also where one passed.
TEST_F(Quality, KeepsBrightColoursWhereThingsMove) {
    sim::Scene scene = sim::street_scene(640, 528);
    std::vector<cv::Rect> leaves;
    for (int x = 230; x < 440; x += 30) leaves.emplace_back(x, 270, 20, 180);
    for (const cv::Rect& leaf : leaves) paint(scene, leaf, {1.2f, 2.4f, 0.35f});
    // The loop runs over the fixture's own field, which shoot() hands to the library.
    for (camera_state = 2; camera_state <= 3; ++camera_state) {
        shoot(scene);
        const cv::Mat truth = capture_->truth(shot_.record.reference);
        int white = 0;
        // Odd rows and odd columns hold blue in this Bayer order. A leaf has little blue, so a
        // high blue sample where the truth is low means that it was taken for something white.
        for (int y = 281; y < 440; y += 2)
            for (int x = 221; x < 450; x += 2)
                white += truth.at<float>(y, x) < 0.25f && picture().samples.at(x, y) > 500;
        EXPECT_EQ(white, 0) << camera_state;
    }
}

// The bristles of a red brush clip in red alone, and the wind moves them. The longest exposure knows their green.
TEST_F(Quality, KeepsBrightBristlesApartInTheWind) {
    sim::Scene scene = sim::room_scene(1024, 768);
    const cv::Rect brush(120, 100, 400, 300), inner(150, 130, 300, 240);
    cv::Mat bristles(brush.size(), CV_32FC1);
    cv::RNG(3).fill(bristles, cv::RNG::UNIFORM, 0, 1);
    // The blur is 3 wide and 41 high, which turns noise into upright streaks. Scaled to 0.45 to
    // 2.25, they give a green of about 0.2 to 1.01, while red reaches 2.25.
    cv::blur(bristles, bristles, {3, 41});
    cv::normalize(bristles, bristles, 0.45, 2.25, cv::NORM_MINMAX);
    const double colour[3] = {1, 0.45, 0.2};
    for (std::size_t i = 0; i < 3; ++i)
        cv::Mat(colour[i] * bristles)
            .copyTo(scene.light[i](brush + cv::Point(sim::Scene::kMargin, sim::Scene::kMargin)));
    scene.sway = 4;
    shoot(scene, {.exposures = kUsual, .shake = 2, .seed = 5});
    const cv::Mat truth = capture_->truth(shot_.record.reference);
    cv::Mat shown(inner.size() / 2, CV_32FC1), real(shown.size(), CV_32FC1); // greens
    for (int y = 0; y < shown.rows; ++y)
        for (int x = 0; x < shown.cols; ++x) {
            const cv::Point at = inner.tl() + cv::Point(2 * x + 1, 2 * y);
            shown.at<float>(y, x) = picture().samples.at(at.x, at.y);
            real.at<float>(y, x) = std::sqrt(truth.at<float>(at));
        }
    // Without the mean of their surroundings, just the fine pattern remains. The normalised
    // product below is 1 for equal patterns whatever their contrast, so the tone of the picture
    // does not matter, but bristles that are smeared or displaced do.
    for (cv::Mat* greens : {&shown, &real}) {
        cv::Mat around;
        cv::blur(*greens, around, {9, 9});
        *greens -= around;
    }
    EXPECT_GT(shown.dot(real) / (cv::norm(shown) * cv::norm(real)), 0.85);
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
            // At most about three in a hundred samples may fall below 0.8 of the median. A second,
            // darker figure over the sky would cover more than that and pull this low value down.
            EXPECT_GT(sky[sky.size() * 3 / 100] / sky[sky.size() / 2], 0.8)
                << exposures.size() << " frames, state " << camera_state;
        }
}

// The merged burst alone is a picture, too, and has a valid part.
TEST_F(Quality, DoesNotFuseWhatMostlyMoves) {
    sim::Scene room = sim::room_scene(640, 528);
    room.movers = sim::passers_by(room, 0.4f);
    // Goes past the fixture's shoot(), which insists on a fused result.
    Capture capture = sim::simulate(room, {.exposures = kUsual});
    const Shot shot = shoot_exported(capture);
    EXPECT_EQ(shot.result, KEL_NYXE_MERGED_NOT_FUSED);
    EXPECT_GT(shot.rect.right - shot.rect.left, 540);
    EXPECT_GT(shot.rect.bottom - shot.rect.top, 428);
}

} // namespace
} // namespace nyxe::tools
