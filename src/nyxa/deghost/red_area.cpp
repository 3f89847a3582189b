#include "nyxa/deghost/red_area.h"

#include <algorithm>
#include <cstdint>

#include "base/parallel.h"
#include "nyxa/deghost/masks.h"

namespace nyxe {

namespace {

constexpr int kLeastArea = 64;

// Red pixels of `thumb` that are neither white nor black, where the reference is bright or something bright moved.
cv::Mat red_pixel_mask(const cv::Mat& thumb, const cv::Mat& reference, const cv::Rect& area, const cv::Mat& moved,
                       int least_red) {
    cv::Mat mask = cv::Mat::zeros(thumb.size(), CV_8UC1);
    for (int y = area.y; y < area.br().y; ++y) {
        const auto* bgr = thumb.ptr<cv::Vec3b>(y);
        const auto* lit = reference.ptr<cv::Vec3b>(y);
        const auto* ghost = moved.ptr<std::uint8_t>(y);
        auto* out = mask.ptr<std::uint8_t>(y);
        for (int x = area.x; x < area.br().x; ++x) {
            const int b = bgr[x][0];
            const int g = bgr[x][1];
            const int r = bgr[x][2];
            if (std::max(b, g) > 249 || r < 11) continue;
            const bool red = 12 * std::max(b, g) < 10 * r;
            if (red && (ghost[x] != 0 || lit[x][2] > least_red)) out[x] = 255;
        }
    }
    return mask;
}

// A redder pixel gets more gain: Cr of 118 counts as 1.
float chroma_gain(const cv::Vec3b& bgr, float previous) {
    const int luma = (19235 * bgr[1] + 9798 * bgr[2] + 3736 * bgr[0] + 16384) >> 15;
    const int cr = std::min((((bgr[2] - luma) * 23364 + 16384) >> 15) + 128, 255);
    return cr >= 129 ? std::clamp(static_cast<float>(cr - 28) / 90.0f, 1.0f, 1.6f) : previous;
}

// Red that is bright in the next exposure already gets more gain, too.
float light_gain(const cv::Vec3b& bgr) {
    const auto red = static_cast<float>(bgr[2]);
    return std::clamp(0.4f * red * red / static_cast<float>(1 + bgr[1] * bgr[0]), 1.0f, 7.5f);
}

} // namespace

cv::Mat calc_red_area(const std::vector<cv::Mat>& thumbs, const __tag_rect& valid, const cv::Mat& bright_ghost_mask) {
    if (thumbs.size() < 3) return cv::Mat::zeros(bright_ghost_mask.size(), CV_8UC1);
    const cv::Rect area =
        cv::Rect(cv::Point(valid.left + 1, valid.top + 1), cv::Point(valid.right - 1, valid.bottom - 1)) &
        cv::Rect({0, 0}, thumbs[0].size());
    const cv::Scalar sums = cv::sum(thumbs[0](area));
    const double light = area.empty() ? 255 : (sums[0] + sums[1] + sums[2]) / (3.0 * area.area());

    // Where the darkest exposure shows nothing, the next one is examined.
    cv::Mat strength = light < 1.0
                           ? red_pixel_mask(thumbs[1], thumbs.back(), area, bright_ghost_mask, 150)
                           : red_pixel_mask(thumbs[0], thumbs.back(), area, bright_ghost_mask, light < 1.5 ? 180 : 250);
    erode_mask_cross(strength, 2);
    dilate_mask_cross(strength, 4);
    remove_small_regions(strength, kLeastArea);

    parallel_rows(strength.rows, strength.cols, [&](int y) {
        const auto* darkest = thumbs[0].ptr<cv::Vec3b>(y);
        const auto* next = thumbs[1].ptr<cv::Vec3b>(y);
        auto* out = strength.ptr<std::uint8_t>(y);
        float gain = 1; // of the last red pixel of the row
        for (int x = 0; x < strength.cols; ++x) {
            if (out[x] == 0) continue;
            gain = chroma_gain(darkest[x], gain);
            const float red = gain * light_gain(next[x]) * static_cast<float>(darkest[x][2]);
            out[x] = static_cast<std::uint8_t>(std::min(red, 255.0f));
        }
    });
    return strength;
}

} // namespace nyxe
