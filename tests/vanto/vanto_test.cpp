// VANTO's dealings with its callers.
#include <chrono>
#include <thread>

#include <gtest/gtest.h>
#include <opencv2/core.hpp>

#include "vanto/burst.h"

namespace nyxe {

// The same burst is merged twice, once while a second thread delivers the frames and once with all
// of them delivered beforehand, and both results must be equal.
TEST(Vanto, FramesMayComeOneByOne) {
    const tools::Capture sensor = hold_burst(sim::street_scene(640, 528), kDark, 1, 4);
    const auto merge = [&](std::chrono::milliseconds late) {
        tools::Capture capture = sensor;
        std::vector<OvlxImage> frames;
        for (int i = 0; i < 4; ++i) frames.push_back(capture.descriptor(i));
        // The descriptors already point into these buffers, and filling them in place keeps the
        // pointers valid. A merge that read a frame before it was announced would find zeros and
        // give a different picture.
        for (tools::CapturedFrame& frame : capture.frames) std::fill(frame.samples.begin(), frame.samples.end(), 0);
        VANTOHandle* handle = nullptr;
        EXPECT_EQ(KVANTO_VANTOPLUS_Init(nullptr, handle), KEL_NYXE_OK);
        KVANTO_WorkModeSet(*handle, VantoWorkMode::kOneByOne);
        VANTOrawInfo info = raw_info(capture);
        info.fISPGain = 2;
        KVANTO_SetRawInfo(*handle, info);
        const auto camera = [&] {
            // The frames arrive out of order, with the reference, frame 0, as the second. The
            // samples must be in place before KVANTO_FrameReady, as the merge may read them from
            // then on.
            for (const std::size_t i : {2, 0, 1, 3}) {
                std::this_thread::sleep_for(late);
                std::ranges::copy(sensor.frames[i].samples, capture.frames[i].samples.begin());
                KVANTO_FrameReady(*handle, static_cast<int>(i));
            }
        };
        std::thread thread;
        if (late.count() > 0)
            thread = std::thread(camera);
        else
            camera();
        EXPECT_EQ(KVANTO_ProcessFrames_MT(*handle, frames, 0), KEL_NYXE_OK);
        // The thread uses the handle and the capture of this call by reference, so it must end
        // before either goes away.
        if (thread.joinable()) thread.join();
        std::vector<std::uint16_t> merged(sensor.frames[0].samples.size());
        OvlxImage output = frames[0];
        // The output keeps the size and pitch of frame 0, so the buffer needs as many samples as
        // that frame.
        output.planes[0] = reinterpret_cast<std::uint8_t*>(merged.data());
        EXPECT_EQ(KVANTO_RunVantoplusImage(*handle, {}, output), KEL_NYXE_OK);
        KVANTO_VANTOPLUS_Uninit(handle);
        return merged;
    };
    const std::vector<std::uint16_t> merged = merge(std::chrono::milliseconds(5));
    EXPECT_EQ(merged, merge(std::chrono::milliseconds(0)));
    // Sharp frames count a little more, which changes hardly anything of a steady burst. So much may differ at its
    // gains of 16 and 2, and the second is left to the caller: it would add 140.
    tools::Capture steady = sensor;
    BurstRunParams params;
    params.DiffTor = 12;
    const std::vector<std::uint16_t> usual =
        run_vanto(steady, params, {}, VantoWorkMode::kAllFramesReady, Method::kPlain).samples;
    double apart = 0;
    for (std::size_t i = 0; i < merged.size(); ++i) apart += std::abs(merged[i] - usual[i]);
    // Two identical pictures would mean that the sharpness of the frames had no influence.
    EXPECT_GT(apart, 0);
    EXPECT_LT(apart / static_cast<double>(merged.size()), 20);
}

TEST(Vanto, WaitsForFramesNoLongerThanTheCallerWants) {
    tools::Capture capture = hold_burst(sim::street_scene(640, 528), kDark, 1, 2);
    VANTOHandle* handle = nullptr;
    ASSERT_EQ(KVANTO_VANTOPLUS_Init(nullptr, handle), KEL_NYXE_OK);
    KVANTO_WorkModeSet(*handle, VantoWorkMode::kOneByOne);
    KVANTO_SetRawInfo(*handle, raw_info(capture));
    int questions = 0;
    // The first three questions are answered with no, the fourth with yes. As frame 1 is never
    // announced, processing has to keep asking while it waits. The counter is captured by
    // reference and must live until the handle is released.
    KVANTO_SetCancelled(*handle, [&] { return ++questions > 3; });
    KVANTO_FrameReady(*handle, 0); // and the second never comes
    EXPECT_EQ(KVANTO_ProcessFrames_MT(*handle, {capture.descriptor(0), capture.descriptor(1)}, 0),
              KEL_NYXE_ERR_CANCELLED);
    KVANTO_VANTOPLUS_Uninit(handle);
}

TEST(Vanto, TellsWhatAllFramesShow) {
    constexpr int kWidth = 1024, kHeight = 768;
    sim::SimulatedCapture capture = hold_burst(sim::street_scene(kWidth, kHeight), kBright, 1, 2);
    const OvlxImage reference = capture.descriptor(0);
    OvlxImage moved = capture.descriptor(1);
    const cv::Mat from(kHeight, kWidth, CV_16UC1, reference.planes[0], static_cast<std::size_t>(reference.pitches[0]));
    cv::Mat to(kHeight, kWidth, CV_16UC1, moved.planes[0], static_cast<std::size_t>(moved.pitches[0]));
    const cv::Rect inside(0, 0, kWidth - 24, kHeight - 10); // shows the scene 24 samples to the left and 10 up
    // Both offsets are even, so samples keep their colour. The sample at (0, 0) of the moved frame
    // now shows what the reference has at (24, 10), which is why the common area begins there and
    // runs to the right and bottom edges of the reference.
    from(inside + cv::Point(24, 10)).copyTo(to(inside));
    VANTOHandle* handle = nullptr;
    ASSERT_EQ(KVANTO_VANTOPLUS_Init(nullptr, handle), KEL_NYXE_OK);
    KVANTO_SetRawInfo(*handle, raw_info(capture));
    ASSERT_EQ(KVANTO_ProcessFrames_MT(*handle, {reference, moved}, 0), KEL_NYXE_OK);
    const __tag_rect area = KVANTO_ValidRect(*handle);
    KVANTO_VANTOPLUS_Uninit(handle);
    EXPECT_NEAR(area.left, 24, 2);
    EXPECT_NEAR(area.top, 10, 2);
    EXPECT_NEAR(area.right, kWidth, 2);
    EXPECT_NEAR(area.bottom, kHeight, 2);
}

TEST(Vanto, TellsHowMuchTheFramesCounted) {
    constexpr int kWidth = 1024, kHeight = 768;
    sim::SimulatedCapture capture = hold_burst(sim::street_scene(kWidth, kHeight), kBright, 1, 3);
    std::vector<OvlxImage> frames;
    for (int i = 0; i < 3; ++i) frames.push_back(capture.descriptor(i));
    const cv::Rect someone(400, 300, 200, 200); // who is in one of them only
    cv::Mat last(kHeight, kWidth, CV_16UC1, frames[2].planes[0], static_cast<std::size_t>(frames[2].pitches[0]));
    last(someone) = cv::Scalar(12000);
    // One weight stands for 4 by 4 samples. The start value of 9999 is far above the limit of 1000
    // checked below, so a cell that was not written shows up.
    std::vector<std::uint16_t> samples(kWidth * kHeight), weights(kWidth / 4 * kHeight / 4, 9999);
    OvlxImage output = frames[0];
    output.planes[0] = reinterpret_cast<std::uint8_t*>(samples.data());
    output.pitches[0] = 2 * kWidth;
    const struct {
        Method method;
        double all, share;
    } cases[] = {{Method::kBest, 255, 0.67}, {Method::kPlain, 170, 0.77}};
    for (const auto& c : cases) {
        VANTOHandle* handle = nullptr;
        ASSERT_EQ(KVANTO_VANTOPLUS_Init(nullptr, handle, c.method), KEL_NYXE_OK);
        KVANTO_SetRawInfo(*handle, raw_info(capture));
        ASSERT_EQ(KVANTO_ProcessFrames_MT(*handle, frames, 0), KEL_NYXE_OK);
        std::ranges::fill(weights, 9999);
        const View<std::uint16_t> written(weights.data(), kWidth / 4, kHeight / 4);
        EXPECT_EQ(KVANTO_RunVantoplusImage(*handle, {}, output, written), KEL_NYXE_OK);
        KVANTO_VANTOPLUS_Uninit(handle);
        const cv::Mat map(kHeight / 4, kWidth / 4, CV_16UC1, weights.data());
        // In the map the square covers columns 100 to 149 and rows 75 to 124. The second window
        // lies ten cells inside it, where only two of three frames agree, so about 2 / 3 of the
        // weight remains with kBest. The first window lies below the square.
        const double all = cv::mean(map(cv::Rect(110, 130, 30, 30)))[0];
        const double two = cv::mean(map(cv::Rect(110, 85, 30, 30)))[0];
        EXPECT_GT(all, c.all);
        EXPECT_NEAR(two / all, c.share, 0.08);
        EXPECT_LT(*std::max_element(weights.begin(), weights.end()), 1000) << "all are written";
    }
}

TEST(Vanto, ChoosesTheSharpestFrame) {
    sim::SimulatedCapture capture = hold_burst(sim::street_scene(1024, 768), kBright, 1, 3);
    std::vector<OvlxImage> frames;
    for (int i = 0; i < 3; ++i) {
        OvlxImage frame = capture.descriptor(i);
        frames.push_back(frame);
        if (i == 1) continue;
        cv::Mat cells(frame.height, frame.width, CV_16UC1, frame.planes[0], static_cast<std::size_t>(frame.pitches[0]));
        // Averaging needs an untouched copy, or columns already blurred would flow into the next
        // ones. The offsets are even, so only samples of one colour are mixed, and the margin of 4
        // keeps x - 4 and x + 2 inside.
        const cv::Mat sharp = cells.clone();
        for (int x = 4; x < cells.cols - 4; ++x) // the hand moved by a few samples
            cells.col(x) = (sharp.col(x - 4) + sharp.col(x - 2) + sharp.col(x) + sharp.col(x + 2)) / 4;
    }
    EXPECT_EQ(SelectReferenceFrame(frames, 3, raw_info(capture)), 1);
    // With a count of 1 only the first frame is a candidate, although the second is sharper.
    EXPECT_EQ(SelectReferenceFrame(frames, 1, raw_info(capture)), 0);
}

TEST(Vanto, RefusesFramesThatDoNotFitTogether) {
    tools::Capture capture = hold_burst(sim::street_scene(640, 528), kDark, 1, 2);
    std::vector<OvlxImage> frames = {capture.descriptor(0), capture.descriptor(1)};
    VANTOHandle* handle = nullptr;
    ASSERT_EQ(KVANTO_VANTOPLUS_Init(nullptr, handle), KEL_NYXE_OK);
    // Nothing has been processed yet, so there is no result to write.
    EXPECT_EQ(KVANTO_RunVantoplusImage(*handle, {}, frames[0]), KEL_NYXE_ERR_INVALID_PARAM);
    EXPECT_EQ(KVANTO_ProcessFrames_MT(*handle, {}, 0), KEL_NYXE_ERR_INVALID_PARAM);
    EXPECT_EQ(KVANTO_ProcessFrames_MT(*handle, frames, 2), KEL_NYXE_ERR_INVALID_PARAM);
    EXPECT_EQ(KVANTO_ProcessFrames_MT(*handle, std::vector<OvlxImage>(21, frames[0]), 0), KEL_NYXE_ERR_INVALID_PARAM);
    KVANTO_SetRawInfo(*handle, {{1u << 13, 1u << 14, 0, 0}});
    EXPECT_EQ(KVANTO_ProcessFrames_MT(*handle, frames, 0), KEL_NYXE_ERR_INVALID_PARAM);
    // Back to the default raw info, so that only the differing height can cause the next refusal.
    KVANTO_SetRawInfo(*handle, {});
    frames[1].height -= 2;
    EXPECT_EQ(KVANTO_ProcessFrames_MT(*handle, frames, 0), KEL_NYXE_ERR_INVALID_PARAM);
    EXPECT_EQ(KVANTO_VANTOPLUS_Uninit(handle), KEL_NYXE_OK);
    EXPECT_EQ(KVANTO_VANTOPLUS_Uninit(nullptr), 4);
}

} // namespace nyxe
