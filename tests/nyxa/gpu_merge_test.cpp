// The engine with the GPU merge, and what it does when the GPU fails.
#include <gtest/gtest.h>

#include "base/result.h"
#include "engine_fixture.h"
#include "nyxa/engine_state.h"
#include "opencl_probe.h"

namespace nyxe {

namespace {

using test::EngineShot;

constexpr int kWidth = 800;
constexpr int kHeight = 600;

double brightness(const cv::Mat& samples) { return cv::mean(samples)[0]; }

} // namespace

// In the middle of a run the frames are lost to it, but for the reference. A GPU that does that is left alone.
TEST(GpuMerge, FailingLeavesASingleFrameAndTheProcessorMergesFromThenOn) {
    const sim::SimulatedCapture simulated = sim::simulate(sim::street_scene(kWidth, kHeight));
    tools::Capture first = simulated;
    EngineShot shot(first);
    shot.param.use_plexo = 1;
    Engine* engine = nullptr;
    ASSERT_EQ(Duskmerge_Init(nullptr, engine, shot.param), KEL_NYXE_OK);
    opencl_probe::fail_call(0);
    ASSERT_EQ(shot.run(engine, std::nullopt) % KEL_NYXE_MERGED_NOT_FUSED, KEL_NYXE_OK);
    ASSERT_NE(shot.record.ending, Ending::kFallback);
    const double merged = brightness(shot.output);

    // It fails at once: for want of memory, with nothing lost.
    const int calls = opencl_probe::calls();
    opencl_probe::fail_call(1);
    tools::Capture second = simulated;
    EngineShot short_of_memory(second);
    EXPECT_EQ(short_of_memory.run(engine, std::nullopt) % KEL_NYXE_MERGED_NOT_FUSED, KEL_NYXE_OK);
    EXPECT_NE(short_of_memory.record.ending, Ending::kFallback);
    EXPECT_TRUE(engine->use_plexo);

    // Not every call matters: some only ask the driver for advice.
    int result = KEL_NYXE_OK;
    for (int call = calls / 2; result % KEL_NYXE_MERGED_NOT_FUSED == KEL_NYXE_OK && call < calls / 2 + 4; ++call) {
        opencl_probe::fail_call(call);
        tools::Capture third = simulated;
        EngineShot failing(third);
        result = failing.run(engine, std::nullopt);
        if (result != kGpuFailed) continue;
        EXPECT_EQ(failing.record.ending, Ending::kFallback);
        EXPECT_NEAR(brightness(failing.output), merged, merged * 0.45); // without the fusion's tone
    }
    EXPECT_EQ(result, kGpuFailed);

    opencl_probe::fail_call(0);
    tools::Capture fourth = simulated;
    EngineShot next(fourth);
    EXPECT_EQ(next.run(engine, std::nullopt) % KEL_NYXE_MERGED_NOT_FUSED, KEL_NYXE_OK);
    EXPECT_NE(next.record.ending, Ending::kFallback);
    EXPECT_EQ(opencl_probe::calls(), 0);
    Duskmerge_Uninit(nullptr, engine);
}

// The caller says so once, while the GPU merges, and not again.
TEST(GpuMerge, CancelsTheRun) {
    tools::Capture capture = sim::simulate(sim::street_scene(kWidth, kHeight));
    EngineShot shot(capture);
    shot.param.use_plexo = 1;
    int asked = 0;
    shot.answer = [&] { return ++asked == 3 ? KEL_NYXE_ERR_CANCELLED : 0; };
    EXPECT_EQ(shot.run(MergeMode::kPlexo), KEL_NYXE_ERR_CANCELLED);
    EXPECT_EQ(asked, 3);
}

// Whether the digital gain is left to the merge or not, and whoever merges.
TEST(GpuMerge, IsAsBrightAsTheMergeOnTheProcessor) {
    sim::CaptureSettings settings;
    settings.exposures = {{0, 2}, {0, 2}, {0, 2}};
    const sim::SimulatedCapture simulated = sim::simulate(sim::street_scene(kWidth, kHeight), settings);
    double light[2] = {};
    for (const MergeMode merge : {MergeMode::kPlexo, MergeMode::kMf}) {
        tools::Capture capture = simulated;
        EngineShot shot(capture);
        ASSERT_EQ(shot.merge_alone(merge), KEL_NYXE_OK);
        light[merge == MergeMode::kPlexo] = brightness(shot.output);
    }
    EXPECT_NEAR(light[1], light[0], light[0] * 0.02);
}

} // namespace nyxe
