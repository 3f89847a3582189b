// All families of models, each on a tiny network that takes what is blue for a person.
#include <gtest/gtest.h>
#include <opencv2/imgproc.hpp>

#include "partis/tiny_model.h"

using namespace nyxe;
using namespace nyxe::testing;

namespace {

constexpr std::uint32_t kSide = 64;
const std::vector<float> kNobody = {0, 0, 0, 0};
const std::vector<float> kBlue = {-20, 40, 0, 0}; // a score: 20 where all blue, -20 where none
const cv::Rect kPerson(20, 10, 24, 40);

cv::Mat scene(const cv::Rect& person = kPerson) {
    cv::Mat picture(kSide, kSide, CV_8UC3, cv::Scalar(0, 90, 60));
    picture(person) = cv::Scalar(255, 90, 60);
    return picture;
}

cv::Mat segment(PARTIS_Engine& engine, const cv::Mat& picture, int planes = 1, int code = 0) {
    cv::Mat mask(planes * static_cast<int>(kSide), kSide, CV_8UC1, cv::Scalar(77));
    EXPECT_EQ(PARTIS_DoSegment_SoftMaskOut(&engine, picture.data, mask.data), code);
    return mask;
}

// How much of the person, and of the rest, the mask covers.
std::array<double, 2> cover(const cv::Mat& mask, const cv::Rect& person = kPerson) {
    const double all = cv::sum(mask)[0] / 255;
    const double inside = cv::sum(mask(person))[0] / 255;
    return {inside / person.area(), (all - inside) / (kSide * kSide - person.area())};
}

void expect_person(const cv::Mat& mask, double margin = 0.01) {
    EXPECT_NEAR(cover(mask)[0], 1, margin);
    EXPECT_NEAR(cover(mask)[1], 0, margin);
}

} // namespace

TEST(Families, PlainNetworksAndTheirClasses) {
    const auto run = [](std::uint32_t type, int id, const std::vector<std::vector<float>>& planes, int masks) {
        TinyModel model;
        const auto classes = static_cast<std::uint32_t>(planes.size());
        return segment(*model.net({{3, kSide}}, {{0, planes}}).start(type, id, kSide, classes), scene(), masks);
    };
    expect_person(run(0, 100, {kNobody, kBlue}, 1));
    expect_person(run(0, 8000, {kBlue, kNobody}, 1)); // people are class 0 here
    expect_person(run(8, 100, {kBlue}, 1));
    expect_person(run(0, 8204, {kBlue}, 1));
    const cv::Mat two = run(0, 8206, {kNobody, kBlue, {-50, 0, 0, 0}}, 2);
    expect_person(two.rowRange(0, kSide));
    EXPECT_EQ(cv::countNonZero(two.rowRange(kSide, 2 * kSide)), 0);
    // The second output marks whom it means; a second person without a mark goes.
    TinyModel regions;
    regions.net({{3, kSide}}, {{0, {kNobody, kBlue}}, {0, {kNobody, {-20, 0, 0, 40}}}});
    cv::Mat picture = scene();
    picture(cv::Rect(2, 50, 12, 12)) = cv::Scalar(255, 90, 60);
    picture(cv::Rect(30, 25, 5, 9)) = cv::Scalar(255, 90, 255);
    const cv::Mat kept = segment(*regions.start(16, 8031, kSide, 4), picture);
    expect_person(kept);
}

TEST(Families, TheLastMaskComesBack) {
    const std::vector<float> remembers = {-20, 40, 0, 0, 40}; // blue now, or a person before
    const cv::Mat empty(kSide, kSide, CV_8UC3, cv::Scalar(0, 90, 60));
    for (const bool joined : {true, false}) {
        TinyModel model;
        if (joined)
            model.net({{4, kSide}}, {{0, {{0, 0, 0, 0, 0}, remembers}}});
        else
            model.net({{3, kSide}, {1, kSide}}, {{1, {{0, 0}, {-20, 40}}}}); // sees nothing but the mask
        const auto engine = model.start(1, 100, kSide, 2);
        if (!joined) cv::Mat(kSide, kSide, CV_8UC1, engine->maskA.data())(kPerson) = 255;
        expect_person(segment(*engine, scene()));
        expect_person(segment(*engine, empty));
    }
    TinyModel two_masks;
    two_masks.net({{5, kSide}}, {{0, {{0, 0, 0, 0, 0, 0}, {-20, 40, 0, 0, 0, 0}}}});
    const auto engine = two_masks.start(4, 957, kSide, 2);
    expect_person(segment(*engine, scene()));
    EXPECT_EQ(engine->maskA[kSide * 20 + 30], 127);
    EXPECT_EQ(engine->maskA[0], 0);
}

TEST(Families, OtherInputsAndOutputs) {
    TinyModel beside, three, many, nobody;
    expect_person(segment(
        *beside.net({{4, kSide}}, {{0, {{0, 0, 0, 0, 0}, {-20, 40, 0, 0, 0}}}}).start(3, 100, kSide, 2), scene()));
    expect_person(segment(
        *three.net({{3, kSide}, {1, kSide}, {1, kSide}}, {{0, {kNobody, kBlue}}}).start(5, 100, kSide, 2), scene()));
    many.net({{3, kSide}}, {{0, {kNobody}}, {0, {kBlue}}}); // one class an output
    expect_person(segment(*many.start(16, 100, kSide, 2), scene()));
    const cv::Mat none =
        segment(*nobody.net({{2, kSide}}, {{0, {{0, 0, 0}, {9, 0, 0}}}}).start(18, 100, kSide, 2), scene());
    EXPECT_EQ(cv::countNonZero(none != 127), 0); // it knows of no people to look at
    TinyModel unknown;
    segment(*unknown.net({{3, kSide}}, {{0, {kNobody, kBlue}}}).start(17, 100, kSide, 2), scene(), 1, 2);
}

TEST(Families, InstancesOneByOne) {
    constexpr std::uint32_t kGrid = 4; // 16 cells, each with a mask of 4 x 4
    TinyModel model;
    const std::vector<std::vector<float>> masks(kGrid * kGrid, {0, 1, 0, 0});
    model.net({{3, kGrid}}, {{0, {kNobody, {0, 0, 1, 0}}}, {0, masks}});
    const auto engine = model.start(7, 100, kGrid, 2);
    cv::Mat picture(kGrid, kGrid, CV_8UC3, cv::Scalar(0, 0, 0));
    picture(cv::Rect(1, 0, 2, 4)) = cv::Scalar(255, 255, 0); // eight cells see the same person
    std::uint8_t mask[kGrid * kGrid];
    EXPECT_EQ(PARTIS_DoSegment_SoftMaskOut(engine.get(), picture.data, mask), 0);
    EXPECT_EQ(engine->instanceCount, 1u);
}

// The coarse network sees 16 x 16 pixels; the fine one finds the edge again that they lost.
TEST(Families, TheSecondNetworkSharpensTheEdge) {
    constexpr std::uint32_t kCoarse = 16;
    for (const auto& [type, id] : {std::pair{9u, 100}, {10u, 100}, {13u, 8005}, {13u, 100}, {11u, 100}}) {
        TinyModel model;
        const bool first_class = id == 8005;
        const std::vector<float> soft = {-4, 8, 0, 0};
        const std::vector<std::vector<float>> classes =
            first_class ? std::vector{soft, kNobody} : std::vector{kNobody, soft};
        if (type == 9)
            model.net({{3, kCoarse}}, {{0, classes}});
        else
            model.net({{3, kCoarse}, {1, kSide}}, {{0, classes}});
        model.last().outputs[0].isProbability = false;
        // 8005 wants the picture first, the others the trimap.
        const std::vector<Picture> pictures =
            first_class ? std::vector<Picture>{{3, kSide}, {1, kSide}} : std::vector<Picture>{{1, kSide}, {3, kSide}};
        model.net(pictures, {{first_class ? 0u : 1u, {{0, 1, 0, 0}}}});
        const auto engine = model.start(type, id, kSide, 2);
        if (type == 11) {
            const cv::Mat coarse = segment(*engine, scene());
            EXPECT_LT(cover(coarse)[0], 0.95); // nobody to refine: a soft edge
            engine->instances = {{kPerson.x, kPerson.y, kPerson.x + kPerson.width - 1, kPerson.y + kPerson.height - 1}};
        }
        SCOPED_TRACE(type * 10000 + static_cast<std::uint32_t>(id));
        expect_person(segment(*engine, scene()), 0.04);
        const cv::Mat empty(kSide, kSide, CV_8UC3, cv::Scalar(0, 90, 60));
        EXPECT_EQ(cv::countNonZero(segment(*engine, empty) > 127), 0);
    }
}

TEST(Families, MattingAndTwoSizes) {
    TinyModel matting;
    matting.net({{3, kSide}}, {{0, {kBlue, kNobody}}, {0, {kBlue}}});
    expect_person(segment(*matting.start(14, 100, kSide, 2), scene()));
    TinyModel sizes;
    sizes.net({{4, kSide}, {4, kSide / 2}}, {{0, {{0, 1, 0, 0, 0}}}});
    expect_person(segment(*sizes.start(15, 100, kSide, 1), scene()));
}
