// The network that finds people, on a drawn one.
#include "nyxa/deghost/portrait_mask.h"

#include <gtest/gtest.h>
#include <opencv2/imgproc.hpp>

#include "kinetta/turned.h"
#include "nyxa/deghost/daylight.h"
#include "nyxa/deghost/people.h"
#include "ostrel/ostrel_test.h"
#include "simulator/scene.h"

using namespace nyxe;
using nyxe::testing::turned;

namespace {

// The drawn person as an upright 8-bit BGR picture, with two regions that a good mask must cover.
// The scene's light is linear and has a margin around it, so the margin is cut off before the 1 /
// 2.2 gamma is applied.
struct Portrait {
    cv::Mat picture;
    cv::Rect face, body;

    Portrait() {
        const sim::Scene scene = sim::portrait_scene(640, 480).dimmed(4); // well lit
        cv::Mat linear;
        const std::vector<cv::Mat> bgr = {scene.light[2], scene.light[1], scene.light[0]};
        cv::merge(bgr, linear);
        linear = linear(cv::Rect(sim::Scene::kMargin, sim::Scene::kMargin, 640, 480)).clone();
        cv::pow(cv::min(linear, 1.0), 1 / 2.2, linear);
        linear.convertTo(picture, CV_8UC3, 255);
        const __tag_rect& found = scene.faces[0];
        face = {found.left, found.top, found.right - found.left, found.bottom - found.top};
        // A strip of the chest, starting half a face below the chin: a face from 100 to 200 gives
        // a body from 250 to 300.
        body = {face.x, face.br().y + face.height / 2, face.width, face.height / 2};
    }
};

// The mean of a 0 to 255 mask as a fraction, so half-set pixels count by their value.
double share(const cv::Mat& mask) { return cv::mean(mask)[0] / 255; }

// A frame that shows the picture, 4 x 4 samples for each of its pixels.
struct Frame {
    cv::Mat samples;
    _tag_RAWImage image;

    Frame(const cv::Mat& picture, double light) : samples(4 * picture.rows, 4 * picture.cols, CV_16UC1) {
        constexpr int kChannels[2][2] = {{2, 1}, {1, 0}}; // of BGR, in an RGGB cell
        for (int y = 0; y < samples.rows; ++y)
            for (int x = 0; x < samples.cols; ++x) {
                // Each picture pixel fills two by two Bayer cells, and each sample takes the one
                // channel that its place in the cell records. Undoing the gamma makes it linear
                // again: 128 gives about 3596 of 16383 in full light, and 35 at a light of 0.01.
                const int shown = picture.at<cv::Vec3b>(y / 4, x / 4)[kChannels[y % 2][x % 2]];
                samples.at<std::uint16_t>(y, x) =
                    static_cast<std::uint16_t>(16383 * light * std::pow(shown / 255.0, 2.2));
            }
        image.data = samples.ptr<std::uint16_t>();
        image.width = samples.cols;
        image.height = samples.rows;
        image.step = 2 * samples.cols;
        image.depth = 14;
        image.bayer = ZBP_RGGB;
    }
};

} // namespace

TEST(PortraitMask, LiesOnThePersonHoweverThePhoneIsHeld) {
    const Portrait portrait;
    for (const auto& [angle, darkness] : {std::pair{0, 1}, {90, 1}, {180, 1}, {270, 1}, {0, 4}}) {
        faceInfo faces;
        faces.face_cnt = 1;
        faces.rotation[0] = angle;
        cv::Mat mask;
        cv::Mat seen;
        // The picture is turned the opposite way to the reported angle, and the mask is turned
        // back by that angle below, so the upright face and body rectangles fit every case.
        turned(portrait.picture, 360 - angle).convertTo(seen, CV_32F, 1 / 255.0);
        // A power of 4 darkens the midtones far more than the highlights: 128 becomes 16, while
        // 255 stays.
        cv::pow(seen, darkness, seen);
        seen.convertTo(seen, CV_8U, 255);
        ASSERT_EQ(get_portrait_mask({seen}, faces, mask), 0);
        mask = turned(mask, angle);
        SCOPED_TRACE(darkness);
        ASSERT_EQ(mask.size(), portrait.picture.size());
        EXPECT_GT(share(mask(portrait.face)), 0.9) << angle;
        EXPECT_GT(share(mask(portrait.body)), 0.97) << angle;
        // The bounds from above matter as much as those from below, since a mask set everywhere
        // would pass the face and body checks.
        EXPECT_LT(share(mask.rowRange(0, 60)), 0.01) << angle;
        EXPECT_LT(share(mask), 0.45) << angle;
    }
}

// Camera software tells how the phone was held in degrees, or counts quarter turns from 1 on. In a dark room all of the
// scene lies in the lowest hundredth of the samples' range.
TEST(PortraitMask, PeopleAreFoundHoweverDarkItIsAndByEitherWordForTheRotation) {
    const Portrait portrait;
    AlignedExposure exposure;
    exposure.colours = turned(portrait.picture, 270);
    cv::cvtColor(exposure.colours, exposure.matched, cv::COLOR_BGR2GRAY);
    faceInfo faces;
    faces.face_cnt = 1;
    // Face rectangles count in samples of the frame, which has four for each picture pixel along
    // either side. This one spans the whole frame.
    faces.rects[0] = {0, 0, 4 * exposure.colours.cols, 4 * exposure.colours.rows};
    // 90 and 2 stand for the same quarter turn, so both must give a mask that fits after the same
    // turn back.
    for (const auto& [rotation, light] : {std::pair{90, 1.0}, {2, 1.0}, {90, 0.01}}) {
        SCOPED_TRACE(::testing::Message() << rotation << ", light " << light);
        faces.rotation[0] = rotation;
        const Frame frame(exposure.colours, light);
        const People people = find_people({exposure}, frame.image, faces, {});
        ASSERT_FALSE(people.mask.empty());
        const cv::Mat mask = turned(people.mask, 90);
        EXPECT_GT(share(mask(portrait.face)), 0.9);
        EXPECT_GT(share(mask(portrait.body)), 0.9);
        EXPECT_LT(share(mask), 0.45);
    }
}

// The network misses people in some developments of a night.
TEST(PortraitMask, ShowsWhoeverAnyOfThePicturesShows) {
    const Portrait portrait;
    faceInfo faces;
    faces.face_cnt = 1;
    // Black pictures stand on both sides of the portrait, so a mask taken from just the first or
    // the last picture would miss the person.
    const cv::Mat dark = cv::Mat::zeros(portrait.picture.size(), CV_8UC3);
    cv::Mat mask;
    ASSERT_EQ(get_portrait_mask({dark, portrait.picture, dark}, faces, mask), 0);
    EXPECT_GT(share(mask(portrait.face)), 0.9);
    EXPECT_LT(share(mask), 0.45);
}

// Within the pipeline white balance has been applied, and the gains are there to take it out again.
TEST(PortraitMask, TheNetworkSeesAGrayWallGray) {
    const cv::Mat wall(60, 80, CV_8UC3, cv::Scalar(120, 120, 120));
    Frame frame(wall, 1);
    // The samples are equal in all channels although the gains are not 1, as they are once white
    // balance has been applied. Multiplying by the gains again would tint the wall.
    frame.image.awb_gain[0] = 1.9f;
    frame.image.awb_gain[2] = 1.6f;
    for (const cv::Mat& picture : develop_by_day(frame.image)) {
        const cv::Scalar mean = cv::mean(picture);
        EXPECT_NEAR(mean[0], mean[1], 5);
        EXPECT_NEAR(mean[2], mean[1], 10);
    }
}

// The face count still says one, so the mask has to follow what the picture shows and not the
// count.
TEST(PortraitMask, NobodyInAnEmptyRoom) {
    const cv::Mat wall(480, 640, CV_8UC3, cv::Scalar(60, 70, 80));
    faceInfo faces;
    faces.face_cnt = 1;
    cv::Mat mask;
    ASSERT_EQ(get_portrait_mask({wall}, faces, mask), 0);
    EXPECT_LT(share(mask), 0.01);
}

TEST(PortraitMask, AFailureLeavesTheMaskAndNoMemoryBehind) {
    const Portrait portrait;
    faceInfo faces;
    faces.face_cnt = 1;
    cv::Mat mask(1, 1, CV_8UC1, cv::Scalar(7));
    int failures = 0;
    // Each round makes a later allocation fail. A fault still pending after the call means that
    // the run needed fewer allocations, so it succeeded and replaced the mask; the loop ends
    // before the checks meant for failures.
    for (int call = 1; call < 100; ++call) {
        platform::memory_fault().arm(call);
        const int result = get_portrait_mask({portrait.picture}, faces, mask);
        if (platform::memory_fault().pending()) break;
        EXPECT_EQ(result, KEL_NYXE_ERR_NO_MEMORY) << call;
        EXPECT_EQ(mask.total(), 1u);
        ++failures;
    }
    // Disarms the fault that the last round never reached, which would otherwise strike a later
    // allocation.
    platform::memory_fault().arm(0);
    EXPECT_GT(failures, 5);
    EXPECT_EQ(platform::live_memory_blocks(), 0);
    EXPECT_EQ(platform::live_memory_managers(), 0);
}
