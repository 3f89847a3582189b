#include "nyxa/demosaiced/fusion_weights.h"

#include <algorithm>
#include <cstdint>

#include <opencv2/imgproc.hpp>

#include "base/log.h"
#include "base/parallel.h"
#include "base/spare_memory.h"
#include "nyxa/blend/preference.h"
#include "nyxa/blend/pyramid_blend.h"
#include "nyxa/demosaiced/luma_ratio.h"
#include "raw/raw_scale.h"

namespace nyxe {

namespace {

constexpr int kWhite = white_level(kLumaBits);
constexpr std::size_t kCount = 4;

std::vector<std::vector<float>> weight_tables(bool high_gain) {
    // Chosen so that of two even areas the brighter one always comes out brighter, or lamps would get rings.
    constexpr float kWidth = 60;
    const Preference preferences[kCount] = {{high_gain ? 218 : 200, Preference::kFlatAbove, kWidth},
                                            {200, Preference::kBell, kWidth},
                                            {190, Preference::kBell, kWidth},
                                            {128, Preference::kFlatBelow, kWidth}};
    std::vector<std::vector<float>> tables;
    for (const Preference& preference : preferences) tables.push_back(build_gaussian_lut(preference, kLumaBits));
    return tables;
}

cv::Mat at_size(const cv::Mat& mask, cv::Size size) {
    cv::Mat result = cv::Mat::zeros(size, CV_8UC1);
    if (!mask.empty()) cv::resize(mask, result, size, 0, 0, cv::INTER_LINEAR);
    return result;
}

} // namespace

std::vector<cv::Mat> calc_fusion_mask(const std::vector<cv::Mat>& lumas, const FusionSettings& settings) {
    QV_ASSERT(lumas.size() == kCount);
    const std::vector<std::vector<float>> tables = weight_tables(settings.high_gain);
    std::vector<cv::Mat> small(kCount);
    parallel_each(static_cast<int>(kCount), [&](int i) {
        const auto index = static_cast<std::size_t>(i);
        cv::pyrDown(lumas[index], small[index], {}, cv::BORDER_REFLECT_101);
    });
    const cv::Size size = small[0].size();
    const cv::Mat ghosts = at_size(settings.ghosts, size);
    const cv::Mat people = at_size(settings.keep_people ? settings.people : cv::Mat(), size);

    parallel_rows(size.height, size.width, [&](int y) {
        const auto* moved = ghosts.ptr<std::uint8_t>(y);
        const auto* portrait = people.ptr<std::uint8_t>(y);
        std::int16_t* rows[kCount];
        for (std::size_t k = 0; k < kCount; ++k) rows[k] = small[k].ptr<std::int16_t>(y);
        for (int x = 0; x < size.width; ++x) {
            const float still = 1 - static_cast<float>(moved[x]) / 255;
            const float others = std::min(2 - static_cast<float>(portrait[x]) * (2.0f / 255), 1.0f);
            float weight[kCount];
            float sum = 0;
            for (std::size_t k = 0; k < kCount; ++k) {
                weight[k] = tables[k][static_cast<std::size_t>(std::clamp<int>(rows[k][x], 0, kWhite))];
                if (k < kReference) weight[k] *= others;
                if (k < kReference) weight[k] *= still;
                sum += weight[k];
            }
            for (std::size_t k = 0; k < kCount; ++k) {
                const float share = sum > 0.0001f ? weight[k] / sum : (k == kReference ? 1.0f : 0.0f);
                rows[k][x] = static_cast<std::int16_t>(share * kWhite);
            }
        }
    });

    std::vector<cv::Mat> weights;
    for (const cv::Mat& plane : small) {
        weights.push_back(spare_mat(lumas[0].rows, lumas[0].cols, CV_16SC1));
        parallel_ranges(lumas[0].rows, 64, [&](int begin, int end) {
            DoubledRows rows(plane, lumas[0].cols);
            for (int y = begin; y < end; ++y) rows.row(y, weights.back().ptr<std::int16_t>(y));
        });
    }
    return weights;
}

} // namespace nyxe
