/*
 * Turns the lumas of four exposures into four weight planes. The work is done at half size: each
 * luma is shrunk, looked up in the table of its exposure, corrected by the masks for people and
 * ghosts, and scaled so that the four weights share out white. The weights overwrite the shrunken
 * lumas in place, and are doubled in size at the end. The place of an exposure in the vector
 * selects its table and its treatment by the masks, so the order matters.
 */
#include "nyxa/demosaiced/fusion_weights.h"

#include <algorithm>
#include <cstdint>

#include <opencv2/imgproc.hpp>

#include "base/log.h"
#include "base/parallel.h"
#include "base/spare_memory.h"
#include "nyxa/blend/exposure_weights.h"
#include "nyxa/blend/pyramid_blend.h"
#include "nyxa/demosaiced/luma_ratio.h"
#include "raw/raw_scale.h"

namespace nyxe {

namespace {

constexpr int kWhite = white_level(kLumaBits);

using Weights = std::array<float, kFusedExposures>;

std::vector<std::vector<float>> weight_tables(const std::array<int, kFusedExposures>& centres) {
    const Preference preferences[] = {{centres[0], Preference::kFlatAbove, 48},
                                      {centres[1], Preference::kBell, 32},
                                      {centres[2], Preference::kBell, 32},
                                      {centres[3], Preference::kFlatBelow, 32}};
    std::vector<std::vector<float>> tables;
    for (const Preference& preference : preferences) tables.push_back(build_gaussian_lut(preference, kLumaBits));
    return tables;
}

// The exposures but the reference lose what a person takes up, and the darker ones what has moved.
void heed_masks(int portrait, int bright_ghost, int ghost, Weights& weights) {
    constexpr int kPerson = 129;
    const auto without = [](int mask) { return static_cast<float>(255 - mask) / 255; };
    // At 129 the reference is multiplied by 129 / 255 and the others by 126 / 255, so after
    // scaling to the common sum hardly anything changes and no step shows. At 255 only the
    // reference is left. Below 129 the formula would favour the others, so it is not applied.
    if (portrait >= kPerson)
        for (std::size_t k = 0; k < weights.size(); ++k)
            weights[k] *= k == kReference ? static_cast<float>(portrait) / 255 : without(portrait);
    weights[0] *= without(bright_ghost) * without(ghost);
    // The second exposure keeps its weight under `bright_ghost`, because the bright things that
    // moved are taken from it.
    weights[1] *= without(ghost);
}

std::vector<cv::Mat> halve(const std::vector<cv::Mat>& lumas) {
    std::vector<cv::Mat> small(lumas.size());
    parallel_each(static_cast<int>(lumas.size()), [&](int i) {
        const auto index = static_cast<std::size_t>(i);
        cv::pyrDown(lumas[index], small[index], {}, cv::BORDER_REFLECT_101);
    });
    return small;
}

cv::Mat double_size(const cv::Mat& plane, cv::Size size) {
    cv::Mat result = spare_mat(size.height, size.width, CV_16SC1);
    parallel_ranges(size.height, 64, [&](int begin, int end) {
        DoubledRows rows(plane, size.width);
        for (int y = begin; y < end; ++y) rows.row(y, result.ptr<std::int16_t>(y));
    });
    return result;
}

} // namespace

std::vector<cv::Mat> calc_fusion_mask(const std::vector<cv::Mat>& lumas, const FusionSettings& settings) {
    QV_ASSERT(lumas.size() == kFusedExposures);
    QV_ASSERT(settings.base_ghost.size() == lumas[0].size());
    QV_ASSERT(settings.hl_ghost.size() == lumas[0].size());
    const std::vector<std::vector<float>> tables = weight_tables(settings.mid_values);
    std::vector<cv::Mat> small = halve(lumas);
    const cv::Size size = small[0].size();
    cv::Mat people = cv::Mat::zeros(size, CV_8UC1);
    if (settings.use_portrait && !settings.people.empty())
        cv::resize(settings.people, people, size, 0, 0, cv::INTER_NEAREST);

    parallel_rows(size.height, size.width, [&](int y) {
        const auto* portrait = people.ptr<std::uint8_t>(y);
        // Half sizes are rounded up, so 2 * y and 2 * x stay inside the full-size masks: a width
        // of 5 gives 3 columns, which read 0, 2 and 4.
        const auto* bright_ghost = settings.hl_ghost.ptr<std::uint8_t>(2 * y);
        const auto* ghost = settings.base_ghost.ptr<std::uint8_t>(2 * y);
        std::array<std::int16_t*, kFusedExposures> rows;
        for (std::size_t k = 0; k < rows.size(); ++k) rows[k] = small[k].ptr<std::int16_t>(y);
        for (int x = 0; x < size.width; ++x) {
            Weights weights;
            for (std::size_t k = 0; k < rows.size(); ++k)
                weights[k] = tables[k][static_cast<std::size_t>(std::clamp<int>(rows[k][x], 0, kWhite))];
            heed_masks(portrait[x], bright_ghost[2 * x], ghost[2 * x], weights);
            const float sum = weights[0] + weights[1] + weights[2] + weights[3];
            if (sum <= 0.0001f) weights = {0, 0, 1, 0};
            // `sum` still holds the old value if the reference had to step in, hence the second
            // test. Otherwise weights of 0.5, 0.25, 0.75 and 0.5 have the scale 8191.5 and give
            // 4095, 2047, 6143 and 4095: cutting off the fractions loses a little of 16383.
            const float scale = kWhite / (sum > 0.0001f ? sum : 1);
            for (std::size_t k = 0; k < rows.size(); ++k) rows[k][x] = static_cast<std::int16_t>(weights[k] * scale);
        }
    });

    std::vector<cv::Mat> weights;
    for (const cv::Mat& plane : small) weights.push_back(double_size(plane, lumas[0].size()));
    return weights;
}

} // namespace nyxe
