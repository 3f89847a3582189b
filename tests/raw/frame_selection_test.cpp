/*
 * Runs the selection of frames on bursts whose damage is known. Each test builds a Burst of
 * identical 14-bit frames, blurs, brightens or covers some of them, calls select_frames_1 or
 * select_frames_in, and checks the returned number, the order of the tags and the samples. The
 * selection reorders the records in `frames`, while the matrices behind them keep their places. So
 * an index given to blur, brighten, cover or shows means the frame as it was numbered at first,
 * and order() tells where it went. Copies to compare with have to be taken before the selection,
 * which may overwrite samples.
 */
#include "raw/frame_selection.h"

#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>

#include "raw/gradients.h"

namespace nyxe {

namespace {

// Frames of one textured scene; each may be blurred or brightened.
class Burst {
public:
    // The fixed seed makes the same scene in each Burst, and the clones differ only by what a test
    // does to them afterwards. The records point into the clones, so later changes must work in
    // place and keep size and type.
    explicit Burst(std::size_t count) : samples_(count) {
        cv::Mat scene(256, 320, CV_16UC1);
        cv::theRNG().state = 3;
        cv::randu(scene, 2000, 6000);
        cv::GaussianBlur(scene, scene, {5, 5}, 0);
        for (std::size_t i = 0; i < count; ++i) {
            samples_[i] = scene.clone();
            _tag_RAWImage frame;
            frame.data = samples_[i].ptr<std::uint16_t>();
            frame.width = scene.cols;
            frame.height = scene.rows;
            frame.step = static_cast<int>(scene.step);
            frame.depth = 14;
            frame.frame_tag = static_cast<int>(i);
            frames.push_back(frame);
        }
    }

    void blur(std::size_t i, int size) { cv::GaussianBlur(samples_[i], samples_[i], {size, size}, 0); }
    // The product is written through a view into the frame's own memory. The scene stays below
    // 6000, so even the largest factor used here, 2.2, gives less than 13200 and doesn't reach the
    // white of 14 bits, 16383.
    void brighten(std::size_t i, const cv::Rect& area, double factor) { samples_[i](area) *= factor; }
    void brighten(std::size_t i, double factor) { samples_[i] *= factor; }
    void cover(std::size_t i, const cv::Rect& area) { cv::randu(samples_[i](area), 0, 100); }

    std::vector<int> order() const {
        std::vector<int> tags;
        for (const _tag_RAWImage& frame : frames) tags.push_back(frame.frame_tag);
        return tags;
    }
    std::vector<cv::Mat> samples() const {
        std::vector<cv::Mat> copies;
        for (const cv::Mat& frame : samples_) copies.push_back(frame.clone());
        return copies;
    }
    bool shows(std::size_t i, const cv::Mat& samples) const {
        return cv::norm(samples_[i], samples, cv::NORM_INF) == 0;
    }

    std::vector<_tag_RAWImage> frames;

private:
    std::vector<cv::Mat> samples_;
};

DSKMG_Param with_face(__tag_rect face) {
    DSKMG_Param param;
    param.faceInfo.face_cnt = 1;
    param.faceInfo.rects[0] = face;
    return param;
}

// The same area twice: here by its corners, below by its size, as 40 + 240 = 280 and 20 + 220 =
// 240. Change both together, or the light changes beside the face that is measured.
constexpr __tag_rect kFace = {40, 20, 280, 240};
const cv::Rect kFaceArea(40, 20, 240, 220);

} // namespace

TEST(SelectMergeFrames, TheSharpestLeadsAndBlurredOnesStay) {
    Burst burst(5);
    burst.blur(0, 9);
    burst.blur(1, 3);
    burst.blur(3, 7);
    burst.blur(4, 3);
    const std::vector<cv::Mat> before = burst.samples();
    // Frame 2 is the only one without blur. The result is its old index, and it swaps places with
    // frame 0 instead of pushing the others back.
    EXPECT_EQ(select_frames_1(burst.frames, 3, 1, faceInfo()), 2);
    EXPECT_EQ(burst.order(), (std::vector<int>{2, 1, 0, 3, 4}));
    for (std::size_t i = 0; i < 5; ++i) EXPECT_TRUE(burst.shows(i, before[i])) << i;
}

// A finger or a strap that hangs before the lens for a moment leaves noise, which has the finest waves of all.
TEST(SelectMergeFrames, AFrameThatIsCoveredDoesNotLead) {
    // The cover takes the whole width of 320 columns, then 220, then 120. With 0 and 3 blurred,
    // frame 2 has to win each time.
    for (const int covered : {320, 220, 120}) {
        Burst burst(4);
        burst.blur(0, 3);
        burst.cover(1, {0, 0, covered, 256});
        burst.brighten(3, 2.2); // somebody else's flash
        burst.blur(3, 3);
        EXPECT_EQ(select_frames_1(burst.frames, 4, 1, faceInfo()), 2) << covered;
    }
}

TEST(SelectMergeFrames, ReplacesNoMoreThanAllowed) {
    Burst burst(6);
    for (std::size_t i : {1, 2, 3}) burst.brighten(i, kFaceArea, 1.5);
    burst.blur(4, 3);
    const std::vector<cv::Mat> before = burst.samples();
    // Four of the six frames have to keep their own samples, which leaves two to overwrite. Three
    // faces are too bright, so 1 and 2 are replaced and 3 stays as it is. The blurred frame 4 must
    // not be the source.
    EXPECT_EQ(select_frames_1(burst.frames, 6, 4, with_face(kFace).faceInfo), 0);
    EXPECT_TRUE(burst.shows(1, before[5]) && burst.shows(2, before[5]));
    EXPECT_TRUE(burst.shows(3, before[3]));
}

TEST(SelectMergeFrames, AFaceLitDifferentlyIsNotMerged) {
    Burst burst(5);
    burst.brighten(0, kFaceArea, 1.5);
    // Four faces agree and that of frame 0 is 1.5 times as bright, so the lead goes to frame 1.
    // Frame 0 moves to the second place and its samples are overwritten.
    EXPECT_EQ(select_frames_1(burst.frames, 5, 1, with_face(kFace).faceInfo), 1);
    EXPECT_EQ(burst.order(), (std::vector<int>{1, 0, 2, 3, 4}));
    EXPECT_TRUE(burst.shows(0, burst.samples()[2]));
}

TEST(SelectByGradients, EdgesCountTwice) {
    cv::Mat gray(100, 100, CV_8UC1, cv::Scalar(50));
    EXPECT_EQ(roi_sharpness(gray, central_region(gray.size())), 0u);
    EXPECT_EQ(central_region({100, 50}), cv::Rect(20, 10, 60, 30));
    gray.colRange(30, 100) = 150; // 50 strong gradients, of which the strongest 5 % of 2500 are more
    const cv::Rect region(10, 10, 50, 50);
    EXPECT_EQ(roi_sharpness(gray, region), 2u * 50 * 100);
    // Each dark column makes two steps of 10, one on either side: 4 columns * 2 steps * 50 rows =
    // 400. The strongest 5 % of 2500 are 125, and the edge fills 50 of them, which leaves 75 for
    // the weak ones.
    for (const int x : {35, 37, 39, 41}) gray.col(x) = 140; // 400 weak ones beside them: 75 count twice
    EXPECT_EQ(roi_sharpness(gray, region), 2u * 50 * 100 + 400 * 10 + 75 * 10);
}

TEST(SelectByGradients, BlurredFramesBecomeCopiesOfTheSharpestAsFarAsAllowed) {
    for (const int keep : {3, 1}) {
        Burst burst(5);
        for (const std::size_t i : {0, 3}) burst.blur(i, 9);
        burst.brighten(4, 0.99);
        const std::vector<cv::Mat> before = burst.samples();
        // With keep at 3, four of five frames must stay and only frame 0 is replaced. With keep at
        // 1, three may go, and frame 3 is replaced too. Frame 4 is just one percent weaker and
        // stays in both cases.
        EXPECT_EQ(select_frames_1(burst.frames, 3, keep + 1, faceInfo(), FrameChoice::kByGradients), 1);
        EXPECT_EQ(burst.order(), (std::vector<int>{1, 0, 2, 3, 4}));
        EXPECT_TRUE(burst.shows(0, before[2])); // not of the leader's
        EXPECT_TRUE(burst.shows(3, keep == 1 ? before[2] : before[3]));
        EXPECT_TRUE(burst.shows(4, before[4]));
    }
}

TEST(SelectByGradients, TheSharpestMiddleFrameLeadsUnlessItIsHardlySharper) {
    for (const double contrast : {1.01, 1.04}) {
        Burst burst(2);
        burst.brighten(1, contrast);
        select_frames_in(burst.frames, 2, DSKMG_Param(), FrameChoice::kByGradients);
        // A factor on all samples scales the gradients as well, so frame 1 is sharper by 1 or 4
        // percent. The comparison gives the expected tag: false is 0, true is 1.
        EXPECT_EQ(burst.order()[0], contrast > 1.02) << contrast;
    }
}

TEST(SelectMiddleFrames, SharpestLeadsAndOddBrightnessIsDropped) {
    Burst burst(4);
    burst.blur(0, 5);
    burst.brighten(2, 1.3);
    EXPECT_EQ(select_frames_in(burst.frames, 2, DSKMG_Param()), 3);
    // The frame that is too bright goes to the end and isn't counted. Frames 1 and 3 are equally
    // sharp, and the earlier one leads.
    EXPECT_EQ(burst.order(), (std::vector<int>{1, 0, 3, 2}));

    Burst equal(3);
    EXPECT_EQ(select_frames_in(equal.frames, 2, DSKMG_Param()), 3);
    EXPECT_EQ(equal.order(), (std::vector<int>{0, 1, 2}));
}

TEST(SelectMiddleFrames, TheCallerMayChooseInOneCameraState) {
    DSKMG_Param param;
    param.camerastate = 6;
    param.ref_idx = 3;
    Burst burst(2);
    burst.blur(1, 9);
    // Here ref_idx 3 means frame 1 of the two, which leads although it is blurred.
    select_frames_in(burst.frames, 2, param);
    EXPECT_EQ(burst.order(), (std::vector<int>{1, 0}));
    param.ref_idx = 7; // there is no such frame
    // This call starts from the order 1, 0 that the last one left. An index outside the burst is
    // ignored, and sharpness brings frame 0 back to the front.
    select_frames_in(burst.frames, 2, param);
    EXPECT_EQ(burst.order(), (std::vector<int>{0, 1}));
}

TEST(SelectMiddleFrames, FollowsTheMedianFaceLight) {
    Burst burst(2);
    burst.blur(1, 3);
    burst.brighten(0, kFaceArea, 1.6);
    // Frame 0 is the sharper one, but the light of its face rules it out before sharpness counts,
    // so one frame is left.
    EXPECT_EQ(select_frames_in(burst.frames, 2, with_face(kFace)), 1);
    EXPECT_EQ(burst.order(), (std::vector<int>{1, 0}));
}

} // namespace nyxe
