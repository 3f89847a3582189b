#include "nyxa/deghost/highlight_weights.h"

#include <algorithm>
#include <cstdint>

#include <opencv2/imgproc.hpp>

#include "base/bayer.h"
#include "base/guided_filter.h"
#include "base/log.h"
#include "base/parallel.h"
#include "nyxa/deghost/masks.h"

namespace nyxe {

namespace {

constexpr int kClipped = 230;       // of the brightest channel
constexpr int kNearlyClipped = 181; // from here on the weight falls
constexpr int kRim = 2;             // pixels around clipped areas that take the falling weight
constexpr int kSolidPortrait = 128;

cv::Mat unclipped(const cv::Mat& brightest) { return brightest < kClipped; }

// Lowers the weight towards the clipping level on the rim of the unclipped areas.
void soften_rim(const cv::Mat& brightest, cv::Mat& weight) {
    erode_mask_cross(weight, kRim);
    dilate_mask_cross(weight, kRim);
    cv::Mat inner = weight.clone();
    erode_mask_cross(inner, kRim);
    parallel_rows(weight.rows, weight.cols, [&](int y) {
        const auto* light = brightest.ptr<std::uint8_t>(y);
        const auto* inside = inner.ptr<std::uint8_t>(y);
        auto* w = weight.ptr<std::uint8_t>(y);
        for (int x = 0; x < weight.cols; ++x)
            if (w[x] != 0 && inside[x] == 0 && light[x] >= kNearlyClipped && light[x] < kClipped)
                w[x] = static_cast<std::uint8_t>(4 * (kClipped - light[x]));
    });
}

void give_all_to(std::vector<cv::Mat>& weights, std::size_t exposure, const cv::Mat& where) {
    for (std::size_t i = 0; i < weights.size(); ++i) weights[i].setTo(i == exposure ? 255 : 0, where);
}

// Everything that moved comes from the reference, lamps too: one exposure shows each of them once and whole. Where it
// clips them, the darker exposures are completed by it.
void settle_ghosts(const GhostMasks& masks, const cv::Mat& portrait, const cv::Mat& brightest,
                   std::vector<cv::Mat>& weights) {
    const std::size_t reference = weights.size() - 1;
    PRAX_qv::logPrint(PRAX_qv::kInfo, "area_hl_ghost:%d", cv::countNonZero(masks.bright_ghosts));
    give_all_to(weights, reference, masks.ghosts != 0);
    // So do people, but not burnt out: there the darker exposures still have their colours.
    if (!portrait.empty()) give_all_to(weights, reference, (portrait >= kSolidPortrait) & unclipped(brightest));
}

// Where the reference is white, and the exposure below it dark: a lamp that the search for ghosts has missed.
cv::Mat lost_lights(const std::vector<AlignedExposure>& exposures) {
    constexpr int kDark = 140;
    const AlignedExposure &reference = exposures.back(), &darker = exposures[exposures.size() - 2];
    cv::Mat lost = (reference.gray >= kClipped) & (darker.matched < kDark);
    erode_mask_cross(lost, kRim);
    dilate_mask_cross(lost, 3 * kRim);
    return lost;
}

// Bright things that moved come from the exposure below the reference, which doesn't clip them; but not when they cover
// so much that it must be something else than lamps.
void settle_plain_ghosts(const GhostMasks& masks, const cv::Mat& portrait, const cv::Mat& lost,
                         std::vector<cv::Mat>& weights) {
    constexpr int kMostLamps = 11250; // pixels
    const std::size_t reference = weights.size() - 1;
    const int area = cv::countNonZero(masks.bright_ghosts);
    give_all_to(weights, reference, (masks.ghosts != 0) | lost);
    if (!portrait.empty() || area <= kMostLamps)
        give_all_to(weights, reference - 1, (masks.ghosts != 0) & (masks.bright_ghosts != 0));
    if (!portrait.empty())
        give_all_to(weights, reference, portrait >= kSolidPortrait);
    else
        PRAX_qv::logPrint(PRAX_qv::kInfo, "area_hl_ghost:%d", area);
}

// Lets the reference's weight follow the edges of the picture and lowers it in highlights, by up to a quarter.
void refine_reference(const cv::Mat& gray, const cv::Mat& reference_greens, cv::Mat& weight) {
    const GuidedModel filter = fit_guided_model(gray, weight, 8, 1.0f, cv::BORDER_REPLICATE);
    parallel_rows(weight.rows, weight.cols, [&](int y) {
        const auto* a = filter.a.ptr<float>(y);
        const auto* b = filter.b.ptr<float>(y);
        const auto* greens = reference_greens.ptr<std::uint16_t>(y);
        auto* w = weight.ptr<std::uint8_t>(y);
        for (int x = 0; x < weight.cols; ++x) {
            const int highlight = std::max(greens[x] - 2048, 0) / 64;
            const float smooth = static_cast<float>(greens[x] >> 4) * a[x] + b[x] + 0.5f;
            w[x] = static_cast<std::uint8_t>(std::clamp(smooth - static_cast<float>(highlight), 0.0f, 128.0f));
        }
    });
}

} // namespace

std::vector<cv::Mat> calc_hl_ghost_area(const std::vector<AlignedExposure>& exposures, const cv::Mat& reference_greens,
                                        const GhostMasks& masks, const cv::Mat& portrait, Method method) {
    QV_ASSERT(exposures.size() >= 2);
    std::vector<cv::Mat> weights;
    for (const AlignedExposure& exposure : exposures) {
        weights.push_back(unclipped(exposure.brightest));
        if (weights.size() > 1) soften_rim(exposure.brightest, weights.back());
    }
    if (method == Method::kPlain)
        settle_plain_ghosts(masks, portrait, lost_lights(exposures), weights);
    else
        settle_ghosts(masks, portrait, exposures.back().brightest, weights);
    for (std::size_t i = 1; i < weights.size(); ++i) {
        weights[i].convertTo(weights[i], CV_8U, 0.5, 0.01); // 255 becomes 128
        cv::boxFilter(weights[i], weights[i], CV_8U, {9, 9});
    }
    refine_reference(exposures.back().gray, reference_greens, weights.back());
    return weights;
}

cv::Mat downsample4_G(const cv::Mat& frame, cv::Size size, int bayer, int bits) {
    QV_ASSERT(frame.rows >= 4 * size.height);
    QV_ASSERT(frame.cols >= 4 * size.width);
    const std::array<int, 4> at = bayer_positions(bayer);
    const int even = std::min(at[kGreenOnRed], at[kGreenOnBlue]); // the green column of the even rows
    cv::Mat greens(size, CV_16UC1);
    parallel_rows(size.height, 16 * size.width, [&](int y) {
        auto* out = greens.ptr<std::uint16_t>(y);
        const std::uint16_t* rows[4];
        for (int i = 0; i < 4; ++i) rows[i] = frame.ptr<std::uint16_t>(4 * y + i) + (i % 2 == 0 ? even : 1 - even);
        for (int x = 0; x < size.width; ++x) {
            int sum = 0;
            for (const std::uint16_t* row : rows) sum += row[4 * x] + row[4 * x + 2];
            out[x] = static_cast<std::uint16_t>(sum >> (bits - 9));
        }
    });
    return greens;
}

} // namespace nyxe
