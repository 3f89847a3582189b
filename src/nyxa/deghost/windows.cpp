#include "nyxa/deghost/windows.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

#include <opencv2/imgproc.hpp>

#include "base/enlarged_rows.h"
#include "base/parallel.h"
#include "base/tone_tables.h"
#include "nyxa/deghost/hidden_lights.h"
#include "nyxa/deghost/masks.h"

namespace nyxe {

namespace {

// What clips in all colours and is no lamp.
cv::Mat find_windows(const AlignedExposure& exposure) {
    constexpr int kClipped = 246;
    constexpr int kLeastShare = 100; // of the picture
    cv::Mat windows = exposure.gray > kClipped;
    remove_small_regions(windows, static_cast<int>(windows.total()) / kLeastShare);
    return windows;
}

// Raises the places in `hidden` to the light of the visible ones around them. The masks are thumbnails.
template <class T> void fill(cv::Mat image, const cv::Mat& hidden, const cv::Mat& visible) {
    constexpr int kArea = 4; // thumbnail pixels on each side
    const cv::Size areas = visible.size() / kArea;
    cv::Mat known, light;
    cv::resize(visible, known, areas, 0, 0, cv::INTER_AREA);
    known = known == 255;
    cv::resize(image, light, areas, 0, 0, cv::INTER_AREA);
    light.setTo(cv::Scalar::all(0), known == 0);
    light.convertTo(light, CV_32F);
    known.convertTo(known, CV_32F, 1.0 / 255);
    std::vector<cv::Mat> planes;
    cv::split(spread_light(light, known), planes);

    const EnlargedPlane<std::uint8_t> shares(hidden, image.cols, image.rows);
    std::vector<EnlargedPlane<float>> lights;
    for (const cv::Mat& plane : planes) lights.emplace_back(plane, image.cols, image.rows);
    parallel_ranges(image.rows, 32, [&](int begin, int end) {
        std::vector<float> scratch, share(static_cast<std::size_t>(image.cols)), around(share.size());
        for (int y = begin; y < end; ++y) {
            shares.row(y, scratch, share.data());
            if (std::none_of(share.begin(), share.end(), [](float value) { return value > 0; })) continue;
            for (std::size_t channel = 0; channel < lights.size(); ++channel) {
                lights[channel].row(y, scratch, around.data());
                T* value = image.ptr<T>(y) + channel;
                for (std::size_t x = 0; x < share.size(); ++x, value += lights.size())
                    *value = static_cast<T>(static_cast<float>(*value) +
                                            share[x] / 255 * std::max(around[x] - static_cast<float>(*value), 0.0f));
            }
        }
    });
}

} // namespace

cv::Mat as_bright_as_white(const cv::Mat& thumbnail, float stops_below, float share) {
    const float least = share * std::exp2(-stops_below);
    std::uint8_t code = 0;
    while (code < 255 && light_of(code) < least) ++code;
    return thumbnail >= code;
}

cv::Mat find_still_windows(const AlignedExposure& darker, const AlignedExposure& brighter) {
    return find_windows(brighter) & as_bright_as_white(darker.brightest, brighter.ev - darker.ev, 0.8f);
}

void uncover_windows(std::vector<cv::Mat>& darker, std::vector<AlignedExposure>& exposures) {
    const cv::Mat windows = find_windows(exposures.back()) & as_bright_as_white(exposures.back().dimmest, 0, 0.95f);
    if (cv::countNonZero(windows) == 0) return;
    for (std::size_t i = 0; i < darker.size(); ++i) {
        // A face can be as bright as white in one colour, but the window clips in all of them.
        const float stops_below = exposures.back().ev - exposures[i].ev;
        cv::Mat hidden = windows & ~as_bright_as_white(exposures[i].dimmest, stops_below, 0.8f);
        if (cv::countNonZero(hidden) == 0) continue;
        open_mask_cross(hidden, 2); // noise
        dilate_mask_cross(hidden, 3);
        const cv::Mat visible = windows & ~hidden;
        if (cv::countNonZero(visible) == 0) continue;
        hidden &= windows;
        cv::blur(hidden, hidden, {3, 3});
        // The two colours of every second row, so that each colour stays with its own.
        cv::Mat& frame = darker[i];
        for (const int row : {0, 1})
            fill<std::uint16_t>(cv::Mat(frame.rows / 2, frame.cols / 2, CV_16UC2, frame.ptr(row), 2 * frame.step),
                                hidden, visible);
        for (const cv::Mat& thumbnail : {exposures[i].gray, exposures[i].brightest})
            fill<std::uint8_t>(thumbnail, hidden, visible);
    }
}

} // namespace nyxe
