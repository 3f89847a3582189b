#include "nyxa/deghost/hidden_lights.h"

#include <algorithm>
#include <cstdint>
#include <limits>

#include <opencv2/imgproc.hpp>

namespace nyxe {

namespace {

// Where little is known, what lies around counts: `around` is that, and becomes the light.
void mix(const cv::Mat& light, const cv::Mat& known, float enough, cv::Mat& around) {
    const int channels = light.channels();
    for (int y = 0; y < light.rows; ++y)
        for (int x = 0; x < light.cols; ++x) {
            const float have = known.at<float>(y, x);
            const float lack = std::max(enough - have, 0.0f);
            for (int i = channels * x; i < channels * (x + 1); ++i)
                around.ptr<float>(y)[i] = (light.ptr<float>(y)[i] + lack * around.ptr<float>(y)[i]) / (have + lack);
        }
}

} // namespace

cv::Mat spread_light(const cv::Mat& light, const cv::Mat& known) {
    constexpr int kRounds = 8; // until there is no step where the known places end
    const cv::Size size = light.size();
    if (size.area() == 1) {
        cv::Mat all = cv::Mat::zeros(size, light.type());
        mix(light, known, std::numeric_limits<float>::min(), all); // nothing lies around all of it
        return all;
    }
    constexpr float kEnough = 0.25f;
    const cv::Size half((size.width + 1) / 2, (size.height + 1) / 2);
    cv::Mat less_light, less_known, around;
    cv::resize(light, less_light, half, 0, 0, cv::INTER_AREA);
    cv::resize(known, less_known, half, 0, 0, cv::INTER_AREA);
    cv::resize(spread_light(less_light, less_known), around, size, 0, 0, cv::INTER_LINEAR);
    mix(light, known, kEnough, around);
    for (int i = 0; i < kRounds; ++i) {
        cv::blur(around, around, {3, 3}, {-1, -1}, cv::BORDER_REPLICATE);
        mix(light, known, kEnough, around);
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

namespace {

// The cells of a light (CV_8UC1).
struct LightCells {
    explicit LightCells(cv::Size size) : lit(size, CV_8UC1), hidden(size, CV_8UC1), covered(size, CV_8UC1) {}
    cv::Mat lit;     // it clips there in the reference
    cv::Mat hidden;  // and the darker exposure shows too little for that
    cv::Mat covered; // the reference shows something before it that does not clip in most colours
};

LightCells compare_cells(const cv::Mat& reference, const cv::Mat& own, const cv::Mat& darker) {
    constexpr float kShows = 0.6f; // of white; shutters are not exact, and lamps flicker
    constexpr float kFarMore = 2.5f;
    LightCells cells(own.size());
    for (int y = 0; y < own.rows; ++y)
        for (int x = 0; x < own.cols; ++x) {
            const auto &bright = reference.at<cv::Vec4f>(y, x), &dark = darker.at<cv::Vec4f>(y, x);
            float known_bright = 0, known_dark = 0;
            int clipped = 0, missing = 0;
            for (int i = 0; i < 4; ++i) {
                const bool clips = bright[i] >= kClippedLight;
                clipped += clips;
                missing += clips && dark[i] < kShows;
                known_bright += clips ? 0 : bright[i];
                known_dark += clips ? 0 : dark[i];
            }
            const bool lit = own.at<std::uint8_t>(y, x) != 0 && clipped > 0;
            const auto set = [&](cv::Mat& mask, bool value) { mask.at<std::uint8_t>(y, x) = value ? 255 : 0; };
            set(cells.lit, lit);
            set(cells.hidden, lit && missing > 0);
            set(cells.covered, lit && clipped < 3 && known_dark > kFarMore * known_bright);
        }
    return cells;
}

// As far as the reference does not clip, it tells how much of its light a cell shows: less on the light's edge. What it
// clips is white at least, or the edges of lamps that clip in both exposures would lack green.
void fit_to_reference(const cv::Mat& reference, const cv::Mat& hidden, cv::Mat& darker) {
    for (int y = 0; y < darker.rows; ++y)
        for (int x = 0; x < darker.cols; ++x) {
            if (hidden.at<std::uint8_t>(y, x) == 0) continue;
            const auto& seen = reference.at<cv::Vec4f>(y, x);
            auto& light = darker.at<cv::Vec4f>(y, x);
            float known = 0, filled = 0;
            for (int i = 0; i < 4; ++i) {
                if (seen[i] >= kClippedLight) continue;
                known += seen[i];
                filled += light[i];
            }
            if (known >= filled) continue;
            light *= known / filled;
            for (int i = 0; i < 4; ++i)
                if (seen[i] >= kClippedLight) light[i] = std::max(light[i], seen[i]);
        }
}

} // namespace

bool complete_light(const cv::Mat& reference, const cv::Mat& own, cv::Mat& darker) {
    constexpr double kEnough = 0.1;                 // of the light
    const cv::Mat rim = cv::Mat::ones(5, 5, CV_8U); // cells over which edges may differ
    cv::Mat calm;
    cv::blur(darker, calm, {3, 3});
    auto [lit, hidden, covered] = compare_cells(reference, own, calm);
    cv::erode(covered, covered, rim);
    const bool whole = cv::countNonZero(covered) == 0;
    if (cv::countNonZero(hidden) == 0) return whole;
    cv::dilate(hidden, hidden, rim);
    hidden &= lit;
    const cv::Mat shown = lit & ~hidden;
    if (cv::countNonZero(shown) < kEnough * cv::countNonZero(lit)) return false;
    cv::Mat known, light = darker.clone();
    shown.convertTo(known, CV_32F, 1.0 / 255);
    light.setTo(cv::Scalar::all(0), ~shown);
    spread_light(light, known).copyTo(darker, hidden);
    fit_to_reference(reference, hidden, darker);
    return whole;
}

} // namespace nyxe
