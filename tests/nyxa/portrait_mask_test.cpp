// The network that finds people, on a drawn one.
#include "nyxa/deghost/portrait_mask.h"

#include <gtest/gtest.h>
#include <opencv2/imgproc.hpp>

#include "kinetta/turned.h"
#include "nyxa/deghost/people.h"
#include "ostrel/ostrel_test.h"
#include "simulator/scene.h"

using namespace nyxe;
using nyxe::testing::turned;

namespace {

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
        body = {face.x, face.br().y + face.height / 2, face.width, face.height / 2};
    }
};

double share(const cv::Mat& mask) { return cv::mean(mask)[0] / 255; }

} // namespace

TEST(PortraitMask, LiesOnThePersonHoweverThePhoneIsHeld) {
    const Portrait portrait;
    for (const auto& [angle, darkness] : {std::pair{0, 1}, {90, 1}, {180, 1}, {270, 1}, {0, 4}}) {
        faceInfo faces;
        faces.face_cnt = 1;
        faces.rotation[0] = angle;
        cv::Mat mask;
        cv::Mat seen;
        turned(portrait.picture, 360 - angle).convertTo(seen, CV_32F, 1 / 255.0);
        cv::pow(seen, darkness, seen);
        seen.convertTo(seen, CV_8U, 255);
        ASSERT_EQ(get_portrait_mask(seen, faces, mask), 0);
        mask = turned(mask, angle);
        SCOPED_TRACE(darkness);
        ASSERT_EQ(mask.size(), portrait.picture.size());
        EXPECT_GT(share(mask(portrait.face)), 0.9) << angle;
        EXPECT_GT(share(mask(portrait.body)), 0.97) << angle;
        EXPECT_LT(share(mask.rowRange(0, 60)), 0.01) << angle;
        EXPECT_LT(share(mask), 0.45) << angle;
    }
}

// Camera software tells how the phone was held in degrees, or counts quarter turns from 1 on.
TEST(PortraitMask, PeopleAreFoundByEitherWordForTheRotation) {
    const Portrait portrait;
    AlignedExposure exposure;
    exposure.colours = turned(portrait.picture, 270);
    cv::cvtColor(exposure.colours, exposure.matched, cv::COLOR_BGR2GRAY);
    faceInfo faces;
    faces.face_cnt = 1;
    faces.rects[0] = {0, 0, 4 * exposure.colours.cols, 4 * exposure.colours.rows};
    for (const int rotation : {90, 2}) {
        faces.rotation[0] = rotation;
        const People people = find_people({exposure}, faces, {});
        ASSERT_FALSE(people.mask.empty());
        EXPECT_GT(share(turned(people.mask, 90)(portrait.face)), 0.9) << rotation;
    }
}

TEST(PortraitMask, NobodyInAnEmptyRoom) {
    const cv::Mat wall(480, 640, CV_8UC3, cv::Scalar(60, 70, 80));
    faceInfo faces;
    faces.face_cnt = 1;
    cv::Mat mask;
    ASSERT_EQ(get_portrait_mask(wall, faces, mask), 0);
    EXPECT_LT(share(mask), 0.01);
}

TEST(PortraitMask, AFailureLeavesTheMaskAndNoMemoryBehind) {
    const Portrait portrait;
    faceInfo faces;
    faces.face_cnt = 1;
    cv::Mat mask(1, 1, CV_8UC1, cv::Scalar(7));
    int failures = 0;
    for (int call = 1; call < 100; ++call) {
        platform::memory_fault().arm(call);
        const int result = get_portrait_mask(portrait.picture, faces, mask);
        if (platform::memory_fault().pending()) break;
        EXPECT_EQ(result, KEL_NYXE_ERR_NO_MEMORY) << call;
        EXPECT_EQ(mask.total(), 1u);
        ++failures;
    }
    platform::memory_fault().arm(0);
    EXPECT_GT(failures, 5);
    EXPECT_EQ(platform::live_memory_blocks(), 0);
    EXPECT_EQ(platform::live_memory_managers(), 0);
}
