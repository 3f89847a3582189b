#include "engine_fixture.h"

#include <gtest/gtest.h>

#include "android/android_test.h"
#include "base/bayer.h"
#include "base/log.h"
#include "base/mat.h"
#include "base/result.h"
#include "ostrel/ostrel_test.h"
#include "qnnhtp/qnnhtp_test.h"
#include "simulator/measure.h"

namespace nyxe {

namespace {

using test::EngineShot;

sim::Scene flat_scene(int width, int height, float light) {
    sim::Scene scene;
    scene.width = width;
    scene.height = height;
    for (cv::Mat& plane : scene.light)
        plane = cv::Mat(height + 2 * sim::Scene::kMargin, width + 2 * sim::Scene::kMargin, CV_32FC1, cv::Scalar(light));
    return scene;
}

void use_denoiser(DSKMG_Param& param) {
    param.ai_workmode = 1;
    param.ai_model_index = 11;
    param.use_hta = 2;
}

bool has_stage(const RunRecord& record, std::string_view name) {
    return std::ranges::any_of(record.stages, [&](const StageTime& time) { return time.stage == name; });
}

} // namespace

// Equal exposures are no bracket: the picture is the last frame, corrected.
TEST(Engine, TheFallbackOfAFlatFieldIsEvenAndNeutral) {
    sim::CaptureSettings settings;
    settings.exposures = {{}, {}, {}};
    settings.noise = 0;
    settings.depth = 12;
    for (settings.bayer = 0; settings.bayer < 4; ++settings.bayer) {
        // A camera that has darkened the frames wants them brightened again; what is beyond white stays white.
        settings.adrc_gain = settings.bayer % 2 == 0 ? 1 : 4;
        const float expected = std::min(0.3f * settings.adrc_gain, 1.0f);
        sim::SimulatedCapture capture = sim::simulate(flat_scene(640, 528, 0.3f), settings);
        EngineShot shot(capture);
        EXPECT_EQ(shot.run(), KEL_NYXE_ERR_INVALID_PARAM);
        EXPECT_EQ(shot.record.ending, Ending::kFallback);
        const std::array<float, 4> gains = bayer_spread(settings.white_balance.data(), settings.bayer);
        for (int y = 0; y < 528; ++y)
            for (int x = 0; x < 640; ++x) {
                const float level = shot.output.at<std::uint16_t>(y, x) * gains[y % 2 * 2 + x % 2] / 4095;
                ASSERT_NEAR(level, expected, expected * 0.02f) << settings.bayer << " at " << x << ", " << y;
            }
    }
}

TEST(Engine, AllMergesGiveOneBrightness) {
    sim::CaptureSettings settings;
    settings.exposures.assign(KEL_NYXE_MAX_FRAMES, {0, 2}); // half of the light is left to the digital gain
    const sim::SimulatedCapture simulated = sim::simulate(flat_scene(640, 528, 0.2f), settings);
    for (const MergeMode merge : {MergeMode::kVanto, MergeMode::kMf, MergeMode::kLumfa}) {
        tools::Capture capture = simulated;
        EngineShot shot(capture);
        ASSERT_EQ(shot.merge_alone(merge), KEL_NYXE_OK);
        const double expected = 0.2 * 1023 * (1 / 1.9 + 2 + 1 / 1.6) / 4;
        EXPECT_NEAR(cv::mean(shot.output)[0], expected, 0.02 * expected) << static_cast<int>(merge);
    }
}

// Beyond a gain of 1024 the merged frame is darker on its way through the denoiser.
TEST(Engine, TheLargestGainsGiveTheSameBrightness) {
    sim::CaptureSettings settings;
    settings.exposures = {{-2}, {}, {}};
    settings.noise = 0;
    double expected = 0;
    for (const float gain : {1000.0f, 4000.0f}) {
        settings.sensor_gain = gain;
        sim::SimulatedCapture capture = sim::simulate(flat_scene(640, 528, 0.1f), settings);
        EngineShot shot(capture);
        ASSERT_EQ(shot.run() % KEL_NYXE_MERGED_NOT_FUSED, KEL_NYXE_OK);
        const double light = cv::mean(shot.output)[0];
        if (expected == 0) expected = light;
        EXPECT_NEAR(light, expected, 0.01 * expected);
    }
}

TEST(Engine, TheCameraModeChoosesTheMergeOnTheProcessor) {
    const sim::SimulatedCapture original = sim::simulate(sim::street_scene(640, 528), sim::burst(3));
    const auto merged = [&](int mode, std::optional<MergeMode> merge) {
        tools::Capture capture = original;
        capture.camera_mode = mode;
        EngineShot shot(capture);
        EXPECT_EQ(shot.merge_alone(merge), KEL_NYXE_OK);
        return shot.output;
    };
    for (const auto& [mode, merge] : {std::pair{544, MergeMode::kVanto}, {513, MergeMode::kMf}})
        EXPECT_EQ(cv::norm(merged(mode, std::nullopt), merged(mode, merge), cv::NORM_INF), 0) << mode;
}

TEST(Engine, ReportsTheReference) {
    sim::CaptureSettings settings;
    settings.exposures = {{0, 1, 6}, {0, 1, 6}, {0}, {-2}, {-4}};
    sim::SimulatedCapture capture = sim::simulate(sim::street_scene(640, 528), settings);
    EngineShot shot(capture);
    shot.run();
    EXPECT_EQ(shot.record.reference, 2);
    EXPECT_GE(shot.reported_reference, 2);

    // A middle exposure nearly as long as the burst takes its lead, brightened into the memory of its neighbour.
    settings.exposures = {{-4}, {-0.4f, 1, 6}, {-0.4f}, {}, {}};
    settings.sensor_gain = 8;
    sim::SimulatedCapture joining = sim::simulate(sim::street_scene(640, 528), settings);
    EngineShot led(joining);
    led.run();
    EXPECT_EQ(led.record.reference, 2);
}

// Where there is much light, a shorter exposure leads the burst. Being brightened, it must not leave its noise in the
// picture.
TEST(Engine, AShortReferenceIsMergedAsWell) {
    sim::CaptureSettings settings;
    settings.exposures = {{-4}, {-2}, {-2}, {}, {}, {}, {}};
    settings.sensor_gain = 8;
    settings.shake = settings.turn = 0; // any frame can be compared with any other
    sim::SimulatedCapture capture = sim::simulate(sim::street_scene(640, 528).dimmed(0.4f), settings);
    const int last = static_cast<int>(capture.frames.size()) - 1;
    tools::Capture used = capture;
    EngineShot shot(used);
    ASSERT_EQ(shot.run(), KEL_NYXE_OK);
    ASSERT_EQ(settings.exposures[static_cast<std::size_t>(shot.record.reference)].ev, -2);
    const sim::Picture picture = {view_of<const std::uint16_t>(shot.output), 0};
    const _tag_RAWImage single = capture.records()[static_cast<std::size_t>(last)];
    EXPECT_GT(sim::score(picture, sim::picture(single), capture.truth(last)).gain, 0);
}

// The darker exposure shows where the reference is bright, and nowhere else.
TEST(Engine, WorksOnTheDarkerExposureOnlyWhereItShows) {
    for (const bool lamps : {false, true}) {
        sim::SimulatedCapture capture = sim::simulate(lamps ? sim::street_scene(640, 528) : sim::dusk_scene(640, 528));
        EngineShot shot(capture);
        use_denoiser(shot.param);
        ASSERT_EQ(shot.run() % KEL_NYXE_MERGED_NOT_FUSED, KEL_NYXE_OK);
        EXPECT_EQ(has_stage(shot.record, "denoise darker"), lamps);
        EXPECT_EQ(has_stage(shot.record, "warp"), lamps);
    }
}

// Those who pass are all that some of them show, and others nothing but black. The hand goes no further than usual.
TEST(Engine, DarkerExposuresWithoutASceneCostNoneOfThePicture) {
    constexpr int kWidth = 1024, kHeight = 768;
    sim::Scene crowd = sim::dusk_scene(kWidth, kHeight), lantern = crowd;
    crowd.movers = sim::passers_by(crowd, 0.1f);
    lantern.movers = {sim::walking_figure(lantern), sim::moving_lamp(lantern)};
    const sim::Scene street = sim::street_scene(kWidth, kHeight);
    struct Case {
        const char* name;
        sim::Scene scene;
        sim::CaptureSettings settings;
        float noise; // of darker exposures that show nothing else, in levels; none where they show the scene
    };
    for (const Case& c : {Case{"people", crowd.dimmed(0.25f), {.sensor_gain = 16, .seed = 17}, -1},
                          Case{"a lamp", lantern.dimmed(0.4f), {.sensor_gain = 16, .seed = 31079}, -1},
                          Case{"black", street, {.seed = 3}, 0}, Case{"noise", street, {.seed = 3}, 0.4f}}) {
        sim::SimulatedCapture capture = sim::simulate(c.scene, c.settings);
        cv::RNG random(1);
        for (std::size_t frame = 0; frame < 2 && c.noise >= 0; ++frame)
            for (std::uint16_t& sample : capture.frames[frame].samples)
                sample = static_cast<std::uint16_t>(64 + std::max(cvRound(random.gaussian(c.noise)), 0));
        EngineShot shot(capture);
        ASSERT_EQ(shot.run() % KEL_NYXE_MERGED_NOT_FUSED, KEL_NYXE_OK) << c.name;
        const __tag_rect& valid = shot.param.out_rect;
        EXPECT_GT(valid.right - valid.left, kWidth - 50) << c.name;
        EXPECT_GT(valid.bottom - valid.top, kHeight - 50) << c.name;
    }
}

// Nothing else takes its noise away.
TEST(Engine, DenoisesTheSingleFrameOfAFallback) {
    const sim::Scene street = sim::street_scene(640, 528).dimmed(0.5f);
    struct Case {
        std::vector<sim::Exposure> exposures;
        MergeMode merge;
        int result;
    };
    for (const Case& c : {Case{{{-4}, {-2}, {}, {}}, MergeMode::kPlexo, kUnavailable}, // a merge that failed
                          Case{{{}, {}, {}}, MergeMode::kMf, KEL_NYXE_ERR_INVALID_PARAM}}) {
        const sim::SimulatedCapture original = sim::simulate(street, {.exposures = c.exposures});
        sim::SimulatedCapture capture = original;
        EngineShot shot(capture);
        use_denoiser(shot.param);
        shot.param.loglevel = 1;
        platform::take_log();
        EXPECT_EQ(shot.run(c.merge), c.result);
        EXPECT_EQ(shot.record.ending, Ending::kFallback);
        int named = 0; // before and after: merges tell their failures themselves
        for (const auto& [priority, tag, line] : platform::take_log())
            named += line.find("preprocess return error code=2 ") != line.npos;
        EXPECT_EQ(named, c.result == KEL_NYXE_ERR_INVALID_PARAM ? 2 : 0);
        capture = original;
        const int reference = shot.record.reference;
        const sim::Picture picture = {view_of<const std::uint16_t>(shot.output), 0};
        const _tag_RAWImage single = capture.records()[static_cast<std::size_t>(reference)];
        EXPECT_GT(sim::score(picture, sim::picture(single), original.truth(reference)).gain, 9.6);
    }
}

// In the last camera state the caller names the frame that the picture shall show.
TEST(Engine, TakesEveryCameraState) {
    const sim::SimulatedCapture original = sim::simulate(sim::street_scene(640, 528));
    struct Case {
        int state, ref_idx;
    };
    for (const Case& c : {Case{1, 0}, {2, 0}, {4, 0}, {6, 3}, {6, 1}, {6, 7}}) {
        tools::Capture capture = original;
        EngineShot shot(capture);
        shot.param.camerastate = c.state;
        shot.param.ref_idx = c.ref_idx;
        shot.param.ai_workmode = 1;
        shot.param.ai_model_index = 1000; // there is no such network: the picture keeps its noise
        const int result = shot.run();
        EXPECT_TRUE(result == KEL_NYXE_OK || result == KEL_NYXE_MERGED_NOT_FUSED) << c.state << " " << result;
        EXPECT_NE(shot.record.ending, Ending::kNoPicture) << c.state;
    }
}

// The caller cancels at every point at which he is asked. Each time the run ends soon, leaves nothing behind, and the
// engine can go on.
TEST(Engine, CancelledAtEveryPoint) {
    platform::set_htp_idle(true); // while a network takes its time, the caller is asked again and again
    const sim::Scene scene = sim::street_scene(640, 528);
    sim::CaptureSettings settings;
    settings.exposures = {{-4}, {-2}, {}, {}, {}};
    const sim::SimulatedCapture original = sim::simulate(scene, settings);
    const long blocks = platform::live_memory_blocks();
    Engine* engine = nullptr;
    tools::Capture capture = original;
    EngineShot first(capture);
    use_denoiser(first.param);
    first.param.loglevel = PRAX_qv::kInfo;
    ASSERT_EQ(Duskmerge_Init(nullptr, engine, first.param), KEL_NYXE_OK);
    const long engine_blocks = platform::live_memory_blocks();
    int result = KEL_NYXE_ERR_CANCELLED;
    int points = 0;
    for (; result == KEL_NYXE_ERR_CANCELLED; ++points) {
        ASSERT_LT(points, 200);
        capture = original;
        EngineShot shot(capture);
        int asked = 0;
        shot.answer = [&]() -> std::int64_t {
            if (asked++ != points) return 0;
            platform::take_log();
            return KEL_NYXE_ERR_CANCELLED;
        };
        result = shot.run(engine);
        if (result == KEL_NYXE_ERR_CANCELLED) {
            const auto log = platform::take_log();
            const auto names_stage = [](const platform::LogLine& line) {
                return line.text.find(" took ") != std::string::npos;
            };
            // The stage at hand, and the one that makes the frame to show.
            EXPECT_LE(std::ranges::count_if(log, names_stage), 2) << points;
        }
        EXPECT_EQ(platform::live_memory_blocks(), engine_blocks) << points;
    }
    EXPECT_GT(points, 4);
    EXPECT_TRUE(result == KEL_NYXE_OK || result == KEL_NYXE_MERGED_NOT_FUSED) << result;
    EXPECT_EQ(Duskmerge_Uninit(nullptr, engine), KEL_NYXE_OK);
    EXPECT_EQ(platform::live_memory_blocks(), blocks);
    platform::set_htp_idle(false);
}

TEST(Engine, TellsItsVersion) {
    const ModuleVersionInfo& version = *engine_version();
    EXPECT_EQ(version.major, 6);
    EXPECT_EQ(version.build, 125233004);
    EXPECT_STREQ(version.version, "Telvane_DUSK_MERGE_6.0.125233004.186");
}

} // namespace nyxe
