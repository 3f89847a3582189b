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

// Where the reference is white, and the exposure below it dark: a lamp that the search for ghosts has missed.
cv::Mat lost_lights(const std::vector<AlignedExposure>& exposures) {
    constexpr int kDark = 140;
    const AlignedExposure &reference = exposures.back(), &darker = exposures[exposures.size() - 2];
    cv::Mat lost = (reference.gray >= kClipped) & (darker.matched < kDark);
    erode_mask_cross(lost, kRim);
    dilate_mask_cross(lost, 3 * kRim);
    return lost;
}

// What moved comes from one exposure alone, which shows it once and whole: from the reference or, where that is near
// clipping, from the next darker one. Windows that this one clips, too, come from the one below: half of a sky would be
// white. People come from the reference wherever they are.
void settle_ghosts(const std::vector<AlignedExposure>& exposures, const GhostMasks& masks, const cv::Mat& portrait,
                   std::vector<cv::Mat>& weights) {
    constexpr int kMostBright = 11250; // pixels: more can't all be lamps, whatever the thumbnail's size
    const int window = static_cast<int>(masks.ghosts.total()) / 256; // pixels, too large for a lamp
    const std::size_t reference = weights.size() - 1;
    const cv::Mat bright = (masks.bright_ghosts != 0) & (masks.ghosts != 0);
    const int area = cv::countNonZero(bright);
    if (portrait.empty()) PRAX_qv::logPrint(PRAX_qv::kInfo, "area_hl_ghost:%d", area);
    give_all_to(weights, reference, (masks.ghosts != 0) | lost_lights(exposures));
    if (!portrait.empty() || area <= kMostBright) {
        give_all_to(weights, reference - 1, bright);
        const cv::Mat clipped = bright & (exposures[reference - 1].brightest >= kClipped);
        if (reference > 1) give_all_to(weights, reference - 2, overlapping_regions(bright, clipped, window));
    }
    if (!portrait.empty()) give_all_to(weights, reference, portrait >= kSolidPortrait);
}

// Lets the reference's weight follow the edges of the picture and lowers it in highlights, by up to a quarter. It
// doesn't rise where the reference has `no_part`, or a lamp that comes from another exposure leaves a ring.
void refine_reference(const cv::Mat& gray, const cv::Mat& reference_greens, const cv::Mat& no_part, cv::Mat& weight) {
    const GuidedModel filter = fit_guided_model(gray, weight, 8, 1.0f, cv::BORDER_REPLICATE);
    parallel_rows(weight.rows, weight.cols, [&](int y) {
        const auto* a = filter.a.ptr<float>(y);
        const auto* b = filter.b.ptr<float>(y);
        const auto* greens = reference_greens.ptr<std::uint16_t>(y);
        const auto* none = no_part.ptr<std::uint8_t>(y);
        auto* w = weight.ptr<std::uint8_t>(y);
        for (int x = 0; x < weight.cols; ++x) {
            const int highlight = std::max(greens[x] - 2048, 0) / 64;
            const float smooth = static_cast<float>(greens[x] >> 4) * a[x] + b[x] + 0.5f;
            const float most = none[x] != 0 ? w[x] : 128;
            w[x] = static_cast<std::uint8_t>(std::clamp(smooth - static_cast<float>(highlight), 0.0f, most));
        }
    });
}

} // namespace

std::vector<cv::Mat> calc_hl_ghost_area(const std::vector<AlignedExposure>& exposures, const cv::Mat& reference_greens,
                                        const GhostMasks& masks, const cv::Mat& portrait) {
    QV_ASSERT(exposures.size() >= 2);
    std::vector<cv::Mat> weights;
    for (const AlignedExposure& exposure : exposures) {
        weights.push_back(unclipped(exposure.brightest));
        if (weights.size() > 1) soften_rim(exposure.brightest, weights.back());
    }
    settle_ghosts(exposures, masks, portrait, weights);
    const cv::Mat no_part = (weights.back() == 0) & (masks.ghosts != 0);
    for (std::size_t i = 1; i < weights.size(); ++i) {
        weights[i].convertTo(weights[i], CV_8U, 0.5, 0.01); // 255 becomes 128
        cv::boxFilter(weights[i], weights[i], CV_8U, {9, 9});
    }
    refine_reference(exposures.back().gray, reference_greens, no_part, weights.back());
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
