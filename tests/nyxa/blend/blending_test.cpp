/*
 * Checks the parts that blend exposures: doubling of coarse images, Laplacian blending, level
 * compression, exposure weights, synthetic exposures and equalisation. The inputs are constant,
 * sloped or random images with a fixed seed, and the results are held against simple arithmetic,
 * loose bounds or the matching OpenCV call. Weights take 4095 as full scale. Some of the code
 * works in place, so a copy or the expected picture has to be made before the call.
 */
#include <cmath>
#include <random>

#include <gtest/gtest.h>
#include <opencv2/imgproc.hpp>

#include "base/parallel.h"
#include "nyxa/blend/exposure_weights.h"
#include "nyxa/blend/laplacian_blending.h"
#include "nyxa/blend/level_correction.h"
#include "nyxa/blend/pyramid_blend.h"
#include "nyxa/blend/synthetic_exposures.h"
#include "nyxa/tone/equalise.h"

namespace nyxe {

namespace {

// The fixed seed gives the same picture in each run. Values go from 0 to white inclusive, and the
// blur keeps them in that range.
cv::Mat random_image(int width, int height, int white) {
    std::mt19937 random(7);
    cv::Mat image(height, width, CV_16SC1);
    for (auto& value : cv::Mat_<std::int16_t>(image)) value = static_cast<std::int16_t>(random() % (white + 1));
    cv::blur(image, image, {3, 3});
    return image;
}

std::vector<cv::Mat> even_weights(std::size_t count, cv::Size size, int white) {
    return std::vector<cv::Mat>(count, cv::Mat(size, CV_16SC1, cv::Scalar(white / static_cast<double>(count))));
}

} // namespace

TEST(PyramidBlend, DoublesRowsAsOpenCVDoes) {
    for (const cv::Size size : {cv::Size(34, 18), cv::Size(33, 17), cv::Size(2, 2), cv::Size(1, 5)}) {
        // Halves are rounded up, so that 33 columns come from 17 and a single column from 1
        // instead of 0.
        const cv::Mat coarse = random_image((size.width + 1) / 2, (size.height + 1) / 2, 4095);
        cv::Mat expected;
        cv::pyrUp(coarse, expected, size);
        DoubledRows rows(coarse, size.width);
        std::vector<std::int16_t> row(static_cast<std::size_t>(size.width));
        for (int y = 0; y < size.height / 2 * 2; ++y) { // OpenCV treats the last of an odd number of rows differently
            rows.row(y, row.data());
            for (int x = 0; x < size.width; ++x)
                EXPECT_EQ(row[static_cast<std::size_t>(x)], expected.at<std::int16_t>(y, x)) << size << x << ',' << y;
        }
    }
}

// Exposures that agree give themselves back, whatever the weights, at every size down to a single pixel.
TEST(LaplacianBlending, ReturnsWhatAllExposuresShow) {
    for (const cv::Size size : {cv::Size(200, 150), cv::Size(37, 90), cv::Size(5, 3), cv::Size(1, 1)})
        for (const std::size_t count : {2u, 4u, 5u}) {
            const cv::Mat image = random_image(size.width, size.height, 3000);
            const std::vector<cv::Mat> images(count, image);
            const std::vector<cv::Mat> weights = even_weights(count, size, 4095);
            const cv::Mat first = Laplacianblending(images, weights, {}, 12, 0);
            const cv::Mat second = Laplacianblending_1(images, weights, {}, 12, 128);
            EXPECT_LE(cv::norm(first, image, cv::NORM_INF), 20) << size << count;
            EXPECT_LE(cv::norm(second, image, cv::NORM_INF), 20) << size << count;
        }
}

// Left half from a dark exposure, right half from a bright one: the slope of the scene goes on where they meet.
TEST(LaplacianBlending, LeavesNoSeam) {
    const cv::Size size(256, 192);
    std::vector<cv::Mat> images, weights;
    for (const int level : {1000, 1400, 1400, 1800}) {
        images.emplace_back(size, CV_16SC1);
        for (int x = 0; x < size.width; ++x) images.back().col(x) = level + 4 * x;
        weights.emplace_back(size, CV_16SC1, cv::Scalar(0));
    }
    weights[0].colRange(0, 128).setTo(4095);
    weights[3].colRange(128, 256).setTo(4095);
    const cv::Mat blended = Laplacianblending_1(images, weights, {}, 12, 128);
    // Over 8 columns the slope alone rises by 8 * 4 = 32. A hard cut at column 128 would add the
    // 800 between the two exposures, far beyond the tolerance of 24.
    for (int x = 9; x < 248; ++x)
        EXPECT_NEAR(blended.at<std::int16_t>(96, x) - blended.at<std::int16_t>(96, x - 8), 32, 24) << x;
}

// A face that comes out much darker than in the third exposure is pulled back toward it.
TEST(LaplacianBlending, BringsBackDarkenedFaces) {
    const cv::Size size(512, 384);
    std::vector<cv::Mat> images, weights;
    for (const int level : {600, 700, 1800, 700}) images.emplace_back(size, CV_16SC1, cv::Scalar(level));
    // The weights sum to 4095 and favour the dark exposures: a plain weighted mean is about 839,
    // far below the 1800 of the third exposure.
    for (const int weight : {2000, 1000, 700, 395}) weights.emplace_back(size, CV_16SC1, cv::Scalar(weight));
    cv::Mat face = cv::Mat::zeros(96, 128, CV_8UC1);
    // The mask has a quarter of the picture's width and height, so middle falls on its pixel (64,
    // 48), inside the face.
    face(cv::Rect(40, 30, 48, 36)).setTo(255);
    const cv::Point middle(256, 192);
    const cv::Mat plain = Laplacianblending(images, weights, {}, 12, 0);
    EXPECT_GT(Laplacianblending(images, weights, face, 12, 0).at<std::int16_t>(middle),
              plain.at<std::int16_t>(middle) + 50);
    EXPECT_GT(Laplacianblending(images, weights, face, 12, 0.32f).at<std::int16_t>(middle),
              Laplacianblending(images, weights, face, 12, 0).at<std::int16_t>(middle) + 50);
}

TEST(LevelCorrection, CompressesOnlyWhatExceedsTheRange) {
    const CompressionRules rules = {128, 20000, 0.05f, 0.04f};
    cv::Mat level(20, 20, CV_16SC1, cv::Scalar(2000));
    const cv::Mat before = level.clone();
    EXPECT_EQ(axb_adjustFusion(level, {}, 12, 3, rules), 1);
    EXPECT_EQ(cv::norm(level, before, cv::NORM_INF), 0);

    level.rowRange(0, 10).setTo(4095);
    // axb_adjustFusion changes its image in place, so the copies for the other two calls are made
    // before the first.
    cv::Mat coarse = level.clone();
    const cv::Mat faces(20, 20, CV_8UC1, cv::Scalar(255));
    cv::Mat faced = level.clone();
    // Half of the pixels are now at full scale, and the 0.05 of the rules comes into play: 1 -
    // 0.05 = 0.95, and 4095 * 0.95 is about 3890. With faces it is the 0.04, which leaves 0.96.
    EXPECT_FLOAT_EQ(axb_adjustFusion(level, {}, 12, 3, rules), 0.95f);
    EXPECT_LT(axb_adjustFusion(coarse, {}, 12, 4, rules), 0.94f);
    EXPECT_FLOAT_EQ(axb_adjustFusion(faced, faces, 12, 3, rules), 0.96f);
    EXPECT_NEAR(level.at<std::int16_t>(0, 0), 3890, 2);
    EXPECT_GE(faced.at<std::int16_t>(0, 0), 4094); // faces are not compressed
}

TEST(ExposureWeights, SumToFullScaleAndPreferGoodExposure) {
    const std::vector<cv::Mat> bright(5, cv::Mat(1, 1, CV_16SC1, cv::Scalar(4095)));
    EXPECT_GT(calc_weight_mask(bright, 12)[0].at<std::int16_t>(0), 3900); // the darkest still shows something
    const std::vector<cv::Mat> dark(4, cv::Mat(1, 1, CV_16SC1, cv::Scalar(100)));
    // Where all exposures are equally dark, the brightest takes nearly all the weight.
    EXPECT_GT(calc_weight_mask(dark, 12)[3].at<std::int16_t>(0), 3900);
    std::vector<cv::Mat> ramp;
    for (const int value : {300, 900, 2200, 3600, 4081}) ramp.emplace_back(1, 1, CV_16SC1, cv::Scalar(value));
    int sum = 0;
    for (const cv::Mat& weight : calc_weight_mask(ramp, 12)) sum += weight.at<std::int16_t>(0);
    EXPECT_NEAR(sum, 4095, 5);
    EXPECT_GT(calc_weight_mask(ramp, 12)[2].at<std::int16_t>(0), 3000);
}

TEST(SyntheticExposures, OfABayerFrame) {
    for (int bayer = 0; bayer < 4; ++bayer) {
        // Two Bayer cells side by side, one dark and one bright, each of a single value, so that
        // the same results are due in every order.
        cv::Mat frame(2, 4, CV_16UC1, cv::Scalar(1000));
        frame.colRange(2, 4).setTo(40000);
        const VirtualExposures exposures = raw_hdrframes_down2(frame, bayer, 0);
        EXPECT_EQ(exposures.luminance.at<std::uint16_t>(0), 1000);
        // 40000 is beyond 32767, the largest signed 16-bit value, and the luminance is held there.
        EXPECT_EQ(exposures.luminance.at<std::uint16_t>(1), 32767);
        EXPECT_EQ(exposures.planes[0].at<std::int16_t>(0), exposures.planes[1].at<std::int16_t>(0));
        EXPECT_GT(exposures.planes[3].at<std::int16_t>(0), exposures.planes[0].at<std::int16_t>(0));
        EXPECT_EQ(exposures.planes[3].at<std::int16_t>(1), 4081);
    }
}

// OpenCV spreads the clipped pixels in whole numbers for each level, which bends its curve by up to 85 in this picture.
TEST(Equalise, AgreesWithOpenCV) {
    cv::Mat picture(1536, 2048, CV_16SC1);
    parallel_rows(picture.rows, picture.cols, [&](int y) {
        for (int x = 0; x < picture.cols; ++x)
            picture.at<std::int16_t>(y, x) = static_cast<std::int16_t>(300 + (x * x / 1500 + y * 7 / 10) % 3000);
    });
    cv::Mat expected;
    // The values reach at most 3299, and 16 times that is 52784, which still fits 16 bits; the way
    // back divides by 16.
    picture.convertTo(expected, CV_16U, 16);
    cv::createCLAHE(1, {2, 2})->apply(expected, expected);
    expected.convertTo(expected, CV_16S, 1.0 / 16);
    equalise(picture, 1, 2);
    EXPECT_LT(cv::norm(picture, expected, cv::NORM_INF), 90);
}

} // namespace nyxe
