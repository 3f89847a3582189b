// The demosaicing methods on a resolution chart: fine rings, slanted edges and bars, in colours as a night shows them.
#include "raw/demosaic.h"

#include <cmath>
#include <string>

#include <gtest/gtest.h>
#include <opencv2/imgproc.hpp>

#include "base/bayer.h"

namespace nyxe {

namespace {

constexpr int kSize = 500; // two tiles of every method
constexpr DemosaicMethod kSharp[] = {DemosaicMethod::kAhd, DemosaicMethod::kPpg, DemosaicMethod::kRcd};

// R, G, B as the lens shows them: nothing is finer than a little more than two pixels.
cv::Mat chart() {
    cv::Mat large(2 * kSize, 2 * kSize, CV_32FC3);
    for (int y = 0; y < large.rows; ++y)
        for (int x = 0; x < large.cols; ++x) {
            const float u = static_cast<float>(x) / 2, v = static_cast<float>(y) / 2;
            float light;
            if (x < kSize && y < kSize) // rings, up to a period of 4 pixels
                light = 0.5f + 0.4f * std::cos(0.0033f * (u * u + v * v));
            else if (x < kSize) // edges at all angles
                light = std::fmod(std::atan2(v - 375, u - 125) * 24 / CV_PI + 48, 2.0) < 1 ? 0.9f : 0.15f;
            else if (y < kSize) // bars along and across, ever finer
                light = std::fmod(x < 3 * kSize / 2 ? v : u, 3 + v / 20) < 1.5f + v / 40 ? 0.85f : 0.1f;
            else // lines a pixel and a half wide
                light = std::fmod(u + 0.27f * v, 12) < 1.5f ? 0.8f : 0.2f;
            const cv::Vec3f colour = (x / 125 + y / 125) % 3 == 0 ? cv::Vec3f(1, 0.8f, 0.55f) : cv::Vec3f(1, 1, 1);
            large.at<cv::Vec3f>(y, x) = 14000 * light * colour;
        }
    cv::Mat seen;
    cv::GaussianBlur(large, large, {}, 1.1);
    cv::resize(large, seen, {kSize, kSize}, 0, 0, cv::INTER_AREA);
    seen.convertTo(seen, CV_16U);
    return seen;
}

cv::Mat mosaic(const cv::Mat& rgb, int bayer) {
    constexpr int kColours[3] = {0, 1, 2};
    const std::array<int, 4> colours = bayer_spread(kColours, bayer);
    cv::Mat frame(rgb.size(), CV_16UC1);
    for (int y = 0; y < rgb.rows; ++y)
        for (int x = 0; x < rgb.cols; ++x)
            frame.at<std::uint16_t>(y, x) =
                rgb.at<cv::Vec3w>(y, x)[colours[static_cast<std::size_t>(y % 2 * 2 + x % 2)]];
    return frame;
}

const cv::Rect kInner(12, 12, kSize - 24, kSize - 24);

cv::Mat error(const cv::Mat& rgb, const cv::Mat& truth) {
    cv::Mat difference;
    cv::subtract(rgb(kInner), truth(kInner), difference, cv::noArray(), CV_32F);
    return difference;
}

double rms(const cv::Mat& difference) {
    return std::sqrt(difference.dot(difference) / (3.0 * static_cast<double>(difference.total())));
}

// What alternates from pixel to pixel: zippers along edges, mazes in fine patterns.
double alternation(const cv::Mat& difference) {
    const cv::Mat zipper = (cv::Mat_<float>(1, 5) << 0.0625f, -0.25f, 0.375f, -0.25f, 0.0625f);
    cv::Mat along, down;
    cv::filter2D(difference, along, -1, zipper);
    cv::filter2D(difference, down, -1, zipper.t());
    return std::max(rms(along), rms(down));
}

} // namespace

TEST(Demosaic, SharperThanBilinearWithoutZippersOrMazes) {
    const cv::Mat truth = chart();
    for (int bayer = 0; bayer < 4; ++bayer) {
        const cv::Mat frame = mosaic(truth, bayer);
        const cv::Mat plain = error(demosaic(frame, bayer, DemosaicMethod::kBilinear), truth);
        for (const DemosaicMethod method : kSharp) {
            const std::string name =
                "method " + std::to_string(static_cast<int>(method)) + " order " + std::to_string(bayer);
            const cv::Mat found = error(demosaic(frame, bayer, method), truth);
            EXPECT_GT(20 * std::log10(rms(plain) / rms(found)), 8) << name;
            EXPECT_LT(alternation(found), 0.55 * alternation(plain)) << name;
        }
    }
}

TEST(Demosaic, KeepsWhatTheSensorSaw) {
    // Sizes at which the last tile is a sliver or just not there.
    for (const cv::Size size : {cv::Size(258, 238), cv::Size(262, 240), cv::Size(20, 16), cv::Size(510, 8)}) {
        cv::Mat frame(size, CV_16UC1);
        cv::randu(frame, 0, 16384);
        const cv::Mat flat(size, CV_16UC1, cv::Scalar(700));
        for (int bayer = 0; bayer < 4; ++bayer)
            for (const DemosaicMethod method : kSharp) {
                EXPECT_EQ(cv::norm(mosaic(demosaic(frame, bayer, method), bayer), frame, cv::NORM_INF), 0);
                const cv::Mat gray = demosaic(flat, bayer, method);
                EXPECT_EQ(cv::norm(gray.reshape(1), cv::Mat(gray.rows, 3 * gray.cols, CV_16UC1, cv::Scalar(700)),
                                   cv::NORM_INF),
                          0);
            }
    }
}

TEST(Demosaic, BilinearIsWhatOpenCvMakesOfTheWholeFrame) {
    cv::Mat frame(300, 64, CV_16UC1);
    cv::randu(frame, 0, 16384);
    cv::Mat expected;
    cv::cvtColor(frame, expected, cv::COLOR_BayerBG2RGB);
    EXPECT_EQ(cv::norm(demosaic(frame, ZBP_RGGB, DemosaicMethod::kBilinear), expected, cv::NORM_INF), 0);
}

} // namespace nyxe
