#include "nyxa/deghost/hidden_lights.h"

#include <algorithm>
#include <cstdint>
#include <limits>

#include <opencv2/imgproc.hpp>

namespace nyxe {

cv::Mat spread_light(const cv::Mat& light, const cv::Mat& known) {
    const cv::Size size = light.size();
    const bool one_place = size.area() == 1;
    const float enough = one_place ? std::numeric_limits<float>::min() : 0.25f; // nothing lies around all of it
    cv::Mat around = cv::Mat::zeros(size, light.type());
    if (!one_place) {
        const cv::Size half((size.width + 1) / 2, (size.height + 1) / 2);
        cv::Mat less_light, less_known;
        cv::resize(light, less_light, half, 0, 0, cv::INTER_AREA);
        cv::resize(known, less_known, half, 0, 0, cv::INTER_AREA);
        cv::resize(spread_light(less_light, less_known), around, size, 0, 0, cv::INTER_LINEAR);
    }
    const int channels = light.channels();
    for (int y = 0; y < size.height; ++y)
        for (int x = 0; x < size.width; ++x) {
            const float have = known.at<float>(y, x);
            const float lack = std::max(enough - have, 0.0f);
            for (int i = channels * x; i < channels * (x + 1); ++i)
                around.ptr<float>(y)[i] = (light.ptr<float>(y)[i] + lack * around.ptr<float>(y)[i]) / (have + lack);
        }
    return around;
}

cv::Mat read_cells(const cv::Mat& frame, const cv::Rect& cells, float gain) {
    cv::Mat colours(cells.size(), CV_32FC4);
    for (int y = 0; y < cells.height; ++y)
        for (int x = 0; x < cells.width; ++x)
            for (int i = 0; i < 4; ++i)
                colours.at<cv::Vec4f>(y, x)[i] =
                    gain * frame.at<std::uint16_t>(2 * (cells.y + y) + i / 2, 2 * (cells.x + x) + i % 2);
    return colours;
}

void write_cells(const cv::Mat& colours, const cv::Mat& where, const cv::Rect& cells, float gain, cv::Mat& frame) {
    for (int y = 0; y < cells.height; ++y)
        for (int x = 0; x < cells.width; ++x)
            for (int i = 0; i < 4 && where.at<std::uint8_t>(y, x) != 0; ++i)
                frame.at<std::uint16_t>(2 * (cells.y + y) + i / 2, 2 * (cells.x + x) + i % 2) =
                    cv::saturate_cast<std::uint16_t>(colours.at<cv::Vec4f>(y, x)[i] / gain);
}

bool complete_light(const cv::Mat& reference, const cv::Mat& own, cv::Mat& darker) {
    constexpr float kClipped = 0.97f, kShows = 0.6f; // shares of white; shutters are not exact, and lamps flicker
    constexpr float kFarMore = 2.5f;
    constexpr int kRim = 5; // cells over which edges may differ
    constexpr double kEnough = 0.1;
    cv::Mat calm, lit(own.size(), CV_8UC1), hidden(own.size(), CV_8UC1), before(own.size(), CV_8UC1);
    cv::blur(darker, calm, {3, 3});
    for (int y = 0; y < own.rows; ++y)
        for (int x = 0; x < own.cols; ++x) {
            const auto &bright = reference.at<cv::Vec4f>(y, x), &dark = calm.at<cv::Vec4f>(y, x);
            float known_bright = 0, known_dark = 0;
            int clipped = 0, missing = 0;
            for (int i = 0; i < 4; ++i) {
                const bool clips = bright[i] >= kClipped;
                clipped += clips;
                missing += clips && dark[i] < kShows;
                known_bright += clips ? 0 : bright[i];
                known_dark += clips ? 0 : dark[i];
            }
            const bool is_own = own.at<std::uint8_t>(y, x) != 0 && clipped > 0;
            lit.at<std::uint8_t>(y, x) = is_own ? 255 : 0;
            hidden.at<std::uint8_t>(y, x) = is_own && missing > 0 ? 255 : 0;
            before.at<std::uint8_t>(y, x) = is_own && clipped < 3 && known_dark > kFarMore * known_bright ? 255 : 0;
        }
    const cv::Mat rim = cv::Mat::ones(kRim, kRim, CV_8U);
    cv::erode(before, before, rim);
    const bool covered = cv::countNonZero(before) > 0;
    if (cv::countNonZero(hidden) == 0) return !covered;
    cv::dilate(hidden, hidden, rim);
    hidden &= lit;
    const cv::Mat shown = lit & ~hidden;
    if (cv::countNonZero(shown) < kEnough * cv::countNonZero(lit)) return false;
    cv::Mat known, light = darker.clone();
    shown.convertTo(known, CV_32F, 1.0 / 255);
    light.setTo(cv::Scalar::all(0), ~shown);
    spread_light(light, known).copyTo(darker, hidden);
    return !covered;
}

} // namespace nyxe
