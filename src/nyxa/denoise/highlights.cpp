#include "nyxa/denoise/highlights.h"

#include <algorithm>

#include <opencv2/imgproc.hpp>

#include "base/parallel.h"
#include "quietnet/quietnet.h"
#include "raw/raw_scale.h"

namespace nyxe {

cv::Mat find_highlights(const _tag_RAWImage& reference) {
    constexpr int kSide = kQuietnetArea;
    // The blend takes darker samples where the merged frame is above three quarters of white. Sharpening may have
    // raised it there; noise raises the highest sample of an area here.
    constexpr float kBright = 0.7f;
    const auto bright = static_cast<std::uint16_t>(static_cast<float>(white_level(reference.depth)) * kBright /
                                                   std::max(reference.adrc_gain, 1.0f));
    cv::Mat areas((reference.height + kSide - 1) / kSide, (reference.width + kSide - 1) / kSide, CV_8UC1);
    parallel_rows(areas.rows, reference.width * kSide, [&](int row) {
        const int end = std::min((row + 1) * kSide, reference.height);
        for (int column = 0; column < areas.cols; ++column) {
            const int left = column * kSide, width = std::min(kSide, reference.width - left);
            std::uint16_t highest = 0;
            for (int y = row * kSide; y < end; ++y) {
                const std::uint16_t* samples = reference.view().row(y) + left;
                for (int x = 0; x < width; ++x) highest = std::max(highest, samples[x]);
            }
            areas.at<std::uint8_t>(row, column) = highest > bright ? 255 : 0;
        }
    });
    if (cv::countNonZero(areas) == 0) return {};
    const int margin = 1 + areas.cols / 40;
    cv::dilate(areas, areas, cv::Mat::ones(2 * margin + 1, 2 * margin + 1, CV_8U));
    return areas;
}

} // namespace nyxe
