/*
 * Compares how bright two pictures are, area by area, without being misled by movement. Each
 * picture is shrunk together with its truth to one coarse grid; areas whose truths differ are
 * dropped, and the median ratio of the rest is the answer.
 */
#include "simulator/steady.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include <opencv2/imgproc.hpp>

#include "base/median.h"

namespace nyxe::sim {
namespace {

constexpr int kArea = 32; // samples: the hand moves a few of them between two pictures
constexpr float kBlack = 0.004f, kWhite = 0.5f;

} // namespace

Brightness::Brightness(const Picture& picture, const cv::Mat& truth) {
    cv::Mat light(truth.size(), CV_32FC1);
    light.forEach<float>([&](float& value, const int* at) { value = std::max(picture.at(at[1], at[0]), 0.0f); });
    // Rounds down, so areas may be a little larger than 32: 100 columns make 3. A side under 32
    // would leave none, which resize rejects.
    const cv::Size areas(truth.cols / kArea, truth.rows / kArea);
    cv::resize(light, shown, areas, 0, 0, cv::INTER_AREA);
    cv::resize(truth, real, areas, 0, 0, cv::INTER_AREA);
}

double brighter(const Brightness& picture, const Brightness& other, double from, double to) {
    constexpr float kSame = 0.05f;
    struct Area {
        float real;
        double times; // as bright as in the other picture
    };
    std::vector<Area> areas;
    for (int y = 0; y < other.real.rows; ++y)
        for (int x = 0; x < other.real.cols; ++x) {
            const float here = picture.real.at<float>(y, x), there = other.real.at<float>(y, x);
            // Drops areas too dark or too bright to judge, and those where something moved: a
            // truth of 0.1 accepts 0.095 to 0.105. Both grids must have the same size.
            if (there < kBlack || there > kWhite || std::abs(here - there) > kSame * there) continue;
            const float before = other.shown.at<float>(y, x);
            if (before > 0) areas.push_back({there, picture.shown.at<float>(y, x) / before});
        }
    // Sorting by true light turns shares into indices: of 10 areas, 0 to 0.5 takes the five
    // darkest.
    std::sort(areas.begin(), areas.end(), [](const Area& a, const Area& b) { return a.real < b.real; });
    const auto place = [&](double share) {
        return static_cast<std::size_t>(share * static_cast<double>(areas.size()));
    };
    std::vector<double> times;
    for (std::size_t i = place(from); i < place(to); ++i) times.push_back(areas[i].times);
    return times.empty() ? std::nan("") : median(times) - 1;
}

} // namespace nyxe::sim
