#include "nyxa/deghost/daylight.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

#include <opencv2/imgproc.hpp>

#include "base/bayer.h"
#include "base/parallel.h"

namespace nyxe {

namespace {

constexpr int kScale = 4;

// Linear, white at 1: CV_32FC3.
cv::Mat shrink(const _tag_RAWImage& frame) {
    cv::Mat colours(frame.height / kScale, frame.width / kScale, CV_32FC3);
    const auto samples = frame.view();
    const std::array<int, 4> at = bayer_positions(frame.bayer);
    const float unit = 1 / (4 * static_cast<float>(1 << frame.depth)); // four samples of each position
    const auto sum = [&](int x, int y, int channel) {
        const int left = kScale * x + at[static_cast<std::size_t>(channel)] % 2;
        const int top = kScale * y + at[static_cast<std::size_t>(channel)] / 2;
        return static_cast<float>(samples.at(left, top) + samples.at(left + 2, top) + samples.at(left, top + 2) +
                                  samples.at(left + 2, top + 2));
    };
    parallel_rows(colours.rows, kScale * frame.width, [&](int y) {
        for (int x = 0; x < colours.cols; ++x)
            colours.at<cv::Vec3f>(y, x) = {sum(x, y, kBlue) * unit,
                                           (sum(x, y, kGreenOnRed) + sum(x, y, kGreenOnBlue)) * 0.5f * unit,
                                           sum(x, y, kRed) * unit};
    });
    return colours;
}

// The more a night is brightened, the less colour it has left, and grayish or green skin is no skin to the network.
cv::Mat warm(const cv::Mat& colours, double gain) {
    constexpr double kRed = 0.1, kBlue = 0.05; // powers of the gain
    cv::Mat warmed;
    cv::multiply(colours, cv::Scalar(std::pow(gain, kBlue), 1, std::pow(gain, kRed)), warmed);
    return warmed;
}

constexpr double kDisplay = 1 / 2.2;

cv::Mat show(const cv::Mat& colours, double gain, double power) {
    cv::Mat shown = cv::min(colours * gain, 1.0);
    cv::pow(shown, power, shown);
    shown.convertTo(shown, CV_8U, 255);
    return shown;
}

// The mean of all samples as a display shows them, 1 = white.
double mean_of(const cv::Mat& picture) {
    const cv::Scalar means = cv::mean(picture);
    return (means[0] + means[1] + means[2]) / (3 * 255);
}

// The value between two others from which on show_by(value) is as bright as `mean`. It has to be searched for, since
// lamps stay white however much the rest is brightened.
template <class Show> double find_brightness(double darker, double brighter, double mean, Show&& show_by) {
    constexpr int kSteps = 10;
    for (int step = 0; step < kSteps; ++step) {
        const double middle = std::sqrt(darker * brighter);
        (mean_of(show_by(middle)) < mean ? darker : brighter) = middle;
    }
    return darker;
}

} // namespace

std::vector<cv::Mat> develop_by_day(const _tag_RAWImage& frame) {
    constexpr double kMostGain = 256, kLeastPower = 0.05;
    constexpr double kDaylight = 0.42, kFlat = 0.36; // means
    const cv::Mat colours = shrink(frame);
    cv::Mat few;
    cv::resize(colours, few, {64, 48}, 0, 0, cv::INTER_AREA);
    const double gain =
        find_brightness(1, kMostGain, kDaylight, [&](double value) { return show(few, value, kDisplay); });
    const double half = std::sqrt(gain);
    const double power =
        find_brightness(kDisplay, kLeastPower, kFlat, [&](double value) { return show(few, half, value); });
    const cv::Mat warmed = warm(colours, gain);
    return {show(warmed, gain, kDisplay), show(warmed, half, power)};
}

} // namespace nyxe
