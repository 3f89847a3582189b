// What the whole library makes of simulated captures: noise, detail, light and colours.
#include <algorithm>
#include <cmath>

#include "quality.h"

namespace nyxe::tools {
namespace {

// By how many stops red and blue are too bright beside green, in each dark area.
std::pair<std::vector<double>, std::vector<double>> tints_of_shadows(const cv::Mat& truth,
                                                                     View<const std::uint16_t> samples) {
    constexpr int kArea = 64;
    std::vector<double> red, blue;
    // Leaves out one area along each border. At 1500 x 1000 that gives 21 columns and 13 rows, 273
    // areas before the dark ones are picked.
    for (int top = kArea; top + 2 * kArea <= truth.rows; top += kArea)
        for (int left = kArea; left + 2 * kArea <= truth.cols; left += kArea) {
            double seen[4] = {}, real[4] = {};
            for (int y = 0; y < kArea; ++y)
                for (int x = 0; x < kArea; ++x) {
                    // The areas start at even coordinates, so the index is the position in the
                    // Bayer cell: 0 and 3 for red and blue, 1 and 2 for the greens.
                    seen[y % 2 * 2 + x % 2] += samples.at(left + x, top + y);
                    real[y % 2 * 2 + x % 2] += truth.at<float>(top + y, left + x);
                }
            const double light = real[1] / (kArea * kArea / 4.0);
            if (light < 0.0015 || light > 0.008) continue;
            // How much the picture amplifies green here. Dividing red's and blue's own factors by
            // it removes the tone of the area and leaves the tint: a red factor 1.1 times that of
            // green gives about 0.14 stops.
            const double green = (seen[1] + seen[2]) / (real[1] + real[2]);
            red.push_back(std::log2(seen[0] / real[0] / green));
            blue.push_back(std::log2(seen[3] / real[3] / green));
        }
    return {red, blue};
}

TEST_F(Quality, LiftsADarkStreetOutOfTheNoise) {
    shoot(sim::street_scene(1024, 768).dimmed(0.5f));
    const sim::PictureScore found = score();
    EXPECT_GT(found.gain, 12);
    EXPECT_GT(found.dark_gain, 14.5);
    EXPECT_GT(found.detail, 0.88);
    EXPECT_LT(found.worse, 0.05);
    for (const cv::Rect& lamp : {cv::Rect(626, 142, 14, 14), {332, 358, 14, 14}}) EXPECT_GT(darkest(lamp), 950) << lamp;
}

TEST_F(Quality, ShowsWhatLiesBehindABrightWindow) {
    shoot(sim::room_scene(1024, 768));
    // Seen at the darkest exposure, nothing of the window clips.
    const cv::Mat truth = capture_->truth(shot_.record.reference) / 16;
    // Within the window the picture is measured against the darkest frame, not the reference, in
    // which the window may clip. The truth divided by 16 is the light as four stops less exposure
    // show it.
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
    // Changes order, depth, padding and black levels together; remainders of 0, 1 and 2 give 10,
    // 12 and 14 bits. The black levels differ between the channels, so a mix-up of channels would
    // tint or lift the picture.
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

// A face in lamplight and an overcast sky are what the picture is taken for: no lights of the scene hold them back.
TEST_F(Quality, FacesAndSkiesAreBright) {
    const auto level = [&](const sim::Scene& scene, const cv::Rect& part) {
        shoot(scene, {.exposures = kUsual});
        return cv::mean(colour(part, 1))[0] / 1023;
    };
    const sim::Scene portrait = sim::portrait_scene(800, 600);
    const __tag_rect& face = portrait.faces[0];
    // Rounds the middle of the face down to even coordinates, 333 to 332 for example, so that
    // colour() finds green at position 1.
    const cv::Rect cheeks((face.left + face.right) / 2 & ~1, (face.top + face.bottom) / 2 & ~1, 32, 32);
    // Each call takes a shot of its own and measures it at once, because the next one replaces it.
    const double lit = level(portrait, cheeks), sky = level(*sim::drawn_scene("dusk", 800, 600), {100, 60, 600, 100});
    EXPECT_GT(lit, 0.262);
    EXPECT_GT(sky, 0.181);
}

TEST_F(Quality, KeepsColours) {
    sim::Scene scene = sim::street_scene(640, 528);
    scene.movers.clear();
    const auto painted = [&](int column, int row, const cv::Vec3f& light) {
        const cv::Rect patch(40 + 90 * column, 60 + 110 * row, 80, 80);
        paint(scene, patch, light);
        // Measures just the inner 40 x 40 samples. A border of 20 keeps shake and whatever happens
        // at the edges of the patch out of the mean.
        return cv::Rect(patch.x + 20, patch.y + 20, 40, 40);
    };
    std::vector<cv::Rect> grays; // the last is far brighter than the long exposure can show
    // Each gray has 2.6 times the light of the one before: 0.05, 0.13, 0.34, 0.88, 2.3 and 5.9.
    // They run from shadow to beyond what the longest exposure holds, so every change from one
    // exposure to another must stay neutral.
    for (int i = 0; i < 6; ++i) grays.push_back(painted(i, 0, cv::Vec3f::all(0.05f * std::pow(2.6f, float(i)))));
    const cv::Rect lamps[] = {painted(0, 2, {25, 20, 12}), painted(1, 2, {200, 140, 70})}; // no exposure shows them
    // Ten times as much red as green. The other two are equal, so blue beside green must stay at 1
    // even where red clips.
    const cv::Rect neon = painted(5, 3, {4, 0.4f, 0.4f});

    sim::CaptureSettings settings{.exposures = kUsual};
    settings.noise = 0.1f; // its mean over a patch must not count
    shoot(scene, settings);
    for (const cv::Rect& gray : grays) {
        EXPECT_GT(cv::mean(colour(gray, 1))[0], 64);
        EXPECT_NEAR(tint(gray).first, 1, 0.015) << gray;
        EXPECT_NEAR(tint(gray).second, 1, 0.015) << gray;
    }
    EXPECT_GT(tint(neon).first, 7); // of 10
    EXPECT_NEAR(tint(neon).second, 1, 0.1);
    for (const cv::Rect& lamp : lamps) EXPECT_GT(darkest(lamp), 950) << lamp;

    // Dark walls at a high gain.
    settings.noise = 1;
    // Just the three darkest grays are looked at, now at a quarter of their light: about 0.013,
    // 0.033 and 0.085. Noise no longer averages out, hence the tolerance ten times as wide.
    settings.sensor_gain = 40;
    shoot(scene.dimmed(0.25f), settings);
    for (int i = 0; i < 3; ++i) {
        EXPECT_NEAR(tint(grays[i]).first, 1, 0.15) << i;
        EXPECT_NEAR(tint(grays[i]).second, 1, 0.15) << i;
    }
}

// Noise ends at black, and that by another share in every colour.
TEST_F(Quality, DarkShadowsAreNeitherReddishNorBluish) {
    struct Dark {
        const char* scene;
        float gain, light; // in stops
        float black;
        std::uint32_t seed;
    };
    for (const Dark& dark : {Dark{"portrait", 48, -1.5f, 64, 5115},
                             {"portrait", 48, -1.5f, 32, 13},
                             {"portrait", 64, -1, 64, 12},
                             {"room", 64, -1, 80, 22},
                             {"street", 32, -1, 16, 31}}) {
        // The assertions sit in shoot() and would not tell which of the cases failed.
        SCOPED_TRACE(testing::Message() << dark.scene << " " << dark.seed);
        sim::CaptureSettings settings{.exposures = kUsual};
        settings.sensor_gain = dark.gain;
        settings.black_levels.fill(dark.black);
        settings.seed = dark.seed;
        shoot(sim::drawn_scene(dark.scene, 1500, 1000)->dimmed(std::exp2(dark.light)), settings);
        auto [red, blue] = tints_of_shadows(capture_->truth(shot_.record.reference), picture().samples);
        ASSERT_GT(red.size(), 8u);
        for (std::vector<double>* errors : {&red, &blue}) {
            // The median, so that a few areas with a light or an edge in them do not decide. The
            // 0.08 stops allowed are a tint of about 6 percent.
            const auto middle = errors->begin() + static_cast<std::ptrdiff_t>(errors->size() / 2);
            std::nth_element(errors->begin(), middle, errors->end());
            EXPECT_NEAR(*middle, 0, 0.08) << (errors == &red ? "red" : "blue");
        }
    }
}

TEST_F(Quality, FollowsTheLightWithoutAJump) {
    sim::Scene street = sim::street_scene(640, 528);
    street.movers.clear();
    sim::CaptureSettings settings{.exposures = kUsual};
    settings.sensor_gain = 70;
    cv::Mat before;
    for (int step = 0; step < 5; ++step) {
        // Light rises by a tenth of a stop per step, from 0.5 to about 0.66 of the scene.
        shoot(street.dimmed(std::exp2(0.1f * static_cast<float>(step) - 1)), settings);
        cv::Mat now;
        cv::Mat(528, 640, CV_16UC1, shot_.samples.data()).convertTo(now, CV_32F, 1.0 / 1023);
        // Areas of 80 x 88 samples average the noise away, so what remains between two steps is
        // the change in tone.
        cv::resize(now, now, {8, 6}, 0, 0, cv::INTER_AREA);
        cv::log(now, now);
        if (!before.empty()) {
            double least = 0, most = 0;
            // The difference of logarithms over log 2 is the change in stops. An area should
            // follow the 0.1 of the scene; it may hardly get darker, nor leap ahead by a quarter
            // of a stop.
            cv::minMaxLoc((now - before) / std::log(2.0), &least, &most);
            EXPECT_GT(least, -0.05) << step;
            EXPECT_LT(most, 0.25) << step;
        }
        before = now;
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
        // Neighbours two samples away have the same colour in the Bayer pattern; those next to it
        // do not. With 400 as the brightest of the four, a sample stands out above 600.
        const auto stands_out = [](auto&& at, int x, int y) {
            return at(x, y) > 1.5f * std::max({at(x - 2, y), at(x + 2, y), at(x, y - 2), at(x, y + 2)});
        };
        int dots = 0;
        // Two samples less on each side keep the neighbours inside the valid part. A dot counts if
        // the picture has it and the truth does not, so real points of light are no fault.
        for (int y = shot_.rect.top + 2; y < shot_.rect.bottom - 2; ++y)
            for (int x = shot_.rect.left + 2; x < shot_.rect.right - 2; ++x)
                dots += samples.at(x, y) > 300 &&
                        stands_out([&](int i, int j) { return static_cast<float>(samples.at(i, j)); }, x, y) &&
                        !stands_out([&](int i, int j) { return truth.at<float>(j, i); }, x, y);
        EXPECT_LT(dots, 60) << bayer;
    }
}

// Noise is nothing that moves: without the darker exposures the window would be blown out and the room dark.
TEST_F(Quality, FusesANoisyRoom) {
    const sim::Scene room = sim::room_scene(768, 576).dimmed(0.5f);
    sim::CaptureSettings settings;
    settings.exposures = {{-3}, {-1.5f}, {}, {}, {}};
    settings.sensor_gain = 90;
    // There is nothing to expect here, since shoot() itself fails the test unless the frames were
    // fused. The loop counts in the seed of the settings, so each round has other noise.
    for (settings.seed = 1; settings.seed <= 3; ++settings.seed) shoot(room, settings);
}

} // namespace
} // namespace nyxe::tools
