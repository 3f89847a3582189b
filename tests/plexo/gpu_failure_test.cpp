// Whatever call of the GPU's driver fails, the merge says so, and the next run is as good as the first.
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "android/android_test.h"
#include "base/result.h"
#include "opencl_probe.h"
#include "plexo/picture_taker.h"

namespace {

using namespace nyxe;

constexpr int kWidth = 768; // large enough for the motion search
constexpr int kHeight = 576;
constexpr int kFrames = 3;

class GpuFailure : public testing::Test {
protected:
    void SetUp() override { ASSERT_EQ(plexo_initialize(&plexo, 0), 0); }
    void TearDown() override {
        opencl_probe::fail_call(0);
        plexo_uninitialize(&plexo);
    }

    int run(int cancel_at = 0) {
        std::vector<std::uint16_t> frames[kFrames];
        for (int i = 0; i < kFrames; ++i) {
            frames[i].resize(kWidth * kHeight);
            for (int y = 0; y < kHeight; ++y)
                for (int x = 0; x < kWidth; ++x)
                    frames[i][y * kWidth + x] = static_cast<std::uint16_t>(1000 + 500 * ((x + i) / 16 % 2) + y);
            plexo.inputImages[i] = {KEL_NYXE_RAW14, kWidth, kHeight, {}, {2 * kWidth}};
            plexo.inputImages[i].planes[0] = reinterpret_cast<std::uint8_t*>(frames[i].data());
        }
        PictureTaker taker;
        taker.cancel_at = cancel_at;
        taker.listen(plexo);
        plexo.frameCount = kFrames;
        plexo.sensorGain = 1;
        const int result = plexo_process(&plexo);
        output = taker.picture;
        asked = taker.asked;
        return result;
    }

    void fail_everywhere(unsigned memory);

    plexo_param plexo;
    std::vector<std::uint16_t> output;
    int asked = 0;
};

// `memory`: the most that a merge may take, in bytes a pixel.
void GpuFailure::fail_everywhere(unsigned memory) {
    opencl_probe::fail_call(0);
    ASSERT_EQ(run(), 0);
    const std::vector<std::uint16_t> good = output;
    const int calls = opencl_probe::calls();
    ASSERT_GT(calls, 100);
    // No more for the next capture: the last one's memory has gone back.
    opencl_probe::fail_call(0);
    ASSERT_EQ(run(), 0);
    EXPECT_LT(opencl_probe::peak_memory() / (kWidth * kHeight), memory);

    // Shared memory takes its own road, so both are tried. A failure may be harmless, such as that of a release: then
    // the picture is there.
    int reported = 0;
    for (int call = 1; call <= calls; call += calls / 31 + 1) {
        for (int& fd : plexo.fds) fd = call % 2;
        opencl_probe::fail_call(call);
        const int result = run();
        EXPECT_TRUE(result == kGpuFailed || result == kUnavailable || (result == 0 && output == good))
            << "call " << call << ": " << result;
        reported += result != 0;
        opencl_probe::fail_call(0);
        ASSERT_EQ(run(), 0) << "after call " << call;
        ASSERT_EQ(output, good) << "after call " << call;
    }
    EXPECT_GT(reported, 20);
}

TEST_F(GpuFailure, IsReportedWhereverItHappens) {
    fail_everywhere(33); // 400 MiB for 12 megapixels
    plexo.method = Method::kPlain;
    fail_everywhere(52);
}

TEST_F(GpuFailure, ARefusedLocalSizeIsLeftToTheDriver) {
    ASSERT_EQ(run(), 0);
    const std::vector<std::uint16_t> good = output;
    opencl_probe::refuse_groups(true);
    EXPECT_EQ(run(), 0);
    opencl_probe::refuse_groups(false);
    EXPECT_EQ(output, good);
}

TEST_F(GpuFailure, AtTheStartMeansThatThereIsNoGpuMerge) {
    plexo_param other;
    opencl_probe::fail_call(0);
    ASSERT_EQ(plexo_initialize(&other, 0), 0);
    const int calls = opencl_probe::calls();
    plexo_uninitialize(&other);
    for (int call = 1; call <= calls; call += 1 + calls / 23) {
        opencl_probe::fail_call(call);
        const int result = plexo_initialize(&other, 0);
        EXPECT_TRUE(result == kUnavailable || result == 0) << call;
        EXPECT_EQ(result == 0, other.context != nullptr) << call;
        plexo_uninitialize(&other);
    }
}

TEST_F(GpuFailure, CancellingKeepsTheFramesMergedSoFar) {
    EXPECT_EQ(run(), 0);
    EXPECT_EQ(asked, kFrames - 1); // before each but the reference
    EXPECT_EQ(run(1), 0);
    EXPECT_EQ(asked, 1);
    EXPECT_GT(output[3 * (kWidth * 100 + 100)], 0);
    EXPECT_EQ(run(2), 0);
    EXPECT_EQ(asked, 2);
    EXPECT_GT(output[3 * (kWidth * 100 + 100)], 0);
}

TEST_F(GpuFailure, TellsItsTimesWhenAsked) {
    plexo.flags = plexo_param::kLogTimes;
    platform::take_log();
    ASSERT_EQ(run(), 0);
    plexo.flags = 0;
    std::vector<std::string> steps;
    for (const platform::LogLine& line : platform::take_log())
        if (line.tag == "lumfa::printf") steps.push_back(line.text.substr(0, line.text.find(" time is ")));
    EXPECT_EQ(steps, (std::vector<std::string>{"OclMfLenshade", "OclMfInit", "ocl", "ocl", "ocl", "normalize"}));
}

} // namespace
