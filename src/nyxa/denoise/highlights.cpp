#include "nyxa/denoise/highlights.h"

#include <algorithm>
#include <cmath>

#include <opencv2/imgproc.hpp>

#include "base/parallel.h"
#include "quietnet/quietnet.h"
#include "raw/raw_scale.h"

namespace nyxe {

namespace {

// Marks the areas with at least `least` samples above `bright`.
void mark_bright(const _tag_RAWImage& frame, float bright, int least, cv::Mat& areas) {
    constexpr int kSide = kQuietnetArea;
    const auto limit = static_cast<std::uint16_t>(std::min(bright, 65535.0f));
    parallel_rows(areas.rows, frame.width * kSide, [&](int row) {
        const int end = std::min((row + 1) * kSide, frame.height);
        for (int column = 0; column < areas.cols; ++column) {
            const int left = column * kSide, width = std::min(kSide, frame.width - left);
            int count = 0;
            for (int y = row * kSide; y < end; ++y) {
                const std::uint16_t* samples = frame.view().row(y) + left;
                for (int x = 0; x < width; ++x) count += samples[x] > limit;
            }
            if (count >= least) areas.at<std::uint8_t>(row, column) = 255;
        }
    });
}

} // namespace

cv::Mat find_highlights(const _tag_RAWImage& reference, const _tag_RAWImage& darker) {
    constexpr int kSide = kQuietnetArea;
    const float white = static_cast<float>(white_level(reference.depth)) / std::max(reference.adrc_gain, 1.0f);
    cv::Mat areas =
        cv::Mat::zeros((reference.height + kSide - 1) / kSide, (reference.width + kSide - 1) / kSide, CV_8U);
    // The blend takes darker samples where the merged frame is above three quarters of white. Sharpening may have
    // raised it there; noise raises the highest sample of an area here.
    mark_bright(reference, 0.7f * white, 1, areas);
    if (cv::countNonZero(areas) == 0) return {};
    // Where the reference clips a light that moves, the picture takes it from where the darker exposure has it.
    // There its noise is larger: single samples tell nothing.
    mark_bright(darker, white * std::exp2(darker.ev - reference.ev), 16, areas);
    const int margin = 1 + areas.cols / 40;
    cv::dilate(areas, areas, cv::Mat::ones(2 * margin + 1, 2 * margin + 1, CV_8U));
    return areas;
}

} // namespace nyxe
