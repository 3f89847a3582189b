#include "simulator/steady.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include <opencv2/imgproc.hpp>

namespace nyxe::sim {
namespace {

constexpr int kArea = 32; // samples: the hand moves a few of them between two pictures
constexpr float kBlack = 0.004f, kWhite = 0.5f;

} // namespace

Brightness::Brightness(const Picture& picture, const cv::Mat& truth) {
    cv::Mat light(truth.size(), CV_32FC1);
    light.forEach<float>([&](float& value, const int* at) { value = std::max(picture.at(at[1], at[0]), 0.0f); });
    const cv::Size areas(truth.cols / kArea, truth.rows / kArea);
    cv::resize(light, shown, areas, 0, 0, cv::INTER_AREA);
    cv::resize(truth, real, areas, 0, 0, cv::INTER_AREA);
}

double brighter(const Brightness& picture, const Brightness& other) {
    constexpr float kSame = 0.05f;
    std::vector<double> ratios;
    for (int y = 0; y < other.real.rows; ++y)
        for (int x = 0; x < other.real.cols; ++x) {
            const float here = picture.real.at<float>(y, x), there = other.real.at<float>(y, x);
            if (there < kBlack || there > kWhite || std::abs(here - there) > kSame * there) continue;
            const float before = other.shown.at<float>(y, x);
            if (before > 0) ratios.push_back(picture.shown.at<float>(y, x) / before);
        }
    if (ratios.empty()) return 0;
    const auto middle = ratios.begin() + static_cast<std::ptrdiff_t>(ratios.size() / 2);
    std::nth_element(ratios.begin(), middle, ratios.end());
    return *middle - 1;
}

} // namespace nyxe::sim
