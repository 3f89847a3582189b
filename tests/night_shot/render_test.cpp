/*
 * Develops one evenly lit simulated frame for each Bayer order from ZBP_RGGB to ZBP_BGGR and
 * checks the colours of three pixels. The frame is drawn without noise and goes through
 * correct_single_frame and then develop, so a swapped colour or a wrong gain shows as a shifted
 * display code.
 */
#include "night_shot/render.h"

#include <gtest/gtest.h>

#include "base/mat.h"
#include "simulator/capture.h"

namespace nyxe::tools {
namespace {

TEST(Render, ShowsTheColoursOfTheScene) {
    sim::Scene scene;
    scene.width = 600;
    scene.height = 400;
    const float light[3] = {0.5f, 0.2f, 0.05f}; // R, G, B
    for (std::size_t colour = 0; colour < 3; ++colour)
        scene.light[colour] =
            cv::Mat(400 + 2 * sim::Scene::kMargin, 600 + 2 * sim::Scene::kMargin, CV_32FC1, cv::Scalar(light[colour]));
    for (int bayer = ZBP_RGGB; bayer <= ZBP_BGGR; ++bayer) {
        sim::CaptureSettings settings;
        settings.exposures = {{}};
        settings.noise = 0;
        settings.bayer = bayer;
        // bayer % 3 is 0, 1 or 2, so the depth is 10, 12 or 14 bits and varies along with the
        // order.
        settings.depth = 10 + 2 * (bayer % 3);
        settings.padding = 8;
        sim::SimulatedCapture capture = sim::simulate(scene, settings);
        _tag_RAWImage frame = capture.records()[0];
        correct_single_frame(frame, capture.lens_shading());
        const cv::Mat picture = develop(as_mat(frame), capture.depth, bayer, frame.awb_gain);
        for (const cv::Point at : {cv::Point(20, 20), cv::Point(300, 201), cv::Point(580, 380)}) {
            const cv::Vec3b pixel = picture.at<cv::Vec3b>(at);
            EXPECT_NEAR(pixel[2], 188, 3) << bayer << at; // the display's codes for 0.5, 0.2 and 0.05
            EXPECT_NEAR(pixel[1], 124, 3) << bayer << at;
            EXPECT_NEAR(pixel[0], 63, 3) << bayer << at;
        }
    }
}

} // namespace
} // namespace nyxe::tools
