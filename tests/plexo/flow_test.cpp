// The motion that the GPU merge finds between two frames, against the truth and OpenCV's search.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>

#include <opencv2/imgproc.hpp>
#include <opencv2/video/tracking.hpp>

#include "plexo/driver.h"
#include "plexo/plexo.h"
#include "plexo/plexo_tuning.h"
#include "simulator/capture.h"

namespace {

using namespace nyxe;
using namespace nyxe::plexo;

// Simulates a street scene shot twice with a known camera motion, lets the merge find the flow,
// and measures its error in cells of 2 x 2 samples. The truth comes from the simulator's
// homography, and only textured cells count. OpenCV's DIS search gets the same two gray images
// that the merge made, so both results are judged on equal input. Images leave the GPU through one
// helper that divides the columns by the channel count, because the GPU image counts single
// elements.
cv::Mat read(OclEnv& env, const OclMem& image, int type) {
    cv::Mat mat(image.rows, image.cols / CV_MAT_CN(type), type);
    image.OclMemRead(env, mat.data, mat.step);
    return mat;
}

// Where the scene's own motion takes each 2 x 2 cell of the reference, in cells.
cv::Mat true_flow(const sim::SimulatedCapture& capture, cv::Size cells) {
    cv::Mat flow(cells, CV_32FC2);
    const cv::Matx33d move = capture.homography(0, 1);
    for (int y = 0; y < cells.height; ++y)
        for (int x = 0; x < cells.width; ++x) {
            // A cell covers samples 2x and 2x + 1, so its centre lies at 2x + 0.5. The
            // displacement is halved to turn samples into cells: a shift of 6 samples is a flow of
            // 3.
            const cv::Vec3d from(2 * x + 0.5, 2 * y + 0.5, 1);
            const cv::Vec3d to = move * from;
            flow.at<cv::Vec2f>(y, x) = cv::Vec2f(static_cast<float>((to[0] / to[2] - from[0]) / 2),
                                                 static_cast<float>((to[1] / to[2] - from[1]) / 2));
        }
    return flow;
}

// Texture is what can be followed in both directions; noise does not count.
cv::Mat textured(const cv::Mat& truth, cv::Size cells) {
    cv::Mat clean, corners;
    cv::resize(truth, clean, cells, 0, 0, cv::INTER_AREA);
    // The power brightens dark areas before the gradients are taken, so that the one threshold
    // below also admits texture in shadows.
    cv::pow(clean, 0.45, clean);
    cv::GaussianBlur(clean, clean, {}, 2);
    // The smaller eigenvalue is large only where gradients run in more than one direction; along a
    // straight edge it stays near zero.
    cv::cornerMinEigenVal(clean, corners, 15, 3);
    return corners > 1e-5;
}

struct Errors {
    double mean, median, worst; // worst: of 95 %
};

Errors compare(const cv::Mat& flow, const cv::Mat& truth, const cv::Mat& where) {
    constexpr int kEdge = 16;
    std::vector<float> errors;
    for (int y = kEdge; y < flow.rows - kEdge; ++y)
        for (int x = kEdge; x < flow.cols - kEdge; ++x)
            if (where.at<std::uint8_t>(y, x) != 0)
                errors.push_back(static_cast<float>(cv::norm(flow.at<cv::Vec2f>(y, x) - truth.at<cv::Vec2f>(y, x))));
    // Guards against a mask so sparse that the statistics would mean little.
    EXPECT_GT(errors.size(), 10000u);
    std::sort(errors.begin(), errors.end());
    double sum = 0;
    for (const float error : errors) sum += error;
    // The sort above makes these plain look-ups: of 20000 errors, the median is number 10000 and
    // the 95 % bound number 19000, counted from 0.
    return {sum / static_cast<double>(errors.size()), errors[errors.size() / 2], errors[errors.size() * 95 / 100]};
}

struct Case {
    int width, height;
    float gain, turn;
};

class Flow : public testing::TestWithParam<Case> {};

TEST_P(Flow, FollowsTexture) {
    const Case& shape = GetParam();
    sim::CaptureSettings settings = sim::burst(2);
    settings.sensor_gain = shape.gain;
    settings.shake = 12;
    settings.turn = shape.turn;
    sim::SimulatedCapture capture = sim::simulate(sim::street_scene(shape.width, shape.height), settings);

    const auto env = OclEnv::OclEnvCreate();
    ASSERT_NE(env, nullptr);
    plexo_param param;
    std::ranges::copy(capture.records()[0].black_level, param.blackLevel);
    param.sensorGain = shape.gain * 5;
    // The two sides list the colours in opposite order, so index 0 takes gain 2.
    for (int i = 0; i < 3; ++i) param.wbGain[i] = capture.records()[0].awb_gain[2 - i];
    param.frameCount = 2;
    param.inputImages[0] = capture.descriptor(0);
    plexo_tuning tuning;
    ASSERT_TRUE(plexo_set_tuning(tuning, param));
    OclMfState state(*env, tuning, {{capture.frames[0].samples.data(), 0}, {capture.frames[1].samples.data(), 0}});
    state.start();
    // gray() is copied out after each step, because the same accessor gives the reference after
    // start() and the second frame after merge_frame(true). Only the flow is read after the last
    // call.
    const cv::Mat reference = read(*env, state.gray(), CV_8UC1);
    state.merge_frame(true);
    const cv::Mat other = read(*env, state.gray(), CV_8UC1);
    state.merge_frame(false);
    const cv::Mat found = read(*env, state.flow(), CV_32FC2);
    ASSERT_EQ(env->status(), CL_SUCCESS);

    const cv::Mat truth = true_flow(capture, found.size());
    const cv::Mat where = textured(capture.truth(0), found.size());
    const Errors ours = compare(found, truth, where);
    cv::Mat second_opinion;
    cv::DISOpticalFlow::create(cv::DISOpticalFlow::PRESET_MEDIUM)->calc(reference, other, second_opinion);
    const Errors theirs = compare(second_opinion, truth, where);
    std::printf("error in half-resolution pixels: mean %.3f, median %.3f, 95%% %.3f; OpenCV %.3f, %.3f, %.3f\n",
                ours.mean, ours.median, ours.worst, theirs.mean, theirs.median, theirs.worst);
    // The tail has a fixed limit, while the mean may exceed OpenCV's by no more than 0.05 cells on
    // the same scene.
    EXPECT_LT(ours.worst, 0.11);
    EXPECT_LT(ours.mean, theirs.mean + 0.05);
}

INSTANTIATE_TEST_SUITE_P(Shapes, Flow,
                         testing::Values(Case{1280, 960, 1, 0.05f}, Case{1286, 962, 16, 0.05f},
                                         Case{2040, 1530, 16, 0.4f}, Case{1600, 1200, 64, 0.05f}));

} // namespace
