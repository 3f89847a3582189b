// What goes into the networks, and what becomes of their scores.
#include <array>

#include <gtest/gtest.h>
#include <opencv2/imgproc.hpp>

#include "kinetta/images.h"
#include "kinetta/turned.h"
#include "ostrel/ostrel_test.h"
#include "partis/area_resize.h"
#include "partis/instances.h"
#include "partis/partis.h"
#include "partis/rectangles.h"
#include "partis/scores.h"
#include "partis/state.h"
#include "partis/trimap.h"

using namespace nyxe;
using namespace nyxe::partis;
using nyxe::testing::turned;

namespace {

constexpr int kSide = 96;

// An engine without a network: enough to prepare pictures.
PARTIS_Engine input_engine(std::uint32_t type = 0) {
    PARTIS_ModelDesc model;
    model.modelType = type;
    model.inputWidth = model.inputHeight = model.outputWidth = model.outputHeight = kSide;
    return PARTIS_Engine(nullptr, kPartisPortraitModel, model);
}

// Four corners of different colours, softly joined: shows every wrong turn and colour.
cv::Mat picture(int width, int height) {
    cv::Mat corners(2, 2, CV_8UC3), out;
    corners.at<cv::Vec3b>(0, 0) = {220, 30, 40};
    corners.at<cv::Vec3b>(0, 1) = {40, 200, 60};
    corners.at<cv::Vec3b>(1, 0) = {50, 40, 210};
    corners.at<cv::Vec3b>(1, 1) = {180, 190, 200};
    cv::resize(corners, out, {width, height}, 0, 0, cv::INTER_LINEAR);
    return out;
}

// The picture in one of the formats that cameras deliver.
struct Source {
    cv::Mat pixels, chroma;
    OvlxImage image;

    Source(const cv::Mat& bgr, std::uint32_t format) : image{format, bgr.cols, bgr.rows, {}, {}} {
        if (format == kPixelsBgr) pixels = bgr.clone();
        if (format == kPixelsRgb) cv::cvtColor(bgr, pixels, cv::COLOR_BGR2RGB);
        if (format == kPixelsGray) cv::cvtColor(bgr, pixels, cv::COLOR_BGR2GRAY);
        if (format == kPixelsNv12 || format == kPixelsNv21) {
            cv::Mat planes[3], ycrcb;
            cv::cvtColor(bgr, ycrcb, cv::COLOR_BGR2YCrCb);
            cv::split(ycrcb, planes);
            pixels = planes[0];
            cv::Mat pair[2] = {planes[1], planes[2]};
            if (format == kPixelsNv12) std::swap(pair[0], pair[1]);
            cv::merge(pair, 2, chroma);
            cv::resize(chroma, chroma, {bgr.cols / 2, bgr.rows / 2}, 0, 0, cv::INTER_AREA);
            image.planes[1] = chroma.data;
            image.pitches[1] = static_cast<int>(chroma.step);
        }
        image.planes[0] = pixels.data;
        image.pitches[0] = static_cast<int>(pixels.step);
    }
};

double difference(const cv::Mat& a, const cv::Mat& b) {
    return cv::norm(a, b, cv::NORM_L1) / static_cast<double>(a.total() * static_cast<std::size_t>(a.channels()));
}

} // namespace

TEST(Prepare, AllFormatsTurnsAndModesGiveOnePicture) {
    const cv::Mat scene = picture(330, 250);
    const __tag_rect region = {299, 220, 10, 21}; // the corners may come in any order
    const cv::Rect same_region(10, 20, 290, 200); // and widen to even places
    for (const std::uint32_t type : {0u, 9u}) {   // the second wants areas, whatever the mode
        PARTIS_Engine engine = input_engine(type);
        for (const std::uint32_t format : {kPixelsBgr, kPixelsRgb, kPixelsGray, kPixelsNv12, kPixelsNv21})
            for (const std::uint32_t angle : {0u, 90u, 180u, 270u, 360u})
                for (const std::uint8_t mode : {0, 1})
                    for (const __tag_rect* rect : {static_cast<const __tag_rect*>(nullptr), &region}) {
                        const Source source(scene, format);
                        cv::Mat expected;
                        cv::resize(rect != nullptr ? scene(same_region) : scene, expected, {kSide, kSide}, 0, 0,
                                   cv::INTER_AREA);
                        if (format == kPixelsGray) cv::cvtColor(expected, expected, cv::COLOR_BGR2GRAY);
                        cv::Mat out(kSide, kSide, expected.type());
                        ASSERT_EQ(PARTIS_PreProcess(&engine, &source.image, rect, angle, out.data, mode), 0);
                        EXPECT_LT(difference(out, turned(expected, static_cast<int>(angle))), 2.5)
                            << type << " " << std::hex << format << std::dec << " " << angle << " " << int{mode};
                    }
    }
    EXPECT_EQ(platform::live_memory_blocks(), 0);
}

TEST(Prepare, PicturesOfTheNetworksSizeAreCopied) {
    PARTIS_Engine engine = input_engine();
    const cv::Mat scene = picture(kSide, kSide);
    const Source source(scene, kPixelsBgr);
    for (const std::uint8_t mode : {0, 1}) {
        cv::Mat out(scene.size(), CV_8UC3);
        ASSERT_EQ(PARTIS_PreProcess(&engine, &source.image, nullptr, 0, out.data, mode), 0);
        EXPECT_EQ(difference(out, scene), 0);
    }
}

TEST(Prepare, RefusesWhatItCannotRead) {
    PARTIS_Engine engine = input_engine();
    const cv::Mat scene = picture(200, 200);
    const Source source(scene, kPixelsBgr);
    const Source thin(picture(1, 200), kPixelsBgr);
    cv::Mat out(kSide, kSide, CV_8UC3);
    const __tag_rect region = {0, 0, 10, 10};
    OvlxImage unknown = source.image;
    unknown.pixelFormat = 0x301;
    EXPECT_EQ(PARTIS_PreProcess(&engine, &unknown, nullptr, 0, out.data, 0), 2);
    EXPECT_EQ(PARTIS_PreProcess(&engine, &source.image, nullptr, 45, out.data, 0), 2);
    EXPECT_EQ(PARTIS_PreProcess(&engine, &source.image, nullptr, 0, out.data, 2), 2);
    EXPECT_EQ(PARTIS_PreProcess(&engine, &source.image, nullptr, 0, nullptr, 0), 2);
    EXPECT_EQ(PARTIS_PreProcess(nullptr, &source.image, nullptr, 0, out.data, 0), 2);
    EXPECT_EQ(PARTIS_PreProcess(&engine, &thin.image, &region, 0, out.data, 0), 2);
    for (const int failing : {1, 2}) {
        platform::memory_fault().arm(failing);
        EXPECT_EQ(PARTIS_PreProcess(&engine, &source.image, nullptr, 90, out.data, 0), KEL_NYXE_ERR_NO_MEMORY);
    }
    EXPECT_EQ(platform::live_memory_blocks(), 0);
}

TEST(AreaResize, AgreesWithOpenCvButRoundsDown) {
    cv::Mat source(120, 90, CV_8UC3);
    cv::RNG(3).fill(source, cv::RNG::UNIFORM, 0, 256);
    for (const cv::Size size :
         {cv::Size(90, 120), cv::Size(45, 60), cv::Size(30, 40), cv::Size(37, 71), cv::Size(90, 51), cv::Size(180, 240),
          cv::Size(131, 200), cv::Size(40, 200), cv::Size(1, 1)}) {
        cv::Mat expected, out(size, CV_8UC3);
        cv::resize(source, expected, size, 0, 0, cv::INTER_AREA);
        PARTIS_ResizeArea(source.data, 270, 90, 120, out.data, 3 * size.width, size.width, size.height);
        cv::Mat low;
        cv::subtract(expected, out, low, {}, CV_16S);
        double least = 0, most = 0;
        cv::minMaxLoc(low.reshape(1), &least, &most);
        EXPECT_GE(least, -1) << size;
        EXPECT_LE(most, 1) << size;
    }
    const cv::Mat even(121, 121, CV_8UC3, cv::Scalar::all(100));
    std::uint8_t small[11 * 11 * 3];
    PARTIS_ResizeArea(even.data, 363, 121, 121, small, 33, 11, 11);
    EXPECT_EQ(small[50], 99); // 1 / 121 has no exact float
}

TEST(Rectangles, AlignExpandAndMerge) {
    const struct {
        std::int32_t rows, columns;
        __tag_rect in, out;
    } cases[] = {{10, 10, {3, 3, 3, 3}, {2, 2, 3, 3}},
                 {10, 10, {0, 0, 0, 0}, {0, 0, 1, 1}},
                 {10, 10, {7, 9, 2, -4}, {2, 0, 7, 9}},
                 {9, 9, {8, 8, 8, 20}, {6, 6, 7, 7}}}; // an odd size has no pair at its end
    const auto list = [](const __tag_rect& rect) { return std::array{rect.left, rect.top, rect.right, rect.bottom}; };
    for (const auto& c : cases) {
        __tag_rect rect = c.in;
        ASSERT_EQ(PARTIS_AlignRect(c.rows, c.columns, rect), 0);
        EXPECT_EQ(list(rect), list(c.out));
    }
    __tag_rect rect = {};
    EXPECT_EQ(PARTIS_AlignRect(1, 10, rect), 2);

    const auto merged = PARTIS_MergeRects({{6, 0, 7, 1}, {2, 2, 8, 3}, {0, 0, 2, 2}, {20, 20, 30, 30}});
    ASSERT_EQ(merged.size(), 2u);
    EXPECT_EQ(list(merged[0]), (std::array{0, 0, 8, 3}));
    const auto expanded = PARTIS_ExpandRects({{100, 100, 109, 119}}, {0, 95, 300, 125}, {0.55f, 0.65f, 0.55f, 0.3f});
    EXPECT_EQ(list(expanded[0]), (std::array{94, 95, 114, 125}));
}

TEST(Trimap, DoubtLiesBetweenPeopleAndBackground) {
    cv::Mat mask(20, 20, CV_8UC1, cv::Scalar(40)), trimap(20, 20, CV_8UC1);
    mask(cv::Rect(5, 5, 10, 10)) = 236;
    mask(cv::Rect(5, 5, 1, 10)) = 235;
    const auto make = [&](int erode, int dilate) {
        PARTIS_MakeTrimap({mask.data, 20, 20}, {trimap.data, 20, 20}, {235, 40, erode, dilate});
        return std::array{cv::countNonZero(trimap == 255), cv::countNonZero(trimap == 127)};
    };
    EXPECT_EQ(make(0, 0), (std::array{90, 10}));
    EXPECT_EQ(make(1, 1), (std::array{7 * 8, 144 - 7 * 8}));
}

TEST(Scores, SoftmaxOfTwoMoreAndTheWinner) {
    std::vector<float> two = {0, 3, 200, 0, -1, -200};
    PARTIS_SoftmaxClasses(two.data(), 3, 2);
    EXPECT_FLOAT_EQ(two[0], 0.5f);
    EXPECT_FLOAT_EQ(two[1], 1 / (1 + std::exp(-4.0f)));
    EXPECT_FLOAT_EQ(two[5], 0.0f);
    EXPECT_EQ(probability_to_byte(two[0]), 127);
    EXPECT_EQ(probability_to_byte(1.01f), 255); // a little too sure is still a person
    EXPECT_EQ(score_to_byte(0), 127);

    std::vector<float> three = {200, 2, 200, 2, 200, 0}; // whose powers no float holds
    PARTIS_SoftmaxClasses(three.data(), 2, 3);
    for (const int i : {0, 2, 4}) EXPECT_FLOAT_EQ(three[static_cast<std::size_t>(i)], 1 / 3.0f);
    three = {200, 2, 200, 2, 199, 0};
    PARTIS_SoftmaxWinner(three.data(), 2, 3);
    EXPECT_FLOAT_EQ(three[0], 1 / (2 + std::exp(-1.0f)));
    EXPECT_EQ(three[2], 0); // of equals the first
}

TEST(Scores, SmoothingHoldsUnsurePixelsStill) {
    PARTIS_Engine engine = input_engine();
    std::vector<std::uint8_t> mask(kSide * kSide);
    EXPECT_EQ(PARTIS_SmoothMask(engine, mask.data()), 5);
    engine.smoothEnabled = true;
    engine.prevMask = take<std::uint8_t>(mask.size(), nullptr);
    const auto smooth = [&](std::uint8_t value) {
        std::fill(mask.begin(), mask.end(), value);
        EXPECT_EQ(PARTIS_SmoothMask(engine, mask.data()), 0);
        return int{mask[kSide * 20 + 20]};
    };
    EXPECT_EQ(smooth(120), 120);
    EXPECT_EQ(smooth(100), 120); // both unsure: as it was
    EXPECT_EQ(smooth(45), 82);   // sure by now: half way
    EXPECT_EQ(smooth(250), 250); // another person altogether
    EXPECT_EQ(smooth(20), 0);
    engine.outputWidth = kSide - 1;
    EXPECT_EQ(PARTIS_SmoothMask(engine, mask.data()), kPartisOddSize);
}

TEST(Instances, TheBestMaskOfEachPersonStays) {
    constexpr std::size_t kPixels = 100 * 100;
    PARTIS_TensorDesc grid;
    grid.width = 4;
    grid.height = 1;
    grid.channels = 3;
    std::vector<float> masks(4 * kPixels, 0.0f);
    const auto fill = [&](int cell, int from, int pixels, float value) {
        std::fill_n(masks.begin() + cell * static_cast<int>(kPixels) + from, pixels, value);
    };
    const auto select = [&](const std::vector<float>& scores) {
        return PARTIS_SelectInstances(grid, scores.data(), kPixels, masks.data());
    };
    using Cells = std::vector<std::size_t>;
    for (const int cell : {0, 1, 2}) fill(cell, 0, 4000, 1.0f);
    fill(3, 5000, 10, 1.0f);
    const float none = 0;
    EXPECT_EQ(select({1, 1, 1, 1, 0.7f, 0.9f, none, 0.9f, none, none, 0.8f, none}), (Cells{1, 2}));
    fill(3, 5000, 11, 1.0f); // one pixel more than a thousandth
    EXPECT_EQ(select({1, 1, 1, 1, 0.55f, none, none, 0.9f, none, none, none, none}), (Cells{3}));
    EXPECT_EQ(select(std::vector<float>(12, 0.55f)), Cells());
}

TEST(Interface, ChecksItsArguments) {
    PARTIS_VersionInfo version;
    PARTIS_GetVersion(&version);
    EXPECT_STREQ(version.version, "Telvane_Partis_3.1.125235279.3 (Sep 17 2021 09:10:03)");
    PARTIS_Engine* engine = nullptr;
    for (const int id : {0, -5, 19999}) EXPECT_EQ(PARTIS_Init(nullptr, id, &engine), 2);
    EXPECT_EQ(engine, nullptr);
    EXPECT_EQ(PARTIS_Init(nullptr, 3, &engine), kPartisNoModel);
    ASSERT_NE(engine, nullptr);
    EXPECT_EQ(PARTIS_Init(nullptr, 3, &engine), 2);
    std::uint32_t width = 1, height = 1, channels = 1;
    EXPECT_EQ(PARTIS_GetSegWHC(engine, &width, &height, &channels), 0);
    EXPECT_EQ(width + height + channels, 0u);
    std::uint8_t bytes[3] = {};
    EXPECT_EQ(PARTIS_DoSegment_SoftMaskOut(engine, bytes, bytes), kPartisNoModel);
    EXPECT_EQ(PARTIS_DoSegment_SoftMaskOut(engine, bytes, nullptr), 2);
    PARTIS_Uninit(&engine);
    EXPECT_EQ(engine, nullptr);
    PARTIS_Uninit(&engine);
    PARTIS_Uninit(nullptr);
}
