// What the trained network makes of simulated frames, judged against the truth.
#include "quietnet/quietnet.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include <gtest/gtest.h>

#include "base/bayer.h"
#include "base/mat.h"
#include "nyxa/engine_fixture.h"
#include "simulator/capture.h"
#include "simulator/measure.h"

using namespace nyxe;

namespace {

constexpr int kWidth = 1024, kHeight = 768;
constexpr int kWhite = 16383;

// Falloff is off because working_frame makes up for black level and white balance only.
sim::CaptureSettings settings(float sensor_gain, int frames, int bayer = ZBP_RGGB) {
    sim::CaptureSettings result = sim::burst(frames);
    result.sensor_gain = sensor_gain;
    result.bayer = bayer;
    result.falloff = 0;
    return result;
}

// Three stops under white.
sim::Scene dark_street() { return sim::street_scene(kWidth, kHeight).dimmed(0.125f); }

// Black subtracted and white balance applied, as the pipeline hands frames to the denoiser. `black` is 0 where it is
// done already.
cv::Mat working_frame(const cv::Mat& samples, float black, const _tag_RAWImage& info) {
    // One gain for each place in the 2 x 2 Bayer cell, row by row: the sample in row 3, column 2
    // takes gains[1 * 2 + 0], the third.
    const std::array<float, 4> gains = bayer_spread(info.awb_gain, info.bayer);
    cv::Mat result(samples.size(), CV_16UC1);
    // OpenCV may run this on several threads; each call writes its own sample only, and at[0] is
    // the row, at[1] the column.
    result.forEach<std::uint16_t>([&](std::uint16_t& sample, const int* at) {
        // Noise takes dark samples below black. Without the lower bound they would be negative,
        // and converting that to an unsigned sample is undefined.
        const float light = std::max(0.0f, static_cast<float>(samples.at<std::uint16_t>(at)) - black);
        const float gain = gains[static_cast<std::size_t>(at[0] % 2 * 2 + at[1] % 2)];
        // The gain can lift a sample past white: 10000 with a gain of 2 would be 20000 and is held
        // at 16383.
        sample = static_cast<std::uint16_t>(std::min<float>(light * gain, kWhite));
    });
    return result;
}

// Runs a denoiser's whole life for one frame: Init, Prepare, Process, Uninit. A failed ASSERT
// leaves this function only; the calling test goes on with the frame as it stands.
void denoise(cv::Mat& frame, int bayer) {
    // Indexed by the Bayer order, which has to lie within 0 to 3; order 3 becomes phase 0.
    constexpr std::uint32_t kPhases[4] = {1, 2, 3, 0};
    QuietnetParam param;
    param.iWidth = frame.cols;
    param.iHeight = frame.rows;
    param.iModelindex = 11;
    param.iUse_hta = 2;
    param.iAdd_noise = 1;
    param.iBayerPhase = kPhases[bayer];
    QuietnetContext* context = nullptr;
    ASSERT_EQ(Quietnet_Init(context, param), KEL_NYXE_OK);
    ASSERT_EQ(Quietnet_Prepare(nullptr, context, param), KEL_NYXE_OK);
    // Process refuses to write over its own input, so it reads from a copy and writes into the
    // caller's frame.
    const cv::Mat noisy = frame.clone();
    ASSERT_EQ(Quietnet_Process(context, param, view_of<const std::uint16_t>(noisy), view_of<std::uint16_t>(frame),
                               nullptr, nullptr),
              KEL_NYXE_OK);
    Quietnet_Uninit(context, param);
}

// Scores the frame against the truth, with the capture's first record as the noisy picture to
// compare with. The score is printed as well, so that a bound that fails can be seen next to the
// other values.
sim::PictureScore judge(const cv::Mat& frame, sim::SimulatedCapture& capture, const cv::Mat& truth) {
    const __tag_rect area = {16, 16, kWidth - 16, kHeight - 16};
    const sim::PictureScore score =
        sim::score({view_of<const std::uint16_t>(frame), 0}, sim::picture(capture.records()[0]), truth, &area);
    std::printf("%.2f dB, dark %.2f dB, worse %.2f %%, detail %.2f\n", score.gain, score.dark_gain, 100 * score.worse,
                score.detail);
    return score;
}

} // namespace

TEST(DenoisedPicture, SingleFramesGainWithTheirDetailKept) {
    struct Case {
        float sensor_gain;
        int bayer;
        double gain, detail;
    };
    // All four Bayer orders have to reach the same bounds at sensor gain 16. With less gain there
    // is less noise to remove, so the gain asked for falls from 16 to 10.2 dB while the detail to
    // be kept rises from 0.79 to 0.87.
    constexpr Case kCases[] = {{16, ZBP_RGGB, 16, 0.79}, {16, ZBP_GRBG, 16, 0.79}, {16, ZBP_GBRG, 16, 0.79},
                               {16, ZBP_BGGR, 16, 0.79}, {4, ZBP_RGGB, 12, 0.86},  {1, ZBP_RGGB, 10.2, 0.87}};
    for (const Case& test : kCases) {
        SCOPED_TRACE(testing::Message() << "sensor gain " << test.sensor_gain << ", Bayer order " << test.bayer);
        sim::SimulatedCapture capture = simulate(dark_street(), settings(test.sensor_gain, 1, test.bayer));
        const _tag_RAWImage info = capture.records()[0];
        cv::Mat frame = working_frame(as_mat(info), static_cast<float>(info.black_level[0]), info);
        denoise(frame, test.bayer);
        const sim::PictureScore score = judge(frame, capture, capture.truth(0));
        EXPECT_GE(score.gain, test.gain);
        EXPECT_GE(score.detail, test.detail);
        EXPECT_LT(score.worse, 0.02);
    }
}

TEST(DenoisedPicture, MergedFramesGainMore) {
    sim::SimulatedCapture capture = simulate(dark_street(), settings(16, 5));
    tools::Capture burst = capture;
    test::EngineShot shot(burst);
    ASSERT_EQ(shot.merge_alone(MergeMode::kMf), KEL_NYXE_OK);
    const _tag_RAWImage info = capture.records()[0];
    cv::Mat frame = working_frame(shot.output, 0, info);
    // Only printed, to be held against the score after denoising; nothing is asked of the merge
    // alone.
    judge(frame, capture, capture.truth(0));
    denoise(frame, info.bayer);
    const sim::PictureScore score = judge(frame, capture, capture.truth(0));
    EXPECT_GE(score.gain, 18);
    EXPECT_GE(score.detail, 0.83);
}

// Two tiles each way: where they join, and where the frame ends, the picture is as near to the truth as beside it.
TEST(DenoisedPicture, TilesJoinWithoutASeam) {
    // 1280 samples are 640 cells of two, so the join that ends at cell 512 lies well inside the
    // frame.
    constexpr int kSide = 1280;
    sim::Scene scene = sim::street_scene(kSide, kSide).dimmed(0.125f);
    scene.movers.clear();
    sim::SimulatedCapture capture = simulate(scene, settings(16, 1));
    const _tag_RAWImage info = capture.records()[0];
    const auto black = static_cast<float>(info.black_level[0]);
    cv::Mat frame = working_frame(as_mat(info), black, info);
    denoise(frame, info.bayer);
    const cv::Mat truth = capture.truth(0);
    const std::array<float, 4> gains = bayer_spread(info.awb_gain, info.bayer);

    // Joins are up to 18 cells wide and end at cell 512.
    const auto error = [&](int begin, int end, bool columns) {
        // Root mean square error over a strip as long as the frame: columns `begin` up to `end`,
        // or rows where `columns` is false.
        double sum = 0;
        int count = 0;
        for (int along = 0; along < kSide; ++along) {
            for (int at = begin; at < end; ++at) {
                const int x = columns ? at : along, y = columns ? along : at;
                const float light = truth.at<float>(y, x);
                if (light > 0.1f) continue; // lamps and lit windows, which differ from place to place
                const float gain = gains[static_cast<std::size_t>(y % 2 * 2 + x % 2)];
                // Dividing by the gain undoes the white balance, so that all colours count alike.
                // The truth is a share of the range above black and is scaled to samples before
                // the two are compared.
                sum += std::pow(frame.at<std::uint16_t>(y, x) / gain - light * (kWhite - black), 2);
                ++count;
            }
        }
        // A strip needs at least one sample that is dark enough. With none this is 0 / 0, and the
        // comparisons below fail on NaN.
        return std::sqrt(sum / count);
    };
    for (const bool columns : {true, false}) {
        // Cells 494 to 512 are samples 988 to 1023, the widest a join can be.
        const double join = error(2 * 494, 2 * 512, columns);
        // The mean of two strips of 108 samples, one on each side of the join, so that a slope in
        // the scene's brightness weighs less.
        const double beside = (error(2 * 440, 2 * 494, columns) + error(2 * 512, 2 * 566, columns)) / 2;
        std::printf("join %.1f, beside %.1f\n", join, beside);
        EXPECT_LT(join, 1.3 * beside);
        // The last 4 samples against the 60 before them. The edge has neighbours on one side only
        // and is allowed a little more error than a join.
        const double edge = error(kSide - 4, kSide, columns), inside = error(kSide - 64, kSide - 4, columns);
        std::printf("edge %.1f, inside %.1f\n", edge, inside);
        EXPECT_LT(edge, 1.4 * inside);
    }
}
